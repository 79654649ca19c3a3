#pragma once

#include "server/queues/QueueConverter.h"
#include "server/queues/ScheduledSliceAllocator.h"
#include "server/queues/ScheduledSlicePlayer.h"
#include "server/queues/TrimQueue.h"

class PlaybackQueue;

/// Turns what a playback queue's client has enqueued into slices for the player, one a step.
class QueueDecoder final : public QueueConverter {
 public:
  explicit QueueDecoder(PlaybackQueue& queue);

  void Close() override;
  /// The decoder stays: what it makes is converted.
  void AdaptToIOFormat() override;
  void Clear() override;
  void Flush() override;
  void TakeBackPlayed() override;
  bool HasRunDry() const override { return mPlayer.HasRunDry(); }
  bool HasPlayedOut() override;
  /// Those that the player has given and nobody has heard yet. Time-pitch holds some, also without a device.
  SInt64 FramesOnTheirWay(SInt64 deviceLatency = 0);
  void SetDecodeBufferFrames(UInt32 frames) override;
  /// The decoder makes what the node now takes without loss, if it can. Before anything is decoded, with the converter
  /// thread and the I/O thread out.
  void CheckChangeDecodeFormat();

  // For the converter thread, or who keeps it out.
  std::optional<StepResult> Convert(AQCommand& command) override;
  /// Between a buffer's time and its first frame.
  bool HasLatchedTime() const { return mHasLatchedTime; }

  // Any thread may ask.
  UInt64 FramesDecoded() const { return mFramesDecoded; }  // since it was cleared
  bool HasBegun() const { return mHasBegun; }              // since then the player has got something, be it no frames
  bool IsBlocked() const { return mIsBlocked; }            // for lack of room, as of its last step
  void ForgetBlock() { mIsBlocked = false; }
  std::atomic<UInt32> wantedFrames{0};  // that somebody waits for: then no step decodes more
  /// Linear PCM has no codec.
  bool PlaysPCMAsItIs() const { return mPlaysPCMAsItIs; }
  /// Whether there is enough to do for the converter thread.
  bool NeedsStep(AQCommand::Kind next) const;

  ScheduledSlicePlayer& Player() { return mPlayer; }
  /// What the codec can make.
  const std::vector<AudioFormatListItem>& OutputFormats() const { return mCodecOutputFormats; }

 private:
  void Build() override;
  void BuildDecoder();
  bool PassesAC3Through() const;
  /// Packs AC-3 for a digital output. False when the decoder is to do it.
  bool BuildPacker();
  void LearnDecodedLayout();

  static OSStatus DecoderInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                   AudioStreamPacketDescription** outDescriptions, void* decoder);
  std::optional<StepResult> ConvertWithCodec(AQCommand& command);
  std::optional<StepResult> Rest(const AQCommand& command);
  StepResult Finish(const AQCommand& command, bool isPlaying);
  /// Returns whether the command is finished.
  bool Decode(AQCommand& command, AudioRingAllocator::Range room, ScheduledSlice& slice);
  void ShowPCM(const AQCommand& command, ScheduledSlice& slice);
  void Schedule(AQCommand& command, ScheduledSlice& slice);
  XAudioTimeStamp TimeOfNextSlice(const XAudioTimeStamp& given);

  ScheduledSliceAllocator& Slices() { return *mAllocators.back(); }
  void FreeSlice(ScheduledSlice& slice);
  void RemoveUnusedAllocators();

  PlaybackQueue& mQueue;
  HvStreamBasicDescription mFormat;  // of what is decoded
  bool mPlaysPCMAsItIs = false;
  UInt32 mNodeBitDepth = 0;  // when the codec was made
  ScheduledSlicePlayer mPlayer;
  std::vector<std::unique_ptr<ScheduledSliceAllocator>> mAllocators;  // the last one is current

  AQCommand* mCommand = nullptr;  // while its step is in progress
  TrimQueue mTrimQueue;
  std::atomic<UInt64> mFramesDecoded{0};
  std::atomic<bool> mHasBegun{false};
  std::atomic<bool> mIsBlocked{false};
  UInt64 mFramesSinceFlush = 0;
  bool mHasLatchedTime = false;
  XAudioTimeStamp mLatchedTime;  // of the buffer whose frames come next
  UInt32 mFailures = 0;          // of the codec, in a row, with nothing decoded
};
