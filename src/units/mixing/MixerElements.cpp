/*
 * Keeps the layout, sample type and meters of each mixer bus, and for each input a matrix that
 * follows from the layouts on both sides. A new channel count or layout leads to MixAnew, which
 * rebuilds the matrix of one input or, called on the output, those of all inputs. Layouts and
 * matrices are published whole through the unit's gate, while panning changes single levels of the
 * matrix in use.
 */
#include "units/mixing/MixerElements.h"

#include <array>

#include "Sonorix/AudioFormat.h"
#include "units/mixing/AUMultiChannelMixer.h"

namespace {

/// Layouts of more channels are for the client to tell.
HvAudioChannelLayout UsualLayout(UInt32 channels) {
  if (channels == 1) return HvAudioChannelLayout(kChannelLayoutTag_Mono);
  return channels == 2 ? HvAudioChannelLayout(kChannelLayoutTag_Stereo) : HvAudioChannelLayout();
}

/// Its statuses are the caller's.
template <class Specifier>
void GetGains(UInt32 property, const Specifier& specifier, std::span<Float32> gains) {
  UInt32 size = static_cast<UInt32>(gains.size_bytes());
  ThrowIfError(AudioFormatGetProperty(property, sizeof specifier, &specifier, &size, gains.data()));
}

}  // namespace

// MixAnew is pure virtual here, so this constructor can't call it and leaves it to the derived
// class. The usual layout is set at once because GetLayout dereferences it.
template <class Element>
MixerElement<Element>::MixerElement(AUBase& mixer) : Element(mixer) {
  this->AddParameter(kMixerParameter_Gain, 1);  // its description calls 0 the default
  mSamples = AUMultiChannelMixer::SamplesOf(this->GetStreamFormat());
  UseUsualLayout();
}

template <class Element>
void MixerElement<Element>::UseUsualLayout() {
  const UInt32 channels = this->GetStreamFormat().channelsPerFrame;
  mLayout.Set(this->mUnit.Gate(), std::make_shared<HvAudioChannelLayout>(UsualLayout(channels)));
}

template <class Element>
void MixerElement<Element>::SetUpMeters() {
  // The mixer takes frame for frame, whatever rate an input tells.
  AUScope& outputs = this->mUnit.Outputs();
  const AUIOElement& timed =
      outputs.GetNumberOfElements() > 0 ? this->mUnit.Output(0) : *static_cast<AUIOElement*>(this);
  mMeters.SetUp(this->GetStreamFormat().channelsPerFrame, timed.GetStreamFormat().sampleRate);
}

template <class Element>
void MixerElement<Element>::SetStreamFormat(const HvStreamBasicDescription& format) {
  // Compared first, since the base class then replaces the old format.
  const bool hasOtherChannels = format.channelsPerFrame != this->GetStreamFormat().channelsPerFrame;
  Element::SetStreamFormat(format);
  mSamples = AUMultiChannelMixer::SamplesOf(format);
  SetUpMeters();
  if (!hasOtherChannels) return;
  UseUsualLayout();
  MixAnew();
}

template <class Element>
HvAudioChannelLayout MixerElement<Element>::GetAudioChannelLayout(bool& outWritable) const {
  outWritable = true;
  return GetLayout();
}

template <class Element>
void MixerElement<Element>::SetAudioChannelLayout(const AudioChannelLayout& layout) {
  // Published before MixAnew, which reads it back through GetLayout.
  mLayout.Set(this->mUnit.Gate(), std::make_shared<HvAudioChannelLayout>(&layout));
  MixAnew();
}

template class MixerElement<AUInputElement>;
template class MixerElement<AUOutputElement>;

// Inputs

AUMultiChannelMixerInputElement::AUMultiChannelMixerInputElement(AUBase& mixer) : MixerElement(mixer) {
  SetUpMeters();
  // A matrix needs the output's channel count, so an input made before the output has none until
  // MixAnew runs.
  if (mixer.Outputs().GetNumberOfElements() > 0) AUMultiChannelMixerInputElement::MixAnew();
}

std::vector<UInt32> AUMultiChannelMixerInputElement::GetParameterList() const {
  return {kMixerParameter_Gain,           kMixerParameter_Enable,  kMixerParameter_AverageBeforeGain,
          kMixerParameter_PeakBeforeGain, kMixerParameter_Average, kMixerParameter_Peak};
}

// The new matrix starts unpanned. mLevels stays as it is, so that renders glide from the old
// levels to the new ones.
void AUMultiChannelMixerInputElement::SetMixMap(HvMixMap map) {
  mMixMap.Set(mUnit.Gate(), std::make_shared<MixMatrix>(std::move(map)));
}

void AUMultiChannelMixerInputElement::AllocMixMap() {
  const UInt32 inputs = GetStreamFormat().channelsPerFrame,
               outputs = mUnit.Output(0).GetStreamFormat().channelsPerFrame;
  const auto current = mMixMap.Get();
  if (current && current->Inputs() == inputs && current->Outputs() == outputs) return;
  HvMixMap map(inputs, outputs);
  // With 2 inputs and 6 outputs, 0 goes to 0 and 1 to 1, and outputs 2 to 5 get nothing.
  for (UInt32 channel = 0; channel < std::min(inputs, outputs); ++channel) map.At(channel, channel) = 1;
  // One level for each entry of the matrix, as both are read with the same index. From 0 the input
  // glides up out of silence.
  mLevels.assign(map.levels.size(), 0);
  SetMixMap(std::move(map));
}

// AllocMixMap comes first because MixByLayouts dereferences the matrix and takes its size from it.
// MixByLayouts may then publish an unpanned matrix, so the last position is applied again at the
// end.
void AUMultiChannelMixerInputElement::MixAnew() {
  AllocMixMap();
  MixByLayouts();
  // With an output on which nothing can be panned the parameter alone stays.
  if (mPosition != 0) CatchStatus(kMemoryFullError, -1, [&] { return Pan(mPosition), kNoError; });
}

void AUMultiChannelMixerInputElement::MixByLayouts() {
  const auto current = GetMixMap();
  HvMixMap map(current->Inputs(), current->Outputs());
  // Both copies must last until the function ends, since the array below has only pointers to
  // them.
  const HvAudioChannelLayout input = GetLayout();
  const HvAudioChannelLayout output = static_cast<AUMultiChannelMixerOutputElement&>(mUnit.Output(0)).GetLayout();
  if (input.Tag() == kChannelLayoutTag_Mono && output.Tag() == kChannelLayoutTag_Stereo) {
    map.levels = {1, 1};
  } else {
    const AudioChannelLayout* const layouts[] = {input, output};
    UInt32 size = static_cast<UInt32>(map.levels.size() * sizeof(Float32));
    // Layouts that no rule mixes leave the matrix as it is.
    if (AudioFormatGetProperty(kFormatProperty_MatrixMixMap, sizeof layouts, layouts, &size, map.levels.data())) return;
  }
  SetMixMap(std::move(map));
}

void AUMultiChannelMixerInputElement::Pan(Float32 position) {
  // Stored before anything can return or throw, so that MixAnew can apply it once formats and
  // layouts allow panning.
  mPosition = position;
  const auto map = GetMixMap();
  const UInt32 outputs = map->Outputs();
  if (outputs < 2 || map->Inputs() > 2) return;
  const HvAudioChannelLayout layout = static_cast<AUMultiChannelMixerOutputElement&>(mUnit.Output(0)).GetLayout();
  if (layout.NumberChannels() == 0) Throw(kParameterError);
  std::array<Float32, 64> room;  // no layout for panning has more
  if (outputs > room.size()) Throw(kFormatError_UnsupportedFormat);
  const std::span gains(room.data(), outputs);
  if (map->Inputs() == 2) {
    GetGains(kFormatProperty_BalanceFade, AudioBalanceFade{position, 0, kBalanceFade_Linear, layout}, gains);
  } else {
    constexpr Float32 kWidest = 30;  // degrees to each side
    // A position of 0.5 means 15 degrees to the side, at elevation 0 and distance 1.
    GetGains(kFormatProperty_PanningMatrix,
             AudioPanningInfo{kPanningMode_VectorBased, kChannelFlag_Spherical, {position * kWidest, 0, 1}, 1, layout},
             gains);
  }
  for (size_t i = 0; i < map->Size(); ++i) {
    // The remainder is the output channel: with 2 outputs, index 3 is input 1 to output 1.
    const Float32 gain = gains[i % outputs];
    if (map->Inputs() == 2) {
      // Scales the level from before any panning, so repeated calls do not pile up.
      map->Balance(i, gain);
    } else {
      map->Pan(i, gain);
    }
  }
}

void AUMultiChannelMixerInputElement::CopyToDezippered(Float32 gain) {
  const auto map = GetMixMap();
  for (size_t i = 0; i < mLevels.size(); ++i) mLevels[i] = map->Target(i, gain);
}

void AUMultiChannelMixerOutputElement::MixAnew() {
  // Each matrix has a column for each output channel, so a change of the output concerns them all.
  for (AUElement& input : mUnit.Inputs().Elements()) static_cast<AUMultiChannelMixerInputElement&>(input).MixAnew();
}
