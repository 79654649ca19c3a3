#include "server/queues/CodecChoice.h"

#include <algorithm>

#include "Quillon/QLData.h"
#include "Sonorix/AudioFormat.h"
#include "Sonorix/AudioQueue.h"
#include "utility/Status.h"
#include "utility/XLog.h"

namespace {

/// The manufacturers of the first component of each kind; 0 for none.
struct FoundCodecs {
  OSType hardware = 0;
  OSType software = 0;
};

void AddTo(FoundCodecs& found, OSType manufacturer) {
  OSType& place = manufacturer == kComponentManufacturer_Hardware ? found.hardware : found.software;
  if (place == 0) place = manufacturer;
}

FoundCodecs FindCodecs(OSType type, UInt32 formatID, OSType manufacturer) {
  FoundCodecs found;
  if (type == kComponentType_Codec) {
    const AudioComponentDescription wanted = {type, formatID, manufacturer, 0, 0};
    for (AudioComponent component = nullptr; (component = AudioComponentFindNext(component, &wanted));) {
      AudioComponentDescription description;
      if (AudioComponentGetDescription(component, &description) == kNoError) AddTo(found, description.manufacturer);
    }
    return found;
  }
  const UInt32 property = type == kComponentType_Decoder ? kFormatProperty_Decoders : kFormatProperty_Encoders;
  UInt32 size = 0;
  ThrowIfError(AudioFormatGetPropertyInfo(property, sizeof formatID, &formatID, &size));
  std::vector<AudioClassDescription> classes(size / sizeof(AudioClassDescription));
  ThrowIfError(AudioFormatGetProperty(property, sizeof formatID, &formatID, &size, classes.data()));
  for (const AudioClassDescription& one : classes) {
    if (one.subtype == formatID && (manufacturer == 0 || one.manufacturer == manufacturer)) {
      AddTo(found, one.manufacturer);
    }
  }
  return found;
}

struct Policy {
  bool hardwareFirst;
  bool otherKindToo;
};

Policy PolicyOf(const CodecWishes& wishes) {
  switch (wishes.policy) {
    case kQueueCodecPolicy_SoftwareOnly:
      return {false, false};
    case kQueueCodecPolicy_HardwareOnly:
      return {true, false};
    case kQueueCodecPolicy_PreferSoftware:
      return {false, true};
    case kQueueCodecPolicy_PreferHardware:
      return {true, true};
    default:
      return {wishes.permitsHardware, true};
  }
}

OSType ChooseManufacturer(OSType type, UInt32 formatID, const CodecWishes& wishes) {
  if (wishes.manufacturer != 0) {
    const FoundCodecs found = FindCodecs(type, formatID, wishes.manufacturer);
    if (found.hardware != 0 || found.software != 0) return wishes.manufacturer;
  }
  const FoundCodecs found = FindCodecs(type, formatID, 0);
  const Policy policy = PolicyOf(wishes);
  const OSType first = policy.hardwareFirst ? found.hardware : found.software;
  if (first != 0) return first;
  if (policy.otherKindToo) return policy.hardwareFirst ? found.software : found.hardware;
  XLog::Log(3, "AudioQueue codec policy %u: failed to find a codec of the requested type", wishes.policy);
  Throw(kQueueError_CodecNotFound);
}

}  // namespace

AudioClassDescription ChooseCodec(OSType type, UInt32 formatID, const CodecWishes& wishes) {
  if (formatID == kFormatID_LinearPCM) return {type, formatID, 0};
  const OSType manufacturer = ChooseManufacturer(type, formatID, wishes);
  if (manufacturer == kComponentManufacturer_Hardware && !wishes.permitsHardware) {
    XLog::Log(3, "AudioQueue codec policy %u: session does not permit hardware codecs", wishes.policy);
    Throw(kQueueError_HardwareCodecRefused);
  }
  return {type, formatID, manufacturer};
}

std::vector<AudioFormatListItem> GetCodecOutputFormats(const HvStreamBasicDescription& format, QLDataRef cookie,
                                                       const AudioClassDescription& codec) {
  if (codec.type != kComponentType_Decoder || format.formatID == kFormatID_LinearPCM ||
      format.formatID == kFormatID_ALaw || format.formatID == kFormatID_MuLaw) {
    return {};
  }
  AudioFormatInfoForCodec request{};
  request.info.format = format;
  if (cookie) {
    request.info.magicCookie = QLDataGetBytePtr(cookie);
    request.info.magicCookieSize = static_cast<UInt32>(QLDataGetLength(cookie));
  }
  request.codec = codec;
  UInt32 size = 0;
  if (AudioFormatGetPropertyInfo(kFormatProperty_OutputFormatList, sizeof request, &request, &size) != kNoError) {
    return {};
  }
  std::vector<AudioFormatListItem> items(size / sizeof(AudioFormatListItem));
  if (AudioFormatGetProperty(kFormatProperty_OutputFormatList, sizeof request, &request, &size, items.data()) !=
      kNoError) {
    return {};
  }
  items.resize(std::min(items.size(), size / sizeof(AudioFormatListItem)));
  return items;
}
