/*
 * Turns the payload of an ID3 frame into fields of UTF-8 text, links or raw data. ReadID3Frame
 * looks the frame up in a table whose entries name a reader; frames that are not listed are
 * treated by the first letter of their ID. The readers draw on a FramePayload, which moves forward
 * with each part taken, so they must ask for the parts in the order in which the frame stores
 * them. Version 1 fields use the same class with Latin-1 and give a comment the keys that a
 * version 2 comment has.
 */
#include "id3/ID3Frame.h"

#include <algorithm>
#include <optional>

#include "id3/ID3TagBase.h"

namespace {

// The byte in front of a payload with text. It is cast unchecked; an unknown value behaves like
// Latin-1.
enum class Encoding : UInt8 { kLatin1 = 0, kUTF16WithMark = 1, kUTF16BigEndian = 2, kUTF8 = 3 };

// The position is the type byte of a picture, 0 to 20. ReadPicture gives greater values the first
// name.
constexpr const char* kPictureTypeTable[] = {"Other",
                                             "32x32 pixels 'file icon' (PNG only)",
                                             "Other file icon",
                                             "Cover (front)",
                                             "Cover (back)",
                                             "Leaflet page",
                                             "Media (e.g. lable side of CD)",
                                             "Lead artist/lead performer/soloist",
                                             "Artist/performer",
                                             "Conductor",
                                             "Band/Orchestra",
                                             "Composer",
                                             "Lyricist/text writer",
                                             "Recording Location",
                                             "During recording",
                                             "During performance",
                                             "Movie/video screen capture",
                                             "A bright coloured fish",
                                             "Illustration",
                                             "Band/artist logotype",
                                             "Publisher/Studio logotype"};

void AppendUTF8(std::string& text, UInt32 character) {
  if (character < 0x80) {
    text += static_cast<char>(character);
    return;
  }
  const int furtherBytes = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
  // The lead byte has one more top bit set than bytes follow, then a zero. For 0xE9 one byte
  // follows: 0xC0 | 3 gives C3, and the loop adds A9.
  text += static_cast<char>((0xFF00 >> (furtherBytes + 1) & 0xFF) | character >> (6 * furtherBytes));
  for (int shift = 6 * (furtherBytes - 1); shift >= 0; shift -= 6) {
    text += static_cast<char>(0x80 | (character >> shift & 0x3F));
  }
}

std::string DecodeLatin1(ByteSpan bytes) {
  std::string text;
  for (const UInt8 byte : bytes) AppendUTF8(text, byte);
  return text;
}

std::string DecodeUTF16(ByteSpan bytes, bool isBigEndian) {
  const auto unit = [&](size_t i) -> UInt32 {
    return isBigEndian ? LoadBig<UInt16>(&bytes[i]) : LoadLittle<UInt16>(&bytes[i]);
  };
  std::string text;
  // An odd byte at the end is dropped.
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) {
    UInt32 character = unit(i);
    if (character >= 0xD800 && character < 0xE000) {
      const UInt32 second = i + 3 < bytes.size() ? unit(i + 2) : 0;
      const bool isPair = character < 0xDC00 && second >= 0xDC00 && second < 0xE000;
      // D83D DE00 becomes 0x10000 + 0xF600 = 0x1F600. A surrogate without its partner becomes the
      // replacement character, and the unit behind it is then read on its own.
      character = isPair ? 0x10000 + ((character & 0x3FF) << 10 | (second & 0x3FF)) : 0xFFFD;
      if (isPair) i += 2;
    }
    AppendUTF8(text, character);
  }
  return text;
}

/// Takes the parts of a frame one after another. At the end of the frame all parts are empty.
class FramePayload {
 public:
  FramePayload(ByteSpan bytes, Encoding encoding) : mRest(bytes), mEncoding(encoding) {}

  std::string Text() {
    if (TerminatorSize() == 1) {
      const ByteSpan bytes = TakeTerminated(1);
      return mEncoding == Encoding::kUTF8 ? std::string(bytes.begin(), bytes.end()) : DecodeLatin1(bytes);
    }
    ByteSpan bytes = TakeTerminated(2);
    // The mark is looked for in both UTF-16 encodings and outweighs the encoding byte. Without
    // one, kUTF16WithMark is read as little-endian.
    const UInt16 mark = bytes.size() >= 2 ? LoadBig<UInt16>(bytes.data()) : 0;
    const bool hasMark = mark == 0xFEFF || mark == 0xFFFE;
    if (hasMark) bytes = bytes.subspan(2);
    return DecodeUTF16(bytes, hasMark ? mark == 0xFEFF : mEncoding == Encoding::kUTF16BigEndian);
  }
  std::string Latin1() { return DecodeLatin1(TakeTerminated(1)); }
  std::string Latin1(size_t size) { return DecodeLatin1(Take(size)); }
  UInt8 Byte() {
    const ByteSpan byte = Take(1);
    return byte.empty() ? 0 : byte[0];
  }
  // Takes all that is left, so it has to be the last part read.
  std::vector<UInt8> Data() {
    const ByteSpan bytes = Take(mRest.size());
    return {bytes.begin(), bytes.end()};
  }

  size_t TerminatorSize() const {
    return mEncoding == Encoding::kUTF16WithMark || mEncoding == Encoding::kUTF16BigEndian ? 2 : 1;
  }
  size_t Size() const { return mRest.size(); }

 private:
  // Cuts the request down to what is left, so a short frame gives short or empty parts instead of
  // a read past its end.
  ByteSpan Take(size_t size) {
    const ByteSpan bytes = mRest.first(std::min(size, mRest.size()));
    mRest = mRest.subspan(bytes.size());
    return bytes;
  }
  /// Up to a terminator, which is passed over, too.
  ByteSpan TakeTerminated(size_t unit) {
    size_t end = 0;
    // Compares whole units from the start: in UTF-16 the zero in 00 41 is half of an A, not a
    // terminator. Without a terminator the part runs to the end of the frame.
    while (end + unit <= mRest.size() && std::any_of(&mRest[end], &mRest[end] + unit, [](UInt8 b) { return b != 0; })) {
      end += unit;
    }
    const ByteSpan bytes = Take(end + unit <= mRest.size() ? end : mRest.size());
    Take(unit);
    return bytes;
  }

  ByteSpan mRest;
  Encoding mEncoding;
};

using Fields = std::vector<ID3Field>;

Fields ReadDescribedText(FramePayload& payload, bool) {
  std::string identifier = payload.Text();
  return {{"identifier", identifier}, {"text", payload.Text()}};
}

// The description follows the frame's encoding, but the address is Latin-1 whatever that encoding
// is.
Fields ReadDescribedLink(FramePayload& payload, bool) {
  std::string identifier = payload.Text();
  return {{"identifier", identifier}, {"text", ID3Link{payload.Latin1()}}};
}

Fields ReadComment(FramePayload& payload, bool isShort) {
  std::string language = payload.Latin1(3);
  Fields fields = ReadDescribedText(payload, isShort);
  fields.push_back({"language", language});
  return fields;
}

Fields ReadPicture(FramePayload& payload, bool isShort) {
  // Version 2.2 has a format of exactly three characters here, without a terminator, in place of a
  // MIME type.
  std::string format = isShort ? payload.Latin1(3) : payload.Latin1();
  const UInt8 type = payload.Byte();
  std::string identifier = payload.Text();
  return {{"MIME", format},
          {"picturetype", std::string(kPictureTypeTable[type < std::size(kPictureTypeTable) ? type : 0])},
          {"identifier", identifier},
          {"data", payload.Data()}};
}

Fields ReadObject(FramePayload& payload, bool) {
  std::string format = payload.Latin1();
  std::string fileName = payload.Text();
  std::string identifier = payload.Text();
  return {{"MIME", format}, {"filename", fileName}, {"identifier", identifier}, {"data", payload.Data()}};
}

Fields ReadPrivate(FramePayload& payload, bool) {
  std::string identifier = payload.Latin1();
  return {{"identifier", identifier}, {"data", payload.Data()}};
}

// A row tells how to recognise a frame and the least payload it can have. The fixed size counts
// the encoding byte and the terminators of Latin-1 parts; those of encoded texts are counted
// apart, as they take one or two bytes. A comment in UTF-16 needs at least 4 + 2 = 6 bytes.
struct FrameKind {
  UInt32 frameID;
  UInt32 shortFrameID;  // in version 2.2
  bool hasEncoding;
  size_t fixedSize;    // of the payload without texts
  size_t terminators;  // of texts that must be there
  Fields (*read)(FramePayload& payload, bool isShort);
};
constexpr FrameKind kFrameKinds[] = {
    {FourCC("TXXX"), FourCC("\0TXX"), true, 1, 1, ReadDescribedText},
    {FourCC("WXXX"), FourCC("\0WXX"), true, 1, 1, ReadDescribedLink},
    {FourCC("COMM"), FourCC("\0COM"), true, 4, 1, ReadComment},
    {FourCC("USLT"), FourCC("\0ULT"), true, 4, 1, ReadComment},
    {FourCC("APIC"), FourCC("\0PIC"), true, 3, 1, ReadPicture},
    {FourCC("GEOB"), FourCC("\0GEO"), true, 2, 2, ReadObject},
    {FourCC("PRIV"), 0, false, 1, 0, ReadPrivate},
};

/// A genre may be written as its number in parentheses.
std::optional<std::string> GenreName(std::string text) {
  // Text without a parenthesis is returned as it is, even a bare number.
  if (!text.starts_with('(')) return text;
  text.erase(0, text.find_first_not_of('('));
  UInt32 genre = 0;
  const size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
  // Holding the value at the count keeps a long run of digits from overflowing and marks it as out
  // of range. "(17)" gives 1, then 17, which is "Rock"; whatever follows the digits is ignored.
  for (size_t i = 0; i < digits; ++i) genre = std::min(genre * 10 + (text[i] - '0'), kID3GenreCount);
  if (digits == 0 || genre == kID3GenreCount) return std::nullopt;
  return GetID3GenreString(genre);
}

}  // namespace

std::vector<ID3Field> ReadID3Frame(UInt32 majorVersion, UInt32 frameID, ByteSpan payload) {
  const bool isShort = majorVersion < 3;
  const auto payloadWithEncoding = [&] {
    return payload.empty() ? FramePayload({}, Encoding::kLatin1)
                           : FramePayload(payload.subspan(1), static_cast<Encoding>(payload[0]));
  };
  for (const FrameKind& kind : kFrameKinds) {
    if (frameID != (isShort ? kind.shortFrameID : kind.frameID)) continue;
    FramePayload parts = kind.hasEncoding ? payloadWithEncoding() : FramePayload(payload, Encoding::kLatin1);
    // Parts would merely come out empty, so without this test a truncated frame would look like
    // one with empty fields.
    if (payload.size() < kind.fixedSize + kind.terminators * parts.TerminatorSize()) return {};
    return kind.read(parts, isShort);
  }

  // A three-character ID fills the lower three bytes, so its first character sits eight bits
  // lower.
  const UInt32 firstCharacter = isShort ? frameID >> 16 : frameID >> 24;
  if (firstCharacter == 'T') {
    if (payload.empty()) return {};
    std::string text = payloadWithEncoding().Text();
    // A lone field without a key: the first string of the frame. Genres go on to have their number
    // replaced by a name.
    if (frameID != FourCC("TCON") && frameID != FourCC("\0TCO")) return {{nullptr, text}};
    const auto genre = GenreName(text);
    return genre ? Fields{{nullptr, *genre}} : Fields{};
  }
  FramePayload parts(payload, Encoding::kLatin1);
  if (firstCharacter == 'W') return {{nullptr, ID3Link{parts.Latin1()}}};
  return {{nullptr, parts.Data()}};
}

std::vector<ID3Field> ReadID3V1Field(UInt32 offset, ByteSpan bytes) {
  constexpr UInt32 kComment = 97;
  constexpr UInt32 kGenre = 127;
  if (bytes.empty()) return {};
  if (offset == kGenre) {
    // Numbers beyond the table, such as 255, give no field.
    return bytes[0] < kID3GenreCount ? Fields{{nullptr, std::string(GetID3GenreString(bytes[0]))}} : Fields{};
  }
  // Some writers fill up with spaces, some with zeros.
  std::string text = FramePayload(bytes, Encoding::kLatin1).Latin1();
  // When there is nothing but spaces, the search gives npos, npos + 1 is 0, and the whole text
  // goes.
  text.erase(text.find_last_not_of(' ') + 1);
  if (text.empty()) return {};
  if (offset != kComment) return {{nullptr, text}};
  // Version 1 states neither language nor identifier. Fixed ones are given so that callers can
  // look up "text" as in a COMM frame.
  return {{"language", std::string("eng")}, {"identifier", std::string()}, {"text", text}};
}
