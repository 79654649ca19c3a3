/*
 * Converts the tags of a movie to dictionaries, data and packet table information, and back.
 * Reading goes from the item lists in 'udta' to an item and its 'data' box, whose type decides how
 * the payload is decoded. MP4MetaData::Serialize builds the same nesting from what the application
 * has set. Both directions walk kTextItems, so CopyItemText and WriteTextItem have to agree on the
 * form of each item. Gapless information and sound check travel as hexadecimal words in named
 * free-form items.
 */
#include "file/mp4/MP4MetaData.h"

#include <charconv>

#include "Sonorix/AudioFile.h"
#include "file/InfoDictionary.h"
#include "file/VBRHeaders.h"
#include "file/mp4/boxes/MP4BoxWriter.h"
#include "file/mp4/boxes/MP4HeaderBoxes.h"
#include "id3/ID3TagBase.h"
#include "platform/Saturate.h"

namespace {

using Keys = InfoDictionaryKeys;

constexpr UInt32 kGenreText = FourCC("\251gen");
// Missing from kTextItems because it shares its key with the text form. Reading falls back on it
// when there is no genre yet, and writing prefers it for genres that have a number.
constexpr UInt32 kStandardGenre = FourCC("gnre");  // a number

struct TextItem {
  UInt32 atom;
  const char* key;
};
/// In the order in which they are written.
constexpr TextItem kTextItems[] = {
    {FourCC("\251ART"), Keys::sAFDictionary_Artist},   {FourCC("\251alb"), Keys::sAFDictionary_Album},
    {FourCC("\251day"), Keys::sAFDictionary_Year},     {FourCC("\251wrt"), Keys::sAFDictionary_Composer},
    {kGenreText, Keys::sAFDictionary_Genre},           {FourCC("\251nam"), Keys::sAFDictionary_Title},
    {FourCC("\251st3"), Keys::sAFDictionary_SubTitle}, {FourCC("isrc"), Keys::sAFDictionary_ISRC},
    {FourCC("\251cmt"), Keys::sAFDictionary_Comments}, {FourCC("\251too"), Keys::sAFDictionary_EncodingApplication},
    {FourCC("\251aut"), Keys::sAFDictionary_Lyricist}, {FourCC("tmpo"), Keys::sAFDictionary_Tempo},
    {FourCC("cprt"), Keys::sAFDictionary_Copyright},   {FourCC("trkn"), Keys::sAFDictionary_TrackNumber},
};

/// What the payload of an item is.
enum DataType : UInt8 { kImplicit = 0, kUTF8 = 1, kJPEG = 13, kPNG = 14, kGenre = 18, kInteger = 21 };

constexpr std::string_view kGaplessName = "OrbxSMPB";
constexpr std::string_view kSoundCheckName = "OrbxNORM";
constexpr size_t kWordLength = 9;  // a blank and eight hexadecimal digits

struct ItemData {
  UInt8 type;
  ByteSpan payload;

  std::string_view Text() const { return {reinterpret_cast<const char*>(payload.data()), payload.size()}; }
};

std::optional<ItemData> ReadItem(const std::optional<MP4Box>& item) {
  if (!item) return std::nullopt;
  return ReadBox(FindMP4Box(item->Payload(), FourCC("data")), [](const MP4Box& box) {
    MP4FullBox data(box);
    data.fields.Skip(4);  // language
    // The data type stands in the lowest byte of the flags. The payload is a view, so the bytes of
    // the movie must outlive it.
    return ItemData{static_cast<UInt8>(data.flags), data.fields.Rest()};
  });
}

/// The 'ilst' boxes of a movie.
std::vector<MP4Box> FindItemLists(const MP4Box& movie) {
  std::vector<MP4Box> lists;
  MP4BoxWalk walk(movie.Children());
  while (const auto userData = walk.Next()) {
    if (userData->type != FourCC("udta")) continue;
    const auto meta = FindMP4Box(userData->Payload(), FourCC("meta"));
    // A missing or unreadable 'hdlr' gives an empty result, which also differs from 'mdir', so
    // such a 'meta' box is skipped too.
    if (!meta || ReadBox(FindMP4Box(meta->Children(), FourCC("hdlr")), ReadMP4HandlerType) != FourCC("mdir")) continue;
    if (const auto list = FindMP4Box(meta->Children(), FourCC("ilst"))) lists.push_back(*list);
  }
  return lists;
}

/// The text of the first free-form item whose name starts so.
std::string_view FindNamedText(const MP4Box& list, std::string_view name) {
  constexpr size_t kVersionAndFlags = 4;
  MP4BoxWalk walk(list.Payload());
  while (const auto item = walk.Next()) {
    if (item->type != FourCC("----")) continue;
    const auto nameBox = FindMP4Box(item->Payload(), FourCC("name"));
    if (!nameBox || nameBox->Payload().size() < kVersionAndFlags) continue;
    if (!ItemData{kUTF8, nameBox->Payload().subspan(kVersionAndFlags)}.Text().starts_with(name)) continue;
    // An item with the right name but no readable data does not end the search.
    if (const auto data = ReadItem(item)) return data->Text();
  }
  return {};
}

QLRef NewText(std::string_view text, QLStringEncoding encoding = kQLEncoding_UTF8) {
  return QLRef::Adopt(QLStringCreateWithBytes(text.data(), text.size(), encoding));
}

QLRef GenreName(ByteSpan payload) {
  if (payload.size() < 2) return {};
  const SInt16 number = LoadBig<SInt16>(payload.data());  // from 1
  // The file counts genres from 1 and the list from 0, so 18 stands for entry 17. WriteTextItem
  // keeps to the same upper bound.
  if (number < 1 || static_cast<UInt32>(number) >= kID3GenreCount) return {};
  return NewText(GetID3GenreString(number - 1), kQLEncoding_Latin1);
}

/// "3/12", or "3" when the total is not known.
QLRef TrackNumberText(ByteSpan payload) {
  if (payload.size() < 4) return {};
  ByteReader fields(payload);
  // The second byte tells how many extra bytes come before the numbers. In the usual 00 00 00 03
  // 00 0C 00 00 it is 0, so the track is read at offset 2 and the total at 4, giving "3/12".
  fields.Seek(1);
  const UInt8 start = fields.U8();
  if (payload.size() < start + 4u) return {};
  fields.Seek(start + 2u);
  const auto track = fields.Big<SInt16>();
  const auto total = fields.Remaining() >= 2 ? fields.Big<SInt16>() : SInt16{0};
  if (track < 1) return {};
  // A total below the track number, including the 0 that stands for an unknown one, is left out.
  return NewText(std::to_string(track) + (total >= track ? "/" + std::to_string(total) : ""));
}

QLRef TempoText(ByteSpan payload) {
  SInt32 tempo = 0;
  // The size of the payload selects the width of the signed number. Other sizes leave the tempo at
  // 0, which ends as null like each value below 1.
  switch (payload.size()) {
    case 1:
      tempo = LoadBig<SInt8>(payload.data());
      break;
    case 2:
      tempo = LoadBig<SInt16>(payload.data());
      break;
    case 4:
      tempo = LoadBig<SInt32>(payload.data());
      break;
    case 8:
      tempo = static_cast<SInt32>(LoadBig<SInt64>(payload.data()));
      break;
  }
  return tempo >= 1 ? NewText(std::to_string(tempo)) : QLRef();
}

/// An item as the text that info dictionaries hold; null when it says nothing.
QLRef CopyItemText(UInt32 atom, const ItemData& data) {
  // The atom and the data type must fit together. A track number stored as text, for instance,
  // gives null instead of being decoded as bytes.
  if (atom == FourCC("trkn")) return data.type == kImplicit ? TrackNumberText(data.payload) : QLRef();
  if (atom == FourCC("tmpo")) return data.type == kInteger ? TempoText(data.payload) : QLRef();
  if (data.type == kGenre || (atom == kStandardGenre && data.type == kImplicit)) return GenreName(data.payload);
  return data.type == kUTF8 ? NewText(data.Text()) : QLRef();
}

bool AddItem(const MP4Box& list, UInt32 atom, const char* key, HvQLDictionary& dictionary) {
  const auto data = ReadItem(FindMP4Box(list.Payload(), atom));
  if (!data) return false;
  const QLRef text = CopyItemText(atom, *data);
  return QLStringGetLength(text) > 0 && dictionary.AddString(key, text);
}

void WriteItem(ByteWriter& out, UInt32 atom, DataType type, ByteSpan payload) {
  WriteMP4Box(out, atom, [&] {
    // The type goes into the flags, where ReadItem looks for it, and the zero word is the one that
    // ReadItem skips as the language.
    WriteMP4FullBox(out, FourCC("data"), 0, type, [&] {
      out.Be32(0);
      out.Bytes(payload);
    });
  });
}

ByteSpan BytesOf(std::string_view text) { return {reinterpret_cast<const UInt8*>(text.data()), text.size()}; }

void WriteNamedText(ByteWriter& out, std::string_view name, std::string_view text) {
  WriteMP4Box(out, FourCC("----"), [&] {
    WriteMP4FullBox(out, FourCC("mean"), 0, 0, [&] { out.Bytes(BytesOf("quorvel.Orbixa")); });
    WriteMP4FullBox(out, FourCC("name"), 0, 0, [&] { out.Bytes(BytesOf(name)); });
    WriteMP4FullBox(out, FourCC("data"), 0, kUTF8, [&] {
      out.Be32(0);
      out.Bytes(BytesOf(text));
    });
  });
}

/// Reads digits and moves behind them. 0 when there are none.
UInt64 TakeNumber(std::string_view& text) {
  UInt64 number = 0;
  // Without digits the end pointer stays at the start, so nothing is removed. A number too large
  // for UInt64 also leaves 0, but its digits are passed.
  const auto end = std::from_chars(text.data(), text.data() + text.size(), number);
  text.remove_prefix(end.ptr - text.data());
  return number;
}

/// "3/12" or "3". Without a track number nothing is written: some taggers refuse a file with an empty item.
void WriteTrackNumber(ByteWriter& out, std::string_view text) {
  const auto track = static_cast<UInt16>(TakeNumber(text));
  if (track == 0) return;
  // Drops the separator, whatever character it is. "3/12" leaves "12" here, while "3" leaves
  // nothing and so gets the total 0.
  if (!text.empty()) text.remove_prefix(1);
  ByteWriter payload;
  payload.Be16(0);
  payload.Be16(track);
  payload.Be16(static_cast<UInt16>(TakeNumber(text)));
  payload.Be16(0);
  WriteItem(out, FourCC("trkn"), kImplicit, payload.Span());
}

void WriteTextItem(ByteWriter& out, UInt32 atom, QLStringRef string) {
  const std::string text = HvQLString::GetText(string, kQLEncoding_UTF8);
  UInt32 genre = 0;
  ByteWriter number;
  if (atom == FourCC("trkn")) {
    WriteTrackNumber(out, text);
  } else if (atom == FourCC("tmpo")) {
    // Written as four bytes, one of the sizes that TempoText reads; values outside the SInt32
    // range are clamped.
    number.Be32(SaturateTo<SInt32>(QLStringGetDoubleValue(string)));
    WriteItem(out, atom, kInteger, number.Span());
  } else if (atom == kGenreText && IsGenreString(text.c_str(), genre) && genre + 1 < kID3GenreCount) {
    number.Be16(static_cast<UInt16>(genre + 1));
    WriteItem(out, kStandardGenre, kImplicit, number.Span());
  } else {
    WriteItem(out, atom, kUTF8, BytesOf(text));
  }
}

std::string HexadecimalWord(UInt64 value, int digits = 8) {
  // Room for the blank, sixteen digits and the terminating zero, 18 characters in all. 2112 with
  // eight digits becomes " 00000840".
  char text[20];
  std::snprintf(text, sizeof text, " %0*llX", digits, static_cast<unsigned long long>(value));
  return text;
}

std::string GaplessText(const AudioFilePacketTableInfo& info) {
  // The casts to UInt32 keep a negative count at eight digits, where sign extension would give
  // sixteen and shift the words behind it. A priming of 2112, a remainder of 576 and 99712 valid
  // frames give " 00000000 00000840 00000240 0000000000018580", followed by eight zero words.
  std::string text = HexadecimalWord(0) + HexadecimalWord(static_cast<UInt32>(info.primingFrames)) +
                     HexadecimalWord(static_cast<UInt32>(info.remainderFrames)) +
                     HexadecimalWord(static_cast<UInt64>(info.validFrames), 16);
  for (int i = 0; i < 8; ++i) text += HexadecimalWord(0);
  return text;
}

void WriteArtwork(ByteWriter& out, ByteSpan image) {
  // The kind of image is told from its first bytes, and one that fits neither test, or is empty,
  // writes nothing. Ten bytes are enough: in a JFIF file the name follows two markers and a length
  // of two bytes each, so it fills offsets 6 to 9.
  const std::string_view start = ItemData{kImplicit, image}.Text().substr(0, 10);
  if (start.starts_with("\x89PNG")) WriteItem(out, FourCC("covr"), kPNG, image);
  // Cameras write Exif where others write JFIF; the first marker is the same.
  if (start.starts_with("\xFF\xD8\xFF") || start.find("JFIF") == 6) WriteItem(out, FourCC("covr"), kJPEG, image);
}

}  // namespace

void FillInfoDictionaryFromOrbixaUserData(const MP4Box& movie, HvQLDictionary& dictionary) {
  const std::vector<MP4Box> lists = FindItemLists(movie);
  if (lists.empty()) return;
  // Texts come from the first item list only, unlike the cover and the gapless information, for
  // which all lists are visited.
  for (const TextItem& item : kTextItems) AddItem(lists[0], item.atom, item.key, dictionary);
  if (!dictionary.HasKey(Keys::sAFDictionary_Genre)) {
    AddItem(lists[0], kStandardGenre, Keys::sAFDictionary_Genre, dictionary);
  }
}

QLRef CopyAlbumArtFromOrbixaUserData(const MP4Box& movie) {
  QLRef artwork;
  for (const MP4Box& list : FindItemLists(movie)) {
    const auto data = ReadItem(FindMP4Box(list.Payload(), FourCC("covr")));
    const bool isImage = data && (data->type == kJPEG || data->type == kPNG);
    artwork = isImage ? QLRef::Adopt(QLDataCreate(data->payload.data(), data->payload.size())) : QLRef();
  }
  return artwork;
}

std::optional<AudioFilePacketTableInfo> PacketTableInfoFromOrbixaUserData(const MP4Box& movie) {
  std::optional<AudioFilePacketTableInfo> found;
  for (const MP4Box& list : FindItemLists(movie)) {
    std::string_view text = FindNamedText(list, kGaplessName);
    // Drops the leading word, which GaplessText writes as zero, so that the parser starts at the
    // priming. The minimum covers an empty text, when no such item was found.
    text.remove_prefix(std::min(text.size(), kWordLength));
    AudioFilePacketTableInfo info{};
    // A list without a usable entry leaves an earlier find in place; a usable one replaces it.
    if (ParseOrbixaSMPBData(text.data(), static_cast<UInt32>(text.size()), &info) == 0 && info.validFrames > 0) {
      found = info;
    }
  }
  return found;
}

void FillSoundCheckDictionary(const MP4Box& movie, UInt32 channels, HvQLDictionary& dictionary) {
  for (const MP4Box& list : FindItemLists(movie)) {
    std::string_view text = FindNamedText(list, kSoundCheckName);
    if (text.empty()) continue;
    for (const char* key : MP4MetaData::kSoundCheckKeys) {
      std::string numbers;
      for (UInt32 channel = 0; channel < channels; ++channel) {
        // Steps over the blank and takes eight digits. For two channels " 000003E8 000007D0"
        // becomes "1000 2000". When the text runs out, the word is empty and the value stays 0.
        const std::string_view word = text.substr(std::min<size_t>(text.size(), 1), kWordLength - 1);
        UInt32 value = 0;
        std::from_chars(word.data(), word.data() + word.size(), value, 16);
        if (channel > 0) numbers += ' ';
        // The word is read as unsigned and shown as signed, so FFFFFFFF becomes -1.
        numbers += std::to_string(static_cast<SInt32>(value));
        text.remove_prefix(std::min(text.size(), kWordLength));
      }
      dictionary.AddString(key, NewText(numbers));
    }
  }
}

void MP4MetaData::SetSoundCheck(const HvQLDictionary& dictionary, UInt32 channels) {
  // Collected apart and moved into the member at the end, so a missing key throws without touching
  // the sound check set before.
  std::vector<UInt32> words;
  for (const char* key : kSoundCheckKeys) {
    QLStringRef string = nullptr;
    if (!dictionary.GetString(key, string)) Throw(kFileError_Unspecified);
    const std::string numbers = HvQLString::GetText(string, kQLEncoding_System8);
    const char* next = numbers.data();
    const char* const end = next + numbers.size();
    for (UInt32 channel = 0; channel < channels; ++channel) {
      // The wide type takes -1 as well as 4294967295; both end as the word FFFFFFFF.
      SInt64 number = 0;
      next = std::from_chars(next, end, number).ptr;
      // Steps over one separator, but not past the end of the text.
      if (next != end) ++next;
      words.push_back(static_cast<UInt32>(number));
    }
  }
  mSoundCheck = std::move(words);
}

std::vector<UInt8> MP4MetaData::Serialize() const {
  // The items are built before the boxes around them, so that with nothing to tell the result is
  // empty and not a 'udta' box with an empty list.
  ByteWriter items;
  const HvDictionary info(infoDictionary);
  for (const TextItem& item : kTextItems) {
    QLStringRef text = nullptr;
    if (info.GetString(item.key, text)) WriteTextItem(items, item.atom, text);
  }
  if (gaplessInfo) WriteNamedText(items, kGaplessName, GaplessText(*gaplessInfo));
  if (!mSoundCheck.empty()) {
    std::string text;
    for (const UInt32 word : mSoundCheck) text += HexadecimalWord(word);
    WriteNamedText(items, kSoundCheckName, text);
  }
  WriteArtwork(items, {QLDataGetBytePtr(albumArtwork), QLDataGetLength(albumArtwork)});
  if (items.Size() == 0) return {};

  ByteWriter out;
  WriteMP4Box(out, FourCC("udta"), [&] {
    WriteMP4FullBox(out, FourCC("meta"), 0, 0, [&] {
      WriteMP4FullBox(out, FourCC("hdlr"), 0, 0, [&] {
        out.Be32(0);
        // FindItemLists accepts only a 'meta' box with this handler, so without it the tags could
        // not be read back.
        out.Be32(FourCC("mdir"));
        out.Be32(FourCC("qvrl"));
        out.Zeros(8);
        out.Zeros(2);  // name
      });
      WriteMP4Box(out, FourCC("ilst"), [&] { out.Bytes(items.Span()); });
    });
  });
  return out.Release();
}
