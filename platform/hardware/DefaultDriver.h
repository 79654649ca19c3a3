#pragma once

#include <string>

#include "platform/hardware/DeviceDriver.h"

/// What SONORIX_DEVICE names: null, file:OUT.wav, file:OUT.wav,IN.wav, alsa or alsa:NAME; the default sound card when
/// it names nothing. A comma in a path is written with a backslash before it. What cannot be had is replaced by a
/// driver that keeps time in silence, with a line about it on standard error.
std::unique_ptr<DeviceDriver> MakeDefaultDriver();

/// What the last one made plays on, or why it plays on nothing, for people to read.
std::string DescribeDefaultDriver();
