/*
 * Answers property calls for a whole chain. Reading and asking for information go through Answer,
 * which picks who speaks: a step that claims the property, a row here marked kYes, the codec, or
 * any other row here. Setting tries a setter here first, since these hold what the chain is built
 * from. Setters that shape the chain store their value and then call Build, which replaces the
 * steps, so a pointer to a step must not be used after it. Errors are thrown on the way and become
 * a status in the three chain methods at the end.
 */
#include <algorithm>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "AudioConverter/AudioConverterChain.h"
#include "format/FormatInformation.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"

namespace {

enum class End { kInput, kOutput };

/// A property that only the codec knows.
struct CodecsProperty {
  UInt32 id;

  // These are the same three calls that a property row offers, so the generic bodies passed to
  // Answer work with either.
  PropertyInfo Info(CodecStep& codec) const { return codec.GetCodecPropertyInfo(id); }
  void Get(CodecStep& codec, UInt32& ioSize, void* outValue) const { codec.GetCodecProperty(id, ioSize, outValue); }
  void Set(CodecStep& codec, ByteSpan value) const { codec.SetCodecProperty(id, value); }
};

/// The properties of a chain: answered by one of its steps, or here from the settings that shape it.
class ChainProperties {
 public:
  using PropertyRow = ::PropertyRow<ChainProperties, ConverterPropertyRules>;

  explicit ChainProperties(AudioConverterChain& chain) : mChain(chain) {}

  /// Calls the body with whoever answers for the chain, and with the property there.
  template <class Body>
  void Answer(UInt32 id, Body&& body);

  static const PropertyRow* FindProperty(UInt32 id);

 private:
  using Self = ChainProperties;

  HvStreamBasicDescription FormatOf(End end) const {
    return end == End::kInput ? mChain.Formats().source : mChain.Formats().destination;
  }
  HvAudioChannelLayout& SavedLayout(End end) {
    return end == End::kInput ? mChain.Layouts().input : mChain.Layouts().output;
  }
  /// The step whose property is the chain's, or null.
  BufferedAudioConverter* StepForChain(UInt32 id) const;
  /// The first or the last step, leaving out the codec, that knows a property.
  BufferedAudioConverter* FirstStepWith(UInt32 id) const;
  BufferedAudioConverter* LastStepWith(UInt32 id) const;
  void SetAndRebuild(UInt32& setting, UInt32 value);

  template <End kEnd>
  AudioStreamBasicDescription GetFormat() const;
  template <End kEnd>
  void SetFormat(const AudioStreamBasicDescription& given);
  PropertyInfo DescribeFormat() const { return {sizeof(AudioStreamBasicDescription), false}; }

  template <End kEnd>
  HvAudioChannelLayout GetChannelLayout() {
    return ResolveLayout(kEnd);
  }
  template <End kEnd>
  void SetChannelLayout(ByteSpan value);
  HvAudioChannelLayout ResolveLayout(End end);
  std::optional<OSStatus> AskCodecForLayout(End end, HvAudioChannelLayout& outLayout) const;
  std::optional<OSStatus> OfferLayoutToCodec(End end, const AudioChannelLayout& layout, UInt32 size, UInt32 channels);

  BufferedAudioConverter* ReorderStep() const;
  std::vector<SInt32> GetChannelMap() const;
  void SetChannelMap(std::span<const SInt32> map);

  void RequireEncoder() const;
  UInt32 GetBitDepthHint() const;
  void SetBitDepthHint(UInt32 bits);
  PropertyInfo DescribeBitDepthHint() const;
  void AskInputSize(UInt32& ioBytes) const;
  void AskOutputSize(UInt32& ioBytes) const;
  bool HasPrimeInfo() const;
  AudioConverterPrimeInfo GetPrimeInfo() const;
  // Without a step that has such frames the size is 0 and the call still succeeds, whereas
  // GetPrimeInfo throws.
  PropertyInfo DescribePrimeInfo() const {
    return {HasPrimeInfo() ? UInt32{sizeof(AudioConverterPrimeInfo)} : 0, false};
  }

  UInt32 GetDitherBitDepth() const;
  void SetDitherBitDepth(UInt32 bits);
  UInt32 GetDitherAlgorithm() const { return mChain.BuildSettings().ditherAlgorithm; }
  void SetDitherAlgorithm(UInt32 algorithm);
  UInt32 GetDownmix() const { return mChain.BuildSettings().downmix; }
  void SetDownmix(UInt32 downmix) { SetAndRebuild(mChain.BuildSettings().downmix, downmix); }
  bool HasPropertySettings() const;
  std::optional<QLRef> GetPropertySettings() const;
  void SetPropertySettings(QLArrayRef settings);
  PropertyInfo DescribePropertySettings() const;
  UInt32 GetZero() const { return 0; }
  QLRef GetInstrumentationData() const { return mChain.CopyInstrumentationData(); }
  void SetInstrumentation(UInt32 on) { mChain.EnableInstrumentation(on != 0); }
  // Properties described by this can be read or set, but asking for their size fails as if they
  // were unknown.
  PropertyInfo DescribeNothing() const { Throw(kConverterError_PropertyNotSupported); }

  AudioConverterChain& mChain;
};

const ChainProperties::PropertyRow* ChainProperties::FindProperty(UInt32 id) {
  // Asked before a codec that has such a property, too.
  constexpr ConverterPropertyRules kBeforeCodec{PropertyRoom::kWholeItems, ForChain::kYes};
  // The mark kYes puts a row before the codec in Answer; other rows get their turn only when the
  // codec does not support the property. A row without a setter leaves setting to whoever Answer
  // finds.
  static constexpr PropertyRow kProperties[] = {
      Property<&Self::GetFormat<End::kInput>, &Self::SetFormat<End::kInput>, &Self::DescribeFormat>(
          kConverterProperty_SourceFormat),
      Property<&Self::GetFormat<End::kOutput>, &Self::SetFormat<End::kOutput>, &Self::DescribeFormat>(
          kConverterProperty_DestinationFormat),
      Property<&Self::GetChannelLayout<End::kInput>, &Self::SetChannelLayout<End::kInput>>(
          kConverterProperty_InputChannelLayout, kBeforeCodec),
      Property<&Self::GetChannelLayout<End::kOutput>, &Self::SetChannelLayout<End::kOutput>>(
          kConverterProperty_OutputChannelLayout, kBeforeCodec),
      Property<&Self::GetChannelMap, &Self::SetChannelMap>(kConverterProperty_ChannelMap, {.forChain = ForChain::kYes}),
      Property<&Self::GetBitDepthHint, &Self::SetBitDepthHint, &Self::DescribeBitDepthHint>(
          kConverterProperty_BitDepthHint),
      Property<&Self::AskInputSize>(kConverterProperty_InputSizeForOutputSize),
      Property<&Self::AskOutputSize>(kConverterProperty_OutputSizeForInputSize),
      Property<&Self::GetPrimeInfo, nullptr, &Self::DescribePrimeInfo>(kConverterProperty_PrimeInfo),
      Property<&Self::GetDitherBitDepth, &Self::SetDitherBitDepth>(kConverterProperty_DitherBitDepth),
      Property<&Self::GetDitherAlgorithm, &Self::SetDitherAlgorithm>(kConverterProperty_DitherAlgorithm),
      Property<&Self::GetDownmix, &Self::SetDownmix>(kConverterProperty_Downmix),
      Property<&Self::GetPropertySettings, &Self::SetPropertySettings, &Self::DescribePropertySettings>(
          kConverterProperty_Settings),
      Property<&Self::GetZero, nullptr, &Self::DescribeNothing>(FourCC("sknk")),
      Property<&Self::GetInstrumentationData, nullptr, &Self::DescribeNothing>(FourCC("$ind"), {PropertyRoom::kEnough}),
      Property<nullptr, &Self::SetInstrumentation, &Self::DescribeNothing>(FourCC("$ins"), {PropertyRoom::kEnough}),
  };
  return ::FindProperty(kProperties, id);
}

BufferedAudioConverter* ChainProperties::FirstStepWith(UInt32 id) const {
  for (const auto& step : mChain.AllSteps()) {
    // A codec that knows the property is passed over here, so callers reach the linear-PCM side of
    // the chain.
    if (step.get() != mChain.Codec() && step->FindProperty(id)) return step.get();
  }
  return nullptr;
}

BufferedAudioConverter* ChainProperties::LastStepWith(UInt32 id) const {
  BufferedAudioConverter* last = nullptr;
  for (const auto& step : mChain.AllSteps()) {
    if (step.get() != mChain.Codec() && step->FindProperty(id)) last = step.get();
  }
  return last;
}

BufferedAudioConverter* ChainProperties::StepForChain(UInt32 id) const {
  // For the channel map the rules in the steps' rows are not asked, because the step that speaks
  // depends on the channel counts at the two ends.
  if (id == kConverterProperty_ChannelMap) return ReorderStep();
  const auto& steps = mChain.AllSteps();
  for (const auto& step : steps) {
    const auto* property = step->FindProperty(id);
    const ForChain forChain = property ? property->rules.forChain : ForChain::kNo;
    // The same row can occur in several steps, and the position decides. In a chain of three
    // constant-size steps, the minimum input size comes from the first and the minimum output size
    // from the last, while the middle one is passed over for both. A single step is first and last
    // at once. The codec takes part here like any other step.
    if (forChain == ForChain::kYes || (forChain == ForChain::kFromFirstStep && step == steps.front()) ||
        (forChain == ForChain::kFromLastStep && step == steps.back())) {
      return step.get();
    }
  }
  return nullptr;
}

template <class Body>
void ChainProperties::Answer(UInt32 id, Body&& body) {
  const PropertyRow* own = FindProperty(id);
  CodecStep* codec = mChain.Codec();
  if (BufferedAudioConverter* step = StepForChain(id)) {
    body(*step, *step->FindProperty(id));
  } else if (own && own->rules.forChain == ForChain::kYes) {
    body(*this, *own);
  } else if (codec && codec->CodecSupportsProperty(id)) {
    // A row in the codec step's own table comes before the plain call to the codec. Without such a
    // row the id is passed on as it is, so a codec's private properties need no entry in a table.
    const auto* property = codec->FindProperty(id);
    property ? body(*codec, *property) : body(*codec, CodecsProperty{id});
  } else if (own) {
    body(*this, *own);
  } else {
    Throw(kConverterError_PropertyNotSupported);
  }
}

void ChainProperties::SetAndRebuild(UInt32& setting, UInt32 value) {
  // The value is stored first because Build reads it. An unchanged value keeps the steps, and with
  // them the stream so far.
  if (std::exchange(setting, value) != value) mChain.Build();
}

template <End kEnd>
AudioStreamBasicDescription ChainProperties::GetFormat() const {
  // The formats are read from the steps at the ends, not from the chain's own pair, so a chain
  // whose last build failed has no answer.
  const auto& steps = mChain.AllSteps();
  if (steps.empty()) Throw(kConverterError_Unspecified);
  return kEnd == End::kInput ? steps.front()->Source() : steps.back()->Destination();
}

template <End kEnd>
void ChainProperties::SetFormat(const AudioStreamBasicDescription& given) {
  const HvStreamBasicDescription format = CheckedFormat(given);
  // Only one linear-PCM format can take the place of another; an end with encoded data keeps its
  // format.
  if (!format.IsPCM() || !FormatOf(kEnd).IsPCM()) Throw(kParameterError);
  // The saved layout described the channels of the old format, so it is dropped before the build,
  // even if the new format has as many.
  SavedLayout(kEnd) = HvAudioChannelLayout();
  kEnd == End::kInput ? mChain.SetSourceFormat(format) : mChain.SetDestinationFormat(format);
  mChain.Build();
}

/// What the codec knows about an end: its own layout there, or the one that it passes through. Nothing without a codec
/// that could know.
std::optional<OSStatus> ChainProperties::AskCodecForLayout(End end, HvAudioChannelLayout& outLayout) const {
  CodecStep* codec = mChain.Codec();
  // An empty result means that the codec has no say and the saved layout counts. A status means
  // that it was asked, even if it failed, and ResolveLayout treats the two differently.
  if (!codec) return std::nullopt;
  if (end == End::kInput) {
    if (codec->IsDecoding()) return codec->GetInputLayout(outLayout);
    // Only as the first step does the codec touch this end directly. With a step before it the
    // channels could have been mixed or reordered, and its layout would say nothing about the
    // chain's input. The output end below mirrors this with the last step.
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
  // A failed answer from the codec is not an error yet, nor is a layout without channels. Both
  // lead on to the other end.
  if (answer.value_or(kNoError) == kNoError && layout.NumberChannels() != 0) return layout;

  const End other = end == End::kInput ? End::kOutput : End::kInput;
  const std::optional<OSStatus> otherAnswer = AskCodecForLayout(other, layout);
  if (!otherAnswer) layout = SavedLayout(other);
  // There is no further place to look, so this time the codec's error is the caller's.
  ThrowIfError(otherAnswer.value_or(kNoError));
  const UInt32 channels = layout.NumberChannels();
  // With 2 channels at both ends, a layout known only for the output also answers for the input.
  // With 6 in and 2 out it does not fit, and the call throws.
  if (channels == 0 || channels != FormatOf(end).channelsPerFrame) Throw(kConverterError_FormatNotSupported);
  return layout;
}

/// The codec takes the layout of its own side, and that of the chain's other end when it passes the channels through.
std::optional<OSStatus> ChainProperties::OfferLayoutToCodec(End end, const AudioChannelLayout& layout, UInt32 size,
                                                            UInt32 channels) {
  CodecStep* codec = mChain.Codec();
  if (!codec) return std::nullopt;
  // The codec is offered a layout only if the channel count matches the side that would take it.
  // Otherwise the result is empty and SetChannelLayout saves the layout for the build: a layout of
  // 6 channels never reaches a codec with 2 on both sides.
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
void ChainProperties::SetChannelLayout(ByteSpan value) {
  // An empty value takes the saved layout back. This must come before the checks below, which need
  // data to read.
  if (value.empty()) {
    SavedLayout(kEnd) = HvAudioChannelLayout();
    return mChain.Build();
  }
  // A layout has a variable length, so the size is checked before the bytes are read as one.
  if (!IsWholeChannelLayout(value.data(), value.size())) Throw(kConverterError_BadPropertySize);
  const auto& layout = *reinterpret_cast<const AudioChannelLayout*>(value.data());
  const UInt32 channels = AudioFormatProperty_NumberOfChannelsForLayout(layout);
  if (channels != FormatOf(kEnd).channelsPerFrame) Throw(kParameterError);
  // The test is whether the codec was asked, not whether it agreed. If it refuses, its status is
  // thrown, and neither the saved layout nor the steps change.
  if (const auto taken = OfferLayoutToCodec(kEnd, layout, static_cast<UInt32>(value.size()), channels)) {
    ThrowIfError(*taken);
  } else {
    SavedLayout(kEnd) = &layout;
  }
  mChain.Build();
}

/// With fewer channels to come they are chosen at the start of the chain, otherwise at its end.
BufferedAudioConverter* ChainProperties::ReorderStep() const {
  // From 6 channels to 2 the first reordering step counts. From 2 to 6, or from 2 to 2, it is the
  // last one.
  const StreamDescPair& formats = mChain.Formats();
  return formats.source.channelsPerFrame > formats.destination.channelsPerFrame
             ? FirstStepWith(kConverterProperty_ChannelMap)
             : LastStepWith(kConverterProperty_ChannelMap);
}

std::vector<SInt32> ChainProperties::GetChannelMap() const {
  std::vector<SInt32> map(mChain.Formats().destination.channelsPerFrame);
  if (BufferedAudioConverter* step = ReorderStep()) {
    UInt32 size = static_cast<UInt32>(map.size() * sizeof map[0]);
    step->FindProperty(kConverterProperty_ChannelMap)->Get(*step, size, map.data());
  } else {
    // Without a reordering step each output channel takes the input channel of the same number, so
    // 3 channels read as 0, 1, 2.
    std::iota(map.begin(), map.end(), 0);
  }
  return map;
}

void ChainProperties::SetChannelMap(std::span<const SInt32> map) {
  ChainBuildSettings& settings = mChain.BuildSettings();
  // Mixing and mapping exclude each other, so the map is refused while a downmix is set.
  if (settings.downmix != 0) Throw(kConverterError_OperationNotSupported);

  if (BufferedAudioConverter* step = ReorderStep()) {
    step->FindProperty(kConverterProperty_ChannelMap)->Set(*step, property_table::BytesOf(map));
    // A step that is already there takes the map without a new build. The settings get what the
    // step now reports, so that the next build starts from the same map.
    settings.channelMap = GetChannelMap();
    return;
  }

  // No step is there to check the map, so it is checked here before it can reach the settings.
  if (map.size() != mChain.Formats().destination.channelsPerFrame) Throw(kConverterError_BadPropertySize);
  const auto inputs = static_cast<SInt32>(mChain.Formats().source.channelsPerFrame);
  // With 2 input channels the entries -1, 0 and 1 are allowed, and 2 is not.
  if (std::any_of(map.begin(), map.end(), [=](SInt32 input) { return input < -1 || input >= inputs; })) {
    Throw(kParameterError);
  }
  // With no reordering step GetChannelMap gives the plain order, so asking for that order changes
  // nothing and needs no build.
  if (std::ranges::equal(map, GetChannelMap())) return;
  settings.channelMap.assign(map.begin(), map.end());
  mChain.Build();
}

void ChainProperties::RequireEncoder() const {
  if (!mChain.Codec() || !mChain.Codec()->IsEncoding()) Throw(kConverterError_PropertyNotSupported);
}

UInt32 ChainProperties::GetBitDepthHint() const {
  RequireEncoder();
  return mChain.BuildSettings().bitDepthHint;
}

void ChainProperties::SetBitDepthHint(UInt32 bits) {
  RequireEncoder();
  // Unlike SetAndRebuild, this builds anew even when the value is the same.
  mChain.BuildSettings().bitDepthHint = bits;
  // It is a hint: what comes of it is not the caller's failure.
  CatchStatus(kMemoryFullError, kMemoryFullError, [this] { return mChain.Build(), kNoError; });
}

PropertyInfo ChainProperties::DescribeBitDepthHint() const {
  RequireEncoder();
  return {sizeof(UInt32), true};
}

void ChainProperties::AskInputSize(UInt32& ioBytes) const {
  const auto& steps = mChain.AllSteps();
  // The walk goes from the end to the start, as the input that one step needs is the output that
  // the step before must give. With steps of 4 to 2 and then 2 to 6 bytes per packet, 600 bytes of
  // output need 200 between the steps and 400 at the start.
  for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
    ioBytes = (*step)->AskProperty(kConverterProperty_InputSizeForOutputSize, ioBytes);
  }
}

void ChainProperties::AskOutputSize(UInt32& ioBytes) const {
  // Here each step's output is the next one's input, so the order is that of the chain: the 400
  // bytes of the example above become 200, then 600.
  for (const auto& step : mChain.AllSteps()) {
    ioBytes = step->AskProperty(kConverterProperty_OutputSizeForInputSize, ioBytes);
  }
}

bool ChainProperties::HasPrimeInfo() const {
  const auto& steps = mChain.AllSteps();
  return std::any_of(steps.begin(), steps.end(), [](const auto& step) { return step->HasPrimeInfo(); });
}

AudioConverterPrimeInfo ChainProperties::GetPrimeInfo() const {
  if (!HasPrimeInfo()) Throw(kConverterError_PropertyNotSupported);
  AudioConverterPrimeInfo sum{};
  for (const auto& step : mChain.AllSteps()) {
    if (!step->HasPrimeInfo()) continue;
    try {
      // The call can throw, and it comes before both additions, so a step that fails adds nothing
      // at all. Steps with 10 and 5 leading frames give 15.
      const auto info = step->AskProperty<AudioConverterPrimeInfo>(kConverterProperty_PrimeInfo);
      sum.leadingFrames += info.leadingFrames;
      sum.trailingFrames += info.trailingFrames;
    } catch (OSStatus) {
      // Not every codec knows.
    }
  }
  return sum;
}

UInt32 ChainProperties::GetDitherBitDepth() const {
  BufferedAudioConverter* ditherer = FirstStepWith(kConverterProperty_DitherBitDepth);
  if (!ditherer) Throw(kConverterError_PropertyNotSupported);
  return ditherer->AskProperty<UInt32>(kConverterProperty_DitherBitDepth);
}

void ChainProperties::SetDitherBitDepth(UInt32 bits) {
  // Outside the media server the step is treated as if there were none, so the caller gets the
  // same error in both cases. Reading the depth has no such limit.
  BufferedAudioConverter* ditherer = InMediaServer() ? FirstStepWith(kConverterProperty_DitherBitDepth) : nullptr;
  if (!ditherer) Throw(kConverterError_PropertyNotSupported);
  // The depth goes straight to the step in place, with no new build, whereas the algorithm below
  // is a build setting.
  ditherer->FindProperty(kConverterProperty_DitherBitDepth)->Set(*ditherer, property_table::BytesOf(bits));
}

void ChainProperties::SetDitherAlgorithm(UInt32 algorithm) {
  if (!InMediaServer()) Throw(kConverterError_PropertyNotSupported);
  SetAndRebuild(mChain.BuildSettings().ditherAlgorithm, algorithm);
}

bool ChainProperties::HasPropertySettings() const {
  const auto& steps = mChain.AllSteps();
  return std::any_of(steps.begin(), steps.end(), [](const auto& step) { return step->HasPropertySettings(); });
}

PropertyInfo ChainProperties::DescribePropertySettings() const {
  const bool isThere = HasPropertySettings();
  return {isThere ? UInt32{sizeof(QLArrayRef)} : 0, isThere};
}

std::optional<QLRef> ChainProperties::GetPropertySettings() const {
  if (!HasPropertySettings()) return std::nullopt;
  HvQLArray all;
  for (const auto& step : mChain.AllSteps()) {
    if (!step->HasPropertySettings()) continue;
    try {
      // Dictionaries are added in the order of the steps. One that cannot be had is left out, and
      // the others still reach the caller.
      all.AppendDictionary(step->GetPropertySettings());
    } catch (OSStatus) {
      // The panel shows the other steps.
    }
  }
  // The local array gives up its hold when this method returns, so the result needs a reference of
  // its own.
  return QLRef::Retain(all.Get());
}

void ChainProperties::SetPropertySettings(QLArrayRef settings) {
  const HvQLArray all(settings, false, false);
  for (UInt32 i = 0; i < all.Size(); ++i) {
    QLDictionaryRef ofStep;
    QLStringRef name;
    // An entry that is no dictionary or names no converter is skipped without an error, as is a
    // name that no step has.
    if (!all.GetDictionary(i, ofStep) || !HvDictionary(ofStep).GetString("converter", name)) continue;
    for (const auto& step : mChain.AllSteps()) {
      if (!QLEqual(name, HvQLKey(step->ConverterName()))) continue;
      // The loop is still walking over the steps here. A step that needs another build must
      // therefore ask with RebuildAfterCall, since Build would replace the list under way.
      step->SetPropertySettings(ofStep);
      break;
    }
  }
}

}  // namespace

OSStatus AudioConverterChain::GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  // A call that fails leaves the size at 0. The writable flag is written only on success.
  if (outSize) *outSize = 0;
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&] {
    // The owner may be a step, the codec or ChainProperties itself, each with its own kind of
    // property, which is why the body is generic.
    ChainProperties(*this).Answer(propertyID, [&](auto& owner, const auto& property) {
      const PropertyInfo info = property.Info(owner);
      if (outSize) *outSize = info.size;
      if (outWritable) *outWritable = info.writable;
    });
    return kNoError;
  });
}

OSStatus AudioConverterChain::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) {
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&] {
    ChainProperties(*this).Answer(propertyID,
                                  [&](auto& owner, const auto& property) { property.Get(owner, ioSize, outValue); });
    return kNoError;
  });
}

OSStatus AudioConverterChain::SetProperty(UInt32 propertyID, UInt32 size, const void* value) {
  // A size of 0 makes an empty span, which the channel layouts take as a wish to clear them.
  const ByteSpan bytes(static_cast<const UInt8*>(value), size);
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&] {
    ChainProperties properties(*this);
    // What shapes the chain is set here, also when a step can read it.
    const auto* own = ChainProperties::FindProperty(propertyID);
    // The prime information, for example, has a row here but no setter, so setting it goes on to a
    // step or the codec.
    if (own && own->set) {
      own->Set(properties, bytes);
    } else {
      properties.Answer(propertyID, [&](auto& owner, const auto& property) { property.Set(owner, bytes); });
    }
    // By now the step's setter has returned, so the step can be destroyed. Inside the same guard,
    // a failed build becomes the status of this call.
    if (mMustRebuild) Build();
    return kNoError;
  });
}
