#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "platform/runtime/LinkTimeVersion.h"
#include "platform/runtime/QLObject.h"
#include "support/Files.h"
#include "utility/HvQLPreferences.h"
#include "utility/SonorixBundle.h"

namespace {

QLRef String(const char* text) { return QLRef::Adopt(QLStringCreateWithUTF8(text)); }

TEST(QLWrappers, ReadByTypeAndFailSoftly) {
  HvQLDictionary dictionary;
  EXPECT_TRUE(dictionary.AddFloat32("float", 2.7f));
  EXPECT_TRUE(dictionary.AddCString("text", "five"));
  EXPECT_TRUE(dictionary.AddUInt32("large", 0xFFFFFFFF));
  EXPECT_TRUE(dictionary.AddBool("no", false));
  EXPECT_FALSE(dictionary.AddString("null", nullptr));

  UInt32 integer = 99;
  EXPECT_TRUE(dictionary.GetUInt32("float", integer));
  EXPECT_EQ(integer, 2u);
  EXPECT_FALSE(dictionary.GetUInt32("text", integer));
  EXPECT_FALSE(dictionary.GetUInt32("missing", integer));
  EXPECT_EQ(integer, 2u);
  EXPECT_TRUE(dictionary.GetUInt32("large", integer));
  EXPECT_EQ(integer, 0xFFFFFFFF);
  bool flag;
  EXPECT_TRUE(dictionary.GetBool("float", flag));
  EXPECT_TRUE(flag);
  EXPECT_TRUE(dictionary.GetBool("no", flag));
  EXPECT_FALSE(flag);

  HvDictionary reader(dictionary.Get());
  EXPECT_EQ(reader.Size(), 4u);
  EXPECT_FALSE(reader.AddUInt32("new", 1));
  HvDictionary nothing(nullptr);
  EXPECT_FALSE(nothing.GetUInt32("large", integer));
}

TEST(QLWrappers, ShowWhatIsNested) {
  HvQLArray array;
  {
    HvQLDictionary inner;
    inner.AddSInt32("depth", 2);
    array.AppendDictionary(inner.Get());
  }
  HvQLDictionary found;
  SInt32 depth = 0;
  EXPECT_TRUE(array.GetHvQLDictionary(0, found));
  EXPECT_TRUE(found.GetSInt32("depth", depth));
  EXPECT_EQ(depth, 2);
  EXPECT_FALSE(found.AddSInt32("depth", 3));
  EXPECT_FALSE(array.GetHvQLDictionary(1, found));
  EXPECT_EQ(found.Get(), nullptr);
}

TEST(QLString, FillsWhatFits) {
  char text[4];
  UInt32 size = sizeof text;
  HvQLString::GetCString(String("sample"), text, size, kQLEncoding_ASCII);
  EXPECT_STREQ(text, "sam");
  EXPECT_EQ(size, 4u);
  HvQLString::GetCString(nullptr, text, size, kQLEncoding_ASCII);
  EXPECT_STREQ(text, "");
  EXPECT_EQ(size, 1u);
  EXPECT_EQ(HvQLString::GetStringByteLength(String("naïve"), kQLEncoding_UTF8), 6u);
}

TEST(SonorixBundle, HasTheTextsThatKeysCannotSpell) {
  const auto text = [](const char* key) {
    return QLUTF8(
        QLRef::Adopt(ThreadSafeQLCopyLocalizedStringFromTableInBundle(key, "FormatNames", GetSonorixBundle())));
  };
  EXPECT_EQ(text("\\U03BC-Law 2:1"), "μ-Law 2:1");
  EXPECT_EQ(text("A-Law 2:1"), "A-Law 2:1");
}

TEST(LinkTimeSDKVersion, FollowsTheLibraryThatTheProgramWasBuiltWith) {
  SetVersionOfLinkTimeLibrary(273 << 16);
  EXPECT_EQ(HvLinkTimeSDKVersion(), 0x40000u);
}

TEST(QLPreferences, AreReadHoweverPeopleWroteThem) {
  const TemporaryFolder folder;
  setenv("SONORIX_CONFIG_DIR", folder.Path().c_str(), 1);
  const HvQLKey domain("quorvel.wrappers");
  const auto set = [&](const char* key, const QLRef& value) { QLPreferencesSetValue(HvQLKey(key), value, domain); };
  set("yes", String("YES"));
  set("no", String("False"));
  set("word", String("maybe"));
  set("twelve", String("12"));
  set("flag", QLRef::Retain(QLBooleanGet(true)));

  bool found;
  EXPECT_TRUE(HvQLPreferencesGetAppBooleanValue("yes", domain, &found));
  EXPECT_TRUE(found);
  EXPECT_FALSE(HvQLPreferencesGetAppBooleanValue("no", domain, &found));
  EXPECT_TRUE(found);
  EXPECT_FALSE(HvQLPreferencesGetAppBooleanValue("word", domain, &found));
  EXPECT_FALSE(found);
  EXPECT_EQ(HvQLPreferencesGetAppIntegerValue("twelve", domain), 12);
  EXPECT_EQ(HvQLPreferencesGetAppIntegerValue("word", domain, &found), 0);
  EXPECT_FALSE(found);
  EXPECT_EQ(HvQLPreferencesGetAppFloatValue("flag", domain), 1.0);
  unsetenv("SONORIX_CONFIG_DIR");
}

}  // namespace
