#include <algorithm>
#include <cstring>
#include <iterator>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "AudioConverter/AudioConverterChain.h"
#include "AudioConverter/PropertyTable.h"
#include "format/FormatInformation.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"

namespace {

enum class End { kInput, kOutput };

/// The codec's, whatever it makes of them.
constexpr UInt32 kCodecProperties[] = {
    kConverterProperty_SourceFormat,
    kConverterProperty_DestinationFormat,
    kConverterProperty_ApplicableBitRates,
    kConverterProperty_AvailableChannelLayouts,
    kConverterProperty_ApplicableSampleRates,
    kConverterProperty_EncoderSampleRate,
    kConverterProperty_BitRate,
    kConverterProperty_CodecQuality,
    kConverterProperty_EncoderCookie,
    kConverterProperty_DecoderCookie,
    kConverterProperty_FormatList,
    FourCC("scdc"),
    kConverterProperty_AvailableBitRates,
    kConverterProperty_AvailableSampleRates,
};
constexpr UInt32 kSampleRateProperties[] = {
    kConverterProperty_PrimeMethod,       FourCC("srca"), FourCC("srci"), kConverterProperty_SampleRateInitialPhase,
    kConverterProperty_SampleRateQuality,
};
constexpr UInt32 kShortestFormat = offsetof(AudioStreamBasicDescription, reserved);

template <size_t kSize>
bool Contains(const UInt32 (&list)[kSize], UInt32 propertyID) {
  return std::find(std::begin(list), std::end(list), propertyID) != std::end(list);
}

/// The properties of a chain: answered by one of its steps, or here from the settings that shape it.
class ChainProperties {
 public:
  explicit ChainProperties(AudioConverterChain& chain) : mChain(chain) {}

  /// The step that answers a property alone, or null.
  BufferedAudioConverter* GetPropertyDelegate(UInt32 propertyID) const;

  static const PropertyRow<ChainProperties> kRows[];

 private:
  using Self = ChainProperties;

  HvStreamBasicDescription FormatOf(End end) const {
    return end == End::kInput ? mChain.Formats().source : mChain.Formats().destination;
  }
  HvAudioChannelLayout& SavedLayout(End end) {
    return end == End::kInput ? mChain.Layouts().input : mChain.Layouts().output;
  }
  /// The first or the last step, leaving out the codec, that knows a property.
  BufferedAudioConverter* FirstStepWith(UInt32 propertyID) const;
  BufferedAudioConverter* LastStepWith(UInt32 propertyID) const;
  OSStatus SetAndRebuild(UInt32& setting, const void* value);

  template <End kEnd>
  OSStatus GetFormat(UInt32& ioSize, void* outValue);
  template <End kEnd>
  OSStatus SetFormat(UInt32 size, const void* value);
  OSStatus DescribeFormat(UInt32& ioSize, bool& ioWritable);

  template <End kEnd>
  OSStatus GetChannelLayout(UInt32& ioSize, void* outValue);
  template <End kEnd>
  OSStatus SetChannelLayout(UInt32 size, const void* value);
  template <End kEnd>
  OSStatus DescribeChannelLayout(UInt32& ioSize, bool& ioWritable);
  HvAudioChannelLayout ResolveLayout(End end);
  std::optional<OSStatus> AskCodecForLayout(End end, HvAudioChannelLayout& outLayout) const;
  std::optional<OSStatus> OfferLayoutToCodec(End end, const AudioChannelLayout& layout, UInt32 size, UInt32 channels);

  BufferedAudioConverter* ReorderStep() const;
  UInt32 ChannelMapSize() const { return mChain.Formats().destination.channelsPerFrame * sizeof(SInt32); }
  OSStatus GetChannelMap(UInt32& ioSize, void* outValue);
  OSStatus SetChannelMap(UInt32 size, const void* value);
  OSStatus DescribeChannelMap(UInt32& ioSize, bool& ioWritable);

  OSStatus GetBitDepthHint(UInt32&, void* outValue);
  OSStatus SetBitDepthHint(UInt32, const void* value);
  OSStatus DescribeBitDepthHint(UInt32&, bool&);
  OSStatus GetInputSizeForOutputSize(UInt32& ioSize, void* ioValue);
  OSStatus GetOutputSizeForInputSize(UInt32& ioSize, void* ioValue);
  OSStatus GetPrimeInfo(UInt32&, void* outValue);
  OSStatus DescribePrimeInfo(UInt32& ioSize, bool&);

  OSStatus GetDitherBitDepth(UInt32& ioSize, void* outValue);
  OSStatus SetDitherBitDepth(UInt32 size, const void* value);
  OSStatus GetDitherAlgorithm(UInt32&, void* outValue);
  OSStatus SetDitherAlgorithm(UInt32, const void* value);
  OSStatus GetDownmix(UInt32&, void* outValue);
  OSStatus SetDownmixEnabled(UInt32, const void* value);
  bool HasPropertySettings() const;
  OSStatus GetPropertySettings(UInt32& ioSize, void* outValue);
  OSStatus SetPropertySettings(UInt32, const void* value);
  OSStatus DescribePropertySettings(UInt32& ioSize, bool& ioWritable);
  OSStatus GetZero(UInt32&, void* outValue) { return AnswerProperty(outValue, UInt32{0}); }
  OSStatus GetInstrumentationData(UInt32& ioSize, void* outValue);
  OSStatus SetInstrumentation(UInt32 size, const void* value);
  OSStatus DescribeNothing(UInt32&, bool&) { return kConverterError_PropertyNotSupported; }

  AudioConverterChain& mChain;
};

const PropertyRow<ChainProperties> ChainProperties::kRows[] = {
    {kConverterProperty_SourceFormat, 0, &Self::GetFormat<End::kInput>, &Self::SetFormat<End::kInput>,
     &Self::DescribeFormat},
    {kConverterProperty_DestinationFormat, 0, &Self::GetFormat<End::kOutput>, &Self::SetFormat<End::kOutput>,
     &Self::DescribeFormat},
    {kConverterProperty_InputChannelLayout, 0, &Self::GetChannelLayout<End::kInput>,
     &Self::SetChannelLayout<End::kInput>, &Self::DescribeChannelLayout<End::kInput>},
    {kConverterProperty_OutputChannelLayout, 0, &Self::GetChannelLayout<End::kOutput>,
     &Self::SetChannelLayout<End::kOutput>, &Self::DescribeChannelLayout<End::kOutput>},
    {kConverterProperty_ChannelMap, 0, &Self::GetChannelMap, &Self::SetChannelMap, &Self::DescribeChannelMap},
    {kConverterProperty_BitDepthHint, sizeof(UInt32), &Self::GetBitDepthHint, &Self::SetBitDepthHint,
     &Self::DescribeBitDepthHint},
    {kConverterProperty_InputSizeForOutputSize, sizeof(UInt32), &Self::GetInputSizeForOutputSize},
    {kConverterProperty_OutputSizeForInputSize, sizeof(UInt32), &Self::GetOutputSizeForInputSize},
    {kConverterProperty_PrimeInfo, sizeof(AudioConverterPrimeInfo), &Self::GetPrimeInfo, nullptr,
     &Self::DescribePrimeInfo},
    {kConverterProperty_DitherBitDepth, sizeof(UInt32), &Self::GetDitherBitDepth, &Self::SetDitherBitDepth},
    {kConverterProperty_DitherAlgorithm, sizeof(UInt32), &Self::GetDitherAlgorithm, &Self::SetDitherAlgorithm},
    {kConverterProperty_Downmix, sizeof(UInt32), &Self::GetDownmix, &Self::SetDownmixEnabled},
    {kConverterProperty_Settings, sizeof(QLArrayRef), &Self::GetPropertySettings, &Self::SetPropertySettings,
     &Self::DescribePropertySettings},
    {FourCC("sknk"), sizeof(UInt32), &Self::GetZero, nullptr, &Self::DescribeNothing},
    {FourCC("$ind"), 0, &Self::GetInstrumentationData, nullptr, &Self::DescribeNothing},
    {FourCC("$ins"), 0, nullptr, &Self::SetInstrumentation, &Self::DescribeNothing},
};

BufferedAudioConverter* ChainProperties::FirstStepWith(UInt32 propertyID) const {
  for (const auto& step : mChain.AllSteps()) {
    if (step.get() != mChain.Codec() && step->GetPropertyInfo(propertyID, nullptr, nullptr) == kNoError) {
      return step.get();
    }
  }
  return nullptr;
}

BufferedAudioConverter* ChainProperties::LastStepWith(UInt32 propertyID) const {
  BufferedAudioConverter* last = nullptr;
  for (const auto& step : mChain.AllSteps()) {
    if (step.get() != mChain.Codec() && step->GetPropertyInfo(propertyID, nullptr, nullptr) == kNoError) {
      last = step.get();
    }
  }
  return last;
}

BufferedAudioConverter* ChainProperties::GetPropertyDelegate(UInt32 propertyID) const {
  const auto& steps = mChain.AllSteps();
  CodecStep* codec = mChain.Codec();
  if (steps.empty()) return nullptr;
  if (codec && propertyID >> 24 == '^') return codec;
  switch (propertyID) {
    case kConverterProperty_MinimumInputSize:
    case kConverterProperty_MaximumInputSize:
    case kConverterProperty_MaximumInputPacketSize:
      return steps.front().get();
    case kConverterProperty_MinimumOutputSize:
    case kConverterProperty_MaximumOutputPacketSize:
      return steps.back().get();
    case kConverterProperty_ChannelMap:
    case kConverterProperty_InputChannelLayout:
    case kConverterProperty_OutputChannelLayout:
      return nullptr;
  }
  if (Contains(kSampleRateProperties, propertyID)) return FirstStepWith(propertyID);
  return codec && (Contains(kCodecProperties, propertyID) || codec->CodecSupportsProperty(propertyID)) ? codec
                                                                                                       : nullptr;
}

OSStatus ChainProperties::SetAndRebuild(UInt32& setting, const void* value) {
  const UInt32 wanted = *static_cast<const UInt32*>(value);
  return std::exchange(setting, wanted) == wanted ? OSStatus{kNoError} : mChain.RebuildConverterChain();
}

template <End kEnd>
OSStatus ChainProperties::GetFormat(UInt32& ioSize, void* outValue) {
  if (ioSize != sizeof(AudioStreamBasicDescription)) return kConverterError_BadPropertySize;
  const auto& steps = mChain.AllSteps();
  if (steps.empty()) return kConverterError_Unspecified;
  return AnswerProperty<AudioStreamBasicDescription>(
      outValue, kEnd == End::kInput ? steps.front()->Source() : steps.back()->Destination());
}

template <End kEnd>
OSStatus ChainProperties::SetFormat(UInt32 size, const void* value) {
  AudioStreamBasicDescription given{};
  if (size < kShortestFormat || size > sizeof given) return kConverterError_BadPropertySize;
  std::memcpy(&given, value, size);
  const HvStreamBasicDescription format = CheckedFormat(given);
  if (!format.IsPCM() || !FormatOf(kEnd).IsPCM()) return kParameterError;
  SavedLayout(kEnd) = HvAudioChannelLayout();
  kEnd == End::kInput ? mChain.SetSourceFormat(format) : mChain.SetDestinationFormat(format);
  return mChain.RebuildConverterChain();
}

OSStatus ChainProperties::DescribeFormat(UInt32& ioSize, bool& ioWritable) {
  ioSize = sizeof(AudioStreamBasicDescription);
  ioWritable = false;
  return kNoError;
}

/// What the codec knows about an end: its own layout there, or the one that it passes through. Nothing without a codec
/// that could know.
std::optional<OSStatus> ChainProperties::AskCodecForLayout(End end, HvAudioChannelLayout& outLayout) const {
  CodecStep* codec = mChain.Codec();
  if (!codec) return std::nullopt;
  if (end == End::kInput) {
    if (codec->IsDecoding()) return codec->GetInputLayout(outLayout);
    if (codec == mChain.AllSteps().front().get()) return codec->GetOutputLayout(outLayout);
  } else {
    if (codec->IsEncoding()) return codec->GetOutputLayout(outLayout);
    if (codec == mChain.AllSteps().back().get()) return codec->GetInputLayout(outLayout);
  }
  return std::nullopt;
}

/// The layout at one end, or the other end's when it has as many channels. Throws 'fmt?' when neither is known.
HvAudioChannelLayout ChainProperties::ResolveLayout(End end) {
  HvAudioChannelLayout layout;
  const std::optional<OSStatus> answer = AskCodecForLayout(end, layout);
  if (!answer) layout = SavedLayout(end);
  if (answer.value_or(kNoError) == kNoError && layout.NumberChannels() != 0) return layout;

  const End other = end == End::kInput ? End::kOutput : End::kInput;
  const std::optional<OSStatus> otherAnswer = AskCodecForLayout(other, layout);
  if (!otherAnswer) layout = SavedLayout(other);
  ThrowIfError(otherAnswer.value_or(kNoError));
  const UInt32 channels = layout.NumberChannels();
  if (channels == 0 || channels != FormatOf(end).channelsPerFrame) Throw(kConverterError_FormatNotSupported);
  return layout;
}

template <End kEnd>
OSStatus ChainProperties::GetChannelLayout(UInt32& ioSize, void* outValue) {
  const UInt32 room = std::exchange(ioSize, 0);
  const HvAudioChannelLayout layout = ResolveLayout(kEnd);
  ioSize = std::min(room, layout.Size());
  std::memcpy(outValue, &layout.Layout(), ioSize);
  return kNoError;
}

template <End kEnd>
OSStatus ChainProperties::DescribeChannelLayout(UInt32& ioSize, bool&) {
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&] {
    ioSize = ResolveLayout(kEnd).Size();
    return kNoError;
  });
}

/// The codec takes the layout of its own side, and that of the chain's other end when it passes the channels through.
std::optional<OSStatus> ChainProperties::OfferLayoutToCodec(End end, const AudioChannelLayout& layout, UInt32 size,
                                                            UInt32 channels) {
  CodecStep* codec = mChain.Codec();
  if (!codec) return std::nullopt;
  const bool fitsInput = codec->Source().channelsPerFrame == channels;
  const bool fitsOutput = codec->Destination().channelsPerFrame == channels;
  if (end == End::kInput) {
    if (codec->IsDecoding() && fitsOutput) return codec->SetOutputChannelLayout(layout, size, channels);
    const bool isFirst = codec == mChain.AllSteps().front().get();
    if (!codec->IsDecoding() && isFirst && fitsInput) return codec->SetInputChannelLayout(layout, size, channels);
  } else {
    if (codec->IsEncoding() && fitsInput) return codec->SetInputChannelLayout(layout, size, channels);
    const bool isLast = codec == mChain.AllSteps().back().get();
    if (!codec->IsEncoding() && isLast && fitsOutput) return codec->SetOutputChannelLayout(layout, size, channels);
  }
  return std::nullopt;
}

template <End kEnd>
OSStatus ChainProperties::SetChannelLayout(UInt32 size, const void* value) {
  if (size == 0) {
    SavedLayout(kEnd) = HvAudioChannelLayout();
    return mChain.RebuildConverterChain();
  }
  if (!IsWholeChannelLayout(value, size)) return kConverterError_BadPropertySize;
  const auto& layout = *static_cast<const AudioChannelLayout*>(value);
  const UInt32 channels = AudioFormatProperty_NumberOfChannelsForLayout(layout);
  if (channels != FormatOf(kEnd).channelsPerFrame) return kParameterError;
  if (const auto taken = OfferLayoutToCodec(kEnd, layout, size, channels)) {
    if (*taken != kNoError) return *taken;
  } else {
    SavedLayout(kEnd) = &layout;
  }
  return mChain.RebuildConverterChain();
}

/// With fewer channels to come they are chosen at the start of the chain, otherwise at its end.
BufferedAudioConverter* ChainProperties::ReorderStep() const {
  const StreamDescPair& formats = mChain.Formats();
  return formats.source.channelsPerFrame > formats.destination.channelsPerFrame
             ? FirstStepWith(kConverterProperty_ChannelMap)
             : LastStepWith(kConverterProperty_ChannelMap);
}

OSStatus ChainProperties::GetChannelMap(UInt32& ioSize, void* outValue) {
  if (BufferedAudioConverter* step = ReorderStep())
    return step->GetProperty(kConverterProperty_ChannelMap, ioSize, outValue);
  if (ioSize != ChannelMapSize()) return kConverterError_BadPropertySize;
  auto* map = static_cast<SInt32*>(outValue);
  std::iota(map, map + ioSize / sizeof(SInt32), 0);
  return kNoError;
}

OSStatus ChainProperties::SetChannelMap(UInt32 size, const void* value) {
  ChainBuildSettings& settings = mChain.BuildSettings();
  if (settings.downmix != 0) return kConverterError_OperationNotSupported;

  std::vector<SInt32> map(mChain.Formats().destination.channelsPerFrame);
  if (BufferedAudioConverter* step = ReorderStep()) {
    if (const OSStatus status = step->SetProperty(kConverterProperty_ChannelMap, size, value); status != kNoError)
      return status;
    UInt32 mapSize = ChannelMapSize();
    const OSStatus status = step->GetProperty(kConverterProperty_ChannelMap, mapSize, map.data());
    settings.channelMap = std::move(map);
    return status;
  }

  if (size != ChannelMapSize()) return kConverterError_BadPropertySize;
  const auto inputs = static_cast<SInt32>(mChain.Formats().source.channelsPerFrame);
  std::memcpy(map.data(), value, size);
  if (std::any_of(map.begin(), map.end(), [=](SInt32 input) { return input < -1 || input >= inputs; })) {
    return kParameterError;
  }
  std::vector<SInt32> identity(map.size());
  std::iota(identity.begin(), identity.end(), 0);
  if (map == identity) return kNoError;
  settings.channelMap = std::move(map);
  return mChain.RebuildConverterChain();
}

OSStatus ChainProperties::DescribeChannelMap(UInt32& ioSize, bool&) {
  ioSize = ChannelMapSize();
  return kNoError;
}

OSStatus ChainProperties::GetBitDepthHint(UInt32&, void* outValue) {
  if (!mChain.Codec() || !mChain.Codec()->IsEncoding()) return kConverterError_PropertyNotSupported;
  return AnswerProperty(outValue, mChain.BuildSettings().bitDepthHint);
}

OSStatus ChainProperties::SetBitDepthHint(UInt32, const void* value) {
  if (!mChain.Codec() || !mChain.Codec()->IsEncoding()) return kConverterError_PropertyNotSupported;
  mChain.BuildSettings().bitDepthHint = *static_cast<const UInt32*>(value);
  mChain.RebuildConverterChain();  // it is a hint: what comes of it is not the caller's failure
  return kNoError;
}

OSStatus ChainProperties::DescribeBitDepthHint(UInt32&, bool&) {
  return mChain.Codec() && mChain.Codec()->IsEncoding() ? OSStatus{kNoError}
                                                        : OSStatus{kConverterError_PropertyNotSupported};
}

OSStatus ChainProperties::GetInputSizeForOutputSize(UInt32& ioSize, void* ioValue) {
  const auto& steps = mChain.AllSteps();
  OSStatus status = kNoError;
  for (auto step = steps.rbegin(); step != steps.rend() && status == kNoError; ++step) {
    status = (*step)->GetProperty(kConverterProperty_InputSizeForOutputSize, ioSize, ioValue);
  }
  return status;
}

OSStatus ChainProperties::GetOutputSizeForInputSize(UInt32& ioSize, void* ioValue) {
  const auto& steps = mChain.AllSteps();
  OSStatus status = kNoError;
  for (auto step = steps.begin(); step != steps.end() && status == kNoError; ++step) {
    status = (*step)->GetProperty(kConverterProperty_OutputSizeForInputSize, ioSize, ioValue);
  }
  return status;
}

OSStatus ChainProperties::GetPrimeInfo(UInt32&, void* outValue) {
  bool isKnown = false;
  AudioConverterPrimeInfo sum{};
  for (const auto& step : mChain.AllSteps()) {
    if (!step->HasPrimeInfo()) continue;
    isKnown = true;
    AudioConverterPrimeInfo info{};
    UInt32 size = sizeof info;
    if (step->GetProperty(kConverterProperty_PrimeInfo, size, &info) != kNoError) continue;
    sum.leadingFrames += info.leadingFrames;
    sum.trailingFrames += info.trailingFrames;
  }
  return isKnown ? AnswerProperty(outValue, sum) : OSStatus{kConverterError_PropertyNotSupported};
}

OSStatus ChainProperties::DescribePrimeInfo(UInt32& ioSize, bool&) {
  const auto& steps = mChain.AllSteps();
  const bool isKnown = std::any_of(steps.begin(), steps.end(), [](const auto& step) { return step->HasPrimeInfo(); });
  if (!isKnown) ioSize = 0;
  return kNoError;
}

OSStatus ChainProperties::GetDitherBitDepth(UInt32& ioSize, void* outValue) {
  BufferedAudioConverter* ditherer = FirstStepWith(kConverterProperty_DitherBitDepth);
  return ditherer ? ditherer->GetProperty(kConverterProperty_DitherBitDepth, ioSize, outValue)
                  : OSStatus{kConverterError_PropertyNotSupported};
}

OSStatus ChainProperties::SetDitherBitDepth(UInt32 size, const void* value) {
  BufferedAudioConverter* ditherer = InMediaServer() ? FirstStepWith(kConverterProperty_DitherBitDepth) : nullptr;
  return ditherer ? ditherer->SetProperty(kConverterProperty_DitherBitDepth, size, value)
                  : OSStatus{kConverterError_PropertyNotSupported};
}

OSStatus ChainProperties::GetDitherAlgorithm(UInt32&, void* outValue) {
  return AnswerProperty(outValue, mChain.BuildSettings().ditherAlgorithm);
}

OSStatus ChainProperties::SetDitherAlgorithm(UInt32, const void* value) {
  if (!InMediaServer()) return kConverterError_PropertyNotSupported;
  return SetAndRebuild(mChain.BuildSettings().ditherAlgorithm, value);
}

OSStatus ChainProperties::GetDownmix(UInt32&, void* outValue) {
  return AnswerProperty(outValue, mChain.BuildSettings().downmix);
}

OSStatus ChainProperties::SetDownmixEnabled(UInt32, const void* value) {
  return SetAndRebuild(mChain.BuildSettings().downmix, value);
}

bool ChainProperties::HasPropertySettings() const {
  const auto& steps = mChain.AllSteps();
  return std::any_of(steps.begin(), steps.end(), [](const auto& step) { return step->HasPropertySettings(); });
}

OSStatus ChainProperties::DescribePropertySettings(UInt32& ioSize, bool& ioWritable) {
  ioWritable = HasPropertySettings();
  if (!ioWritable) ioSize = 0;
  return kNoError;
}

OSStatus ChainProperties::GetPropertySettings(UInt32& ioSize, void* outValue) {
  if (!HasPropertySettings()) {
    ioSize = 0;
    return AnswerProperty<QLArrayRef>(outValue, nullptr);
  }
  HvQLArray all;
  for (const auto& step : mChain.AllSteps()) {
    QLDictionaryRef settings = nullptr;
    if (step->HasPropertySettings() && step->GetPropertySettings(settings) == kNoError) all.AppendDictionary(settings);
    QLRelease(settings);
  }
  return AnswerProperty(outValue, QLRetain(all.Get()));
}

OSStatus ChainProperties::SetPropertySettings(UInt32, const void* value) {
  const HvQLArray all(*static_cast<const QLArrayRef*>(value), false, false);
  for (UInt32 i = 0; i < all.Size(); ++i) {
    QLDictionaryRef settings;
    QLStringRef name;
    if (!all.GetDictionary(i, settings) || !HvDictionary(settings).GetString("converter", name)) continue;
    for (const auto& step : mChain.AllSteps()) {
      if (!QLEqual(name, HvQLKey(step->ConverterName()))) continue;
      if (const OSStatus status = step->SetPropertySettings(settings); status != kNoError) return status;
      break;
    }
  }
  return kNoError;
}

OSStatus ChainProperties::GetInstrumentationData(UInt32& ioSize, void* outValue) {
  if (ioSize < sizeof(QLArrayRef)) return kConverterError_BadPropertySize;
  return AnswerProperty(outValue, mChain.CopyInstrumentationData());
}

OSStatus ChainProperties::SetInstrumentation(UInt32 size, const void* value) {
  if (size < sizeof(UInt32)) return kConverterError_BadPropertySize;
  mChain.EnableInstrumentation(*static_cast<const UInt32*>(value) != 0);
  return kNoError;
}

}  // namespace

OSStatus AudioConverterChain::GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  ChainProperties properties(*this);
  if (BufferedAudioConverter* step = properties.GetPropertyDelegate(propertyID)) {
    return step->GetPropertyInfo(propertyID, outSize, outWritable);
  }
  const auto* row = FindProperty(ChainProperties::kRows, propertyID);
  return row ? row->Info(properties, outSize, outWritable) : OSStatus{kConverterError_PropertyNotSupported};
}

OSStatus AudioConverterChain::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) {
  ChainProperties properties(*this);
  if (BufferedAudioConverter* step = properties.GetPropertyDelegate(propertyID)) {
    return step->GetProperty(propertyID, ioSize, outValue);
  }
  const auto* row = FindProperty(ChainProperties::kRows, propertyID);
  return row ? row->Get(properties, ioSize, outValue) : OSStatus{kConverterError_PropertyNotSupported};
}

OSStatus AudioConverterChain::SetProperty(UInt32 propertyID, UInt32 size, const void* value) {
  ChainProperties properties(*this);
  // The formats shape the chain, also when a codec can read them.
  const bool isFormat =
      propertyID == kConverterProperty_SourceFormat || propertyID == kConverterProperty_DestinationFormat;
  if (BufferedAudioConverter* step = isFormat ? nullptr : properties.GetPropertyDelegate(propertyID)) {
    return step->SetProperty(propertyID, size, value);
  }
  const auto* row = FindProperty(ChainProperties::kRows, propertyID);
  return row ? row->Set(properties, size, value) : OSStatus{kConverterError_PropertyNotSupported};
}
