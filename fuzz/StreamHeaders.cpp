#include <vector>

#include "Sonorix/AudioFormat.h"

/// What format information reads from headers, cookies and descriptors.
extern "C" int LLVMFuzzerTestOneInput(const UInt8* data, size_t size) {
  constexpr UInt32 kProperties[] = {
      kFormatProperty_ESDescriptorFromDecoderConfig, kFormatProperty_DecoderConfigFromESDescriptor,
      kFormatProperty_FormatIDFromSampleEntry,       kFormatProperty_MagicCookieFromSampleEntry,
      kFormatProperty_FormatFromPackedHeader,        kFormatProperty_LayoutFromPackedHeader,
      kFormatProperty_MagicCookieFromPackedHeader,   kFormatProperty_ID3TagSize};
  const auto headerSize = static_cast<UInt32>(size);
  for (const UInt32 property : kProperties) {
    UInt32 valueSize = 0;
    if (AudioFormatGetPropertyInfo(property, headerSize, data, &valueSize) != 0) continue;
    std::vector<UInt8> value(valueSize);
    AudioFormatGetProperty(property, headerSize, data, &valueSize, value.data());
  }
  return 0;
}
