/*
 * Checks how the parser finds its way through a tag: sizes, offsets, frame IDs of different
 * versions, padding and extended headers. MakeTag builds the bytes, where a frame's header may
 * state another size than its payload has, and a TagClient serves them. The tests then ask for the
 * number of frames and for single frames by ID and index. What the payloads contain plays no part,
 * so they are filled with one letter.
 */
#include "id3/TagClient.h"
#include "utility/ByteWriter.h"

namespace {

using Bytes = std::vector<UInt8>;

struct Frame {
  // Three letters for version 2.2 and four for the later ones; MakeTag reads exactly that many.
  const char* frameID;
  // Goes into the header as it is, while size says how many bytes really follow.
  UInt32 storedSize;
  UInt32 size;
};

// Builds header, extended header, frames and padding in this order. The size in the header covers
// all but the header's own ten bytes.
Bytes MakeTag(UInt8 version, const std::vector<Frame>& frames, UInt32 padding, UInt8 flags = 0,
              const Bytes& extendedHeader = {}) {
  ByteWriter body;
  body.Bytes(extendedHeader);
  for (const auto& [frameID, storedSize, size] : frames) {
    body.Bytes(frameID, version < 3 ? 3 : 4);
    // Version 2.2 has frame headers of six bytes, with a size of three bytes and no flags. Later
    // ones take ten.
    version < 3 ? body.Be24(storedSize) : body.Be32(storedSize);
    if (version >= 3) body.Be16(0);
    body.Bytes(Bytes(size, 'x'));
  }
  body.Zeros(padding);
  ByteWriter tag;
  tag.Bytes("ID3", 3);
  // Only two of the four size bytes are used, seven bits each, so a body may have up to 16383
  // bytes. 744 is written as 5 and 104, since 5 * 128 + 104 = 744.
  tag.Bytes(Bytes{version, 0, flags, 0, 0, UInt8(body.Size() >> 7), UInt8(body.Size() & 0x7F)});
  tag.Bytes(body.Span());
  return tag.Release();
}

TEST(ID3Parser, FindsFramesOfEveryVersion) {
  const Bytes v23 = MakeTag(3, {{"TPE1", 5, 5}, {"APIC", 200, 200}, {"APIC", 9, 9}}, 500);
  TagClient tag(v23);
  ASSERT_EQ(tag.OpenStatus(), 0);
  EXPECT_EQ(tag.Number(kID3ParserProperty_TagVersion), 3u);
  EXPECT_EQ(tag.Number(kID3ParserProperty_TagSize), v23.size());
  ID3FrameInfo info;
  ASSERT_EQ(tag.FindFrame(FourCC("APIC"), 1, info), 0);
  // The second picture begins behind the tag's header, 10 + 5 bytes of artist and 10 + 200 of the
  // first picture.
  EXPECT_EQ(info.offset, 10 + 15 + 210u);
  EXPECT_EQ(info.frameSize, 19u);
  EXPECT_EQ(tag.FindFrame(FourCC("APIC"), 2, info), kID3ParserError_NoSuchFrame);
  // A second artist isn't merely absent: this ID may occur only once, which has an error of its
  // own.
  EXPECT_EQ(tag.FindFrame(FourCC("TPE1"), 1, info), kID3ParserError_SingleFrame);
  EXPECT_EQ(tag.FindFrame(FourCC("\0TP1"), 0, info), 0);
  // Either form of an ID finds the frame, but the answer gives the ID that the tag itself uses.
  EXPECT_EQ(info.frameID, FourCC("TPE1"));
  EXPECT_EQ(tag.Number(kID3ParserProperty_FrameCount), 3u);

  const Bytes v22 = MakeTag(2, {{"TP1", 5, 5}, {"COM", 8, 8}}, 0);
  TagClient old(v22);
  ASSERT_EQ(old.FindFrame(FourCC("TPE1"), 0, info), 0);
  EXPECT_EQ(info.frameID, FourCC("\0TP1"));
  EXPECT_EQ(old.Number(kID3ParserProperty_FrameCount), 2u);
}

/// The size field of version 2.4 leaves out every eighth bit, but not all writers know.
TEST(ID3Parser, TellsPlainSizesFromOthers) {
  struct Case {
    const char* name;
    std::vector<Frame> frames;
    UInt32 padding;
  };
  // The bytes 1, 0 mean 128 without the eighth bits and 256 with them. The long padding keeps both
  // readings inside the tag, so what follows has to decide. 300 is 1, 44 and could be read as 172,
  // which ends in the middle of the text. 255 has its top bit set and can only be plain.
  const Case cases[] = {
      {"left out", {{"TIT2", 0x0100, 128}, {"TALB", 4, 4}}, 300},
      {"left out, then padding", {{"TIT2", 4, 4}, {"COMM", 0x0100, 128}}, 300},
      {"left out, then an unknown frame", {{"TIT2", 0x0100, 128}, {"XYZ9", 4, 4}}, 300},
      {"plain", {{"TIT2", 300, 300}, {"TALB", 4, 4}}, 300},
      {"plain, then padding", {{"TALB", 4, 4}, {"TIT2", 300, 300}}, 300},
      {"plain with a top bit", {{"TIT2", 255, 255}, {"TALB", 4, 4}}, 0},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    const Bytes bytes = MakeTag(4, test.frames, test.padding);
    TagClient tag(bytes);
    ASSERT_EQ(tag.Number(kID3ParserProperty_FrameCount), 2u);
    for (UInt32 i = 0; i < 2; ++i) {
      ID3FrameInfo info;
      ASSERT_EQ(tag.FindFrame(0, i, info), 0);
      EXPECT_EQ(info.frameSize, test.frames[i].size + 10);
    }
  }
}

TEST(ID3Parser, PassesOverExtendedHeaders) {
  constexpr UInt8 kFlag = 0x40;
  struct Case {
    const char* name;
    UInt8 version;
    Bytes extendedHeader;
    UInt32 frames = 2;
  };
  for (const Case& test : {
           // In version 2.3 the size leaves out its own four bytes, so 6 stands for ten and 10 for
           // fourteen. In version 2.4 it counts them, and 12 means twelve.
           Case{"with the size of the padding", 3, {0, 0, 0, 6, 0, 0, 0, 0, 0, 9}},
           Case{"with a checksum", 3, {0, 0, 0, 10, 0x80, 0, 0, 0, 0, 9, 1, 2, 3, 4}},
           Case{"whose size counts itself", 4, {0, 0, 0, 12, 1, 0x20, 5, 1, 2, 3, 4, 5}},
           Case{"that is missing", 3, {}},
           Case{"without an end", 3, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0}, 0},
       }) {
    SCOPED_TRACE(test.name);
    const Bytes bytes = MakeTag(test.version, {{"TIT2", 4, 4}, {"TPE1", 5, 5}}, 9, kFlag, test.extendedHeader);
    TagClient tag(bytes);
    EXPECT_EQ(tag.Number(kID3ParserProperty_FrameCount), test.frames);
    ID3FrameInfo info;
    if (test.frames == 0) continue;
    ASSERT_EQ(tag.FindFrame(FourCC("TIT2"), 0, info), 0);
    EXPECT_EQ(info.offset, 10 + test.extendedHeader.size());
  }
}

TEST(ID3Parser, RefusesWhatIsNoTagOrNoProperty) {
  for (const Bytes& bytes : {Bytes{'R', 'I', 'F', 'F', 0, 0, 0, 0, 0, 0}, Bytes{'I', 'D', '3'},
                             Bytes{'I', 'D', '3', 3, 0, 0, 0, 0, 0, 0}, MakeTag(3, {{"TIT2", 0, 0}}, 0)}) {
    // The destructor of the temporary also checks that closing works after a failed opening.
    EXPECT_EQ(TagClient(bytes).OpenStatus(), kID3ParserError_Unspecified);
  }
  const Bytes bytes = MakeTag(3, {{"TIT2", 5, 5}}, 0);
  TagClient tag(bytes);
  // Get passes the size of its variable, here two bytes for a number that needs four.
  UInt16 tooSmall;
  ID3FrameInfo info;
  EXPECT_EQ(tag.Get(kID3ParserProperty_TagSize, tooSmall), kID3ParserError_BadSize);
  EXPECT_EQ(tag.Get(kID3ParserProperty_FrameInfo, info), kID3ParserError_BadSpecifier);
  EXPECT_EQ(tag.Get(FourCC("none"), info), kID3ParserError_UnknownProperty);
  EXPECT_EQ(ID3ParserClose(nullptr), 0);
}

}  // namespace
