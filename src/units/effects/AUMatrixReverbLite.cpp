/*
 * Runs one or two channels through a feedback delay network, with as many channels out as in.
 * Initialize checks both formats and reserves the network for the sample rate. After that, Render
 * pulls the input, lets Configure compare the parameters with those last used, sets gain and mix,
 * and runs the network into the output buffers. A change of delay, decay or seed clears the
 * network, while gain and mix change without that. Bypass gives silence, not the dry input, with a
 * fade of one slice on the way in and out.
 */
#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"
#include "units/dsp/FeedbackDelayNetwork.h"
#include "units/framework/AUBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

namespace {

constexpr UInt32 kNonRealTime = kParameterFlags_ReadWrite | kParameterFlag_NonRealTime;
// Get uses an ID as the index into this table, so a row must stand at the position that equals its
// ID.
constexpr AUParameterRow kReverbParameters[] = {
    {kReverbParameter_DryWetMix, "dry/wet mix", kParameterUnit_Percent, 0, 100, 50},
    {kReverbParameter_Gain, "gain", kParameterUnit_Decibels, -20, 20, 0},
    {kReverbParameter_MinDelayTime, "min delay time", kParameterUnit_Seconds, 0.0001, 1, 0.008,
     kNonRealTime | kParameterFlag_DisplayLogarithmic},
    {kReverbParameter_MaxDelayTime, "max delay time", kParameterUnit_Seconds, 0.0001, 1, 0.05,
     kNonRealTime | kParameterFlag_DisplayLogarithmic},
    {kReverbParameter_LowDecayTime, "low freq decay time", kParameterUnit_Seconds, 0.001, 20, 1,
     kParameterFlags_ReadWrite | kParameterFlag_DisplayExponential},
    {kReverbParameter_HighDecayTime, "high freq decay time", kParameterUnit_Seconds, 0.001, 20, 1,
     kParameterFlags_ReadWrite | kParameterFlag_DisplayLogarithmic},
    {kReverbParameter_RandomizeReflections, "randomize reflections", kParameterUnit_Generic, 1, 1000, 1, kNonRealTime},
};

/// A room of any size for one or two channels.
class AUMatrixReverbLite : public AUBase {
 public:
  explicit AUMatrixReverbLite(AudioComponentInstance instance) : AUBase(instance, 1, 1) {
    static constexpr AUPropertyRow kProperties[] = {
        AUProperty<&AUMatrixReverbLite::GetBypass, &AUMatrixReverbLite::SetBypass>(kUnitProperty_Bypass, kGlobalScope,
                                                                                   true),
    };
    UseSamples(HvStreamBasicDescription::kFloat32);
    UseParameters(kReverbParameters);
    UseProperties(kProperties);
    // The elements must exist before Globals() is used. The values set below differ from the
    // defaults in the table: 0.5 % instead of 50 %, 1 dB instead of 0 dB, and 0.5 s instead of 1
    // s.
    CreateElements();
    // A new unit is nearly dry.
    Globals().SetParameter(kReverbParameter_DryWetMix, 0.5f);
    Globals().SetParameter(kReverbParameter_Gain, 1);
    Globals().SetParameter(kReverbParameter_HighDecayTime, 0.5f);
  }

  void Initialize() override {
    const HvStreamBasicDescription& input = Input(0).GetStreamFormat();
    const HvStreamBasicDescription& output = Output(0).GetStreamFormat();
    // Nothing here converts between rates or channel counts, so both sides have to agree.
    if (input.channelsPerFrame != output.channelsPerFrame || input.sampleRate != output.sampleRate ||
        !IsSampleRate(input.sampleRate)) {
      Throw(kUnitError_FormatNotSupported);
    }
    mNetwork = {};
    mNetwork.Reserve(input.sampleRate);
    // An all-zero room can't equal one read through Get, whose delays are at least 0.0001 s.
    // Configure therefore sets up the new network even if no parameter has changed since the last
    // time.
    mRoom = {};
    Configure();
  }
  void Cleanup() override { mNetwork = {}; }
  void Reset(UInt32 scope, UInt32 element) override {
    if (mNetwork.IsBuilt()) mNetwork.Clear();
    AUBase::Reset(scope, element);
  }

  OSStatus Render(UInt32&, const AudioTimeStamp& timeStamp, UInt32 frames) override {
    UInt32 flags = 0;
    if (const OSStatus status = Input(0).PullWholeInput(flags, timeStamp, frames)) return status;
    const AudioBufferList& input = Input(0).GetBufferList();
    AudioBufferList& output = Output(0).GetBufferList();
    // This comes after the pull, so a switch of bypass during a failed slice is still seen, and
    // faded, in the next one.
    const bool bypass = mBypass, wasBypassed = std::exchange(mWasBypassed, bypass);
    if (bypass && wasBypassed) {
      FillWithSilence(output);
      return kNoError;
    }
    // Otherwise echoes from before the bypass would come back with the fade-in.
    if (wasBypassed) mNetwork.Clear();
    Configure();
    // Decibels become a factor, 20 dB being 10, and below a mix of 50 % becomes 0.5.
    mNetwork.SetGain(static_cast<Float32>(std::pow(10, Get(kReverbParameter_Gain) * 0.05)));
    mNetwork.SetMix(Get(kReverbParameter_DryWetMix) * 0.01f);
    const auto source = [&](UInt32 channel) { return static_cast<const Float32*>(input.buffers[channel].data); };
    const auto destination = [&](UInt32 channel) { return static_cast<Float32*>(output.buffers[channel].data); };
    if (output.numberBuffers == 2) {
      mNetwork.ProcessStereo(frames, source(0), source(1), destination(0), destination(1));
    } else {
      mNetwork.ProcessMono(frames, source(0), destination(0));
    }
    // The slice in which bypass goes on is still processed and fades out; the one in which it goes
    // off fades in.
    if (bypass != wasBypassed) RampOutput(frames, wasBypassed);
    return kNoError;
  }

  bool SupportsTail() override { return true; }
  Float64 GetTailTime() override { return 3 * Globals().GetParameter(kReverbParameter_LowDecayTime); }
  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kMonoOrStereo[] = {{1, 1}, {2, 2}};
    return kMonoOrStereo;
  }
  // Limits each side to two channels; Initialize compares the two sides.
  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override {
    return AUBase::ValidFormat(scope, element, format) && format.channelsPerFrame <= 2;
  }

 private:
  /// The parameters that the network is built from: a change of them ends the echoes.
  struct Room {
    Float32 minDelay = 0, maxDelay = 0, lowDecay = 0, highDecay = 0;
    UInt32 seed = 0;
    bool operator==(const Room&) const = default;
  };

  Float32 Get(UInt32 id) {
    const AUParameterRow& row = kReverbParameters[id];
    return std::clamp(Globals().GetParameter(id), row.minimum, row.maximum.value);
  }

  void Configure() {
    const Room room{Get(kReverbParameter_MinDelayTime), Get(kReverbParameter_MaxDelayTime),
                    Get(kReverbParameter_LowDecayTime), Get(kReverbParameter_HighDecayTime),
                    SaturateTo<UInt32>(Get(kReverbParameter_RandomizeReflections))};
    // The new room is stored in either case. If it equals the old one, the network is left alone
    // and its echoes ring on, which matters because Render comes here in each slice it processes.
    if (std::exchange(mRoom, room) == room) return;
    mNetwork.SetDelayTime(room.minDelay, room.maxDelay, Input(0).GetStreamFormat().sampleRate, room.seed);
    mNetwork.SetDecayTime(room.lowDecay, room.highDecay);
    mNetwork.Clear();
  }

  // Four frames fade in with 0, 0.25, 0.5, 0.75 and out with 1, 0.75, 0.5, 0.25. The gain starts
  // afresh for each buffer, so the channels stay equal.
  void RampOutput(UInt32 frames, bool fadesIn) {
    const Float32 step = (fadesIn ? 1.0f : -1.0f) / static_cast<Float32>(frames);
    for (const AudioBuffer& buffer : Buffers(Output(0).GetBufferList())) {
      auto* const samples = static_cast<Float32*>(buffer.data);
      Float32 gain = fadesIn ? 0 : 1;
      for (UInt32 i = 0; i < frames; ++i, gain += step) samples[i] *= gain;
    }
  }

  UInt32 GetBypass() const { return mBypass; }
  void SetBypass(UInt32 bypass) { mBypass = bypass != 0; }

  FeedbackDelayNetwork<Float32> mNetwork;
  Room mRoom;
  // Atomic, as the property may be set while another thread renders; mWasBypassed belongs to
  // Render alone.
  std::atomic<bool> mBypass{false};
  bool mWasBypassed = false;
};

}  // namespace

extern constexpr BuiltInUnit kMatrixReverbUnit{kComponentType_EffectUnit, kUnitSubtype_MatrixReverb,
                                               "Quorvel: AUReverb2",
                                               APFactory<AUBaseLookup, AUMatrixReverbLite>::Factory};
