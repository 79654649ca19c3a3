#pragma once

#include <string>

#include "platform/runtime/QLRef.h"

/// A name that stays in its folder.
bool QLIsPlainFileName(const std::string& name);

/// Where everything lies that is installed with the library: beside it, unless SONORIX_DATA_DIR names another place.
std::string QLDataFolder();

/// The bytes of a regular file; null when there is none.
QLRef QLReadFile(const std::string& path);

/// The tree in a file; null when there is no such file or it holds none.
QLRef QLReadPropertyListFile(const std::string& path);
