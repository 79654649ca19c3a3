#pragma once

#include <array>
#include <atomic>
#include <optional>

#include "server/engine/InputConverter.h"
#include "server/engine/voice/VoiceDefaults.h"
#include "units/effects/VipEchoController.h"
#include "utility/AudioRingBuffer.h"

/// What clients set while the microphone is heard.
struct VoiceSettings {
  std::atomic<UInt32> sendsMicrophone{0};  // as it is
  std::atomic<UInt32> mutesOutput{0};
  std::atomic<UInt32> bypassesEngine{0};

  // Kept for engines that know what to do with them.
  std::atomic<UInt32> quality{64};
  std::atomic<UInt32> hasMetadata{0};
  std::atomic<UInt32> option{0};
  std::array<UInt8, 132> tuning{};
};

/// The way from the microphone to whoever speaks: blocks of it, and of what the loudspeaker played when they were
/// heard, go through an echo-control engine.
class VoiceProcessor {
 public:
  struct Formats {
    HvStreamBasicDescription microphone;
    HvStreamBasicDescription loudspeaker;
    HvStreamBasicDescription output;  // one channel, frame by frame
    UInt32 cycleFrames;
  };
  /// The reference is that many frames older than the microphone's sound. Throws 'para' without an engine.
  VoiceProcessor(const Formats& formats, const VoiceDefaults& defaults, UInt32 referenceAge,
                 const VoiceSettings& settings);

  // On the I/O thread.

  /// What the device plays from that sample time on.
  void AppendReferenceSignal(const AudioBufferList& buffers, SInt64 sampleTime);
  /// Gives what is ready of the output, or null. It stays until the next call.
  const AudioBufferList* Process(const AudioBufferList& buffers, SInt64 sampleTime, UInt32& ioFrames);

  /// The samples that it works with.
  static HvStreamBasicDescription Speech(Float64 sampleRate) {
    return {sampleRate, HvStreamBasicDescription::kInt16, 1, true};
  }
  /// The length of a block, from the sample rates of processing and device and the device's cycle.
  static UInt32 BlockFrames(Float64 sampleRate, Float64 deviceRate, UInt32 cycleFrames);

 private:
  /// Samples on their way into blocks.
  class Queue {
   public:
    explicit Queue(UInt32 capacity) : mSamples(capacity) {}
    void Append(const SInt16* samples, UInt32 count);
    void Drop(UInt32 count);
    UInt32 Count() const { return mCount; }
    const SInt16* Samples() const { return mSamples.data(); }

   private:
    std::vector<SInt16> mSamples;
    UInt32 mCount = 0;
  };

  /// One signal as the engine wants it.
  struct Signal {
    Signal(const HvStreamBasicDescription& format, UInt32 channel, Float64 sampleRate, UInt32 capacity);
    /// To 16 bits, one channel, at the device's rate.
    const AudioBufferList* Pick(const AudioBufferList& buffers, UInt32 frames) {
      return picker.Convert(buffers, frames);
    }
    /// Then on to the blocks.
    void Append(const AudioBufferList& picked, UInt32 frames);

    engine::InputConverter picker;
    std::optional<engine::InputConverter> rateConverter;
    Queue queue;
  };

  bool FetchReference(SInt64 sampleTime, UInt32 frames);
  void ProcessBlock(const SInt16* reference, const SInt16* microphone, SInt16* output);

  const VoiceSettings& mSettings;
  const SInt64 mReferenceAge;
  const HvStreamBasicDescription mReferenceFormat;
  const Float64 mSampleRate;  // of the processing
  const UInt32 mBlockFrames;
  Signal mMicrophone, mReference;
  AudioRingBuffer mPlayed;
  std::vector<SInt16> mHeardReference;  // of this cycle
  std::vector<SInt16> mLastMicrophoneBlock;
  std::vector<SInt16> mOutput;
  AudioBufferList mOutputList;
  std::optional<engine::InputConverter> mOutputConverter;
  std::unique_ptr<VipEchoController> mEngine;
};
