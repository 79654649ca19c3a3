#include <gmock/gmock.h>

#include <map>

#include "file/mp4/Recordings.h"
#include "file/mp4/boxes/MP4Box.h"

namespace {

/// What a recording is made of.
struct Material {
  explicit Material(const std::string& path) {
    const OpenFile file = OpenFile::Read(path);
    format = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
    cookie = file.GetBytes(kFileProperty_MagicCookie);
    packets = PacketsOf(file);
  }

  AudioStreamBasicDescription format;
  Bytes cookie;
  std::vector<Bytes> packets;
};

OSStatus SetBytes(const OpenFile& file, UInt32 property, const Bytes& bytes) {
  return AudioFileSetProperty(file, property, static_cast<UInt32>(bytes.size()), bytes.data());
}

/// Appends packets, a few at a time, with gaps between some of them in the buffer. Says how many are written.
SInt64 Append(const OpenFile& file, std::span<const Bytes> packets, OSStatus expected = kNoError) {
  auto next = file.Get<SInt64>(kFileProperty_NumberPackets);
  while (!packets.empty()) {
    const auto group = packets.first(std::min<size_t>(packets.size(), 10));
    Bytes buffer;
    std::vector<AudioStreamPacketDescription> descriptions;
    for (const Bytes& packet : group) {
      if (descriptions.size() % 4 == 3) buffer.resize(buffer.size() + 5);
      descriptions.push_back({static_cast<SInt64>(buffer.size()), 0, static_cast<UInt32>(packet.size())});
      buffer.insert(buffer.end(), packet.begin(), packet.end());
    }
    auto count = static_cast<UInt32>(group.size());
    const OSStatus status = AudioFileWritePackets(file, true, static_cast<UInt32>(buffer.size()), descriptions.data(),
                                                  next, &count, buffer.data());
    next += count;
    if (status != kNoError) {
      EXPECT_EQ(status, expected);
      break;
    }
    EXPECT_EQ(count, group.size());
    packets = packets.subspan(count);
  }
  return next;
}

std::vector<std::string> BoxesOf(ByteSpan file) {
  std::vector<std::string> types;
  MP4BoxWalk walk(file);
  while (const auto box = walk.Next()) types.emplace_back(reinterpret_cast<const char*>(box->bytes.data()) + 4, 4);
  return types;
}

TEST(MP4Writing, WritesWhatOthersPlay) {
  const TemporaryFolder folder;
  const std::string aac = Record(folder, "aac.mp4", "-map 0 -ac 2 -c:a aac");
  const std::string ac3 = Record(folder, "ac3.mp4", "-map 0 -ac 6 -c:a ac3");
  const struct {
    std::string source;
    OSType fileType;
    std::string name;
  } cases[] = {{aac, kFileType_MP4, "new.mp4"},
               {aac, kFileType_M4A, "new.m4a"},
               {aac, kFileType_3GP2, "new.3g2"},
               {ac3, kFileType_MP4, "new2.mp4"},
               {ac3, kFileType_M4A, "new2.m4a"},
               {RecordLossless(folder), kFileType_M4A, "new3.m4a"},
               {RecordAMR(folder), kFileType_3GP, "new.3gp"}};
  for (const auto& [source, fileType, name] : cases) {
    SCOPED_TRACE(name);
    const Material material(source);
    const std::string path = folder / name;
    OpenFile file = OpenFile::Create(path, fileType, material.format);
    // The packets of AC-3 tell what their cookie would.
    if (name != "new2.mp4") {
      ASSERT_EQ(SetBytes(file, kFileProperty_MagicCookie, material.cookie), kNoError);
    }
    EXPECT_EQ(Append(file, material.packets), static_cast<SInt64>(material.packets.size()));
    EXPECT_EQ(PacketsOf(file), material.packets);
    ASSERT_EQ(file.Close(), kNoError);

    const OpenFile again = OpenFile::Read(path);
    EXPECT_EQ(again.Get<OSType>(kFileProperty_FileType), fileType);
    EXPECT_EQ(PacketsOf(again), material.packets);
    EXPECT_EQ(again.GetBytes(kFileProperty_MagicCookie), material.cookie);

    for (const std::string& lossless : {source, path}) Rename(lossless, kLossless, kLosslessOfPeer);
    EXPECT_EQ(PacketsByPeer(path), material.packets);
    const auto decode = [](const std::string& recording) {
      return RunTool("ffmpeg -v error -xerror -ignore_editlist 1 -i " + recording + " -f md5 -");
    };
    EXPECT_EQ(decode(path), decode(source));
  }
}

TEST(MP4Writing, TellsWhatIsGaplessWhereOthersLook) {
  const TemporaryFolder folder;
  const Material material(Record(folder, "a.mp4", "-map 0 -ac 2 -c:a aac"));
  const AudioFilePacketTableInfo info{132300, 1024, 820};
  for (const OSType fileType : {kFileType_MP4, kFileType_M4A}) {
    const std::string path = folder / (fileType == kFileType_MP4 ? "new.mp4" : "new.m4a");
    OpenFile file = OpenFile::Create(path, fileType, material.format);
    ASSERT_EQ(SetBytes(file, kFileProperty_MagicCookie, material.cookie), kNoError);
    Append(file, material.packets);
    ASSERT_EQ(file.Set(kFileProperty_PacketTableInfo, info), kNoError);
    ASSERT_EQ(file.Close(), kNoError);
    const auto found = OpenFile::Read(path).Get<AudioFilePacketTableInfo>(kFileProperty_PacketTableInfo);
    EXPECT_EQ(found.validFrames, info.validFrames);
    EXPECT_EQ(found.primingFrames, info.primingFrames);
    EXPECT_EQ(found.remainderFrames, info.remainderFrames);
  }
  EXPECT_EQ(std::stoi(RunTool("ffprobe -v error -show_entries packet_side_data=skip_samples -read_intervals '%+#1' "
                              "-of csv=p=0 " +
                              folder / "new.mp4")),
            1024);
}

constexpr const char* kTagReader = R"(
import sys
from mutagen.mp4 import MP4
tags = MP4(sys.argv[1]).tags
for key in sorted(tags):
    value = tags[key][0]
    print(key.replace('\xa9', '-'), value if isinstance(value, (str, int, tuple)) else bytes(value))
)";

TEST(MP4Writing, TagsWhatATaggerReads) {
  const TemporaryFolder folder;
  const Material material(Record(folder, "a.mp4", "-map 0 -ac 2 -c:a aac"));
  const std::string path = folder / "new.m4a";
  OpenFile file = OpenFile::Create(path, kFileType_M4A, material.format);
  ASSERT_EQ(SetBytes(file, kFileProperty_MagicCookie, material.cookie), kNoError);

  const std::string longText(1000, 'x');
  const Texts texts = {{"artist", "S\u00f8mebody"}, {"comments", longText}, {"genre", "Rock"},
                       {"subtitle", "Second"},      {"tempo", "120"},       {"title", "Title"},
                       {"track number", "3/12"}};
  HvQLDictionary info;
  for (const auto& [key, text] : texts) info.AddString(key.c_str(), QLRef::Adopt(QLStringCreateWithUTF8(text.c_str())));
  ASSERT_EQ(file.Set(kFileProperty_InfoDictionary, info.Get()), kNoError);

  const Texts soundCheck = {{"sc ave perceived power coeff", "10 11"},
                            {"sc max perceived power coeff", "12 13"},
                            {"sc max perceived power msec", "14 15"},
                            {"sc peak amplitude", "16 -1"},
                            {"sc peak amplitude msec", "18 0"}};
  HvQLDictionary loudness;
  EXPECT_EQ(file.Set(kFileProperty_SoundCheckDictionary, loudness.Get()), kFileError_Unspecified);
  for (const auto& [key, text] : soundCheck) loudness.AddCString(key.c_str(), text.c_str());
  ASSERT_EQ(file.Set(kFileProperty_SoundCheckDictionary, loudness.Get()), kNoError);

  const std::string image = "\x89PNG picture";
  const QLRef artwork = QLRef::Adopt(QLDataCreate(image.data(), image.size()));
  ASSERT_EQ(file.Set(kFileProperty_AlbumArtwork, artwork.Get()), kNoError);
  Append(file, material.packets);
  ASSERT_EQ(file.Close(), kNoError);

  const OpenFile again = OpenFile::Read(path);
  EXPECT_EQ(PacketsOf(again), material.packets);
  EXPECT_THAT(TextsOf(again, kFileProperty_InfoDictionary), testing::IsSupersetOf(texts));
  EXPECT_EQ(TextsOf(again, kFileProperty_SoundCheckDictionary), soundCheck);
  EXPECT_TRUE(QLEqual(QLRef::Adopt(again.Get<QLDataRef>(kFileProperty_AlbumArtwork)), artwork));
  EXPECT_EQ(RunTool("/usr/bin/python3 - " + path + " <<'END'" + kTagReader + "END"),
            "----:quorvel.Orbixa:OrbxNORM b' 0000000A 0000000B 0000000C 0000000D 0000000E 0000000F 00000010 FFFFFFFF "
            "00000012 00000000'\ncovr b'\\x89PNG picture'\ntmpo 120\ntrkn (3, 12)\n-ART S\u00f8mebody\n-cmt " +
                longText + "\n-gen Rock\n-nam Title\n-st3 Second\n");
}

TEST(MP4Writing, KeepsCoversOfAnyCamera) {
  const TemporaryFolder folder;
  const Material material(Record(folder, "a.mp4", "-map 0 -c:a aac"));
  for (const std::string image : {"\xFF\xD8\xFF\xE0..JFIF picture", "\xFF\xD8\xFF\xE1..Exif picture"}) {
    MemoryFile memory;
    OpenFile file = memory.Create(kFileType_M4A, material.format);
    ASSERT_EQ(SetBytes(file, kFileProperty_MagicCookie, material.cookie), kNoError);
    const QLRef artwork = QLRef::Adopt(QLDataCreate(image.data(), image.size()));
    ASSERT_EQ(file.Set(kFileProperty_AlbumArtwork, artwork.Get()), kNoError);
    Append(file, material.packets);
    ASSERT_EQ(file.Close(), kNoError);
    EXPECT_TRUE(QLEqual(QLRef::Adopt(memory.Read().Get<QLDataRef>(kFileProperty_AlbumArtwork)), artwork)) << image;
  }
}

/// Long enough that the movie box does not fit before the audio data.
std::vector<Bytes> ManyPackets(const Material& material) {
  std::vector<Bytes> packets;
  while (packets.size() < 20'000) packets.insert(packets.end(), material.packets.begin(), material.packets.end());
  return packets;
}

TEST(MP4Writing, PutsTheAudioLastWhenOptimized) {
  const TemporaryFolder folder;
  const Material material(Record(folder, "a.mp4", "-map 0 -c:a aac -b:a 16k"));
  using Boxes = std::vector<std::string>;
  const struct {
    std::vector<Bytes> packets;
    bool optimize;
    Boxes boxes;
  } cases[] = {{material.packets, false, {"ftyp", "moov", "free", "mdat"}},
               {ManyPackets(material), false, {"ftyp", "free", "mdat", "moov"}},
               {ManyPackets(material), true, {"ftyp", "moov", "free", "mdat"}}};
  for (const auto& [packets, optimize, boxes] : cases) {
    MemoryFile memory;
    OpenFile file = memory.Create(kFileType_M4A, material.format);
    ASSERT_EQ(file.Set(kFileProperty_ReserveDuration, Float64{10}), kNoError);
    ASSERT_EQ(SetBytes(file, kFileProperty_MagicCookie, material.cookie), kNoError);
    Append(file, packets);
    EXPECT_EQ(file.Set(kFileProperty_ReserveDuration, Float64{1000}), kFileError_UnsupportedOperation);
    if (optimize) {
      EXPECT_EQ(AudioFileOptimize(file), kNoError);
    }
    ASSERT_EQ(file.Close(), kNoError);
    EXPECT_EQ(BoxesOf(memory.bytes), boxes);
    const OpenFile again = memory.Read();
    EXPECT_EQ(again.Get<UInt32>(kFileProperty_IsOptimized), boxes.back() == "mdat");
    EXPECT_EQ(PacketsOf(again), packets);
  }
}

TEST(MP4Writing, LosesNothingWhenTheDiskIsFull) {
  const TemporaryFolder folder;
  const Material material(Record(folder, "a.mp4", "-map 0 -c:a aac -b:a 16k"));
  const std::vector<Bytes> packets = ManyPackets(material);
  for (const bool callbacks : {false, true}) {
    for (const bool optimize : {false, true}) {
      SCOPED_TRACE(testing::Message() << callbacks << optimize);
      const std::string path = folder / "new.m4a";
      MemoryFile memory;
      OpenFile file = callbacks ? memory.Create(kFileType_M4A, material.format)
                                : OpenFile::Create(path, kFileType_M4A, material.format, kNewFile_EraseExisting);
      ASSERT_EQ(SetBytes(file, kFileProperty_MagicCookie, material.cookie), kNoError);
      SInt64 kept = 0;
      {
        constexpr size_t kRoom = 1'000'000;
        const FullDisk disk(kRoom);
        memory.capacity = kRoom;
        kept = Append(file, packets, kFileError_Position);
        EXPECT_EQ(file.Get<SInt64>(kFileProperty_NumberPackets), kept);
        if (optimize) {
          EXPECT_EQ(AudioFileOptimize(file), kNoError);
        }
        // The movie box no longer fits before the audio.
        ASSERT_GT(kept, 15'000);
        EXPECT_EQ(AudioFileClose(file), kFileError_Position);
        EXPECT_TRUE(std::ranges::equal(PacketsOf(file), std::span(packets).first(kept)));
      }
      memory.capacity = 10'000'000;
      ASSERT_EQ(file.Close(), kNoError);
      const OpenFile again = callbacks ? memory.Read() : OpenFile::Read(path);
      EXPECT_TRUE(std::ranges::equal(PacketsOf(again), std::span(packets).first(kept)));
    }
  }

  // The room for the movie box of a short recording is there from the start.
  MemoryFile memory;
  OpenFile file = memory.Create(kFileType_M4A, material.format);
  ASSERT_EQ(SetBytes(file, kFileProperty_MagicCookie, material.cookie), kNoError);
  Append(file, material.packets);
  memory.capacity = memory.bytes.size() + 10;
  // Nothing of the packets that found no room stays behind the others.
  Append(file, material.packets, kFileError_Position);
  EXPECT_EQ(file.Close(), kNoError);
  const OpenFile again = memory.Read();
  EXPECT_EQ(again.Get<UInt32>(kFileProperty_IsOptimized), 1u);

  MemoryFile small;
  small.capacity = again.Get<SInt64>(kFileProperty_DataOffset) + 10;
  OpenFile empty = small.Create(kFileType_M4A, material.format);
  ASSERT_EQ(SetBytes(empty, kFileProperty_MagicCookie, material.cookie), kNoError);
  EXPECT_EQ(Append(empty, material.packets, kFileError_Position), 0);
  EXPECT_EQ(empty.Close(), kNoError);
  EXPECT_EQ(small.Read().Get<SInt64>(kFileProperty_NumberPackets), 0);
}

/// A file of any length, of which only short writes are kept.
struct LongFile {
  static OSStatus Write(void* self, SInt64 position, UInt32 count, const void* buffer, UInt32*) {
    auto& file = *static_cast<LongFile*>(self);
    file.size = std::max(file.size, position + count);
    const auto* bytes = static_cast<const UInt8*>(buffer);
    if (count < 1 << 20) file.pieces[position].assign(bytes, bytes + count);
    return kNoError;
  }
  static OSStatus Read(void* self, SInt64 position, UInt32 count, void* buffer, UInt32* outCount) {
    const auto& file = *static_cast<LongFile*>(self);
    *outCount = static_cast<UInt32>(std::min<SInt64>(count, file.size - position));
    std::memset(buffer, 0, *outCount);
    for (const auto& [start, bytes] : file.pieces) {
      const SInt64 from = std::max(start, position);
      const SInt64 to = std::min<SInt64>(start + bytes.size(), position + *outCount);
      if (from < to) std::copy_n(&bytes[from - start], to - from, static_cast<UInt8*>(buffer) + (from - position));
    }
    return kNoError;
  }
  static SInt64 GetSize(void* self) { return static_cast<LongFile*>(self)->size; }
  static OSStatus SetSize(void* self, SInt64 size) {
    static_cast<LongFile*>(self)->size = size;
    return kNoError;
  }

  std::map<SInt64, Bytes> pieces;
  SInt64 size = 0;
};

TEST(MP4Writing, KeepsRecordingsOverFourGigabytes) {
  const TemporaryFolder folder;
  const Material material(Record(folder, "a.mp4", "-map 0 -c:a aac"));
  LongFile storage;
  AudioFileID file = nullptr;
  ASSERT_EQ(AudioFileInitializeWithCallbacks(&storage, LongFile::Read, LongFile::Write, LongFile::GetSize,
                                             LongFile::SetSize, kFileType_M4A, &material.format, 0, &file),
            kNoError);
  ASSERT_EQ(AudioFileSetProperty(file, kFileProperty_MagicCookie, static_cast<UInt32>(material.cookie.size()),
                                 material.cookie.data()),
            kNoError);
  const Bytes large(300 << 20);
  SInt64 packet = 0;
  const auto append = [&](const Bytes& bytes) {
    UInt32 count = 1;
    const auto size = static_cast<UInt32>(bytes.size());
    const AudioStreamPacketDescription description{0, 0, size};
    ASSERT_EQ(AudioFileWritePackets(file, true, size, &description, packet++, &count, bytes.data()), kNoError);
  };
  while (packet < 15) append(large);
  append(material.packets[5]);
  ASSERT_EQ(AudioFileClose(file), kNoError);

  ASSERT_EQ(
      AudioFileOpenWithCallbacks(&storage, LongFile::Read, nullptr, LongFile::GetSize, nullptr, kFileType_M4A, &file),
      kNoError);
  Bytes last(material.packets[5].size());
  UInt32 count = 1;
  UInt32 bytes = 0;
  EXPECT_EQ(AudioFileReadPackets(file, true, &bytes, nullptr, 15, &count, last.data()), kNoError);
  EXPECT_EQ(last, material.packets[5]);
  SInt64 total = 0;
  UInt32 size = sizeof total;
  EXPECT_EQ(AudioFileGetProperty(file, kFileProperty_NumberBytes, &size, &total), kNoError);
  EXPECT_EQ(total, 15 * SInt64{300 << 20} + static_cast<SInt64>(last.size()));
  AudioFileClose(file);
}

TEST(MP4Writing, RefusesWhatCannotBeStored) {
  const TemporaryFolder folder;
  const Material material(Record(folder, "a.mp4", "-map 0 -c:a aac"));
  MemoryFile memory;
  OpenFile file = memory.Create(kFileType_MP4, material.format);
  const Bytes& packet = material.packets[3];
  const auto size = static_cast<UInt32>(packet.size());
  const auto write = [&](SInt64 start, const AudioStreamPacketDescription* description) {
    UInt32 count = 1;
    return AudioFileWritePackets(file, true, size, description, start, &count, packet.data());
  };
  const AudioStreamPacketDescription whole{0, 0, size}, tooLong{1, 0, size}, tooEarly{-1, 0, 10};
  EXPECT_EQ(write(1, &whole), kFileError_InvalidPacket);
  EXPECT_EQ(write(0, nullptr), kFileError_InvalidPacket);
  EXPECT_EQ(write(0, &tooLong), kFileError_BadPropertySize);
  EXPECT_EQ(write(0, &tooEarly), kFileError_BadPropertySize);
  const QLRef artwork = QLRef::Adopt(QLDataCreate("x", 1));
  EXPECT_EQ(file.Set(kFileProperty_AlbumArtwork, artwork.Get()), kFileError_UnsupportedProperty);
  EXPECT_EQ(file.Set(kFileProperty_SourceBitDepth, SInt32{24}), kFileError_UnsupportedProperty);

  // Nobody could decode it without the cookie.
  EXPECT_EQ(Append(file, material.packets, kFileError_InvalidCookie), 0);
  EXPECT_EQ(AudioFileClose(file), kFileError_InvalidCookie);
  EXPECT_EQ(SetBytes(file, kFileProperty_MagicCookie, material.cookie), kNoError);
  EXPECT_EQ(write(0, &whole), kNoError);
  EXPECT_EQ(file.Close(), kNoError);
  EXPECT_EQ(PacketsOf(memory.Read()), std::vector<Bytes>(1, packet));

  const struct {
    OSType fileType;
    UInt32 formatID;
    size_t cookieSize;
  } badCookies[] = {
      {kFileType_M4A, kFileType_AC3, 12}, {kFileType_M4A, kFormatID_Lossless, 30}, {kFileType_3GP, kFormatID_AMR, 46}};
  for (const auto& bad : badCookies) {
    AudioStreamBasicDescription format = material.format;
    format.formatID = bad.formatID;
    MemoryFile otherMemory;
    const OpenFile other = otherMemory.Create(bad.fileType, format);
    EXPECT_EQ(SetBytes(other, kFileProperty_MagicCookie, Bytes(bad.cookieSize)), kFileError_InvalidChunk);
  }
  AudioStreamBasicDescription format = material.format;
  format.formatID = FourCC("Qclp");
  EXPECT_THROW(memory.Create(kFileType_3GP, format), OSStatus);
  EXPECT_EQ(PacketsOf(memory.Read()), std::vector<Bytes>(1, packet));
}

}  // namespace
