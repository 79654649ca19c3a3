#pragma once

#include <sys/types.h>

#include <string>

/// Another process that runs one function of this test program, with the same environment. Killed at the end.
/// Both sides send each other lines of text.
class Peer {
 public:
  /// A function that was defined with PEER, with one text as its argument.
  explicit Peer(const std::string& function, const std::string& argument = "");
  ~Peer();
  Peer(const Peer&) = delete;
  Peer& operator=(const Peer&) = delete;

  pid_t ID() const { return mProcess; }
  void Tell(const std::string& line);
  /// The next line; throws when the peer ends without one.
  std::string Hear();
  void Signal(int signal);
  /// SIGKILL, and waits for the end.
  void Kill();
  /// Waits for the end: the exit code, or 128 + the signal.
  int Wait();

  int OpenDescriptors() const;
  /// Resident bytes; 0 under the address sanitizer, which holds freed memory back.
  size_t Memory() const;

  using Function = int (*)(const std::string& argument);
  struct Definition {
    Definition(const char* name, Function function);
  };
  /// For main(): whether this process is a peer, which has then run.
  static bool Run(int argc, char** argv, int& exitCode);

 private:
  pid_t mProcess = -1;
  int mToPeer = -1;
  int mFromPeer = -1;
};

int CountOpenDescriptors(pid_t process);

/// Defines a peer's function. It reads and writes lines on standard input and output.
#define PEER(name)                                                \
  static int Peer_##name(const std::string& argument);            \
  static const Peer::Definition sPeer_##name(#name, Peer_##name); \
  static int Peer_##name([[maybe_unused]] const std::string& argument)
