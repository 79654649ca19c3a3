#pragma once

#include "Sonorix/AudioConverter.h"

/// Requests to a codec, which pass through a converter. One that does not know them refuses them without harm.
enum AQCodecRequest : UInt32 {
  kCodecRequest_AbandonDecoding = 0x61627464,    // 'abtd', UInt32: give up what is being decoded
  kCodecRequest_Power = 0x706F7772,              // 'powr', UInt32: 0 while nothing is to be decoded
  kCodecRequest_HardwareName = 0x6877727A,       // 'hwrz', QLStringRef: which hardware it runs on
  kCodecRequest_DigitalPassThrough = 0x21646420  // '!dd ', UInt32
};

/// Of an input procedure that has nothing now. More may come.
inline constexpr OSStatus kNoInputNow = 3;

/// What decodes or encodes for a queue.
class AQConverterOrCodec {
 public:
  /// Steps need room for so many frames.
  explicit AQConverterOrCodec(UInt32 minimumOutputFrames) : minimumOutputFrames(minimumOutputFrames) {}
  virtual ~AQConverterOrCodec() = default;
  AQConverterOrCodec(const AQConverterOrCodec&) = delete;
  AQConverterOrCodec& operator=(const AQConverterOrCodec&) = delete;

  virtual void LogDescription(int level, const char* prefix) const = 0;

  virtual OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* data) = 0;
  virtual OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) = 0;
  virtual OSStatus GetProperty(UInt32 propertyID, UInt32* ioSize, void* outData) = 0;

  virtual OSStatus Reset() = 0;
  /// As AudioConverterFillComplexBuffer.
  virtual OSStatus FillComplexBuffer(AudioConverterInputProc inputProc, void* clientData, UInt32* ioPackets,
                                     AudioBufferList* output, AudioStreamPacketDescription* outDescriptions) = 0;

  virtual OSStatus AcquireHardwareCodec() = 0;
  virtual OSStatus ReleaseHardwareCodec() = 0;

  template <class Value>
  OSStatus Set(UInt32 propertyID, const Value& value) {
    return SetProperty(propertyID, sizeof value, &value);
  }

  const UInt32 minimumOutputFrames;
};
