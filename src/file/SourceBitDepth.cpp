#include "file/SourceBitDepth.h"

#include <algorithm>
#include <charconv>

#include "utility/Status.h"

SInt32 GetSourceBitDepthFromASBD(const AudioStreamBasicDescription& description) {
  constexpr SInt32 kDepths[] = {0, 16, 20, 24, 32, 0, 0, 0};
  return description.formatID == kFormatID_Lossless ? kDepths[description.formatFlags & 7] : 0;
}

SInt32 SourceBitDepthFromText(std::string_view text) {
  const auto skipSpace = [&] { text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n\v\f"), text.size())); };
  skipSpace();
  if (text.empty()) return 0;
  const char kind = text.front();
  const bool isFloat = kind == 'F' || kind == 'f';
  if (!isFloat && kind != 'I' && kind != 'i') return 0;
  text.remove_prefix(1);
  skipSpace();
  SInt32 depth = 0;
  std::from_chars(text.data(), text.data() + text.size(), depth);
  return isFloat ? -depth : depth;
}

std::string TextOfSourceBitDepth(SInt32 depth) {
  if (depth == 0) return {};
  return depth > 0 ? "I" + std::to_string(depth) : "F" + std::to_string(-SInt64{depth});
}
