#include "Sonorix/MediaServer.h"

#include <map>
#include <mutex>

#include "Quillon/QLString.h"
#include "Sonorix/AudioSession.h"
#include "platform/dispatch/Dispatch.h"
#include "platform/hardware/AudioHardware.h"
#include "platform/hardware/DefaultDriver.h"
#include "platform/runtime/QLRef.h"
#include "platform/threads/PerProcess.h"
#include "server/sounds/ClientProcesses.h"
#include "server/sounds/SystemSoundServer.h"
#include "utility/Status.h"

namespace {

ClientProcesses& Processes() { return PerProcess<ClientProcesses>(); }

constexpr AudioSessionCallbacks kCallbacks = {
    .setClientPlayState = [](SInt32 process, const void* reporter, UInt32 kind, UInt32 state) -> OSStatus {
      return Processes().SetPlayState(process, reporter, kind, state);
    },
    .getHardwareCodecPermission = [](SInt32, UInt8* outPermitted) -> OSStatus {
      *outPermitted = true;
      return kNoError;
    },
    .setResponsibleProcess = ClientProcesses::CheckResponsibleProcess,
    .getSession = [](SInt32 process) -> void* {
      const auto server = SystemSoundServer::Instance();
      const auto client = server ? server->FindClient(process) : nullptr;
      return client ? &client->session : nullptr;
    },
    .killSystemSounds = [](SInt32 process) -> SInt32 {
      if (const auto server = SystemSoundServer::Instance()) {
        server->Use([process](SoundPlays& plays) { plays.StopAll(process); });
      }
      return 0;
    },
};

/// The interruptions of a process come one after the other, on a thread that can wait for fades. Those of other
/// processes do not wait for them.
class InterruptionQueues {
 public:
  dispatch_queue_t Of(SInt32 process) {
    const std::lock_guard lock(mLock);
    std::erase_if(mQueues, [](const auto& each) { return each.second.expired(); });
    std::weak_ptr<DispatchQueue>& known = mQueues[process];
    dispatch_queue_t queue = known.lock();
    if (!queue) known = queue = dispatch_queue_create("Interruptions");
    return queue;
  }

 private:
  std::mutex mLock;
  std::map<SInt32, std::weak_ptr<DispatchQueue>> mQueues;
};

void TellOfInterruption(SInt32 process, UInt32 state, UInt32 type) {
  const auto server = SystemSoundServer::Instance();
  const auto client = server ? server->FindClient(process) : nullptr;
  if (client) server->Use([&](SoundPlays&) { client->session.Interrupt(state, type); });
}

/// Opens the default device, so that what is wrong with it shows at the start.
QLStringRef CopyDefaultDeviceName() {
  const QLRef uid = QLRef::Adopt(QLStringCreateWithUTF8(kDefaultDeviceUID));
  const QLStringRef wanted = uid;
  AudioDeviceID device = 0;
  ValueTranslation translation{&wanted, sizeof wanted, &device, sizeof device};
  constexpr AudioObjectPropertyAddress kFind{kHardware_DeviceForUID, kHardwareScope_Global, kHardwareElement_Whole};
  UInt32 size = sizeof translation;
  AudioObjectGetPropertyData(kHardware_SystemObject, &kFind, 0, nullptr, &size, &translation);
  return QLStringCreateWithUTF8(DescribeDefaultDriver().c_str());
}

}  // namespace

OSStatus MediaServerStart(QLStringRef* outDeviceName) {
  if (const SInt32 status = AudioQueueServerInit(nullptr, &kCallbacks)) return status;
  if (const OSStatus status = CatchStatus(kMemoryFullError, -1, [] { return SystemSoundServer::Start(); })) {
    MediaServerStop();
    return status;
  }
  if (outDeviceName) *outDeviceName = CopyDefaultDeviceName();
  return kNoError;
}

void MediaServerStop(void) {
  SystemSoundServer::End();
  AudioQueueServerTeardown();
}

void MediaServerInterruptSession(SInt32 process, bool interrupt) {
  dispatch_async(PerProcess<InterruptionQueues>().Of(process), [=] {
    SonorixServerHandleInterruption(process, interrupt ? kInterruption_Begin : kInterruption_End, nullptr);
    if (interrupt) {
      TellOfInterruption(process, kSessionInterruption_Began, kInterruptionType_Unspecified);
    } else {
      TellOfInterruption(process, kSessionInterruption_Ended, kInterruptionType_MayResume);
    }
  });
}
