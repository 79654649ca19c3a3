#pragma once

#include "Sonorix/AudioQueueServer.h"
#include "server/engine/AQIONode.h"
#include "server/engine/AQMERouteMonitor.h"
#include "server/units/VoiceParameters.h"
#include "units/io/RemoteIOProtocol.h"
#include "units/io/SharedAudioBuffer.h"
#include "utility/ipc/PendingCall.h"
#include "utility/ipc/PortReference.h"
#include "utility/ipc/XMachServer.h"

/// An application's I/O unit in the media server: plays and records at a device like all others, and has the unit do it
/// in the application. Each cycle is one message and its answer, with the sound in shared memory.
class RemoteIOClient final : public XMachServer::Client, public std::enable_shared_from_this<RemoteIOClient> {
 public:
  RemoteIOClient(mach_port_t callbackPort, const MessageSender& sender, UInt32 token, bool isVoice);
  ~RemoteIOClient() override;

  /// Whoever calls what follows holds the lock.
  HvMutex& GetMutex() { return mMutex; }

  /// Finds the unit a place at the device, or throws.
  void ConnectToDevice(UInt32 sides, const HvStreamBasicDescription& output, const HvStreamBasicDescription& input);
  bool NeedsToReconnect() const;
  RemoteIO::IOFormats GetIOFormats() const;

  /// Calls the unit's port in every cycle. Throws when the device cannot be started; then nothing runs.
  void Start(mach_port_t ioPort);
  /// No call of the unit is in progress afterwards.
  void Stop();
  /// The same a little later, without the lock: for the thread that the cycle in progress waits for.
  void StopSoon();
  /// For good.
  void End();
  bool HasEnded() const { return mHasEnded; }

  void FormatChangeAcknowledged(UInt32 serial);
  void SetBypass(bool isInput, bool bypass);
  /// Parameters that do not exist are ignored, and 0.
  void SetVoiceParameter(UInt32 id, Float32 value);
  Float32 GetVoiceParameter(UInt32 id) const;
  /// Of the voice processing and its encoder. Throws -10876 when the unit does not record.
  OSStatus AccessProcessorProperty(UInt32 id, bool set, UInt32& ioSize, void* ioData);
  void ChangeVADChannelCount(UInt32 channels);

  // What the host does to all audio of a process.

  /// Stops what runs until Resume. False when nothing does.
  bool Suspend();
  bool IsSuspended() const { return mIsSuspended; }
  void Resume();
  /// False when there is nothing to fade.
  bool Fade(Float32 volume, Float32 seconds);
  void SetMuted(bool mute);
  void HoldFormatNotices(bool hold);

  // Without the lock, since the host may call back.

  /// Tells the host what the unit does. He may forbid everything but a stop.
  OSStatus ReportState(UInt32 state);
  /// Makes a change, with the lock, if the host permits it. He hears when it fails.
  template <class Change>
  OSStatus ChangeState(UInt32 state, Change&& change) {
    if (const OSStatus status = ReportState(state)) return status;
    const OSStatus status = CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
      const HvMutex::Locker lock(mMutex);
      if (mHasEnded) return kParameterError;
      change();
      return kNoError;
    });
    if (status != kNoError) ReportState(kClientPlayState_Stopped);
    return status;
  }
  /// What the host hears of.
  void SetSides(UInt32 sides) { mSides = sides; }

 private:
  /// One direction of the unit, as the engine knows it.
  class IONodeClient;
  /// Follows the route for a unit with voice processing.
  class VoiceClient;

  void DisconnectFromDevice();
  void Run();
  void Halt();
  void ApplyVoiceParameters(Float32 suppression);

  void HardwareFormatChanged();
  void AdaptToHardwareFormat(UInt32 serial);
  void AnnounceFormats(UInt32 serial);

  // On the I/O thread. A unit that has not answered keeps its memory, and is not asked again before it has.
  bool HasAnswered();
  void PerformInput(const XAudioTimeStamp& time, UInt32 frames);
  bool Ask(const XAudioTimeStamp* outputTime, UInt32 outputFrames);
  /// What was asked for in this cycle: true when the unit has given sound.
  bool AwaitSound();

  const UInt32 mToken;
  const bool mIsVoice;
  HvMutex mMutex{"RemoteIOClient.mMutex"};
  bool mHasEnded = false;
  std::atomic<UInt32> mSides{0};
  std::atomic<UInt32> mPlayState;  // as the host knows it

  const std::unique_ptr<IONodeClient> mInput;
  const std::unique_ptr<IONodeClient> mOutput;
  VoiceParameters mVoiceParameters;
  std::unique_ptr<VoiceClient> mVoiceClient;

  PortReference mIOPort;  // changes only while nothing runs
  bool mIsSuspended = false;
  std::atomic<bool> mStopsSoon{false};

  std::atomic<UInt32> mFormatSerial{0};
  std::atomic<bool> mIsFormatPending{false};
  bool mHoldsFormatNotices = false;
  UInt32 mHeldSerial = 0;  // of the latest change meanwhile
  bool mIsNoticeLost = false;

  // The I/O thread's own.
  XAudioTimeStamp mInputTime;  // of input that the unit has not had yet
  UInt32 mInputFrames = 0;
  PendingCall<RemoteIOCallbacks::PerformIO> mCycle;
  UInt64 mCycleEnd = 0;  // host time up to which its answer is awaited
};
