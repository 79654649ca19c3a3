#pragma once

#include <optional>

#include "Sonorix/AudioUnit.h"
#include "platform/threads/HostClock.h"
#include "realtime/RenderGate.h"
#include "server/engine/HvListenerProxy.h"
#include "server/engine/Waiter.h"
#include "utility/HvStreamBasicDescription.h"

/// What a device's unit calls in each of its clients: the engine's devices, and other nodes that play in their own way.
class AQMEIOClient {
 public:
  // On the I/O thread.

  enum OutputResult : UInt32 {
    kOutput_Nothing = 0,  // silence, whatever the buffers hold
    kOutput_HasData = 1,
    kOutput_Dither = 2  // where a conversion loses bits
  };
  virtual UInt32 IO_PerformOutput(UInt32 frames, AudioBufferList& buffers, const AudioTimeStamp& time) = 0;
  virtual void IO_PerformInput(UInt32 frames, const AudioBufferList& buffers, const AudioTimeStamp& time) = 0;

  /// The device has changed. With the unit's lock held and its I/O paused.
  virtual void IO_AdaptToDevice(UInt32 generation) = 0;
  /// With the lock held.
  virtual void IO_BufferSizeChanged() {}

 protected:
  ~AQMEIOClient() = default;
};

class AQIONodeClient;

/// One of a device's streams.
enum StreamSelector : UInt32 {
  kStream_Main = 0,           // the first that takes linear PCM
  kStream_PassThrough = ~0u,  // the one that takes coded frames
  kStream_Second = ~0u - 1    // of exactly two
};

/// The engine's connection to one device, which its clients share.
///
/// How the I/O thread meets the others. It takes no lock, allocates nothing and waits for nobody. All that a cycle
/// reads is one of these:
///  - a finished, immutable picture behind Published, exchanged with this unit's gate: which graph to render, who
///    records. A cycle sees the old one or the new one;
///  - a single atomic value, or a record behind Latest;
///  - state that only the I/O thread touches while the unit runs. Control threads prepare it before they make it
///    known.
/// After something was taken out of the pictures, AwaitCycleEnd tells when no cycle can still find it: then it may be
/// freed. Only where the device itself has changed, and nothing prepared fits any more, control threads pause the gate:
/// cycles are silent until the unit's clients have adapted.
/// What a cycle has to say that needs a lock is left in an atomic place and done on the engine's serial queue.
class AQMEIOUnit {
 public:
  AQMEIOUnit();
  virtual ~AQMEIOUnit() = default;
  AQMEIOUnit(const AQMEIOUnit&) = delete;
  AQMEIOUnit& operator=(const AQMEIOUnit&) = delete;

  HvListenerProxy& GetListenerProxy() const { return *mListenerProxy; }
  /// Guards all that control threads do with the unit and its clients.
  HvMutex& Mutex() const { return mListenerProxy->Mutex(); }
  RenderGate& Gate() { return mGate; }
  /// At once on the I/O thread itself.
  void AwaitCycleEnd();

  void AddNotificationClient(AQMEIOClient& client);
  void RemoveNotificationClient(AQMEIOClient& client);
  /// Has all clients adapt to the device as it is now.
  void TriggerAdaptToDevice();

  // The device

  AudioDeviceID GetAudioDeviceID() const { return mDevice; }
  OSStatus SelectDevice(AudioDeviceID device);

  /// Needs no lock.
  virtual bool IsOwnerOfAudioObject(HardwareObject object) const { return object == mDevice; }
  // Object 0 stands for the device.
  OSStatus SetAudioObjectProperty(HardwareObject object, const AudioObjectPropertyAddress& address,
                                  UInt32 qualifierSize, const void* qualifier, UInt32 size, const void* data);
  OSStatus GetAudioObjectProperty(HardwareObject object, const AudioObjectPropertyAddress& address,
                                  UInt32 qualifierSize, const void* qualifier, UInt32& ioSize, void* outData);
  OSStatus GetAudioObjectPropertySize(HardwareObject object, const AudioObjectPropertyAddress& address,
                                      UInt32 qualifierSize, const void* qualifier, UInt32& outSize);

  OSStatus GetDeviceCurrentTime(AudioTimeStamp& outTime);
  OSStatus GetDeviceNearestStartTime(AudioTimeStamp& ioTime, UInt32 flags);
  OSStatus TranslateTime(const AudioTimeStamp& time, AudioTimeStamp& ioTime);

  /// Tells cycles apart, for the I/O thread.
  UInt32 CycleNumber() const { return mWaiter.CycleNumber(); }
  /// The host time at which the cycle in progress began, for the I/O thread.
  UInt64 CycleStart() const { return mCycleStart; }
  /// 0 before the first one.
  UInt32 GetIOCycleSizeFrames() const { return mCycleFrames; }
  UInt32 GetOutputLatencySamples() const { return mOutputLatency + mCycleFrames; }
  OSStatus SilenceOutput(UInt32 silence);

  // Streams

  virtual void FetchStreamFormats() {}
  virtual OSStatus GetIOFormat(bool input, StreamSelector stream, HvStreamBasicDescription& outFormat,
                               bool* outHighQuality = nullptr) = 0;
  /// What the client writes or reads. The unit converts, but not from one sample rate to another.
  virtual OSStatus SetClientFormat(bool input, StreamSelector stream, const HvStreamBasicDescription& format) = 0;
  virtual OSStatus ConnectClientToStream(AQMEIOClient& client, bool input, StreamSelector stream) = 0;
  virtual void DisconnectClientFromAllStreams(AQMEIOClient& client) = 0;
  virtual UInt32 GetTotalChannelCount(bool input) = 0;
  /// The unit that renders without a device, or null.
  virtual AudioUnit GetOfflineRenderer() { return nullptr; }

  // Input and output

  virtual OSStatus Initialize() { return 0; }

  // Each client starts and stops for itself. The device runs while one has not stopped.

  /// Returns when the device has run a cycle; kQueueError_CannotStart when it does not within 3 s.
  OSStatus DoStartIO();
  /// The last one returns when no cycle is in progress. On the I/O thread this cycle is the last one.
  void DoStopIO();
  /// Starts a device again that has stopped by itself.
  OSStatus RestartIO();
  /// What the hardware says, which may stop by itself.
  bool IsRunning();

  enum class WaitFor {
    kStart,    // 3 s, once
    kCycle,    // 3 s, and again after each request to start the device anew
    kOneCycle  // as long as one should last, and some more
  };
  /// False when there was none. The device may have had to be started again.
  bool AwaitIOCycle(WaitFor what, UInt64 longestNanoseconds = kLongestWait);
  static constexpr UInt64 kLongestWait = 8'000'000'000;  // clients of the server give up after 9 s
  /// Returns when a cycle has served the client; kQueueError_CannotStart when none does up to that host time. Gives up
  /// the lock meanwhile.
  OSStatus AwaitService(const AQIONodeClient& client, UInt64 end);
  /// Has whoever waits for a cycle start the device again. False when nobody does.
  bool RestartForWaiters();
  /// How many threads of the process wait for a cycle of any device.
  static UInt32 CountWaitingThreads() { return sWaitingThreads; }

  virtual void DebugPrint(FILE*) {}

 protected:
  /// One cycle of the unit. For the I/O thread.
  class Cycle {
   public:
    explicit Cycle(AQMEIOUnit& unit)
        : mPass(unit.mGate), mCanRun(mPass == RenderGate::kOpen && !unit.mIsAdaptationPending) {
      if (mPass == RenderGate::kBusy) return;
      mCycle.emplace(unit.mWaiter);
      unit.mCycleStart = mach_absolute_time();
      if (mCanRun) ++unit.mServingCycles;
    }
    /// Otherwise it is to be silent.
    bool CanRun() const { return mCanRun; }

   private:
    const RenderGate::Pass mPass;
    const bool mCanRun;
    std::optional<engine::Waiter::Cycle> mCycle;
  };

  virtual OSStatus StartIO() = 0;
  virtual OSStatus StopIO() = 0;
  virtual OSStatus AttachToDevice();
  virtual void DetachFromDevice();

  std::atomic<UInt32> mCycleFrames{0};  // of the latest cycle

 private:
  bool Await(engine::Waiter::Wait& wait, WaitFor what, UInt64 longestNanoseconds);
  bool DeviceConfigurationChanged(UInt32 delivery);
  void AdaptToDevice();
  void ReadDevice();

  const std::shared_ptr<HvListenerProxy> mListenerProxy;
  RenderGate mGate;
  engine::Waiter mWaiter;
  std::atomic<UInt32> mStarts{0};         // that nobody has taken back
  std::atomic<UInt32> mServingCycles{0};  // the others were silent
  std::vector<AQMEIOClient*> mNotificationClients;

  std::atomic<AudioDeviceID> mDevice{0};
  std::atomic<UInt32> mOutputLatency{0};  // frames, beside the cycle
  std::atomic<bool> mIsAdaptationPending{false};
  UInt32 mAdaptationGeneration = 1000;
  UInt64 mCycleStart = 0;  // the I/O thread's own

  static inline std::atomic<UInt32> sWaitingThreads{0};
};
