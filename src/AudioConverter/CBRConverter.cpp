/*
 * Runs steps that give one packet for each packet they take. RenderOutput pulls input with
 * GetInput and hands it to ConvertBufferList of the derived class. Questions about sizes are
 * answered from the two packet sizes alone, and rows marked for the first or last step let that
 * step speak for the whole chain.
 */
#include "AudioConverter/CBRConverter.h"

#include <algorithm>
#include <cstring>

#include "utility/HvBufferList.h"

namespace {

/// The bytes of as many packets on the other side.
UInt32 ScaleByteCount(UInt32 bytes, UInt32 packetBytes, UInt32 otherPacketBytes) {
  // Packets of varying size have 0 here, and no byte count can be worked out from that.
  if (packetBytes == 0) Throw(kConverterError_PropertyNotSupported);
  // The product is taken in 64 bits and capped, so a large count cannot wrap. Parts of a packet
  // scale as well: 10 bytes with packets of 4 and 6 bytes give 10 * 6 / 4 = 15.
  return static_cast<UInt32>(std::min<UInt64>(UInt64{bytes} * otherPacketBytes / packetBytes, UINT32_MAX));
}

}  // namespace

const CBRConverter::PropertyRow* CBRConverter::FindProperty(UInt32 id) const {
  using Self = CBRConverter;
  constexpr auto kEnough = PropertyRoom::kEnough;
  static constexpr PropertyRow kProperties[] = {
      Property<&Self::AskInputSize>(kConverterProperty_InputSizeForOutputSize, {kEnough}),
      Property<&Self::AskOutputSize>(kConverterProperty_OutputSizeForInputSize, {kEnough}),
      Property<&Self::GetInputPacketSize>(kConverterProperty_MinimumInputSize, {kEnough, ForChain::kFromFirstStep}),
      Property<&Self::GetOutputPacketSize>(kConverterProperty_MinimumOutputSize, {kEnough, ForChain::kFromLastStep}),
      Property<&Self::GetMaximumInputSize>(kConverterProperty_MaximumInputSize, {kEnough, ForChain::kFromFirstStep}),
      Property<&Self::GetInputPacketSize>(kConverterProperty_MaximumInputPacketSize,
                                          {kEnough, ForChain::kFromFirstStep}),
      Property<&Self::GetOutputPacketSize>(kConverterProperty_MaximumOutputPacketSize,
                                           {kEnough, ForChain::kFromLastStep}),
  };
  return ::FindProperty(kProperties, id);
}

void CBRConverter::AskInputSize(UInt32& ioBytes) const {
  ioBytes = ScaleByteCount(ioBytes, Destination().bytesPerPacket, Source().bytesPerPacket);
}
void CBRConverter::AskOutputSize(UInt32& ioBytes) const {
  ioBytes = ScaleByteCount(ioBytes, Source().bytesPerPacket, Destination().bytesPerPacket);
}

OSStatus CBRConverter::RenderOutput(UInt32& ioPackets, const AudioBufferList& output) {
  const AudioBufferList* input;
  const OSStatus status = GetInput(ioPackets, input);
  // The status is not looked at first, because packets may come along with an error and must still
  // be converted. GetInput has already lowered ioPackets to what it has, so that count is also
  // what FillBuffer is told.
  if (ioPackets != 0) ConvertBufferList(ioPackets, *input, output);
  return status;
}

const BlockCopyConverter::PropertyRow* BlockCopyConverter::FindProperty(UInt32 id) const {
  using Self = BlockCopyConverter;
  static constexpr PropertyRow kProperties[] = {
      // It would copy single bytes as well.
      Property<&Self::GetMinimumSize>(kConverterProperty_MinimumInputSize,
                                      {PropertyRoom::kEnough, ForChain::kFromFirstStep}),
      Property<&Self::GetMinimumSize>(kConverterProperty_MinimumOutputSize,
                                      {PropertyRoom::kEnough, ForChain::kFromLastStep}),
  };
  // The rows above must be searched first: the base class knows the same two ids and would answer
  // with the packet size.
  const PropertyRow* property = ::FindProperty(kProperties, id);
  return property ? property : CBRConverter::FindProperty(id);
}

void BlockCopyConverter::ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) {
  // Both formats are the same, so the source's packet size serves for the output too. The output
  // list needs at least as many buffers as the input list.
  const size_t bytes = size_t{frames} * Source().bytesPerPacket;
  for (UInt32 i = 0; i < input.numberBuffers; ++i) std::memcpy(output.buffers[i].data, input.buffers[i].data, bytes);
}
