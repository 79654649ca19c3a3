/*
 * Looks up the device class on the first call and keeps the answer.
 */
#include "utility/MediaServer.h"

#include "platform/hardware/DeviceInformation.h"
#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLRef.h"

bool IsTelvane() {
  static const bool isTelvane = QLUTF8(QLRef::Adopt(PNCopyAnswer("DeviceClass"))) == "Telvane";
  return isTelvane;
}
