#pragma once

#include <map>
#include <optional>
#include <string>

#include "realtime/RenderGate.h"
#include "server/engine/AQIONodeClient.h"
#include "server/queues/AQBuffer.h"
#include "server/queues/AudioQueueKeeper.h"
#include "server/queues/CodecChoice.h"
#include "server/queues/IONodeConnection.h"
#include "server/queues/QueueClock.h"
#include "server/queues/QueueDecoder.h"
#include "server/queues/QueueEncoder.h"
#include "server/queues/QueueParameters.h"
#include "server/queues/QueueStates.h"
#include "server/queues/WorkQueue.h"
#include "utility/HvMutex.h"
#include "utility/LevelMeters.h"

/// One audio queue in the media server. Three kinds of threads meet in it:
///
/// - control threads, one at a time, with the lock that the queue's keeper has for it. They call everything that is not
///   marked otherwise, and throw a status when it fails;
/// - the converter thread, in RunConverter, which decodes ahead and encodes. A ConverterHold keeps it out;
/// - the I/O thread of the node, in DequeueOutput or EnqueueInput. An IOHold keeps it out.
///
/// Who needs several of them takes them in this order.
class AudioQueueObject final : public AQIONodeClient,
                               public ScheduledSlicePlayer::Listener,
                               public std::enable_shared_from_this<AudioQueueObject> {
 public:
  /// The flags are kQueueFlag_...
  AudioQueueObject(std::shared_ptr<AudioQueueKeeper> keeper, bool isInput, const AudioStreamBasicDescription& format,
                   UInt32 flags);
  ~AudioQueueObject() override;

  /// Ends the queue at once. Nothing comes of it any more.
  void Dispose();
  /// Ends it when what is enqueued has been played. True when that was at once.
  bool ScheduleDisposal();
  bool IsDisposing() const { return mIsDisposing; }
  /// Whether requests may have to wait for the device.
  bool HasBusyDevice() { return mConnection && Node().IsBusy(); }

  // States.
  QueueState State() const;
  bool IsStarted() const { return mIsStarted; }
  bool IsPaused() const { return mIsPaused; }
  /// Decodes so many frames ahead, or a quarter of a second for 0. Returns how many there are.
  UInt32 Prime(UInt32 frames);
  void Start(const XAudioTimeStamp& startTime);
  /// Has the queue fade out, for whoever is going to pause, stop or dispose of several: they then wait together.
  void BeginFadeOut();
  void BeginPause(bool forInterruption);
  void EndPause(const XAudioTimeStamp& time, bool forInterruption);
  enum StopState { kStopQueued, kStoppedBefore, kStopped };
  /// The caller tells the client when the state is kStopped.
  StopState Stop(bool immediate);
  void Reset();
  void AcquirePlayResources();
  void ReleasePlayResources();

  // Interruptions.
  /// Then it stays paused when the interruption ends.
  bool IsPausedByClient() const { return mIsPausedByClient; }
  /// Whether an interruption has silenced the queue since the last call.
  bool TakeReleasedForInterruption() { return std::exchange(mIsReleasedForInterruption, false); }

  // Buffers.
  AQBuffer& AllocateBuffer(UInt32 capacity, UInt32 descriptionCapacity);
  /// Over the memory of a caller in this process.
  AQBuffer& AllocateBuffer(UInt32 capacity, void* data, UInt32 descriptionCapacity,
                           AudioStreamPacketDescription* descriptions);
  /// Throws -50 for an ID that no buffer of the queue has.
  AQBuffer& FindBufferByID(UInt32 id);
  void FreeBuffer(UInt32 id);

  struct Enqueueing {
    UInt32 byteSize = 0;
    /// Packets that the client describes in the buffer itself.
    UInt32 descriptionsInBuffer = 0;
    std::span<const AudioStreamPacketDescription> descriptions;
    SInt32 trimAtStart = 0;
    SInt32 trimAtEnd = 0;
    std::span<const AudioQueueParameterEvent> parameterEvents;
    XAudioTimeStamp startTime;
  };
  /// Returns when the buffer will be heard, as far as that is known.
  XAudioTimeStamp EnqueueBuffer(AQBuffer& buffer, const Enqueueing& what);
  /// The options are kQueueSilence_...
  void EnqueueSilence(UInt32 options, SInt64 value);
  void ScheduleFlush();
  /// At once.
  void PerformFlush();
  /// At once when nothing waits, else in its turn. A codec's property data begins with its ID. The object is one that
  /// the data refers to.
  void SetCodecData(AQCommand::Kind kind, QLRef data, QLRef object);

  // Time.
  XAudioTimeStamp GetCurrentQueueTime(UInt32 timeline, bool& outDiscontinuity);
  XAudioTimeStamp GetCurrentDeviceTime();
  /// ioTime's flags say what is wanted.
  void DeviceTranslateTime(const XAudioTimeStamp& time, XAudioTimeStamp& ioTime);
  void DeviceGetNearestStartTime(XAudioTimeStamp& ioTime, UInt32 flags);
  UInt32 CreateTimeline() { return mClock.CreateTimeline(); }
  void DisposeTimeline(UInt32 timeline) { mClock.DisposeTimeline(timeline); }

  // Parameters.
  void SetParameter(UInt32 id, Float32 value);
  Float32 GetParameter(UInt32 id) const { return mParameters.Get(id); }
  void ScheduleParameters(const XAudioTimeStamp& time, std::span<const UInt32> ids, std::span<const Float32> values);

  // Listeners of the client. Any thread tells.
  /// Throws -108 when there are too many.
  void AddPropertyListener(UInt32 propertyID);
  void RemovePropertyListener(UInt32 propertyID);
  void PropertyChanged(UInt32 propertyID);

  // Rendering without a device, in the caller's thread.
  struct OfflineFormat {
    HvStreamBasicDescription format;
    HvAudioChannelLayout layout;
  };
  /// The node of whoever pulls the queue, or a node of the queue's own with that format. With neither the queue goes
  /// back to its device.
  void SetOfflineRender(std::optional<OfflineFormat> format, std::shared_ptr<AQIONode> node);
  bool IsOffline() const { return mIsOffline; }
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
  const HvAudioChannelLayout& GetChannelLayout() const override { return mIOLayout; }
  UInt32 GetTopologyFlags() const override { return mFlags; }
  UInt32 DequeueOutput(const XAudioTimeStamp& nodeTime, UInt32 frames, AudioBufferList& buffers, bool handOverAllowed,
                       SInt64& outSampleTime) override;
  bool EnqueueInput(const XAudioTimeStamp& nodeTime, UInt32 frames, const AudioBufferList& buffers) override;
  void HardwareFormatChanged(UInt32 generation, UInt32 changes) override;
  void SystemDeviceChanged() override;
  void ApplyParameters(AQIONode* node) override;
  char* AQIONodeClientDescription(char* buffer, UInt32 size) const override;
  void PrintObject(FILE* file);

  // For the converter thread.
  enum class StepResult { kIdle, kMore, kTryAgainSoon };
  StepResult RunConverter(UInt32 maxFrames);
  /// The next round of the thread includes the queue. Whoever wants it soon wakes the thread.
  void WantStep() { mWantsStep = true; }
  bool TakeWish() { return mWantsStep && mWantsStep.exchange(false); }

  // What its parts and its properties ask of it.
  const HvStreamBasicDescription& DataFormat() const { return mDataFormat; }
  /// A rate of 0 in the data format stands for that of the device.
  Float64 SampleRate();
  AudioQueueKeeper& Keeper() { return *mKeeper; }
  /// For whom the queue plays.
  SInt32 EffectiveProcess() const { return mResponsibleProcess != 0 ? mResponsibleProcess : mKeeper->ClientProcess(); }
  bool PassesThrough() const { return mFlags & kQueueFlag_PassThrough; }

  /// Keeps the converter thread out, which comes back afterwards if it was there meanwhile.
  class ConverterHold {
   public:
    explicit ConverterHold(AudioQueueObject& queue) : mQueue(queue), mTookIt(queue.mConverterResetMutex.Lock()) {}
    ~ConverterHold() {
      if (mTookIt) mQueue.EndConverterHold();
    }
    ConverterHold(const ConverterHold&) = delete;
    ConverterHold& operator=(const ConverterHold&) = delete;

   private:
    AudioQueueObject& mQueue;
    const bool mTookIt;
  };

  /// Keeps the I/O thread out, also out of buffers that it was handed. Until then the queue is silent.
  class IOHold {
   public:
    explicit IOHold(AudioQueueObject& queue) : mPause(queue.mRenderGate, RenderGate::kForEver) {
      queue.mRenderGate.WaitForPuller();
    }

   private:
    const RenderGate::Pause mPause;
  };

 private:
  friend class ConverterConnection;
  friend class IONodeConnection;
  friend class QueueDecoder;
  friend class QueueEncoder;
  friend class QueueProperties;

  // Making it.
  static HvStreamBasicDescription CheckFormat(bool isInput, const HvStreamBasicDescription& format);
  void CompleteRecordingFormat();

  // Its node and codec.
  /// Joins the node when the queue is not there yet. Throws -66680 when there is none.
  IONodeConnection& Connect();
  void Disconnect();
  AQIONode& Node() { return mConnection->Node(); }
  ConverterConnection* Converter() const { return mConnection ? mConnection->Converter() : nullptr; }
  UInt32 CodecType() const { return isInput ? kComponentType_Encoder : kComponentType_Decoder; }
  void ChooseCodec(OSType type);
  void LearnCodecOutputFormats();
  /// Before the node mixes the queue.
  void SetDecodedLayout(const HvAudioChannelLayout& layout);
  void ChooseIOLayout(UInt32 channels);
  const char* UsualDevice() const;
  void EnableProcessingFeatures();
  void PerformHardwareFormatChanged(UInt32 changes);
  void FollowSystemDevice();

  // States.
  void StartAt(const XAudioTimeStamp& startTime);
  void StartRecordingAt(const XAudioTimeStamp& startTime, UInt64 now);
  void BeginRunning();
  XAudioTimeStamp NodeTimeOfStart(const XAudioTimeStamp& startTime) const;
  void StopAndTell();
  /// Returns when the queue is not heard any more. It still has its sound.
  void FadeOut();
  /// Pauses after the frames of the last cycle.
  void HoldPosition();
  void StopFromPause();
  void LeaveConverterThread();
  void DeriveDecodeAhead(const ConverterConnection* converter);
  void ResetFadeVolume();
  void ResetProcessMute();
  void SetParameterNow(UInt32 id, Float32 value);

  // Conversion.
  void WakeConverter();
  /// Has what was added carried out.
  void ConvertSoon();
  void EndConverterHold();
  StepResult CarryOutCommands(ConverterConnection& converter, UInt32 maxFrames);
  StepResult DecodeStep(ConverterConnection& converter, AQCommand& command, UInt32 maxFrames);
  bool HasPlayedOut(ConverterConnection& converter);
  void ApplyCodecData(AQCommand::Kind kind, QLDataRef data);
  UInt32 MostFramesAtOnce() const { return mMostFramesAtOnce; }
  /// Where the first frames are to be heard that come without a time.
  SInt64 TimeOfFirstSlice();
  void SetConverterError(OSStatus error);
  /// What the player is done with.
  void TakeBackPlayed(ConverterConnection& converter);
  void HandBack(AQBuffer& buffer);
  void HandBackRecorded(AQBuffer& buffer, const XAudioTimeStamp& time, UInt32 packets,
                        std::span<const AudioStreamPacketDescription> descriptions);
  AQCommand MakeBufferCommand(AQBuffer& buffer, const Enqueueing& what) const;
  AQBuffer& AddBuffer(std::unique_ptr<AQBuffer> buffer);

  SInt64 DeviceSampleTimeOf(SInt64 queueTime);
  XAudioTimeStamp TimeAfterExplicitStart() const;
  void CompleteTime(XAudioTimeStamp& time);

  // Offline.
  SInt64 OfflineFramesAvailable(ConverterConnection& converter);
  bool DecodeOffline(ConverterConnection& converter, SInt64 frames);
  bool HasDecodedTheEnd(ConverterConnection& converter);

  // On the I/O thread.
  void StartTimeResolved(SInt64 nodeSampleTime) override;
  void SliceBegins(const ScheduledSlice& slice) override;
  void StoreInput(InputRingBuffer& input, const XAudioTimeStamp& nodeTime, UInt32 frames,
                  const AudioBufferList& buffers);
  void MeterBufferList(UInt32 frames, const AudioBufferList* audio) {
    if (mMeters) mMeters->Process(ioFormat, frames, audio);
  }

  const std::shared_ptr<AudioQueueKeeper> mKeeper;
  const UInt32 mFlags;
  HvStreamBasicDescription mDataFormat;
  UInt32 mMaximumPacketSize = 0;  // of what the encoder makes

  HvMutex mConverterResetMutex{"AudioQueueObject::mConverterResetMutex"};  // the converter thread only tries it
  std::atomic<bool> mMissedStep{false};
  std::atomic<bool> mWantsStep{true};
  RenderGate mRenderGate;

  // With the queue's lock.
  std::map<UInt32, std::unique_ptr<AQBuffer>> mBuffers;
  std::string mDevice;
  std::string mName;  // from the client, for people
  UInt32 mCodecPolicy = kQueueCodecPolicy_Default;
  OSType mPreferredManufacturer = 0;
  SInt32 mResponsibleProcess = 0;
  HvAudioChannelLayout mContentLayout;
  HvAudioChannelLayout mDecodedLayout;  // of the decoder's channels, if it knows
  HvAudioChannelLayout mIOLayout;
  QLRef mMagicCookie;
  ClientAllowance::Share mCookieMemory;
  AudioClassDescription mCodecClass{};
  std::vector<AudioFormatListItem> mCodecOutputFormats;
  bool mWantsTimePitch = false;
  bool mWantsEqualizer = false;
  UInt32 mPauseTimeout = 5000;     // ms
  UInt32 mPauses = 0;              // so that a timer knows which one it was made for
  SInt64 mPausePosition = 0;       // queue time
  bool mIsPausedByClient = false;  // whatever interruptions do
  bool mIsReleasedForInterruption = false;
  bool mStopIsQueued = false;

  // Decoding ahead, in frames.
  UInt32 mDecodeBufferFrames = 0;
  std::atomic<UInt32> mRefillThreshold{0};
  std::atomic<UInt32> mMostFramesAtOnce{0};
  bool mDerivesDecodeAhead = true;

  // Any thread may look.
  std::atomic<bool> mIsStarted{false};
  std::atomic<bool> mIsPaused{false};
  std::atomic<bool> mIsPrimed{false};
  std::atomic<bool> mIsDisposing{false};
  bool mIsDisposed = false;
  std::atomic<UInt32> mPrimeRequest{0};  // frames that somebody waits for
  std::atomic<OSStatus> mConverterError{kNoError};
  std::atomic<UInt32> mPendingFormatChanges{0};
  enum RunningNotice { kNotOwed, kOwed, kDue };
  std::atomic<RunningNotice> mRunningNotice{kNotOwed};
  QueueClock mClock;
  QueueParameters mParameters;
  WorkQueue mWorkQueue{mKeeper->ClientMemory()};

  // Of the converter thread.
  QueueDecoder mDecoder{*this};
  QueueEncoder mEncoder{*this};

  // When the queue's next frames are to be heard, as far as the client said.
  std::mutex mExplicitStartLock;
  XAudioTimeStamp mExplicitStart = AtSampleTime(0);
  SInt64 mFramesSinceExplicitStart = 0;

  // Recording.
  static constexpr UInt64 kStartNotKnown = ~UInt64{0};
  std::atomic<UInt64> mInputStartHostTime{0};
  bool mInputBegins = false;  // nothing was stored since the start or the pause; for the I/O thread

  // Changed only with the I/O thread out.
  std::unique_ptr<IONodeConnection> mConnection;
  std::unique_ptr<LevelMeters> mMeters;

  // Offline.
  bool mIsOffline = false;
  std::optional<OfflineFormat> mOfflineFormat;
  std::shared_ptr<AQIONode> mOfflineNode;
  std::vector<UInt32> mOfflineCompletions;

  std::mutex mPropertyListenerMutex;
  std::vector<UInt32> mListenedProperties;
};
