#include <sys/resource.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <initializer_list>

#include "Sonorix/MediaServer.h"
#include "Sonorix/Sonorix.h"

namespace {

constexpr const char* kHelp = R"(plenumd - the media server: plays and records for all applications of this user.

It runs until it gets SIGTERM or SIGINT. These settings are read from the environment:

  SONORIX_DEVICE        alsa, alsa:NAME          a sound card; the default one when nothing is set
                        file:OUT.wav[,IN.wav]    plays into a file and records from another;
                                                 write \, for a comma in a name
                        null                     keeps time in silence
  SONORIX_RUNTIME_DIR   where applications find the server; theirs must be the same.
                        $XDG_RUNTIME_DIR/sonorix, /run/user/<user>/sonorix or
                        /tmp/sonorix-<user> when nothing is set
  SONORIX_ENTITLEMENTS  the list of programs that may use restricted codecs
)";

/// Every client and every buffer that it shares takes a few.
void RaiseFileLimit() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1) {
    const bool asksForHelp = std::strcmp(argv[1], "--help") == 0;
    std::fputs(kHelp, asksForHelp ? stdout : stderr);
    return asksForHelp ? 0 : 2;
  }
  RaiseFileLimit();
  std::signal(SIGPIPE, SIG_IGN);  // whoever read the log may go

  // Blocked before any thread starts, so that they are this thread's to wait for.
  sigset_t ends;
  sigemptyset(&ends);
  for (const int each : {SIGTERM, SIGINT, SIGHUP}) sigaddset(&ends, each);
  pthread_sigmask(SIG_BLOCK, &ends, nullptr);

  QLStringRef device = nullptr;
  if (const OSStatus status = MediaServerStart(&device)) {
    std::fprintf(stderr, "plenumd: cannot start (%d). Does another one serve already?\n", static_cast<int>(status));
    return 1;
  }
  char name[512] = "no device";
  if (device) QLStringGetCString(device, name, sizeof name, kQLEncoding_UTF8);
  QLRelease(device);
  std::printf("plenumd: ready, playing on %s\n", name);
  std::fflush(stdout);

  int which = 0;
  sigwait(&ends, &which);
  MediaServerStop();
  return 0;
}
