/*
 * Lets tests reach audio files through a path or through a buffer in memory, and puts damaged ones
 * through a long series of queries. Opening throws on failure and otherwise hands the file to an
 * OpenFile, which closes it. The callbacks of MemoryFile work on its own bytes and can cut
 * transfers short. ReadDamagedCopies leads both routes into ReadEverything, which asks for
 * properties, reads the packets and asks again. The marker and dictionary helpers copy texts into
 * C++ strings before the references behind them are released.
 */
#include "support/AudioFiles.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <random>

#include "platform/runtime/QLRef.h"
#include "support/Damage.h"
#include "support/Files.h"

namespace {

// Owns the URL for the length of one call: as a temporary argument it lives until the full
// expression ends. A copy would release the same reference twice.
class FileURL {
 public:
  explicit FileURL(const std::string& path) : mURL(QLURLCreateWithFilePath(path.c_str(), false)) {}
  ~FileURL() { QLRelease(mURL); }
  FileURL(const FileURL&) = delete;
  FileURL& operator=(const FileURL&) = delete;
  operator QLURLRef() const { return mURL; }

 private:
  QLURLRef mURL;
};

AudioFileID OpenPath(const std::string& path, SInt8 permissions, OSType typeHint) {
  AudioFileID file = nullptr;
  ThrowIfError(AudioFileOpenURL(FileURL(path), permissions, typeHint, &file));
  return file;
}

}  // namespace

OpenFile OpenFile::Read(const std::string& path, OSType typeHint) {
  return OpenFile(OpenPath(path, kFilePermission_Read, typeHint));
}

OpenFile OpenFile::Edit(const std::string& path, OSType typeHint) {
  return OpenFile(OpenPath(path, kFilePermission_ReadWrite, typeHint));
}

OpenFile OpenFile::Create(const std::string& path, OSType fileType, const AudioStreamBasicDescription& format,
                          UInt32 flags) {
  AudioFileID file = nullptr;
  ThrowIfError(AudioFileCreateWithURL(FileURL(path), fileType, &format, flags, &file));
  // Ownership starts only here, after the status was checked, so a failed call leaves nothing to
  // close.
  return OpenFile(file);
}

std::vector<UInt8> OpenFile::GetBytes(UInt32 property) const {
  UInt32 size = 0;
  ThrowIfError(AudioFileGetPropertyInfo(mFile, property, &size, nullptr));
  std::vector<UInt8> bytes(size);
  // An empty vector may have a null data pointer; this byte gives the call a valid address even
  // when the size is 0.
  UInt8 none = 0;
  ThrowIfError(AudioFileGetProperty(mFile, property, &size, bytes.empty() ? &none : bytes.data()));
  // The second call may report fewer bytes than the first one announced, so the surplus is cut
  // off.
  bytes.resize(size);
  return bytes;
}

// Reads blocks of up to 1000 packets until a read returns none, which is the only way out besides
// an exception.
std::vector<UInt8> OpenFile::ReadPackets(std::vector<AudioStreamPacketDescription>* descriptions) const {
  constexpr UInt32 kPacketsAtOnce = 1000;
  std::vector<UInt8> all;
  std::vector<UInt8> block(size_t{kPacketsAtOnce} * Get<UInt32>(kFileProperty_MaximumPacketSize));
  std::vector<AudioStreamPacketDescription> found(kPacketsAtOnce);
  for (SInt64 start = 0;;) {
    UInt32 packets = kPacketsAtOnce;
    UInt32 bytes = 0;
    ThrowIfError(AudioFileReadPackets(mFile, true, &bytes, found.data(), start, &packets, block.data()));
    if (packets == 0) return all;
    if (descriptions) {
      for (UInt32 i = 0; i < packets; ++i) {
        descriptions->push_back(found[i]);
        // Offsets count from the start of their block. If earlier blocks brought 4000 bytes, a
        // packet at 12 in this one ends up at 4012. The block must therefore be appended after
        // this loop, not before.
        descriptions->back().startOffset += static_cast<SInt64>(all.size());
      }
    }
    all.insert(all.end(), block.begin(), block.begin() + bytes);
    start += packets;
  }
}

OpenFile MemoryFile::Read(OSType typeHint) {
  AudioFileID file = nullptr;
  // The library keeps this object's address for its callbacks, so the MemoryFile has to stay in
  // place and outlive the OpenFile. The same holds for the other ways to open it.
  ThrowIfError(AudioFileOpenWithCallbacks(this, ReadProc, nullptr, GetSizeProc, nullptr, typeHint, &file));
  return OpenFile(file);
}

OpenFile MemoryFile::ReadToTheEnd(OSType typeHint) {
  AudioFileID file = nullptr;
  ThrowIfError(AudioFileOpenWithCallbacks(this, ReadProc, nullptr, nullptr, nullptr, typeHint, &file));
  return OpenFile(file);
}

OpenFile MemoryFile::Edit(OSType typeHint) {
  AudioFileID file = nullptr;
  ThrowIfError(AudioFileOpenWithCallbacks(this, ReadProc, WriteProc, GetSizeProc, SetSizeProc, typeHint, &file));
  return OpenFile(file);
}

OpenFile MemoryFile::Create(OSType fileType, const AudioStreamBasicDescription& format, UInt32 flags) {
  AudioFileID file = nullptr;
  ThrowIfError(AudioFileInitializeWithCallbacks(this, ReadProc, WriteProc, GetSizeProc, SetSizeProc, fileType, &format,
                                                flags, &file));
  return OpenFile(file);
}

OSStatus MemoryFile::ReadProc(void* self, SInt64 position, UInt32 count, void* buffer, UInt32* outCount) {
  const auto& file = *static_cast<MemoryFile*>(self);
  // A position beyond the end becomes the end, and so does a negative one, which turns into a huge
  // unsigned value. With 10 bytes, a read of 5 at position 8 gives 2, and one at position 20 gives
  // 0 without an error.
  const size_t start = std::min<size_t>(position, file.bytes.size());
  *outCount = static_cast<UInt32>(std::min<size_t>({count, file.bytes.size() - start, file.largestTransfer}));
  if (*outCount > 0) std::memcpy(buffer, file.bytes.data() + start, *outCount);
  return kNoError;
}

OSStatus MemoryFile::WriteProc(void* self, SInt64 position, UInt32 count, const void* buffer, UInt32* outCount) {
  auto& file = *static_cast<MemoryFile*>(self);
  const size_t start = std::min<size_t>(position, file.capacity);
  *outCount = static_cast<UInt32>(std::min<size_t>({count, file.capacity - start, file.largestTransfer}));
  // Counts down on each call, even one that the capacity already cut. Starting from 2, two writes
  // pass and the third sees 0. If it has more than 16 bytes, half of them are written, and the
  // next call sees -1 and writes nothing. A smaller one writes nothing at once. Failures show as a
  // short count, never as an error status.
  const SInt64 goodWrites = file.writesBeforeFailure--;
  if (goodWrites == 0 && *outCount > 16) {
    *outCount /= 2;  // the call for the other half fails
  } else if (goodWrites == 0) {
    *outCount = 0;
    // Skips -1, so that a small write fails in one call and the next one passes again.
    --file.writesBeforeFailure;
  } else if (goodWrites == -1) {
    *outCount = 0;
  }
  // Without this return, a refused write behind the end would still enlarge the file up to its
  // start position.
  if (*outCount == 0) return kNoError;
  // A write inside the file keeps its size; one that starts behind the end leaves zeros in the
  // gap.
  file.bytes.resize(std::max(file.bytes.size(), start + *outCount));
  std::memcpy(file.bytes.data() + start, buffer, *outCount);
  return kNoError;
}

SInt64 MemoryFile::GetSizeProc(void* self) { return static_cast<SInt64>(static_cast<MemoryFile*>(self)->bytes.size()); }

OSStatus MemoryFile::SetSizeProc(void* self, SInt64 size) {
  static_cast<MemoryFile*>(self)->bytes.resize(size);
  return kNoError;
}

FullDisk::FullDisk(size_t largestFile) {
  // By default this signal ends the process. Ignored, it lets the write that crosses the limit
  // fail with an error instead. It stays ignored after the destructor.
  signal(SIGXFSZ, SIG_IGN);
  // Only the soft limit is lowered. The hard one stays unlimited, so that the destructor may raise
  // the soft one again.
  const rlimit limit{largestFile, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &limit);
}

FullDisk::~FullDisk() {
  // Lifts the limit altogether instead of restoring an earlier one, so two of these objects must
  // not overlap.
  const rlimit limit{RLIM_INFINITY, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &limit);
}

namespace {

// A null string gives an empty text.
std::string TextOf(const void* string) {
  char text[1000] = "";
  if (string) QLStringGetCString(static_cast<QLStringRef>(string), text, sizeof text, kQLEncoding_UTF8);
  return text;
}

constexpr UInt32 kPlainProperties[] = {
    kFileProperty_NumberBytes,     kFileProperty_NumberPackets,     kFileProperty_DataFormat,
    kFileProperty_FormatList,      kFileProperty_MagicCookie,       kFileProperty_ChannelLayout,
    kFileProperty_PacketTableInfo, kFileProperty_DeferSizeUpdates,  kFileProperty_DataOffset,
    kFileProperty_FileType,        kFileProperty_IsOptimized,       kFileProperty_MaximumPacketSize,
    kFileProperty_BitRate,         kFileProperty_EstimatedDuration, kFileProperty_IsAtEnd,
    kFileProperty_SourceBitDepth,  kFileProperty_ChunkIDs,          kFileProperty_ReserveDuration,
    kFileProperty_AudioTrackCount, kFileProperty_UseAudioTrack,     kFileProperty_PacketSizeUpperBound,
    kFileProperty_ID3Tag};
// Their values are references that the caller has to release, unlike the plain ones above.
constexpr UInt32 kObjectProperties[] = {kFileProperty_InfoDictionary, kFileProperty_SoundCheckDictionary,
                                        kFileProperty_AlbumArtwork, kFileProperty_Lyrics};
constexpr UInt32 kTranslations[] = {kFileProperty_PacketToFrame, kFileProperty_FrameToPacket,
                                    kFileProperty_PacketToByte, kFileProperty_ByteToPacket};

/// Exactly as many bytes as the file said, so that the sanitizer sees one too many.
std::vector<UInt8> GetProperty(AudioFileID file, UInt32 property) {
  UInt32 size = 0;
  // A refusal counts as an empty value, since a damaged file may lack any property.
  if (AudioFileGetPropertyInfo(file, property, &size, nullptr) != kNoError || size == 0) return {};
  std::vector<UInt8> value(size);
  if (AudioFileGetProperty(file, property, &size, value.data()) != kNoError) return {};
  EXPECT_LE(size, value.size());
  // The expectation above only records a failure and goes on, so the size is still kept within
  // what was allocated.
  value.resize(std::min<size_t>(size, value.size()));
  return value;
}

void ReleaseNames(const AudioFileMarker* markers, UInt32 count) {
  for (UInt32 i = 0; i < count; ++i) QLRelease(markers[i].name);
}

// Reads the packets singly and 57 at a time, each with both read calls. The first loop moves on by
// the number asked for, the second by the number received.
void ReadPacketsInEveryWay(AudioFileID file) {
  UInt32 size = sizeof(UInt32);
  UInt32 largest = 0;
  if (AudioFileGetProperty(file, kFileProperty_PacketSizeUpperBound, &size, &largest) != kNoError) return;
  // Limits a packet to 16 MiB before the buffers are sized by it: 57 of them still fit a 32-bit
  // byte count.
  ASSERT_LE(largest, 1u << 24);
  for (const UInt32 atOnce : {1u, 57u}) {
    std::vector<UInt8> buffer(size_t{atOnce} * largest);
    std::vector<AudioStreamPacketDescription> descriptions(atOnce);
    // A failed assertion leaves only this lambda; the loops that call it go on.
    const auto check = [&](UInt32 packets, UInt32 bytes) {
      ASSERT_LE(packets, atOnce);
      ASSERT_LE(bytes, buffer.size());
    };
    // The end of a damaged file can lie anywhere: a few packets more than it has bytes are always enough.
    for (SInt64 start = 0; start < 100'000; start += atOnce) {
      UInt32 packets = atOnce;
      UInt32 bytes = 0;
      const OSStatus status =
          AudioFileReadPackets(file, true, &bytes, descriptions.data(), start, &packets, buffer.data());
      if (status != kNoError || packets == 0) break;
      check(packets, bytes);
    }
    for (SInt64 start = 0; start < 100'000;) {
      UInt32 packets = atOnce;
      // Here the byte count goes in as the room in the buffer and comes out as the bytes read, so
      // it is set anew for each call.
      auto bytes = static_cast<UInt32>(buffer.size());
      const OSStatus status =
          AudioFileReadPacketData(file, false, &bytes, descriptions.data(), start, &packets, buffer.data());
      if (status != kNoError || packets == 0) break;
      check(packets, bytes);
      start += packets;
    }
  }
}

}  // namespace

void ReadEverything(AudioFileID file) {
  // Some formats know more after they were read: ask before and after.
  for (int round = 0; round < 2; ++round) {
    for (const UInt32 property : kPlainProperties) GetProperty(file, property);
    for (const UInt32 property : kObjectProperties) {
      const std::vector<UInt8> object = GetProperty(file, property);
      // An empty value, from a property that was refused, holds no reference to release.
      if (object.size() == sizeof(QLTypeRef)) QLRelease(LoadNative<QLTypeRef>(object.data()));
    }
    if (const std::vector<UInt8> markers = GetProperty(file, kFileProperty_MarkerList); markers.size() >= 8) {
      // The walk trusts the count in the list. As the buffer is exactly as large as the file said,
      // a count that is too high leads outside it, where the sanitizer reports it.
      const auto* list = reinterpret_cast<const AudioFileMarkerList*>(markers.data());
      ReleaseNames(list->markers, list->numberMarkers);
    }
    if (const std::vector<UInt8> regions = GetProperty(file, kFileProperty_RegionList); regions.size() >= 8) {
      const auto* list = reinterpret_cast<const AudioFileRegionList*>(regions.data());
      const AudioFileRegion* region = list->regions;
      for (UInt32 i = 0; i < list->numberRegions; ++i) {
        QLRelease(region->name);
        ReleaseNames(region->markers, region->numberMarkers);
        // Regions vary in size with their markers: one with 3 markers ends where a fourth would
        // begin, and the next region starts there. Indexing the regions as an array would miss
        // this.
        region = reinterpret_cast<const AudioFileRegion*>(region->markers + region->numberMarkers);
      }
    }
    // The start, a place nearby, one far behind the end, the largest number and a negative one.
    // The answers are ignored; the calls only have to return.
    for (const SInt64 place : {SInt64{0}, SInt64{7}, SInt64{1} << 40, std::numeric_limits<SInt64>::max(), SInt64{-1}}) {
      for (const UInt32 property : kTranslations) {
        // The place stands in both leading fields, so one record serves either direction of a
        // translation.
        AudioBytePacketTranslation record{place, place, 0, 0};
        UInt32 size = property == kFileProperty_PacketToFrame || property == kFileProperty_FrameToPacket
                          ? sizeof(AudioFileFrameTranslation)
                          : sizeof record;
        AudioFileGetProperty(file, property, &size, &record);
      }
    }
    const std::vector<UInt8> chunks = GetProperty(file, kFileProperty_ChunkIDs);
    for (size_t i = 0; i + 4 <= chunks.size(); i += 4) {
      const auto chunk = LoadNative<UInt32>(chunks.data() + i);
      UInt32 count = 0;
      AudioFileCountUserData(file, chunk, &count);
      // At most four items per chunk ID are read, however many the file claims. If counting fails,
      // the count stays 0.
      for (UInt32 index = 0; index < std::min(count, 4u); ++index) {
        UInt32 size = 0;
        if (AudioFileGetUserDataSize(file, chunk, index, &size) != kNoError) continue;
        ASSERT_LE(size, 1u << 26);
        // The extra byte keeps the data pointer valid for an item of size 0.
        std::vector<UInt8> data(size_t{size} + 1);
        AudioFileGetUserData(file, chunk, index, &size, data.data());
      }
    }
    // Packets are read once, at the end of the first round, so that the second round asks a file
    // that was read.
    if (round == 0) ReadPacketsInEveryWay(file);
  }
}

void ReadDamagedCopies(const std::string& goodFile, int count) {
  const TemporaryFolder folder;
  // Keeps the extension of the good file, as no type hint is given when the copy is opened.
  const std::string path = folder / ("damaged" + std::filesystem::path(goodFile).extension().string());
  const auto memoryInUse = [] {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    // On Linux this is the peak in kilobytes, so the result is in megabytes. A peak never falls:
    // the difference taken below shows how far the copies raised it, not what is in use at the
    // end.
    return usage.ru_maxrss / 1024;
  };
  const auto memoryBefore = memoryInUse();
  ForDamagedCopies(ReadWholeFile(goodFile), count, [&](ByteSpan damaged) {
    const std::clock_t start = std::clock();  // the processor's time: others may be busy, too
    WriteWholeFile(path, damaged);
    MemoryFile memory({damaged.begin(), damaged.end()});
    try {
      // The temporary file is open until ReadEverything returns and is closed before the copy is
      // compared below.
      ReadEverything(OpenFile::Read(path));
    } catch (OSStatus) {
      // It need not open.
    }
    try {
      ReadEverything(memory.Read());
    } catch (OSStatus) {
    }
    // Two seconds of processor time cover writing the copy and reading it on both routes.
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
    EXPECT_TRUE(std::ranges::equal(ReadWholeFile(path), damaged));
  });
#ifdef __SANITIZE_ADDRESS__
  constexpr int kQuarantine = 256;  // of memory that is free already
#else
  constexpr int kQuarantine = 0;
#endif
  EXPECT_LT(memoryInUse() - memoryBefore, 300 + kQuarantine) << "megabytes";
}

OSStatus SetMarkers(AudioFileID file, const std::vector<Marker>& markers) {
  // The bytes start as zeros, so the count begins at 0 and goes up with each marker.
  std::vector<UInt8> bytes(sizeof(AudioFileMarkerList) + markers.size() * sizeof(AudioFileMarker));
  auto& list = *reinterpret_cast<AudioFileMarkerList*>(bytes.data());
  // Holds the strings until the property is set, because the list has only plain pointers to them.
  // An empty name is passed as null, which GetMarkers turns back into an empty text.
  std::vector<QLRef> names;
  for (const Marker& marker : markers) {
    names.push_back(QLRef::Adopt(marker.name.empty() ? nullptr : QLStringCreateWithUTF8(marker.name.c_str())));
    AudioFileMarker& listed = list.markers[list.numberMarkers++];
    listed.markerID = marker.id;
    listed.framePosition = marker.position;
    listed.name = names.back();
  }
  return AudioFileSetProperty(file, kFileProperty_MarkerList, static_cast<UInt32>(bytes.size()), bytes.data());
}

std::vector<Marker> GetMarkers(const OpenFile& file) {
  std::vector<Marker> markers;
  const std::vector<UInt8> bytes = file.GetBytes(kFileProperty_MarkerList);
  if (bytes.empty()) return markers;
  const auto& list = *reinterpret_cast<const AudioFileMarkerList*>(bytes.data());
  for (const AudioFileMarker& marker : std::span(list.markers, list.numberMarkers)) {
    markers.push_back({marker.markerID, marker.framePosition, TextOf(marker.name)});
    // The list hands over a reference to each name, which may go only after its text was copied.
    QLRelease(marker.name);
  }
  return markers;
}

std::map<std::string, std::string> GetInfo(const OpenFile& file) {
  // The keys and values below are borrowed from this dictionary, so it must live until their texts
  // are copied. TextOf takes both as strings.
  const QLRef object = QLRef::Adopt(file.Get<QLDictionaryRef>(kFileProperty_InfoDictionary));
  std::vector<const void*> keys(QLDictionaryGetCount(object)), values(keys.size());
  QLDictionaryGetKeysAndValues(object, keys.data(), values.data());
  std::map<std::string, std::string> info;
  for (size_t i = 0; i < keys.size(); ++i) info[TextOf(keys[i])] = TextOf(values[i]);
  return info;
}

AudioStreamBasicDescription LinearPCM(Float64 sampleRate, UInt32 channels, UInt32 bits, UInt32 flags) {
  // Each sample is rounded up to whole bytes before the channels are counted: 20 bits take 3
  // bytes, so a stereo frame takes 6. A packet is one frame, which is why both sizes are the same.
  const UInt32 frameBytes = (bits + 7) / 8 * channels;
  return {sampleRate, kFormatID_LinearPCM, flags, frameBytes, 1, frameBytes, channels, bits, 0};
}

std::vector<UInt8> NoiseBytes(size_t count) {
  // The standard fixes this engine's numbers for a given seed. Each byte is the lowest eight bits
  // of one number, so a shorter result is the beginning of a longer one.
  std::mt19937 random(7);
  std::vector<UInt8> bytes(count);
  std::ranges::generate(bytes, [&] { return static_cast<UInt8>(random()); });
  return bytes;
}
