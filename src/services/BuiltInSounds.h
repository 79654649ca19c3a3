#pragma once

#include <string>

#include "Sonorix/AudioServices.h"

inline constexpr SystemSoundID kLastBuiltInSound = 4095;

std::string AlertSoundPath();

/// The file of a built-in sound. Some have none: then the path is empty. False when there is no such sound.
bool GetFileNameForThisAction(SystemSoundID sound, std::string& outPath);
