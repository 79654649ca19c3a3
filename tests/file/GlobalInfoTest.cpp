#include <gtest/gtest.h>

#include <algorithm>

#include "support/AudioFiles.h"

namespace {

template <class Item, class Specifier>
std::vector<Item> List(UInt32 property, const Specifier& specifier) {
  UInt32 size = 0;
  EXPECT_EQ(AudioFileGetGlobalInfoSize(property, sizeof specifier, &specifier, &size), kNoError);
  std::vector<Item> items(size / sizeof(Item) + 1);
  size = static_cast<UInt32>(items.size() * sizeof(Item));
  EXPECT_EQ(AudioFileGetGlobalInfo(property, sizeof specifier, &specifier, &size, items.data()), kNoError);
  items.resize(size / sizeof(Item));
  return items;
}

TEST(FileTypeInfo, FindsTypesByWhatTheyAreCalled) {
  struct Case {
    UInt32 property;
    const char* text;
    bool found;
  };
  for (const Case& test :
       {Case{kFileTypeInfo_TypesForExtension, "au", true}, Case{kFileTypeInfo_TypesForExtension, "AU", false},
        Case{kFileTypeInfo_TypesForMIMEType, "audio/basic", true},
        Case{kFileTypeInfo_TypesForUTI, "public.au-audio", true}}) {
    const QLStringRef text = QLStringCreateWithUTF8(test.text);
    const std::vector<OSType> types = List<OSType>(test.property, text);
    EXPECT_EQ(types == std::vector<OSType>{kFileType_NeXT}, test.found) << test.text;
    QLRelease(text);
  }
  EXPECT_EQ(List<OSType>(kFileTypeInfo_TypesForKTCTypeCode, FourCC("NxTs")), std::vector<OSType>{kFileType_NeXT});
}

TEST(FileTypeInfo, TellsWhatATypeHolds) {
  const OSType type = kFileType_NeXT;
  EXPECT_EQ(List<UInt32>(kFileTypeInfo_FormatIDs, type), (std::vector<UInt32>{kFormatID_LinearPCM, kFormatID_MuLaw}));
  const AudioFileTypeWithFormat linear{type, kFormatID_LinearPCM};
  EXPECT_EQ(List<AudioStreamBasicDescription>(kFileTypeInfo_StreamDescriptions, linear).size(), 6u);
  const AudioFileTypeWithFormat muLaw{type, kFormatID_MuLaw};
  EXPECT_EQ(List<AudioStreamBasicDescription>(kFileTypeInfo_StreamDescriptions, muLaw)[0].formatID, kFormatID_MuLaw);

  // These are questions that can be asked; the answer is that there are none.
  EXPECT_TRUE(List<UInt32>(kFileTypeInfo_KTCTypeCodes, OSType{kFileType_HVF}).empty());
  const AudioFileTypeWithFormat linearInM4A{kFileType_M4A, kFormatID_LinearPCM};
  EXPECT_TRUE(List<AudioStreamBasicDescription>(kFileTypeInfo_StreamDescriptions, linearInM4A).empty());

  QLStringRef name = nullptr;
  UInt32 size = sizeof name;
  ASSERT_EQ(AudioFileGetGlobalInfo(kFileTypeInfo_FileTypeName, sizeof type, &type, &size, &name), kNoError);
  char text[32];
  QLStringGetCString(name, text, sizeof text, kQLEncoding_UTF8);
  EXPECT_STREQ(text, "NeXT/Sun");
  QLRelease(name);

  QLArrayRef extensions = nullptr;
  ASSERT_EQ(AudioFileGetGlobalInfo(kFileTypeInfo_Extensions, sizeof type, &type, &size, &extensions), kNoError);
  EXPECT_EQ(QLArrayGetCount(extensions), 2u);
  QLRelease(extensions);
}

TEST(FileTypeInfo, ListsWhatFitsAndTellsTheWholeSize) {
  UInt32 whole = 0;
  ASSERT_EQ(AudioFileGetGlobalInfoSize(kFileTypeInfo_Readable, 0, nullptr, &whole), kNoError);
  std::vector<OSType> types(whole / sizeof(OSType));
  UInt32 size = sizeof(OSType);
  ASSERT_EQ(AudioFileGetGlobalInfo(kFileTypeInfo_Readable, 0, nullptr, &size, types.data()), kNoError);
  EXPECT_EQ(size, whole);
  ASSERT_EQ(AudioFileGetGlobalInfo(kFileTypeInfo_Writable, 0, nullptr, &size, types.data()), kNoError);
  EXPECT_TRUE(std::ranges::is_sorted(types));
  EXPECT_NE(std::ranges::find(types, OSType{kFileType_NeXT}), types.end());
}

TEST(FileTypeInfo, RefusesWhatItCannotAnswer) {
  const OSType unknown = FourCC("none");
  UInt8 value[64];
  const auto ask = [&](UInt32 property, UInt32 specifierSize, const void* specifier, UInt32 size) {
    return AudioFileGetGlobalInfo(property, specifierSize, specifier, &size, value);
  };
  EXPECT_EQ(ask(kFileTypeInfo_Extensions, 4, &unknown, sizeof(QLArrayRef)), kFileError_UnsupportedFileType);
  EXPECT_EQ(ask(kFileTypeInfo_Extensions, 4, nullptr, sizeof(QLArrayRef)), kParameterError);
  EXPECT_EQ(ask(kFileTypeInfo_Extensions, 3, &unknown, sizeof(QLArrayRef)), kFileError_BadPropertySize);
  EXPECT_EQ(ask(kFileTypeInfo_AllExtensions, 0, nullptr, 3), kFileError_BadPropertySize);
  EXPECT_EQ(ask(unknown, 0, nullptr, sizeof value), kFileError_Unspecified);
}

}  // namespace
