#include "file/mp4/MP4MetaData.h"

#include <gtest/gtest.h>

#include "file/mp4/boxes/MP4BoxWriter.h"

namespace {

TEST(MP4MetaData, KeepsTextsThatAreStoredAsNumbers) {
  struct Case {
    const char* key;
    const char* written;
    const char* read;  // null: nothing is stored
  };
  for (const Case& test :
       {Case{"track number", "3/12", "3/12"}, Case{"track number", "7", "7"}, Case{"track number", "12/3", "12"},
        Case{"track number", "A1", nullptr}, Case{"tempo", "120.4", "120"}, Case{"tempo", "fast", nullptr},
        Case{"genre", "Rock", "Rock"}, Case{"genre", "Synthpop", "Synthpop"}, Case{"genre", "Homemade", "Homemade"}}) {
    SCOPED_TRACE(test.written);
    HvQLDictionary info;
    info.AddCString(test.key, test.written);
    MP4MetaData metaData;
    metaData.infoDictionary = QLRef::Retain(info.Get());
    ByteWriter movie;
    WriteMP4Box(movie, FourCC("moov"), [&] { movie.Bytes(metaData.Serialize()); });

    HvQLDictionary found;
    FillInfoDictionaryFromOrbixaUserData(*MP4BoxWalk(movie.Span()).Next(), found);
    QLStringRef text = nullptr;
    ASSERT_EQ(found.GetString(test.key, text), test.read != nullptr);
    if (test.read) {
      EXPECT_EQ(HvQLString::GetText(text, kQLEncoding_UTF8), test.read);
    }
  }
  EXPECT_TRUE(MP4MetaData().Serialize().empty());
}

}  // namespace
