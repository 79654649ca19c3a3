#include "file/ChannelLayoutBytes.h"

#include <algorithm>

#include "Sonorix/AudioFile.h"
#include "platform/ByteOrder.h"
#include "utility/HvAudioChannelLayout.h"
#include "utility/Status.h"

namespace {

/// Every field of a layout is as wide as a UInt32.
void SwapFields(void* fields, size_t size) {
  auto* bytes = static_cast<UInt8*>(fields);
  for (size_t i = 0; i < size; i += sizeof(UInt32)) StoreBig<UInt32>(bytes + i, LoadNative<UInt32>(bytes + i));
}

}  // namespace

void AudioChannelLayout_BtoN(AudioChannelLayout* layout, UInt32 size) {
  constexpr size_t kHeaderSize = AudioChannelLayoutSize(0);
  if (size < kHeaderSize) return;
  SwapFields(layout, kHeaderSize);
  const auto room = static_cast<UInt32>((size - kHeaderSize) / sizeof(AudioChannelDescription));
  layout->numberChannelDescriptions = std::min(layout->numberChannelDescriptions, room);
  SwapFields(layout->channelDescriptions, layout->numberChannelDescriptions * sizeof(AudioChannelDescription));
}

void AudioChannelLayout_NtoB(AudioChannelLayout* layout, UInt32 size) {
  if (!IsWholeChannelLayout(layout, size)) Throw(kFileError_BadPropertySize);
  SwapFields(layout, AudioChannelLayoutSize(layout->numberChannelDescriptions));
}
