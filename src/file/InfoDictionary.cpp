#include "file/InfoDictionary.h"

#include <algorithm>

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
  const size_t length = std::ranges::find(text, 0) - text.begin();
  return QLRef::Adopt(length ? QLStringCreateWithBytes(text.data(), length, encoding) : nullptr);
}
