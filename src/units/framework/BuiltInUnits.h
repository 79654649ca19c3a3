#pragma once

#include <span>

#include "Sonorix/AudioUnit.h"

/// A unit that comes with the system. Its source file defines the record, units/BuiltInUnits.cpp lists it.
struct BuiltInUnit {
  OSType type;
  OSType subtype;
  const char* name;
  AudioComponentFactory factory;
  UInt32 flags = 0;
  UInt32 version = 0x10000;
};

std::span<const BuiltInUnit* const> BuiltInUnits();
