#pragma once

#include <random>
#include <vector>

#include "utility/ByteReader.h"

/// Gives a reader damaged copies of good input: cut short, with bytes changed, blocks moved or numbers made
/// extreme. The copies are the same in every run, and each ends where its memory ends, so that the sanitizer
/// sees reads behind it.
template <class Reader>
void ForDamagedCopies(ByteSpan good, int count, Reader&& reader) {
  std::mt19937 random(1);
  const auto below = [&](size_t limit) { return limit ? random() % limit : 0; };
  for (int i = 0; i < count; ++i) {
    std::vector<UInt8> bytes(good.begin(), good.end());
    if (i % 4 == 0) bytes.resize(below(bytes.size()));
    for (size_t changes = 1 + below(6); changes > 0 && !bytes.empty(); --changes) {
      const size_t at = below(bytes.size());
      switch (below(4)) {
        case 0:
          bytes[at] ^= 1 << below(8);
          break;
        case 1:
          bytes[at] = static_cast<UInt8>(random());
          break;
        case 2:
          std::fill_n(bytes.begin() + at, std::min<size_t>(4, bytes.size() - at), below(2) ? 0xFF : 0x00);
          break;
        case 3: {
          const size_t from = below(bytes.size());
          std::copy_n(std::vector(bytes.begin() + from, bytes.end()).begin(),
                      std::min({size_t{1} + below(32), bytes.size() - from, bytes.size() - at}), bytes.begin() + at);
          break;
        }
      }
    }
    bytes.shrink_to_fit();
    reader(ByteSpan(bytes));
  }
}
