#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstdio>

/// Appends formatted text to a buffer; what is too long is cut.
class TextBuilder {
 public:
  TextBuilder(char* buffer, size_t size) : mNext(buffer), mLeft(size) {}

  void Add(const char* format, ...) __attribute__((format(printf, 2, 3))) {
    va_list arguments;
    va_start(arguments, format);
    AddList(format, arguments);
    va_end(arguments);
  }

  void AddList(const char* format, va_list arguments) {
    if (mLeft == 0) return;
    const int length = std::vsnprintf(mNext, mLeft, format, arguments);
    const size_t used = length < 0 ? 0 : std::min<size_t>(length, mLeft - 1);
    mNext += used;
    mLeft -= used;
  }

 private:
  char* mNext;
  size_t mLeft;
};
