/*
 * Asks the one ConverterRegistry which formats its codecs handle, which encoder fits a
 * description, and what belongs in the open fields of a format. The expected lists are exact, so a
 * further codec in the registry changes them.
 */
#include "AudioConverter/ConverterRegistry.h"
#include "Sonorix/AudioComponent.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::ElementsAre;
using testing::SizeIs;

// A constant with an address, as FindEncoder reads the id through a pointer.
constexpr UInt32 kMuLaw = kFormatID_MuLaw;

TEST(ConverterRegistry, ListsWhatCodecsHandle) {
  ConverterRegistry& registry = ConverterRegistry::Instance();
  EXPECT_THAT(registry.GetOutputFormats(), ElementsAre(kFormatID_ALaw, kFormatID_LinearPCM, kMuLaw));
  EXPECT_THAT(registry.GetInputFormats(), ElementsAre(kFormatID_ALaw, kFormatID_LinearPCM, kMuLaw));
  EXPECT_THAT(registry.GetDecoders(kMuLaw), SizeIs(1));
  EXPECT_THAT(registry.GetDecoders(kFormatID_LinearPCM), SizeIs(0));
}

TEST(ConverterRegistry, FindsEncodersByAnySpecifier) {
  ConverterRegistry& registry = ConverterRegistry::Instance();
  const AudioStreamBasicDescription format{8000, kMuLaw, 0, 0, 0, 0, 1, 0, 0};
  const AudioClassDescription classes[] = {{kComponentType_Encoder, kMuLaw, FourCC("none")},
                                           {FourCC("nlen"), kMuLaw, kComponentManufacturer_Quorvel}};
  // The specifier is untyped memory with a size: 4 bytes for an id, 40 for a format, 24 for two
  // class descriptions. With 41 bytes it is none of these, and the call throws.
  ConverterFactory& encoder = registry.FindEncoder(sizeof kMuLaw, &kMuLaw);
  EXPECT_EQ(&registry.FindEncoder(sizeof format, &format), &encoder);
  EXPECT_EQ(&registry.FindEncoder(sizeof classes, classes), &encoder);
  EXPECT_THROW(registry.FindEncoder(sizeof format + 1, &format), OSStatus);
  EXPECT_EQ(registry.FindFactoryByFormatIDs(kMuLaw, kFormatID_ALaw), nullptr);
}

TEST(ConverterRegistry, CompletesFormats) {
  AudioStreamBasicDescription format{8000, kMuLaw, 0, 0, 0, 0, 2, 0, 0};
  ConverterRegistry::Instance().GetFormatInfo(0, nullptr, format);
  // Two channels with one byte each make a packet of 2 bytes.
  EXPECT_EQ(format.bytesPerPacket, 2u);
  EXPECT_EQ(format.framesPerPacket, 1u);
  EXPECT_EQ(format.bitsPerChannel, 8u);
}

}  // namespace
