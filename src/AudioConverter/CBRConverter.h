#pragma once

#include "AudioConverter/BufferedAudioConverter.h"
#include "AudioConverter/PropertyTable.h"

/// A step whose packets have a constant size on both sides and that gives a packet for each one it takes.
class CBRConverter : public BufferedAudioConverter {
 public:
  using BufferedAudioConverter::BufferedAudioConverter;

  OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) override;
  OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) override;

 protected:
  /// Converts that many frames from the start of the input buffers to the start of the output buffers.
  virtual void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) = 0;

 private:
  OSStatus RenderOutput(UInt32& ioPackets, const AudioBufferList& output) final;

  OSStatus GetInputSizeForOutputSize(UInt32&, void* ioValue);
  OSStatus GetOutputSizeForInputSize(UInt32&, void* ioValue);
  OSStatus GetInputPacketSize(UInt32&, void* outValue);
  OSStatus GetOutputPacketSize(UInt32&, void* outValue);
  OSStatus GetMaximumInputSize(UInt32&, void* outValue);
  static const PropertyRow<CBRConverter> kProperties[];
};

/// The only step of a chain whose two formats are the same.
class BlockCopyConverter : public CBRConverter {
 public:
  using CBRConverter::CBRConverter;

  const char* ConverterName() const override { return "BlockCopyConverter"; }
  OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) override;

 private:
  void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) override;
};
