/*
 * Writes a tree of runtime objects as a property list, in XML here or through the binary writer. A
 * Writer walks the tree recursively and appends each object to one growing text, with dictionaries
 * in the order that QLSortedEntries gives. Something the form cannot carry throws QLNotWritable,
 * which abandons the whole text.
 */
#include <algorithm>
#include <charconv>
#include <ctime>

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

// Converts to UTF-8 one character at a time and throws for what XML 1.0 cannot hold: an unpaired
// surrogate, which comes back with size 0, control characters other than tab, newline and carriage
// return, and the units 0xFFFE and 0xFFFF.
std::string EscapeText(const std::u16string& text) {
  std::string result;
  for (size_t i = 0; i < text.size();) {
    const char16_t unit = text[i];
    const QLEncodedCharacter character = QLEncodeCharacter(text, i, kQLEncoding_UTF8);
    const bool control = unit < ' ' && unit != '\t' && unit != '\n' && unit != '\r';
    if (character.size == 0 || control || unit >= 0xFFFE) throw QLNotWritable();
    i += character.units;
    switch (unit) {
      case '&':
        result += "&amp;";
        break;
      case '<':
        result += "&lt;";
        break;
      case '>':
        result += "&gt;";
        break;
      case '\r':
        // An XML parser turns a plain carriage return into a newline; the character reference
        // survives.
        result += "&#13;";
        break;
      default:
        result.append(reinterpret_cast<const char*>(character.bytes), character.size);
    }
  }
  return result;
}

template <class Number>
std::string Digits(Number number) {
  // to_chars gives the shortest digits that read back as the same number. The longest are 24
  // characters for a Float64 and 20 for an SInt64.
  char text[32];
  return {text, std::to_chars(text, text + sizeof text, number).ptr};
}

class Writer {
 public:
  std::string Write(QLTypeRef root) {
    mText = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n";
    Object(root, 1);
    return std::move(mText += "</plist>\n");
  }

 private:
  // The text goes in as it is, so callers must have escaped it or know that it needs no escaping,
  // as with digits.
  void Element(const char* name, const std::string& text) {
    ((((mText += '<') += name) += '>') += text) += "</";
    (mText += name) += ">\n";
  }

  void Object(QLTypeRef object, int level) {
    // Also ends the recursion for a collection that contains itself. The reader has the same limit
    // and counts leaves likewise, so the nesting written here can be read back.
    if (level > kMostPropertyListLevels) throw QLNotWritable();
    switch (QLGetTypeID(object)) {
      case kQLType_String:
        return Element("string", EscapeText(QLCast<QLStringObject>(object)->text));
      case kQLType_Boolean:
        mText += QLBooleanGetValue(QLAs<QLBooleanRef>(object)) ? "<true/>\n" : "<false/>\n";
        return;
      case kQLType_Data: {
        const auto data = QLAs<QLDataRef>(object);
        return Element("data", QLEncodeBase64(QLDataGetBytePtr(data), QLDataGetLength(data)));
      }
      case kQLType_Date:
        return Date(QLDateGetAbsoluteTime(QLAs<QLDateRef>(object)));
      case kQLType_Number:
        return Number(QLAs<QLNumberRef>(object));
      case kQLType_Array:
        mText += "<array>\n";
        for (const void* value : QLCast<QLArrayObject>(object)->Values()) Object(value, level + 1);
        mText += "</array>\n";
        return;
      case kQLType_Dictionary:
        return Dictionary(*QLCast<QLDictionaryObject>(object), level);
      default:
        throw QLNotWritable();
    }
  }

  void Number(QLNumberRef number) {
    // Relies on the integer types having smaller values than kQLNumber_Float32.
    if (QLNumberGetType(number) >= kQLNumber_Float32) {
      Float64 value;
      QLNumberGetValue(number, kQLNumber_Float64, &value);
      return Element("real", Digits(value));
    }
    SInt64 value;
    QLNumberGetValue(number, kQLNumber_SInt64, &value);
    Element("integer", Digits(value));
  }

  void Date(Float64 time) {
    // Written as a negation so that NaN, for which both comparisons are false, is refused too. The
    // bounds also keep the cast to time_t in range.
    if (!(time > -6e10 && time < 3e11)) throw QLNotWritable();
    // The cast drops the fraction towards zero: 1.9 becomes 1 and -1.5 becomes -1.
    const auto seconds = static_cast<time_t>(time);
    tm date;
    char text[64];
    if (!gmtime_r(&seconds, &date)) throw QLNotWritable();
    std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &date);
    Element("date", text);
  }

  void Dictionary(const QLDictionaryObject& dictionary, int level) {
    mText += "<dict>\n";
    for (const auto& [key, value] : QLSortedEntries(dictionary)) {
      Element("key", EscapeText(key->text));
      // A value lies one level below its dictionary.
      Object(value, level + 1);
    }
    mText += "</dict>\n";
  }

  std::string mText;
};

}  // namespace

// The entries borrow keys and values without taking references, so the dictionary must outlive
// them and stay unchanged.
std::vector<std::pair<const QLStringObject*, QLTypeRef>> QLSortedEntries(const QLDictionaryObject& dictionary) {
  std::vector<std::pair<const QLStringObject*, QLTypeRef>> entries;
  for (const auto& entry : dictionary.Entries()) {
    const auto* key = QLCast<QLStringObject>(entry.key);
    if (!key) throw QLNotWritable();
    entries.emplace_back(key, entry.value);
  }
  // Compares UTF-16 units, so "B" comes before "a". The projection names a reference as its
  // result; otherwise each comparison would copy two strings.
  std::ranges::sort(entries, {}, [](const auto& entry) -> const std::u16string& { return entry.first->text; });
  return entries;
}

QLDataRef QLPropertyListCreateData(QLPropertyListRef object, UInt32 format, UInt32) {
  // Format 0 is accepted and gives XML.
  if (!object || (format != 0 && format != kQLPropertyList_XML && format != kQLPropertyList_Binary)) return nullptr;
  return QLCall([&] {
    if (format == kQLPropertyList_Binary) return QLNewData(QLWriteBinaryPropertyList(object));
    const std::string text = Writer().Write(object);
    return QLDataCreate(text.data(), text.size());
  });
}
