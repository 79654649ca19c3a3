#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Quillon/Quillon.h"
#include "Strings.h"
#include "platform/runtime/QLObject.h"

namespace {

QLRef NewDictionary() { return QLRef::Adopt(QLDictionaryCreateMutable(&kQLObjectCallbacks, &kQLObjectCallbacks)); }

TEST(Dictionary, FindsEntriesAndKeepsTheirOrder) {
  for (const int count : {3, 1000}) {
    const QLRef dictionary = NewDictionary();
    for (int i = 0; i < count; ++i) QLDictionarySetValue(dictionary, String(std::to_string(i)), String("old"));
    for (int i = 0; i < count; i += 2) QLDictionaryRemoveValue(dictionary, String(std::to_string(i)));
    for (int i = 1; i < count; i += 2) {
      QLDictionarySetValue(dictionary, String(std::to_string(i)), String("new" + std::to_string(i)));
    }
    ASSERT_EQ(QLDictionaryGetCount(dictionary), size_t(count / 2));
    std::vector<const void*> keys(count / 2);
    QLDictionaryGetKeysAndValues(dictionary, keys.data(), nullptr);
    for (int i = 1; i < count; i += 2) {
      EXPECT_EQ(QLUTF8(QLAs<QLStringRef>(keys[i / 2])), std::to_string(i));
      EXPECT_EQ(QLUTF8(QLAs<QLStringRef>(QLDictionaryGetValue(dictionary, keys[i / 2]))), "new" + std::to_string(i));
      EXPECT_FALSE(QLDictionaryContainsKey(dictionary, String(std::to_string(i - 1))));
    }
    EXPECT_TRUE(QLEqual(dictionary, QLRef::Adopt(QLDictionaryCreateMutableCopy(dictionary))));
  }
}

TEST(Dictionary, TreatsValuesAsItsCallbacksSay) {
  static int retained, released;
  retained = released = 0;
  const QLCallbacks counting = {[](const void* value) { return ++retained, value; }, [](const void*) { ++released; }};
  int value = 0;
  {
    const QLRef dictionary = QLRef::Adopt(QLDictionaryCreateMutable(nullptr, &counting));
    QLDictionarySetValue(dictionary, &value, &value);
    QLDictionarySetValue(dictionary, &value, &value);
    EXPECT_EQ(QLDictionaryGetValue(dictionary, &value), &value);
    EXPECT_EQ(retained - released, 1);
  }
  EXPECT_EQ(retained, released);
}

TEST(Collections, HoldNoMissingObjects) {
  const QLRef dictionary = NewDictionary();
  EXPECT_FALSE(QLDictionarySetValue(dictionary, String("key"), nullptr));
  EXPECT_FALSE(QLDictionarySetValue(dictionary, nullptr, String("value")));
  EXPECT_EQ(QLDictionaryGetCount(dictionary), 0u);

  const void* const nothing = nullptr;
  EXPECT_EQ(QLArrayCreate(&nothing, 1, &kQLObjectCallbacks), nullptr);
  EXPECT_EQ(QLArrayGetCount(QLRef::Adopt(QLArrayCreate(&nothing, 1, nullptr))), 1u);  // a plain pointer
}

TEST(Data, ChangesInPlace) {
  const QLRef data = QLRef::Adopt(QLDataCreateMutable());
  const auto content = [&] {
    return std::string(reinterpret_cast<const char*>(QLDataGetBytePtr(data)), QLDataGetLength(data));
  };
  EXPECT_TRUE(QLDataAppendBytes(data, "abcdef", 6));
  EXPECT_TRUE(QLDataReplaceBytes(data, 1, 2, "XYZ!", 4));
  EXPECT_EQ(content(), "aXYZ!def");
  EXPECT_TRUE(QLDataReplaceBytes(data, 1, 4, "b", 1));
  EXPECT_EQ(content(), "abdef");
  EXPECT_FALSE(QLDataReplaceBytes(data, 4, 2, "", 0));
  EXPECT_TRUE(QLDataSetLength(data, 7));
  EXPECT_EQ(content(), std::string("abdef\0\0", 7));
  EXPECT_FALSE(QLDataAppendBytes(QLRef::Adopt(QLDataCreate("x", 1)), "y", 1));
}

TEST(Objects, WrongTypesFailSoftly) {
  const SInt32 number = 5;
  const QLRef objects[] = {QLRef(),
                           String("text"),
                           QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &number)),
                           QLRef::Retain(QLBooleanGet(true)),
                           QLRef::Adopt(QLDataCreate("x", 1)),
                           QLRef::Adopt(QLArrayCreate(nullptr, 0, &kQLObjectCallbacks)),
                           NewDictionary(),
                           QLRef::Adopt(QLDateCreate(1)),
                           QLRef::Adopt(QLURLCreateWithFilePath("/x", false))};
  for (const QLRef& object : objects) {
    const QLTypeID type = QLGetTypeID(object);
    char buffer[32];
    SInt64 value;
    QLDataRef data;
    EXPECT_EQ(QLStringGetLength(object) != 0, type == kQLType_String);
    EXPECT_EQ(QLStringGetCString(object, buffer, sizeof buffer, kQLEncoding_UTF8), type == kQLType_String);
    EXPECT_EQ(QLNumberGetValue(object, kQLNumber_SInt64, &value), type == kQLType_Number);
    EXPECT_EQ(QLBooleanGetValue(object), type == kQLType_Boolean);
    EXPECT_EQ(QLDataGetLength(object) != 0, type == kQLType_Data);
    EXPECT_EQ(QLDictionarySetValue(object, String("k"), String("v")), type == kQLType_Dictionary);
    EXPECT_EQ(QLArrayGetValueAtIndex(object, 0), nullptr);
    EXPECT_FALSE(QLArrayAppendValue(object, object));
    EXPECT_EQ(QLDateGetAbsoluteTime(object) != 0, type == kQLType_Date);
    EXPECT_EQ(QLURLGetString(object) != nullptr, type == kQLType_URL);
    EXPECT_FALSE(QLURLCreateDataAndPropertiesFromResource(object, &data));
    EXPECT_EQ(QLBundleCopyURL(object), nullptr);
    EXPECT_EQ(QLEqual(object, String("text")), type == kQLType_String);
    QLHash(object);
    QLRelease(QLCopyDescription(object));
  }
}

}  // namespace
