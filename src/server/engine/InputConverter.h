#pragma once

#include "Sonorix/AudioConverter.h"
#include "utility/HvBufferList.h"

namespace engine {

/// Turns what a device has captured in a cycle into another format.
class InputConverter {
 public:
  /// How sample rates are converted. The values are those that a client can ask for; without one it is done as well as
  /// can be.
  struct RateConversion {
    UInt32 algorithm = 0;
    SInt32 quality = -1;
  };

  /// Throws when there is no such conversion.
  InputConverter(const HvStreamBasicDescription& from, const HvStreamBasicDescription& to,
                 const RateConversion& conversion, UInt32 maximumFrames);
  ~InputConverter() { AudioConverterDispose(mConverter); }
  InputConverter(const InputConverter&) = delete;
  InputConverter& operator=(const InputConverter&) = delete;

  /// For the I/O thread. Null when the conversion fails; the buffers stay until the next call.
  const AudioBufferList* Convert(const AudioBufferList& input, UInt32& ioFrames);
  /// The same into memory of the caller's, which may be for packets. Gives as many as there is room for at most.
  OSStatus ConvertInto(AudioBufferList& output, UInt32& ioPackets, AudioStreamPacketDescription* outDescriptions,
                       const AudioBufferList& input, UInt32 frames);

  AudioConverterRef Converter() const { return mConverter; }

 private:
  static OSStatus InputProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                            AudioStreamPacketDescription** outPacketDescriptions, void* self);

  AudioConverterRef mConverter = nullptr;
  const UInt32 mCapacity;  // frames
  HvBufferList mOutput;
  const AudioBufferList* mInput = nullptr;  // of this cycle, until the converter has taken it
  UInt32 mInputFrames = 0;
};

}  // namespace engine
