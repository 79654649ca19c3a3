/*
 * Turns the bytes of a property list into a tree of runtime objects, or null when they hold none.
 * Bytes in the binary form go to the binary reader; anything else is read as XML by a Reader,
 * which expat drives through callbacks. Start pushes an entry on the stack of open elements, Text
 * gathers characters for the innermost one, and End pops it, makes its object and has Place put
 * that into the parent or the root. The first failure sets a flag that makes the later callbacks
 * do nothing.
 */
#include <expat.h>

#include <charconv>
#include <cstring>
#include <ctime>
#include <limits>
#include <memory>

#include "Quillon/QLData.h"
#include "Quillon/QLNumber.h"
#include "Quillon/QLPropertyList.h"
#include "Quillon/QLTime.h"
#include "platform/runtime/QLBase64.h"
#include "platform/runtime/QLCollection.h"
#include "platform/runtime/QLPropertyListForms.h"
#include "platform/runtime/QLRef.h"
#include "platform/runtime/QLTextEncoding.h"

namespace {

// Besides bounding the work, this keeps the length within the int that XML_Parse takes: 64 << 20
// is 67108864.
constexpr size_t kMostBytes = 64 << 20;
constexpr std::string_view kSpace = " \t\r\n";

std::string_view Trim(std::string_view text) {
  const size_t first = text.find_first_not_of(kSpace);
  // Without this test a blank text would reach substr with npos as its start, which throws.
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(kSpace) - first + 1);
}

QLTypeRef NewString(const std::string& text) {
  return QLStringCreateWithBytes(text.data(), text.size(), kQLEncoding_UTF8);
}

// Sign and hexadecimal prefix come off by hand, since from_chars accepts neither "+" nor "0x":
// "-0x10" leaves "10", read in base 16 and negated to -16. Null when characters are left over or
// the magnitude exceeds 64 bits.
QLTypeRef NewInteger(const std::string& text) {
  std::string_view digits = Trim(text);
  const bool negative = digits.starts_with('-');
  if (negative || digits.starts_with('+')) digits.remove_prefix(1);
  const bool hexadecimal = digits.starts_with("0x") || digits.starts_with("0X");
  if (hexadecimal) digits.remove_prefix(2);
  UInt64 magnitude;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), magnitude, hexadecimal ? 16 : 10);
  if (error != std::errc() || end != digits.end()) return nullptr;
  // A magnitude of exactly 2^63 passes, because its negation is the smallest SInt64.
  if (negative && magnitude > UInt64{1} << 63) return nullptr;
  const auto value = static_cast<SInt64>(negative ? -magnitude : magnitude);
  const bool fits32 = value == static_cast<SInt32>(value);
  const auto narrow = static_cast<SInt32>(value);
  return fits32 ? QLNumberCreate(kQLNumber_SInt32, &narrow) : QLNumberCreate(kQLNumber_SInt64, &value);
}

QLTypeRef NewReal(const std::string& text) {
  std::string_view digits = Trim(text);
  if (digits.starts_with('+')) digits.remove_prefix(1);
  Float64 value;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), value);
  // The whole trimmed text must be used up, so "1.5x" gives null rather than 1.5.
  return error == std::errc() && end == digits.end() ? QLNumberCreate(kQLNumber_Float64, &value) : nullptr;
}

QLTypeRef NewDate(const std::string& text) {
  tm date = {};
  const std::string trimmed(Trim(text));
  const char* end = strptime(trimmed.c_str(), "%Y-%m-%dT%H:%M:%SZ", &date);
  // strptime stops where the pattern ends, so the test for the terminator refuses trailing text.
  // timegm reads the fields as UTC, whatever the local time zone.
  return end && !*end ? QLDateCreate(static_cast<Float64>(timegm(&date))) : nullptr;
}

QLTypeRef NewData(const std::string& text) {
  std::vector<UInt8> bytes;
  return QLDecodeBase64(text, bytes) ? QLNewData(std::move(bytes)) : nullptr;
}

/// An element whose text makes the object.
struct Leaf {
  const char* name;
  QLTypeRef (*create)(const std::string& text);
};
// Both "string" and "key" make a string; End tells them apart by name. The rows for "true" and
// "false" accept nothing but blank text.
constexpr Leaf kLeaves[] = {
    {"string", NewString},
    {"key", NewString},
    {"integer", NewInteger},
    {"real", NewReal},
    {"data", NewData},
    {"date", NewDate},
    {"true", [](const std::string& text) { return Trim(text).empty() ? QLRetain(QLBooleanGet(true)) : nullptr; }},
    {"false", [](const std::string& text) { return Trim(text).empty() ? QLRetain(QLBooleanGet(false)) : nullptr; }},
};

/// Builds the tree while expat walks the text. Whatever is wrong stops the walk.
class Reader {
 public:
  // Serves one document for each Reader, since nothing resets the members afterwards. The parser
  // is owned here and freed on every return; mParser merely borrows it for the callbacks.
  QLTypeRef Read(const UInt8* bytes, size_t length) {
    const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate(nullptr),
                                                                              XML_ParserFree);
    if (!parser) return nullptr;
    mParser = parser.get();
    XML_SetUserData(mParser, this);
    XML_SetElementHandler(
        mParser, [](void* self, const char* name, const char**) { Guard(self, [&](Reader& r) { r.Start(name); }); },
        [](void* self, const char*) { Guard(self, [](Reader& r) { r.End(); }); });
    XML_SetCharacterDataHandler(mParser, [](void* self, const char* text, int length) {
      Guard(self, [&](Reader& r) { r.Text({text, static_cast<size_t>(length)}); });
    });
    // A document that declares an entity is refused, so nested entities cannot expand into huge
    // text. Fail throws nothing and can do without Guard.
    XML_SetEntityDeclHandler(mParser, [](void* self, const char*, int, const char*, int, const char*, const char*,
                                         const char*, const char*) { static_cast<Reader*>(self)->Fail(); });
    // Passing true marks the input as complete, which makes expat report elements that are still
    // open at the end.
    const bool whole =
        XML_Parse(mParser, reinterpret_cast<const char*>(bytes), static_cast<int>(length), true) == XML_STATUS_OK;
    // An empty plist element leaves mRoot null, and so the result too.
    return whole && !mFailed ? mRoot.Release() : nullptr;
  }

 private:
  struct Open {
    // Keeps the object alive that array or dictionary points to; those two hold no reference of
    // their own.
    QLRef collection;
    const Leaf* leaf = nullptr;      // null for a collection
    QLArrayObject* array = nullptr;  // the collection, which only the reader changes
    QLDictionaryObject* dictionary = nullptr;
    QLRef key;  // waits for its value
  };

  template <class Body>
  static void Guard(void* self, Body&& body) {
    // Exceptions must not travel through expat's C frames, so they end here and become a failure.
    // The flag is tested first because expat may still deliver a callback after XML_StopParser,
    // such as the end of an empty element.
    auto& reader = *static_cast<Reader*>(self);
    if (reader.mFailed) return;
    try {
      body(reader);
    } catch (...) {
      reader.Fail();
    }
  }

  void Fail() {
    mFailed = true;
    XML_StopParser(mParser, false);
  }

  void Start(std::string_view name) {
    if (!mInList) {
      if (name != "plist") return Fail();
      mInList = true;
      return;
    }
    // The size is tested before the push, so at most 512 elements are open at once, leaves
    // included. Keys count as objects too. The last condition refuses an element inside a leaf.
    if (mOpen.size() >= kMostPropertyListLevels || ++mObjects > kMostPropertyListObjects ||
        (!mOpen.empty() && mOpen.back().leaf))
      return Fail();

    Open open;
    for (const Leaf& leaf : kLeaves) {
      if (name == leaf.name) open.leaf = &leaf;
    }
    // One buffer is enough for all leaves because they cannot nest.
    mText.clear();
    if (name == "dict") {
      open.dictionary = new QLDictionaryObject(&kQLObjectCallbacks, &kQLObjectCallbacks, false);
      open.collection = QLRef::Adopt(QLReferenceTo(open.dictionary));
    } else if (name == "array") {
      open.array = new QLArrayObject(&kQLObjectCallbacks, false);
      open.collection = QLRef::Adopt(QLReferenceTo(open.array));
    } else if (!open.leaf) {
      return Fail();
    }
    mOpen.push_back(std::move(open));
  }

  void Text(std::string_view text) {
    if (!mOpen.empty() && mOpen.back().leaf) {
      // Expat may deliver one run of text in several pieces, hence the appending.
      mText += text;
    } else if (!Trim(text).empty()) {
      Fail();
    }
  }

  void End() {
    if (mOpen.empty()) return;  // the plist element itself
    const Open closed = std::move(mOpen.back());
    // The entry must be off the stack before Place runs, which takes the last one as the parent.
    mOpen.pop_back();
    if (closed.key) return Fail();  // a key without its value
    const bool isKey = closed.leaf && std::strcmp(closed.leaf->name, "key") == 0;
    const QLRef object = closed.leaf ? QLRef::Adopt(closed.leaf->create(mText)) : closed.collection;
    if (!object || !Place(object, isKey)) Fail();
  }

  bool Place(const QLRef& object, bool isKey) {
    if (mOpen.empty()) {
      if (mRoot || isKey) return false;
      mRoot = object;
      return true;
    }
    Open& parent = mOpen.back();
    // Keys and values must alternate in a dictionary: a key is due exactly when none is waiting.
    // In an array the right side is false, so a key is refused there.
    if (isKey != (parent.dictionary && !parent.key)) return false;
    if (isKey) {
      parent.key = object;
    } else if (parent.array) {
      parent.array->Append(object);
    } else {
      // Taking the key out makes the next element a key again; End fails if one is left over.
      parent.dictionary->Set(std::exchange(parent.key, QLRef()), object);
    }
    return true;
  }

  XML_Parser mParser = nullptr;
  std::vector<Open> mOpen;
  std::string mText;
  QLRef mRoot;
  size_t mObjects = 0;
  bool mInList = false;
  bool mFailed = false;
};

}  // namespace

QLPropertyListRef QLPropertyListCreateWithData(QLDataRef data, UInt32, UInt32* outFormat) {
  // Set first, so that the early returns and a failed read leave the format unknown.
  if (outFormat) *outFormat = kQLPropertyList_Unknown;
  const size_t length = QLDataGetLength(data);
  if (length == 0 || length > kMostBytes) return nullptr;
  return QLCall([&] {
    const std::span bytes(QLDataGetBytePtr(data), length);
    const bool isBinary = QLIsBinaryPropertyList(bytes);
    QLTypeRef root = isBinary ? QLReadBinaryPropertyList(bytes) : Reader().Read(bytes.data(), length);
    if (root && outFormat) *outFormat = isBinary ? kQLPropertyList_Binary : kQLPropertyList_XML;
    return root;
  });
}
