#include "AudioConverter/AudioConverter.h"

#include <algorithm>
#include <span>

#include "AudioConverter/ConverterRegistry.h"
#include "AudioConverter/remote/RemoteConverterCreationCheck.h"
#include "utility/HvBufferList.h"

namespace {

constexpr Float64 kSampleRateEnd = 3'000'000;
constexpr UInt32 kMostBytesOrFrames = 999'999;
constexpr UInt32 kMostChannelsOrBits = 1024;

bool IsSane(const HvStreamBasicDescription& format) {
  const bool inRange = format.sampleRate >= 0 && format.sampleRate < kSampleRateEnd &&
                       format.bytesPerPacket <= kMostBytesOrFrames && format.framesPerPacket <= kMostBytesOrFrames &&
                       format.bytesPerFrame <= kMostBytesOrFrames && format.channelsPerFrame <= kMostChannelsOrBits &&
                       format.bitsPerChannel <= kMostChannelsOrBits && format.formatID != 0;
  return inRange && (!format.IsPCM() || (format.framesPerPacket == 1 && format.bytesPerPacket == format.bytesPerFrame));
}

/// One buffer for each that the format has, every one with room.
bool Carries(const AudioBufferList& list, const HvStreamBasicDescription& format) {
  const auto buffers = Buffers(list);
  return buffers.size() == format.NumberBuffers() &&
         std::all_of(buffers.begin(), buffers.end(),
                     [](const AudioBuffer& buffer) { return buffer.data && buffer.dataByteSize != 0; });
}

/// Runs the body of a public function on the converter that the reference names.
template <class Body>
OSStatus ConverterCall(AudioConverterRef ref, Body&& body) {
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&]() -> OSStatus {
    AudioConverter* converter = AudioConverter::FromRef(ref);
    return converter ? body(*converter) : kParameterError;
  });
}

/// The same for what the converter's own input procedure must not do.
template <class Body>
OSStatus ExclusiveCall(AudioConverterRef ref, Body&& body) {
  return ConverterCall(ref, [&](AudioConverter& converter) -> OSStatus {
    if (converter.InInputProc()) return kConverterError_OperationNotSupported;
    return body(converter);
  });
}

}  // namespace

HvStreamBasicDescription CheckedFormat(const AudioStreamBasicDescription& given) {
  HvStreamBasicDescription format = given;
  if (!IsSane(format)) Throw(kParameterError);
  if (format.IsPCM() && format.channelsPerFrame == 1) format.formatFlags &= ~kStreamFormat_NonInterleaved;
  return format;
}

OSStatus AudioConverterNew(const AudioStreamBasicDescription* source, const AudioStreamBasicDescription* destination,
                           AudioConverterRef* outConverter) {
  return AudioConverterNewSpecific(source, destination, 0, nullptr, outConverter);
}

OSStatus AudioConverterNewSpecific(const AudioStreamBasicDescription* source,
                                   const AudioStreamBasicDescription* destination, UInt32 numberClasses,
                                   const AudioClassDescription* classes, AudioConverterRef* outConverter) {
  if (!outConverter) return kParameterError;
  *outConverter = nullptr;
  if (!source || !destination || (!classes && numberClasses != 0)) return kParameterError;
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&] {
    const StreamDescPair formats{CheckedFormat(*source), CheckedFormat(*destination)};
    const std::span preferred(classes, numberClasses);
    std::unique_ptr<AudioConverter> converter = RemoteConverterCreationCheck(formats, preferred);
    if (!converter) converter = ConverterRegistry::Instance().CreateConverter(formats, preferred);
    *outConverter = converter.release()->GetRef();
    return kNoError;
  });
}

OSStatus AudioConverterDispose(AudioConverterRef ref) {
  return ExclusiveCall(ref, [](AudioConverter& converter) {
    delete &converter;
    return kNoError;
  });
}

OSStatus AudioConverterReset(AudioConverterRef ref) {
  return ConverterCall(ref, [](AudioConverter& converter) { return converter.Reset(); });
}

OSStatus AudioConverterGetPropertyInfo(AudioConverterRef ref, UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  return ConverterCall(
      ref, [&](AudioConverter& converter) { return converter.GetPropertyInfo(propertyID, outSize, outWritable); });
}

OSStatus AudioConverterGetProperty(AudioConverterRef ref, UInt32 propertyID, UInt32* ioSize, void* outValue) {
  if (!ioSize || !outValue) return kParameterError;
  return ConverterCall(ref,
                       [&](AudioConverter& converter) { return converter.GetProperty(propertyID, *ioSize, outValue); });
}

OSStatus AudioConverterSetProperty(AudioConverterRef ref, UInt32 propertyID, UInt32 size, const void* value) {
  if (!value) return kParameterError;
  return ExclusiveCall(ref, [&](AudioConverter& converter) { return converter.SetProperty(propertyID, size, value); });
}

OSStatus AudioConverterFillComplexBuffer(AudioConverterRef ref, AudioConverterInputProc inputProc, void* clientData,
                                         UInt32* ioPackets, AudioBufferList* ioOutput,
                                         AudioStreamPacketDescription* outPacketDescriptions) {
  if (!inputProc || !ioPackets || !ioOutput) return kParameterError;
  return ExclusiveCall(ref, [&](AudioConverter& converter) -> OSStatus {
    if (!Carries(*ioOutput, converter.Formats().destination)) return kParameterError;
    converter.SetInputProc(inputProc, clientData);
    return converter.FillBuffer(*ioPackets, *ioOutput, outPacketDescriptions);
  });
}

OSStatus AudioConverterConvertBuffer(AudioConverterRef ref, UInt32 inputSize, const void* input, UInt32* ioOutputSize,
                                     void* output) {
  if (!input || !ioOutputSize || !output) return kParameterError;
  return ExclusiveCall(
      ref, [&](AudioConverter& converter) { return converter.ConvertBuffer(inputSize, input, *ioOutputSize, output); });
}

OSStatus AudioConverterConvertComplexBuffer(AudioConverterRef ref, UInt32 numberFrames, const AudioBufferList* input,
                                            AudioBufferList* output) {
  if (!input || !output) return kParameterError;
  return ExclusiveCall(ref, [&](AudioConverter& converter) -> OSStatus {
    const StreamDescPair& formats = converter.Formats();
    if (!Carries(*input, formats.source) || !Carries(*output, formats.destination)) return kParameterError;
    return converter.ConvertComplexBuffer(numberFrames, *input, *output);
  });
}

OSStatus AudioConverterAcquireHardwareCodec(AudioConverterRef ref) {
  return ConverterCall(ref, [](AudioConverter& converter) { return converter.AcquireOrReleaseHardware(true); });
}

OSStatus AudioConverterReleaseHardwareCodec(AudioConverterRef ref) {
  return ConverterCall(ref, [](AudioConverter& converter) { return converter.AcquireOrReleaseHardware(false); });
}
