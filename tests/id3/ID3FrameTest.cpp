/*
 * Checks how ID3 frames become texts, links and data, and how a whole tag becomes a short list of
 * title, artist and the like. Tags come from a Python script run with mutagen or are put together
 * byte by byte; a TagClient then serves them to the parser. ReadFrame finds a frame through the
 * parser and gives its payload to ReadID3Frame, while TextsOf flattens the fields into a map that
 * can be compared as a whole. The last test uses damaged tags and checks no texts, only that each
 * frame counted can be found.
 */
#include "id3/ID3Frame.h"

#include <map>

#include "Quillon/Quillon.h"
#include "id3/ID3TagBase.h"
#include "id3/TagClient.h"
#include "platform/runtime/QLRef.h"
#include "support/Damage.h"
#include "support/Files.h"

namespace {

using Bytes = std::vector<UInt8>;
using Texts = std::map<std::string, std::string>;

/// All fields as text, under "" when a frame is nothing but the one.
Texts TextsOf(const std::vector<ID3Field>& fields) {
  // A map makes the order of the fields irrelevant, but a missing or surplus field still fails the
  // comparison. Of two fields with the same key the later one wins.
  Texts texts;
  for (const ID3Field& field : fields) {
    // Creates the entry before looking at the kind of value, so a field of an unexpected kind
    // shows up as an empty text instead of vanishing.
    std::string& text = texts[field.key ? field.key : ""];
    if (const auto* plain = std::get_if<std::string>(&field.value)) text = *plain;
    if (const auto* link = std::get_if<ID3Link>(&field.value)) text = "<" + link->text + ">";
    // Copies by length, since picture data may contain zero bytes.
    if (const auto* data = std::get_if<Bytes>(&field.value)) text.assign(data->begin(), data->end());
  }
  return texts;
}

Texts ReadFrame(ByteSpan file, UInt32 frameID) {
  TagClient tag(file);
  ID3FrameInfo info = {};
  EXPECT_EQ(tag.FindFrame(frameID, 0, info), 0);
  // The offset and size found by the parser include the frame's header, which takes ten bytes in
  // versions 2.3 and 2.4. ReadID3Frame wants only what follows it.
  return TextsOf(ReadID3Frame(tag.Number(kID3ParserProperty_TagVersion), frameID,
                              file.subspan(info.offset + 10, info.frameSize - 10)));
}

/// Writes a tag with another program.
constexpr const char* kTagger = R"(
import sys
from mutagen.id3 import APIC, COMM, GEOB, ID3, PRIV, TCON, TIT2, TPE1, TXXX, WOAR, WXXX
path, version, encoding = sys.argv[1], int(sys.argv[2]), int(sys.argv[3])
word = '\u00fcber' if encoding == 0 else '\u00fcber \u20ac \U0001d11e'
tags = ID3()
for frame in [
    TIT2(text=word), TPE1(text='Somebody'), TCON(text='(17)'), TXXX(desc='what', text=word),
    COMM(lang='eng', desc='OrbxNORM', text='0001'), COMM(lang='deu', desc='', text=word),
    WXXX(desc='home', url='http://example.com/'), APIC(mime='image/png', type=3, desc=word, data=b'P\0N'),
    GEOB(mime='text/plain', filename='a.txt', desc='note', data=b'text'),
]:
    frame.encoding = encoding
    tags.add(frame)
tags.add(WOAR(url='http://example.org/'))
tags.add(PRIV(owner='somebody', data=b'secret'))
tags.save(path, v2_version=version)
)";

TEST(ID3Frame, ReadsWhatATaggerWrites) {
  const TemporaryFolder folder;
  // Version 2.3 knows only encodings 0 and 1; 2 and 3 came with version 2.4.
  for (const auto& [version, encoding] :
       {std::pair{3, 0}, std::pair{3, 1}, std::pair{4, 0}, std::pair{4, 1}, std::pair{4, 2}, std::pair{4, 3}}) {
    SCOPED_TRACE(testing::Message() << "version " << version << ", encoding " << encoding);
    // The old file goes first, because mutagen would otherwise save into the tag of the previous
    // round. The quotes around END keep the shell from touching the script, whose text begins and
    // ends with a line break, so that END stands on a line of its own.
    RunTool("rm -f " + folder / "tag" + "; /usr/bin/python3 - " + folder / "tag" + " " + std::to_string(version) + " " +
            std::to_string(encoding) + " <<'END'" + kTagger + "END");
    const Bytes file = ReadWholeFile(folder / "tag");
    // Must match the word in the script. Encoding 0 is Latin-1, which has neither the euro sign
    // nor the clef; the clef also needs two units in UTF-16.
    const std::string word = encoding == 0 ? "\u00fcber" : "\u00fcber \u20ac \U0001d11e";

    EXPECT_EQ(ReadFrame(file, FourCC("TIT2")), (Texts{{"", word}}));
    EXPECT_EQ(ReadFrame(file, FourCC("TCON")), (Texts{{"", "Rock"}}));
    EXPECT_EQ(ReadFrame(file, FourCC("TXXX")), (Texts{{"identifier", "what"}, {"text", word}}));
    EXPECT_EQ(ReadFrame(file, FourCC("WXXX")), (Texts{{"identifier", "home"}, {"text", "<http://example.com/>"}}));
    EXPECT_EQ(ReadFrame(file, FourCC("WOAR")), (Texts{{"", "<http://example.org/>"}}));
    // The type 3 is delivered as its name. The length 3 is given for the data because a literal
    // alone would end at the zero byte.
    EXPECT_EQ(ReadFrame(file, FourCC("APIC")), (Texts{{"MIME", "image/png"},
                                                      {"picturetype", "Cover (front)"},
                                                      {"identifier", word},
                                                      {"data", std::string("P\0N", 3)}}));
    EXPECT_EQ(ReadFrame(file, FourCC("GEOB")),
              (Texts{{"MIME", "text/plain"}, {"filename", "a.txt"}, {"identifier", "note"}, {"data", "text"}}));
    EXPECT_EQ(ReadFrame(file, FourCC("PRIV")), (Texts{{"identifier", "somebody"}, {"data", "secret"}}));

    TagClient tag(file);
    const auto pairs = ReadID3Info(tag.Parser());
    // The script writes two comments. The one described as "OrbxNORM" must not appear, so the text
    // of the other is expected.
    EXPECT_EQ(Texts(pairs.begin(), pairs.end()),
              (Texts{{"title", word}, {"artist", "Somebody"}, {"genre", "Rock"}, {"comments", word}}));
  }
}

TEST(ID3Frame, ReadsTagsThatPlayersCannotTakeForSound) {
  // A zero is put after 0xFF so that 0xFF, 0xFE can't be mistaken for the start of an MPEG frame.
  // Both arrays spell the same letter in UTF-16 behind a byte order mark.
  const Bytes kPlain = {1, 0xFF, 0xFE, 0xE9, 0}, kChanged = {1, 0xFF, 0, 0xFE, 0xE9, 0};
  // The first four bytes give the length before the change, 5, and the six changed bytes follow.
  const Bytes kWithLength = {0, 0, 0, 5, 1, 0xFF, 0, 0xFE, 0xE9, 0};
  struct Case {
    const char* name;
    UInt8 version;
    UInt8 tagFlags;
    // What the frame's header says, which may differ from the number of bytes stored. In the first
    // case it is 5 for six bytes, as the size was taken before the zero went in.
    UInt8 titleSize;
    UInt8 titleFlags;
    const Bytes& title;
  };
  for (const Case& test : {
           Case{"the whole tag", 3, 0x80, 5, 0, kChanged},
           Case{"only as its header says", 3, 0x80, 5, 0, kPlain},
           Case{"every frame", 4, 0x80, 6, 0, kChanged},
           Case{"one frame", 4, 0, 10, 3, kWithLength},
       }) {
    SCOPED_TRACE(test.name);
    // 22 is the title's header of ten bytes plus the whole artist frame of twelve. With at most
    // ten bytes of title the sum is 32, which fits the seven usable bits of the last size byte.
    Bytes file = {'I', 'D', '3', test.version, 0, test.tagFlags, 0, 0, 0, UInt8(22 + test.title.size())};
    for (const Bytes& part : {Bytes{'T', 'I', 'T', '2', 0, 0, 0, test.titleSize, 0, test.titleFlags}, test.title,
                              Bytes{'T', 'P', 'E', '1', 0, 0, 0, 2, 0, 0, 0, 'A'}}) {
      file.insert(file.end(), part.begin(), part.end());
    }
    TagClient tag(file);
    const std::vector<std::pair<const char*, std::string>> info = ReadID3Info(tag.Parser());
    // The artist stands behind the title, so it is found only if the title's size was understood
    // in the right way.
    EXPECT_EQ((Texts{info.begin(), info.end()}), (Texts{{"artist", "A"}, {"title", "\u00e9"}}));
  }
}

TEST(ID3Frame, PropertyGivesObjects) {
  Bytes file(128, ' ');
  std::ranges::copy(std::string_view("TAGTitle"), file.begin());
  file[97] = '!';
  file[127] = 200;
  TagClient tag(file);
  const auto copy = [&](UInt32 offset, OSStatus expected) {
    // Starts as null, so that Adopt never gets an undefined pointer when the property is refused.
    QLTypeRef object = nullptr;
    EXPECT_EQ(tag.Get(kID3ParserProperty_FrameData, object, &offset, sizeof offset), expected) << offset;
    return QLRef::Adopt(object);
  };
  // In a tag of version 1, frames are asked for by their offset: 3 is the title, 33 the artist, 97
  // the comment and 127 the genre.
  EXPECT_TRUE(QLEqual(copy(3, 0), QLRef::Adopt(QLStringCreateWithUTF8("Title"))));
  const QLRef comment = copy(97, 0);
  EXPECT_EQ(QLGetTypeID(comment), kQLType_Dictionary);
  copy(33, kID3ParserError_Unspecified);  // nothing but blanks
  // Genre 200 has no name. The frame is there, but gives no object.
  copy(127, kID3ParserError_Unspecified);
  // Offset 4 lies inside the title, and only the beginning of a frame will do.
  copy(4, kID3ParserError_NoSuchFrame);
}

TEST(ID3Frame, GenresMayBeNumbers) {
  const std::pair<const char*, const char*> genres[] = {
      {"(17)", "Rock"},   {"((17)", "Rock"}, {"(17)Loud", "Rock"},      {"Rock", "Rock"},
      {"(148)", nullptr}, {"(RX)", nullptr}, {"(99999999999)", nullptr}};
  // A number in parentheses wins over text behind it. Where there is no name for it, or it is too
  // large for 32 bits, no field is delivered, not even an empty one.
  for (const auto& [written, name] : genres) {
    // The first byte is the encoding. It is added as a character of its own, since a literal
    // beginning with a zero byte would come out empty.
    const std::string payload = std::string(1, '\0') + written;
    const auto fields =
        ReadID3Frame(3, FourCC("TCON"), ByteSpan(reinterpret_cast<const UInt8*>(payload.data()), payload.size()));
    EXPECT_EQ(TextsOf(fields), name ? (Texts{{"", name}}) : Texts()) << written;
  }
}

TEST(ID3Frame, OldPicturesNameTheirFormatInThreeLetters) {
  // After the encoding come three letters instead of a MIME type ended by a zero. The picture type
  // 200 is out of range and is read as "Other".
  const Bytes payload = {0, 'P', 'N', 'G', 200, 'a', 0, 1, 2};
  // IDs of three letters are kept in four bytes with a zero in front.
  EXPECT_EQ(TextsOf(ReadID3Frame(2, FourCC("\0PIC"), payload)),
            (Texts{{"MIME", "PNG"}, {"picturetype", "Other"}, {"identifier", "a"}, {"data", "\1\2"}}));
}

TEST(ID3Frame, VersionOneTagsLookLikeVersionTwo) {
  Bytes file(128, ' ');
  const auto put = [&](size_t offset, std::string_view text) { std::ranges::copy(text, file.begin() + offset); };
  put(0, "TAG");
  put(3, "Title");
  // The artist is padded with zeros and the other fields with blanks; neither may end up in the
  // texts.
  std::fill_n(file.begin() + 33, 30, 0);
  put(33, "Artist");
  put(93, "1999");
  put(97, "Comment");
  file[127] = 17;

  TagClient tag(file);
  EXPECT_EQ(tag.Number(kID3ParserProperty_TagVersion), 1u);
  EXPECT_EQ(tag.Number(kID3ParserProperty_TagSize), 128u);
  // The album counts as a frame although it is blank. It is missing only from the pairs below.
  EXPECT_EQ(tag.Number(kID3ParserProperty_FrameCount), 6u);
  ID3FrameInfo info;
  ASSERT_EQ(tag.FindFrame(FourCC("\0TP1"), 0, info), 0);
  EXPECT_EQ(info.offset, 33u);
  EXPECT_EQ(tag.FindFrame(FourCC("TPE1"), 1, info), kID3ParserError_NoSuchFrame);
  const auto pairs = ReadID3Info(tag.Parser());
  EXPECT_EQ(
      Texts(pairs.begin(), pairs.end()),
      (Texts{{"title", "Title"}, {"artist", "Artist"}, {"year", "1999"}, {"genre", "Rock"}, {"comments", "Comment"}}));
}

TEST(ID3Frame, DamagedTagsEndInAResult) {
  const TemporaryFolder folder;
  for (const char* arguments : {" 3 1", " 4 2"}) {
    RunTool("rm -f " + folder / "tag" + "; /usr/bin/python3 - " + folder / "tag" + arguments + " <<'END'" + kTagger +
            "END");
    ForDamagedCopies(ReadWholeFile(folder / "tag"), 3000, [](ByteSpan bytes) {
      TagClient tag(bytes);
      // Damage may hit the tag's header, and then there is no parser to ask.
      if (tag.OpenStatus() != 0) return;
      ReadID3Info(tag.Parser());
      UInt32 count = 0;
      tag.Get(kID3ParserProperty_FrameCount, count);
      for (UInt32 i = 0; i < count; ++i) {
        ID3FrameInfo info;
        // The ID 0 matches any frame, so the index runs over the whole tag. The count and the
        // search have to agree even in damaged tags.
        ASSERT_EQ(tag.FindFrame(0, i, info), 0);
        // Added in 64 bits, because a damaged size could make the sum wrap around in 32 and pass
        // the comparison.
        if (UInt64{info.offset} + info.frameSize <= bytes.size()) {
          // The header is left in front of the payload, and the version is 3 for both tags. The
          // reader has to get through any bytes, so these needn't make sense.
          ReadID3Frame(3, info.frameID, bytes.subspan(info.offset, info.frameSize));
        }
      }
    });
  }
}

}  // namespace
