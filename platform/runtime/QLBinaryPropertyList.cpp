#include <algorithm>

#include "Quillon/QLData.h"
#include "Quillon/QLNumber.h"
#include "Quillon/QLTime.h"
#include "platform/ByteOrder.h"
#include "platform/runtime/QLCollection.h"
#include "platform/runtime/QLPropertyListForms.h"
#include "platform/runtime/QLRef.h"

// A mark, then one tree. Every object is its kind, a UInt32 and the content: so many bytes, values, or keys each with
// its value. Numbers are little-endian.

namespace {

constexpr UInt8 kMark[8] = {'Q', 'L', 't', 'r', 'e', 'e', 0, 1};
constexpr size_t kHeadSize = 5;

enum Kind : UInt8 {
  kString = kQLType_String,  // UTF-16
  kInteger = kQLType_Number,
  kBoolean = kQLType_Boolean,
  kData = kQLType_Data,
  kArray = kQLType_Array,
  kDictionary = kQLType_Dictionary,
  kDate = kQLType_Date,
  kReal = 0x40
};

class BinaryWriter {
 public:
  std::vector<UInt8> Write(QLTypeRef root) {
    mBytes.assign(std::begin(kMark), std::end(kMark));
    Object(root, 1);
    return std::move(mBytes);
  }

 private:
  void Object(QLTypeRef object, int level) {
    if (level > kMostPropertyListLevels) throw QLNotWritable();
    switch (QLGetTypeID(object)) {
      case kQLType_String:
        return String(*QLCast<QLStringObject>(object));
      case kQLType_Boolean: {
        const UInt8 value = QLBooleanGetValue(QLAs<QLBooleanRef>(object));
        return Leaf(kBoolean, &value, 1);
      }
      case kQLType_Data: {
        const auto data = QLAs<QLDataRef>(object);
        return Leaf(kData, QLDataGetBytePtr(data), QLDataGetLength(data));
      }
      case kQLType_Date:
        return Number(kDate, QLDateGetAbsoluteTime(QLAs<QLDateRef>(object)));
      case kQLType_Number: {
        const auto number = QLAs<QLNumberRef>(object);
        Float64 real;
        SInt64 integer;
        QLNumberGetValue(number, kQLNumber_Float64, &real);
        QLNumberGetValue(number, kQLNumber_SInt64, &integer);
        return QLNumberGetType(number) >= kQLNumber_Float32 ? Number(kReal, real) : Number(kInteger, integer);
      }
      case kQLType_Array: {
        const auto& values = QLCast<QLArrayObject>(object)->Values();
        Head(kArray, values.size());
        for (const void* value : values) Object(value, level + 1);
        return;
      }
      case kQLType_Dictionary: {
        const auto entries = QLSortedEntries(*QLCast<QLDictionaryObject>(object));
        Head(kDictionary, entries.size());
        for (const auto& [key, value] : entries) {
          String(*key);
          Object(value, level + 1);
        }
        return;
      }
      default:
        throw QLNotWritable();
    }
  }

  void Head(Kind kind, size_t count) {
    if (count > UINT32_MAX) throw QLNotWritable();
    const size_t end = mBytes.size();
    mBytes.resize(end + kHeadSize);
    mBytes[end] = kind;
    StoreLittle<UInt32>(&mBytes[end + 1], static_cast<UInt32>(count));
  }
  void Leaf(Kind kind, const void* bytes, size_t size) {
    Head(kind, size);
    const auto* first = static_cast<const UInt8*>(bytes);
    mBytes.insert(mBytes.end(), first, first + size);
  }
  void String(const QLStringObject& string) {
    Leaf(kString, string.text.data(), string.text.size() * sizeof(char16_t));
  }
  template <class Value>
  void Number(Kind kind, Value value) {
    UInt8 bytes[sizeof value];
    StoreLittle<Value>(bytes, value);
    Leaf(kind, bytes, sizeof bytes);
  }

  std::vector<UInt8> mBytes;
};

/// Every function gives null for what is damaged.
class BinaryReader {
 public:
  explicit BinaryReader(std::span<const UInt8> bytes) : mLeft(bytes) {}

  QLTypeRef Read() {
    QLRef root = Object(1);
    return mLeft.empty() ? root.Release() : nullptr;
  }

 private:
  QLRef Object(int level) {
    if (mLeft.size() < kHeadSize || level > kMostPropertyListLevels || ++mObjects > kMostPropertyListObjects) return {};
    const UInt8 kind = mLeft[0];
    const auto count = LoadLittle<UInt32>(&mLeft[1]);
    mLeft = mLeft.subspan(kHeadSize);
    if (count > mLeft.size()) return {};  // also of values, which take more than a byte each
    if (kind == kArray) return Array(count, level + 1);
    if (kind == kDictionary) return Dictionary(count, level + 1);
    const auto content = mLeft.first(count);
    mLeft = mLeft.subspan(count);
    return QLRef::Adopt(Leaf(kind, content));
  }

  QLRef Array(UInt32 count, int level) {
    auto* array = new QLArrayObject(&kQLObjectCallbacks, false);
    QLRef result = QLRef::Adopt(QLReferenceTo(array));
    for (; count != 0; --count) {
      const QLRef value = Object(level);
      if (!value) return {};
      array->Append(value);
    }
    return result;
  }

  QLRef Dictionary(UInt32 count, int level) {
    auto* dictionary = new QLDictionaryObject(&kQLObjectCallbacks, &kQLObjectCallbacks, false);
    QLRef result = QLRef::Adopt(QLReferenceTo(dictionary));
    for (; count != 0; --count) {
      const QLRef key = Object(level), value = Object(level);
      if (QLGetTypeID(key) != kQLType_String || !value) return {};
      dictionary->Set(key, value);
    }
    return result;
  }

  static QLTypeRef Leaf(UInt8 kind, std::span<const UInt8> content) {
    switch (kind) {
      case kString: {
        if (content.size() % sizeof(char16_t) != 0) return nullptr;
        std::u16string text(content.size() / sizeof(char16_t), u'\0');
        std::copy(content.begin(), content.end(), reinterpret_cast<UInt8*>(text.data()));
        return QLNewString(std::move(text));
      }
      case kBoolean:
        return content.size() == 1 ? QLRetain(QLBooleanGet(content[0])) : nullptr;
      case kData:
        return QLDataCreate(content.data(), content.size());
      default:
        return content.size() == sizeof(UInt64) ? Number(kind, content.data()) : nullptr;
    }
  }

  static QLTypeRef Number(UInt8 kind, const UInt8* bytes) {
    const auto integer = LoadLittle<SInt64>(bytes);
    const auto real = LoadLittle<Float64>(bytes);
    if (kind == kInteger) return QLNumberCreate(kQLNumber_SInt64, &integer);
    if (kind == kReal) return QLNumberCreate(kQLNumber_Float64, &real);
    return kind == kDate ? QLDateCreate(real) : nullptr;
  }

  std::span<const UInt8> mLeft;
  size_t mObjects = 0;
};

}  // namespace

bool QLIsBinaryPropertyList(std::span<const UInt8> bytes) {
  return bytes.size() >= sizeof kMark && std::equal(std::begin(kMark), std::end(kMark), bytes.begin());
}

QLTypeRef QLReadBinaryPropertyList(std::span<const UInt8> bytes) {
  return BinaryReader(bytes.subspan(sizeof kMark)).Read();
}

std::vector<UInt8> QLWriteBinaryPropertyList(QLTypeRef root) { return BinaryWriter().Write(root); }
