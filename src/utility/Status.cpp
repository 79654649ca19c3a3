#include "utility/Status.h"

#include <cctype>
#include <cstdio>
#include <new>

namespace {

struct Characters {
  explicit Characters(UInt32 code) : text{char(code >> 24), char(code >> 16), char(code >> 8), char(code), 0} {}

  bool Printable() const {
    for (int i = 0; i < 4; ++i) {
      if (!std::isprint(static_cast<unsigned char>(text[i]))) return false;
    }
    return true;
  }

  char text[5];
};

}  // namespace

OSStatus StatusOfCurrentException(OSStatus outOfMemory, OSStatus anythingElse) noexcept {
  try {
    throw;
  } catch (OSStatus status) {
    return status;
  } catch (SInt16 status) {
    return status;
  } catch (GenericStatus status) {
    return status;
  } catch (const HvException& exception) {
    return exception.GetError();
  } catch (const HvXException& exception) {
    return exception.GetError();
  } catch (const std::bad_alloc&) {
    return outOfMemory;
  } catch (...) {
    return anythingElse;
  }
}

HvX4CCString::HvX4CCString(SInt32 code) {
  const Characters characters(static_cast<UInt32>(code));
  if (characters.Printable()) {
    std::snprintf(mText, sizeof mText, "'%s'", characters.text);
  } else if (code >= -199999 && code <= 199999) {
    std::snprintf(mText, sizeof mText, "%d", code);
  } else {
    std::snprintf(mText, sizeof mText, "0x%x", static_cast<UInt32>(code));
  }
}

char* HvStringForOSType(UInt32 code, char* buffer) {
  const Characters characters(code);
  if (characters.Printable() && !std::strchr(characters.text, '\\')) {
    std::snprintf(buffer, 11, "'%s'", characters.text);
  } else {
    std::snprintf(buffer, 11, "0x%08X", code);
  }
  return buffer;
}

char* Format4CC(UInt32 code, char* buffer, size_t size) {
  const Characters characters(code);
  if (characters.Printable()) {
    std::snprintf(buffer, size, "%s", characters.text);
  } else {
    std::snprintf(buffer, size, "0x%08x", code);
  }
  return buffer;
}
