#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "platform/runtime/QLRef.h"
#include "support/AudioFiles.h"
#include "support/ExtFile.h"
#include "support/Files.h"
#include "support/RealTime.h"
#include "support/Sine.h"
#include "support/ToyCodec.h"
#include "utility/HvBufferList.h"

namespace {

const HvStreamBasicDescription kFloatStereo(44100, HvStreamBasicDescription::kFloat32, 2, true);
const HvStreamBasicDescription kSplitStereo(44100, HvStreamBasicDescription::kFloat32, 2, false);
const AudioStreamBasicDescription kFileFormat =
    LinearPCM(44100, 2, 16, kStreamFormat_SignedInteger | kStreamFormat_BigEndian | kStreamFormat_Packed);

QLRef FileURL(const std::string& path) { return QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false)); }

ExtFile CreateFile(const std::string& path) { return ExtFile::Create(path, kFileType_NeXT, kFileFormat); }

/// Stereo frames whose samples tell their place; all are whole 16-bit numbers.
std::vector<Float32> Frames(size_t first, size_t count) {
  std::vector<Float32> samples;
  for (size_t i = 2 * first; i < 2 * (first + count); ++i) samples.push_back(Float32(SInt16(i * 31)) / 32768);
  return samples;
}

TEST(ExtAudioFile, ConvertsOnTheWayInAndOut) {
  const TemporaryFolder folder;
  const std::string path = folder / "sound.au";
  constexpr size_t kFrames = 100000;
  ExtFile writer = CreateFile(path);
  EXPECT_EQ(writer.SetClientFormat(kFloatStereo), 0);
  for (size_t done = 0; done < kFrames; done += 5000) EXPECT_EQ(WriteFrames(writer, Frames(done, 5000)), 0);
  SInt64 position;
  EXPECT_EQ(ExtAudioFileTell(writer, &position), 0);
  EXPECT_EQ(position, SInt64{kFrames});
  EXPECT_EQ(writer.Dispose(), 0);

  EXPECT_EQ(RunTool("soxi -s " + path), "100000\n");
  for (const UInt32 atOnce : {64, 1000, 70000}) {
    const ExtFile reader = ExtFile::Open(path);
    EXPECT_EQ(const_cast<ExtFile&>(reader).SetClientFormat(kFloatStereo), 0);
    EXPECT_TRUE(ReadFrames(reader, atOnce) == Frames(0, kFrames)) << atOnce;
  }
}

TEST(ExtAudioFile, SeeksToFrames) {
  const TemporaryFolder folder;
  ExtFile writer = CreateFile(folder / "sound.au");
  EXPECT_EQ(writer.SetClientFormat(kFloatStereo), 0);
  EXPECT_EQ(WriteFrames(writer, Frames(0, 50000)), 0);
  EXPECT_EQ(ExtAudioFileSeek(writer, 10), kExtFileError_InvalidSeek);
  EXPECT_EQ(writer.SetClientFormat(kSplitStereo), kExtFileError_InvalidOperationOrder);
  EXPECT_EQ(WriteFrames(writer, Frames(50000, 100)), 0);  // the refused format changed nothing
  EXPECT_EQ(writer.Dispose(), 0);

  ExtFile reader = ExtFile::Open(folder / "sound.au");
  EXPECT_EQ(reader.SetClientFormat(kFloatStereo), 0);
  for (const SInt64 frame : {49000, 3, 20000, 0}) {
    EXPECT_EQ(ExtAudioFileSeek(reader, frame), 0);
    EXPECT_TRUE(ReadFrames(reader, 500, 1000) == Frames(frame, 1000)) << frame;
  }
  EXPECT_EQ(ExtAudioFileSeek(reader, -1), kExtFileError_InvalidSeek);
}

TEST(ExtAudioFile, SeeksToFramesOfTheFileAtAnyRate) {
  const TemporaryFolder folder;
  ExtFile writer = CreateFile(folder / "sound.au");
  EXPECT_EQ(writer.SetClientFormat(kFloatStereo), 0);
  std::vector<Float32> halves(2 * 40000, 0.25f);
  std::fill(halves.begin() + 40000, halves.end(), -0.25f);
  EXPECT_EQ(WriteFrames(writer, halves), 0);
  EXPECT_EQ(writer.Dispose(), 0);

  ExtFile reader = ExtFile::Open(folder / "sound.au");
  EXPECT_EQ(reader.SetClientFormat(HvStreamBasicDescription(22050, HvStreamBasicDescription::kFloat32, 2, true)), 0);
  EXPECT_EQ(ReadFrames(reader, 1000, 15000).size(), 30000u);
  // The position is 15,000 now, but that is frame 30,000 of the file.
  EXPECT_EQ(ExtAudioFileSeek(reader, 15000), 0);
  EXPECT_NEAR(ReadFrames(reader, 1000, 1000).back(), 0.25, 0.01);
}

TEST(ExtAudioFile, StaysWhereItIsWhenThePacketTableIsSet) {
  const TemporaryFolder folder;
  ExtFile writer = CreateFile(folder / "sound.au");
  EXPECT_EQ(writer.SetClientFormat(kFloatStereo), 0);
  EXPECT_EQ(WriteFrames(writer, Frames(0, 10000)), 0);
  EXPECT_EQ(writer.Dispose(), 0);
  ExtFile reader = ExtFile::Open(folder / "sound.au");
  EXPECT_EQ(reader.SetClientFormat(kFloatStereo), 0);
  EXPECT_EQ(ReadFrames(reader, 1000, 3000).size(), 6000u);
  const AudioFilePacketTableInfo info{10000, 0, 0};
  EXPECT_EQ(ExtAudioFileSetProperty(reader, kExtFileProperty_PacketTable, sizeof info, &info), 0);
  EXPECT_TRUE(ReadFrames(reader, 1000) == Frames(3000, 7000));
}

TEST(ExtAudioFile, KeepsTheChannelLayoutInTheFile) {
  constexpr UInt32 kFiveOne = 0x790006;  // L R C LFE Ls Rs, as in WAVE files
  const TemporaryFolder folder;
  const QLRef url = FileURL(folder / "sound");
  const AudioChannelLayout layout{kFiveOne, 0, 0, {}};
  constexpr UInt32 kLayoutSize = offsetof(AudioChannelLayout, channelDescriptions);
  for (const OSType fileType : {kFileType_WAVE, kFileType_AIFF, kFileType_HVF}) {
    const UInt32 order = fileType == kFileType_WAVE ? 0u : UInt32{kStreamFormat_BigEndian};
    const auto format = LinearPCM(48000, 6, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed | order);
    for (const bool later : {false, true}) {
      ExtAudioFileRef file = nullptr;
      ASSERT_EQ(
          ExtAudioFileCreateWithURL(url, fileType, &format, later ? nullptr : &layout, kNewFile_EraseExisting, &file),
          0);
      if (later) {
        EXPECT_EQ(ExtAudioFileSetProperty(file, kExtFileProperty_FileChannelLayout, kLayoutSize, &layout), 0);
      }
      EXPECT_EQ(ExtAudioFileDispose(file), 0);
      const auto found = OpenFile::Read(folder / "sound").GetBytes(kFileProperty_ChannelLayout);
      ASSERT_GE(found.size(), kLayoutSize);
      EXPECT_EQ(LoadNative<UInt32>(found.data()), kFiveOne) << fileType << later;
    }
  }
}

TEST(ExtAudioFile, MixesTheDialogueOfFilmsIntoStereo) {
  const TemporaryFolder folder;
  constexpr UInt32 kSides = 0x60F;  // L R C LFE, and surround speakers at the sides
  const AudioChannelLayout layout{kChannelLayoutTag_UseBitmap, kSides, 0, {}};
  ExtFile film = ExtFile::Create(folder / "film.wav", kFileType_WAVE,
                                 LinearPCM(48000, 6, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed));
  EXPECT_EQ(ExtAudioFileSetProperty(film, kExtFileProperty_FileChannelLayout,
                                    offsetof(AudioChannelLayout, channelDescriptions), &layout),
            0);
  EXPECT_EQ(film.SetClientFormat(HvStreamBasicDescription(48000, HvStreamBasicDescription::kFloat32, 6, true)), 0);
  std::vector<Float32> dialogue(6 * 100);
  for (size_t i = 2; i < dialogue.size(); i += 6) dialogue[i] = 0.5f;
  EXPECT_EQ(WriteFrames(film, dialogue, 6), 0);
  EXPECT_EQ(film.Dispose(), 0);

  ExtFile reader = ExtFile::Open(folder / "film.wav");
  EXPECT_EQ(reader.SetClientFormat(HvStreamBasicDescription(48000, HvStreamBasicDescription::kFloat32, 2, true)), 0);
  const UInt32 on = 1;
  EXPECT_EQ(AudioConverterSetProperty(reader.Get<AudioConverterRef>(kExtFileProperty_AudioConverter),
                                      kConverterProperty_Downmix, sizeof on, &on),
            0);
  EXPECT_GT(std::ranges::min(ReadFrames(reader, 100)), 0.1f);
}

TEST(ExtAudioFile, ChangesTheSampleRateWithoutAudibleDistortion) {
  const TemporaryFolder folder;
  constexpr double kTone = 5000;  // Hz
  const std::vector<double> tone = Sine(22050, kTone / 22050, 0.5);
  ExtFile writer = ExtFile::Create(folder / "tone.wav", kFileType_WAVE,
                                   LinearPCM(22050, 1, 32, kStreamFormat_Float | kStreamFormat_Packed));
  EXPECT_EQ(writer.SetClientFormat(HvStreamBasicDescription(22050, HvStreamBasicDescription::kFloat32, 1, true)), 0);
  EXPECT_EQ(WriteFrames(writer, {tone.begin(), tone.end()}, 1), 0);
  EXPECT_EQ(writer.Dispose(), 0);

  ExtFile reader = ExtFile::Open(folder / "tone.wav");
  EXPECT_EQ(reader.SetClientFormat(HvStreamBasicDescription(44100, HvStreamBasicDescription::kFloat32, 1, true)), 0);
  const std::vector<Float32> found = ReadFrames(reader, 1000, 40000, 1);
  ASSERT_EQ(found.size(), 40000u);
  EXPECT_GT(SignalToNoise({found.begin() + 1000, found.end()}, kTone / 44100), 80);
}

TEST(ExtAudioFile, AnswersItsProperties) {
  const TemporaryFolder folder;
  ExtFile writer = CreateFile(folder / "sound.au");
  EXPECT_EQ(writer.SetClientFormat(kFloatStereo), 0);
  EXPECT_EQ(WriteFrames(writer, Frames(0, 1000)), 0);
  EXPECT_EQ(writer.Dispose(), 0);

  ExtFile file = ExtFile::Open(folder / "sound.au");
  AudioStreamBasicDescription format = {};
  UInt32 size = 36;
  EXPECT_EQ(ExtAudioFileGetProperty(file, kExtFileProperty_FileDataFormat, &size, &format),
            kExtFileError_BadPropertySize);
  size = 40;
  EXPECT_EQ(ExtAudioFileGetProperty(file, kExtFileProperty_FileDataFormat, &size, &format), 0);
  EXPECT_EQ(format.bitsPerChannel, 16u);
  SInt64 frames = 0;
  size = sizeof frames;
  EXPECT_EQ(ExtAudioFileGetProperty(file, kExtFileProperty_NumberFrames, &size, &frames), 0);
  EXPECT_EQ(frames, 1000);

  const AudioChannelLayout stereo = {kChannelLayoutTag_Stereo, 0, 0, {}};
  EXPECT_EQ(ExtAudioFileSetProperty(file, kExtFileProperty_ClientChannelLayout, 12, &stereo),
            kExtFileError_NonPCMClientFormat);
  EXPECT_EQ(ExtAudioFileSetProperty(file, kExtFileProperty_ClientDataFormat, 36, &kFloatStereo), 0);
  const AudioChannelLayout mono = {kChannelLayoutTag_Mono, 0, 0, {}};
  EXPECT_EQ(ExtAudioFileSetProperty(file, kExtFileProperty_ClientChannelLayout, 12, &mono),
            kExtFileError_BadChannelLayout);
  EXPECT_EQ(ExtAudioFileGetPropertyInfo(file, kExtFileProperty_EnableInstrumentation, nullptr, nullptr),
            kExtFileError_UnknownProperty);
  const UInt32 on = 1;
  EXPECT_EQ(ExtAudioFileSetProperty(file, kExtFileProperty_EnableInstrumentation, sizeof on, &on), 0);

  // A buffer of the client's own, and back.
  std::vector<UInt8> buffer(64 * 1024);
  void* own = buffer.data();
  EXPECT_EQ(ExtAudioFileSetProperty(file, kExtFileProperty_IOBuffer, sizeof own, &own), 0);
  EXPECT_EQ(ReadFrames(file, 100, 100).size(), 200u);
  own = nullptr;
  EXPECT_EQ(ExtAudioFileSetProperty(file, kExtFileProperty_IOBuffer, sizeof own, &own), 0);
  EXPECT_TRUE(ReadFrames(file, 100) == Frames(100, 900));
}

TEST(ExtAudioFile, WithoutACodecNothingPasses) {
  const TemporaryFolder folder;
  constexpr AudioStreamBasicDescription kCompressed = {
      .sampleRate = 44100, .formatID = kFormatID_AAC, .framesPerPacket = 1024, .channelsPerFrame = 2};
  ExtFile file = ExtFile::Create(folder / "sound.hvf", kFileType_HVF, kCompressed);
  EXPECT_NE(file.SetClientFormat(kFloatStereo), 0);
  EXPECT_NE(file.SetClientFormat(kFloatStereo), 0);
  EXPECT_EQ(WriteFrames(file, Frames(0, 1000)), kExtFileError_InvalidOperationOrder);
}

TEST(ExtAudioFile, WritesAgainWhatDidNotFitOnTheDisk) {
  const TemporaryFolder folder;
  ExtFile writer = CreateFile(folder / "sound.au");
  EXPECT_EQ(writer.SetClientFormat(kFloatStereo), 0);
  EXPECT_EQ(WriteFrames(writer, Frames(0, 5000)), 0);
  {
    const FullDisk disk(120'000);  // holds the first of the pieces that it writes
    EXPECT_NE(WriteFrames(writer, Frames(5000, 40'000)), 0);
  }
  EXPECT_EQ(WriteFrames(writer, Frames(5000, 40'000)), 0);
  EXPECT_EQ(writer.Dispose(), 0);
  ExtFile reader = ExtFile::Open(folder / "sound.au");
  EXPECT_EQ(reader.SetClientFormat(kFloatStereo), 0);
  EXPECT_TRUE(ReadFrames(reader, 1000) == Frames(0, 45'000));
}

TEST(ExtAudioFile, AFullDiskIsReported) {
  for (const bool later : {false, true}) {
    MemoryFile disk;
    disk.capacity = 20000;
    OpenFile audioFile = disk.Create(kFileType_NeXT, kFileFormat);
    ExtFile file = ExtFile::Wrap(audioFile, true);
    EXPECT_EQ(file.SetClientFormat(kFloatStereo), 0);
    if (later) {
      std::vector<Float32> samples = Frames(0, 10000);
      const AudioBufferList list = {1, {{2, 80000, samples.data()}}};
      const OSStatus status = ExtAudioFileWriteAsync(file, 10000, &list);
      EXPECT_TRUE(file.Dispose() != 0 || status != 0);
    } else {
      EXPECT_NE(WriteFrames(file, Frames(0, 10000)), 0);
    }
    EXPECT_LE(disk.bytes.size(), 20000u);
  }
}

TEST(ExtAudioFileThreads, WritesFramesOfAnAudioThread) {
  const TemporaryFolder folder;
  constexpr int kFiles = 2, kCycles = 400;
  constexpr UInt32 kFrames = 512;
  std::vector<std::thread> threads;
  for (int i = 0; i < kFiles; ++i) {
    threads.emplace_back([&, i] {
      ExtFile file = CreateFile(folder / std::to_string(i));
      EXPECT_EQ(file.SetClientFormat(kFloatStereo), 0);
      EXPECT_EQ(ExtAudioFileWriteAsync(file, 0, nullptr), 0);
      for (int cycle = 0; cycle < kCycles; ++cycle) {
        std::vector<Float32> samples = Frames(cycle * kFrames, kFrames);
        const AudioBufferList list = {1, {{2, kFrames * 8, samples.data()}}};
        {
          const RealTime audioThread;
          ASSERT_EQ(ExtAudioFileWriteAsync(file, kFrames, &list), 0);
        }
        std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
      EXPECT_EQ(file.Dispose(), 0);
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (int i = 0; i < kFiles; ++i) {
    ExtFile file = ExtFile::Open(folder / std::to_string(i));
    EXPECT_EQ(file.SetClientFormat(kFloatStereo), 0);
    EXPECT_TRUE(ReadFrames(file, 4096) == Frames(0, kCycles * kFrames));
  }
}

TEST(ExtAudioFileThreads, WritesInOrderWhenSomeFramesAreToWaitFor) {
  const TemporaryFolder folder;
  ExtFile file = CreateFile(folder / "sound.au");
  EXPECT_EQ(file.SetClientFormat(kFloatStereo), 0);
  constexpr UInt32 kFrames = 10000;
  for (UInt32 block = 0; block < 20; ++block) {
    std::vector<Float32> samples = Frames(block * kFrames, kFrames);
    const AudioBufferList list = {1, {{2, kFrames * 8, samples.data()}}};
    EXPECT_EQ((block % 4 == 3 ? ExtAudioFileWrite : ExtAudioFileWriteAsync)(file, kFrames, &list), 0);
  }
  EXPECT_EQ(file.Dispose(), 0);
  ExtFile reader = ExtFile::Open(folder / "sound.au");
  EXPECT_EQ(reader.SetClientFormat(kFloatStereo), 0);
  EXPECT_TRUE(ReadFrames(reader, 4096) == Frames(0, 20 * kFrames));
}

TEST(ExtAudioFileThreads, ABusyCodecHoldsUpItsOwnFileOnly) {
  constexpr UInt32 kFrames = 10000;
  const TemporaryFolder folder;
  ToyCodec::Prepare();
  ExtFile encoded = ExtFile::Create(folder / "encoded.hvf", kFileType_HVF, ToyCodec::Format(44100, 2));
  ExtFile plain = CreateFile(folder / "plain.au");
  std::vector<Float32> samples = Frames(0, kFrames);
  const AudioBufferList list = {1, {{2, kFrames * 8, samples.data()}}};
  for (ExtFile* file : {&encoded, &plain}) EXPECT_EQ(file->SetClientFormat(kFloatStereo), 0);

  ToyCodec::sIsBusy = true;
  EXPECT_EQ(ExtAudioFileWriteAsync(encoded, kFrames, &list), 0);
  while (ToyCodec::sRefusals == 0) std::this_thread::yield();
  EXPECT_EQ(ExtAudioFileWriteAsync(plain, kFrames, &list), 0);
  EXPECT_EQ(plain.Dispose(), 0);
  ToyCodec::sIsBusy = false;
  EXPECT_EQ(encoded.Dispose(), 0);

  for (const char* name : {"plain.au", "encoded.hvf"}) {
    ExtFile file = ExtFile::Open(folder / name);
    EXPECT_EQ(file.SetClientFormat(kFloatStereo), 0);
    EXPECT_TRUE(ReadFrames(file, 4096, kFrames) == samples) << name;
  }
}

TEST(ExtAudioFile, WrongReferencesAndPointersAreRefused) {
  ExtAudioFileRef file = nullptr;
  EXPECT_EQ(ExtAudioFileOpenURL(FileURL("/nowhere/at.all"), &file), kFileError_FileNotFound);
  EXPECT_EQ(file, nullptr);
  EXPECT_EQ(ExtAudioFileOpenURL(nullptr, &file), kParameterError);
  EXPECT_EQ(ExtAudioFileDispose(file), kParameterError);
  EXPECT_EQ(ExtAudioFileSeek(reinterpret_cast<ExtAudioFileRef>(77), 0), kParameterError);
}

}  // namespace
