#include "Sonorix/MediaServer.h"

#include "Quillon/QLString.h"

#include "platform/hardware/AudioHardware.h"
#include "platform/hardware/DefaultDriver.h"
#include "platform/runtime/QLRef.h"
#include "platform/threads/PerProcess.h"
#include "services/server/ClientProcesses.h"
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
};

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
  if (outDeviceName) *outDeviceName = CopyDefaultDeviceName();
  return kNoError;
}

void MediaServerStop(void) { AudioQueueServerTeardown(); }
