#pragma once

#include <string>

#include "platform/hardware/DeviceDriver.h"

/// What SONORIX_DEVICE names: null, file:OUT.wav, file:OUT.wav,IN.wav, alsa or alsa:NAME; the default sound card when
/// it names nothing. What cannot be had is replaced by a driver that keeps time in silence, with a line about it on
/// standard error.
std::unique_ptr<DeviceDriver> MakeDefaultDriver();

/// What the last one made plays on, for people to read.
std::string DescribeDefaultDriver();
