#pragma once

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

/// The object behind an AudioConverterRef. One thread at a time uses it.
class AudioConverter : public TOpaqueObject<AudioConverterRef, AudioConverter> {
 public:
  explicit AudioConverter(const StreamDescPair& formats) : mFormats(formats) {}
  ~AudioConverter() override = default;

  const StreamDescPair& Formats() const { return mFormats; }

  /// Whether the caller's input procedure is running: the converter must stay as it is until it returns.
  virtual bool InInputProc() const { return false; }

  virtual OSStatus Reset() = 0;

  virtual OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, Boolean* outWritable) = 0;
  virtual OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) = 0;
  virtual OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* value) = 0;

  /// The procedure that later calls ask for input. Without one, the input that is left is dropped as well.
  virtual void SetInputProc(AudioConverterInputProc inputProc, void* clientData) = 0;
  /// In: packets wanted, room in the buffers. Out: packets and bytes written.
  virtual OSStatus FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                              AudioStreamPacketDescription* outDescriptions) = 0;
  virtual OSStatus ConvertBuffer(UInt32 /*inputSize*/, const void* /*input*/, UInt32& /*ioOutputSize*/,
                                 void* /*output*/) {
    return kUnimplementedError;
  }
  virtual OSStatus AcquireOrReleaseHardware(bool /*acquire*/) { return kUnimplementedError; }

 protected:
  StreamDescPair mFormats;
};
