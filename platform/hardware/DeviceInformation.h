#pragma once

#include <cstddef>

#include "Quillon/QLBase.h"

/// What is known of the machine: a string that the caller releases, or null. "DeviceClass" is known where
/// SONORIX_DEVICE_CLASS names one.
QLStringRef PNCopyAnswer(const char* question);

/// Writes a text of the system with its terminator. "hw.model" is what SONORIX_HARDWARE_MODEL says, else "Linux".
/// -1, with the buffer as it was, when the text does not fit or the name means nothing.
int sysctlbyname(const char* name, char* buffer, size_t size);
