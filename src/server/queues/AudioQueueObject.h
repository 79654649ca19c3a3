#pragma once

#include <map>
#include <optional>
#include <string>

#include "realtime/RenderGate.h"
#include "server/engine/AQIONode.h"
#include "server/queues/AQBuffer.h"
#include "server/queues/AQConverterManager.h"
#include "server/queues/AudioQueueKeeper.h"
#include "server/queues/QueueClock.h"
#include "server/queues/QueueConverter.h"
#include "server/queues/QueueParameters.h"
#include "server/queues/QueueStates.h"
#include "server/queues/WorkQueue.h"
#include "utility/HvMutex.h"
#include "utility/LevelMeters.h"

class PlaybackQueue;

/// One audio queue in the media server: what one that plays and one that records have in common. Three kinds of threads
/// meet in it:
///
/// - control threads, one at a time, with the lock that the queue's keeper has for it. They call everything that is not
///   marked otherwise, and throw a status when it fails;
/// - the converter thread, in RunConverter, which decodes ahead or encodes. A ConverterHold keeps it out;
/// - the I/O thread of the node, in DequeueOutput or EnqueueInput. An IOHold keeps it out.
///
/// Who needs several of them takes them in this order.
class AudioQueueObject : public AQIONodeClient, public std::enable_shared_from_this<AudioQueueObject> {
 public:
  /// What only a queue that plays can do. Throws -66677 for one that records.
  virtual PlaybackQueue& Playback() { Throw(kQueueError_WrongDirection); }

  /// Ends the queue at once. Nothing comes of it any more.
  void Dispose();
  /// Ends it when what is enqueued has been played. True when that was at once.
  virtual bool ScheduleDisposal();
  bool IsDisposing() const { return mIsDisposing; }
  /// Whether requests may have to wait for the device.
  bool HasBusyDevice() { return mNode && mNode->IsBusy(); }

  // States.
  QueueState State() const;
  bool IsStarted() const { return mIsStarted; }
  bool IsPaused() const { return mIsPaused; }
  void Start(const XAudioTimeStamp& startTime);
  /// Has the queue fade out, for whoever is going to pause, stop or dispose of several: they then wait together.
  void BeginFadeOut();
  void BeginPause(bool forInterruption);
  void EndPause(const XAudioTimeStamp& time, bool forInterruption);
  enum StopState { kStopQueued, kStoppedBefore, kStopped };
  /// The caller tells the client when the state is kStopped.
  StopState Stop(bool immediate);
  void StopAndTell();
  /// What is enqueued goes back to the client. The queue goes on.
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
  virtual XAudioTimeStamp EnqueueBuffer(AQBuffer& buffer, const Enqueueing& what) = 0;
  /// The client gets the buffer as it is.
  virtual void HandBack(AQBuffer& buffer) = 0;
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
  /// A queue time with its host time, as far as that is known. Also for the converter thread.
  XAudioTimeStamp TimeAt(SInt64 queueTime);

  // Parameters.
  void SetParameter(UInt32 id, Float32 value);
  Float32 GetParameter(UInt32 id) const { return mParameters.Get(id); }
  void ScheduleParameters(const XAudioTimeStamp& time, std::span<const UInt32> ids, std::span<const Float32> values);

  // Listeners of the client. Any thread tells.
  /// Throws -108 when there are too many.
  void AddPropertyListener(UInt32 propertyID);
  void RemovePropertyListener(UInt32 propertyID);
  void PropertyChanged(UInt32 propertyID);

  // The node and the format. A change of what the node has to know takes the queue from it, until it is needed again.
  /// Joins the node when the queue is not there yet. Throws -66680 when there is none.
  AQIONode& Connect();
  AQIONode& Node() { return *mNode; }
  void Disconnect();
  const std::string& Device() const { return mDevice; }
  /// The usual one for "". The queue is stopped.
  void SetDevice(std::string device);
  const HvAudioChannelLayout& ContentLayout() const { return mContentLayout; }
  /// Stops the queue.
  void SetContentLayout(const HvAudioChannelLayout& layout);
  const HvStreamBasicDescription& DataFormat() const { return mDataFormat; }
  /// Settles the rate that the client has left to the device.
  const HvStreamBasicDescription& SettleDataFormat();
  /// A rate of 0 in the data format stands for that of the device.
  Float64 SampleRate();
  bool PassesThrough() const { return mFlags & kQueueFlag_PassThrough; }
  bool IsOffline() const { return mIsOffline; }

  // Wishes of the client, and news for him.
  std::string name;  // for people
  SInt32 responsibleProcess = 0;
  UInt32 pauseTimeout = 5000;  // ms
  bool wantsTimePitch = false;
  bool wantsEqualizer = false;
  /// For whom the queue plays.
  SInt32 EffectiveProcess() const { return responsibleProcess != 0 ? responsibleProcess : mKeeper->ClientProcess(); }
  void EnableMetering(bool enable);
  /// Null while they are not enabled.
  LevelMeters* Meters() { return mMeters.get(); }
  /// Any thread may find one. Only the first is kept, and told.
  void SetConverterError(OSStatus error);
  OSStatus TakeConverterError() { return mConverterError.exchange(kNoError); }

  // As a client of its node.
  HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription& deviceFormat, bool) override;
  const HvAudioChannelLayout& GetChannelLayout() const override { return mIOLayout; }
  UInt32 GetTopologyFlags() const override { return mFlags; }
  void HardwareFormatChanged(UInt32 generation, UInt32 changes) override;
  void SystemDeviceChanged() override;
  char* AQIONodeClientDescription(char* buffer, UInt32 size) const override;
  void PrintObject(FILE* file);

  // For the converter thread.
  StepResult RunConverter();
  /// The next round of the thread includes the queue. Whoever wants it soon wakes the thread.
  void WantStep() { mWantsStep = true; }
  bool TakeWish() { return mWantsStep && mWantsStep.exchange(false); }

  virtual QueueConverter& Converter() = 0;
  WorkQueue& Commands() { return mWorkQueue; }
  AudioQueueKeeper& Keeper() { return *mKeeper; }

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

 protected:
  /// The flags are kQueueFlag_... Whoever derives from the class disposes of the queue in his destructor.
  AudioQueueObject(std::shared_ptr<AudioQueueKeeper> keeper, bool isInput, const AudioStreamBasicDescription& format,
                   UInt32 flags);
  static HvStreamBasicDescription CheckFormat(bool isInput, const HvStreamBasicDescription& format);

  // What each kind of queue does in its own way.
  virtual void StartAt(const XAudioTimeStamp& startTime) = 0;
  /// Those that the node has taken and not made heard, as far as the queue still has them.
  virtual SInt64 FramesToRepeat() { return 0; }
  /// The queue has its position and its sound, or has recorded up to there.
  virtual void Paused(bool forInterruption) = 0;
  virtual void PrepareResume(bool forInterruption) = 0;
  /// The first sample time of the node at which a paused queue can go on.
  virtual SInt64 NextResumeTime() = 0;
  /// The clock has its anchor, and the I/O thread is out.
  virtual void Resume() {}
  /// Adds what stops the queue in its turn.
  virtual void EnqueueStop();
  virtual StopState StopNow();
  /// Gives everything back, and forgets what was made of it.
  virtual void Empty();
  /// Where it plays, or what would play without a device.
  virtual std::shared_ptr<AQIONode> FindNode();
  /// The device has changed. With the converter thread and the I/O thread out.
  virtual void ChangeIOFormat() = 0;
  virtual void PrintFormat(FILE* file);
  /// What a buffer to record into has room for.
  virtual void MeasureBuffer(AQBuffer&) {}

  /// Has a buffer that holds so much decoded, or recorded into.
  void EnqueueCommand(AQCommand command, UInt32 byteSize);
  /// Takes what a start needs. Says whether it is one, or ends a pause, or is nothing.
  QueueAction PrepareStart();
  /// Returns when the node has begun to pull or feed the queue.
  void BeginCycles();
  /// On the I/O thread. False while somebody changes the queue, which is silent then.
  bool BeginCycle(const XAudioTimeStamp& nodeTime, UInt32 frames);
  void MeterCycle(UInt32 frames, const AudioBufferList* audio) {
    if (mMeters) mMeters->Process(ioFormat, frames, audio);
  }
  /// Has what was added carried out.
  void WakeConverter();
  void StopFromPause();
  void ResetFadeVolume();
  OSStatus SetParameterNow(UInt32 id, Float32 value);
  /// A time of the device, with what is wanted of it. Without flags when that is not known.
  XAudioTimeStamp OnDevice(const XAudioTimeStamp& time, UInt32 wanted);

  const UInt32 mFlags;
  HvStreamBasicDescription mDataFormat;
  HvAudioChannelLayout mIOLayout;
  const std::shared_ptr<AudioQueueKeeper> mKeeper;
  QueueClock mClock;
  QueueParameters mParameters;
  WorkQueue mWorkQueue;
  RenderGate mRenderGate;

  // With the queue's lock.
  UInt32 mPauses = 0;  // so that a timer knows which one it was made for
  bool mIsOffline = false;

  // Any thread may look.
  std::atomic<bool> mIsStarted{false};
  std::atomic<bool> mIsPaused{false};
  std::atomic<SInt64> mPausePosition{0};  // queue time; stands before the queue is paused
  std::atomic<bool> mIsPrimed{false};
  std::atomic<bool> mIsDisposing{false};
  std::atomic<OSStatus> mConverterError{kNoError};
  enum RunningNotice { kNotOwed, kOwed, kDue };
  std::atomic<RunningNotice> mRunningNotice{kNotOwed};

  // Changed only with the I/O thread out.
  AQConverterThread* mThread = nullptr;  // which serves the queue
  std::unique_ptr<LevelMeters> mMeters;

 private:
  AQBuffer& AddBuffer(std::unique_ptr<AQBuffer> buffer);
  void Join(std::shared_ptr<AQIONode> node);
  void CloseConverter();
  void LeaveConverterThread();
  void EndConverterHold();
  StepResult CarryOutCommands();
  const char* UsualDevice() const;
  void EnableProcessingFeatures();
  void PerformHardwareFormatChanged(UInt32 changes);
  void FollowSystemDevice();
  /// Returns when the queue is not heard any more. It still has its sound.
  void FadeOut();
  /// Pauses after the frames of the last cycle, or where the last pause was when nothing has come since.
  void HoldPosition();

  std::shared_ptr<AQIONode> mNode;  // changed only with the I/O thread out
  std::atomic<UInt32> mPendingFormatChanges{0};

  HvMutex mConverterResetMutex{"AudioQueueObject::mConverterResetMutex"};  // the converter thread only tries it
  std::atomic<bool> mMissedStep{false};
  std::atomic<bool> mWantsStep{true};

  // With the queue's lock.
  std::map<UInt32, std::unique_ptr<AQBuffer>> mBuffers;
  std::string mDevice;
  HvAudioChannelLayout mContentLayout;
  bool mIsPausedByClient = false;  // whatever interruptions do
  bool mIsReleasedForInterruption = false;
  bool mStopIsQueued = false;
  bool mIsDisposed = false;

  std::mutex mPropertyListenerMutex;
  std::vector<UInt32> mListenedProperties;
};
