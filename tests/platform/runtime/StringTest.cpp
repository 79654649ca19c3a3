#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <fstream>
#include <string>
#include <type_traits>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLRef.h"
#include "support/Files.h"

namespace {

// File names and strings are no URLs: an application that mixes them up does not compile.
static_assert(!std::is_convertible_v<const char*, QLURLRef> && !std::is_convertible_v<QLStringRef, QLURLRef>);
static_assert(std::is_convertible_v<QLURLRef, QLTypeRef>);

QLRef String(const char* text) { return QLRef::Adopt(QLStringCreateWithUTF8(text)); }

TEST(String, DecodesAndEncodesText) {
  const struct {
    QLStringEncoding encoding;
    std::string bytes;
    const char* text;  // UTF-8, null when the bytes are no text
    std::string again;
  } cases[] = {
      {kQLEncoding_ASCII, "plain", "plain", "plain"},
      {kQLEncoding_ASCII, "\x80", nullptr, ""},
      {kQLEncoding_Roman8, "na\xEFve", "naïve", "na\xEFve"},
      {kQLEncoding_CodePage1252, "\x80\x99", "€™", "\x80\x99"},
      {kQLEncoding_CodePage1252, "\x81", nullptr, ""},
      {kQLEncoding_UTF8, "\xF0\x9D\x84\x9E", "𝄞", "\xF0\x9D\x84\x9E"},
      {kQLEncoding_UTF8, "\xC0\x80", nullptr, ""},
      {kQLEncoding_UTF8, "\xED\xA0\x80", nullptr, ""},
      {kQLEncoding_UTF8, "\xE2\x82", nullptr, ""},
      {kQLEncoding_UTF16External, std::string("\xFF\xFE\x41\x00", 4), "A", std::string("\0A", 2)},
      {kQLEncoding_UTF16External, std::string("\x00\x41", 2), "A", std::string("\0A", 2)},
      {kQLEncoding_UTF16BigEndian, "odd", nullptr, ""},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.bytes);
    const QLRef string = QLRef::Adopt(QLStringCreateWithBytes(test.bytes.data(), test.bytes.size(), test.encoding));
    ASSERT_EQ(static_cast<bool>(string), test.text != nullptr);
    if (!string) continue;
    EXPECT_EQ(QLUTF8(string), test.text);
    char bytes[32];
    size_t size;
    EXPECT_EQ(QLStringGetBytes(string, test.encoding, 0, bytes, sizeof bytes, &size), QLStringGetLength(string));
    EXPECT_EQ(std::string(bytes, size), test.again);
  }
}

TEST(String, NeverSplitsACharacter) {
  const QLRef string = String("a€𝄞");  // 1, 3 and 4 bytes
  char buffer[16];
  for (size_t room = 0; room <= 8; ++room) {
    size_t size;
    QLStringGetBytes(string, kQLEncoding_UTF8, 0, buffer, room, &size);
    EXPECT_EQ(size, room < 1 ? 0u : room < 4 ? 1u : room < 8 ? 4u : 8u) << room;
  }
  EXPECT_FALSE(QLStringGetCString(string, buffer, 6, kQLEncoding_UTF8));
  EXPECT_STREQ(buffer, "a€");
  EXPECT_TRUE(QLStringGetCString(string, buffer, 9, kQLEncoding_UTF8));

  size_t size;
  EXPECT_EQ(QLStringGetBytes(string, kQLEncoding_ASCII, '?', nullptr, 0, &size), 4u);
  EXPECT_EQ(size, 3u);
}

TEST(String, FormatsArgumentsAndObjects) {
  const QLRef name = String("naïve");
  const QLRef string = QLRef::Adopt(QLStringCreateWithFormat("%-4d|%5.2f|%s|%@|%*d|%llx|100%%", 7, 3.14159, "text",
                                                             name.Get(), 3, 5, 0xFFFFFFFFFFLL));
  EXPECT_EQ(QLUTF8(string), "7   | 3.14|text|naïve|  5|ffffffffff|100%");
}

TEST(String, ReadsNumbersAndEscapes) {
  EXPECT_EQ(QLStringGetDoubleValue(String("2100")), 2100);
  EXPECT_EQ(QLStringGetDoubleValue(String(" -1.5e2 dB")), -150);
  EXPECT_EQ(QLStringGetDoubleValue(String("none")), 0);
  EXPECT_EQ(QLStringGetDoubleValue(String("info")), 0);
  EXPECT_EQ(QLUTF8(QLRef::Adopt(QLStringCreateWithoutPercentEscapes(String("a%20b%C3%A9%zz%")))), "a bé%zz%");
  EXPECT_FALSE(QLRef::Adopt(QLStringCreateWithoutPercentEscapes(String("%FF"))));
  for (const auto& [number, text] :
       {std::pair{1234567.0, "1234567"}, {0.12345, "0.123"}, {-0.0001, "0"}, {2.5, "2.5"}}) {
    EXPECT_EQ(QLUTF8(QLRef::Adopt(QLStringCreateWithDecimal(number))), text);
  }
  EXPECT_EQ(QLStringFindIgnoringCase(String("Grand Piano"), String("PIANO")), 6);
  EXPECT_EQ(QLStringFindIgnoringCase(String("Grand"), String("PIANO")), -1);
}

TEST(Number, ReadsAsAnyType) {
  const auto read = []<class Value>(QLNumberRef number, QLNumberType type, Value) {
    Value value;
    EXPECT_TRUE(QLNumberGetValue(number, type, &value));
    return value;
  };
  const Float64 large = 1e30, nothing = NAN;
  const SInt64 wide = 0x1'0000'0005;
  const QLRef huge = QLRef::Adopt(QLNumberCreate(kQLNumber_Float64, &large));
  const QLRef none = QLRef::Adopt(QLNumberCreate(kQLNumber_Float64, &nothing));
  const QLRef integer = QLRef::Adopt(QLNumberCreate(kQLNumber_SInt64, &wide));
  EXPECT_EQ(read(huge, kQLNumber_SInt32, SInt32{}), 0x7FFFFFFF);
  EXPECT_EQ(read(none, kQLNumber_SInt32, SInt32{}), 0);
  EXPECT_EQ(read(integer, kQLNumber_SInt32, SInt32{}), 5);
  EXPECT_EQ(read(integer, kQLNumber_Float64, Float64{}), 4294967301.0);

  const SInt32 two = 2;
  const Float32 twoReal = 2;
  const QLRef left = QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &two));
  const QLRef right = QLRef::Adopt(QLNumberCreate(kQLNumber_Float32, &twoReal));
  EXPECT_TRUE(QLEqual(left, right));
  EXPECT_EQ(QLHash(left), QLHash(right));
}

TEST(URL, KeepsFileNamesOfAnyBytes) {
  for (const char* path : {"/tmp/plain.wav", "/tmp/with blank & 100%.wav", "/tmp/\xFF\xFE.wav", "/tmp/ü?#;.aiff"}) {
    const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(path, false));
    char back[64];
    EXPECT_TRUE(QLURLGetFileSystemPath(url, back, sizeof back));
    EXPECT_STREQ(back, path);
    EXPECT_FALSE(QLURLGetFileSystemPath(url, back, std::string(path).size()));
  }
}

TEST(URL, ResolvesAgainstItsBase) {
  const QLRef base = QLRef::Adopt(QLURLCreateWithString(String("http://a/b/c/d;p?q"), nullptr));
  const std::pair<const char*, const char*> cases[] = {
      {"g", "http://a/b/c/g"},   {"./g/", "http://a/b/c/g/"},           {"/g", "http://a/g"},
      {"//g", "http://g"},       {"?y", "http://a/b/c/d;p?y"},          {"#s", "http://a/b/c/d;p?q#s"},
      {"../../g", "http://a/g"}, {"../../../g", "http://a/g"},          {"g:h", "g:h"},
      {"..", "http://a/b/"},     {"g?y/../x", "http://a/b/c/g?y/../x"},
  };
  for (const auto& [text, absolute] : cases) {
    const QLRef url = QLRef::Adopt(QLURLCreateWithString(String(text), base));
    EXPECT_EQ(QLUTF8(QLRef::Adopt(QLURLCopyAbsoluteString(url))), absolute) << text;
  }
  const QLRef loose = QLRef::Adopt(QLURLCreateWithString(String("http://a/b c/é%20"), nullptr));
  EXPECT_EQ(QLUTF8(QLURLGetString(loose)), "http://a/b%20c/%C3%A9%20");
}

TEST(URL, NamesItsParts) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"/a/b.c/song.mp3", "song.mp3", "mp3"}, {"/a/b.c/song", "song", nullptr}, {"/a/.hidden", ".hidden", nullptr}};
  for (const auto& [path, name, extension] : cases) {
    const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(path, false));
    EXPECT_EQ(QLUTF8(QLRef::Adopt(QLURLCopyLastPathComponent(url))), name);
    const QLRef found = QLRef::Adopt(QLURLCopyPathExtension(url));
    EXPECT_EQ(static_cast<bool>(found), extension != nullptr);
    EXPECT_EQ(QLUTF8(found), extension ? extension : "");
  }
}

TEST(URL, FindsTheFoldersThatTheUserChose) {
  const TemporaryFolder home;
  const std::string oldHome = getenv("HOME") ? getenv("HOME") : "";
  setenv("HOME", home.Path().c_str(), 1);
  std::filesystem::create_directories(home / ".config");
  std::ofstream(home / ".config/user-dirs.dirs") << "# chosen\nXDG_DOCUMENTS_DIR=\"$HOME/Dokumente\"\n";
  const std::pair<QLFolder, const char*> cases[] = {{kQLFolder_Documents, "Dokumente/"},
                                                    {kQLFolder_Downloads, "Downloads/"}};
  for (const auto& [kind, name] : cases) {
    char path[1024];
    EXPECT_TRUE(QLURLGetFileSystemPath(QLRef::Adopt(QLURLCopyStandardFolder(kind)), path, sizeof path));
    EXPECT_EQ(path, home / name);
  }
  setenv("HOME", oldHome.c_str(), 1);
}

}  // namespace
