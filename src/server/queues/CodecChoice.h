#pragma once

#include <vector>

#include "Sonorix/AudioCodec.h"
#include "platform/runtime/QLRef.h"
#include "utility/HvStreamBasicDescription.h"

/// What a queue wants of its codec.
struct CodecWishes {
  UInt32 policy = 0;        // kQueueCodecPolicy_...
  OSType manufacturer = 0;  // preferred; 0 for none
  bool permitsHardware = true;
};

/// The component for a format. Its manufacturer is 0 when there is none, but one may yet be found. Throws when the
/// policy or the session excludes all that there are.
AudioClassDescription ChooseCodec(OSType type, UInt32 formatID, const CodecWishes& wishes);

/// What the decoder can make of the format; nothing where that is plain or the decoder does not tell. The cookie may be
/// null.
std::vector<AudioFormatListItem> GetCodecOutputFormats(const HvStreamBasicDescription& format, QLDataRef cookie,
                                                       const AudioClassDescription& codec);
