#include "file/InfoDictionary.h"

#include <algorithm>
#include <optional>
#include <string>

#include "platform/runtime/QLTextEncoding.h"

namespace {

/// Text in which some bytes are part of no character. Each of these becomes a replacement character.
std::u16string DecodeDamagedText(ByteSpan bytes, QLStringEncoding encoding) {
  constexpr size_t kLongestCharacter = 4;
  std::u16string text;
  while (!bytes.empty()) {
    std::optional<std::u16string> character;
    size_t size = 0;
    while (!character && size < std::min(kLongestCharacter, bytes.size())) {
      character = QLDecodeText(bytes.first(++size), encoding);
    }
    text += character.value_or(u"\uFFFD");
    bytes = bytes.subspan(character ? size : 1);
  }
  return text;
}

}  // namespace

void AppendCommentStringToDictionary(HvQLDictionary& dictionary, QLStringRef comment) {
  if (QLStringGetLength(comment) == 0) return;
  const char* const key = InfoDictionaryKeys::sAFDictionary_Comments;
  if (!dictionary.HasKey(key)) {
    dictionary.AddString(key, comment);
    return;
  }
  QLStringRef before = nullptr;
  if (!dictionary.GetString(key, before)) return;
  dictionary.AddString(key, QLRef::Adopt(QLStringCreateWithFormat("%@\n\n%@", before, comment)));
}

QLRef CopyFileText(ByteSpan text, QLStringEncoding encoding) {
  text = text.first(std::ranges::find(text, 0) - text.begin());
  if (text.empty()) return QLRef();
  // Many writers put UTF-8 into any file, and other text is hardly ever valid UTF-8 by chance.
  for (const QLStringEncoding likely : {kQLEncoding_UTF8, encoding}) {
    if (QLRef whole = QLRef::Adopt(QLStringCreateWithBytes(text.data(), text.size(), likely))) return whole;
  }
  const std::u16string mended = DecodeDamagedText(text, encoding);
  return QLRef::Adopt(QLStringCreateWithCharacters(reinterpret_cast<const UInt16*>(mended.data()), mended.size()));
}
