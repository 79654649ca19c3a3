#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "Quillon/Quillon.h"
#include "Strings.h"
#include "platform/runtime/QLObject.h"
#include "support/Damage.h"
#include "support/Files.h"

namespace {

QLRef Real(Float64 value) { return QLRef::Adopt(QLNumberCreate(kQLNumber_Float64, &value)); }
QLRef Integer(SInt64 value) { return QLRef::Adopt(QLNumberCreate(kQLNumber_SInt64, &value)); }

QLRef Read(const std::string& text, UInt32* format = nullptr) {
  const QLRef data = QLRef::Adopt(QLDataCreate(text.data(), text.size()));
  return QLRef::Adopt(QLPropertyListCreateWithData(data, 0, format));
}

std::string Write(const QLRef& object, UInt32 format = 0) {
  const QLRef data = QLRef::Adopt(QLPropertyListCreateData(object, format, 0));
  return {reinterpret_cast<const char*>(QLDataGetBytePtr(data)), QLDataGetLength(data)};
}

std::string List(const std::string& body) { return "<plist version=\"1.0\">" + body + "</plist>"; }

QLRef Everything() {
  const QLRef dictionary = QLRef::Adopt(QLDictionaryCreateMutable(&kQLObjectCallbacks, &kQLObjectCallbacks));
  const QLRef array = QLRef::Adopt(QLArrayCreateMutable(&kQLObjectCallbacks));
  QLArrayAppendValue(array, Real(0.1));
  QLArrayAppendValue(array, Real(-1e300));
  QLArrayAppendValue(array, Integer(INT64_MIN));
  QLArrayAppendValue(array, QLBooleanGet(false));
  QLDictionarySetValue(dictionary, String("z <&> \r\n é𝄞"), array);
  QLDictionarySetValue(dictionary, String("data"), QLRef::Adopt(QLDataCreate("\0\xFF\x10\x20", 4)));
  QLDictionarySetValue(dictionary, String("date"), QLRef::Adopt(QLDateCreate(1782064800)));
  QLDictionarySetValue(dictionary, String(""), String("  blanks  "));
  return dictionary;
}

TEST(PropertyList, ReadsBackWhatItWrote) {
  const QLRef object = Everything();
  const std::string text = Write(object);
  UInt32 format;
  const QLRef back = Read(text, &format);
  EXPECT_TRUE(QLEqual(object, back));
  EXPECT_EQ(format, UInt32(kQLPropertyList_XML));
  EXPECT_EQ(Write(back), text);
  EXPECT_FALSE(QLDictionarySetValue(back, String("new"), String("value")));

  const TemporaryFolder folder;
  std::ofstream(folder / "list.plist") << text;
  EXPECT_EQ(std::system(("xmllint --noout " + (folder / "list.plist")).c_str()), 0);
}

TEST(PropertyList, ReadsWhatOthersWrite) {
  EXPECT_TRUE(QLEqual(Read(List(" <integer> 0x10 </integer> ")), Integer(16)));
  EXPECT_TRUE(QLEqual(Read(List("<real>+2.50</real>")), Real(2.5)));
  EXPECT_TRUE(QLEqual(Read("<!DOCTYPE plist PUBLIC \"-//X//Y\" \"http://127.0.0.1:1/x.dtd\">" + List("<true/>")),
                      QLBooleanGet(true)));
  EXPECT_EQ(QLDataGetLength(Read(List("<data>\n AP8Q\n IA==\n</data>"))), 4u);
}

TEST(PropertyList, RefusesWhatIsNone) {
  const char* bodies[] = {"",
                          "<dict><key>a</key></dict>",
                          "<dict><string>a</string><true/></dict>",
                          "<key>a</key>",
                          "<true/><true/>",
                          "<integer>12x</integer>",
                          "<integer>99999999999999999999</integer>",
                          "<data>A</data>",
                          "<date>today</date>",
                          "<set></set>",
                          "<string><true/></string>",
                          "<array>text</array>"};
  for (const char* body : bodies) EXPECT_FALSE(Read(List(body))) << body;
  EXPECT_FALSE(Read("<!DOCTYPE plist [<!ENTITY a \"b\">]>" + List("<string>&a;</string>")));

  const UInt16 lone[] = {0xD800}, control[] = {1};
  EXPECT_EQ(Write(QLRef::Adopt(QLStringCreateWithCharacters(lone, 1))), "");
  EXPECT_EQ(Write(QLRef::Adopt(QLStringCreateWithCharacters(control, 1))), "");
  EXPECT_EQ(Write(QLRef::Adopt(QLURLCreateWithFilePath("/x", false))), "");
}

TEST(PropertyList, BinaryFormCarriesTheSame) {
  const QLRef object = Everything();
  const std::string bytes = Write(object, kQLPropertyList_Binary);
  UInt32 format;
  EXPECT_TRUE(QLEqual(Read(bytes, &format), object));
  EXPECT_EQ(format, UInt32(kQLPropertyList_Binary));
  EXPECT_FALSE(Read(bytes + "x"));
}

TEST(PropertyList, DamageEndsQuickly) {
  for (const UInt32 format : {kQLPropertyList_XML, kQLPropertyList_Binary}) {
    const std::string text = Write(Everything(), format);
    const size_t needed = format == kQLPropertyList_XML ? text.size() - 9 : text.size();
    for (size_t length = 0; length < needed; ++length) ASSERT_FALSE(Read(text.substr(0, length))) << length;

    ForDamagedCopies(ByteSpan(reinterpret_cast<const UInt8*>(text.data()), text.size()), 2000, [](ByteSpan bytes) {
      const QLRef data = QLRef::Adopt(QLDataCreateWithBytesNoCopy(bytes.data(), bytes.size()));
      Write(QLRef::Adopt(QLPropertyListCreateWithData(data, 0, nullptr)));
    });
  }

  const std::clock_t start = std::clock();
  std::string nested;
  for (int i = 0; i < 100000; ++i) nested += "<array>";
  EXPECT_FALSE(Read(List(nested)));
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);

  QLRef deep = String("x");
  for (int i = 0; i < 513; ++i) {
    const void* value = deep;
    deep = QLRef::Adopt(QLArrayCreate(&value, 1, &kQLObjectCallbacks));
  }
  EXPECT_EQ(Write(deep), "");
  EXPECT_EQ(Write(deep, kQLPropertyList_Binary), "");
  std::string levels;
  for (int i = 0; i < 100000; ++i) levels.append("\5\1\0\0\0", 5);
  EXPECT_FALSE(Read(Write(String("x"), kQLPropertyList_Binary).insert(8, levels)));
}

TEST(Preferences, AreSavedAndSeenAgain) {
  const TemporaryFolder folder;
  setenv("SONORIX_CONFIG_DIR", folder.Path().c_str(), 1);
  const QLRef domain = String("quorvel.test"), key = String("key");
  EXPECT_FALSE(QLRef::Adopt(QLPreferencesCopyValue(key, domain)));
  EXPECT_TRUE(QLPreferencesSetValue(key, Integer(5), domain));
  EXPECT_TRUE(QLEqual(QLRef::Adopt(QLPreferencesCopyValue(key, domain)), Integer(5)));

  // Another process changes the file; a broken one reads as empty, but is not written over.
  std::ofstream(folder / "quorvel.test.plist") << List("<dict><key>key</key><integer>6</integer></dict>");
  EXPECT_TRUE(QLEqual(QLRef::Adopt(QLPreferencesCopyValue(key, domain)), Integer(5)));
  QLPreferencesSynchronize(domain);
  EXPECT_TRUE(QLEqual(QLRef::Adopt(QLPreferencesCopyValue(key, domain)), Integer(6)));
  std::ofstream(folder / "quorvel.test.plist") << "<plist>";
  QLPreferencesSynchronize(domain);
  EXPECT_FALSE(QLRef::Adopt(QLPreferencesCopyValue(key, domain)));
  EXPECT_FALSE(QLPreferencesSetValue(key, Integer(7), domain));
  EXPECT_EQ(std::filesystem::file_size(folder / "quorvel.test.plist"), std::strlen("<plist>"));

  EXPECT_FALSE(QLPreferencesSetValue(key, Integer(5), String("../outside")));
  unsetenv("SONORIX_CONFIG_DIR");
}

TEST(PreferencesThreads, LoseNothingThatTheyAreGivenAtOnce) {
  const TemporaryFolder folder;
  setenv("SONORIX_CONFIG_DIR", folder.Path().c_str(), 1);
  const QLRef domain = String("quorvel.threads");
  constexpr int kThreads = 4, kKeys = 10;
  const auto key = [](int thread, int i) { return String(std::to_string(thread) + "." + std::to_string(i)); };
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread] {
      for (int i = 0; i < kKeys; ++i) {
        QLPreferencesSetValue(key(thread, i), Integer(i), domain);
        EXPECT_TRUE(QLEqual(QLRef::Adopt(QLPreferencesCopyValue(key(thread, i), domain)), Integer(i)));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  QLPreferencesSynchronize(domain);
  for (int thread = 0; thread < kThreads; ++thread) {
    for (int i = 0; i < kKeys; ++i) EXPECT_TRUE(QLRef::Adopt(QLPreferencesCopyValue(key(thread, i), domain)));
  }
  unsetenv("SONORIX_CONFIG_DIR");
}

TEST(Bundle, AnswersFromItsTables) {
  const TemporaryFolder folder;
  const char* old = std::getenv("SONORIX_DATA_DIR");
  const std::string saved = old ? old : "";
  setenv("SONORIX_DATA_DIR", folder.Path().c_str(), 1);
  std::filesystem::create_directories(folder / "quorvel.test.bundle/en");
  std::ofstream(folder / "quorvel.test.bundle/en/Names.plist")
      << List("<dict><key>mic</key><string>Microphone</string></dict>");

  const QLBundleRef bundle = QLBundleGetBundleWithIdentifier(String("quorvel.test.bundle"));
  const auto text = [&](const char* key, const QLRef& value, const char* table) {
    return QLUTF8(QLRef::Adopt(QLBundleCopyLocalizedString(bundle, String(key), value, String(table))));
  };
  EXPECT_EQ(text("mic", QLRef(), "Names"), "Microphone");
  EXPECT_EQ(text("line", String("Line in"), "Names"), "Line in");
  EXPECT_EQ(text("line", QLRef(), "Missing"), "line");
  EXPECT_EQ(QLBundleGetBundleWithIdentifier(String("quorvel.test.missing")), nullptr);
  EXPECT_EQ(QLBundleGetBundleWithIdentifier(String("..")), nullptr);
  setenv("SONORIX_DATA_DIR", saved.c_str(), 1);
}

}  // namespace
