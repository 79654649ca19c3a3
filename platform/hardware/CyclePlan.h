#pragma once

#include <memory>
#include <vector>

#include "platform/hardware/DeviceSetup.h"

/// The buffers of one direction, one after the other for all its streams.
class CycleBuffers {
 public:
  explicit CycleBuffers(const std::vector<AudioStreamBasicDescription>& streams);

  AudioBufferList& List() { return *reinterpret_cast<AudioBufferList*>(mList.get()); }

  const AudioStreamBasicDescription& Format(size_t buffer) const { return mPlaces[buffer].format; }

  /// Silence of that length in all of them.
  void Clear(UInt32 frames);
  /// Fills up with silence what a procedure left short or empty.
  void Complete(UInt32 frames);

 private:
  struct Place {
    AudioStreamBasicDescription format;
    size_t offset;
  };

  std::vector<Place> mPlaces;
  std::unique_ptr<std::byte[]> mList;
  std::unique_ptr<std::byte[]> mData;
};

/// All that a device's thread needs for its cycles. Other threads make a new one when something changes.
struct CyclePlan {
  Float64 sampleRate;
  UInt32 frames;
  UInt32 outputSafetyOffset;
  bool isRecorded;
  std::shared_ptr<CycleBuffers> input;
  std::shared_ptr<CycleBuffers> output;
  DeviceProcedure procedure = nullptr;
  void* clientData = nullptr;
  std::vector<OutputTap> taps;

  CyclePlan* next = nullptr;  // on the way back from the device's thread
};
