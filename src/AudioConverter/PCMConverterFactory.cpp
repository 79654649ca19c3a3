/*
 * Plans the steps that lead from one linear PCM format to another and appends them to a chain. The
 * builder keeps the format reached so far, and each new step starts from it and moves it on.
 * Channels are reduced first, then the rate changes, then channels are added, and the sample
 * format comes near the end. The mixer and the rate converter may ask for an input format of their
 * own, which is reached through extra sample format steps.
 */
#include "AudioConverter/PCMConverterFactory.h"

#include <memory>
#include <utility>

#include "AudioConverter/AudioConverterChain.h"
#include "AudioConverter/ChannelMixerConverter.h"
#include "AudioConverter/DitherConverter.h"
#include "AudioConverter/PCMBlitter.h"
#include "AudioConverter/PCMInterleaver.h"
#include "AudioConverter/Reinterleaver.h"
#include "AudioConverter/SampleRateConverter.h"
#include "Sonorix/AudioComponent.h"

namespace {

// Bounds the search in ChangeSampleFormat, so that a path that does not arrive ends in an error
// instead of a loop without end.
constexpr int kMostFormatSteps = 6;

/// Whether channels have to be matched by what they are: where the counts differ, or the layouts. Beyond stereo only a
/// layout tells what the channels are.
bool NeedsMatching(UInt32 inputs, UInt32 outputs, const ChannelLayoutPair& layouts) {
  const bool knowsInputs = inputs <= 2 || layouts.input.NumberChannels() != 0;
  const bool knowsOutputs = outputs <= 2 || layouts.output.NumberChannels() != 0;
  if (inputs == 0 || outputs == 0 || !knowsInputs || !knowsOutputs) return false;
  if (inputs <= 2 && outputs <= 2) return inputs != outputs;
  // Six channels to stereo need matching once the six have a layout; without one they go by
  // position. Six to six need it only if the layouts differ.
  return inputs <= 2 || outputs <= 2 || !(layouts.input == layouts.output);
}

/// Puts steps one behind the other, each starting from the format that the last one ended with.
class PCMChainBuilder {
 public:
  PCMChainBuilder(const StreamDescPair& formats, ChannelLayoutPair layouts, const ChainBuildSettings& settings)
      : mCurrent(formats.source), mGoal(formats.destination), mLayouts(std::move(layouts)), mSettings(settings) {
    // A rate missing on one side is taken from the other, so that no rate conversion is planned
    // for it.
    if (mCurrent.sampleRate <= 0) mCurrent.sampleRate = mGoal.sampleRate;
    if (mGoal.sampleRate <= 0) mGoal.sampleRate = mCurrent.sampleRate;
  }

  AudioConverterChain::Steps Build() && {
    if (!IsSampleFormatKnown(mCurrent) || !IsSampleFormatKnown(mGoal)) {
      Throw(kConverterError_FormatNotSupported);
    }
    // The mixer is chosen only when downmix is set, the channels need matching and the simple
    // stereo downmix does not apply. In that case ArrangeChannels is not called, and a channel map
    // has no effect.
    const bool mixes =
        mSettings.downmix != 0 && NeedsMatching() && !Reinterleaver::StereoDownmixPossible({mCurrent, mGoal});
    // Channels go before the change of sample rate and come after it, which leaves it the least to do.
    if (mGoal.channelsPerFrame < mCurrent.channelsPerFrame) mixes ? MixChannels() : ArrangeChannels();
    ChangeSampleRate();
    // A mix that already ran has set the input layout to the output layout, so this holds only for
    // mixes still to be done: from stereo to six channels the rate converter handles two channels,
    // and the mixer then makes six.
    if (mixes && NeedsMatching()) MixChannels();
    ChangeSampleFormat(mGoal, true);
    const bool isArranged = !HasMap() && !NeedsMatching() && mGoal.channelsPerFrame == mCurrent.channelsPerFrame &&
                            mGoal.IsInterleaved() == mCurrent.IsInterleaved();
    if (!mixes && !isArranged) ArrangeChannels();
    // Equal formats need no conversion, but the chain still needs a step that moves the data.
    if (mSteps.empty()) Add<BlockCopyConverter>(mGoal);
    return std::move(mSteps);
  }

 private:
  template <class Step, class... Arguments>
  Step& Add(const HvStreamBasicDescription& destination, Arguments&&... arguments) {
    auto step = std::make_unique<Step>(StreamDescPair{mCurrent, destination}, std::forward<Arguments>(arguments)...);
    // The reference remains valid when the step moves into the list, because the list owns a
    // pointer and the object itself stays where it is.
    Step& added = *step;
    mSteps.push_back(std::move(step));
    mCurrent = destination;
    return added;
  }

  bool NeedsMatching() const { return ::NeedsMatching(mCurrent.channelsPerFrame, mGoal.channelsPerFrame, mLayouts); }
  /// Whether there is a map for the goal's channels that no step has used yet.
  bool HasMap() const {
    return !mMapIsUsed && !mSettings.channelMap.empty() && mSettings.channelMap.size() == mGoal.channelsPerFrame;
  }

  HvStreamBasicDescription CurrentWithGoalChannels() const {
    HvStreamBasicDescription result = mCurrent;
    result.SetChannels(mGoal.channelsPerFrame, mGoal.IsInterleaved());
    return result;
  }

  void ArrangeChannels() {
    // This must be asked before Add, which moves the current format to the goal's channels. From
    // six channels to two, the question afterwards would compare two with two and answer no.
    const bool needsMatching = NeedsMatching();
    Reinterleaver& step = Add<Reinterleaver>(CurrentWithGoalChannels());
    if (mSettings.downmix != 0 && Reinterleaver::StereoDownmixPossible({step.Source(), step.Destination()})) {
      step.MixStereoToMono();
    } else if (HasMap()) {
      step.TakeChannelMap(mSettings.channelMap);
    } else if (needsMatching) {
      step.SetLayouts(mLayouts);
    }
    mLayouts.input = mLayouts.output;
    // Set even when the downmix took precedence over the map, so that Build does not add a second
    // arranging step for it.
    mMapIsUsed = true;
  }

  void MixChannels() {
    // The format is not the last one yet, so dither and the change of interleaving wait for the
    // final call.
    ChangeSampleFormat(ChannelMixerConverter::GetInputFormat(mCurrent), false);
    Add<ChannelMixerConverter>(CurrentWithGoalChannels(), mLayouts);
    mLayouts.input = mLayouts.output;
  }

  void ChangeSampleRate() {
    if (mCurrent.sampleRate == mGoal.sampleRate) return;
    ChangeSampleFormat(SampleRateConverter::GetInputFormat(mCurrent), false);
    // Copied only after the sample format has changed, since the rate converter's output keeps the
    // samples of its input.
    HvStreamBasicDescription destination = mCurrent;
    destination.sampleRate = mGoal.sampleRate;
    destination.SetChannels(mCurrent.channelsPerFrame, mGoal.IsInterleaved());
    Add<SampleRateConverter>(destination, mSettings);
  }

  /// Puts noise under the steps that the goal's bits leave. The sample format that comes out is 16-bit.
  void Dither(UInt32 bits) {
    const auto working = [this](HvStreamBasicDescription::CommonPCMFormat format) {
      return HvStreamBasicDescription(mCurrent.sampleRate, format, mCurrent.channelsPerFrame, mCurrent.IsInterleaved());
    };
    ChangeSampleFormat(working(HvStreamBasicDescription::kFixed824), false);
    const HvStreamBasicDescription destination = working(HvStreamBasicDescription::kInt16);
    auto step = DitherConverter::Create({mCurrent, destination}, mSettings.ditherAlgorithm, bits);
    // Create returns null for settings it has no ditherer for, and the build then stops rather
    // than going on without noise.
    if (!step) Throw(kConverterError_OperationNotSupported);
    mSteps.push_back(std::move(step));
    mCurrent = destination;
  }

  /// Rate and channels stay, and so does the interleaving, unless stereo can change it in the same pass.
  void ChangeSampleFormat(const HvStreamBasicDescription& goal, bool isLast) {
    if (isLast && mSettings.ditherAlgorithm != 0) {
      // The loop below still runs and leads from the 16-bit result to the goal, for instance by
      // turning its bytes. A difference in interleaving is left to ArrangeChannels.
      Dither(goal.bitsPerChannel);
    } else if (isLast && goal.IsInterleaved() != mCurrent.IsInterleaved()) {
      HvStreamBasicDescription destination = goal;
      destination.sampleRate = mCurrent.sampleRate;
      destination.SetChannels(mCurrent.channelsPerFrame, goal.IsInterleaved());
      if (auto step = PCMBlitter_CreateConvertingReinterleaver({mCurrent, destination})) {
        mSteps.push_back(std::move(step));
        mCurrent = destination;
        return;
      }
    }
    for (int i = 0; !HaveSameSampleFormat(mCurrent, goal); ++i) {
      const auto blitter = i < kMostFormatSteps ? PCMBlitter_CreateBlitter(mCurrent, goal) : std::nullopt;
      if (!blitter) Throw(kConverterError_FormatNotSupported);
      Add<PCMConverter>(blitter->destination, blitter->loop);
    }
  }

  HvStreamBasicDescription mCurrent;
  HvStreamBasicDescription mGoal;
  ChannelLayoutPair mLayouts;
  // A reference, so the settings have to outlive the builder.
  const ChainBuildSettings& mSettings;
  bool mMapIsUsed = false;
  AudioConverterChain::Steps mSteps;
};

}  // namespace

PCMConverterFactory::PCMConverterFactory()
    : ConverterFactory(kFormatID_LinearPCM, kFormatID_LinearPCM,
                       {FourCC("conv"), kFormatID_LinearPCM, kComponentManufacturer_Quorvel}) {}

void PCMConverterFactory::BuildConverterChain(const StreamDescPair& formats, ChainBuildSettings& settings,
                                              AudioConverterChain& chain) {
  AddPCMSteps(formats, settings, chain);
}

void AddPCMSteps(const StreamDescPair& formats, const ChainBuildSettings& settings, AudioConverterChain& chain) {
  // The whole plan is built before the first step reaches the chain, so a format that cannot be
  // converted leaves no partial plan in it. The builder is a temporary, but Build returns the list
  // by value, which keeps it alive for the loop.
  for (auto& step : PCMChainBuilder(formats, chain.GetPCMChainLayouts(), settings).Build()) {
    chain.AddStep(std::move(step));
  }
}
