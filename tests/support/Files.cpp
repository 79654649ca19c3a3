/*
 * Helpers around files and shell commands that turn failures into exceptions, so that a test stops
 * with a message and does not go on with empty data.
 */
#include "support/Files.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <stdexcept>

TemporaryFolder::TemporaryFolder() {
  std::string name = std::filesystem::temp_directory_path() / "sonorix-test-XXXXXX";
  // mkdtemp writes the final name over the X characters, so the path is stored only afterwards.
  if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
  mPath = name;
}

TemporaryFolder::~TemporaryFolder() {
  std::error_code ignored;
  // The overload with an error code is used because a destructor must not throw.
  std::filesystem::remove_all(mPath, ignored);
}

std::vector<UInt8> ReadWholeFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error("cannot read " + path);
  return {std::istreambuf_iterator<char>(file), {}};
}

void WriteWholeFile(const std::string& path, ByteSpan bytes) {
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  // Flushing here brings out write errors that the stream's destructor would swallow.
  if (!file.flush()) throw std::runtime_error("cannot write " + path);
}

std::string RunTool(const std::string& command) {
  // The braces send the messages of every command in a list into the pipe, not just those of the
  // last one.
  FILE* pipe = popen(("{ " + command + "\n} 2>&1").c_str(), "r");
  if (!pipe) throw std::runtime_error("cannot start " + command);
  std::string output;
  char block[4096];
  while (const size_t count = fread(block, 1, sizeof block, pipe)) output.append(block, count);
  if (pclose(pipe) != 0) throw std::runtime_error(command + "\n" + output);
  return output;
}
