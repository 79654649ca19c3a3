#include <signal.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <limits>
#include <memory>
#include <optional>
#include <random>
#include <sstream>
#include <thread>
#include <vector>

#include "support/Peer.h"

// soak SECONDS FOLDER: the media server with some twenty applications that come and go. FOLDER holds the sounds that
// they use. Ends with 0 when nothing was wrong. Nothing here depends on how fast the machine is.

extern "C" void RegisterExternalAudioCodecs(void*);

namespace {

using Clock = std::chrono::steady_clock;

constexpr int kApplications = 20;
constexpr const char* kKinds[] = {"Player", "Player", "Recorder", "Instrument", "Converter", "Beeper"};

/// What the server holds.
struct Holdings {
  long bytes = 0;
  long descriptors = 0;
  long sharedBlocks = 0;
};

std::ostream& operator<<(std::ostream& out, const Holdings& holdings) {
  return out << holdings.bytes << " bytes, " << holdings.descriptors << " descriptors, " << holdings.sharedBlocks
             << " shared blocks";
}

class Soak {
 public:
  explicit Soak(std::string folder) : mFolder(std::move(folder)) {
    Expect(mServer.Hear() == "ready", "the server starts");
    // On a busy machine its calls may run out of time.
    std::string status;
    for (int i = 0; i < 10 && status != "0"; ++i) {
      mSteady.emplace("SteadyPlayer");
      status = mSteady->Hear();
    }
    Expect(status == "0", "the steady player starts: " + status);
    Expect(Ask("watch") == "1", "the steady player is heard");
  }

  /// Applications come and go for so long; in the end there are none.
  void Run(std::chrono::duration<double> time) {
    const auto end = Clock::now() + time;
    while (Clock::now() < end) {
      if (mApplications.size() < kApplications) {
        Begin();
      } else {
        Disturb();
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(Below(60)));
    }
    while (!mApplications.empty()) EndOne(Below(2));
  }

  /// What the server holds when it has noticed that all applications are gone: when that does not change any more.
  Holdings Settle() {
    Holdings now, before;
    do {
      before = now;
      std::this_thread::sleep_for(std::chrono::seconds(2));
      std::istringstream(Ask("holdings")) >> now.bytes >> now.descriptors >> now.sharedBlocks;
    } while (now.descriptors != before.descriptors || now.sharedBlocks != before.sharedBlocks);
    std::cout << "after " << mLives << " applications the server holds " << now << std::endl;
    return now;
  }

  std::string Ask(const std::string& question) {
    mServer.Tell(question);
    return mServer.Hear();
  }

  /// Ends the steady player and the server.
  void Finish() {
    std::cout << "steady player: " << Ask("report") << std::endl;
    mSteady->Tell("end");
    Expect(mSteady->Wait() == 0, "the steady player ends well");
    mServer.Tell("stop");
    Expect(mServer.Wait() == 0, "the server ends well");
  }

  void Expect(bool condition, const std::string& what) {
    if (condition) return;
    std::cout << "NOT SO: " << what << std::endl;
    mHasFailed = true;
  }

  bool HasFailed() const { return mHasFailed; }

 private:
  struct Application {
    std::string name;
    std::unique_ptr<Peer> process;
    bool isStopped = false;
  };

  unsigned Below(unsigned end) { return mNumbers() % end; }

  void Begin() {
    const std::string kind = kKinds[Below(std::size(kKinds))];
    const std::string seed = std::to_string(++mLives);
    mApplications.push_back({kind + " " + seed, std::make_unique<Peer>(kind, seed + " " + mFolder)});
  }

  void EndOne(bool kill) {
    const auto one = mApplications.begin() + Below(static_cast<unsigned>(mApplications.size()));
    if (kill) {
      one->process->Signal(SIGKILL);
    } else {
      one->process->Tell("end");
    }
    one->process->Signal(SIGCONT);
    const int result = one->process->Wait();
    Expect(result == 0 || (kill && result == 128 + SIGKILL), one->name + " ends well: " + std::to_string(result));
    mApplications.erase(one);
  }

  void Disturb() {
    Application& one = mApplications[Below(kApplications)];
    const std::string id = std::to_string(one.process->ID());
    switch (Below(8)) {
      case 0:
      case 1:
        std::cout << Ask("change " + std::to_string(mNumbers())) << std::endl;
        break;
      case 2:
        Ask("interrupt " + id);
        break;
      case 3:
        Ask("resume " + id);
        break;
      case 4:
      case 5:
        one.process->Signal(one.isStopped ? SIGCONT : SIGSTOP);
        one.isStopped = !one.isStopped;
        break;
      default:
        EndOne(Below(2));
    }
  }

  const std::string mFolder;
  std::minstd_rand mNumbers;
  bool mHasFailed = false;
  int mLives = 0;
  Peer mServer{"Server"};
  std::optional<Peer> mSteady;
  std::vector<Application> mApplications;
};

/// That this machine has ever begun.
long CountThreads() {
  std::ifstream statistics("/proc/stat");
  long count = 0;
  for (std::string word; statistics >> word && word != "processes";) {
  }
  statistics >> count;
  return count;
}

/// The leak sanitizer passes over a thread whose number an earlier one of its process had, and calls lost what only
/// that thread holds. In a long run the numbers come round.
bool MayFindFalseLeaks(long threadsAtStart) {
  constexpr long kNeverGivenAgain = 300;
  long numbers = std::numeric_limits<long>::max();
  std::ifstream("/proc/sys/kernel/pid_max") >> numbers;
  return CountThreads() - threadsAtStart >= numbers - kNeverGivenAgain;
}

}  // namespace

int main(int argc, char** argv) {
  signal(SIGPIPE, SIG_IGN);
  RegisterExternalAudioCodecs(nullptr);
  const long threadsAtStart = CountThreads();
  int exitCode = 0;
  if (Peer::Run(argc, argv, exitCode)) {
    if (MayFindFalseLeaks(threadsAtStart)) _exit(exitCode);
    return exitCode;
  }

  const std::chrono::duration<double> time(std::stod(argv[1]));
  Soak soak(argv[2]);
  soak.Run(time / 3);
  const Holdings before = soak.Settle();
  soak.Run(time * 2 / 3);
  Holdings after = soak.Settle();
  // Mixers keep a channel for each of the most players that there were at once, and some things are made on first use.
  const auto isBack = [&] {
    return after.bytes < before.bytes + (4 << 20) && after.descriptors < before.descriptors + 10 &&
           after.sharedBlocks < before.sharedBlocks + 10;
  };
  for (int i = 0; i < 60 && !isBack(); ++i) after = soak.Settle();
  soak.Expect(isBack(), "the server holds no more than before");
  soak.Finish();
  return soak.HasFailed();
}
