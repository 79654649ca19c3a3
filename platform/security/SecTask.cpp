#include "platform/security/SecTask.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLPropertyListFile.h"
#include "platform/threads/Descriptor.h"

class SecTask {
 public:
  explicit SecTask(std::string programPath) : program(std::move(programPath)) {}

  const std::string program;
};

namespace {

/// When the process started, in the kernel's own count; empty when there is none. Identifiers are used again.
std::string StartTime(const std::string& process) {
  std::ifstream file(process + "/stat");
  std::string state;
  std::getline(file, state);
  // The program's name, in brackets, may hold anything.
  std::istringstream fields(state.substr(std::min(state.size(), state.rfind(')') + 1)));
  constexpr int kStartTime = 20;
  std::string field;
  for (int i = 0; i < kStartTime; ++i) fields >> field;
  return fields ? field : "";
}

std::string ProgramOf(const std::string& process) {
  char path[4096];
  const ssize_t length = readlink((process + "/exe").c_str(), path, sizeof path);
  return length > 0 && length < static_cast<ssize_t>(sizeof path) ? std::string(path, static_cast<size_t>(length)) : "";
}

/// All that is granted, by program; null when the file is not there or others could have written it.
QLRef ReadGrants() {
  const char* const named = secure_getenv("SONORIX_ENTITLEMENTS");
  const std::string path = named && *named ? named : QLDataFolder() + "/Entitlements.plist";
  const Descriptor file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  struct stat state;
  if (file.Get() < 0 || fstat(file.Get(), &state) != 0) return {};
  const bool isOurs = state.st_uid == 0 || state.st_uid == geteuid();
  if (!isOurs || (state.st_mode & (S_IWGRP | S_IWOTH))) return {};
  return QLReadPropertyListFile("/proc/self/fd/" + std::to_string(file.Get()));  // the one that has been tested
}

QLTypeRef ValueFor(QLTypeRef dictionary, const char* key) {
  return QLDictionaryGetValue(QLAs<QLDictionaryRef>(dictionary), QLRef::Adopt(QLStringCreateWithUTF8(key)));
}

}  // namespace

std::shared_ptr<const SecTask> SecTaskCreateWithAuditToken(const audit_token_t& token) {
  if (token.process <= 0) return nullptr;
  const std::string process = "/proc/" + std::to_string(token.process);
  const std::string startTime = StartTime(process);
  std::string program = ProgramOf(process);
  if (program.empty() || startTime.empty() || StartTime(process) != startTime) return nullptr;
  return std::make_shared<SecTask>(std::move(program));
}

QLTypeRef SecTaskCopyValueForEntitlement(const std::shared_ptr<const SecTask>& task, const char* name) {
  if (!task || !name) return nullptr;
  const QLRef grants = ReadGrants();
  const QLTypeRef own = ValueFor(QLAs<QLDictionaryRef>(ValueFor(grants, task->program.c_str())), name);
  return QLRetain(own ? own : ValueFor(QLAs<QLDictionaryRef>(ValueFor(grants, "*")), name));
}
