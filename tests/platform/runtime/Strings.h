#pragma once

#include <string>

#include "Quillon/QLString.h"
#include "platform/runtime/QLRef.h"

inline QLRef String(const std::string& text) { return QLRef::Adopt(QLStringCreateWithUTF8(text.c_str())); }
