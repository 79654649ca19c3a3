#include "server/queues/AQAudioCodec.h"

#include <algorithm>
#include <utility>

#include "utility/HvFormatter.h"
#include "utility/Status.h"
#include "utility/XLog.h"

namespace {

/// Several settings of a codec can be changed while it works, also by another thread.
bool CanChangeWhileInitialized(UInt32 propertyID) {
  return propertyID == kCodecRequest_AbandonDecoding || propertyID == kCodecRequest_Power || propertyID >> 24 == '^';
}

UInt32 CodecPropertyOf(UInt32 propertyID) {
  return propertyID == kConverterProperty_DecoderCookie ? UInt32{kCodecProperty_MagicCookie} : propertyID;
}

}  // namespace

AQAudioCodec::AQAudioCodec(UInt32 framesPerPacket, const HvStreamBasicDescription& input,
                           const HvStreamBasicDescription& output, const AudioClassDescription& codecClass)
    : AQConverterOrCodec(framesPerPacket), mInputFormat(input), mOutputFormat(output), mInput(input) {
  const AudioComponentDescription wanted = {codecClass.type, codecClass.subtype, codecClass.manufacturer, 0, 0};
  const HvFormatter name(wanted);
  const AudioComponent component = AudioComponentFindNext(nullptr, &wanted);
  if (!component) {
    XLog::Log(3, "Cannot locate requested codec: %s", name.get());
    Throw(kFormatError_NoCodec);
  }
  AudioCodec codec = nullptr;
  if (const OSStatus status = AudioComponentInstanceNew(component, &codec); status != kNoError) {
    XLog::Log(3, "Could not instantiate requested codec: %s; error %s", name.get(), HvX4CCString(status).get());
    Throw(status);
  }
  mCodec.reset(codec);
  ThrowIfError(ChooseOutputFormat());
}

OSStatus AQAudioCodec::ChooseOutputFormat() {
  UInt32 size = 0;
  OSStatus status = AudioCodecGetPropertyInfo(mCodec.get(), kCodecProperty_OutputFormats, &size, nullptr);
  if (status != kNoError) {
    XLog::Log(3, "codec tells no output formats");
    return status;
  }
  std::vector<AudioStreamBasicDescription> formats(std::max<size_t>(size / sizeof(AudioStreamBasicDescription), 1));
  formats[0] = mInputFormat;
  size = static_cast<UInt32>(formats.size() * sizeof formats[0]);
  status = AudioCodecGetProperty(mCodec.get(), kCodecProperty_OutputFormatsForInput, &size, formats.data());
  if (status != kNoError) return status;
  formats.resize(std::min(formats.size(), size / sizeof formats[0]));
  if (std::find(formats.begin(), formats.end(), mOutputFormat) == formats.end()) {
    XLog::Log(3, "no matching codec output format");
    return kConverterError_FormatNotSupported;
  }
  status = AudioCodecSetProperty(mCodec.get(), kCodecProperty_CurrentOutputFormat, sizeof(AudioStreamBasicDescription),
                                 &mOutputFormat);
  if (status != kNoError) {
    XLog::Log(3, "error %s setting the codec's output format to %s", HvX4CCString(status).get(),
              HvFormatter(mOutputFormat).get());
  }
  return status;
}

void AQAudioCodec::LogDescription(int level, const char* prefix) const {
  XLog::Log(level, "%s: AudioCodec %p\n  from %s\n  to   %s", prefix, static_cast<const void*>(mCodec.get()),
            HvFormatter(mInputFormat).get(), HvFormatter(mOutputFormat).get());
}

OSStatus AQAudioCodec::Initialize() {
  if (mIsInitialized) return kNoError;
  const OSStatus status = AudioCodecInitialize(mCodec.get(), &mInputFormat, &mOutputFormat, mMagicCookie.data(),
                                               static_cast<UInt32>(mMagicCookie.size()));
  if (status != kNoError) return status;
  mIsInitialized = true;
  ForgetInput();
  return kNoError;
}

void AQAudioCodec::ForgetInput() {
  mPendingPackets = 0;
  mInputEnded = false;
}

OSStatus AQAudioCodec::SetProperty(UInt32 propertyID, UInt32 size, const void* data) {
  propertyID = CodecPropertyOf(propertyID);
  if (CanChangeWhileInitialized(propertyID)) return AudioCodecSetProperty(mCodec.get(), propertyID, size, data);
  if (mIsInitialized) AudioCodecUninitialize(mCodec.get());
  mIsInitialized = false;
  if (propertyID == kCodecProperty_MagicCookie) {
    mMagicCookie.assign(static_cast<const UInt8*>(data), static_cast<const UInt8*>(data) + size);
  }
  const OSStatus status = AudioCodecSetProperty(mCodec.get(), propertyID, size, data);
  const OSStatus initialized = Initialize();
  return initialized != kNoError ? initialized : status;
}

OSStatus AQAudioCodec::GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  return AudioCodecGetPropertyInfo(mCodec.get(), CodecPropertyOf(propertyID), outSize, outWritable);
}

OSStatus AQAudioCodec::GetProperty(UInt32 propertyID, UInt32* ioSize, void* outData) {
  return AudioCodecGetProperty(mCodec.get(), CodecPropertyOf(propertyID), ioSize, outData);
}

OSStatus AQAudioCodec::Reset() {
  ForgetInput();
  return AudioCodecReset(mCodec.get());
}

OSStatus AQAudioCodec::AcquireHardwareCodec() {
  const OSStatus status = Initialize();
  return status != kNoError ? status : AudioCodecAcquireHardware(mCodec.get());
}

OSStatus AQAudioCodec::FillComplexBuffer(AudioConverterInputProc inputProc, void* clientData, UInt32* ioPackets,
                                         AudioBufferList* output, AudioStreamPacketDescription* outDescriptions) {
  UInt32 wanted = std::exchange(*ioPackets, 0);
  if (const OSStatus status = Initialize(); status != kNoError) return status;
  if (output->numberBuffers != 1 || mOutputFormat.bytesPerPacket == 0) return -1;

  AudioBuffer& buffer = output->buffers[0];
  const UInt32 capacity = std::exchange(buffer.dataByteSize, 0);
  wanted = std::min(wanted, capacity / mOutputFormat.bytesPerPacket);
  bool hasProgressed = true;
  while (wanted > 0) {
    UInt32 size = capacity - buffer.dataByteSize;
    UInt32 packets = wanted;
    UInt32 produced = kCodecProduced_Failure;
    const OSStatus status =
        AudioCodecProduceOutputPackets(mCodec.get(), static_cast<UInt8*>(buffer.data) + buffer.dataByteSize, &size,
                                       &packets, outDescriptions ? outDescriptions + *ioPackets : nullptr, &produced);
    if (status != kNoError) return status;
    packets = std::min(packets, wanted);
    *ioPackets += packets;
    buffer.dataByteSize += std::min(size, capacity - buffer.dataByteSize);
    wanted -= packets;

    if (produced == kCodecProduced_EndOfStream) return kNoError;
    const bool isSound = produced == kCodecProduced_Success || produced == kCodecProduced_MorePending ||
                         produced == kCodecProduced_NeedsInput;
    // A codec that neither takes nor gives anything would go on like that.
    if (!isSound || (packets == 0 && !hasProgressed)) return kConverterError_Unspecified;
    hasProgressed = packets != 0;
    if (produced != kCodecProduced_NeedsInput || wanted == 0) continue;
    if (mPendingPackets == 0 && mInputEnded) return kNoError;
    bool hasFed = false;
    if (const OSStatus fed = FeedInput(inputProc, clientData, wanted, hasFed); fed != kNoError) return fed;
    hasProgressed |= hasFed;
  }
  return kNoError;
}

OSStatus AQAudioCodec::FeedInput(AudioConverterInputProc inputProc, void* clientData, UInt32 wantedPackets,
                                 bool& outFed) {
  AudioBuffer& input = mInput[0];
  if (mPendingPackets == 0) {
    for (AudioBuffer& buffer : Buffers(mInput.List())) buffer = {buffer.numberChannels, 0, nullptr};
    AudioStreamPacketDescription* descriptions = nullptr;
    UInt32 packets = wantedPackets;
    const OSStatus status = inputProc(nullptr, &packets, &mInput.List(), &descriptions, clientData);
    if (status != kNoError) return status;
    mPendingPackets = packets;
    mInputEnded = packets == 0;
    mDescriptions.assign(descriptions, descriptions ? descriptions + packets : nullptr);
  }

  UInt32 size = input.dataByteSize;
  UInt32 packets = mPendingPackets;
  const OSStatus status = AudioCodecAppendInputData(mCodec.get(), input.data, &size, &packets,
                                                    mDescriptions.empty() ? nullptr : mDescriptions.data());
  if (status != kNoError) {
    XLog::Log(3, "AudioCodecAppendInputData returned %s", HvX4CCString(status).get());
    mPendingPackets = 0;
    return status;
  }
  size = std::min(size, input.dataByteSize);
  packets = std::min(packets, mPendingPackets);
  outFed = packets > 0 || mInputEnded;
  mPendingPackets -= packets;
  input.data = static_cast<UInt8*>(input.data) + size;
  input.dataByteSize -= size;
  if (!mDescriptions.empty()) mDescriptions.erase(mDescriptions.begin(), mDescriptions.begin() + packets);
  for (AudioStreamPacketDescription& description : mDescriptions) description.startOffset -= size;
  return kNoError;
}
