/*
 * Answers property requests for a codec's step and keeps the codec, the step and the chain in
 * agreement. A table leads from a converter property to its getter, setter and description. Most
 * reads first see to it that the codec is initialised, because its answers depend on that; changes
 * to what it makes take it out of that state, set the value and bring it back. A change that
 * reaches the formats is passed on to the chain. Channel layouts are handled alike for both ends,
 * with a kept copy for a codec that has none to tell.
 */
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
  // The shift leaves the first character of the four-character ID, so a whole family of IDs is
  // matched by its first character.
  return propertyID >> 24 == '^' || propertyID == FourCC("abtd") || propertyID == FourCC("cpec") ||
         propertyID == FourCC("powr");
}

}  // namespace

// The table is made at compile time and shared by all instances. Each row names a getter, then a
// setter, then a function that tells size and writability; nullptr in the second place makes a
// property read-only. A new property needs a row here to be found.
const CodecConverter::PropertyRow* CodecConverter::FindProperty(UInt32 id) const {
  constexpr ConverterPropertyRules kForChain{.forChain = ForChain::kYes};
  constexpr ConverterPropertyRules kWithRoom{PropertyRoom::kEnough, ForChain::kYes};
  static constexpr PropertyRow kProperties[] = {
      Property<&Self::GetSourceFormat>(kConverterProperty_SourceFormat, kForChain),
      Property<&Self::GetDestinationFormat>(kConverterProperty_DestinationFormat, kForChain),
      Property<&Self::GetOfEncoder<kCodecProperty_ApplicableBitRates>, nullptr,
               &Self::DescribeOfEncoder<kCodecProperty_ApplicableBitRates>>(kConverterProperty_ApplicableBitRates,
                                                                            kForChain),
      Property<&Self::GetOfEncoder<kCodecProperty_AvailableBitRates>, nullptr,
               &Self::DescribeOfEncoder<kCodecProperty_AvailableBitRates>>(kConverterProperty_AvailableBitRates,
                                                                           kForChain),
      Property<&Self::GetOfEncoder<kCodecProperty_ApplicableOutputRates>, nullptr,
               &Self::DescribeOfEncoder<kCodecProperty_ApplicableOutputRates>>(kConverterProperty_ApplicableSampleRates,
                                                                               kForChain),
      Property<&Self::GetOfEncoder<kCodecProperty_AvailableOutputRates>, nullptr,
               &Self::DescribeOfEncoder<kCodecProperty_AvailableOutputRates>>(kConverterProperty_AvailableSampleRates,
                                                                              kForChain),
      Property<&Self::GetOfEncoder<kCodecProperty_AvailableOutputLayouts>, nullptr,
               &Self::DescribeOfEncoder<kCodecProperty_AvailableOutputLayouts>>(
          kConverterProperty_AvailableChannelLayouts, kForChain),
      Property<&Self::GetOfEncoder<kCodecProperty_MagicCookie>, &Self::SetEncoderCookie,
               &Self::DescribeOfEncoder<kCodecProperty_MagicCookie>>(kConverterProperty_EncoderCookie, kWithRoom),
      Property<&Self::GetDecoderCookie, &Self::SetDecoderCookie,
               &Self::DescribeOfCodec<kConverterProperty_DecoderCookie>>(kConverterProperty_DecoderCookie, kWithRoom),
      Property<&Self::GetEncoderSampleRate, &Self::SetEncoderSampleRate, &Self::DescribeEncoderSampleRate>(
          kConverterProperty_EncoderSampleRate, kForChain),
      Property<&Self::GetOfCodec<kCodecProperty_BitRate, UInt32>, &Self::SetBitRate,
               &Self::DescribeOfCodec<kCodecProperty_BitRate>>(kConverterProperty_BitRate, kForChain),
      Property<&Self::GetOfCodec<kCodecProperty_Quality, UInt32>, &Self::SetCodecQuality,
               &Self::DescribeOfCodec<kCodecProperty_Quality>>(kConverterProperty_CodecQuality, kForChain),
      Property<&Self::GetFormatList, nullptr, &Self::DescribeFormatList>(kConverterProperty_FormatList,
                                                                         {PropertyRoom::kWholeItems, ForChain::kYes}),
      Property<&Self::GetMinimumInputSize>(kConverterProperty_MinimumInputSize, {.forChain = ForChain::kFromFirstStep}),
      Property<&Self::GetMaximumInputSize>(kConverterProperty_MaximumInputSize, {.forChain = ForChain::kFromFirstStep}),
      Property<&Self::GetMaximumInputPacketSize>(kConverterProperty_MaximumInputPacketSize,
                                                 {.forChain = ForChain::kFromFirstStep}),
      Property<&Self::GetMaximumOutputPacketSize>(kConverterProperty_MaximumOutputPacketSize,
                                                  {.forChain = ForChain::kFromLastStep}),
      Property<&Self::GetPrimeInfo, &Self::SetPrimeInfo, &Self::DescribePrimeInfo>(kConverterProperty_PrimeInfo,
                                                                                   {PropertyRoom::kEnough}),
  };
  // The leading colons are needed: the plain name would find this member, which hides the search
  // function of the namespace.
  return ::FindProperty(kProperties, id);
}

// Asks for neither size nor writability, just whether the codec knows the ID. It works without
// initialising the codec, and a step without a codec supports nothing.
bool CodecConverter::CodecSupportsProperty(UInt32 propertyID) const {
  return mCodec && AudioCodecGetPropertyInfo(mCodec.get(), propertyID, nullptr, nullptr) == kNoError;
}

PropertyInfo CodecConverter::GetCodecPropertyInfo(UInt32 propertyID) {
  PropertyInfo info{};
  UInt8 isWritable = false;
  const OSStatus status = AudioCodecGetPropertyInfo(mCodec.get(), propertyID, &info.size, &isWritable);
  // An unknown property gets the converter's own status for that, so that callers need not know
  // the codec's codes. Other failures are passed on unchanged.
  ThrowIfError(status == kCodecError_UnknownProperty ? kNotSupported : status);
  info.writable = isWritable;
  return info;
}

void CodecConverter::GetCodecProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) {
  // The properties that leave the codec running are read in whatever state it is in; for others,
  // the formats must be settled first.
  if (!LeavesCodecRunning(propertyID)) CheckInitialize();
  ThrowIfError(AudioCodecGetProperty(mCodec.get(), propertyID, &ioSize, outValue));
}

void CodecConverter::SetCodecProperty(UInt32 propertyID, ByteSpan value) {
  // Decided once, so that the codec is brought back exactly when it was stopped. If the value is
  // refused, the status is thrown before that, and the next CheckInitialize makes the codec ready.
  const bool isInterrupted = !LeavesCodecRunning(propertyID);
  if (isInterrupted) CheckUninitialize();
  ThrowIfError(AudioCodecSetProperty(mCodec.get(), propertyID, static_cast<UInt32>(value.size()), value.data()));
  if (isInterrupted) CheckInitialize();
}

void CodecConverter::RequireEncoder() const {
  if (!IsEncoding()) Throw(kNotSupported);
}

template <UInt32 kCodecProperty, class Value>
Value CodecConverter::GetOfCodec() {
  // Asked first, so that an unsupported property is reported as such and does not start the codec
  // for nothing.
  if (!CodecSupportsProperty(kCodecProperty)) Throw(kNotSupported);
  CheckInitialize();
  return Ask<Value>(kCodecProperty);
}

template <UInt32 kCodecProperty>
PropertyInfo CodecConverter::DescribeOfCodec() {
  return GetCodecPropertyInfo(kCodecProperty);
}

std::vector<UInt8> CodecConverter::GetBytes(UInt32 codecProperty) {
  // Must come before the size is asked, since the size of a value can depend on the formats the
  // codec runs with.
  CheckInitialize();
  UInt32 size = GetCodecPropertyInfo(codecProperty).size;
  std::vector<UInt8> bytes(size);
  ThrowIfError(AudioCodecGetProperty(mCodec.get(), codecProperty, &size, bytes.data()));
  // Cuts the bytes down to what was written. The limit keeps the vector from growing if the codec
  // reports more than it had room for.
  bytes.resize(std::min<size_t>(size, bytes.size()));
  return bytes;
}

template <UInt32 kCodecProperty>
std::vector<UInt8> CodecConverter::GetOfEncoder() {
  // Checked ahead of the codec, so that a decoder reports an unsupported property even if its
  // component knows the ID.
  RequireEncoder();
  return GetBytes(kCodecProperty);
}

template <UInt32 kCodecProperty>
PropertyInfo CodecConverter::DescribeOfEncoder() {
  RequireEncoder();
  return GetCodecPropertyInfo(kCodecProperty);
}

AudioStreamBasicDescription CodecConverter::GetSourceFormat() {
  CheckInitialize();
  // An encoder may have linear-PCM steps before it, so the application's source is the chain's. A
  // decoder reads the source itself, and its own format is the one that initialising brings up to
  // date.
  return IsEncoding() ? Chain().Formats().source : Source();
}

AudioStreamBasicDescription CodecConverter::GetDestinationFormat() {
  CheckInitialize();
  // The mirror image of GetSourceFormat: linear-PCM steps can follow a decoder, while an encoder
  // delivers the result itself.
  return IsDecoding() ? Chain().Formats().destination : Destination();
}

/// The rate that the encoder works at now may be another one than before.
void CodecConverter::TakeOverSampleRate() {
  const Float64 rate = Ask<Float64>(kCodecProperty_CurrentOutputRate, 0);
  // The codec does not tell a rate, so the known one stays.
  if (rate == 0) return;
  // The step's format comes first, as the chain is then given the format read from it. Both
  // callers have made sure that this is an encoder, whose destination is the compressed end.
  mFormats.destination.sampleRate = rate;
  Chain().SetDestinationFormat(Destination());
}

Float64 CodecConverter::GetEncoderSampleRate() {
  RequireEncoder();
  CheckInitialize();
  // Without a rate independent of the input there is nothing to report here: the output rate then
  // follows from the samples.
  if (Ask<UInt32>(kCodecProperty_IndependentInputRate, 0) == 0) Throw(kConverterError_OperationNotSupported);
  const bool isOpen = Ask<UInt32>(kCodecProperty_ChoosesOutputRate, 0) != 0;
  // 0 stands for a rate that is left to the codec. Otherwise it is the rate the codec works at
  // now.
  return isOpen ? 0.0 : Ask<Float64>(kCodecProperty_CurrentOutputRate);
}

void CodecConverter::SetEncoderSampleRate(Float64 rate) {
  RequireEncoder();
  // Checked before the codec is stopped, so that a refusal for this reason leaves it running.
  if (Ask<UInt32>(kCodecProperty_IndependentInputRate, 0) == 0) Throw(kConverterError_OperationNotSupported);
  CheckUninitialize();
  ThrowIfError(AudioCodecSetProperty(mCodec.get(), kCodecProperty_CurrentOutputRate, sizeof rate, &rate));
  CheckInitialize();
  // Asks the codec afterwards and does not rely on the argument, since the codec may settle on
  // another rate than the one set.
  TakeOverSampleRate();
}

PropertyInfo CodecConverter::DescribeEncoderSampleRate() {
  RequireEncoder();
  // The same condition as in the getter and setter, but with the status for an unsupported
  // property, as this answers whether there is one.
  if (Ask<UInt32>(kCodecProperty_IndependentInputRate, 0) == 0) Throw(kNotSupported);
  return {sizeof(Float64), GetCodecPropertyInfo(kCodecProperty_CurrentOutputRate).writable};
}

void CodecConverter::SetBitRate(UInt32 bitRate) {
  RequireEncoder();
  CheckUninitialize();
  ThrowIfError(AudioCodecSetProperty(mCodec.get(), kCodecProperty_BitRate, sizeof bitRate, &bitRate));
  CheckInitialize();
  // A new bit rate can bring another sample rate with it, which the step and the chain must then
  // learn.
  TakeOverSampleRate();
}

void CodecConverter::SetCodecQuality(UInt32 quality) {
  CheckUninitialize();
  const OSStatus status = AudioCodecSetProperty(mCodec.get(), kCodecProperty_Quality, sizeof quality, &quality);
  CheckInitialize();
  // The status is held back until the codec is initialised again, so a refused quality leaves a
  // codec that is ready for use.
  ThrowIfError(status);
}

void CodecConverter::SetEncoderCookie(ByteSpan cookie) {
  RequireEncoder();
  // A cookie is taken in while the codec is being initialised. A codec that is already running has
  // to be stopped first, or there would be no initialisation to give it to.
  CheckUninitialize();
  CheckInitialize(cookie);
}

void CodecConverter::SetDecoderCookie(ByteSpan cookie) {
  if (!IsDecoding()) Throw(kNotSupported);
  // A copy, not a reference: initialising with the cookie can change the very format that this is
  // compared with below.
  const HvStreamBasicDescription before = Destination();
  CheckUninitialize();
  CheckInitialize(cookie);
  Chain().SetSourceFormat(Source());
  // If the cookie changes the decoded format, say from 44100 to 48000 Hz, the steps built behind
  // the decoder no longer fit. The rebuild waits until the call is over, because this step belongs
  // to the chain and is still at work.
  if (!Destination().IsEqual(before, false)) Chain().RebuildAfterCall();
}

std::vector<AudioFormatListItem> CodecConverter::GetFormatList() {
  RequireEncoder();
  CheckInitialize();
  // Must stay alive during the request below, which gets a pointer into it.
  const std::vector<UInt8> cookie = AskMagicCookie();
  std::vector<AudioFormatListItem> items;
  try {
    items = GetFormatListFromCodec(mCodec.get(), {Destination(), cookie.data(), static_cast<UInt32>(cookie.size())});
  } catch (OSStatus) {
  }
  // A codec that fails or lists nothing still yields one entry, its present output format. The tag
  // carries the channel count in its low bits and leaves the arrangement open, so stereo gives the
  // unknown tag with a 2.
  if (items.empty()) items = {{Destination(), kChannelLayoutTag_Unknown | Destination().channelsPerFrame}};
  return items;
}

PropertyInfo CodecConverter::DescribeFormatList() {
  RequireEncoder();
  UInt32 size;
  const bool isKnown = AudioCodecGetPropertyInfo(mCodec.get(), kCodecProperty_FormatList, &size, nullptr) == kNoError;
  // The size of the single entry that GetFormatList falls back on. The variable has no value
  // unless the codec answered, so it is read in that case alone.
  return {isKnown ? size : UInt32{sizeof(AudioFormatListItem)}, false};
}

UInt32 CodecConverter::GetMaximumInputSize() {
  CheckInitialize();
  return mInputBufferSize;
}

UInt32 CodecConverter::GetMaximumInputPacketSize() {
  CheckInitialize();
  // The learned maximum belongs to the compressed end: the input of a decoder, the output of an
  // encoder. The linear-PCM end has packets of one fixed size, which its format tells.
  return IsDecoding() ? mMaximumPacketSize : Source().bytesPerPacket;
}

UInt32 CodecConverter::GetMaximumOutputPacketSize() {
  CheckInitialize();
  return IsEncoding() ? mMaximumPacketSize : Destination().bytesPerPacket;
}

AudioConverterPrimeInfo CodecConverter::GetPrimeInfo() {
  // A decoder's codec was told of 0 leading frames by SetPrimeInfo, so its own answer would differ
  // from what the application set.
  if (IsDecoding() && mPrimeInfo) return *mPrimeInfo;
  return GetOfCodec<kCodecProperty_PrimeInfo, AudioConverterPrimeInfo>();
}

/// The leading frames are dropped here, the trailing ones by the codec, which alone knows where the last packet ends.
void CodecConverter::SetPrimeInfo(ByteSpan value) {
  if (value.size() != sizeof(AudioConverterPrimeInfo)) Throw(kParameterError);
  auto info = LoadNative<AudioConverterPrimeInfo>(value.data());
  // Accepted without effect for encoders and for codecs that do not know the property; the caller
  // gets no error.
  if (!IsDecoding() || !CodecSupportsProperty(kCodecProperty_PrimeInfo)) return;
  mPrimeInfo = info;
  mFramesToSkip = info.leadingFrames;
  CheckUninitialize();
  // Splits the work. With 2112 leading and 500 trailing frames, this step skips 2112 and the codec
  // is given 0 and 500. With the full value in the codec, the leading frames could be dropped
  // twice.
  info.leadingFrames = 0;
  AudioCodecSetProperty(mCodec.get(), kCodecProperty_PrimeInfo, sizeof info, &info);
  CheckInitialize();
}

PropertyInfo CodecConverter::DescribePrimeInfo() {
  // For a decoder the codec is not asked, as the setter takes the value in any case. For an
  // encoder the question goes to the codec and throws if it does not know the property.
  return {sizeof(AudioConverterPrimeInfo), IsDecoding() || GetCodecPropertyInfo(kCodecProperty_PrimeInfo).writable};
}

/// A layout that the codec does not want is kept here, so that the linear-PCM steps honour it.
OSStatus CodecConverter::SetLayout(const End& end, const End& other, const AudioChannelLayout& layout, UInt32 size,
                                   UInt32 channels) {
  // A layout for another channel count is logged and dropped: neither the codec nor the kept
  // layout changes, and the caller sees success.
  if (channels != end.format.channelsPerFrame) {
    XLog::Log(4, "client is setting a channel layout that is incompatible with the codec %s format.  %d != %d",
              end.name, static_cast<int>(channels), static_cast<int>(end.format.channelsPerFrame));
    return kNoError;
  }
  // Stops the codec just when a layout is really going to be set. It is not started again here;
  // the next CheckInitialize does that.
  const auto set = [&](UInt32 propertyID) {
    CheckUninitialize();
    return AudioCodecSetProperty(mCodec.get(), propertyID, size, &layout);
  };
  UInt8 isWritable = false;
  OSStatus status = AudioCodecGetPropertyInfo(mCodec.get(), end.layoutProperty, nullptr, &isWritable);
  // A layout that can be read but not written leaves the status at success, and the code goes on
  // as if the codec had taken it.
  if (status == kNoError && isWritable) status = set(end.layoutProperty);
  // The codec calls the layout itself malformed, so it is not kept either.
  if (status == kCodecError_BadData) return status;
  if (status == kNoError || status == kCodecError_Refused || status == kCodecError_UnknownProperty) {
    isWritable = false;
    // With equal channel counts the other end is offered the same layout, so that both ends agree
    // on the order of channels. Its result does not matter, since the request was for this end.
    // With 6 channels in and 2 out, the other end is left alone.
    if (other.format.channelsPerFrame == channels &&
        AudioCodecGetPropertyInfo(mCodec.get(), other.layoutProperty, nullptr, &isWritable) == kNoError && isWritable) {
      set(other.layoutProperty);
    }
  }
  // Reached whether the codec took the layout or not. GetLayout falls back on this one when the
  // codec has no usable answer.
  end.layout = &layout;
  return kNoError;
}

OSStatus CodecConverter::GetLayout(const End& end, HvAudioChannelLayout& outLayout) {
  // Initialising reports failures by throwing, while the callers of this function expect a status.
  return CatchStatus(kConverterError_Unspecified, kConverterError_Unspecified, [&]() -> OSStatus {
    CheckInitialize();
    // The kept layout is the answer unless the codec has a better one, so the early returns with
    // success below need do nothing more.
    outLayout = end.layout;
    UInt32 size = 0;
    if (AudioCodecGetPropertyInfo(mCodec.get(), end.layoutProperty, &size, nullptr) != kNoError) return kNoError;
    // Words instead of bytes give the alignment that the cast below needs. The extra word rounds
    // up: 50 bytes need 50 / 4 + 1 = 13 words, or 52 bytes. There is room for one full layout
    // structure even if the codec reports less.
    std::vector<UInt32> storage(std::max(size, UInt32{sizeof(AudioChannelLayout)}) / sizeof(UInt32) + 1);
    if (AudioCodecGetProperty(mCodec.get(), end.layoutProperty, &size, storage.data()) != kNoError ||
        !IsWholeChannelLayout(storage.data(), size)) {
      return kNoError;
    }
    const auto& layout = *reinterpret_cast<const AudioChannelLayout*>(storage.data());
    const UInt32 channels = HvAudioChannelLayout::NumberChannels(layout);
    // A layout that does not tell its channels cannot be compared with the format, so the kept one
    // stands.
    if (channels == 0) return kNoError;
    // Unlike in SetLayout, a mismatch is an error here: the codec contradicts its own format, and
    // the layout would assign channels wrongly.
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
  // Settings count as present when they can also be written; a codec that merely shows them does
  // not qualify.
  return AudioCodecGetPropertyInfo(mCodec.get(), kCodecProperty_Settings, nullptr, &isWritable) == kNoError &&
         isWritable;
}

QLRef CodecConverter::GetPropertySettings() {
  CheckInitialize();
  const auto ofCodec = QLRef::Adopt(Ask<QLDictionaryRef>(kCodecProperty_Settings));
  // A copy is extended, so the codec's own dictionary stays as it was. The added entry tells which
  // kind of step the settings came from.
  HvQLDictionary settings(QLDictionaryCreateMutableCopy(ofCodec), true, true);
  settings.AddCString("converter", ConverterName());
  // The caller gets a reference of its own, as the local wrapper is gone after the return.
  return QLRef::Retain(settings.Get());
}

void CodecConverter::SetPropertySettings(QLDictionaryRef settings) {
  CheckUninitialize();
  // The codec gets the address of the dictionary reference, and the size is that of the reference,
  // not of the contents. The codec stays stopped until the next CheckInitialize.
  ThrowIfError(AudioCodecSetProperty(mCodec.get(), kCodecProperty_Settings, sizeof settings, &settings));
}

void CodecConverter::EnableInstrumentation(bool on) {
  const UInt32 value = on;
  // The status is ignored, so a codec without instrumentation is no error. The codec is not
  // stopped for this.
  AudioCodecSetProperty(mCodec.get(), FourCC("$ins"), sizeof value, &value);
}

// Null when the codec has no such data or fails to give it.
QLTypeRef CodecConverter::GetInstrumentationData() { return Ask<QLTypeRef>(FourCC("$ind"), nullptr); }

void CodecConverter::PrintConverter(FILE* file, const char* indent) const {
  CodecStep::PrintConverter(file, indent);
  // Zeroed, so that the line below prints defined values even if the component cannot be
  // described.
  AudioComponentDescription codec{};
  AudioComponentGetDescription(AudioComponentInstanceGetComponent(mCodec.get()), &codec);
  // Three buffers, because all three texts are needed at once in a single print call.
  char type[16], subtype[16], manufacturer[16];
  std::fprintf(file, "%s  codec: %s/%s/%s\n", indent, Format4CC(codec.type, type, sizeof type),
               Format4CC(codec.subtype, subtype, sizeof subtype),
               Format4CC(codec.manufacturer, manufacturer, sizeof manufacturer));
  // A codec that does not tell a layout for one end just has no line for it. The method is const
  // and prints the codec in the state it finds it, without initialising it.
  for (const bool isInput : {true, false}) {
    const UInt32 property = isInput ? kCodecProperty_InputChannelLayout : kCodecProperty_OutputChannelLayout;
    UInt32 size = 0;
    if (AudioCodecGetPropertyInfo(mCodec.get(), property, &size, nullptr) != kNoError) continue;
    std::vector<UInt8> layout(size);
    if (AudioCodecGetProperty(mCodec.get(), property, &size, layout.data()) != kNoError || size < sizeof(UInt32)) {
      continue;
    }
    UInt32 tag;
    // The tag is the first field of a layout, so its four bytes are enough here, and the check
    // above has made sure of them. Copying avoids reading a number through a pointer to bytes.
    std::memcpy(&tag, layout.data(), sizeof tag);
    std::fprintf(file, "%s  %s layout tag: 0x%X\n", indent, isInput ? "Input" : "Output", tag);
  }
}
