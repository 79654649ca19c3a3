/*
 * Runs a function in a second process by forking and executing this same program again. The new
 * process reaches Peer::Run, which finds the function by name in a registry filled before main.
 * Two pipes serve as its standard input and output, and Tell and Hear pass lines through them.
 */
#include "support/Peer.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <stdexcept>

namespace {

std::map<std::string, Peer::Function>& Definitions() {
  // Made at first use, so that definitions in other source files can register during static
  // initialization in whatever order it runs.
  static std::map<std::string, Peer::Function> definitions;
  return definitions;
}

constexpr const char* kPeerArgument = "--peer";

}  // namespace

Peer::Definition::Definition(const char* name, Function function) { Definitions()[name] = function; }

bool Peer::Run(int argc, char** argv, int& exitCode) {
  // The constructor's execl passes exactly four arguments: program name, marker, function and
  // text. Other command lines are left to the test framework.
  if (argc != 4 || std::strcmp(argv[1], kPeerArgument) != 0) return false;
  exitCode = Definitions().at(argv[2])(argv[3]);
  return true;
}

Peer::Peer(const std::string& function, const std::string& argument) {
  int input[2], output[2];
  // Close-on-exec keeps these pipe ends out of executed programs, while the copies that dup2 makes
  // do not have the flag and stay open.
  if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
  mProcess = fork();
  if (mProcess == 0) {
    dup2(input[0], STDIN_FILENO);
    dup2(output[1], STDOUT_FILENO);
    execl("/proc/self/exe", "peer", kPeerArgument, function.c_str(), argument.c_str(), nullptr);
    // Reached only when execl fails. _exit skips the exit handlers and stream buffers inherited
    // from the parent.
    _exit(127);
  }
  close(input[0]);
  // While this process held the writing end, Hear would never see the end of the peer's output.
  close(output[1]);
  mToPeer = input[1];
  mFromPeer = output[0];
}

Peer::~Peer() {
  Kill();
  close(mToPeer);
  close(mFromPeer);
}

void Peer::Tell(const std::string& line) {
  const std::string text = line + "\n";
  if (write(mToPeer, text.data(), text.size()) != static_cast<ssize_t>(text.size())) {
    throw std::runtime_error("the peer does not listen");
  }
}

std::string Peer::Hear() {
  std::string line;
  char next;
  // Reading single bytes leaves everything behind the newline in the pipe for the next call.
  while (read(mFromPeer, &next, 1) == 1) {
    if (next == '\n') return line;
    line += next;
  }
  throw std::runtime_error("the peer has ended after: " + line);
}

void Peer::Signal(int signal) { kill(mProcess, signal); }

void Peer::Kill() {
  // Wait leaves -1 here, and kill with -1 would signal every process it may reach.
  if (mProcess < 0) return;
  Signal(SIGKILL);
  Wait();
}

int Peer::Wait() {
  int status = 0;
  waitpid(mProcess, &status, 0);
  mProcess = -1;
  // A peer ended by SIGKILL, signal 9, gives 137.
  return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

int Peer::OpenDescriptors() const { return CountOpenDescriptors(mProcess); }

size_t Peer::Memory() const {
#ifdef __SANITIZE_ADDRESS__
  return 0;
#endif
  std::ifstream file("/proc/" + std::to_string(mProcess) + "/statm");
  size_t total = 0, resident = 0;
  // The file counts in pages: 1000 resident pages of 4096 bytes are 4096000 bytes.
  file >> total >> resident;
  return resident * static_cast<size_t>(sysconf(_SC_PAGESIZE));
}

int CountOpenDescriptors(pid_t process) {
  const std::filesystem::directory_iterator descriptors("/proc/" + std::to_string(process) + "/fd");
  return static_cast<int>(std::distance(begin(descriptors), end(descriptors)));
}
