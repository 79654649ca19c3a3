#include "server/converters/CodecAccess.h"

#include "AudioConverter/remote/ConverterProtocol.h"

#include "Quillon/QLNumber.h"
#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioConverter.h"
#include "format/FormatLists.h"
#include "platform/runtime/QLRef.h"
#include "platform/security/SecTask.h"
#include "utility/HvFormatter.h"
#include "utility/XLog.h"

namespace {

// Flags of new queues.
constexpr UInt32 kQueue_AnyCodec = 0x4;
constexpr UInt32 kQueue_AMRCodec = 0x10;

/// What a program must have been granted; null for nothing.
const char* NeededEntitlement(bool encodes, UInt32 formatID) {
  switch (formatID) {
    case kFormatID_Speex:
      return kEntitlement_SpeexCodec;
    case kFormatID_AMR:
      return encodes ? kEntitlement_AMREncoding : kEntitlement_AMRDecoding;
    default:
      return !encodes && AudioFormatProperty_FormatIsEncrypted(formatID) ? kEntitlement_ProtectedContent : nullptr;
  }
}

bool IsGranted(const MessageSender& sender, const char* entitlement) {
  const auto program = SecTaskCreateWithAuditToken({.process = sender.ProcessID()});
  return QLBooleanGetValue(QLRef::Adopt(SecTaskCopyValueForEntitlement(program, entitlement)));
}

AudioComponent FindCodec(OSType type, UInt32 formatID) {
  const AudioComponentDescription wanted = {type, formatID, 0, 0, 0};
  const AudioComponent codec = AudioComponentFindNext(nullptr, &wanted);
  if (!codec && type == kComponentType_Decoder) return FindCodec(kComponentType_Codec, formatID);
  if (!codec) XLog::Log(4, "can't find codec component %s", HvFormatter(wanted).get());
  return codec;
}

}  // namespace

OSStatus ValidateCodecAccess(const MessageSender& sender, OSType type, UInt32 formatID, UInt32 flags) {
  const UInt32 exempting = formatID == kFormatID_AMR ? kQueue_AMRCodec : kQueue_AnyCodec;
  if (sender.IsThisProcess() && (flags & exempting)) return kNoError;
  if (const char* entitlement = NeededEntitlement(type == kComponentType_Encoder, formatID)) {
    return IsGranted(sender, entitlement) ? kNoError : OSStatus{kConverterError_NotPermitted};
  }
  if (formatID == kFormatID_LinearPCM || formatID == kFormatID_ALaw || formatID == kFormatID_MuLaw) return kNoError;

  const AudioComponent codec = FindCodec(type, formatID);
  if (!codec) return kNoError;  // the conversion fails if it needs one
  AudioComponentDescription found;
  if (const OSStatus status = AudioComponentGetDescription(codec, &found)) return status;
  return found.flags & kComponentFlag_MediaServerOnly ? -1 : kNoError;
}
