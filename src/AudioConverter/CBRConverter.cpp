#include "AudioConverter/CBRConverter.h"

#include <algorithm>
#include <cstring>

#include "utility/HvBufferList.h"

namespace {

/// The bytes of as many packets on the other side.
OSStatus ScaleByteCount(void* ioValue, UInt32 packetBytes, UInt32 otherPacketBytes) {
  if (packetBytes == 0) return kConverterError_PropertyNotSupported;
  const UInt64 bytes = UInt64{*static_cast<const UInt32*>(ioValue)} * otherPacketBytes / packetBytes;
  return AnswerProperty(ioValue, static_cast<UInt32>(std::min<UInt64>(bytes, UINT32_MAX)));
}

}  // namespace

const PropertyRow<CBRConverter> CBRConverter::kProperties[] = {
    {kConverterProperty_InputSizeForOutputSize, sizeof(UInt32), &CBRConverter::GetInputSizeForOutputSize},
    {kConverterProperty_OutputSizeForInputSize, sizeof(UInt32), &CBRConverter::GetOutputSizeForInputSize},
    {kConverterProperty_MinimumInputSize, sizeof(UInt32), &CBRConverter::GetInputPacketSize},
    {kConverterProperty_MinimumOutputSize, sizeof(UInt32), &CBRConverter::GetOutputPacketSize},
    {kConverterProperty_MaximumInputSize, sizeof(UInt32), &CBRConverter::GetMaximumInputSize},
    {kConverterProperty_MaximumInputPacketSize, sizeof(UInt32), &CBRConverter::GetInputPacketSize},
    {kConverterProperty_MaximumOutputPacketSize, sizeof(UInt32), &CBRConverter::GetOutputPacketSize},
};

OSStatus CBRConverter::GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  const auto* row = FindProperty(kProperties, propertyID);
  return row ? row->Info(*this, outSize, outWritable)
             : BufferedAudioConverter::GetPropertyInfo(propertyID, outSize, outWritable);
}

OSStatus CBRConverter::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) {
  const auto* row = FindProperty(kProperties, propertyID);
  if (!row) return BufferedAudioConverter::GetProperty(propertyID, ioSize, outValue);
  // More room than the value needs has always been accepted here.
  UInt32 size = std::min(ioSize, row->size);
  const OSStatus status = row->Get(*this, size, outValue);
  if (status == kNoError) ioSize = size;
  return status;
}

OSStatus CBRConverter::GetInputSizeForOutputSize(UInt32&, void* ioValue) {
  return ScaleByteCount(ioValue, Destination().bytesPerPacket, Source().bytesPerPacket);
}
OSStatus CBRConverter::GetOutputSizeForInputSize(UInt32&, void* ioValue) {
  return ScaleByteCount(ioValue, Source().bytesPerPacket, Destination().bytesPerPacket);
}
OSStatus CBRConverter::GetInputPacketSize(UInt32&, void* outValue) {
  return AnswerProperty(outValue, Source().bytesPerPacket);
}
OSStatus CBRConverter::GetOutputPacketSize(UInt32&, void* outValue) {
  return AnswerProperty(outValue, Destination().bytesPerPacket);
}
OSStatus CBRConverter::GetMaximumInputSize(UInt32&, void* outValue) { return AnswerProperty(outValue, UINT32_MAX); }

OSStatus CBRConverter::RenderOutput(UInt32& ioPackets, const AudioBufferList& output) {
  const AudioBufferList* input;
  const OSStatus status = GetInput(ioPackets, input);
  if (ioPackets != 0) ConvertBufferList(ioPackets, *input, output);
  return status;
}

OSStatus BlockCopyConverter::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) {
  const OSStatus status = CBRConverter::GetProperty(propertyID, ioSize, outValue);
  // It would copy single bytes as well.
  const bool minimum =
      propertyID == kConverterProperty_MinimumInputSize || propertyID == kConverterProperty_MinimumOutputSize;
  return status == kNoError && minimum ? AnswerProperty(outValue, UInt32{1}) : status;
}

void BlockCopyConverter::ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) {
  const size_t bytes = size_t{frames} * Source().bytesPerPacket;
  for (UInt32 i = 0; i < input.numberBuffers; ++i) std::memcpy(output.buffers[i].data, input.buffers[i].data, bytes);
}
