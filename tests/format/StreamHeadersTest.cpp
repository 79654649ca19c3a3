/*
 * Checks what the format properties read out of stream headers: MPEG-4 descriptors, sample
 * entries, MPEG packets, ID3 tags and packed codec headers. The byte arrays at the top serve as
 * specifiers, and AskAbout, StatusOf and Pack hand them to the property interface. Several tests
 * go in a circle, turning one form into another and back, so that reading and writing check each
 * other. The last test feeds damaged copies of the same bytes to the properties and looks only at
 * whether the reported sizes stay within bounds.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "format/Ask.h"
#include "support/Damage.h"
#include "utility/ByteWriter.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

using Bytes = std::vector<UInt8>;

// AAC LC, 44100 Hz, two channels. The decoder configuration lies in the descriptor.
const Bytes kDecoderConfig = {4, 0x80, 0x80, 0x80, 20, 0x40, 0x15, 0,    0x18, 0, 0,    1,   0xF4,
                              0, 0,    1,    0xF4, 0,  5,    0x80, 0x80, 0x80, 2, 0x12, 0x10};
// Each size is written in four bytes of seven bits, the top bit saying that another byte follows.
// 34 counts three bytes of its own, the 25 of kDecoderConfig and the six of the closing
// descriptor. In the short form below, the sizes take one byte each, which leaves 3 + 19 + 3 = 25.
const Bytes kESDescriptor = {3,    0x80, 0x80, 0x80, 34, 0,    0,    0,    4,    0x80, 0x80, 0x80, 20,
                             0x40, 0x15, 0,    0x18, 0,  0,    1,    0xF4, 0,    0,    1,    0xF4, 0,
                             5,    0x80, 0x80, 0x80, 2,  0x12, 0x10, 6,    0x80, 0x80, 0x80, 1,    2};
// The same from a writer that keeps sizes short.
const Bytes kShortESDescriptor = {3,    25, 0, 0, 0,    4, 17, 0x40, 0x15, 0,    0x18, 0, 0, 1,
                                  0xF4, 0,  0, 1, 0xF4, 0, 5,  2,    0x12, 0x10, 6,    1, 2};
// 48000 Hz, 5.1 channels.
const Bytes kAC3Header = {0x0B, 0x77, 0, 0, 0x1C, 0x40, 0xE1, 0, 0, 0};

Bytes SampleEntry(const char* type, const Bytes& payload) {
  ByteWriter entry;
  // The size counts itself, the type and the 40 bytes of fixed fields: 4 + 4 + 40 = 48.
  entry.Be32(48 + payload.size());
  entry.Be32(SONORIX_4CC(type));
  entry.Zeros(40);
  entry.Bytes(payload);
  return entry.Release();
}

// Asks for a packed header around a cookie. The request only points at the cookie, which has to
// live until the call returns.
Bytes Pack(const char* format, const Bytes& cookie) {
  CodecHeaderRequest request = {};
  request.format.formatID = SONORIX_4CC(format);
  // Wider than the 16 bits that the header has for it: only 0x1234 comes out again.
  request.value = 0x51234;
  request.magicCookie = cookie.data();
  request.magicCookieSize = cookie.size();
  return Ask<UInt8>(kFormatProperty_PackedHeader, sizeof request, &request);
}

template <class Item>
std::vector<Item> AskAbout(UInt32 propertyID, const Bytes& bytes) {
  return Ask<Item>(propertyID, bytes.size(), bytes.data());
}

OSStatus StatusOf(UInt32 propertyID, const Bytes& bytes) {
  // Asks straight away with room for 256 bytes, so the status is that of the answer itself and not
  // of a question for its size.
  return Asked<UInt8>(propertyID, bytes.size(), bytes.data(), 256).status;
}

}  // namespace

TEST(StreamHeaders, DescriptorsTellFormatAndLayout) {
  for (const auto& [property, bytes] : {std::pair{kFormatProperty_FormatFromESDescriptor, kESDescriptor},
                                        {kFormatProperty_FormatFromESDescriptor, kShortESDescriptor},
                                        {kFormatProperty_FormatFromDecoderConfig, kDecoderConfig}}) {
    // at(0) throws on an empty answer, so a refused property fails the test instead of reading
    // past the end.
    const auto format = AskAbout<AudioStreamBasicDescription>(property, bytes).at(0);
    EXPECT_EQ(format.formatID, SONORIX_4CC("aac "));
    EXPECT_EQ(format.sampleRate, 44100);
    EXPECT_EQ(format.framesPerPacket, 1024u);
    EXPECT_EQ(format.channelsPerFrame, 2u);
  }
  EXPECT_EQ(AskAbout<AudioChannelLayout>(kFormatProperty_LayoutFromESDescriptor, kESDescriptor).at(0).layoutTag,
            UInt32{kChannelLayoutTag_Stereo});
  EXPECT_EQ(AskAbout<AudioChannelLayout>(kFormatProperty_LayoutFromDecoderConfig, kDecoderConfig).at(0).layoutTag,
            UInt32{kChannelLayoutTag_Stereo});

  // Starts at a value that no answer would give, to show that a failed question sets the size to
  // zero.
  UInt32 size = 99;
  EXPECT_NE(AudioFormatGetPropertyInfo(kFormatProperty_LayoutFromESDescriptor, 4, "none", &size), 0);
  EXPECT_EQ(size, 0u);
}

TEST(StreamHeaders, DescriptorsAndConfigurationsTurnIntoEachOther) {
  // The way from a configuration to a descriptor adds 14 bytes, 8 in front and 6 behind, and the
  // way back takes them off.
  EXPECT_EQ(AskAbout<UInt8>(kFormatProperty_ESDescriptorFromDecoderConfig, kDecoderConfig), kESDescriptor);
  EXPECT_EQ(AskAbout<UInt8>(kFormatProperty_DecoderConfigFromESDescriptor, kESDescriptor), kDecoderConfig);

  // Only the outermost size is rewritten in the long form. Seven bytes are skipped: five of the
  // outer descriptor, then the tag and short size of the inner one. The last three bytes are the
  // closing descriptor. The 17 bytes between them are copied as they stand, with their own short
  // size.
  Bytes inLongForm = {4, 0x80, 0x80, 0x80, 17};
  inLongForm.insert(inLongForm.end(), kShortESDescriptor.begin() + 7, kShortESDescriptor.end() - 3);
  EXPECT_EQ(AskAbout<UInt8>(kFormatProperty_DecoderConfigFromESDescriptor, kShortESDescriptor), inLongForm);

  // The configuration must fill the specifier exactly; even one zero byte behind it is refused.
  Bytes longer = kDecoderConfig;
  longer.push_back(0);
  UInt32 size = 0;
  EXPECT_EQ(
      AudioFormatGetPropertyInfo(kFormatProperty_ESDescriptorFromDecoderConfig, longer.size(), longer.data(), &size),
      kFormatError_BadPropertySize);
}

TEST(StreamHeaders, SampleEntriesTellFormatAndCookie) {
  const Bytes entry = SampleEntry("mp4a", kESDescriptor);
  // "mp4a" doesn't name the codec by itself, so the ID comes from the descriptor inside. "samr" is
  // already the format ID and needs no payload.
  EXPECT_THAT(AskAbout<UInt32>(kFormatProperty_FormatIDFromSampleEntry, entry), ElementsAre(SONORIX_4CC("aac ")));
  EXPECT_EQ(AskAbout<UInt8>(kFormatProperty_MagicCookieFromSampleEntry, entry), kESDescriptor);
  EXPECT_THAT(AskAbout<UInt32>(kFormatProperty_FormatIDFromSampleEntry, SampleEntry("samr", {})),
              ElementsAre(SONORIX_4CC("samr")));
  // 40 bytes end within the 48 that every entry begins with.
  EXPECT_EQ(StatusOf(kFormatProperty_FormatIDFromSampleEntry, Bytes(entry.begin(), entry.begin() + 40)),
            kFormatError_Unspecified);
}

TEST(StreamHeaders, PacketsAndTags) {
  const Bytes mp3 = {0xFF, 0xFB, 0x90, 0x00};
  // This property has no size to ask for beforehand, as the check below shows, so the room of 40
  // bytes for one description is given outright.
  const Asked<AudioStreamBasicDescription> asked(kFormatProperty_FormatFromMPEGPacket, 4, mp3.data(), 40);
  ASSERT_EQ(asked.status, 0);
  EXPECT_EQ(asked.items[0].formatID, SONORIX_4CC(".mp3"));
  EXPECT_EQ(asked.items[0].sampleRate, 44100);
  UInt32 size = 0;
  EXPECT_EQ(AudioFormatGetPropertyInfo(kFormatProperty_FormatFromMPEGPacket, 4, mp3.data(), &size),
            kFormatError_PropertyNotSupported);

  // A tag of version 1 has a fixed size of 128 bytes, whatever follows its three letters.
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_ID3TagSize, 10, "TAG title "), ElementsAre(128));
  // The last two bytes hold seven bits each: 1 * 128 + 1 = 129. The flag 0x10 announces a footer,
  // so ten bytes for it are added to the ten of the header.
  EXPECT_THAT(Ask<UInt32>(kFormatProperty_ID3TagSize, 10, "ID3\4\0\x10\0\0\1\1"), ElementsAre(129 + 20));
}

TEST(PackedCodecHeader, CarriesAnAACConfiguration) {
  const Bytes header = Pack("aach", kESDescriptor);
  // Four bytes of format ID, the low 16 bits of the value, then at index 7 the number of
  // configuration bytes that follow. Of the whole descriptor only those two bytes are kept.
  EXPECT_THAT(header, ElementsAre('a', 'a', 'c', 'h', 0x12, 0x34, 1, 2, 0x12, 0x10));

  const auto format = AskAbout<AudioStreamBasicDescription>(kFormatProperty_FormatFromPackedHeader, header).at(0);
  EXPECT_EQ(format.formatID, SONORIX_4CC("aach")) << "what the header says, not the configuration";
  EXPECT_EQ(format.sampleRate, 44100);
  EXPECT_EQ(AskAbout<AudioChannelLayout>(kFormatProperty_LayoutFromPackedHeader, header).at(0).layoutTag,
            UInt32{kChannelLayoutTag_Stereo});
  const Bytes cookie = AskAbout<UInt8>(kFormatProperty_MagicCookieFromPackedHeader, header);
  // The cookie need not equal the descriptor that went in; it is enough that packing it gives the
  // same header.
  EXPECT_EQ(Pack("aach", cookie), header);

  // There is room for four bytes, but the value is delivered in the two that the header stores.
  const Asked<UInt32> value(kFormatProperty_ValueFromPackedHeader, header.size(), header.data(), 4);
  EXPECT_EQ(value.status, 0);
  EXPECT_EQ(value.size, 2u);
}

TEST(PackedCodecHeader, CarriesAnAC3Header) {
  const Bytes header = Pack("ac-3", kAC3Header);
  // Eight bytes stand in front, as for AAC, and the ten of the AC-3 header follow unchanged.
  ASSERT_EQ(header.size(), 18u);
  const auto format = AskAbout<AudioStreamBasicDescription>(kFormatProperty_FormatFromPackedHeader, header).at(0);
  EXPECT_EQ(format.sampleRate, 48000);
  EXPECT_EQ(format.channelsPerFrame, 6u);
  // The low half of a layout tag is its number of channels.
  EXPECT_EQ(AskAbout<AudioChannelLayout>(kFormatProperty_LayoutFromPackedHeader, header).at(0).layoutTag & 0xFFFF, 6u);

  const Bytes cookie = AskAbout<UInt8>(kFormatProperty_MagicCookieFromPackedHeader, header);
  ASSERT_EQ(cookie.size(), 11u);
  // The cookie of 11 bytes is a different form from the ten that went in, and Pack has to accept
  // both.
  EXPECT_EQ(AskAbout<AudioStreamBasicDescription>(kFormatProperty_FormatFromPackedHeader, Pack("ac-3", cookie))
                .at(0)
                .channelsPerFrame,
            6u);
}

TEST(PackedCodecHeader, RefusesWhatDoesNotFit) {
  Bytes header = Pack("aac ", kESDescriptor);
  // Index 7 is the length of the configuration, so the header now promises more than its own size
  // allows.
  header[7] = 3;  // one byte more than there is
  EXPECT_EQ(StatusOf(kFormatProperty_FormatFromPackedHeader, header), kFormatError_BadSpecifierSize);
  EXPECT_THAT(Pack("lpcm", kESDescriptor), testing::IsEmpty());

  CodecHeaderRequest request = {};
  request.format.formatID = SONORIX_4CC("ac-3");
  // As long as the cookie of an AC-3 header, but all zeros: the length alone must not be enough to
  // accept it.
  const Bytes noBox(11);
  request.magicCookie = noBox.data();
  request.magicCookieSize = noBox.size();
  // Refers to the request rather than copying it, so the changes made to it further down take
  // effect in the next call.
  const auto pack = [&](UInt32 size) { return Asked<UInt8>(kFormatProperty_PackedHeader, size, &request, 256).status; };
  EXPECT_EQ(pack(sizeof request), kFormatError_UnknownFormat);
  EXPECT_EQ(pack(81), kFormatError_BadSpecifierSize);

  // 300 configuration bytes cannot be told in one.
  ByteWriter descriptor;
  descriptor.Bytes(Bytes{3, 0x82, 0x45, 0, 0, 0, 4, 0x82, 0x3D, 0x40, 0x15});
  descriptor.Zeros(11);
  // The size 0x82, 0x2C is 2 * 128 + 44 = 300: the two bytes written here and the 298 zeros after
  // them.
  descriptor.Bytes(Bytes{5, 0x82, 0x2C, 0x12, 0x10});
  descriptor.Zeros(298);
  request.format.formatID = SONORIX_4CC("aac ");
  request.magicCookie = descriptor.Data();
  request.magicCookieSize = descriptor.Size();
  EXPECT_EQ(pack(sizeof request), kFormatError_UnknownFormat);
}

TEST(StreamHeaders, SurviveDamage) {
  const UInt32 properties[] = {
      kFormatProperty_FormatFromESDescriptor,        kFormatProperty_FormatFromDecoderConfig,
      kFormatProperty_LayoutFromESDescriptor,        kFormatProperty_LayoutFromDecoderConfig,
      kFormatProperty_ESDescriptorFromDecoderConfig, kFormatProperty_DecoderConfigFromESDescriptor,
      kFormatProperty_FormatIDFromSampleEntry,       kFormatProperty_MagicCookieFromSampleEntry,
      kFormatProperty_FormatFromPackedHeader,        kFormatProperty_LayoutFromPackedHeader,
      kFormatProperty_MagicCookieFromPackedHeader,   kFormatProperty_ID3TagSize};
  for (const Bytes& good : {kESDescriptor, kShortESDescriptor, kDecoderConfig, SampleEntry("mp4a", kESDescriptor),
                            Pack("aac ", kESDescriptor), Pack("ac-3", kAC3Header)}) {
    ForDamagedCopies(good, 1000, [&](ByteSpan damaged) {
      for (const UInt32 property : properties) {
        UInt32 size = 0;
        // Refusing damaged bytes is a good result. Only a property that claims to have an answer
        // is asked for it.
        if (AudioFormatGetPropertyInfo(property, damaged.size(), damaged.data(), &size) != 0) continue;
        // Stops a size taken from damaged bytes before it is used as the room for the answer. The
        // 256 bytes leave space for properties whose answer is longer than their input.
        ASSERT_LE(size, damaged.size() + 256);
        // The status doesn't matter here, only that the call copes with the size it has just
        // reported.
        Asked<UInt8>(property, damaged.size(), damaged.data(), size);
      }
    });
  }
}
