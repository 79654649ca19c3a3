#pragma once

#include "server/engine/AQIONode.h"
#include "server/engine/GainStages.h"
#include "server/engine/ParameterSchedule.h"
#include "server/engine/XAudioUnit.h"
#include "units/effects/SpecialRender.h"
#include "utility/Status.h"

class AQMEDevice;
class SubmixGraph;

/// Processing stages of a player.
enum ProcessorID : EProcessorID { kProcessor_Equalizer = FourCC("p_eq"), kProcessor_TimePitch = FourCC("tmpt") };

/// One player's strand on its way into a graph's mixer: its volumes, timed changes, and the equaliser and time-pitch
/// units that it may have.
///
/// While the channel is connected, the I/O thread owns its volumes: control threads leave changes for it.
class MixerChannel {
 public:
  MixerChannel(AQIONodeClient& client, SubmixGraph& graph, UInt32 bus);
  MixerChannel(const MixerChannel&) = delete;
  MixerChannel& operator=(const MixerChannel&) = delete;

  AQIONodeClient& Client() const { return mClient; }
  SubmixGraph& Graph() const { return mGraph; }
  UInt32 Bus() const { return mBus; }
  bool IsConnected() const { return mIsConnected; }

  // For control threads, with the device's lock held.

  OSStatus SetParameter(UInt32 id, Float32 value);
  OSStatus ScheduleParameters(const XAudioTimeStamp& when, int count, const UInt32* ids, const Float32* values);
  void ClearScheduledParameters();
  /// Carries out what the I/O thread has left to others.
  void ApplyDeferredParameters();

  /// How far the others step back while this one plays, and how loud that leaves this one.
  Float32 DuckingAmount() const { return mDuckingAmount; }
  void SetDuckingFactor(Float32 factor);

  static bool IsProcessor(EProcessorID processor) {
    return processor == kProcessor_Equalizer || processor == kProcessor_TimePitch;
  }
  bool HasProcessor(EProcessorID processor);
  OSStatus EnableProcessor(EProcessorID processor, bool enable);
  OSStatus AccessProcessorProperty(EProcessorID processor, UInt32 propertyID, bool set, UInt32& ioSize, void* ioData);
  OSStatus GetTimeCompressionRange(AudioValueRange& outRange) const;

  /// Makes the way from the client to the mixer anew, for its present format. Returns how the named processor fared.
  OSStatus RebuildMixerChannelChain(EProcessorID changed = 0);
  void Initialize();
  void Reset();
  /// Has the processors forget the sound that they hold, also while the channel plays.
  OSStatus ResetProcessors();

  /// What the mixer gets.
  HvStreamBasicDescription OutputFormat() const { return mLast ? mLast->OutputFormat() : mClient.ioFormat; }
  /// Has the mixer glide to silence, or out of it again, while the client goes on giving its frames.
  void SetSilent(bool isSilent);
  bool IsSilent() const { return mIsSilent; }
  /// Whether something is still heard of a silent channel.
  bool IsFadingOut() const;

  /// Feeds the mixer's bus. The channel belongs to the I/O thread until it is disconnected.
  OSStatus Connect();
  void Disconnect();

  /// Whether the client may play past the mixers into buffers of that type.
  bool AllowsFastPath(HvStreamBasicDescription::CommonPCMFormat master) const;
  void DebugPrint(FILE* file) const;

  // For the I/O thread.

  /// Sets a parameter in the midst of the client's own call.
  OSStatus SetParameterInCycle(UInt32 id, Float32 value);
  /// Whether this cycle may go past the mixers: nothing is about to change.
  bool IsSteady();
  /// Renders past the mixers. False: silence.
  bool RenderDirectly(const AudioTimeStamp& time, UInt32 frames, AudioBufferList& data);
  Float32 AppliedGain() const { return mAppliedGain; }

 private:
  static OSStatus MixInputProc(void* self, UInt32* ioActionFlags, const AudioTimeStamp* time, UInt32 bus, UInt32 frames,
                               AudioBufferList* ioData);
  bool Render(const AudioTimeStamp& time, UInt32 frames, AudioBufferList& data, bool isDirect);
  void ApplyDueParameters(UInt32 frames, SInt64 sampleTime);
  void UpdateVolume();
  /// The mixer's levels are about to move: it has to be heard until they have arrived.
  void BeginGlide();

  OSStatus SetGain(UInt32 stage, Float32 gain);
  OSStatus SetDuckingAmount(Float32 amount);
  OSStatus SetPlaybackRate(Float32 rate);
  OSStatus SetPan(Float32 pan);
  OSStatus SetEQPreset(SInt32 preset);
  OSStatus OpenProcessor(EProcessorID processor);
  OSStatus AddProcessor(XAudioUnit& processor, XAudioUnit& converter, HvStreamBasicDescription& ioFormat);
  void UpdateLatency();
  /// Whether the equaliser changes the sound.
  bool HasEQEffect() const;

  XAudioUnit* FindProcessor(EProcessorID processor);
  AURenderCallbackRecord Source() { return {MixInputProc, this}; }

  AQIONodeClient& mClient;
  SubmixGraph& mGraph;
  AQMEDevice& mDevice;
  const UInt32 mBus;
  bool mIsConnected = false;

  engine::GainStages mGains;
  std::atomic<Float32> mRampTimes[engine::GainStages::kStages] = {};  // seconds
  std::atomic<Float32> mDuckingFactor{1};
  Float32 mDuckingAmount = 0;
  std::atomic<Float32> mPan{0};
  std::atomic<Float32> mPlaybackRate{1};
  std::atomic<SInt32> mEQPreset{0};
  Float32 mAppliedGain = 1;  // the mixer input's volume
  UInt32 mGlideFrames = 0;   // that the mixer has still to sound

  std::atomic<bool> mIsSilent{false};
  std::atomic<bool> mHasSound{false};  // in the last cycle
  UInt32 mSilentSince = 0;             // the number of the cycle then

  ParameterSchedule mSchedule;
  std::atomic<UInt32> mDeferred{0};  // a bit for each parameter that needs a control thread
  std::atomic<Float32> mDeferredValues[ParameterSchedule::kParameters] = {};

  // In the order in which the sound passes them. A converter is there when the processor behind it needs one.
  XAudioUnit mEQConverter;
  XAudioUnit mEQ;
  XAudioUnit mTimePitchConverter;
  XAudioUnit mTimePitch;
  const XAudioUnit* mLast = nullptr;  // of the units; null: the client feeds the mixer itself

  AUSpecialRenderCallback mEQDirectRender{};  // the equaliser's way past the framework
};
