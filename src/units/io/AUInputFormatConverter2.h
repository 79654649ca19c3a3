#pragma once

#include <memory>

#include "Sonorix/AudioConverter.h"
#include "units/framework/AUBase.h"
#include "units/framework/AUTimestampGenerator.h"

/// Pulls an input bus and converts what it brings. While another thread may render, only the render uses it.
class AUInputFormatConverter2 {
 public:
  AUInputFormatConverter2(AUBase& unit, AUInputElement& input, UInt32 bus) : mUnit(unit), mInput(input), mBus(bus) {}

  /// Throws when there is no such conversion.
  void Create(const HvStreamBasicDescription& source, const HvStreamBasicDescription& destination);
  void Dispose() { mConverter.reset(); }
  /// Starts with another stream.
  OSStatus Reset();

  AudioConverterRef Converter() const { return mConverter.get(); }
  AUTimestampGenerator& Timestamps() { return mTimestamps; }

  OSStatus PullAndConvertInput(const AudioTimeStamp& timeStamp, UInt32 frames, AudioBufferList& output,
                               bool& outIsSilent);

 private:
  static OSStatus InputProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                            AudioStreamPacketDescription** outPacketDescriptions, void* self);

  AUBase& mUnit;
  AUInputElement& mInput;
  const UInt32 mBus;
  std::shared_ptr<std::remove_pointer_t<AudioConverterRef>> mConverter;
  AUTimestampGenerator mTimestamps;
  bool mIsAllPCM = false;
  bool mChangesRate = false;
  bool mInputIsSilent = false;
  UInt32 mSilentFrames = 4096;  // in a row; so many that silence counts at once
};
