#include <fstream>
#include <iostream>
#include <sstream>

#include "Quillon/Quillon.h"
#include "Sonorix/MediaServer.h"
#include "Sonorix/MixerEngine.h"
#include "SteadySound.h"
#include "platform/dispatch/Semaphore.h"
#include "platform/ports/Notify.h"
#include "platform/runtime/QLRef.h"
#include "server/engine/HvListenerProxy.h"
#include "support/Peer.h"
#include "support/TestDevice.h"
#include "utility/HvQLPreferences.h"

/// The address sanitizer's: what has been allocated and not freed.
extern "C" size_t __sanitizer_get_current_allocated_bytes();

namespace {

TestDevice& Device() { return TestDevice::Default(); }

void SetBalance(Float64 balance) {
  const QLRef value = QLRef::Adopt(QLNumberCreate(kQLNumber_Float64, &balance));
  QLPreferencesSetValue(HvQLKey("MasterStereoBalance"), value, HvQLKey(kHalvaneDomain));
  notify_post("quorvel.halvane.aqmeBalance");
}

void SetRoute(HardwarePort output) {
  Device().ChangeRoute(0, {output});
  AQMERestartIOFollowingRouteChange();
}

void SetOutput(Float64 rate, UInt32 channels) {
  Device().SetStreams({TestDevice::PCMFormat(rate, channels)}, {TestDevice::PCMFormat(rate)});
}

/// What happens to a phone while it plays.
struct Change {
  const char* name;
  void (*make)();
  bool isHeard = false;  // on the left, too, for a moment
};
constexpr Change kChanges[] = {
    {"balance in the middle", [] { SetBalance(0); }},
    {"balance to the left", [] { SetBalance(-0.7); }},
    {"loudspeaker", [] { SetRoute(kPort_Speaker); }, true},
    {"headphones", [] { SetRoute(kPort_Headphones); }, true},
    {"long cycles", [] { Device().SetBufferFrames(4096); }, true},
    {"short cycles", [] { Device().SetBufferFrames(512); }, true},
    {"44100 Hz", [] { SetOutput(44100, 2); }, true},
    {"48000 Hz", [] { SetOutput(48000, 2); }, true},
    {"four channels", [] { SetOutput(44100, 4); }, true},
};

/// Returns when the engine knows of all changes of the device so far.
void AwaitNotices() {
  static const dispatch_semaphore_t told = dispatch_semaphore_create(0);
  const auto tell = [](HardwareObject, UInt32, const AudioObjectPropertyAddress*, void*) {
    dispatch_semaphore_signal(told);
    return OSStatus{0};
  };
  constexpr AudioObjectPropertyAddress kOverload{kDevice_Overload, kHardwareScope_Global, kHardwareElement_Whole};
  AudioObjectAddPropertyListener(Device().ID(), &kOverload, tell, nullptr);
  // Notices come in turn. The first one may have been on its way before the change.
  for (int i = 0; i < 2; ++i) {
    Device().Overload();
    dispatch_semaphore_wait(told);
  }
  AudioObjectRemovePropertyListener(Device().ID(), &kOverload, tell, nullptr);
  // What the engine put off is done when its queue comes to this.
  const dispatch_semaphore_t done = dispatch_semaphore_create(0);
  dispatch_async(HvListenerProxy::GetSerialHighPriorityQueue(), [done] { dispatch_semaphore_signal(done); });
  dispatch_semaphore_wait(done);
}

bool Make(const Change& change, SteadyListener& listener) {
  if (change.isHeard) listener.LookAway();
  change.make();
  Device().ForgetOutput();  // the listener has heard it
  if (!change.isHeard) return true;
  AwaitNotices();
  return listener.Watch();
}

/// Blocks that this process shares with others.
int CountSharedMemory() {
  std::ifstream maps("/proc/self/maps");
  int count = 0;
  for (std::string line; std::getline(maps, line);) {
    count += line.find("/dev/shm/") != std::string::npos || line.find("/memfd:") != std::string::npos;
  }
  return count;
}

}  // namespace

/// The media server. It does what it is told in a line, and answers with one.
PEER(Server) {
  Device().SetClock(TestDevice::Clock::kHost);
  if (MediaServerStart(nullptr) != 0) return 1;
  bool isSteady = true;
  {
    SteadyListener listener(Device().ID());
    std::cout << "ready" << std::endl;
    for (std::string line; std::getline(std::cin, line) && line != "stop";) {
      std::istringstream words(line);
      std::string command;
      UInt32 value = 0;
      words >> command >> value;
      if (command == "watch") {
        std::cout << listener.Watch();
      } else if (command == "change") {
        const Change& change = kChanges[value % std::size(kChanges)];
        std::cout << change.name << (Make(change, listener) ? "" : ": the steady player is not heard any more");
      } else if (command == "interrupt" || command == "resume") {
        MediaServerInterruptSession(static_cast<SInt32>(value), command == "interrupt");
      } else if (command == "holdings") {
        std::cout << __sanitizer_get_current_allocated_bytes() << " " << CountOpenDescriptors(getpid()) << " "
                  << CountSharedMemory();
      } else if (command == "report") {
        listener.LookAway();
        std::cout << listener.Report();
        isSteady = !listener.HasFault();
      }
      std::cout << std::endl;
    }
  }
  MediaServerStop();
  return isSteady ? 0 : 2;
}
