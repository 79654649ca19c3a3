#include <algorithm>
#include <cstring>
#include <type_traits>

#include "AudioConverter/AudioConverterChain.h"
#include "AudioConverter/CodecConverter.h"
#include "format/FormatInformation.h"
#include "utility/HvQLCollections.h"
#include "utility/XLog.h"

namespace {

constexpr OSStatus kNotSupported = kConverterError_PropertyNotSupported;

/// Properties that say how the codec works, not what it makes: it goes on when they change.
bool LeavesCodecRunning(UInt32 propertyID) {
  return propertyID >> 24 == '^' || propertyID == FourCC("abtd") || propertyID == FourCC("cpec") ||
         propertyID == FourCC("powr");
}

}  // namespace

const PropertyRow<CodecConverter> CodecConverter::kProperties[] = {
    {kConverterProperty_SourceFormat, sizeof(AudioStreamBasicDescription), &Self::GetSourceFormat},
    {kConverterProperty_DestinationFormat, sizeof(AudioStreamBasicDescription), &Self::GetDestinationFormat},
    {kConverterProperty_ApplicableBitRates, 0, &Self::GetOfEncoder<kCodecProperty_ApplicableBitRates>, nullptr,
     &Self::DescribeOfEncoder<kCodecProperty_ApplicableBitRates>},
    {kConverterProperty_AvailableBitRates, 0, &Self::GetOfEncoder<kCodecProperty_AvailableBitRates>, nullptr,
     &Self::DescribeOfEncoder<kCodecProperty_AvailableBitRates>},
    {kConverterProperty_ApplicableSampleRates, 0, &Self::GetOfEncoder<kCodecProperty_ApplicableOutputRates>, nullptr,
     &Self::DescribeOfEncoder<kCodecProperty_ApplicableOutputRates>},
    {kConverterProperty_AvailableSampleRates, 0, &Self::GetOfEncoder<kCodecProperty_AvailableOutputRates>, nullptr,
     &Self::DescribeOfEncoder<kCodecProperty_AvailableOutputRates>},
    {kConverterProperty_AvailableChannelLayouts, 0, &Self::GetOfEncoder<kCodecProperty_AvailableOutputLayouts>, nullptr,
     &Self::DescribeOfEncoder<kCodecProperty_AvailableOutputLayouts>},
    {kConverterProperty_EncoderSampleRate, sizeof(Float64), &Self::GetEncoderSampleRate, &Self::SetEncoderSampleRate,
     &Self::DescribeEncoderSampleRate},
    {kConverterProperty_BitRate, sizeof(UInt32), &Self::GetOfCodec<kCodecProperty_BitRate>, &Self::SetBitRate,
     &Self::DescribeOfCodec<kCodecProperty_BitRate>},
    {kConverterProperty_CodecQuality, sizeof(UInt32), &Self::GetOfCodec<kCodecProperty_Quality>, &Self::SetCodecQuality,
     &Self::DescribeOfCodec<kCodecProperty_Quality>},
    {kConverterProperty_EncoderCookie, 0, &Self::GetOfEncoder<kCodecProperty_MagicCookie>, &Self::SetEncoderCookie,
     &Self::DescribeOfEncoder<kCodecProperty_MagicCookie>},
    {kConverterProperty_DecoderCookie, 0, &Self::GetOfCodec<kConverterProperty_DecoderCookie>, &Self::SetDecoderCookie,
     &Self::DescribeOfCodec<kConverterProperty_DecoderCookie>},
    {kConverterProperty_FormatList, 0, &Self::GetFormatList, nullptr, &Self::DescribeFormatList},
    {kConverterProperty_MinimumInputSize, sizeof(UInt32), &Self::GetMinimumInputSize},
    {kConverterProperty_MaximumInputSize, sizeof(UInt32), &Self::GetMaximumInputSize},
    {kConverterProperty_MaximumInputPacketSize, sizeof(UInt32), &Self::GetMaximumInputPacketSize},
    {kConverterProperty_MaximumOutputPacketSize, sizeof(UInt32), &Self::GetMaximumOutputPacketSize},
    {kConverterProperty_PrimeInfo, 0, &Self::GetPrimeInfo, &Self::SetPrimeInfo, &Self::DescribePrimeInfo},
};

bool CodecConverter::CodecSupportsProperty(UInt32 propertyID) {
  return mCodec && AudioCodecGetPropertyInfo(mCodec.get(), propertyID, nullptr, nullptr) == kNoError;
}

OSStatus CodecConverter::GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  return CatchStatus(kConverterError_Unspecified, kConverterError_Unspecified, [&]() -> OSStatus {
    if (const auto* row = FindProperty(kProperties, propertyID)) return row->Info(*this, outSize, outWritable);
    if (!CodecSupportsProperty(propertyID)) return kNotSupported;
    return AudioCodecGetPropertyInfo(mCodec.get(), propertyID, outSize, outWritable);
  });
}

OSStatus CodecConverter::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) {
  return CatchStatus(kConverterError_Unspecified, kConverterError_Unspecified, [&]() -> OSStatus {
    if (const auto* row = FindProperty(kProperties, propertyID)) return row->Get(*this, ioSize, outValue);
    if (!CodecSupportsProperty(propertyID)) return kNotSupported;
    if (!LeavesCodecRunning(propertyID)) CheckInitialize();
    return AudioCodecGetProperty(mCodec.get(), propertyID, &ioSize, outValue);
  });
}

OSStatus CodecConverter::SetProperty(UInt32 propertyID, UInt32 size, const void* value) {
  return CatchStatus(kConverterError_Unspecified, kConverterError_Unspecified, [&]() -> OSStatus {
    if (const auto* row = FindProperty(kProperties, propertyID)) return row->Set(*this, size, value);
    if (!CodecSupportsProperty(propertyID)) return kNotSupported;
    if (LeavesCodecRunning(propertyID)) return AudioCodecSetProperty(mCodec.get(), propertyID, size, value);
    CheckUninitialize();
    const OSStatus status = AudioCodecSetProperty(mCodec.get(), propertyID, size, value);
    if (status == kNoError) CheckInitialize();
    return status;
  });
}

template <UInt32 kCodecProperty>
OSStatus CodecConverter::GetOfCodec(UInt32& ioSize, void* outValue) {
  if (!CodecSupportsProperty(kCodecProperty)) return kNotSupported;
  CheckInitialize();
  return AudioCodecGetProperty(mCodec.get(), kCodecProperty, &ioSize, outValue);
}

template <UInt32 kCodecProperty>
OSStatus CodecConverter::DescribeOfCodec(UInt32& ioSize, bool& ioWritable) {
  UInt8 writable = false;
  const OSStatus status = AudioCodecGetPropertyInfo(mCodec.get(), kCodecProperty, &ioSize, &writable);
  ioWritable = writable;
  return status == kCodecError_UnknownProperty ? OSStatus{kNotSupported} : status;
}

template <UInt32 kCodecProperty>
OSStatus CodecConverter::GetOfEncoder(UInt32& ioSize, void* outValue) {
  if (!IsEncoding()) return kNotSupported;
  CheckInitialize();
  UInt32 size = 0;
  bool writable;
  if (const OSStatus status = DescribeOfCodec<kCodecProperty>(size, writable); status != kNoError) return status;
  const bool isCookie = kCodecProperty == kCodecProperty_MagicCookie;
  if (isCookie ? ioSize < size : ioSize != size) return kConverterError_BadPropertySize;
  return AudioCodecGetProperty(mCodec.get(), kCodecProperty, &ioSize, outValue);
}

template <UInt32 kCodecProperty>
OSStatus CodecConverter::DescribeOfEncoder(UInt32& ioSize, bool& ioWritable) {
  return IsEncoding() ? DescribeOfCodec<kCodecProperty>(ioSize, ioWritable) : OSStatus{kNotSupported};
}

OSStatus CodecConverter::GetSourceFormat(UInt32&, void* outValue) {
  CheckInitialize();
  return AnswerProperty<AudioStreamBasicDescription>(outValue, IsEncoding() ? Chain().Formats().source : Source());
}

OSStatus CodecConverter::GetDestinationFormat(UInt32&, void* outValue) {
  CheckInitialize();
  return AnswerProperty<AudioStreamBasicDescription>(outValue,
                                                     IsDecoding() ? Chain().Formats().destination : Destination());
}

/// The rate that the encoder works at now may be another one than before.
void CodecConverter::TakeOverSampleRate() {
  const Float64 rate = Ask<Float64>(kCodecProperty_CurrentOutputRate, 0);
  if (rate == 0) return;
  mFormats.destination.sampleRate = rate;
  Chain().SetDestinationFormat(Destination());
}

OSStatus CodecConverter::GetEncoderSampleRate(UInt32&, void* outValue) {
  if (!IsEncoding()) return kNotSupported;
  CheckInitialize();
  if (Ask<UInt32>(kCodecProperty_IndependentInputRate, 0) == 0) return kConverterError_OperationNotSupported;
  const bool isOpen = Ask<UInt32>(kCodecProperty_ChoosesOutputRate, 0) != 0;
  return AnswerProperty(outValue, isOpen ? 0.0 : Ask<Float64>(kCodecProperty_CurrentOutputRate));
}

OSStatus CodecConverter::SetEncoderSampleRate(UInt32 size, const void* value) {
  if (!IsEncoding()) return kNotSupported;
  if (Ask<UInt32>(kCodecProperty_IndependentInputRate, 0) == 0) return kConverterError_OperationNotSupported;
  CheckUninitialize();
  ThrowIfError(AudioCodecSetProperty(mCodec.get(), kCodecProperty_CurrentOutputRate, size, value));
  CheckInitialize();
  TakeOverSampleRate();
  return kNoError;
}

OSStatus CodecConverter::DescribeEncoderSampleRate(UInt32&, bool& ioWritable) {
  if (!IsEncoding() || Ask<UInt32>(kCodecProperty_IndependentInputRate, 0) == 0) return kNotSupported;
  UInt32 size;
  return DescribeOfCodec<kCodecProperty_CurrentOutputRate>(size, ioWritable);
}

OSStatus CodecConverter::SetBitRate(UInt32 size, const void* value) {
  if (!IsEncoding()) return kNotSupported;
  CheckUninitialize();
  ThrowIfError(AudioCodecSetProperty(mCodec.get(), kCodecProperty_BitRate, size, value));
  CheckInitialize();
  TakeOverSampleRate();
  return kNoError;
}

OSStatus CodecConverter::SetCodecQuality(UInt32 size, const void* value) {
  CheckUninitialize();
  const OSStatus status = AudioCodecSetProperty(mCodec.get(), kCodecProperty_Quality, size, value);
  CheckInitialize();
  return status;
}

OSStatus CodecConverter::SetEncoderCookie(UInt32 size, const void* value) {
  if (!IsEncoding()) return kNotSupported;
  CheckUninitialize();
  CheckInitialize(value, size);
  return kNoError;
}

OSStatus CodecConverter::SetDecoderCookie(UInt32 size, const void* value) {
  if (!IsDecoding()) return kNotSupported;
  const HvStreamBasicDescription before = Destination();
  CheckUninitialize();
  CheckInitialize(value, size);
  Chain().SetSourceFormat(Source());
  if (Destination().IsEqual(before, false)) return kNoError;
  return Chain().RebuildConverterChain();  // which deletes this step
}

OSStatus CodecConverter::GetFormatList(UInt32& ioSize, void* outValue) {
  if (!IsEncoding()) return kNotSupported;
  if (ioSize < sizeof(AudioFormatListItem)) return kConverterError_BadPropertySize;
  CheckInitialize();
  const std::vector<UInt8> cookie = AskMagicCookie();
  std::vector<AudioFormatListItem> items;
  try {
    items = GetFormatListFromCodec(mCodec.get(), {Destination(), cookie.data(), static_cast<UInt32>(cookie.size())});
  } catch (OSStatus) {
  }
  if (items.empty()) items = {{Destination(), kChannelLayoutTag_Unknown | Destination().channelsPerFrame}};
  const size_t count = std::min(items.size(), ioSize / sizeof items[0]);
  ioSize = static_cast<UInt32>(count * sizeof items[0]);
  std::memcpy(outValue, items.data(), ioSize);
  return kNoError;
}

OSStatus CodecConverter::DescribeFormatList(UInt32& ioSize, bool&) {
  if (!IsEncoding()) return kNotSupported;
  if (AudioCodecGetPropertyInfo(mCodec.get(), kCodecProperty_FormatList, &ioSize, nullptr) != kNoError) {
    ioSize = sizeof(AudioFormatListItem);
  }
  return kNoError;
}

OSStatus CodecConverter::GetMaximumInputSize(UInt32&, void* outValue) {
  CheckInitialize();
  return AnswerProperty(outValue, mInputBufferSize);
}

OSStatus CodecConverter::GetMaximumInputPacketSize(UInt32&, void* outValue) {
  CheckInitialize();
  return AnswerProperty(outValue, IsDecoding() ? mMaximumPacketSize : Source().bytesPerPacket);
}

OSStatus CodecConverter::GetMaximumOutputPacketSize(UInt32&, void* outValue) {
  CheckInitialize();
  return AnswerProperty(outValue, IsEncoding() ? mMaximumPacketSize : Destination().bytesPerPacket);
}

OSStatus CodecConverter::GetPrimeInfo(UInt32& ioSize, void* outValue) {
  if (!IsDecoding() || !mPrimeInfo) return GetOfCodec<kCodecProperty_PrimeInfo>(ioSize, outValue);
  if (ioSize != sizeof *mPrimeInfo) return kConverterError_BadPropertySize;
  return AnswerProperty(outValue, *mPrimeInfo);
}

/// The leading frames are dropped here, the trailing ones by the codec, which alone knows where the last packet ends.
OSStatus CodecConverter::SetPrimeInfo(UInt32 size, const void* value) {
  if (size != sizeof(AudioConverterPrimeInfo)) return kParameterError;
  if (!IsDecoding() || !CodecSupportsProperty(kCodecProperty_PrimeInfo)) return kNoError;
  AudioConverterPrimeInfo info;
  std::memcpy(&info, value, sizeof info);
  mPrimeInfo = info;
  mFramesToSkip = info.leadingFrames;
  CheckUninitialize();
  info.leadingFrames = 0;
  AudioCodecSetProperty(mCodec.get(), kCodecProperty_PrimeInfo, sizeof info, &info);
  CheckInitialize();
  return kNoError;
}

OSStatus CodecConverter::DescribePrimeInfo(UInt32& ioSize, bool& ioWritable) {
  ioSize = sizeof(AudioConverterPrimeInfo);
  return IsDecoding() ? OSStatus{kNoError} : DescribeOfCodec<kCodecProperty_PrimeInfo>(ioSize, ioWritable);
}

/// A layout that the codec does not want is kept here, so that the linear-PCM steps honour it.
OSStatus CodecConverter::SetLayout(const End& end, const End& other, const AudioChannelLayout& layout, UInt32 size,
                                   UInt32 channels) {
  if (channels != end.format.channelsPerFrame) {
    XLog::Log(4, "client is setting a channel layout that is incompatible with the codec %s format.  %d != %d",
              end.name, static_cast<int>(channels), static_cast<int>(end.format.channelsPerFrame));
    return kNoError;
  }
  const auto set = [&](UInt32 propertyID) {
    CheckUninitialize();
    return AudioCodecSetProperty(mCodec.get(), propertyID, size, &layout);
  };
  UInt8 isWritable = false;
  OSStatus status = AudioCodecGetPropertyInfo(mCodec.get(), end.layoutProperty, nullptr, &isWritable);
  if (status == kNoError && isWritable) status = set(end.layoutProperty);
  if (status == kCodecError_BadData) return status;
  if (status == kNoError || status == kCodecError_Refused || status == kCodecError_UnknownProperty) {
    isWritable = false;
    if (other.format.channelsPerFrame == channels &&
        AudioCodecGetPropertyInfo(mCodec.get(), other.layoutProperty, nullptr, &isWritable) == kNoError && isWritable) {
      set(other.layoutProperty);
    }
  }
  end.layout = &layout;
  return kNoError;
}

OSStatus CodecConverter::GetLayout(const End& end, HvAudioChannelLayout& outLayout) {
  return CatchStatus(kConverterError_Unspecified, kConverterError_Unspecified, [&]() -> OSStatus {
    CheckInitialize();
    outLayout = end.layout;
    UInt32 size = 0;
    if (AudioCodecGetPropertyInfo(mCodec.get(), end.layoutProperty, &size, nullptr) != kNoError) return kNoError;
    std::vector<UInt32> storage(std::max(size, UInt32{sizeof(AudioChannelLayout)}) / sizeof(UInt32) + 1);
    if (AudioCodecGetProperty(mCodec.get(), end.layoutProperty, &size, storage.data()) != kNoError ||
        !IsWholeChannelLayout(storage.data(), size)) {
      return kNoError;
    }
    const auto& layout = *reinterpret_cast<const AudioChannelLayout*>(storage.data());
    const UInt32 channels = HvAudioChannelLayout::NumberChannels(layout);
    if (channels == 0) return kNoError;
    if (channels != end.format.channelsPerFrame) {
      XLog::Log(4, "AudioCodec returned an %s channel layout incompatible with its %s format.  %d != %d", end.name,
                end.name, static_cast<int>(channels), static_cast<int>(end.format.channelsPerFrame));
      return kConverterError_FormatNotSupported;
    }
    outLayout = &layout;
    return kNoError;
  });
}

OSStatus CodecConverter::SetInputChannelLayout(const AudioChannelLayout& layout, UInt32 size, UInt32 channels) {
  return SetLayout(InputEnd(), OutputEnd(), layout, size, channels);
}
OSStatus CodecConverter::SetOutputChannelLayout(const AudioChannelLayout& layout, UInt32 size, UInt32 channels) {
  return SetLayout(OutputEnd(), InputEnd(), layout, size, channels);
}
OSStatus CodecConverter::GetInputLayout(HvAudioChannelLayout& outLayout) { return GetLayout(InputEnd(), outLayout); }
OSStatus CodecConverter::GetOutputLayout(HvAudioChannelLayout& outLayout) { return GetLayout(OutputEnd(), outLayout); }

bool CodecConverter::HasPropertySettings() {
  UInt8 isWritable = false;
  return AudioCodecGetPropertyInfo(mCodec.get(), kCodecProperty_Settings, nullptr, &isWritable) == kNoError &&
         isWritable;
}

OSStatus CodecConverter::GetPropertySettings(QLDictionaryRef& outSettings) {
  outSettings = nullptr;
  CheckInitialize();
  const auto ofCodec = QLRef::Adopt(Ask<QLDictionaryRef>(kCodecProperty_Settings));
  HvQLDictionary settings(QLDictionaryCreateMutableCopy(ofCodec), true, true);
  settings.AddCString("converter", ConverterName());
  outSettings = QLRetained(settings.Get());
  return kNoError;
}

OSStatus CodecConverter::SetPropertySettings(QLDictionaryRef settings) {
  CheckUninitialize();
  return AudioCodecSetProperty(mCodec.get(), kCodecProperty_Settings, sizeof settings, &settings);
}

void CodecConverter::EnableInstrumentation(bool on) {
  const UInt32 value = on;
  AudioCodecSetProperty(mCodec.get(), FourCC("$ins"), sizeof value, &value);
}

QLTypeRef CodecConverter::GetInstrumentationData() { return Ask<QLTypeRef>(FourCC("$ind"), nullptr); }

void CodecConverter::PrintConverter(FILE* file, const char* indent) const {
  CodecStep::PrintConverter(file, indent);
  AudioComponentDescription codec{};
  AudioComponentGetDescription(AudioComponentInstanceGetComponent(mCodec.get()), &codec);
  char type[16], subtype[16], manufacturer[16];
  std::fprintf(file, "%s  codec: %s/%s/%s\n", indent, Format4CC(codec.type, type, sizeof type),
               Format4CC(codec.subtype, subtype, sizeof subtype),
               Format4CC(codec.manufacturer, manufacturer, sizeof manufacturer));
  for (const bool isInput : {true, false}) {
    const UInt32 property = isInput ? kCodecProperty_InputChannelLayout : kCodecProperty_OutputChannelLayout;
    UInt32 size = 0;
    if (AudioCodecGetPropertyInfo(mCodec.get(), property, &size, nullptr) != kNoError) continue;
    std::vector<UInt8> layout(size);
    if (AudioCodecGetProperty(mCodec.get(), property, &size, layout.data()) != kNoError || size < sizeof(UInt32)) {
      continue;
    }
    UInt32 tag;
    std::memcpy(&tag, layout.data(), sizeof tag);
    std::fprintf(file, "%s  %s layout tag: 0x%X\n", indent, isInput ? "Input" : "Output", tag);
  }
}
