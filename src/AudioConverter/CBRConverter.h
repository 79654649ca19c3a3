#pragma once

#include "AudioConverter/BufferedAudioConverter.h"

/// A step whose packets have a constant size on both sides and that gives a packet for each one it takes.
class CBRConverter : public BufferedAudioConverter {
 public:
  using BufferedAudioConverter::BufferedAudioConverter;

  const PropertyRow* FindProperty(UInt32 id) const override;

 protected:
  /// Converts that many frames from the start of the input buffers to the start of the output buffers.
  virtual void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) = 0;

 private:
  OSStatus RenderOutput(UInt32& ioPackets, const AudioBufferList& output) final;

  void AskInputSize(UInt32& ioBytes) const;
  void AskOutputSize(UInt32& ioBytes) const;
  UInt32 GetInputPacketSize() const { return Source().bytesPerPacket; }
  UInt32 GetOutputPacketSize() const { return Destination().bytesPerPacket; }
  UInt32 GetMaximumInputSize() const { return UINT32_MAX; }
};

/// The only step of a chain whose two formats are the same.
class BlockCopyConverter : public CBRConverter {
 public:
  using CBRConverter::CBRConverter;

  const char* ConverterName() const override { return "BlockCopyConverter"; }
  const PropertyRow* FindProperty(UInt32 id) const override;

 private:
  UInt32 GetMinimumSize() const { return 1; }

  void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) override;
};
