#include <algorithm>
#include <cmath>
#include <cstring>

#include "Media.h"
#include "support/AudioFiles.h"
#include "support/Damage.h"
#include "support/ExtFile.h"

namespace {

constexpr UInt32 kFramesInFile = 30000;
using Samples = std::vector<Float32>;

Float32 LargestDifference(const Float32* left, const Float32* right, size_t samples) {
  Float32 largest = 0;
  for (size_t i = 0; i < samples; ++i) largest = std::max(largest, std::abs(left[i] - right[i]));
  return largest;
}

/// By how many frames stereo sound is late, where encoding has changed its samples.
int DelayOf(const Samples& found, const Samples& expected) {
  constexpr int kMost = 40, kFirst = 4000, kCompared = 8000;
  int best = -kMost;
  Float64 least = 1e9;
  for (int delay = -kMost; delay <= kMost; ++delay) {
    Float64 error = 0;
    for (int i = kFirst; i < kFirst + kCompared; ++i) error += std::pow(found[i + 2 * delay] - expected[i], 2);
    if (error < least) best = delay;
    least = std::min(least, error);
  }
  return best;
}

/// Changes bytes wherever they stand in a file.
void Replace(const std::string& path, const Bytes& from, const Bytes& to) {
  Bytes file = ReadWholeFile(path);
  for (auto found = file.begin(); found != file.end();) {
    found = std::search(found, file.end(), from.begin(), from.end());
    if (found != file.end()) found = std::ranges::copy(to, found).out;
  }
  WriteWholeFile(path, file);
}

Samples DecodeWithPeer(const std::string& path, UInt32 channels) {
  const char* first = channels == 1 ? " -af 'pan=mono|c0=c0'" : "";
  RunTool("ffmpeg -v error -y -i " + path + first + " -f f32le " + path + ".raw");
  const Bytes bytes = ReadWholeFile(path + ".raw");
  Samples samples(bytes.size() / sizeof(Float32));
  std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(Float32));
  return samples;
}

/// Opens a file to be read in its own rate and channels.
ExtFile OpenAsFloats(const std::string& path) {
  ExtFile file = ExtFile::Open(path);
  const auto format = file.Get<AudioStreamBasicDescription>(kExtFileProperty_FileDataFormat);
  EXPECT_EQ(file.SetClientFormat(LinearPCM(format.sampleRate, format.channelsPerFrame, 32, true, true)), 0);
  return file;
}

}  // namespace

TEST(CompressedFiles, SoundAsInOtherPrograms) {
  const Bytes kNoLayer = {0x56, 0xE5, 0x00}, kLayerAt44100 = {0x56, 0xE5, 0xA0};
  const Bytes kLosslessOfPeer = {'a', 'l', 'a', 'c'}, kLossless = {'q', 'v', 'l', 's'};
  struct Case {
    const char* name;
    const char* command;
    Float32 afterSeek = 0;  // how much decoders may differ that start in the middle
    UInt32 channels = 2;
  };
  for (const Case& test : {
           Case{"ms.wav", "ffmpeg -v error -i in.wav -c:a adpcm_ms "},
           Case{"dvi.wav", "ffmpeg -v error -i in.wav -c:a adpcm_ima_wav "},
           Case{"ima.aiff", "ffmpeg -v error -i in.wav -c:a adpcm_ima_qt ", 0.01},
           Case{"layer3.wav", "ffmpeg -v error -i in.wav -c:a libmp3lame "},
           Case{"constant.mp3", "lame --quiet -b 128 in.wav "},
           Case{"variable.mp3", "lame --quiet -V 4 in.wav "},
           Case{"other.mp3", "ffmpeg -v error -i in.wav "},
           Case{"raw.aac", "ffmpeg -v error -i in.wav -c:a aac -aac_pns 0 "},
           Case{"dolby.ac3", "ffmpeg -v error -i in.wav ", 0.001},
           Case{"plain.m4a", "ffmpeg -v error -i in.wav -c:a aac -aac_pns 0 "},
           Case{"lossless.m4a", "ffmpeg -v error -i in.wav -c:a alac "},
           Case{"layered.m4a", "ffmpeg -v error -i in.wav -ar 22050 -ac 1 -c:a aac -aac_pns 0 ", 0, 1},
       }) {
    SCOPED_TRACE(test.name);
    const TemporaryFolder folder;
    WriteTones(folder / "in.wav", kFramesInFile, 44100, 2);
    const std::string path = folder / test.name;
    RunTool("cd " + folder.Path().string() + " && " + test.command + test.name);
    if (std::strcmp(test.name, "layered.m4a") == 0) Replace(path, kNoLayer, kLayerAt44100);
    const Samples expected = DecodeWithPeer(path, test.channels);
    Replace(path, kLosslessOfPeer, kLossless);

    const ExtFile file = OpenAsFloats(path);
    EXPECT_EQ(file.Get<AudioStreamBasicDescription>(kExtFileProperty_FileDataFormat).sampleRate, 44100);
    const Samples found = ReadFrames(file, 1000, SIZE_MAX, test.channels);
    EXPECT_EQ(file.Get<SInt64>(kExtFileProperty_NumberFrames), found.size() / test.channels);
    ASSERT_GE(found.size(), kFramesInFile * test.channels);
    ASSERT_GE(expected.size(), found.size());
    EXPECT_EQ(LargestDifference(found.data(), expected.data(), found.size()), 0);

    // Wherever a decoder starts, it gives the same.
    constexpr size_t kCompared = 12000;
    for (const SInt64 frame : {17000, 3, 7777}) {
      ASSERT_EQ(ExtAudioFileSeek(file, frame), 0);
      const Samples part = ReadFrames(file, 1000, kCompared, test.channels);
      ASSERT_EQ(part.size(), kCompared * test.channels);
      EXPECT_LE(LargestDifference(part.data(), &found[frame * test.channels], part.size()), test.afterSeek) << frame;
    }
  }
}

TEST(CompressedFiles, StartAndEndWhereTheyShouldAtAnyRate) {
  const TemporaryFolder folder;
  WriteTones(folder / "in.wav", kFramesInFile, 44100, 2);
  RunTool("cd " + folder.Path().string() + " && ffmpeg -v error -i in.wav -c:a aac -aac_pns 0 a.m4a");
  const auto read = [](const std::string& path, SInt64 frame) {
    ExtFile file = ExtFile::Open(path);
    EXPECT_EQ(file.SetClientFormat(LinearPCM(22050, 2, 32, true, true)), 0);
    EXPECT_EQ(ExtAudioFileSeek(file, frame), 0);
    return ReadFrames(file, 1000);
  };
  for (const SInt64 frame : {0, 16000}) {
    const Samples expected = read(folder / "in.wav", frame);
    const Samples found = read(folder / "a.m4a", frame);
    ASSERT_NEAR(found.size(), expected.size(), 2 * 23);
    EXPECT_EQ(DelayOf(found, expected), 0);
  }
}

TEST(CompressedFiles, HoldTheFramesThatWereWritten) {
  const TemporaryFolder folder;
  WriteTones(folder / "in.wav", kFramesInFile, 44100, 2);
  const Samples written = DecodeWithPeer(folder / "in.wav", 2);
  struct Case {
    OSType fileType;
    const char* formatID;
    bool isLossless;
  };
  for (const Case& test :
       {Case{kFileType_M4A, "aac ", false}, Case{kFileType_M4A, "qvls", true}, Case{kFileType_HVF, "aac ", false},
        Case{kFileType_HVF, "qvls", true}, Case{kFileType_HVF, "ima4", false}}) {
    SCOPED_TRACE(std::string(test.formatID) + (test.fileType == kFileType_HVF ? " in HVF" : " in M4A"));
    const AudioStreamBasicDescription format = {
        .sampleRate = 44100, .formatID = SONORIX_4CC(test.formatID), .channelsPerFrame = 2};
    const std::string path = folder / "out";
    for (const auto write : {ExtAudioFileWrite, ExtAudioFileWriteAsync}) {
      ExtFile file = ExtFile::Create(path, test.fileType, format);
      ASSERT_EQ(file.SetClientFormat(LinearPCM(44100, 2, 32, true, true)), 0);
      for (size_t i = 0; i < written.size(); i += 2000) {
        Samples block(&written[i], &written[i] + 2000);
        const AudioBufferList list = {1, {{2, 8000, block.data()}}};
        ASSERT_EQ(write(file, 1000, &list), 0);
      }
      ASSERT_EQ(file.Dispose(), 0);

      const Samples found = ReadFrames(OpenAsFloats(path), 1000);
      ASSERT_EQ(found.size(), written.size());
      EXPECT_EQ(DelayOf(found, written), 0);
      EXPECT_TRUE(!test.isLossless || found == written);
    }
  }
}

/// Encoders are late, and may need another packet for a few frames.
TEST(CompressedFiles, HoldRecordingsOfAnyLength) {
  const TemporaryFolder folder;
  const std::string path = folder / "out";
  for (const auto& [fileType, formatID] : {std::pair{kFileType_AC3, "ac-3"}, std::pair{kFileType_MP4, "ac-3"},
                                           std::pair{kFileType_HVF, "ac-3"}, std::pair{kFileType_M4A, "aac "}}) {
    for (const UInt32 channels : {1u, 2u, 6u}) {
      for (const UInt32 frames : {1u, 1280u, 1281u, 1535u, 1536u, 1537u, 2817u, 3071u, 3073u}) {
        SCOPED_TRACE(testing::Message() << "file type " << fileType << ", " << channels << " channels, " << frames
                                        << " frames");
        const AudioStreamBasicDescription format = {
            .sampleRate = 48000, .formatID = SONORIX_4CC(formatID), .channelsPerFrame = channels};
        ExtFile file = ExtFile::Create(path, fileType, format);
        ASSERT_EQ(file.SetClientFormat(LinearPCM(48000, channels, 32, true, true)), 0);
        ASSERT_EQ(WriteFrames(file, Samples(frames * channels, 0.1f), channels), 0);
        ASSERT_EQ(file.Dispose(), 0);
        const size_t found = ReadFrames(OpenAsFloats(path), 1000, SIZE_MAX, channels).size() / channels;
        // Bare packets do not tell where the recording starts and ends.
        EXPECT_TRUE(fileType == kFileType_AC3 ? found >= frames + 256 : found == frames) << found;
      }
    }
  }
}

TEST(CompressedFiles, MayHoldNothing) {
  const TemporaryFolder folder;
  for (const auto& [fileType, formatID] :
       {std::pair{kFileType_M4A, "aac "}, std::pair{kFileType_M4A, "qvls"}, std::pair{kFileType_M4A, "ac-3"},
        std::pair{kFileType_HVF, "aac "}, std::pair{kFileType_HVF, "ac-3"}}) {
    SCOPED_TRACE(testing::Message() << "file type " << fileType << ", " << formatID);
    const AudioStreamBasicDescription format = {
        .sampleRate = 44100, .formatID = SONORIX_4CC(formatID), .channelsPerFrame = 2};
    ExtFile recording = ExtFile::Create(folder / "out", fileType, format);
    ASSERT_EQ(recording.SetClientFormat(LinearPCM(44100, 2, 32, true, true)), 0);
    ASSERT_EQ(recording.Dispose(), 0);
    const ExtFile file = OpenAsFloats(folder / "out");
    EXPECT_EQ(file.Get<SInt64>(kExtFileProperty_NumberFrames), 0);
    EXPECT_TRUE(ReadFrames(file, 1000).empty());
  }
}

TEST(CompressedFiles, GoOnWhenTheDiskHasRoomAgain) {
  const TemporaryFolder folder;
  const AudioStreamBasicDescription format = {
      .sampleRate = 44100, .formatID = SONORIX_4CC("aac "), .channelsPerFrame = 2};
  ExtFile recording = ExtFile::Create(folder / "out.m4a", kFileType_M4A, format);
  ASSERT_EQ(recording.SetClientFormat(LinearPCM(44100, 2, 32, true, true)), 0);
  Samples noise(2 * 44100);
  std::minstd_rand random;
  for (Float32& sample : noise) sample = static_cast<Float32>(random()) / static_cast<Float32>(random.max()) - 0.5f;
  ASSERT_EQ(WriteFrames(recording, noise), 0);
  {
    const FullDisk disk(std::filesystem::file_size(folder / "out.m4a") + 1000);
    EXPECT_NE(WriteFrames(recording, noise), 0);
  }
  for (int second = 0; second < 3; ++second) EXPECT_EQ(WriteFrames(recording, noise), 0);
  EXPECT_EQ(recording.Dispose(), 0);
  EXPECT_GE(ReadFrames(OpenAsFloats(folder / "out.m4a"), 1000).size(), 4 * noise.size());
}

TEST(CompressedFiles, RepeatAndLoseNothingWhenTheDiskHasRoomAgain) {
  struct Case {
    OSType type;
    UInt32 formatID;
    Float32 error;
  };
  Samples ramp(2 * 45000);
  for (size_t i = 0; i < ramp.size(); ++i) ramp[i] = static_cast<Float32>(i / 2) / 45000;
  const auto second = ramp.begin() + 2 * 1000, third = ramp.begin() + 2 * 30000;  // within packets
  for (const auto& [type, formatID, error] :
       {Case{kFileType_NeXT, kFormatID_MuLaw, 0.02f}, Case{kFileType_HVF, kFormatID_IMA4, 0.001f},
        Case{kFileType_M4A, kFormatID_Lossless, 0.0001f}}) {
    SCOPED_TRACE(formatID);
    const TemporaryFolder folder;
    const AudioStreamBasicDescription format = {.sampleRate = 44100, .formatID = formatID, .channelsPerFrame = 2};
    ExtFile recording = ExtFile::Create(folder / "out", type, format);
    ASSERT_EQ(recording.SetClientFormat(LinearPCM(44100, 2, 32, true, true)), 0);
    EXPECT_EQ(WriteFrames(recording, {ramp.begin(), second}), 0);
    {
      const FullDisk disk(20'000);
      for (const auto end : {ramp.end(), third}) EXPECT_NE(WriteFrames(recording, {second, end}), 0);
    }
    EXPECT_EQ(WriteFrames(recording, {second, third}), 0);
    EXPECT_EQ(WriteFrames(recording, {third, ramp.end()}), 0);
    EXPECT_EQ(recording.Dispose(), 0);
    const Samples found = ReadFrames(OpenAsFloats(folder / "out"), 1000);
    ASSERT_EQ(found.size(), ramp.size());
    EXPECT_LT(LargestDifference(found.data(), ramp.data(), ramp.size()), error);
  }
}

TEST(CompressedFiles, AreClosedThoughTheDiskIsFull) {
  const TemporaryFolder folder;
  const AudioStreamBasicDescription format = {
      .sampleRate = 44100, .formatID = SONORIX_4CC("aac "), .channelsPerFrame = 2};
  ExtFile recording = ExtFile::Create(folder / "out.m4a", kFileType_M4A, format);
  const auto file = recording.Get<AudioFileID>(kExtFileProperty_AudioFile);
  const Float64 noReserve = 0;  // so that the table of packets does not fit before the audio
  ASSERT_EQ(AudioFileSetProperty(file, kFileProperty_ReserveDuration, sizeof noReserve, &noReserve), 0);
  ASSERT_EQ(recording.SetClientFormat(LinearPCM(44100, 2, 32, true, true)), 0);
  ASSERT_EQ(WriteFrames(recording, Samples(2 * 44100 * 30)), 0);
  const FullDisk disk(std::filesystem::file_size(folder / "out.m4a"));
  EXPECT_NE(recording.Dispose(), 0);
  EXPECT_EQ(AudioFileClose(file), kFileError_NotOpen);
}

TEST(CompressedFiles, StartWhereTheyShouldThoughTheirEndDoesNotFit) {
  const TemporaryFolder folder;
  WriteTones(folder / "in.wav", kFramesInFile, 44100, 2);
  const Samples written = DecodeWithPeer(folder / "in.wav", 2);
  const AudioStreamBasicDescription format = {.sampleRate = 44100, .formatID = kFormatID_AAC, .channelsPerFrame = 2};
  for (const OSType fileType : {kFileType_M4A, kFileType_HVF}) {
    for (const bool atClose : {false, true}) {
      SCOPED_TRACE(testing::Message() << fileType << atClose);
      ExtFile recording = ExtFile::Create(folder / "out", fileType, format);
      ASSERT_EQ(recording.SetClientFormat(LinearPCM(44100, 2, 32, true, true)), 0);
      ASSERT_EQ(WriteFrames(recording, written), 0);
      const auto inFile = 2 * static_cast<size_t>(recording.Get<SInt64>(kExtFileProperty_NumberFrames));
      {
        const FullDisk disk(std::filesystem::file_size(folder / "out"));
        EXPECT_TRUE(atClose || WriteFrames(recording, written) != 0);
        EXPECT_NE(recording.Dispose(), 0);
      }
      const Samples found = ReadFrames(OpenAsFloats(folder / "out"), 1000);
      EXPECT_EQ(found.size(), inFile - 2 * 1024);  // without what the encoder puts before the sound
      EXPECT_EQ(DelayOf(found, written), 0);
    }
  }
}

/// In the first frame of a stream, or in its cookie, stands where its speakers are.
TEST(CompressedFiles, KeepSurroundSpeakersOnTheirSides) {
  const TemporaryFolder folder;
  const std::string in = folder / "in.wav";
  RunTool("sox -D -r 48000 -n -b 16 -c 4 " + in + " synth 20000s sine 300 sine 300 sine 300 sine 300 remix 0 0 3 0");
  for (const auto& [name, layout] : {std::pair<std::string, std::string>{"a.m4a", "quad"},
                                     {"film.m4a", "5.1(side)"},
                                     {"a.ac3", "quad(side)"},
                                     {"ac3.mp4", "quad(side)"}}) {
    SCOPED_TRACE(name);
    RunTool("ffmpeg -v error -i " + in + " -af 'aformat=channel_layouts=" + layout + "' " +
            (name == "ac3.mp4" ? "-c:a ac3 " : "") + folder / name);
    ExtFile file = ExtFile::Open(folder / name);
    ASSERT_EQ(file.SetClientFormat(LinearPCM(48000, 2, 32, true, true)), 0);
    const UInt32 on = 1;
    ASSERT_EQ(AudioConverterSetProperty(file.Get<AudioConverterRef>(kExtFileProperty_AudioConverter),
                                        kConverterProperty_Downmix, sizeof on, &on),
              0);
    const Samples found = ReadFrames(file, 1000);
    Float32 left = 0, right = 0;
    for (size_t i = 0; i < found.size(); i += 2) {
      left = std::max(left, std::abs(found[i]));
      right = std::max(right, std::abs(found[i + 1]));
    }
    EXPECT_GT(left, 0.1f);
    EXPECT_LT(right, 0.01f);
  }
}

TEST(CompressedFiles, HoldSeveralSpeechFramesInAPacket) {
  const TemporaryFolder folder;
  WriteTones(folder / "in.wav", 24000, 8000, 1);
  RunTool("cd " + folder.Path().string() + " && sox in.wav a.amr-nb && mv a.amr-nb a.amr");
  const ExtFile speech = OpenAsFloats(folder / "a.amr");
  const Samples expected = ReadFrames(speech, 1000, SIZE_MAX, 1);
  ASSERT_GE(expected.size(), 24000u);
  EXPECT_EQ(speech.Get<SInt64>(kExtFileProperty_NumberFrames), expected.size());

  const QLURLRef from = QLURLCreateWithFilePath((folder / "a.amr").c_str(), false);
  const QLURLRef to = QLURLCreateWithFilePath((folder / "a.3gp").c_str(), false);
  AudioFileID source = nullptr, copy = nullptr;
  ASSERT_EQ(AudioFileOpenURL(from, kFilePermission_Read, 0, &source), 0);
  AudioStreamBasicDescription format;
  UInt32 size = sizeof format;
  ASSERT_EQ(AudioFileGetProperty(source, kFileProperty_DataFormat, &size, &format), 0);
  EXPECT_EQ(format.framesPerPacket, 15 * 160u);
  ASSERT_EQ(AudioFileCreateWithURL(to, kFileType_3GP, &format, 0, &copy), 0);
  Bytes cookie(47), packets(10000);
  size = 47;
  ASSERT_EQ(AudioFileGetProperty(source, kFileProperty_MagicCookie, &size, cookie.data()), 0);
  ASSERT_EQ(AudioFileSetProperty(copy, kFileProperty_MagicCookie, size, cookie.data()), 0);
  AudioStreamPacketDescription descriptions[20];
  UInt32 count = 20;
  size = 10000;
  ASSERT_EQ(AudioFileReadPacketData(source, true, &size, descriptions, 0, &count, packets.data()), 0);
  ASSERT_EQ(AudioFileWritePackets(copy, true, size, descriptions, 0, &count, packets.data()), 0);
  EXPECT_EQ(count, 10u);
  for (const AudioFileID file : {source, copy}) EXPECT_EQ(AudioFileClose(file), 0);
  for (const QLURLRef url : {from, to}) QLRelease(url);

  const ExtFile file = OpenAsFloats(folder / "a.3gp");
  EXPECT_EQ(file.Get<SInt64>(kExtFileProperty_NumberFrames), 24000);
  EXPECT_TRUE(ReadFrames(file, 1000, SIZE_MAX, 1) == expected);
  EXPECT_NEAR(std::stod(RunTool("ffprobe -v error -show_entries format=duration -of csv=p=0 " + folder / "a.3gp")), 3,
              0.1);
}

TEST(CompressedFiles, DamageEndsInAResult) {
  const TemporaryFolder folder;
  WriteTones(folder / "in.wav", 8000, 44100, 2);
  for (const std::string name : {"a.mp3", "a.aac", "a.ac3", "a.m4a", "adpcm.wav", "lossless.m4a"}) {
    SCOPED_TRACE(name);
    const std::string path = folder / name;
    const std::string codec = name == "adpcm.wav" ? "-c:a adpcm_ms " : name == "lossless.m4a" ? "-c:a alac " : "";
    RunTool("ffmpeg -v error -i " + folder / "in.wav" + " " + codec + path);
    Replace(path, {'a', 'l', 'a', 'c'}, {'q', 'v', 'l', 's'});
    int opened = 0;
    ForDamagedCopies(ReadWholeFile(path), 150, [&](ByteSpan damaged) {
      WriteWholeFile(path, damaged);
      const QLURLRef url = QLURLCreateWithFilePath(path.c_str(), false);
      ExtAudioFileRef file = nullptr;
      const OSStatus status = ExtAudioFileOpenURL(url, &file);
      QLRelease(url);
      if (status != 0) return;
      ++opened;
      const AudioStreamBasicDescription format = LinearPCM(44100, 2, 32, true, true);
      ExtAudioFileSetProperty(file, kExtFileProperty_ClientDataFormat, sizeof format, &format);
      for (const SInt64 start : {0, 5000, 100}) {
        ExtAudioFileSeek(file, start);
        Samples samples(2000);
        UInt32 frames = 1000;
        for (int blocks = 0; blocks < 20 && frames != 0; ++blocks) {
          frames = 1000;
          AudioBufferList list = {1, {{2, 8000, samples.data()}}};
          if (ExtAudioFileRead(file, &frames, &list) != 0) break;
          ASSERT_LE(frames, 1000u);
        }
      }
      EXPECT_EQ(ExtAudioFileDispose(file), 0);
    });
    EXPECT_GT(opened, 20);
  }
}
