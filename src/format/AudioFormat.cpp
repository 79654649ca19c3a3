/*
 * Answers queries about audio formats, codecs, channel layouts and stream headers, each chosen by
 * a property ID. Both public functions look the ID up in one constant table: the size query runs
 * the row's size function on an answer without a buffer, a trial, and the value query runs its
 * answer function on the caller's buffer. The functions in the table read a specifier, do the work
 * through the converter registry or the format helpers, and report failure by throwing. FormatCall
 * turns that into a status at the edge. Functions that test IsTrial() must give the same size with
 * and without a buffer.
 */
#include "Sonorix/AudioFormat.h"

#include "AudioConverter/ConverterRegistry.h"
#include "Quillon/QLString.h"
#include "bitstreams/ISOAudioSampleEntry.h"
#include "format/ChannelLayouts.h"
#include "format/ChannelMixing.h"
#include "format/ChannelNames.h"
#include "format/FormatLists.h"
#include "format/FormatNames.h"
#include "format/FormatProperty.h"
#include "format/ID3Dictionary.h"
#include "format/PackedCodecHeader.h"
#include "format/StreamHeaders.h"
#include "id3/ID3TagBase.h"

namespace {

// The size is fixed by the type, so the specifier is not looked at here; a bad one is noticed only
// when the value is asked for.
template <class Value>
void SizeOf(const FormatSpecifier&, FormatAnswer& answer) {
  answer.SetSize(sizeof(Value));
}
void SizeOfNothing(const FormatSpecifier&, FormatAnswer& answer) { answer.SetSize(0); }

/// A string that the caller releases.
template <auto kName>
struct NameAsString;
// Subject is deduced from the function's own signature, so a row in the table names just the
// function.
template <class Subject, std::string (*kName)(const Subject&)>
struct NameAsString<kName> {
  // The temporary text lives until the end of the full expression, which is long enough for the
  // new string to be made from it.
  static QLStringRef Copy(const Subject& subject) { return QLStringCreateWithUTF8(kName(subject).c_str()); }
};
template <auto kName>
constexpr FormatProperty Name(UInt32 id) {
  return ExactFormatValue<NameAsString<kName>::Copy>(id);
}

// Codecs.

/// For a buffer of exactly the size of the list.
template <std::vector<UInt32> (ConverterRegistry::*kFormats)()>
void FormatIDs(const FormatSpecifier&, FormatAnswer& answer) {
  // The list is fetched once, so the size that is checked and the items that are written belong to
  // the same list.
  const std::vector<UInt32> formats = (ConverterRegistry::Instance().*kFormats)();
  answer.RequireRoomOf(formats.size() * sizeof(UInt32));
  answer.Write(formats);
}

template <std::vector<AudioClassDescription> (ConverterRegistry::*kCodecs)(UInt32 formatID)>
void Codecs(const FormatSpecifier& specifier, FormatAnswer& answer) {
  // Unlike FormatIDs, a short buffer is no error here: it gets as many descriptions as fit.
  answer.WriteWhatFits((ConverterRegistry::Instance().*kCodecs)(specifier.As<UInt32>()));
}

template <std::vector<AudioValueRange> (ConverterFactory::*kRanges)()>
void EncoderRanges(const FormatSpecifier& specifier, FormatAnswer& answer) {
  specifier.RequirePresence();
  // The specifier goes to the registry as raw size and bytes, so FindEncoder decides which forms
  // of it are accepted.
  answer.Write((ConverterRegistry::Instance().FindEncoder(specifier.size, specifier.data).*kRanges)());
}

template <std::vector<UInt32> (ConverterFactory::*kValues)(const AudioStreamBasicDescription& output)>
void EncoderValues(const FormatSpecifier& specifier, FormatAnswer& answer) {
  // One local copy serves both to find the encoder and to ask it, so the two steps see the same
  // description.
  const auto output = specifier.As<AudioStreamBasicDescription>();
  answer.Write((ConverterRegistry::Instance().FindEncoder(sizeof output, &output).*kValues)(output));
}

// Formats.

using FormatLists = std::vector<AudioFormatList> (*)(const AudioFormatInfo& info, const AudioClassDescription* codec);

/// A buffer for one item gets the first. Otherwise each codec's list is written while there is room for an item, and
/// is cut only if it may be.
template <FormatLists kLists, bool kMayCut>
void FormatListItems(const FormatSpecifier& specifier, FormatAnswer& answer) {
  specifier.RequirePresence(kFormatError_Unspecified);
  specifier.RequireSize(specifier.size >= sizeof(AudioFormatInfo));
  AudioFormatInfoForCodec question;
  // The specifier may be the plain info or the longer form that also names a codec. A size between
  // the two copies part of the codec, which is then ignored, because namesCodec asks for the whole
  // structure.
  std::memcpy(&question, specifier.data, std::min<size_t>(specifier.size, sizeof question));
  const bool namesCodec = specifier.size >= sizeof question;

  // A trial has no limit, so it counts the items of all lists. Otherwise a rest of the buffer that
  // is smaller than one item is not used.
  const size_t room = answer.IsTrial() ? SIZE_MAX : answer.Room() / sizeof(AudioFormatListItem);
  if (room == 0) Throw(kFormatError_BadPropertySize);
  AudioFormatList items;
  for (const AudioFormatList& list : kLists(question.info, namesCodec ? &question.codec : nullptr)) {
    const size_t left = room - items.size();
    if (left == 0) break;
    // With room for 3 items and two lists of 2, the second list has 1 place left: this throws if
    // lists may not be cut, else 3 items are written. With room for 2, the loop ends before the
    // second list and the call succeeds. Nothing has been written yet when this throws.
    if (list.size() > left && room > 1 && !kMayCut) Throw(kFormatError_BadPropertySize);
    items.insert(items.end(), list.begin(), list.begin() + std::min(list.size(), left));
  }
  answer.Write(items);
}

void FirstPlayableFormat(const FormatSpecifier& specifier, FormatAnswer& answer) {
  specifier.RequirePresence();
  specifier.RequireSize(specifier.size > 0);
  answer.RequireRoomOf(sizeof(UInt32));
  // The division drops bytes after the last whole item, so a specifier shorter than one item is an
  // empty list.
  const UInt32 index = AudioFormatProperty_FirstPlayableFormatFromList(
      {static_cast<const AudioFormatListItem*>(specifier.data), specifier.size / sizeof(AudioFormatListItem)});
  // Written before the check, so the caller finds kNoPlayableFormat in the buffer together with
  // the error.
  answer.Write(index);
  if (index == kNoPlayableFormat) Throw(kFormatError_UnsupportedFormat);
}

/// The description to complete is in the caller's buffer.
void FormatInfo(const FormatSpecifier& specifier, FormatAnswer& answer) {
  AudioStreamBasicDescription description;
  // The buffer is read before it is written, so its room must be checked first. The work is done
  // on a copy, and the caller's description stays as it was if completing it throws.
  answer.RequireRoomOf(sizeof description);
  std::memcpy(&description, answer.Buffer(), sizeof description);
  AudioFormatProperty_FormatInfo(specifier.data, specifier.size, description);
  answer.Write(description);
}

void FormatIsVBR(const FormatSpecifier& specifier, FormatAnswer& answer) {
  specifier.RequirePresence();
  // Four bytes are taken as a bare format ID. Any other size is read as a full description, of
  // which only the format ID is used.
  const UInt32 formatID =
      specifier.size == sizeof(UInt32) ? specifier.As<UInt32>() : specifier.As<AudioStreamBasicDescription>().formatID;
  answer.RequireRoomOf(sizeof(UInt32));
  // Widened to a full word, because the size function promises four bytes and not the one of a
  // bool.
  answer.Write(UInt32{AudioFormatProperty_FormatIsVBR(formatID)});
}

void FormatIsEncrypted(const FormatSpecifier& specifier, FormatAnswer& answer) {
  specifier.RequirePresence(kFormatError_Unspecified);
  const auto formatID = specifier.As<UInt32>();
  answer.RequireRoomOf(sizeof(UInt32));
  answer.Write(UInt32{AudioFormatProperty_FormatIsEncrypted(formatID)});
}

// Channel layouts.

void ValidateLayout(const FormatSpecifier& specifier, FormatAnswer&) {
  // There is no value to write: returning without a throw is the whole answer, and the buffer is
  // never touched.
  specifier.RequirePresence();
  AudioFormatProperty_ValidateChannelLayout(specifier.data, specifier.size);
}

/// Tells the number of all tags, also when not all of them fit.
void TagsForNumberOfChannels(const FormatSpecifier& specifier, FormatAnswer& answer) {
  const std::vector<UInt32> tags = AudioFormatProperty_TagsForNumberOfChannels(specifier.As<UInt32>());
  answer.WriteWhatFits(tags);
  // With 5 matching tags and room for 2, 8 bytes are written but the size says 20. A caller must
  // therefore limit its reading by its own buffer, and can use the size to ask again.
  answer.SetSize(tags.size() * sizeof(UInt32));
}

UInt32 BitmapForTag(UInt32 tag) {
  const UInt32 bitmap = AudioFormatProperty_BitmapForLayoutTag(tag);
  // Zero is how the lookup says that a tag has no bitmap, so it must not reach the caller as a
  // value.
  if (bitmap == 0) Throw(kFormatError_UnsupportedFormat);
  return bitmap;
}

UInt32 TagForLayout(const AudioChannelLayout& layout) {
  const UInt32 tag = AudioFormatProperty_TagForChannelLayout(layout);
  // As a result, this tag means that no other tag fits the layout, which is an error for a caller
  // who asked for one.
  if (tag == kChannelLayoutTag_UseDescriptions) Throw(kFormatError_UnknownFormat);
  return tag;
}

/// A layout in the caller's buffer, with its channels described.
std::vector<UInt8> DescribedLayout(UInt32 tag, const AudioChannelLayout& source) {
  // The channels come from source, while the header gets the tag passed in. The two differ for a
  // bitmap: its channels are worked out from the bits, but the result says that it uses
  // descriptions.
  const std::vector<AudioChannelDescription> channels = ChannelsOfLayout(source);
  const AudioChannelLayout header = {tag, 0, static_cast<UInt32>(channels.size()), {}};
  std::vector<UInt8> layout(AudioChannelLayoutSize(channels.size()));
  // Only the part before the descriptions is copied. AudioChannelLayoutSize(0) is both the length
  // of that part and the offset at which the first channel goes.
  std::memcpy(layout.data(), &header, AudioChannelLayoutSize(0));
  std::ranges::copy(std::as_bytes(std::span(channels)),
                    std::as_writable_bytes(std::span(layout)).begin() + AudioChannelLayoutSize(0));
  return layout;
}

std::vector<UInt8> LayoutForBitmap(UInt32 bitmap) {
  // For the bits 0, 1 and 2 this gives three descriptions, left, right and center. The bitmap
  // field of the result is 0, since the descriptions now carry the channels.
  return DescribedLayout(kChannelLayoutTag_UseDescriptions, {kChannelLayoutTag_UseBitmap, bitmap, 0, {}});
}

std::vector<UInt8> LayoutForTag(UInt32 tag) {
  // These two tags say that the channels are listed elsewhere in a layout, and here there is
  // nothing but the tag. They are refused with different errors.
  if (tag == kChannelLayoutTag_UseBitmap) Throw(kFormatError_UnsupportedFormat);
  if (tag == kChannelLayoutTag_UseDescriptions) Throw(kFormatError_UnknownFormat);
  return DescribedLayout(tag, {tag, 0, 0, {}});
}

/// Known from the tag alone, also when it does not say which channels there are.
void SizeOfLayoutForTag(const FormatSpecifier& specifier, FormatAnswer& answer) {
  const auto tag = specifier.As<UInt32>();
  // Set before the channels are counted, because counting throws for a tag that it does not know,
  // and the size of the bare header then remains.
  answer.SetSize(AudioChannelLayoutSize(0));
  // A kChannelLayoutTag_Unknown tag with 3 in its low 16 bits gets the size for 3 descriptions,
  // although asking for the layout itself throws.
  answer.SetSize(AudioChannelLayoutSize(AudioFormatProperty_NumberOfChannelsForLayout({tag, 0, 0, {}})));
}

std::string ShortNameOfChannel(const AudioChannelDescription& description) {
  return AudioFormatProperty_ChannelShortName(description.channelLabel);
}

// Mixing. The buffer has exactly the size of the answer, which is known from the number of channels.

struct LayoutPair {
  const AudioChannelLayout* input;
  const AudioChannelLayout* output;
};

// Counts are returned in 64 bits so that the product of two of them in MatrixMixMap is not cut to
// 32. The null check belongs here because callers use the pointer after counting.
UInt64 ChannelsOf(const AudioChannelLayout* layout) {
  if (!layout) Throw(kParameterError);
  return AudioFormatProperty_NumberOfChannelsForLayout(*layout);
}

template <class Item, class Fill>
void FillBuffer(FormatAnswer& answer, UInt64 count, Fill&& fill) {
  // Room is checked before the span is made over the caller's memory. On a trial there is no
  // memory, so fill is skipped and only the size is told.
  answer.RequireRoomOf(count * sizeof(Item));
  if (!answer.IsTrial()) fill(std::span(static_cast<Item*>(answer.Buffer()), count));
  answer.SetSize(count * sizeof(Item));
}

void ChannelMap(const FormatSpecifier& specifier, FormatAnswer& answer) {
  const auto [input, output] = specifier.As<LayoutPair>();
  // The result is not needed, as the map has one entry per output channel. The call rejects a
  // missing or unknown input layout, also on a trial, before the lambda dereferences the pointer.
  ChannelsOf(input);
  FillBuffer<SInt32>(answer, ChannelsOf(output), [&](std::span<SInt32> map) {
    std::ranges::copy(AudioFormatProperty_ChannelMap(*input, *output), map.begin());
  });
}

void MatrixMixMap(const FormatSpecifier& specifier, FormatAnswer& answer) {
  const auto [input, output] = specifier.As<LayoutPair>();
  // One gain for each pair of channels: 2 inputs and 6 outputs need 12 values, or 48 bytes.
  FillBuffer<Float32>(answer, ChannelsOf(input) * ChannelsOf(output), [&](std::span<Float32> matrix) {
    std::ranges::copy(AudioFormatProperty_MatrixMixMap(*input, *output), matrix.begin());
  });
}

void PanningMatrix(const FormatSpecifier& specifier, FormatAnswer& answer) {
  const auto info = specifier.As<AudioPanningInfo>();
  // Only the output layout decides the size. The gains are computed straight into the caller's
  // buffer.
  FillBuffer<Float32>(answer, ChannelsOf(info.outputLayout),
                      [&](std::span<Float32> gains) { AudioFormatProperty_PanningMatrix(info, gains); });
}

void BalanceFade(const FormatSpecifier& specifier, FormatAnswer& answer) {
  const auto balanceFade = specifier.As<AudioBalanceFade>();
  FillBuffer<Float32>(answer, ChannelsOf(balanceFade.layout),
                      [&](std::span<Float32> gains) { AudioFormatProperty_BalanceFade(balanceFade, gains); });
}

// Headers of compressed streams.

void MagicCookieFromSampleEntry(const FormatSpecifier& specifier, FormatAnswer& answer) {
  const ByteSpan entry = specifier.Bytes();
  // Goes in as the room of the buffer and comes back as the size of the cookie. A trial has
  // nowhere to put the cookie, so it uses the call that only measures.
  UInt32 size = answer.Room();
  if (answer.IsTrial()) {
    ThrowIfError(GetMagicCookieSizeFromISOSampleEntry(entry.data(), entry.size(), size));
  } else {
    ThrowIfError(GetMagicCookieFromISOSampleEntry(entry.data(), entry.size(), &size, answer.Buffer()));
  }
  answer.SetSize(size);
}

/// The caller releases the dictionary.
void ID3TagDictionary(const FormatSpecifier& specifier, FormatAnswer& answer) {
  QLRef dictionary = AudioFormatProperty_ID3TagToDictionary(specifier.Bytes(ID3TagBase::kTagHeaderSize));
  answer.Write(dictionary.Get());
  // Ownership is given up only after the write. If the write throws, the QLRef still holds the
  // dictionary and releases it.
  static_cast<void>(dictionary.Release());
}

std::vector<UInt8> PackedHeader(const FormatSpecifier& specifier) {
  CodecHeaderRequest request;
  // Copied into a local, so the caller's bytes need not be aligned for the structure.
  std::memcpy(&request, specifier.Bytes(sizeof request).data(), sizeof request);
  return PackedCodecHeader::Pack(request);
}

// Shared by the four properties that read a packed header; each call parses the specifier anew,
// and nothing is kept between calls.
PackedCodecHeader HeaderOf(const FormatSpecifier& specifier) {
  return PackedCodecHeader(specifier.Bytes(PackedCodecHeader::kFixedSize));
}
std::optional<AudioStreamBasicDescription> FormatFromPackedHeader(const FormatSpecifier& specifier) {
  return HeaderOf(specifier).Description();
}
std::optional<AudioChannelLayout> LayoutFromPackedHeader(const FormatSpecifier& specifier) {
  return HeaderOf(specifier).ChannelLayout();
}
std::vector<UInt8> MagicCookieFromPackedHeader(const FormatSpecifier& specifier) {
  return HeaderOf(specifier).MagicCookie();
}

/// Takes a whole word of the buffer, but counts the bytes of the value.
void ValueFromPackedHeader(const FormatSpecifier& specifier, FormatAnswer& answer) {
  const UInt16 value = HeaderOf(specifier).Value();
  answer.Write(UInt32{value});
  // Lowers the size to 2 after 4 bytes were written. The size query still says 4, so a caller who
  // follows it has room for the whole word.
  answer.SetSize(sizeof value);
}

// A row holds the ID, the answer function and, where needed, a size function and the error for a
// buffer that is too small. The first row with an ID wins, so IDs must not repeat. A null size
// function, as for kFormatProperty_FormatFromMPEGPacket, makes the size query fail while the value
// can still be asked for. Two IDs share FormatIsVBR.
constexpr FormatProperty kProperties[] = {
    {kFormatProperty_DecodableFormats, FormatIDs<&ConverterRegistry::GetInputFormats>},
    {kFormatProperty_EncodableFormats, FormatIDs<&ConverterRegistry::GetOutputFormats>},
    {kFormatProperty_Decoders, Codecs<&ConverterRegistry::GetDecoders>},
    {kFormatProperty_Encoders, Codecs<&ConverterRegistry::GetEncoders>},
    {kFormatProperty_EncodeSampleRates, EncoderRanges<&ConverterFactory::GetAvailableEncodeSampleRates>},
    {kFormatProperty_EncodeBitRates, EncoderRanges<&ConverterFactory::GetAvailableEncodeBitRates>},
    {kFormatProperty_EncodeNumberChannels, EncoderValues<&ConverterFactory::GetAvailableEncodeNumberChannels>},
    {kFormatProperty_EncodeChannelLayouts, EncoderValues<&ConverterFactory::GetAvailableEncodeChannelLayouts>},

    {kFormatProperty_FormatList, FormatListItems<FormatListsOfCodecs, false>},
    {kFormatProperty_OutputFormatList, FormatListItems<OutputFormatListsOfCodecs, true>},
    {kFormatProperty_FirstPlayableFormat, FirstPlayableFormat, SizeOf<UInt32>},
    {kFormatProperty_FormatInfo, FormatInfo, SizeOf<AudioStreamBasicDescription>},
    {kFormatProperty_FormatIsVBR, FormatIsVBR, SizeOf<UInt32>},
    {kFormatProperty_NeedsDescriptions, FormatIsVBR, SizeOf<UInt32>},
    {kFormatProperty_FormatIsEncrypted, FormatIsEncrypted, SizeOf<UInt32>},
    Name<AudioFormatProperty_FormatName>(kFormatProperty_FormatName),

    ExactFormatValue<AudioFormatProperty_NumberOfChannelsForLayout>(kFormatProperty_NumberOfChannels),
    {kFormatProperty_ValidateChannelLayout, ValidateLayout, SizeOfNothing},
    {kFormatProperty_TagsForNumberOfChannels, TagsForNumberOfChannels},
    ExactFormatValue<BitmapForTag>(kFormatProperty_BitmapForTag),
    FormatValues<LayoutForBitmap>(kFormatProperty_ChannelLayoutForBitmap),
    {kFormatProperty_ChannelLayoutForTag, FormatFunction<LayoutForTag>::Answer, SizeOfLayoutForTag},
    ExactFormatValue<TagForLayout>(kFormatProperty_TagForChannelLayout),
    Name<AudioFormatProperty_ChannelLayoutName>(kFormatProperty_ChannelLayoutName),
    Name<AudioFormatProperty_ChannelLayoutSimpleName>(kFormatProperty_ChannelLayoutSimpleName),
    Name<AudioFormatProperty_ChannelName>(kFormatProperty_ChannelName),
    Name<ShortNameOfChannel>(kFormatProperty_ChannelShortName),

    {kFormatProperty_ChannelMap, ChannelMap},
    {kFormatProperty_MatrixMixMap, MatrixMixMap},
    {kFormatProperty_PanningMatrix, PanningMatrix},
    {kFormatProperty_BalanceFade, BalanceFade},

    ExactFormatValue<AudioFormatProperty_ASBDFromESDS>(kFormatProperty_FormatFromESDescriptor),
    ExactFormatValue<AudioFormatProperty_ASBDFromESD>(kFormatProperty_FormatFromDecoderConfig),
    {kFormatProperty_LayoutFromESDescriptor, FormatFunction<AudioFormatProperty_ChannelLayoutFromESDS>::AnswerExactly},
    {kFormatProperty_LayoutFromDecoderConfig, FormatFunction<AudioFormatProperty_ChannelLayoutFromESD>::AnswerExactly},
    FormatValues<AudioFormatProperty_ESDSFromESD>(kFormatProperty_ESDescriptorFromDecoderConfig),
    FormatValues<AudioFormatProperty_ESDFromESDS>(kFormatProperty_DecoderConfigFromESDescriptor),
    {kFormatProperty_FormatFromMPEGPacket, FormatFunction<AudioFormatProperty_ASBDFromMPEGPacket>::AnswerExactly,
     nullptr},
    FormatValue<AudioFormatProperty_FormatIDFromISOAudioSampleEntry>(kFormatProperty_FormatIDFromSampleEntry),
    {kFormatProperty_MagicCookieFromSampleEntry, MagicCookieFromSampleEntry},
    FormatValue<ID3TagSize>(kFormatProperty_ID3TagSize),
    {kFormatProperty_ID3TagDictionary, ID3TagDictionary, SizeOf<QLDictionaryRef>},

    FormatValues<PackedHeader>(kFormatProperty_PackedHeader),
    {kFormatProperty_FormatFromPackedHeader, FormatFunction<FormatFromPackedHeader>::Answer,
     SizeOf<AudioStreamBasicDescription>, kFormatError_UnsupportedFormat},
    {kFormatProperty_LayoutFromPackedHeader, FormatFunction<LayoutFromPackedHeader>::Answer, SizeOf<AudioChannelLayout>,
     kFormatError_UnsupportedFormat},
    {.id = kFormatProperty_MagicCookieFromPackedHeader,
     .answer = FormatFunction<MagicCookieFromPackedHeader>::Answer,
     .tooSmall = kFormatError_UnsupportedFormat},
    {kFormatProperty_ValueFromPackedHeader, ValueFromPackedHeader, SizeOf<UInt32>},
};

const FormatProperty& FindProperty(UInt32 propertyID) {
  const auto property = std::ranges::find(kProperties, propertyID, &FormatProperty::id);
  if (property == std::end(kProperties)) Throw(kFormatError_PropertyNotSupported);
  return *property;
}

template <class Body>
OSStatus FormatCall(Body&& body) {
  // The body signals failure only by throwing, so reaching its end means success.
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&] {
    body();
    return kNoError;
  });
}

}  // namespace

OSStatus AudioFormatGetPropertyInfo(UInt32 propertyID, UInt32 specifierSize, const void* specifier, UInt32* outSize) {
  if (!outSize) return kParameterError;
  return FormatCall([&] {
    const FormatProperty& property = FindProperty(propertyID);
    // Checked before the caller's size is set to 0, so an unsupported property leaves that
    // variable untouched.
    if (!property.size) Throw(kFormatError_PropertyNotSupported);
    *outSize = 0;
    // A null buffer makes this a trial. The size goes straight into the caller's variable.
    FormatAnswer trial(nullptr, *outSize);
    property.size({specifier, specifierSize}, trial);
  });
}

OSStatus AudioFormatGetProperty(UInt32 propertyID, UInt32 specifierSize, const void* specifier, UInt32* ioSize,
                                void* outValue) {
  // Validation has no value, so it alone may be called without a size and a buffer.
  const bool hasAnswer = propertyID != kFormatProperty_ValidateChannelLayout;
  if (hasAnswer && (!ioSize || !outValue)) return kParameterError;
  return FormatCall([&] {
    const FormatProperty& property = FindProperty(propertyID);
    UInt32 nothing = 0;
    // Both branches are variables, so the expression refers to the caller's own size and the
    // answer can update it: room on entry, size on return. A literal 0 in place of nothing would
    // make it a temporary copy.
    FormatAnswer answer(outValue, ioSize ? *ioSize : nothing, property.tooSmall);
    property.answer({specifier, specifierSize}, answer);
  });
}
