#pragma once

#include <memory>
#include <string>
#include <vector>

#include "server/queues/AQConverterManager.h"
#include "server/queues/AQConverterOrCodec.h"
#include "server/queues/InputRingBuffer.h"
#include "server/queues/ScheduledSliceAllocator.h"
#include "server/queues/ScheduledSlicePlayer.h"
#include "server/queues/WorkQueue.h"

/// What stands between a queue's data and its node: the decoder and what it has decoded, or the encoder and what was
/// recorded.
class ConverterConnection {
 public:
  /// Throws when there is no such converter.
  explicit ConverterConnection(AudioQueueObject& queue);
  ~ConverterConnection();
  ConverterConnection(const ConverterConnection&) = delete;
  ConverterConnection& operator=(const ConverterConnection&) = delete;

  /// The node's side has changed: a recording queue gets another encoder, a playback queue converts what it decodes.
  /// With the converter thread and the I/O thread out.
  void AdaptToIOFormat();
  /// The decoder makes what the node now takes without loss, if it can.
  void CheckChangeDecodeFormat();
  /// Forgets what was decoded or recorded. Those of a player's slices go to its played ones.
  void ClearOutput();

  /// Linear PCM that is played as it is has no codec.
  AQConverterOrCodec* Codec() { return mCodec.get(); }
  bool PlaysPCMAsItIs() const { return mPlaysPCMAsItIs; }
  const HvStreamBasicDescription& CodecFormat() const { return mFormat; }  // on the node's side
  /// Sets the queue's cookie, if it has one. Throws when an encrypted format refuses it.
  void ApplyMagicCookie();

  // Codecs that run in hardware of their own.
  const std::string& HardwareName() const { return mHardwareName; }
  bool HasHardwareToItself() const { return !mHardwareName.empty() && !mHardwareName.ends_with("_AP"); }
  void AcquireHardwareCodec();
  void ReleaseHardwareCodec();
  bool LacksHardware() const { return !mHardwareName.empty() && !mHasHardware; }
  /// There is nothing to decode for now.
  void PowerDown();
  /// What is being decoded is not wanted any more. Also while the converter thread is at it.
  void AbandonDecoding() {
    if (mCodec) mCodec->Set(kCodecRequest_AbandonDecoding, UInt32{1});
  }

  // Playback.
  ScheduledSlicePlayer* Player() { return mPlayer.get(); }
  ScheduledSliceAllocator& Slices() { return *mAllocators.back(); }
  void FreeSlice(ScheduledSlice& slice);
  // Recording.
  InputRingBuffer* Input() { return mInput.get(); }

  // The converter thread that serves the queue, or null. Changed only with the I/O thread out.
  AQConverterThread* thread = nullptr;

  /// For the I/O thread: whether there is enough to do for the converter thread.
  bool NeedToConvert(WorkQueue::HeadFacts head, UInt32 refillThreshold) const;

 private:
  void Build();
  void BuildEncoder();
  void BuildDecoder();
  bool PassesAC3Through() const;
  /// Packs AC-3 for a digital output. False when the decoder is to do it.
  bool BuildPacker();
  void ConfigureCodec();
  void LearnHardwareName();
  void LearnDecodedLayout();
  void AdaptToFormats();
  void RemoveUnusedAllocators();

  AudioQueueObject& mQueue;
  HvStreamBasicDescription mFormat;
  std::unique_ptr<AQConverterOrCodec> mCodec;
  bool mPlaysPCMAsItIs = false;
  std::string mHardwareName;
  bool mHasHardware = false;
  UInt32 mNodeBitDepth = 0;  // when the codec was made

  std::unique_ptr<ScheduledSlicePlayer> mPlayer;
  std::vector<std::unique_ptr<ScheduledSliceAllocator>> mAllocators;  // the last one is current
  std::unique_ptr<InputRingBuffer> mInput;
};
