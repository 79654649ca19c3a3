#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "support/AudioFiles.h"
#include "support/Units.h"

/// Noise in a WAVE file in memory.
class NoiseFile {
 public:
  explicit NoiseFile(UInt32 frames, UInt32 channels = 2, Float64 sampleRate = 44100)
      : mFile(Make(frames, channels, sampleRate)) {}
  operator AudioFileID() const { return mFile; }
  OSStatus Close() { return mFile.Close(); }

 private:
  OpenFile Make(UInt32 frames, UInt32 channels, Float64 sampleRate) {
    OpenFile file = mMemory.Create(
        kFileType_WAVE, LinearPCM(sampleRate, channels, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed));
    EXPECT_EQ(file.WritePackets(0, frames, NoiseBytes(size_t{2} * channels * frames)), 0);
    EXPECT_EQ(file.Close(), 0);
    return mMemory.Read();
  }

  MemoryFile mMemory;
  OpenFile mFile;
};

/// What the completion of a region was told, from whichever thread.
class Reports {
 public:
  /// Called by the completion before the status counts.
  std::function<void(OSStatus)> whenReported;

  /// Has the region report here.
  ScheduledAudioFileRegion Region(AudioFileID file, Float64 time, SInt64 startFrame = 0, UInt32 frames = UINT32_MAX,
                                  UInt32 loops = 0) {
    return {SampleTime(time), Complete, this, file, loops, startFrame, frames};
  }

  /// The first of them, as soon as there are that many. Fewer after ten seconds.
  std::vector<OSStatus> Wait(size_t count) {
    std::unique_lock lock(mLock);
    mChanged.wait_for(lock, std::chrono::seconds(10), [&] { return mStatuses.size() >= count; });
    return mStatuses;
  }

 private:
  static void Complete(void* self, ScheduledAudioFileRegion*, OSStatus status) {
    auto& reports = *static_cast<Reports*>(self);
    if (reports.whenReported) reports.whenReported(status);
    const std::lock_guard lock(reports.mLock);
    reports.mStatuses.push_back(status);
    reports.mChanged.notify_all();
  }

  std::mutex mLock;
  std::condition_variable mChanged;
  std::vector<OSStatus> mStatuses;
};

inline Unit OpenFilePlayer(std::vector<AudioFileID> files, UInt32 channels = 2, Float64 sampleRate = 44100,
                           UInt32 maximumFrames = 1156) {
  Unit unit = OpenBuiltInUnit(kComponentType_GeneratorUnit, kUnitSubtype_AudioFilePlayer);
  const HvStreamBasicDescription format(sampleRate, HvStreamBasicDescription::kFloat32, channels, false);
  EXPECT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, kUnitScope_Output), 0);
  EXPECT_EQ(unit.Set(kUnitProperty_MaximumFramesPerSlice, maximumFrames), 0);
  EXPECT_EQ(AudioUnitSetProperty(unit, kUnitProperty_FilesToPlay, kUnitScope_Global, 0, files.data(),
                                 static_cast<UInt32>(files.size() * sizeof files[0])),
            0);
  EXPECT_EQ(AudioUnitInitialize(unit), 0);
  return unit;
}
