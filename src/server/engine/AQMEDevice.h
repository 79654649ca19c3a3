#pragma once

#include <optional>

#include "kernels/Volume.h"
#include "server/engine/AQIONode.h"
#include "server/engine/AQMEIOUnit.h"
#include "server/engine/AudioInputManager.h"
#include "server/engine/DeviceTimeTracker.h"
#include "server/engine/MixMaps.h"
#include "server/engine/SubmixGraph.h"
#include "server/engine/VirtualAudioDevices.h"

class PellAQIONodeClient;
class VoicePath;

/// The node that mixes: players of any format sound together on one device, and recorders get what it hears.
///
/// Players of one sample rate meet in a graph, the graphs in the master mixer. A single player whose samples are the
/// device's own goes past both. How the I/O thread meets the others: see AQMEIOUnit.
class AQMEDevice final : public AQIONode, public AQMEIOClient {
 public:
  /// A device of the hardware layer, or one of the stand-ins for the default ones. Throws when there is none.
  explicit AQMEDevice(UInt32 deviceID);
  /// Renders without hardware, in that format, when its offline renderer is rendered. The layout may be null.
  explicit AQMEDevice(const AudioStreamBasicDescription& offlineFormat, const AudioChannelLayout* offlineLayout);
  ~AQMEDevice() override;

  // The node

  UInt32 GetRealAudioDeviceID() const override { return mIOUnit->GetAudioDeviceID(); }
  QLStringRef CopyAudioDeviceUID() override;
  UInt32 GetDeviceNumberChannels(bool input) const override { return mIOUnit->GetTotalChannelCount(input); }
  UInt32 GetBitDepth(bool input) const override;
  void SetBitDepth(bool input, UInt32 bits) override;
  bool FreewheelingDisabled() override { return !mMayFreewheel; }
  bool CanDo(bool input) const override { return !input || !IsOffline(); }

  OSStatus AddIOClient(AQIONodeClient& client) override;
  void RemoveIOClient(AQIONodeClient& client) override;
  OSStatus RemoveAndReAddIOClient(AQIONodeClient& client) override;
  OSStatus RenegotiateIOFormat(AQIONodeClient& client, bool& outChanged) override;
  void CheckSystemDeviceChange(UInt32 systemSoundsDevice) override;
  /// Comes first, as soon as others can find the node.
  void CheckSlaveSystemDevice();

  OSStatus AddRunningClient(AQIONodeClient& client, bool waitForFirstCycle) override;
  void RemoveRunningClient(AQIONodeClient& client, bool awaitCycle) override;
  bool AwaitIOCycle(bool oneCycleTimeout) override;
  void SetSilent(AQIONodeClient& client, bool isSilent) override;
  void AwaitSilence(AQIONodeClient& client) override;
  bool IsBusy() override { return !HvMutex::Tryer(Mutex()).HasLock(); }
  void StopFreewheeling() override;
  OSStatus SilenceOutput(int processID, UInt32 silence) override;
  void BalanceChanged() override;
  void RestartIOFollowingRouteChange() override;

  OSStatus IsProcessingFeatureEnabled(AQIONodeClient& client, EProcessorID processor, UInt32& outEnabled) override;
  OSStatus SetProcessingFeatureEnabled(AQIONodeClient& client, EProcessorID processor, bool enabled) override;
  OSStatus ResetProcessors(AQIONodeClient& client) override;
  OSStatus AccessProcessorProperty(AQIONodeClient& client, EProcessorID processor, UInt32 propertyID, bool set,
                                   UInt32& ioSize, void* ioData) override;
  OSStatus GetTimeCompressionRange(AQIONodeClient& client, AudioValueRange& outRange) override;
  void SRCQualityChanged(AQIONodeClient& client) override;

  /// A player may also set its own parameters, without a time, while it gives its frames.
  OSStatus SetParameters(AQIONodeClient& client, const XAudioTimeStamp* when, int count, const UInt32* ids,
                         const Float32* values) override;
  OSStatus ClearScheduledParameters(AQIONodeClient& client) override;
  OSStatus GetParameters(AQIONodeClient& client, int count, const UInt32* ids, Float32* outValues) override;

  bool IsOwnerOfAudioObject(UInt32 object) override;
  OSStatus SetAudioObjectProperty(UInt32 object, const AudioObjectPropertyAddress& address, UInt32 qualifierSize,
                                  const void* qualifier, UInt32 size, const void* data) override;
  OSStatus GetAudioObjectProperty(UInt32 object, const AudioObjectPropertyAddress& address, UInt32 qualifierSize,
                                  const void* qualifier, UInt32& ioSize, void* outData) override;
  OSStatus GetAudioObjectPropertySize(UInt32 object, const AudioObjectPropertyAddress& address, UInt32 qualifierSize,
                                      const void* qualifier, UInt32& outSize) override;

  OSStatus DeviceGetCurrentTime(AudioTimeStamp& outTime) override { return mIOUnit->GetDeviceCurrentTime(outTime); }
  OSStatus DeviceTranslateTime(const AudioTimeStamp& time, AudioTimeStamp& ioTime) override {
    return mIOUnit->TranslateTime(time, ioTime);
  }
  OSStatus DeviceGetNearestStartTime(AudioTimeStamp& ioTime, UInt32 flags) override;

  AudioUnit GetOfflineRenderer() override { return mIOUnit->GetOfflineRenderer(); }
  HvListenerProxy* GetListenerProxy() override { return &mIOUnit->GetListenerProxy(); }
  UInt32 GetIOCycleSizeFrames() override {
    const UInt32 frames = mIOUnit->GetIOCycleSizeFrames();
    return frames != 0 ? frames : AQIONode::GetIOCycleSizeFrames();
  }
  UInt32 GetIOCycleNumber() const { return mIOUnit->CycleNumber(); }
  UInt64 GetIOCycleStart() const override { return mIOUnit->CycleStart(); }
  UInt32 GetOutputLatencySamples() override { return mIOUnit->GetOutputLatencySamples(); }

  /// Forgets what the graphs' filters have heard.
  void Reset();
  void DebugPrint(FILE* file);

  // The unit's client

  UInt32 IO_PerformOutput(UInt32 frames, AudioBufferList& buffers, const AudioTimeStamp& time) override;
  void IO_PerformInput(UInt32 frames, const AudioBufferList& buffers, const AudioTimeStamp& time) override;
  void IO_AdaptToDevice(UInt32 generation) override;
  void IO_BufferSizeChanged() override;

  // For the device's graphs and channels

  AQMEIOUnit& IOUnit() const { return *mIOUnit; }
  /// Null until there is a player.
  XAUMixer* Master() const { return mMaster.get(); }
  /// Also the master's.
  const HvStreamBasicDescription& OutputFormat() const { return mOutput.ioFormat; }
  const HvStreamBasicDescription& InputFormat() const { return mInput.ioFormat; }
  const MixMaps& Maps() const { return mBalancedMaps; }
  const HvAudioChannelLayout& OutputLayout() const { return mOutputLayout; }
  /// Seconds from a cycle until it is heard.
  Float64 OutputLatency() const {
    return mDeviceSampleRate > 0 ? mIOUnit->GetOutputLatencySamples() / mDeviceSampleRate : 0;
  }
  /// The format in which that many channels are mixed.
  HvStreamBasicDescription MixFormat(UInt32 channels, Float64 sampleRate) const;
  static constexpr UInt32 kMostFrames = 4096;  // a cycle

  /// Chooses the shortest way from the players to the device.
  void EvaluateGraphForOptimizations();
  /// Whether the channel goes past the mixers when nothing about it changes.
  bool HasFastPath(const MixerChannel& channel) const {
    const auto plan = mPlan.Get();
    return plan && plan->fastChannel == &channel;
  }
  /// Has all players step back as far as the one that ducks them most wants.
  void ApplyDucking();

  // The same on the I/O thread.

  /// Parameters of some channel wait to be applied with the lock.
  void ApplyParametersSoon();
  /// A channel tells that it has rendered, and whether its samples are the client's own.
  void CountChannel(bool isPlain) { ++(isPlain ? mPlainChannels : mProcessedChannels); }
  /// Names the channel whose client is at work, for calls of the client's.
  void SetChannelInCall(MixerChannel* channel) { mChannelInCall = channel; }

 private:
  using PCMFormat = HvStreamBasicDescription::CommonPCMFormat;

  struct Direction {
    DeviceTimeTracker tracker;
    HvStreamBasicDescription deviceFormat;  // of the main stream
    bool isHighQuality = false;
    HvStreamBasicDescription ioFormat;  // what the device exchanges with its unit
  };

  /// What a cycle renders.
  struct OutputPlan {
    AudioUnit unit = nullptr;             // the last one, or none
    MixerChannel* fastChannel = nullptr;  // may go past all units
    UInt32 serial = 0;
  };
  /// For the I/O thread: a player goes past the mixers after some cycles in which nothing changed.
  struct FastPath {
    UInt32 serial = 0;  // of the plan
    UInt32 steadyCycles = 0;
  };

  /// Does on the engine's queue what a cycle cannot.
  struct DeferredWork;

  explicit AQMEDevice(UInt32 deviceID, std::shared_ptr<AQMEIOUnit> unit);

  bool IsOffline() const { return mDeviceID == kPseudoDevice_Offline; }
  HvMutex& Mutex() const { return mIOUnit->Mutex(); }

  // Formats
  HvStreamBasicDescription HardwareMixFormat(UInt32 channels, Float64 sampleRate) const;
  HvStreamBasicDescription DetermineClientIOFormat(AQIONodeClient& client) const;
  void SetClientIOFormat(AQIONodeClient& client);
  void AdaptOutput();
  void AdaptInput();
  static HvAudioChannelLayout SurroundLayout(AudioDeviceID device, UInt32 deviceChannels,
                                             std::vector<UInt32>& outChannels);
  void ApplyMasterMixFormat();
  void ApplyBalanceToMixMaps();

  // Clients
  OSStatus ConnectClient(AQIONodeClient& client);
  OSStatus AddOutputChannel(AQIONodeClient& client);
  UInt32 FindOrCreateSubmixGraph(const SubmixKey& key);
  /// Null for a client that is none, or not added.
  MixerChannel* ChannelOf(const AQIONodeClient& client) const;
  /// Gives up the lock meanwhile.
  template <class Condition>
  void AwaitCyclesWhile(Condition&& isFading);
  bool IsFadingOut(const AQIONodeClient& client) const;
  BaseInputDispatcher* DispatcherOf(const AQIONodeClient& client) const;
  void ApplyDeferredParameters();
  void StopClient(AQIONodeClient& client, bool awaitCycle, bool immediate);
  void TellWhetherItIsRecorded();

  // The device's input and output
  OSStatus StartIO();
  void StopIO();
  OSStatus EnsureIO();
  void LetFreewheel();
  void StopWhenIdle();
  void SwitchToDevice(AudioDeviceID device);

  void PublishPreparingPlayers();
  bool RenderOutput(UInt32 frames, AudioBufferList& buffers, const AudioTimeStamp& time);
  bool TakesFastPath(const OutputPlan& plan);

  const std::shared_ptr<AQMEIOUnit> mIOUnit;
  Direction mOutput;
  Direction mInput;
  HvAudioChannelLayout mOutputLayout;  // of a multichannel device
  UInt32 mBitDepth = 0;                // 0: as the device has it

  MixMaps mMaps;
  MixMaps mBalancedMaps;
  std::optional<StereoBalance> mBalance;  // none: to be read

  std::vector<AQIONodeClient*> mClients;
  UInt32 mRunningClients = 0;
  std::optional<UInt32> mStandsStillAt;  // the cycle after which none came to a fade
  std::unique_ptr<VoicePath> mVoicePath;
  std::atomic<VoicePath*> mVoicePathForCycles{nullptr};
  AudioInputManager mInputManager;
  std::unique_ptr<XAUMixer> mMaster;
  std::vector<std::unique_ptr<SubmixGraph>> mGraphs;  // by their numbers

  std::atomic<bool> mMayFreewheel{true};
  /// When the I/O thread stops a device that nobody uses any more.
  std::atomic<UInt64> mFreewheelEnd{kStopped};
  static constexpr UInt64 kNever = UINT64_MAX;
  static constexpr UInt64 kStopped = 0;  // the device need not run

  AQIONode* mSecondaryNode = nullptr;
  std::unique_ptr<PellAQIONodeClient> mSecondaryClient;

  Published<OutputPlan> mPlan;
  Published<std::vector<AQIONodeClient*>> mPreparingPlayers;  // those that run
  const std::shared_ptr<DeferredWork> mDeferredWork;

  // The I/O thread's own.
  FastPath mFastPath;
  Volume mFastPathVolume;
  UInt32 mPlainChannels = 0;
  UInt32 mProcessedChannels = 0;
  MixerChannel* mChannelInCall = nullptr;
};
