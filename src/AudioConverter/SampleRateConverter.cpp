/*
 * Changes the sample rate by pulling input, feeding it to an SRC and handing out what that yields.
 * RenderOutput drives this, and mFlushed remembers that the end of the input has already been
 * pushed through, so Reset and a new resampler clear it. The settings are kept in members beside
 * the resampler, because a change of quality builds a new one from them. Quality and priming can
 * also be read and set as a dictionary for a settings panel, with quality reduced to a few
 * choices.
 */
#include "AudioConverter/SampleRateConverter.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <span>
#include <utility>

#include "AudioConverter/ChainBuildSettings.h"
#include "AudioConverter/resampler/SRC.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"
#include "utility/SonorixBundle.h"

namespace {

constexpr UInt32 kHighestQuality = kSampleRateQuality_Highest;
constexpr UInt32 kUsualQuality = 64;

/// How far apart the rates may lie, and where a single rate is usual.
constexpr Float64 kLowestRatio = 1.0 / 3000;
constexpr Float64 kHighestRatio = 1950;
constexpr Float64 kLowestRate = 4000;
constexpr Float64 kHighestRate = 384000;

/// The choices of a settings panel.
constexpr const char* kQualityNames[] = {"Faster", "Fast", "Normal", "Better", "Best"};
constexpr UInt32 kQualities[] = {0, 32, 64, 96, 127};
constexpr UInt32 kQualityEnds[] = {16, 48, 80, 111};
constexpr const char* kPrimeMethodNames[] = {"Pre", "Normal", "None"};

// Each end belongs to the choice above it: 15 is choice 0, 16 is choice 1 and 64 is choice 2.
UInt32 ChoiceForQuality(UInt32 quality) {
  return std::upper_bound(std::begin(kQualityEnds), std::end(kQualityEnds), quality) - std::begin(kQualityEnds);
}
UInt32 QualityForChoice(UInt32 choice) { return choice < std::size(kQualities) ? kQualities[choice] : kUsualQuality; }

void CheckRates(Float64 inputRate, Float64 outputRate) {
  // 48000 to 44100 gives about 1.09 and passes. 48000 to 10 gives 4800, and as 48000 is a usual
  // rate, the output rate is reported. A ratio that is not a number fails the test and throws as
  // well.
  const Float64 ratio = inputRate / outputRate;
  if (ratio >= kLowestRatio && ratio <= kHighestRatio) return;
  const bool isInputUsual = inputRate >= kLowestRate && inputRate <= kHighestRate;
  Throw(isInputUsual ? kConverterError_OutputRateOutOfRange : kConverterError_InputRateOutOfRange);
}

QLRef Localized(const char* text, const char* table) {
  return QLRef::Adopt(ThreadSafeQLCopyLocalizedStringFromTableInBundle(text, table, GetSonorixBundle()));
}

/// One setting as a panel shows it.
struct Parameter {
  const char* key;
  const char* name;
  const char* summary;
  SInt32 hint;
  std::span<const char* const> choices;
  UInt32 currentChoice;

  // Name, summary and choices are translated for display, while the key stays as it is.
  // ReadCurrentChoice relies on the "current value" entry.
  void AppendTo(HvQLArray& parameters) const {
    constexpr const char* kTable = "ConverterSettings";
    HvQLArray choiceNames;
    for (const char* choice : choices) choiceNames.AppendQLType(Localized(choice, kTable));
    HvQLDictionary parameter;
    parameter.AddSInt32("value type", kQLType_Number);
    parameter.AddCString("key", key);
    parameter.AddString("name", Localized(name, kTable));
    parameter.AddSInt32("hint", hint);
    parameter.AddArray("available values", choiceNames.Get());
    parameter.AddUInt32("current value", currentChoice);
    parameter.AddString("summary", Localized(summary, kTable));
    parameters.AppendDictionary(parameter.Get());
  }
};

bool ReadCurrentChoice(const HvQLArray& parameters, UInt32 index, UInt32& outChoice) {
  QLDictionaryRef parameter;
  return parameters.GetDictionary(index, parameter) && HvDictionary(parameter).GetUInt32("current value", outChoice);
}

/// The bytes of the frames that a count makes of those in a number of bytes.
template <class CountFrames>
UInt32 ConvertByteCount(UInt32 bytes, UInt32 frameBytes, UInt32 otherFrameBytes, CountFrames&& countFrames) {
  if (frameBytes == 0) Throw(kConverterError_PropertyNotSupported);
  // A partly filled frame counts as a whole one: 10 bytes of 4-byte frames make 3. The 64-bit sums
  // and the limit at the end keep large counts from wrapping.
  const UInt64 frames = (UInt64{bytes} + frameBytes - 1) / frameBytes;
  const UInt64 otherBytes = UInt64{countFrames(static_cast<UInt32>(frames))} * otherFrameBytes;
  return static_cast<UInt32>(std::min<UInt64>(otherBytes, std::numeric_limits<UInt32>::max()));
}

}  // namespace

// A complexity of zero means that quality and initial phase were not chosen, so defaults apply;
// the prime method is judged by itself. A quality above the highest is ignored here, where
// SetQuality throws.
SampleRateConverter::SampleRateConverter(const StreamDescPair& formats, const ChainBuildSettings& settings)
    : BufferedAudioConverter(formats),
      mComplexity(settings.complexity != 0 ? settings.complexity : FourCC("norm")),
      mPrimeMethod(settings.primeMethod != 0 ? settings.primeMethod : UInt32{kConverterPrimeMethod_Normal}),
      mInitialPhase(settings.complexity != 0 ? settings.initialPhase : 0) {
  const UInt32 quality = settings.complexity != 0 ? settings.quality : IsTelvane() ? kHighestQuality : kUsualQuality;
  if (quality <= kHighestQuality) mQuality = quality;
  CheckRates(formats.source.sampleRate, formats.destination.sampleRate);
  ReplaceResampler();
}

SampleRateConverter::~SampleRateConverter() = default;

// Reads the current members, so they must be up to date before the call. Whatever the old
// resampler held is lost.
void SampleRateConverter::ReplaceResampler() {
  mResampler = std::make_unique<SRC>(mFormats, mQuality, mPrimeMethod, mInitialPhase);
  mFlushed = false;
}

// 16-bit samples stay 16-bit; others, such as float or 24-bit, go in as 8.24 fixed point.
HvStreamBasicDescription SampleRateConverter::GetInputFormat(const HvStreamBasicDescription& source) {
  const auto samples =
      source.bitsPerChannel == 16 ? HvStreamBasicDescription::kInt16 : HvStreamBasicDescription::kFixed824;
  return {0, samples, source.channelsPerFrame, source.IsInterleaved()};
}

// Repeats until the resampler yields output, the input is over or an error comes. Each pass asks
// how many input frames are needed, takes at most kMostInputFrames and skips the input when the
// answer is zero. Fewer packets than wanted are a valid result, and an error is returned together
// with any output made in the same pass.
OSStatus SampleRateConverter::RenderOutput(UInt32& ioPackets, const AudioBufferList& output) {
  const UInt32 wanted = std::exchange(ioPackets, 0);
  for (;;) {
    OSStatus status = kNoError;
    bool isOver = false;
    UInt32 frames = std::min(mResampler->InputFramesForOutputFrames(wanted), SRC::kMostInputFrames);
    if (frames != 0) {
      const AudioBufferList* input;
      status = GetInput(frames, input);
      if (frames != 0) {
        mResampler->Append(*input, frames);
      } else if (status != kNoError || std::exchange(mFlushed, true)) {
        isOver = true;
      } else {
        // The first empty read without an error comes here, so that Convert can give out the rest;
        // the next one finds mFlushed set and ends the loop. After an error || stops before the
        // exchange, and mFlushed keeps its value.
        mResampler->ZeroFlush();
      }
    }
    ioPackets = mResampler->Convert(wanted, output);
    if (ioPackets != 0 || isOver || status != kNoError) return status;
  }
}

// The resampler is cleared only after the base class has succeeded, so a failure leaves its state
// alone.
OSStatus SampleRateConverter::Reset() {
  const OSStatus status = BufferedAudioConverter::Reset();
  if (status != kNoError) return status;
  mResampler->Reset();
  mFlushed = false;
  return kNoError;
}

// The constructor never stores a complexity of zero, so a converter built from these settings
// takes over quality and phase as well.
void SampleRateConverter::GetChainBuildSettings(ChainBuildSettings& settings) {
  settings.complexity = mComplexity;
  settings.quality = mQuality;
  settings.primeMethod = mPrimeMethod;
  settings.initialPhase = mInitialPhase;
}

void SampleRateConverter::PrintConverter(FILE* file, const char* indent) const {
  BufferedAudioConverter::PrintConverter(file, indent);
  std::fprintf(file, "%s  Algorithm %s, quality %d, %s @ %p\n", indent, HvX4CCString(mComplexity).get(),
               static_cast<SInt32>(mQuality), "SRCWrapper", static_cast<const void*>(mResampler.get()));
}

const SampleRateConverter::PropertyRow* SampleRateConverter::FindProperty(UInt32 id) const {
  static constexpr PropertyRow kProperties[] = {
      Property<&Self::AskInputSize>(kConverterProperty_InputSizeForOutputSize),
      Property<&Self::AskOutputSize>(kConverterProperty_OutputSizeForInputSize),
      Property<&Self::GetPrimeInfo>(kConverterProperty_PrimeInfo),
      Property<&Self::GetPrimeMethod, &Self::SetPrimeMethod>(kConverterProperty_PrimeMethod,
                                                             {.forChain = ForChain::kYes}),
      Property<&Self::GetInitialPhase, &Self::SetInitialPhase>(kConverterProperty_SampleRateInitialPhase,
                                                               {.forChain = ForChain::kYes}),
      Property<&Self::GetQuality, &Self::SetQuality>(kConverterProperty_SampleRateQuality,
                                                     {.forChain = ForChain::kYes}),
      Property<&Self::GetInputPacketSize>(kConverterProperty_MaximumInputPacketSize,
                                          {.forChain = ForChain::kFromFirstStep}),
      Property<&Self::GetOutputPacketSize>(kConverterProperty_MaximumOutputPacketSize,
                                           {.forChain = ForChain::kFromLastStep}),
  };
  return ::FindProperty(kProperties, id);
}

// The count comes in as output bytes and leaves as input bytes. With 8-byte output and 4-byte
// input frames, 4096 becomes 512 output frames, and the resampler's answer for them is multiplied
// by 4.
void SampleRateConverter::AskInputSize(UInt32& ioBytes) const {
  ioBytes = ConvertByteCount(ioBytes, Destination().bytesPerFrame, Source().bytesPerFrame,
                             [this](UInt32 frames) { return mResampler->InputFramesForOutputFrames(frames); });
}
void SampleRateConverter::AskOutputSize(UInt32& ioBytes) const {
  ioBytes = ConvertByteCount(ioBytes, Source().bytesPerFrame, Destination().bytesPerFrame,
                             [this](UInt32 frames) { return mResampler->OutputFramesForInputFrames(frames); });
}

// The member is kept in step because ReplaceResampler reads it. Clearing mFlushed lets the end of
// the input be flushed again.
void SampleRateConverter::SetPrimeMethod(UInt32 method) {
  mPrimeMethod = method;
  mResampler->SetPrimeMethod(method);
  mFlushed = false;
}

void SampleRateConverter::SetInitialPhase(Float64 phase) {
  // Written as a negation so that a phase that is not a number is refused too.
  if (!(phase >= 0 && phase < 1)) Throw(kParameterError);
  mInitialPhase = phase;
  mResampler->SetInitialPhase(phase);
}

void SampleRateConverter::SetQuality(UInt32 quality) {
  if (quality > kHighestQuality) Throw(kParameterError);
  mQuality = quality;
  ReplaceResampler();
}

// Quality must come first and priming second, because SetPropertySettings reads them by position.
// mPrimeMethod itself serves as the index into kPrimeMethodNames.
QLRef SampleRateConverter::GetPropertySettings() {
  HvQLArray parameters;
  Parameter{"Quality", "Quality",     "Quality setting for the sample rate converter.",
            0,         kQualityNames, ChoiceForQuality(mQuality)}
      .AppendTo(parameters);
  Parameter{"Priming Method",  "Priming Method", "Priming method for the sample rate converter.", 2,
            kPrimeMethodNames, mPrimeMethod}
      .AppendTo(parameters);

  HvQLDictionary settings;
  settings.AddString("name", Localized("Sample Rate Converter", "ConverterNames"));
  settings.AddCString("converter", ConverterName());
  settings.AddSInt32("version", 0);
  settings.AddArray("parameters", parameters.Get());
  return QLRef::Retain(settings.Get());
}

// A quality between the panel's values does not survive the way there and back: 50 is shown as
// choice 2 and returns as 64.
void SampleRateConverter::SetPropertySettings(QLDictionaryRef settings) {
  QLArrayRef list;
  if (!HvDictionary(settings).GetArray("parameters", list)) Throw(kParameterError);
  const HvQLArray parameters(list, false, false);

  UInt32 choice;
  if (!ReadCurrentChoice(parameters, 0, choice)) Throw(kParameterError);
  SetQuality(QualityForChoice(choice));
  if (!ReadCurrentChoice(parameters, 1, choice)) Throw(kParameterError);
  SetPrimeMethod(choice);
}
