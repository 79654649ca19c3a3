#include <array>
#include <cmath>
#include <cstring>

#include "Sonorix/AudioConverter.h"
#include "platform/Saturate.h"
#include "platform/threads/FlushDenormals.h"
#include "units/dsp/IIRFilter.h"
#include "units/effects/Audible.h"
#include "units/effects/PresetFilters.h"
#include "units/effects/SpecialRender.h"
#include "units/framework/AUBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

namespace {

constexpr UInt32 kSections = 3;
constexpr Float32 kNone = -1;

struct LyrraEQPreset {
  const char* name;
  std::array<Float32, kSections> filters;
  UInt32 gain = 1 << 24;  // 8.24: room for the loudest boost
};
constexpr LyrraEQPreset kLyrraEQPresets[] = {
    {"Disabled", {kNone, kNone, kNone}},
    {"Acoustic", {0, 1, 2}, 9600346},
    {"Bass Booster", {3, kNone, kNone}, 8407306},
    {"Bass Reducer", {4, kNone, kNone}},
    {"Classical", {5, 6, 7}, 9436455},
    {"Dance", {8, 9, 10}, 7943527},
    {"Deep", {11, 12, 13}, 9425977},
    {"Electronic", {14, 15, 16}, 9425988},
    {"Flat", {kNone, kNone, kNone}},
    {"Hip-Hop", {18, 19, 20}, 9432121},
    {"Jazz", {21, 22, 23}, 10585719},
    {"Latin", {24, 25, 26}, 9993552},
    {"Loudness", {27, 28, 29}, 8396830},
    {"Lounge", {30, 31, 32}, 10655673},
    {"Piano", {33, 34, 35}, 10317866},
    {"Pop", {36, 37, 38}, 9462674},
    {"R&B", {39, 40, 41}, 7186367},
    {"Rock", {42, 43, 44}, 9431850},
    {"Small Speakers", {45, 46, kNone}, 11874761},
    {"Spoken Word", {47, 48, kNone}, 9656092},
    {"Treble Booster", {49, kNone, kNone}, 8408526},
    {"Treble Reducer", {50, kNone, kNone}},
    {"Vocal Booster", {51, 52, 53}, 9574682},
};
constexpr auto kLyrraEQPresetRows = [] {
  std::array<AUPresetRow, std::size(kLyrraEQPresets)> rows;
  for (size_t i = 0; i < rows.size(); ++i) rows[i] = {kLyrraEQPresets[i].name, kLyrraEQPresets[i].filters};
  return rows;
}();

constexpr AUParameterRow kLyrraEQParameters[] = {
    {0, "Filter1 Index", kParameterUnit_Indexed, kNone, kPresetFilters - 1, kNone},
    {1, "Filter2 Index", kParameterUnit_Indexed, kNone, kPresetFilters - 1, kNone},
    {2, "Filter3 Index", kParameterUnit_Indexed, kNone, kPresetFilters - 1, kNone},
};

/// A listening equaliser with presets. Without a filter it only converts from the input's format to the output's.
class AULyrraEQ : public AUBase {
 public:
  explicit AULyrraEQ(AudioComponentInstance instance) : AUBase(instance, 1, 1) {
    static constexpr AUPropertyRow kProperties[] = {
        AUProperty<&AULyrraEQ::GetBypass, &AULyrraEQ::SetBypass>(kUnitProperty_Bypass, kGlobalScope, true),
        AUProperty<&AULyrraEQ::GetSpecialRender>(kUnitProperty_SpecialRenderCallback),
    };
    UseParameters(kLyrraEQParameters);
    UseProperties(kProperties);
    UsePresets(kLyrraEQPresetRows);
  }
  ~AULyrraEQ() override { DisposeConverter(); }

  void Initialize() override {
    const HvStreamBasicDescription input = Input(0).GetStreamFormat(), output = Output(0).GetStreamFormat();
    if (input.sampleRate != output.sampleRate || !IsSampleRate(input.sampleRate) ||
        input.channelsPerFrame > output.channelsPerFrame ||
        (input.bitsPerChannel == 32 && output.bitsPerChannel == 16)) {
      Throw(kUnitError_FormatNotSupported);
    }
    mFilter = NewIIRFilter(input, output, kSections);
    if (!mFilter) Throw(kUnitError_FormatNotSupported);
    mSameFormatFilter.reset();
    mMonoToStereoFilter.reset();
    if (!input.IsFloat()) {
      mSameFormatFilter = NewIIRFilter(input, input, kSections);
      if (input.channelsPerFrame == 1) {
        HvStreamBasicDescription stereo = input;
        stereo.SetChannels(2, true);
        mMonoToStereoFilter = NewIIRFilter(input, stereo, kSections);
      }
    }
    mInputChannels = input.channelsPerFrame;
    mSampleSize = input.bitsPerChannel / 8;
    mLastFilter = nullptr;
    mHasSound = false;
    mSeenChanges = ParameterChanges() - 1;

    DisposeConverter();
    ThrowIfError(AudioConverterNew(&input, &output, &mConverter));
    if (input.channelsPerFrame < output.channelsPerFrame) {
      const SInt32 bothFromTheFirst[] = {0, 0};
      ThrowIfError(AudioConverterSetProperty(mConverter, kConverterProperty_ChannelMap, sizeof bothFromTheFirst,
                                             bothFromTheFirst));
    }
  }

  void Cleanup() override {
    DisposeConverter();
    mFilter.reset();
    mSameFormatFilter.reset();
    mMonoToStereoFilter.reset();
    mLastFilter = nullptr;
  }

  void Reset(UInt32 scope, UInt32 element) override {
    for (const auto& filter : {mFilter.get(), mSameFormatFilter.get(), mMonoToStereoFilter.get()}) {
      if (filter) filter->Reset();
    }
    mLastFilter = nullptr;
    mHasSound = false;
    AUBase::Reset(scope, element);
  }

  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override {
    UInt32 pullFlags = 0;
    if (const OSStatus status = Input(0).PullWholeInput(pullFlags, timeStamp, frames)) return status;
    ioActionFlags |= pullFlags & kRenderAction_OutputIsSilence;
    return ProcessBufferLists(ioActionFlags, Input(0).GetBufferList(), Output(0).GetBufferList(), frames);
  }

  OSStatus ProcessBufferLists(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output,
                              UInt32 frames) override {
    if (!mConverter) return kUnitError_Uninitialized;
    LoadSections();
    GoOnWith(*mFilter);
    if (mBypass || mFilter->IsIdle()) {
      return AudioConverterConvertComplexBuffer(mConverter, frames, &input, &output);
    }
    const OSStatus status = mFilter->Process(frames, input, output);
    TakeBackSilence(ioActionFlags, output, SamplesOf(Output(0).GetStreamFormat()));
    return status;
  }

  void SetParameter(UInt32 id, UInt32, UInt32, Float32 value, UInt32) override {
    if (id >= kSections) Throw(kUnitError_InvalidParameter);
    if (!(value >= -1 && value < kPresetFilters)) Throw(kUnitError_InvalidPropertyValue);
    mPresetGain = 1 << 24;
    Globals().SetParameter(id, std::trunc(value));
  }

  /// Numbers without a preset only begin the filters anew.
  void NewFactoryPresetSet(const AUPreset& preset) override {
    if (static_cast<UInt32>(preset.presetNumber) >= std::size(kLyrraEQPresets)) return DoReset(kUnitScope_Global, 0);
    mPresetGain = kLyrraEQPresets[preset.presetNumber].gain;
    AUBase::NewFactoryPresetSet(preset);
  }

  /// The state names filters, not the preset whose headroom they had.
  void RestoreState(QLPropertyListRef state) override {
    AUBase::RestoreState(state);
    mPresetGain = 1 << 24;
    for (const LyrraEQPreset& preset : kLyrraEQPresets) {
      const auto isChosen = [&](UInt32 i) { return Globals().GetParameter(i) == preset.filters[i]; };
      if (isChosen(0) && isChosen(1) && isChosen(2)) mPresetGain = preset.gain;
    }
    ParametersChanged();
  }

  bool SupportsTail() override { return true; }
  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kMonoOrStereo[] = {{1, 1}, {2, 2}};
    return kMonoOrStereo;
  }
  bool ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) override {
    const auto samples = SamplesOf(format);
    return samples != HvStreamBasicDescription::kOther && format.channelsPerFrame <= 2 &&
           (samples != HvStreamBasicDescription::kInt16 || format.ChannelsPerBuffer() == format.channelsPerFrame);
  }

 private:
  /// Changes reach the filters here, on the render thread. The first sound has them from its start.
  void LoadSections() {
    const bool isUnderWay = std::exchange(mHasSound, true);
    const UInt32 changes = ParameterChanges();
    if (std::exchange(mSeenChanges, changes) == changes) return;
    const Float64 sampleRate = Input(0).GetStreamFormat().sampleRate;
    std::array<BiquadCoefficients, kSections> sections;
    if (sampleRate == 44100 || sampleRate == 48000) {
      Float64 gain = mPresetGain / Float64{1 << 24};  // falls to the first filter
      for (UInt32 i = 0; i < kSections; ++i) {
        // A saved state may name filters that there are not.
        const auto index = SaturateTo<SInt32>(Globals().GetParameter(i));
        if (index < 0 || index >= SInt32{kPresetFilters}) continue;
        sections[i] = DesignPresetFilter(index, sampleRate);
        for (Float64* b : {&sections[i].b0, &sections[i].b1, &sections[i].b2}) *b *= gain;
        gain = 1;
      }
    }
    for (IIRFilter* filter : {mFilter.get(), mSameFormatFilter.get(), mMonoToStereoFilter.get()}) {
      if (filter) filter->Set(sections, isUnderWay);
    }
  }

  void GoOnWith(IIRFilter& filter) {
    if (mLastFilter && mLastFilter != &filter) filter.CopyStateFrom(*mLastFilter);
    mLastFilter = &filter;
  }

  /// For the mixer engine, which wants the input's samples in one or two interleaved channels.
  static OSStatus SpecialRenderProc(void* client, const AudioTimeStamp* timeStamp, AudioBufferList* output,
                                    UInt32 frames) {
    auto& self = *static_cast<AULyrraEQ*>(client);
    return CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
      const FlushDenormals flush;
      const RenderGate::Pass pass(self.Gate());
      if (pass != RenderGate::kOpen) {
        FillWithSilence(*output);
        return kNoError;
      }
      return self.SpecialRender(*timeStamp, *output, frames);
    });
  }

  OSStatus SpecialRender(const AudioTimeStamp& timeStamp, AudioBufferList& output, UInt32 frames) {
    const bool isSameFormat = output.buffers[0].numberChannels == mInputChannels;
    IIRFilter* const filter = isSameFormat ? mSameFormatFilter.get() : mMonoToStereoFilter.get();
    if (!IsInitialized() || !filter) return kUnitError_FormatNotSupported;
    UInt32 flags = 0;
    if (const OSStatus status = Input(0).PullWholeInput(flags, timeStamp, frames)) return status;
    const AudioBufferList& input = Input(0).GetBufferList();
    LoadSections();
    GoOnWith(*filter);
    if (!filter->IsIdle()) return filter->Process(frames, input, output);
    Copy(input.buffers[0], output.buffers[0], frames);
    return kNoError;
  }

  /// One channel may become two.
  void Copy(const AudioBuffer& source, AudioBuffer& destination, UInt32 frames) const {
    const UInt32 copies = destination.numberChannels / mInputChannels;
    const size_t sampleSize = mSampleSize;
    if (copies == 1) {
      if (source.data != destination.data) {
        std::memcpy(destination.data, source.data, size_t{frames} * sampleSize * mInputChannels);
      }
      return;
    }
    const auto spread = [&]<class Sample>(Sample) {
      const auto* in = static_cast<const Sample*>(source.data);
      auto* out = static_cast<Sample*>(destination.data);
      for (UInt32 i = 0; i < frames; ++i) out[2 * i] = out[2 * i + 1] = in[i];
    };
    sampleSize == sizeof(SInt16) ? spread(SInt16()) : spread(SInt32());
  }

  void DisposeConverter() {
    if (mConverter) AudioConverterDispose(std::exchange(mConverter, nullptr));
  }

  UInt32 GetBypass() const { return mBypass; }
  void SetBypass(UInt32 bypass) {
    // The filters must not go on with what they heard before the bypass.
    if (mBypass && bypass == 0) DoReset(kUnitScope_Global, 0);
    mBypass = bypass != 0;
  }
  AUSpecialRenderCallback GetSpecialRender() { return {SpecialRenderProc, this}; }

  std::atomic<bool> mBypass{false};
  std::atomic<UInt32> mPresetGain{1 << 24};  // 8.24
  UInt32 mSeenChanges = 0;
  bool mHasSound = false;  // since the last reset, also while there was no filter to hear it
  UInt32 mInputChannels = 0;
  UInt32 mSampleSize = 0;
  AudioConverterRef mConverter = nullptr;
  std::unique_ptr<IIRFilter> mFilter;            // from the input's format to the output's
  std::unique_ptr<IIRFilter> mSameFormatFilter;  // for SpecialRender, as the next one
  std::unique_ptr<IIRFilter> mMonoToStereoFilter;
  const IIRFilter* mLastFilter = nullptr;
};

}  // namespace

extern constexpr BuiltInUnit kLyrraEQUnit{kComponentType_EffectUnit, kUnitSubtype_LyrraEQ, "Quorvel: AULyrraEQ",
                                          APFactory<AUBaseLookup, AULyrraEQ>::Factory};
