/*
 * Equalises one or two channels with a cascade of second-order filters, one for each band in use.
 * A parameter ID holds both a kind and a band number, and the type of a band decides which other
 * parameters it shows and how its filter is designed. DesignSections turns the parameters into
 * coefficients, both for rendering, which asks for them only after a parameter has changed, and
 * for the frequency response that a host can read. The number of bands can change only while the
 * unit is uninitialized.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

#include "platform/Saturate.h"
#include "units/dsp/IIRFilter.h"
#include "units/effects/Audible.h"
#include "units/framework/AUEffectBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

namespace {

constexpr UInt32 kMaximumBands = 16;
constexpr UInt32 kBandsAtFirst = 8;

// A row's index is the value of the type parameter. The two flags decide which parameters a band
// shows and whether its design takes a gain and a bandwidth.
struct FilterType {
  const char* name;
  BiquadCoefficients::Type design;
  bool usesGain;
  bool usesBandwidth;
};
// Some rows share a design and differ only in the flags: both low passes use kLowPass, but just
// the resonant one reads the bandwidth. Moving a row changes the meaning of stored parameter
// values.
constexpr FilterType kFilterTypes[] = {
    {"Parametric", BiquadCoefficients::kParametric, true, true},
    {"Butterworth Low Pass", BiquadCoefficients::kLowPass, false, false},
    {"Butterworth High Pass", BiquadCoefficients::kHighPass, false, false},
    {"Resonant Low Pass", BiquadCoefficients::kLowPass, false, true},
    {"Resonant High Pass", BiquadCoefficients::kHighPass, false, true},
    {"Band Pass", BiquadCoefficients::kBandPass, false, true},
    {"Band Stop", BiquadCoefficients::kBandStop, false, true},
    {"Low Shelf", BiquadCoefficients::kLowShelf, true, false},
    {"High Shelf", BiquadCoefficients::kHighShelf, true, false},
    {"Resonant Low Shelf", BiquadCoefficients::kLowShelf, true, true},
    {"Resonant High Shelf", BiquadCoefficients::kHighShelf, true, true},
};
// Built from the table, so that names and type values can't drift apart.
constexpr auto kBandTypeNames = [] {
  std::array<const char*, std::size(kFilterTypes)> names;
  for (size_t i = 0; i < names.size(); ++i) names[i] = kFilterTypes[i].name;
  return names;
}();

/// Of each band, whose number is added to the IDs.
constexpr AUParameterRow kBandParameters[] = {
    {kNBandEQParameter_BypassBand, "bypass", kParameterUnit_Boolean, 0, 1, 1},
    {.id = kNBandEQParameter_FilterType,
     .name = "type",
     .unit = kParameterUnit_Indexed,
     .minimum = 0,
     .maximum = std::size(kFilterTypes) - 1,
     .defaultValue = 0,
     .valueNames = kBandTypeNames},
    {kNBandEQParameter_Frequency, "frequency", kParameterUnit_Hertz, 20, AUParameterMaximum::OfSampleRate(0.49), 1000},
    {kNBandEQParameter_Gain, "gain", kParameterUnit_Decibels, -96, 24, 0},
    {kNBandEQParameter_Bandwidth, "bandwidth", kParameterUnit_Octaves, 0.05, 5, 0.5},
};

// The kinds are multiples of 1000: ID 2003 is band 3 of kind 2000.
constexpr UInt32 BandOf(UInt32 id) { return id % 1000; }
constexpr UInt32 KindOf(UInt32 id) { return id - BandOf(id); }

/// An equaliser of up to 16 bands, each a filter of its own type.
class AUNBandEQ : public AUEffectBase {
 public:
  explicit AUNBandEQ(AudioComponentInstance instance)
      : AUEffectBase(instance, HvStreamBasicDescription::kFloat32), mBins(1024) {
    static constexpr AUPropertyRow kProperties[] = {
        AUProperty<&AUNBandEQ::GetNumberOfBands, &AUNBandEQ::SetNumberOfBands>(kUnitProperty_NumberOfBands),
        AUProperty<&AUNBandEQ::GetMaximumBands>(kUnitProperty_MaximumNumberOfBands),
    };
    UseProperties(kProperties);
    // The defaults are written to the global element, so it must exist first. All 16 bands get
    // them, not just the 8 in use.
    CreateElements();
    for (UInt32 band = 0; band < kMaximumBands; ++band) SetDefaultParametersForBand(band);
  }

  void Initialize() override {
    AUEffectBase::Initialize();
    mCascade = NewIIRFilter(Input(0).GetStreamFormat(), Output(0).GetStreamFormat(), kMaximumBands);
    if (!mCascade) Throw(kUnitError_FormatNotSupported);
    // One less than the current count, so the first slice finds a difference and designs the
    // filters. Without this the new cascade would wait for a parameter to change.
    mSeenChanges = ParameterChanges() - 1;
  }
  void Cleanup() override {
    mCascade.reset();
    AUEffectBase::Cleanup();
  }

  void Reset(UInt32 scope, UInt32 element) override {
    if (mCascade) mCascade->Reset();
    AUEffectBase::Reset(scope, element);
  }

  OSStatus ProcessBufferLists(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output,
                              UInt32 frames) override {
    if (!IsInputSilent(ioActionFlags, frames)) ioActionFlags &= ~UInt32{kRenderAction_OutputIsSilence};
    const UInt32 changes = ParameterChanges();
    // Done even while bypassed, so the cascade has the current coefficients when the bypass ends.
    if (mCascade && std::exchange(mSeenChanges, changes) != changes) {
      const Sections sections = DesignSections();
      mCascade->Set({sections.data(), mNumberOfBands});
    }
    OSStatus status = kNoError;
    if (mCascade && !ShouldBypassEffect()) {
      status = mCascade->Process(frames, input, output);
    } else {
      Copy(input, output);
    }
    TakeBackSilence(ioActionFlags, output, HvStreamBasicDescription::kFloat32);
    return status;
  }

  bool SupportsTail() override { return true; }
  Float64 GetTailTime() override { return 0.05; }
  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kMonoOrStereo[] = {{2, 2}, {1, 1}};
    return kMonoOrStereo;
  }
  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override {
    return AUEffectBase::ValidFormat(scope, element, format) && format.channelsPerFrame <= 2;
  }

  Float32 GetParameter(UInt32 id, UInt32 scope, UInt32 element) override {
    CheckBand(id);
    return AUEffectBase::GetParameter(id, scope, element);
  }
  void SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) override {
    CheckBand(id);
    AUEffectBase::SetParameter(id, scope, element, value, bufferOffset);
  }
  void SetRamp(AUElement& element, UInt32 id, Float32 value, Float32 endValue) override {
    // The type has to be read before the base class overwrites it.
    const FilterType* before = KindOf(id) == kNBandEQParameter_FilterType ? TypeOfBand(BandOf(id)) : nullptr;
    AUEffectBase::SetRamp(element, id, value, endValue);
    if (!before) return;
    const FilterType* after = TypeOfBand(BandOf(id));
    // Hosts are told only if the set of visible parameters changes. Going from Butterworth low
    // pass to high pass changes nothing there, but going from parametric to band pass removes the
    // gain.
    if (after && (before->usesGain != after->usesGain || before->usesBandwidth != after->usesBandwidth)) {
      PropertyChanged(kUnitProperty_ParameterList, kUnitScope_Global, 0);
      PropertyChanged(kUnitProperty_ParameterInfo, kUnitScope_Global, 0);
    }
  }

  /// Only what the types of the bands in use have a use for.
  std::vector<UInt32> GetParameterList(UInt32 scope) override {
    if (scope != kUnitScope_Global) Throw(kUnitError_InvalidScope);
    // A parametric band lists all five parameters, a Butterworth band only bypass, type and
    // frequency.
    std::vector<UInt32> ids;
    for (UInt32 band = 0; band < mNumberOfBands; ++band) {
      for (const AUParameterRow& row : kBandParameters) {
        if (IsUsed(row.id, TypeOfBand(band))) ids.push_back(row.id + band);
      }
    }
    return ids;
  }
  AudioUnitParameterInfo GetParameterInfo(UInt32 scope, UInt32 id) override {
    // A copy, because the clump differs from band to band while the table is shared. Clumps count
    // from one, so band 0 is in clump 1.
    AUParameterRow row = RowOf(scope, id);
    row.clumpID = BandOf(id) + 1;
    return Describe(row);
  }
  QLArrayRef CopyParameterValueStrings(UInt32 scope, UInt32 id) override { return CopyValueNames(RowOf(scope, id)); }

  PropertyInfo GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) override {
    if (!IsResponse(id, scope)) return AUEffectBase::GetPropertyInfo(id, scope, element);
    // The size follows the bins last set, 1024 at first.
    return {static_cast<UInt32>(mBins.size() * sizeof mBins[0]), true};
  }
  void GetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue) override {
    if (!IsResponse(id, scope)) return AUEffectBase::GetProperty(id, scope, element, outValue);
    if (!IsInitialized()) Throw(kUnitError_Uninitialized);
    // Designed anew from the parameters, so the answer doesn't wait for the next slice. The
    // temporary array lives until the call ends, which is long enough for the pointer into it.
    GetFrequencyResponse(mBins, {DesignSections().data(), mNumberOfBands}, GetSampleRate());
    std::memcpy(outValue, mBins.data(), mBins.size() * sizeof mBins[0]);
  }
  void SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) override {
    if (!IsResponse(id, scope)) return AUEffectBase::SetProperty(id, scope, element, value, size);
    const RenderGate::Pause pause(Gate());  // sources may ask for the response
    // A remainder smaller than a bin is ignored. The new size is also what GetPropertyInfo reports
    // from now on.
    mBins.resize(size / sizeof mBins[0]);
    const auto* bins = static_cast<const UInt8*>(value);
    for (size_t i = 0; i < mBins.size(); ++i) {
      mBins[i].frequency = LoadNative<AudioUnitFrequencyResponseBin>(bins + i * sizeof mBins[0]).frequency;
      // A negative frequency ends the list and is stored as its mark. Bins after it keep their old
      // contents, or zeros if the resize added them.
      if (mBins[i].frequency < 0) break;
    }
  }

 private:
  using Sections = std::array<BiquadCoefficients, kMaximumBands>;

  static void Copy(const AudioBufferList& input, const AudioBufferList& output) {
    for (UInt32 i = 0; i < std::min(input.numberBuffers, output.numberBuffers); ++i) {
      const AudioBuffer& source = input.buffers[i];
      const AudioBuffer& destination = output.buffers[i];
      // When rendering in place both pointers are the same, and memcpy must not be given
      // overlapping memory.
      if (source.data != destination.data) {
        std::memcpy(destination.data, source.data, std::min(source.dataByteSize, destination.dataByteSize));
      }
    }
  }

  static bool IsResponse(UInt32 id, UInt32 scope) {
    return id == kUnitProperty_FrequencyResponse && scope == kUnitScope_Global;
  }

  // A band without a valid type shows neither gain nor bandwidth, but keeps its type parameter,
  // through which it can get one.
  static bool IsUsed(UInt32 kind, const FilterType* type) {
    if (kind == kNBandEQParameter_Gain) return type && type->usesGain;
    if (kind == kNBandEQParameter_Bandwidth) return type && type->usesBandwidth;
    return true;
  }
  // With 8 bands, band 7 passes and band 8 throws. IDs below 1000 belong to no band and are left
  // to the base class. A parameter that the type doesn't use passes too, so its value can be set
  // before the type is.
  void CheckBand(UInt32 id) const {
    if (KindOf(id) != 0 && BandOf(id) >= mNumberOfBands) Throw(kUnitError_InvalidParameter);
  }
  // Stricter than CheckBand: it also throws for a scope other than global and for a parameter that
  // the type of the band doesn't use.
  const AUParameterRow& RowOf(UInt32 scope, UInt32 id) {
    CheckBand(id);
    for (const AUParameterRow& row : kBandParameters) {
      if (scope == kUnitScope_Global && row.id == KindOf(id) && IsUsed(row.id, TypeOfBand(BandOf(id)))) return row;
    }
    Throw(kUnitError_InvalidParameter);
  }

  /// Null when the parameter names no type.
  const FilterType* TypeOfBand(UInt32 band) {
    // The table has 11 types, so 10 is the last valid value and 11 gives null.
    const auto type = SaturateTo<UInt32>(Globals().GetParameter(kNBandEQParameter_FilterType + band));
    return type < std::size(kFilterTypes) ? &kFilterTypes[type] : nullptr;
  }

  /// Bypassed, and spread over the octaves.
  void SetDefaultParametersForBand(UInt32 band) {
    constexpr Float64 kLowest = 40, kHighest = 10000;
    // No band starts above half the sample rate: at 16 kHz the highest lies at 8 kHz instead of 10
    // kHz.
    const Float64 highest = std::min(GetSampleRate() / 2, kHighest);
    AUElement& globals = Globals();
    for (const AUParameterRow& row : kBandParameters) {
      Float32 value = row.defaultValue;
      if (row.id == kNBandEQParameter_Frequency) {
        // Neighbours differ by a constant factor. From 40 Hz to 10 kHz it is the 15th root of 250,
        // about 1.45, so band 1 lies near 58 Hz. Dividing by 15, not 16, puts band 15 exactly on
        // the highest frequency.
        value = static_cast<Float32>(kLowest * std::pow(highest / kLowest, band / (kMaximumBands - 1.0)));
      }
      globals.SetParameter(row.id + band, value, true);
    }
  }

  Sections DesignSections() {
    const AUElement& globals = Globals();
    const Float64 sampleRate = GetSampleRate();
    Sections sections;
    for (UInt32 band = 0; band < mNumberOfBands; ++band) {
      const FilterType* type = TypeOfBand(band);
      const Float32 frequency = globals.GetParameter(kNBandEQParameter_Frequency + band);
      // A skipped band keeps its place in the array, with default-constructed coefficients. The
      // negated comparison also skips a frequency that is not a number. At 44.1 kHz the limit is
      // 21609 Hz.
      if (globals.GetParameter(kNBandEQParameter_BypassBand + band) != 0 || !type ||
          !(frequency <= 0.49 * sampleRate)) {
        continue;
      }
      // Radians per frame: 1000 Hz at 48 kHz give about 0.131.
      const auto w = static_cast<Float32>(2 * std::numbers::pi * frequency / sampleRate);
      const Float64 gain = type->usesGain ? globals.GetParameter(kNBandEQParameter_Gain + band) : 0;
      if (type->usesBandwidth) {
        sections[band].SetBW(type->design, w, globals.GetParameter(kNBandEQParameter_Bandwidth + band), gain);
      } else {
        sections[band].Set(type->design, w, gain);
      }
    }
    return sections;
  }

  UInt32 GetMaximumBands() const { return kMaximumBands; }
  UInt32 GetNumberOfBands() const { return mNumberOfBands; }
  // Both checks come before any change, so a refused call leaves the bands as they were. Going
  // from 8 to 12 resets bands 8 to 11; going down resets nothing, but bands added again later
  // start from their defaults.
  void SetNumberOfBands(UInt32 bands) {
    if (IsInitialized()) Throw(kUnitError_Initialized);
    if (bands < 1 || bands > kMaximumBands) Throw(kUnitError_InvalidPropertyValue);
    for (UInt32 band = mNumberOfBands; band < bands; ++band) SetDefaultParametersForBand(band);
    mNumberOfBands = bands;
  }

  std::atomic<UInt32> mNumberOfBands{kBandsAtFirst};
  std::vector<AudioUnitFrequencyResponseBin> mBins;
  std::unique_ptr<IIRFilter> mCascade;
  // The value of ParameterChanges() for which the cascade was last designed.
  UInt32 mSeenChanges = 0;
};

}  // namespace

extern constexpr BuiltInUnit kNBandEQUnit{kComponentType_EffectUnit, kUnitSubtype_NBandEQ, "Quorvel: AUNBandEQ",
                                          APFactory<AUBaseProcessLookup, AUNBandEQ>::Factory};
