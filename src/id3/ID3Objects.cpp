/*
 * Turns the fields of a frame into QL objects, either one object or a dictionary by key, and adds
 * a tag's general texts to an info dictionary.
 */
#include "id3/ID3Objects.h"

namespace {

QLRef NewString(const std::string& text) {
  return QLRef::Adopt(QLStringCreateWithBytes(text.data(), text.size(), kQLEncoding_UTF8));
}

QLRef NewObject(const ID3Field& field) {
  if (const auto* text = std::get_if<std::string>(&field.value)) return NewString(*text);
  if (const auto* link = std::get_if<ID3Link>(&field.value)) {
    return QLRef::Adopt(QLURLCreateWithString(NewString(link->text), nullptr));
  }
  const auto& bytes = std::get<std::vector<UInt8>>(field.value);
  return QLRef::Adopt(QLDataCreate(bytes.data(), bytes.size()));
}

}  // namespace

QLRef CopyFrameData(const std::vector<ID3Field>& fields) {
  if (fields.empty()) return {};
  // A field without a key is the whole frame, so its object needs no dictionary around it.
  if (!fields[0].key) return NewObject(fields[0]);
  HvQLDictionary dictionary;
  for (const ID3Field& field : fields) dictionary.AddQLType(field.key, NewObject(field));
  // The local dictionary ends with this function; the result needs a reference of its own.
  return QLRef::Retain(dictionary.Get());
}

void FillInfoDictionaryFromID3Parser(HvQLDictionary& dictionary, ID3ParserID parser) {
  for (const auto& [key, text] : ReadID3Info(parser)) dictionary.AddString(key, NewString(text));
}
