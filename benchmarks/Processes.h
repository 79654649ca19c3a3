#pragma once

#include <benchmark/benchmark.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>

/// Runs a function in another process as long as it lives.
class Child {
 public:
  explicit Child(const std::function<void()>& run) : mProcess(fork()) {
    if (mProcess == 0) {
      run();
      _exit(0);
    }
  }
  ~Child() {
    kill(mProcess, SIGKILL);
    waitpid(mProcess, nullptr, 0);
  }

 private:
  const pid_t mProcess;
};

/// Where this process and its children find each other's services, and nobody else's.
class RuntimeFolder {
 public:
  RuntimeFolder() {
    if (!mkdtemp(mPath.data())) std::abort();
    setenv("SONORIX_RUNTIME_DIR", mPath.c_str(), 1);
  }
  ~RuntimeFolder() { std::filesystem::remove_all(mPath); }

 private:
  std::string mPath = std::filesystem::temp_directory_path() / "sonorix-bench-XXXXXX";
};

/// What a request and its answer cost without ports.
inline void BareSocketRoundTrip(benchmark::State& state) {
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends) != 0) return;
  const Child echo([&] {
    char bytes[64];
    while (recv(ends[1], bytes, sizeof bytes, 0) > 0) send(ends[1], bytes, 40, 0);
  });
  char bytes[64] = {};
  for (auto _ : state) {
    send(ends[0], bytes, 40, 0);
    recv(ends[0], bytes, sizeof bytes, 0);
  }
  close(ends[0]);
  close(ends[1]);
}
