#pragma once

#include "units/io/AUGenericOutput.h"
#include "units/io/AUIOHelper.h"
#include "units/io/RIOServer.h"
#include "units/io/RemoteIOProtocol.h"
#include "units/io/SharedAudioBuffer.h"
#include "utility/LevelMeters.h"

/// Plays and records for an application. Bus 0 is the output, bus 1 the input; on each the application has its own
/// format. The device is the media server's, which calls the unit in every cycle on a thread of its own.
class AURemoteIO : public AUGenericOutput {
 public:
  explicit AURemoteIO(AudioComponentInstance instance) : AURemoteIO(instance, false) {}

  void PostConstructor() override;
  void PreDestructor() override;

  void Initialize() override;
  void Cleanup() override;
  void Reset(UInt32 scope, UInt32 element) override;
  void Start() override;
  void Stop() override;
  OSStatus RenderBus(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames) override;

  bool StreamFormatWritable(UInt32 scope, UInt32 element) override;
  std::span<const AUChannelInfo> SupportedNumChannels() override { return {}; }

  // For the notices of the server.

  mach_port_t CallbackPort() const { return mCallbacks.GetMachPort(); }
  void ServerDied(SInt32 processID);
  void StopWithoutServer();
  void IOFormatsChanged(UInt32 serial, const RemoteIO::IOFormats& formats);

  /// One cycle, on the I/O thread. True when the output's memory holds sound.
  bool PerformIO(const RemoteIOCallbacks::PerformIO::In& cycle);

 protected:
  static constexpr UInt32 kOutputBus = 0, kInputBus = 1;

  AURemoteIO(AudioComponentInstance instance, bool isVoice);

  void SetupConverter(UInt32 bus, bool force) override;

  /// The server knows the unit anew, and nothing that was set before.
  virtual void Connected();
  /// What the input's memory has to have room for.
  virtual AQIOCompressedInputParams InputLimits(const RemoteIO::IOFormats& formats) const;

  /// Sends a request about this unit. The name is the operation's, for a server that does not answer.
  template <class Message, class... Arguments>
  OSStatus Send(const char* operation, typename Message::In in, Arguments&&... arguments) {
    if (!IsConnected()) return kSend_InvalidDestination;
    const MessageTarget server = RIOServer::Get().GetServer();
    in.client = mClient;
    return CheckRPCTimeout(SendRequest<Message>(server, in, arguments...), operation, server.processID);
  }
  bool IsConnected() const { return mClient != 0 && !mHasLostServer; }
  /// Whether this is the I/O thread, inside a cycle.
  bool IsInCycle() const;
  void RefuseInCycle() const;

  SharedAudioBuffer& InputBuffer() { return mInput.buffer; }
  /// Of compressed input: which cycle is being handed over.
  UInt32 InputSequence() const { return mInputSequence; }

 private:
  static const AUPropertyRow kProperties[];

  class IOThread;
  class Token;

  struct Side {
    std::atomic<bool> isEnabled{false};
    std::atomic<bool> isBypassed{false};
    std::atomic<bool> isMetered{false};
    bool isKnown = false;  // the hardware's format
    SharedAudioBuffer buffer;
    std::unique_ptr<LevelMeters> meters;
  };

  OSStatus Connect(UInt32 mostSeconds);
  void ChangeHardwareFormats(const RemoteIO::IOFormats& formats);
  void ChangeHardwareFormat(Side& side, const HvStreamBasicDescription& format,
                            const AQIOCompressedInputParams& limits);
  void UseNewFormats(const RemoteIO::IOFormats& formats);
  template <class Change>
  OSStatus ChangeInTurn(Change&& change);
  void StartIO();
  void StopIO();

  bool IsInput(const Side& side) const { return &side == &mInput; }
  AUIOElement& HardwareElement(const Side& side);
  /// Throws -10877 where there is no side.
  Side& SideAt(UInt32 scope, UInt32 element);

  UInt32 IsEnabled(UInt32 scope, UInt32 element) { return SideAt(scope, element).isEnabled; }
  void SetEnabled(UInt32 scope, UInt32 element, UInt32 enable);
  UInt32 IsBypassed(UInt32 scope, UInt32 element) { return SideAt(scope, element).isBypassed; }
  void SetBypassed(UInt32 scope, UInt32 element, UInt32 bypass);
  UInt32 IsMetered(UInt32 scope, UInt32 element) { return SideAt(scope, element).isMetered; }
  void SetMetered(UInt32 scope, UInt32 element, UInt32 meter);
  std::vector<AudioQueueLevelMeterState> GetLevels(UInt32 scope, UInt32 element);
  std::vector<AudioQueueLevelMeterState> GetLevelsInDecibels(UInt32 scope, UInt32 element);
  AURenderCallbackRecord GetInputAvailableCallback() const { return mHelper.GetInputAvailableCallback(); }
  void SetInputAvailableCallback(AURenderCallbackRecord callback) { mHelper.SetInputAvailableCallback(callback); }
  void SetVoiceActivityChannels(UInt32 channels);

  // On the I/O thread.
  void LeaveOutStop(const XAudioTimeStamp& deviceTime, UInt32 frames);
  AudioTimeStamp OwnTime(const XAudioTimeStamp& deviceTime) const;
  void TakeInput(const RemoteIOCallbacks::PerformIO::In& cycle);
  bool RenderOutput(const RemoteIOCallbacks::PerformIO::In& cycle);

  const bool mIsVoice;
  Side mInput;
  Side mOutput;
  AUIOHelper mHelper{*this};
  bool mDoublesMono = false;
  Float64 mHardwareSampleRate = 0;
  UInt32 mInputSequence = 0;
  bool mGoesOn = false;               // the next cycle follows the last one, whenever it comes
  std::optional<Float64> mNextFrame;  // expected of the output, by the device's time
  Float64 mStoppedFrames = 0;         // by which the unit's own time is behind that

  const std::shared_ptr<Token> mToken;
  XBasicMIGServer mCallbacks;
  XMachReceivePort mIOPort;  // while the unit runs

  UInt32 mClient = 0;  // as the server calls the unit
  std::atomic<SInt32> mServerProcess{0};
  std::atomic<bool> mHasLostServer{false};
};
