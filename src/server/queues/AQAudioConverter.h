#pragma once

#include "server/queues/AQConverterOrCodec.h"

/// The usual case: a converter with the codec inside.
class AQAudioConverter final : public AQConverterOrCodec {
 public:
  /// Owns the converter.
  explicit AQAudioConverter(AudioConverterRef converter) : AQConverterOrCodec(512), mConverter(converter) {}
  ~AQAudioConverter() override { AudioConverterDispose(mConverter); }

  void LogDescription(int level, const char* prefix) const override;

  OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* data) override {
    return AudioConverterSetProperty(mConverter, propertyID, size, data);
  }
  OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) override {
    return AudioConverterGetPropertyInfo(mConverter, propertyID, outSize, outWritable);
  }
  OSStatus GetProperty(UInt32 propertyID, UInt32* ioSize, void* outData) override {
    return AudioConverterGetProperty(mConverter, propertyID, ioSize, outData);
  }
  OSStatus Reset() override { return AudioConverterReset(mConverter); }
  OSStatus FillComplexBuffer(AudioConverterInputProc inputProc, void* clientData, UInt32* ioPackets,
                             AudioBufferList* output, AudioStreamPacketDescription* outDescriptions) override {
    return AudioConverterFillComplexBuffer(mConverter, inputProc, clientData, ioPackets, output, outDescriptions);
  }
  OSStatus AcquireHardwareCodec() override { return AudioConverterAcquireHardwareCodec(mConverter); }
  OSStatus ReleaseHardwareCodec() override { return AudioConverterReleaseHardwareCodec(mConverter); }

 private:
  const AudioConverterRef mConverter;
};
