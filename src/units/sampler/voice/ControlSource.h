#pragma once

#include <atomic>

#include "Sonorix/SonorixBase.h"

/// A value from 0 to 1 that any thread sets and sounding voices follow. It lives as long as its unit, so that voices
/// need no hold on it.
using ControlSource = std::atomic<Float32>;
