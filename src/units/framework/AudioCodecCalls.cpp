/*
 * Forwards the public codec functions to the codec instance behind the handle. Each function names
 * its selector as a template argument of Call, which refuses a null handle and hands the other
 * arguments to CallCodec in the order given. Beyond the handle nothing is checked, converted or
 * kept here, and the status from CallCodec goes back unchanged.
 */
#include "Sonorix/AudioCodec.h"

#include "units/framework/APComponent.h"

namespace {

template <AudioCodecSelector selector, class... Arguments>
OSStatus Call(AudioCodec codec, Arguments... arguments) {
  // Must come before FromHandle, whose result is dereferenced at once. The caller's output
  // variables keep their old values in this case.
  if (!codec) return kParameterError;
  return APComponentInstance::FromHandle(codec)->CallCodec<selector>(arguments...);
}

}  // namespace

OSStatus AudioCodecGetPropertyInfo(AudioCodec codec, UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  return Call<kCodecSelector_GetPropertyInfo>(codec, propertyID, outSize, outWritable);
}

// The size comes before the data, the reverse of AudioUnitGetProperty.
OSStatus AudioCodecGetProperty(AudioCodec codec, UInt32 propertyID, UInt32* ioSize, void* outData) {
  return Call<kCodecSelector_GetProperty>(codec, propertyID, ioSize, outData);
}

OSStatus AudioCodecSetProperty(AudioCodec codec, UInt32 propertyID, UInt32 size, const void* data) {
  return Call<kCodecSelector_SetProperty>(codec, propertyID, size, data);
}

// Formats and cookie go on even when they are null; only the handle is tested on the way.
OSStatus AudioCodecInitialize(AudioCodec codec, const AudioStreamBasicDescription* inputFormat,
                              const AudioStreamBasicDescription* outputFormat, const void* magicCookie,
                              UInt32 magicCookieSize) {
  return Call<kCodecSelector_Initialize>(codec, inputFormat, outputFormat, magicCookie, magicCookieSize);
}

OSStatus AudioCodecUninitialize(AudioCodec codec) { return Call<kCodecSelector_Uninitialize>(codec); }

// Both counts travel as pointers, so what the codec writes there lands in the caller's variables.
OSStatus AudioCodecAppendInputData(AudioCodec codec, const void* data, UInt32* ioDataSize, UInt32* ioPackets,
                                   const AudioStreamPacketDescription* packetDescriptions) {
  return Call<kCodecSelector_AppendInputData>(codec, data, ioDataSize, ioPackets, packetDescriptions);
}

// Two results come back: the returned status tells whether the call worked, while outStatus is the
// codec's to fill. After a null handle only the first has a meaning.
OSStatus AudioCodecProduceOutputPackets(AudioCodec codec, void* outData, UInt32* ioDataSize, UInt32* ioPackets,
                                        AudioStreamPacketDescription* outPacketDescriptions, UInt32* outStatus) {
  return Call<kCodecSelector_ProduceOutputPackets>(codec, outData, ioDataSize, ioPackets, outPacketDescriptions,
                                                   outStatus);
}

OSStatus AudioCodecReset(AudioCodec codec) { return Call<kCodecSelector_Reset>(codec); }

// No byte size is passed beside the list, so the bytes taken have an output of their own, where
// AudioCodecAppendInputData uses ioDataSize both ways.
OSStatus AudioCodecAppendInputBufferList(AudioCodec codec, const AudioBufferList* bufferList, UInt32* ioPackets,
                                         const AudioStreamPacketDescription* packetDescriptions,
                                         UInt32* outBytesConsumed) {
  return Call<kCodecSelector_AppendInputBufferList>(codec, bufferList, ioPackets, packetDescriptions, outBytesConsumed);
}

OSStatus AudioCodecProduceOutputBufferList(AudioCodec codec, AudioBufferList* bufferList, UInt32* ioPackets,
                                           AudioStreamPacketDescription* outPacketDescriptions, UInt32* outStatus) {
  return Call<kCodecSelector_ProduceOutputBufferList>(codec, bufferList, ioPackets, outPacketDescriptions, outStatus);
}

OSStatus AudioCodecAcquireHardware(AudioCodec codec) { return Call<kCodecSelector_AcquireHardware>(codec); }

OSStatus AudioCodecReleaseHardware(AudioCodec codec) { return Call<kCodecSelector_ReleaseHardware>(codec); }
