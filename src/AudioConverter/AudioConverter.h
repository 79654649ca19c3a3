#pragma once

#include <atomic>
#include <cstdio>

#include "Sonorix/AudioConverter.h"
#include "utility/HvStreamBasicDescription.h"
#include "utility/OpaqueObject.h"
#include "utility/Status.h"

/// What a converter, or one of its steps, takes and what it gives.
struct StreamDescPair {
  HvStreamBasicDescription source;
  HvStreamBasicDescription destination;
};

/// As many of the packets as the bytes hold. Divides only when they do not hold all.
inline UInt32 PacketsThatFit(UInt32 packets, UInt32 packetBytes, UInt32 bytes) {
  return UInt64{packets} * packetBytes <= bytes ? packets : bytes / packetBytes;
}

/// A format as an application gives it, ready for a converter: mono linear PCM is never called non-interleaved. Throws
/// -50 for one that cannot be meant.
HvStreamBasicDescription CheckedFormat(const AudioStreamBasicDescription& format);

/// The object behind an AudioConverterRef. One thread at a time uses it; only requests to give up what a codec is at
/// ('abtd') may come from another one.
class AudioConverter : public TOpaqueObject<AudioConverterRef, AudioConverter> {
 public:
  explicit AudioConverter(const StreamDescPair& formats) : mFormats(formats) {}
  ~AudioConverter() override = default;

  const StreamDescPair& Formats() const { return mFormats; }

  /// Whether the caller's input procedure is running. Until it returns, nothing may convert, set a property or delete
  /// the converter.
  bool InInputProc() const { return mInInputProc; }

  virtual OSStatus Reset() = 0;

  virtual OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) = 0;
  virtual OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) = 0;
  virtual OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* value) = 0;

  /// The procedure that later calls ask for input.
  virtual void SetInputProc(AudioConverterInputProc inputProc, void* clientData) = 0;
  /// In: packets wanted, room in the buffers. Out: packets and bytes written.
  virtual OSStatus FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                              AudioStreamPacketDescription* outDescriptions) = 0;
  virtual OSStatus ConvertBuffer(UInt32 /*inputSize*/, const void* /*input*/, UInt32& /*ioOutputSize*/,
                                 void* /*output*/) {
    return kUnimplementedError;
  }
  virtual OSStatus ConvertComplexBuffer(UInt32 /*frames*/, const AudioBufferList& /*input*/,
                                        AudioBufferList& /*output*/) {
    return kUnimplementedError;
  }
  virtual OSStatus AcquireOrReleaseHardware(bool /*acquire*/) { return kUnimplementedError; }

 protected:
  StreamDescPair mFormats;
  std::atomic<bool> mInInputProc{false};
};
