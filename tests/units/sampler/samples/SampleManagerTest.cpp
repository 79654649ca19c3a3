/*
 * Writes audio files into temporary folders and checks what SampleManager makes of them: how much
 * stays in memory, what remains open, how chunks, markers and regions set key, gain and loop, and
 * how moved files are found. MakeRamp writes samples that tell their own frame, and ValueOf gives
 * the float to expect there. Load is the common way to a shared sample. Files are edited in a
 * scope of their own, so that they are closed before they are loaded.
 */
#include "units/sampler/samples/SampleManager.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <thread>

#include "Quillon/Quillon.h"
#include "Sonorix/AUSampler.h"
#include "support/AudioFiles.h"
#include "support/Files.h"
#include "utility/ByteWriter.h"

namespace {

QLRef URLOf(const std::string& path) { return QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false)); }
Held<const Sample> Load(const std::string& path) { return SampleManager::GetSample(URLOf(path)); }

void MakeRamp(const std::string& path, UInt32 frames, UInt32 channels = 1, OSType type = kFileType_WAVE) {
  const UInt32 bigEndian = type == kFileType_WAVE ? 0 : kStreamFormat_BigEndian;
  OpenFile file = OpenFile::Create(
      path, type, LinearPCM(48000, channels, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed | bigEndian));
  ByteWriter bytes;
  for (UInt32 i = 0; i < frames * channels; ++i) {
    // All channels of a frame get the frame's number, which wraps at 30000 to stay within 16
    // signed bits. ValueOf must wrap in the same way.
    const auto value = static_cast<SInt16>(i / channels % 30000);
    if (bigEndian) {
      bytes.Big<SInt16>(value);
    } else {
      bytes.Little<SInt16>(value);
    }
  }
  // A failed ASSERT leaves just this function, and the calling test goes on.
  ASSERT_EQ(file.WritePackets(0, frames, bytes.Span()), 0);
  ASSERT_EQ(file.Close(), 0);
}

Float32 ValueOf(UInt32 frame) { return static_cast<Float32>(frame % 30000) / 32768; }

TEST(SampleManager, KeepsTheBeginningOfLongFiles) {
  const TemporaryFolder folder;
  const struct {
    UInt32 frames;
    UInt32 resident;
  } cases[] = {{32768, 32768}, {40000, 20000}};
  for (const auto& [frames, resident] : cases) {
    const std::string path = folder / std::to_string(frames);
    MakeRamp(path, frames, 3);
    const auto sample = Load(path);
    // The file has three channels, of which the sample has two.
    EXPECT_EQ(sample->Channels(), 2u);
    EXPECT_EQ(sample->FrameCount(), frames);
    EXPECT_EQ(sample->ResidentFrames(), resident);
    std::vector<Float32> read(2 * 1000);
    // The read begins 500 frames before the end of the part in memory, so for the long file its
    // second half must come from disk. The short file ends there and gives 500 frames.
    EXPECT_EQ(sample->Read(resident - 500, 1000, read.data()), std::min(1000u, frames - resident + 500));
    EXPECT_EQ(read[0], ValueOf(resident - 500));
    // The second channel of the last frame in memory; two places further the streamed part begins.
    EXPECT_EQ(read[2 * 499 + 1], ValueOf(resident - 1));
    EXPECT_EQ(read[2 * 999], frames > resident ? ValueOf(resident + 499) : 0);
  }
}

TEST(SampleManager, KeepsOpenWhatItStreamsOnly) {
  const TemporaryFolder folder;
  MakeRamp(folder / "short", 1000);
  MakeRamp(folder / "long", 40000);
  const auto openFiles = [] {
    // The iterator opens a descriptor itself, but does so in each count, so the differences are
    // right.
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), std::filesystem::directory_iterator());
  };
  const auto before = openFiles();
  // The variables hold the samples while files are counted; a sample given up at once would prove
  // nothing about what stays open.
  const auto kept = Load(folder / "short");
  EXPECT_EQ(openFiles(), before);
  const auto streamed = Load(folder / "long");
  EXPECT_EQ(openFiles(), before + 1);
}

struct Chunk {
  OSType id;
  std::vector<UInt8> bytes;
};

// The number of loops is written as given and need not match the loops that follow. The key is 64,
// and 0x80000000 is half a semitone above it, which the test expects as a detune of 50.
std::vector<UInt8> WaveSampler(std::initializer_list<std::array<UInt32, 3>> loops, UInt32 loopCount) {
  ByteWriter writer;
  for (const UInt32 number : {0u, 0u, 0u, 64u, 0x80000000u, 0u, 0u, loopCount, 0u}) writer.Little<UInt32>(number);
  for (const auto& [type, start, end] : loops) {
    for (const UInt32 number : {0u, type, start, end, 0u, 0u}) writer.Little<UInt32>(number);
  }
  return writer.Release();
}

TEST(SampleManager, ReadsHowFilesWantToBePlayed) {
  const TemporaryFolder folder;
  const std::vector<Marker> markers = {{1, 100, ""}, {2, 199, ""}};
  // Key 61, detune -10, keys 10 to 20, velocities 1 to 100 and gain -6 in big-endian order, then a
  // forward loop between markers 1 and 2.
  const std::vector<UInt8> aiff = {61, 0xF6, 10, 20, 1, 100, 0xFF, 0xFA, 0, 1, 0, 1, 0, 2, 0, 0, 0, 0, 0, 0};
  const struct {
    const char* name;
    OSType type;
    std::vector<Chunk> chunks;
    bool hasMarkers;
    SampleInfo info;
  } cases[] = {
      {"nothing", kFileType_WAVE, {}, false, {}},
      {"WAVE, the last loop counts",
       kFileType_WAVE,
       {{FourCC("smpl"), WaveSampler({{0, 1, 2}, {1, 10, 50}}, 2)}},
       false,
       {64, 0, 127, 0, 127, 50, 0, kSamplerLoop_Alternating, 10, 50}},
      {"WAVE, more loops than bytes",
       kFileType_WAVE,
       {{FourCC("smpl"), WaveSampler({{0, 1, 20}}, 0xFFFFFFFF)}},
       false,
       {64, 0, 127, 0, 127, 50, 0, kSamplerLoop_Forward, 1, 20}},
      {"WAVE, a loop behind the end",
       kFileType_WAVE,
       {{FourCC("smpl"), WaveSampler({{0, 5000, 6000}}, 1)}},
       false,
       {64, 0, 127, 0, 127, 50, 0, 0, 0, 0}},
      {"WAVE instrument",
       kFileType_WAVE,
       {{FourCC("inst"), {50, 0xFB, 0xFD, 1, 2, 3, 4}}},
       false,
       {50, 1, 2, 3, 4, -5, -3, 0, 0, 0}},
      {"AIFF",
       kFileType_AIFF,
       {{FourCC("INST"), aiff}},
       true,
       {61, 10, 20, 1, 100, -10, -6, kSamplerLoop_Forward, 100, 198}},
      {"HVF, two markers", kFileType_HVF, {}, true, {60, 0, 127, 0, 127, 0, 0, kSamplerLoop_Forward, 100, 199}},
  };
  // A loop count of 0xFFFFFFFF still gives the one loop that is there. A loop from 5000 on lies
  // behind the 1000 frames and is dropped, while key and detune stay. The end marker at 199 gives
  // 198 as loop end in AIFF, where markers lie between frames, but 199 in HVF.
  for (const auto& [name, type, chunks, hasMarkers, info] : cases) {
    SCOPED_TRACE(name);
    const std::string path = folder / name;
    MakeRamp(path, 1000, 1, type);
    {
      const OpenFile file = OpenFile::Edit(path);
      // The chunks are added after the audio data, so the hints have to be found behind it as
      // well.
      for (const Chunk& chunk : chunks) {
        ASSERT_EQ(AudioFileSetUserData(file, chunk.id, 0, chunk.bytes.size(), chunk.bytes.data()), 0);
      }
      if (hasMarkers) {
        ASSERT_EQ(SetMarkers(file, markers), 0);
      }
    }
    const SampleInfo found = Load(path)->GetInfo();
    EXPECT_EQ(found.rootKey, info.rootKey);
    EXPECT_EQ(found.lowKey, info.lowKey);
    EXPECT_EQ(found.highKey, info.highKey);
    EXPECT_EQ(found.lowVelocity, info.lowVelocity);
    EXPECT_EQ(found.highVelocity, info.highVelocity);
    EXPECT_EQ(found.detune, info.detune);
    EXPECT_EQ(found.gain, info.gain);
    EXPECT_EQ(found.loopType, info.loopType);
    EXPECT_EQ(found.loopStart, info.loopStart);
    EXPECT_EQ(found.loopEnd, info.loopEnd);
  }
}

TEST(SampleManager, LoopsTheSustainedRegionOfAnInstrument) {
  constexpr UInt32 kSustained = 7;
  ByteWriter instrument;
  // The key has a fraction here: 61.25 becomes root key 61 and a detune of 25 cents.
  instrument.Big<Float32>(61.25f);
  for (const UInt8 limit : {10, 90, 5, 120}) instrument.U8(limit);
  instrument.Big<Float32>(-6);
  // The second number names the region for the sustained part; it must equal the identifier in the
  // region list below.
  for (const UInt32 region : {0u, kSustained, 0u, 0u}) instrument.Be32(region);

  // The list type has room for one marker, but the region announces 2. The member behind the list
  // is the second one, so the order of the two matters, and the struct is set as one value.
  struct {
    AudioFileRegionList list = {0, 1, {{kSustained, nullptr, 0, 2, {{100, nullptr, 1, {}, FourCC("slbg"), 0, 0}}}}};
    AudioFileMarker end = {199, nullptr, 2, {}, FourCC("slen"), 0, 0};
  } regions;
  const struct {
    UInt32 flags;
    UInt32 loopType;  // 0: the file is refused
  } cases[] = {{3, kSamplerLoop_Forward}, {5, kSamplerLoop_Backward}, {7, kSamplerLoop_Alternating}, {1, 0}};
  const TemporaryFolder folder;
  // Bit 1 turns the loop on, 2 plays it forward and 4 backward, so 7 alternates. With 1 alone the
  // loop has no direction, and loading throws.
  for (const auto& [flags, loopType] : cases) {
    const std::string path = folder / std::to_string(flags);
    MakeRamp(path, 1000, 1, kFileType_HVF);
    {
      const OpenFile file = OpenFile::Edit(path);
      ASSERT_EQ(AudioFileSetUserData(file, FourCC("inst"), 0, instrument.Size(), instrument.Data()), 0);
      regions.list.regions[0].flags = flags;
      ASSERT_EQ(file.Set(kFileProperty_RegionList, regions), 0);
    }
    if (loopType == 0) {
      EXPECT_THROW(Load(path), OSStatus);
      continue;
    }
    const SampleInfo info = Load(path)->GetInfo();
    EXPECT_EQ(info.rootKey, 61);
    EXPECT_EQ(info.detune, 25);
    EXPECT_EQ(info.highVelocity, 120);
    EXPECT_EQ(info.gain, -6);
    EXPECT_EQ(info.loopType, loopType);
    EXPECT_EQ(info.loopStart, 100u);
    EXPECT_EQ(info.loopEnd, 199u);
  }
}

TEST(SampleManager, FindsFilesThatWereMoved) {
  const TemporaryFolder folder;
  // Must be set before Load, which looks under this folder for the part of a missing path that
  // begins with "Sampler Files".
  setenv("XDG_DOCUMENTS_DIR", folder.Path().c_str(), 1);
  std::filesystem::create_directories(folder / "Sampler Files/Drums");
  MakeRamp(folder / "Sampler Files/Drums/kick.wav", 100);
  EXPECT_EQ(Load("/old/home/Sampler Files/Drums/kick.wav")->FrameCount(), 100u);
  const auto statusOf = [](const std::string& path) {
    return CatchStatus(kMemoryFullError, -1, [&] { return Load(path), OSStatus{kNoError}; });
  };
  EXPECT_EQ(statusOf("/old/home/Sampler Files/Drums/snare.wav"), kFileError_FileNotFound);
  // A device exists but is no regular file, and reading this one would not end; it counts as not
  // found.
  EXPECT_EQ(statusOf("/dev/zero"), kFileError_FileNotFound);
  WriteWholeFile(folder / "empty.wav", {});
  EXPECT_NE(statusOf(folder / "empty.wav"), kNoError);
  // The environment belongs to the process, so later tests would otherwise search a deleted
  // folder.
  unsetenv("XDG_DOCUMENTS_DIR");
}

TEST(SampleManager, HasASineWithoutAFile) {
  const QLRef text = QLRef::Adopt(QLStringCreateWithUTF8(SampleManager::kSineURL));
  const auto sine = SampleManager::GetSample(QLRef::Adopt(QLURLCreateWithString(text, nullptr)));
  EXPECT_EQ(sine->FrameCount(), 12000u);
  // A period has 44100 / 441 = 100 frames, so frame 25 is the peak of 1. The 12000 frames are 120
  // whole periods and can repeat without a step.
  EXPECT_NEAR(sine->Frames()[25], std::sin(2 * M_PI * 441 * 25 / 44100), 1e-6);
  EXPECT_EQ(sine->GetInfo().loopEnd, 11999u);
}

TEST(SampleManagerThreads, UnitsShareFiles) {
  const TemporaryFolder folder;
  MakeRamp(folder / "ramp.wav", 40000);
  // Whether threads collide is up to chance, so 20 rounds are tried; the samples are let go at the
  // end of each, and the next one loads afresh.
  for (int round = 0; round < 20; ++round) {
    Held<const Sample> samples[4];
    std::vector<std::thread> threads;
    for (auto& sample : samples) threads.emplace_back([&] { sample = Load(folder / "ramp.wav"); });
    for (std::thread& thread : threads) thread.join();
    // The same address means that threads asking at once share one sample instead of loading four.
    for (const auto& sample : samples) EXPECT_EQ(sample.Get(), samples[0].Get());
    threads.clear();
    // Each thread lets go of its sample before it loads again. The last release can thus meet a
    // new request for the same file, which must still give a usable sample.
    for (auto& sample : samples) threads.emplace_back([&] { sample = {}, sample = Load(folder / "ramp.wav"); });
    for (std::thread& thread : threads) thread.join();
  }
}

}  // namespace
