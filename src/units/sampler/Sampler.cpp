#include <cmath>
#include <cstdio>
#include <optional>

#include "platform/Saturate.h"
#include "realtime/Latest.h"
#include "units/framework/AUInstrumentBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "units/sampler/LaterRestore.h"
#include "units/sampler/SamplerElement.h"
#include "units/sampler/state/GlobalState.h"
#include "utility/XLog.h"

namespace {

constexpr UInt32 kMostNotes = 32;          // that sound at once
constexpr UInt32 kNotes = kMostNotes + 2;  // some are fading out
constexpr UInt32 kMostChannels = 16;
constexpr UInt32 kKeys = 128;

enum Clump : UInt32 { kGlobalClump = 1, kPerformanceClump, kOutputClump };
constexpr const char* kClumps[] = {"Global", "Performance", "Output Amp"};

constexpr AUParameterRow kParameters[] = {
    {kSamplerParameter_Gain, "Gain", kParameterUnit_Decibels, -96, 0, 0, kParameterFlags_ReadWrite, kGlobalClump},
    {kSamplerParameter_CoarseTuning, "Coarse Tuning", kParameterUnit_RelativeSemitones, -24, 24, 0,
     kParameterFlags_ReadWrite, kGlobalClump},
    {kSamplerParameter_FineTuning, "Fine Tuning", kParameterUnit_Cents, -99, 99, 0, kParameterFlags_ReadWrite,
     kGlobalClump},
    {kSamplerParameter_Pan, "Stereo Pan", kParameterUnit_Pan, -100, 100, 0, kParameterFlags_ReadWrite, kGlobalClump},
};
constexpr AUParameterRow kActivity{kSamplerParameter_Activity, "Voice Count (Private)", kParameterUnit_Generic, 0, 2, 0,
                                   kParameterFlag_Readable};

constexpr Float32 kLowestLevel = -120;
constexpr AUParameterRow kOutputLevel{kSamplerParameter_OutputLevel,
                                      "Output Amp",
                                      kParameterUnit_Decibels,
                                      kLowestLevel,
                                      20,
                                      0,
                                      kParameterFlag_Readable | kParameterFlag_ReadOnlyMeter};

bool IsPerformanceParameter(UInt32 id) { return id - kSamplerParameter_Performance < ParameterMapManager::kParameters; }

/// Plays an instrument of recorded sounds, which GlobalState and AUSampler.h describe.
class Sampler final : public AUInstrumentBase {
 public:
  explicit Sampler(AudioComponentInstance instance)
      : AUInstrumentBase(instance, 0, 1, 1),
        mState(new GlobalState(Gate(), [this](UInt32 property, UInt32 scope, UInt32 element) {
          PropertyChanged(property, scope, element);
        })) {
    using Self = Sampler;
    constexpr bool kWhileRendering = true;
    static constexpr AUPropertyRow kProperties[] = {
        AUProperty<nullptr, &Self::LoadBankPreset>(kSamplerProperty_BankPreset, kGlobalScope, kWhileRendering),
        AUProperty<nullptr, &Self::LoadSampleFiles>(kSamplerProperty_SampleFiles, kGlobalScope, kWhileRendering),
        AUProperty<nullptr, &Self::StopSound>(kSamplerProperty_StopSound, kGlobalScope, kWhileRendering),
        AUProperty<&Self::ActiveNotes>(kSamplerProperty_SoundingNotes),
        AUProperty<&Self::GetKeyVelocities>(kSamplerProperty_KeyVelocities),
        AUProperty<&Self::GetMostNotes>(kSamplerProperty_MaximumNotes),
        AUProperty<nullptr, &Self::LoadPresetFromFile>(kSamplerProperty_PresetFile, kGlobalScope, kWhileRendering),
    };
    UseLock(mLock);
    UseSamples(HvStreamBasicDescription::kFloat32);
    UseParameters(kParameters);
    UseProperties(kProperties);
  }

  void PostConstructor() override {
    AUInstrumentBase::PostConstructor();
    CountOutputChannels();  // hosts list the parameters before they initialize the unit
  }
  void PreDestructor() override {
    AUInstrumentBase::PreDestructor();
    mLaterRestore.Wait();
  }

  void Initialize() override;
  void Cleanup() override;
  void Reset(UInt32 scope, UInt32 element) override;
  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override;

  PropertyInfo GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) override;
  void GetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue) override;
  void SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) override;

  Float32 GetParameter(UInt32 id, UInt32 scope, UInt32 element) override;
  void SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) override;
  std::vector<UInt32> GetParameterList(UInt32 scope) override;
  AudioUnitParameterInfo GetParameterInfo(UInt32 scope, UInt32 id) override;
  QLStringRef CopyClumpName(UInt32 scope, UInt32 clumpID, UInt32 desiredLength) override;

  QLPropertyListRef SaveState() override;
  void RestoreState(QLPropertyListRef state) override;

  std::unique_ptr<AUElement> CreateElement(UInt32 scope, UInt32 element) override;
  bool BusCountWritable(UInt32 scope) override { return scope == kUnitScope_Output; }
  bool StreamFormatWritable(UInt32 scope, UInt32) override { return scope == kUnitScope_Output; }
  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override {
    return format.sampleRate >= 1 && AUInstrumentBase::ValidFormat(scope, element, format);
  }
  void ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                          const HvStreamBasicDescription& format) override;
  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kUpToSixteen[] = {{0, -static_cast<SInt16>(kMostChannels)}};
    return kUpToSixteen;
  }
  std::vector<UInt32> GetChannelLayoutTags(UInt32 scope, UInt32) override {
    if (scope != kUnitScope_Output) Throw(kUnitError_InvalidScope);
    return {kChannelLayoutTag_Mono, kChannelLayoutTag_Stereo};
  }

 protected:
  UInt32 MaximumActiveNotes() const override {
    return std::min({mState->voiceCount.Get(), mState->Instrument().voiceCount.Get(), kMostNotes});
  }
  SynthGroupElement* GetElForGroupID(UInt32) override { return &Element(); }

 private:
  SamplerElement& Element() { return static_cast<SamplerElement&>(SafeGetElement(kUnitScope_Group, 0)); }
  const SamplerState::PropertyRow* FindStateProperty(UInt32 id, UInt32 scope, UInt32 element, SamplerState*& outState);

  // Properties of the unit itself.

  void LoadBankPreset(AUSamplerBankPreset preset);
  void LoadSampleFiles(QLArrayRef urls);
  void LoadPresetFromFile(QLURLRef url);
  void StopSound(UInt32) { HandleAllSoundOff(0); }
  void SoundIsReplaced();
  UInt32 GetMostNotes() const { return kMostNotes; }
  std::array<UInt32, kKeys> GetKeyVelocities() const;

  void SendToChannel(UInt32 id, Float32 value, UInt32 offset);
  void TellVoicesParameters();
  void CountOutputChannels();
  void MeasureOutput(UInt32 frames);
  void TellKeys();

  HvMutex mLock{"Sampler"};
  const Held<GlobalState> mState;
  std::optional<VoicePool> mVoices;  // while initialized
  SamplerNote mNotes[kNotes];
  OSStatus mRestoreStatus = kNoError;
  LaterRestore mLaterRestore{*this};

  struct KeyVelocities {
    UInt8 highest[kKeys];
    bool operator==(const KeyVelocities&) const = default;
  };
  KeyVelocities mLastKeys{};  // of the last render
  Latest<KeyVelocities> mKeyVelocities;
  std::array<std::atomic<Float32>, kMostChannels> mPeaks{};
  std::atomic<UInt32> mOutputChannels{0};  // that have meters
  bool mIsSilent = true;
  std::atomic<bool> mIsActive{false};  // whether notes sounded in the last render
  std::atomic<UInt32> mActivity{0};
};

// Lifecycle

std::unique_ptr<AUElement> Sampler::CreateElement(UInt32 scope, UInt32 element) {
  if (scope == kUnitScope_Group) return std::make_unique<SamplerElement>(*this, mState->Instrument());
  return AUInstrumentBase::CreateElement(scope, element);
}

void Sampler::Initialize() {
  ThrowIfError(mRestoreStatus);
  AUInstrumentBase::Initialize();
  mState->Instrument().Initialize();
  SamplerElement& element = Element();
  element.Sources().Reset();
  mVoices.emplace(element.Sources(), mState->ParameterMaps(), Output(0).GetStreamFormat().sampleRate);
  TellVoicesParameters();  // notes can start before the first render
  element.SetVoices(&*mVoices);
  SetNotes(mNotes, kMostNotes);
  CountOutputChannels();
}

void Sampler::Cleanup() {
  for (SamplerNote& note : mNotes) note.Kill(0);
  Element().SetVoices(nullptr);
  mVoices.reset();
  mRestoreStatus = kNoError;
}

void Sampler::Reset(UInt32 scope, UInt32 element) {
  AUInstrumentBase::Reset(scope, element);
  for (auto& peak : mPeaks) peak = 0;
  mIsSilent = true;
}

void Sampler::ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                                 const HvStreamBasicDescription& format) {
  if (scope != kUnitScope_Output && scope != kUnitScope_Global) Throw(kUnitError_InvalidScope);
  AUInstrumentBase::ChangeStreamFormat(scope, element, previous, format);
  CountOutputChannels();
  if (element != 0 || format.sampleRate == previous.sampleRate || !mVoices) return;
  mVoices->SetSampleRate(format.sampleRate);
  mState->Notify(kUnitProperty_SampleRate);
}

// Render

void Sampler::TellVoicesParameters() {
  for (UInt32 i = 0; i < std::size(kParameters); ++i) {
    const AUParameterRow& row = kParameters[i];
    const Float32 value = std::clamp(Globals().GetParameter(row.id), row.minimum, row.maximum.value);
    mVoices->SetUnitParameter(i, (value - row.minimum) / (row.maximum.value - row.minimum));
  }
}

OSStatus Sampler::Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) {
  TellVoicesParameters();
  if (const OSStatus status = AUInstrumentBase::Render(ioActionFlags, timeStamp, frames)) return status;
  mIsActive = ActiveNotes() != 0;
  TellKeys();
  MeasureOutput(frames);
  return kNoError;
}

void Sampler::TellKeys() {
  KeyVelocities keys{};
  for (const SamplerNote& note : mNotes) {
    const auto key = static_cast<UInt32>(SaturateTo<SInt32>(note.GetPitch()));  // any number may be asked for
    if (!note.IsActive() || key >= kKeys) continue;
    keys.highest[key] = std::max(keys.highest[key], SaturateTo<UInt8>(note.GetVelocity()));
  }
  if (keys == mLastKeys) return;
  mLastKeys = keys;
  mKeyVelocities.Set(keys);
}

void Sampler::MeasureOutput(UInt32 frames) {
  if (!mIsActive && mVoices->Sounding() == 0 && mIsSilent) return;
  mIsSilent = true;
  UInt32 channel = 0;
  for (AUElement& output : Outputs().Elements()) {
    for (const AudioBuffer& buffer : Buffers(output.AsIOElement()->GetBufferList())) {
      if (channel == kMostChannels) return;
      Float32 peak = 0;
      for (const Float32 sample : std::span(static_cast<const Float32*>(buffer.data), frames)) {
        peak = std::max(peak, std::abs(sample));
      }
      mPeaks[channel++] = peak;
      mIsSilent = mIsSilent && peak == 0;
    }
  }
}

// Properties

/// The property of the part of the instrument that the scope and the element name. Null when the unit itself may have
/// it.
const SamplerState::PropertyRow* Sampler::FindStateProperty(UInt32 id, UInt32 scope, UInt32 element,
                                                            SamplerState*& outState) {
  InstrumentState& instrument = mState->Instrument();
  switch (scope) {
    case kUnitScope_Global:
      outState = mState.Get();
      return outState->FindProperty(id);
    case kSamplerScope_Instrument:
      outState = &instrument;
      return outState->FindProperty(id);
    case kSamplerScope_Layer:
      outState = instrument.GetLayer(element);
      break;
    case kSamplerScope_LayerItem:
      outState = instrument.FindState(element);
      break;
    default:
      return nullptr;
  }
  if (!outState) {
    if (XLog::LogEnabled(3, FourCC("ksmp"))) XLog::Log(3, "The instrument has no layer or item 0x%x", element);
    Throw(kUnitError_InvalidElement);
  }
  if (const auto* const row = outState->FindProperty(id)) return row;
  Throw(kUnitError_InvalidProperty);
}

AUBase::PropertyInfo Sampler::GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) {
  SamplerState* state;
  const auto* const row = FindStateProperty(id, scope, element, state);
  return row ? row->Info(*state, {scope, element}) : AUInstrumentBase::GetPropertyInfo(id, scope, element);
}

void Sampler::GetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue) {
  SamplerState* state;
  const auto* const row = FindStateProperty(id, scope, element, state);
  if (!row) return AUInstrumentBase::GetProperty(id, scope, element, outValue);
  UInt32 room = UINT32_MAX;  // the caller has made it from the size that the information tells
  row->Get(*state, room, outValue, {scope, element});
}

void Sampler::SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) {
  SamplerState* state;
  const auto* const row = FindStateProperty(id, scope, element, state);
  if (!row) return AUInstrumentBase::SetProperty(id, scope, element, value, size);
  if (scope <= kSamplerScope_Instrument && element != 0) Throw(kUnitError_InvalidElement);
  const RenderGate::Turn turn(Gate(), RenderGate::kAMoment);  // a call from the unit's own render has none yet
  row->Set(*state, {static_cast<const UInt8*>(value), size}, {scope, element});
  // Voices watch their zones. What these share in their layer changes for all of them.
  if (scope == kSamplerScope_LayerItem && element >> 28 != kSamplerItem_Zone >> 28) {
    static_cast<ComponentState*>(state)->Layer().Notify(id);
  }
}

void Sampler::LoadBankPreset(AUSamplerBankPreset preset) {
  if (!preset.bank) Throw(kUnitError_InvalidPropertyValue);
  const UInt32 bankNumber = preset.bankMSB * 256u + preset.bankLSB;
  mState->Instrument().LoadDlsInstrument(preset.bank, bankNumber, preset.program);
  SoundIsReplaced();
}

/// Makes an instrument of one layer with a zone for each file, on the keys that the file names. Files that cannot be
/// read are left out, unless none can.
void Sampler::LoadSampleFiles(QLArrayRef urls) {
  InstrumentState& instrument = mState->Instrument();
  std::vector<UInt32> samples;
  OSStatus status = kUnitError_InvalidPropertyValue;  // of no files at all
  for (UInt32 i = 0; i < QLArrayGetCount(urls); ++i) {
    status = CatchStatus(kMemoryFullError, -1, [&] {
      samples.push_back(instrument.AddSample(QLAs<QLURLRef>(QLArrayGetValueAtIndex(urls, i))));
      return kNoError;
    });
  }
  if (samples.empty()) Throw(status);

  while (!instrument.Layers().empty()) instrument.RemoveLayer(instrument.Layers().front()->GetElementID());
  LayerState& layer = instrument.AddLayer();
  const UInt32 defaultZone = layer.Items().zones.front()->GetElementID();
  for (const UInt32 sample : samples) layer.AddZone(sample);
  layer.RemoveItem(defaultZone);
  for (const UInt32 sample : instrument.GetSampleIDs()) {
    if (sample != kSampler_DefaultSample && std::ranges::find(samples, sample) == samples.end()) {
      instrument.RemoveSample(sample);
    }
  }
  SoundIsReplaced();
}

void Sampler::LoadPresetFromFile(QLURLRef url) {
  QLDataRef data = nullptr;
  QLURLCreateDataAndPropertiesFromResource(url, &data);
  const QLRef file = QLRef::Adopt(data);
  UInt32 format = kQLPropertyList_Unknown;
  const QLRef preset = QLRef::Adopt(file ? QLPropertyListCreateWithData(file, 0, &format) : nullptr);
  if (format != kQLPropertyList_XML || !QLAs<QLDictionaryRef>(preset)) Throw(kUnitError_InvalidFile);
  RestoreState(preset);
}

void Sampler::SoundIsReplaced() {
  HandleAllSoundOff(0);
  mRestoreStatus = kNoError;
  PropertyChanged(kUnitProperty_PresentPreset, kUnitScope_Global, 0);
}

std::array<UInt32, kKeys> Sampler::GetKeyVelocities() const {
  const KeyVelocities keys = mKeyVelocities.Get();
  std::array<UInt32, kKeys> velocities;
  std::ranges::copy(keys.highest, velocities.begin());
  return velocities;
}

// State

QLPropertyListRef Sampler::SaveState() {
  QLRef state = QLRef::Adopt(AUInstrumentBase::SaveState());
  HvQLDictionary preset(QLAs<QLDictionaryRef>(state), false, true);
  mState->Save(preset);
  return state.Release();
}

/// What cannot be restored leaves the unit as it was, but for one thing: it can no longer be initialized with an
/// instrument that is not the one that was asked for.
void Sampler::RestoreState(QLPropertyListRef state) {
  if (RenderGate::IsInsideAnyRender()) return mLaterRestore.Ask(state);
  const QLRef before = QLRef::Adopt(AUInstrumentBase::SaveState());
  bool hasParameters = false;
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    AUInstrumentBase::RestoreState(state);
    hasParameters = true;
    mState->Restore(HvDictionary(QLAs<QLDictionaryRef>(state)));
    return kNoError;
  });
  if (status == kNoError) return SoundIsReplaced();
  if (hasParameters) AUInstrumentBase::RestoreState(before);
  mRestoreStatus = status;
  Throw(status);
}

// Parameters

Float32 Sampler::GetParameter(UInt32 id, UInt32 scope, UInt32 element) {
  if (scope != kUnitScope_Global) {
    if (scope == kUnitScope_Group) Throw(kUnitError_InvalidElement);
    return AUInstrumentBase::GetParameter(id, scope, element);
  }
  if (element != 0) Throw(kUnitError_InvalidElement);
  if (id == kSamplerParameter_Activity) return mIsActive ? static_cast<Float32>(1 + mActivity++ % 2) : 0;
  if (IsPerformanceParameter(id)) return *mState->ParameterMaps().GetControlSource(id);
  if (const UInt32 channel = id - kSamplerParameter_OutputLevel; channel < mOutputChannels) {
    const Float32 peak = mPeaks[channel];
    return peak == 0 ? kLowestLevel : 20 * std::log10(peak);
  }
  return AUInstrumentBase::GetParameter(id, scope, element);
}

void Sampler::SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) {
  if (element != 0) Throw(kUnitError_InvalidElement);
  if (std::isnan(value)) Throw(kUnitError_InvalidPropertyValue);
  if (scope == kUnitScope_Group) return SendToChannel(id, value, bufferOffset);
  if (scope == kUnitScope_Global) {
    if (IsPerformanceParameter(id)) return mState->ParameterMaps().SetParameter(id, value);
    if (id - kSamplerParameter_OutputLevel < mOutputChannels) Throw(kUnitError_PropertyNotWritable);
    if (std::ranges::find(kParameters, id, &AUParameterRow::id) == std::end(kParameters)) {
      Throw(kUnitError_InvalidParameter);
    }
    if (id == kSamplerParameter_CoarseTuning) value = std::trunc(value);
  }
  AUInstrumentBase::SetParameter(id, scope, element, value, bufferOffset);
}

/// The parameters of the group are messages: the controllers, and above them the kinds of messages by their numbers.
void Sampler::SendToChannel(UInt32 id, Float32 value, UInt32 offset) {
  constexpr UInt32 kPolyPressure = 0xA0, kController = 0xB0, kChannelPressure = 0xD0, kPitchWheel = 0xE0;
  const auto number = static_cast<UInt32>(SaturateTo<SInt32>(value));
  const UInt32 low = number & 0x7F, high = number >> 7 & 0x7F;
  if (id < 128) {
    ThrowIfError(MIDIEvent(kController, id, number & 0xFF, offset));
  } else if (id == kPitchWheel) {
    ThrowIfError(MIDIEvent(id, low, high, offset));
  } else if (id == kChannelPressure) {
    ThrowIfError(MIDIEvent(id, low, 0, offset));
  } else if (id == kPolyPressure || id == kController) {
    ThrowIfError(MIDIEvent(id, high, low, offset));
  }
}

void Sampler::CountOutputChannels() {
  UInt32 channels = 0;
  for (AUElement& output : Outputs().Elements()) {
    channels += output.AsIOElement()->GetStreamFormat().channelsPerFrame;
  }
  mOutputChannels = std::min(channels, kMostChannels);
}

std::vector<UInt32> Sampler::GetParameterList(UInt32 scope) {
  if (scope != kUnitScope_Global) return AUInstrumentBase::GetParameterList(scope);
  std::vector<UInt32> list;
  for (const AUParameterRow& row : kParameters) list.push_back(row.id);
  for (UInt32 i = 0; i < ParameterMapManager::kParameters; ++i) list.push_back(kSamplerParameter_Performance + i);
  for (UInt32 i = 0; i < mOutputChannels; ++i) list.push_back(kSamplerParameter_OutputLevel + i);
  return list;
}

AudioUnitParameterInfo Sampler::GetParameterInfo(UInt32 scope, UInt32 id) {
  if (scope != kUnitScope_Global) return AUInstrumentBase::GetParameterInfo(scope, id);
  if (id == kSamplerParameter_Activity) return Describe(kActivity);
  if (IsPerformanceParameter(id)) return mState->GetPerformanceParameterInfo(id);
  const UInt32 channel = id - kSamplerParameter_OutputLevel;
  if (channel >= mOutputChannels) return AUInstrumentBase::GetParameterInfo(scope, id);
  AudioUnitParameterInfo info = Describe(kOutputLevel);
  info.clumpID = kOutputClump;
  std::snprintf(info.name, sizeof info.name, "%s %u", kOutputLevel.name, channel);
  info.nameString = QLStringCreateWithUTF8(info.name);
  info.flags |= kParameterFlag_ReleaseName;
  return info;
}

QLStringRef Sampler::CopyClumpName(UInt32 scope, UInt32 clump, UInt32) {
  if (scope != kUnitScope_Global) Throw(kUnitError_InvalidScope);
  if (clump - 1 >= std::size(kClumps)) Throw(kUnitError_InvalidParameter);
  return QLRetained(NameInUserLanguage(kClumps[clump - 1]));
}

}  // namespace

extern constexpr BuiltInUnit kSamplerUnit{kComponentType_MusicDevice, kUnitSubtype_Sampler, "Quorvel: AUSampler",
                                          APFactory<AUMusicLookup, Sampler>::Factory};
