#pragma once

#include "server/queues/AudioQueueObject.h"
#include "server/queues/ExplicitStart.h"
#include "server/queues/QueueDecoder.h"

/// Frames that a render at another sample rate wants beyond those that it plays.
inline constexpr SInt64 kOfflineReadAhead = 64;
/// What time-pitch fetches at once at another speed than the usual one.
inline constexpr Float64 kTimePitchSeconds = 0.0625;

/// A queue that plays what its client enqueues: on a device, or in a render without one.
class PlaybackQueue final : public AudioQueueObject, public ScheduledSlicePlayer::Listener {
 public:
  /// The flags are kQueueFlag_...
  PlaybackQueue(std::shared_ptr<AudioQueueKeeper> keeper, const AudioStreamBasicDescription& format, UInt32 flags)
      : AudioQueueObject(std::move(keeper), false, format, flags) {}
  ~PlaybackQueue() override { Dispose(); }

  PlaybackQueue& Playback() override { return *this; }
  bool ScheduleDisposal() override;
  /// Decodes so many frames ahead, or a quarter of a second for 0. Returns how many there are.
  UInt32 Prime(UInt32 frames);
  XAudioTimeStamp EnqueueBuffer(AQBuffer& buffer, const Enqueueing& what) override;
  /// The options are kQueueSilence_...
  void EnqueueSilence(UInt32 options, SInt64 value);

  // Rendering without a device, in the caller's thread.
  struct OfflineFormat {
    HvStreamBasicDescription format;
    HvAudioChannelLayout layout;
  };
  /// The node of whoever pulls the queue, or a node of the queue's own with that format. With neither the queue goes
  /// back to its device.
  void SetOfflineRender(std::optional<OfflineFormat> format, std::shared_ptr<AQIONode> node);
  struct OfflineProspect {
    UInt32 frames = 0;  // that can be rendered now
    bool isRunning = false;
    bool isAtEnd = false;  // no more will come
  };
  OfflineProspect PreflightOfflineRender(Float64 renderSampleRate, UInt32 frames);
  /// Into a buffer of the queue.
  void OfflineRender(const XAudioTimeStamp& time, AQBuffer& buffer, UInt32 frames);
  /// The buffers that were played or decoded to their ends since the last call.
  std::vector<UInt32> TakeOfflineCompletions();

  // As a client of its node.
  HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription& deviceFormat, bool) override;
  UInt32 DequeueOutput(const XAudioTimeStamp& nodeTime, UInt32 frames, AudioBufferList& buffers, bool handOverAllowed,
                       SInt64& outSampleTime) override;
  void ApplyParameters(AQIONode* node) override;

  // For the decoder.
  QueueConverter& Converter() override { return mDecoder; }
  void HandBack(AQBuffer& buffer) override;
  /// Where the first frames are to be heard that come without a time.
  SInt64 TimeOfFirstSlice();
  /// About how many time-pitch has taken and not made heard.
  SInt64 FramesHeld();
  /// Before the node mixes the queue. Empty when the decoder does not know.
  void SetDecodedLayout(const HvAudioChannelLayout& layout);

 private:
  void StartAt(const XAudioTimeStamp& startTime) override;
  SInt64 FramesToRepeat() override;
  void Paused(bool forInterruption) override;
  void PrepareResume(bool forInterruption) override;
  SInt64 NextResumeTime() override;
  void Resume() override;
  void EnqueueStop() override;
  StopState StopNow() override;
  void Empty() override;
  std::shared_ptr<AQIONode> FindNode() override;
  void ChangeIOFormat() override;

  XAudioTimeStamp NodeTimeOfStart(const XAudioTimeStamp& startTime) const;
  void ResetProcessMute();
  void ChooseIOLayout(UInt32 channels);
  AQCommand MakeBufferCommand(AQBuffer& buffer, const Enqueueing& what) const;
  void NoteStart(const XAudioTimeStamp& given);
  void CompleteTime(XAudioTimeStamp& time);
  /// Has what was added decoded.
  void ConvertSoon();

  // Offline.
  SInt64 OfflineFramesAvailable();
  bool DecodeOffline(SInt64 frames);
  bool HasDecodedTheEnd();

  // On the I/O thread.
  void StartTimeResolved(SInt64 nodeSampleTime) override;
  void SliceBegins(const ScheduledSlice& slice) override;

  QueueDecoder mDecoder{*this};
  HvAudioChannelLayout mDecodedLayout;  // of the decoder's channels, if it knows
  ExplicitStart mExplicitStart;

  std::optional<OfflineFormat> mOfflineFormat;
  std::shared_ptr<AQIONode> mOfflineNode;
  std::vector<UInt32> mOfflineCompletions;
};
