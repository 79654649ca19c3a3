#pragma once

#include <vector>

#include "platform/hardware/AudioHardware.h"

/// What others can see of a device, and change when its driver agrees.
struct DeviceSetup {
  struct Direction {
    std::vector<AudioStreamBasicDescription> streams;
    std::vector<HardwarePort> ports;
    std::vector<UInt32> channelLabels;    // of all streams, when they carry surround sound
    std::vector<UInt32> enabledChannels;  // a choice of them, from kChannelLabel_Discrete0 on; empty for all
    UInt32 latency = 0;                   // frames
    UInt32 latencyCycles = 0;             // on top of them
    UInt32 safetyOffset = 0;

    UInt32 Channels() const {
      UInt32 channels = 0;
      for (const auto& stream : streams) channels += stream.channelsPerFrame;
      return channels;
    }
  };

  Float64 sampleRate = 44100;  // 0 when the device does not tell
  UInt32 cycleFrames = 512;
  UInt32 leastCycleFrames = 32;
  UInt32 mostCycleFrames = kMostCycleFrames;
  bool isHighQuality = false;
  bool isRecorded = false;  // somebody wants the input
  Direction output;
  Direction input;

  /// Of the device and all its streams.
  void SetSampleRate(Float64 rate) {
    sampleRate = rate;
    for (auto& stream : output.streams) stream.sampleRate = rate;
    for (auto& stream : input.streams) stream.sampleRate = rate;
  }
};

/// Others would have cycles that never end, or come without pause.
constexpr bool IsPossibleSampleRate(Float64 rate) { return rate >= 2000 && rate <= 768000; }

/// Interleaved samples: signed integers of 16 to 32 bits, floats of 32, or bytes around 128.
AudioStreamBasicDescription PCMStreamFormat(Float64 sampleRate, UInt32 channels, UInt32 bits, bool isFloat = false);

/// One stream of that format each way, a loudspeaker and a microphone.
DeviceSetup PlainSetup(const AudioStreamBasicDescription& format);

/// The buffers that a stream has in a cycle, and the size of each.
UInt32 BufferCount(const AudioStreamBasicDescription& format);
UInt32 BufferSize(const AudioStreamBasicDescription& format, UInt32 frames);

bool AreSameStreams(const std::vector<AudioStreamBasicDescription>& left,
                    const std::vector<AudioStreamBasicDescription>& right);
