#pragma once

#include <sys/types.h>

#include <string>

#include "platform/runtime/QLRef.h"

/// A name that stays in its folder.
bool QLIsPlainFileName(const std::string& name);

/// Where everything lies that is installed with the library: beside it, unless SONORIX_DATA_DIR names another place.
std::string QLDataFolder();

/// The bytes of a regular file; null when there is none.
QLRef QLReadFile(const std::string& path);
/// Writes beside the file and renames, so that a reader finds what was there before or all of the new bytes. The mode
/// is that of a new file. False when it did not work; then all is as it was.
bool QLReplaceFile(const std::string& path, QLDataRef data, mode_t mode);

/// The tree in a file; null when there is no such file or it holds none.
QLRef QLReadPropertyListFile(const std::string& path);
