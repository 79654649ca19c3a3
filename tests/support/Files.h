#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "utility/ByteReader.h"

/// A folder that lives as long as the test. Files are named with TemporaryFolder() / "name".
class TemporaryFolder {
 public:
  TemporaryFolder();
  ~TemporaryFolder();
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const std::filesystem::path& Path() const { return mPath; }
  std::string operator/(const std::string& name) const { return mPath / name; }

 private:
  std::filesystem::path mPath;
};

std::vector<UInt8> ReadWholeFile(const std::string& path);
void WriteWholeFile(const std::string& path, ByteSpan bytes);

/// Runs a shell command and gives what it printed. A command that fails throws with its messages.
std::string RunTool(const std::string& command);
