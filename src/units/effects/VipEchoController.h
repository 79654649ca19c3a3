#pragma once

#include <atomic>
#include <memory>
#include <span>

#include "utility/HvStreamBasicDescription.h"

/// Takes the loudspeaker's sound out of the microphone's, block by block. The system has no such engine of its own:
/// one is registered here, and without it there is no voice input.
class VipEchoController {
 public:
  virtual ~VipEchoController() = default;

  /// Both formats are linear PCM of one channel at the same rate; their samples are what Process is given. An engine
  /// of type 0 is configured by words, the first of them the length of its filter.
  virtual OSStatus Initialize(UInt32 blockFrames, const AudioStreamBasicDescription& referenceFormat,
                              const AudioStreamBasicDescription& microphoneFormat,
                              std::span<const SInt32> configuration) = 0;

  // On the audio thread. Each array holds a block; the output has the microphone's format.

  virtual void Process(const void* reference, const void* microphone, void* output) = 0;
  /// The same for engines of type 0.
  virtual void ProcessWithStatus(const void* reference, const void* microphone, void* output, UInt32 (&outStatus)[2]) {
    outStatus[0] = outStatus[1] = 0;
    Process(reference, microphone, output);
  }
  /// From 0 to 6.
  virtual void SetLinearSuppressionLevel(UInt32 level) = 0;
  virtual void SetParameter(UInt32 id, SInt32 value) = 0;

  /// In frames.
  virtual UInt32 GetFilterSize() const = 0;

  using Factory = std::unique_ptr<VipEchoController> (*)(UInt32 type);
  static inline std::atomic<Factory> sFactory{nullptr};
  /// Null when there is no engine of that type.
  static std::unique_ptr<VipEchoController> CreateInstance(UInt32 type) {
    const Factory factory = sFactory;
    return factory ? factory(type) : nullptr;
  }
};
