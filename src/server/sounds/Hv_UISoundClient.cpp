#include "server/sounds/Hv_UISoundClient.h"

#include <algorithm>
#include <cstring>

#include "Sonorix/AudioQueue.h"
#include "Sonorix/UISound.h"
#include "platform/ports/Port.h"
#include "utility/HvBufferList.h"
#include "utility/XLog.h"

namespace {

constexpr Float32 kDuckingAmount = 0.01f;
constexpr Float64 kFadeOutSeconds = 0.05;  // the mixer glides faster

}  // namespace

Hv_UISoundClient::Hv_UISoundClient(const UISoundData& sound)
    : Hv_UISoundClientBase(sound.format.sampleRate, sound.format.channelsPerFrame),
      mSound(sound),
      mNumberPackets(sound.numberPackets) {}

Hv_UISoundClient::~Hv_UISoundClient() {
  LeaveNode();
  DisposeConverter();
}

void Hv_UISoundClient::DisposeConverter() {
  if (const auto converter = std::exchange(mConverter, nullptr)) AudioConverterDispose(converter);
}

OSStatus Hv_UISoundClient::BuildAudioConverter() {
  const RenderGate::Pause pause(mGate, RenderGate::kForEver);
  DisposeConverter();
  if (!mSound.packetDescriptions) {
    const UInt32 packetSize = mSound.format.bytesPerPacket;
    if (packetSize == 0) return kConverterError_FormatNotSupported;
    const auto most = static_cast<UInt32>(mSound.bytes.size() / packetSize);
    mNumberPackets = mSound.numberPackets != 0 ? std::min(mSound.numberPackets, most) : most;
  }
  if (const OSStatus status = AudioConverterNew(&mSound.format, &ioFormat, &mConverter)) {
    char text[256];
    for (const HvStreamBasicDescription& format : {mSound.format, ioFormat}) {
      std::printf("AudioStreamBasicDescription: %s\n", format.AsString(text, sizeof text));
    }
    std::fprintf(stderr, "Can't Make Converter: %d\n", static_cast<int>(status));
    return status;
  }
  if (mSound.magicCookie.empty()) return kNoError;
  AudioConverterSetProperty(mConverter, kConverterProperty_DecoderCookie,
                            static_cast<UInt32>(mSound.magicCookie.size()), mSound.magicCookie.data());
  return kNoError;
}

void Hv_UISoundClient::OutputLost() {
  const RenderGate::Pause pause(mGate, RenderGate::kForEver);
  if (mIsPlaying.exchange(false)) SendEndMessage();
}

// Control

void Hv_UISoundClient::StartPlaying(bool loop, Float32 volume, UInt32 flags, bool& outBusy) {
  outBusy = true;
  WithNode([&](AQIONode& node) {
    {
      const RenderGate::Pause pause(mGate, RenderGate::kForEver);
      AudioConverterReset(mConverter);
      outBusy = mIsPlaying;
      if (mIsPlaying && !isRunning) {
        XLog::Log(3, "* * * Hv_UISoundClient::StartPlaying: mIsPlaying is true, but IsRunning() is false!!! * * *");
        mIsPlaying = false;
      }
      mVolume = volume;
      const Float32 ducking = flags & kUISound_Duck ? kDuckingAmount : 0;
      mHasDucked |= std::exchange(mDucking, ducking) != ducking;
      mLoops = loop;
      mNextPacket = 0;
      mOwesEndMessage = false;
    }
    if (isRunning) ApplyParameters(&node);  // otherwise the node asks for them
    if (!mIsPlaying && !Run(node)) outBusy = true;
  });
}

void Hv_UISoundClient::StopPlaying(bool now) {
  const RenderGate::Pause pause(mGate, RenderGate::kForEver);
  mLoops = false;
  if (!now) return;
  mIsPlaying = false;
  mOwesEndMessage = false;
}

void Hv_UISoundClient::PlayFinished() {
  WithNode([&](AQIONode& node) {
    if (!mIsPlaying) node.RemoveRunningClient(*this, false);
  });
}

bool Hv_UISoundClient::FadeOut() {
  bool isHeard = false;
  WithNode([&](AQIONode& node) {
    isHeard = mIsPlaying && isRunning;
    if (!isHeard) return;
    node.SetSilent(*this, true);
    mFadesOut = true;
  });
  return isHeard;
}

void Hv_UISoundClient::ApplyParameters(AQIONode* node) {
  const auto set = [&](UInt32 parameter, Float32 value) { node->SetParameters(*this, nullptr, 1, &parameter, &value); };
  set(kQueueParameter_Volume, mVolume);
  if (mHasDucked) set(kQueueParameter_Ducking, mDucking);
}

// The I/O thread

UInt32 Hv_UISoundClient::DequeueOutput(const XAudioTimeStamp&, UInt32 frames, AudioBufferList& buffers, bool, SInt64&) {
  const RenderGate::Pass pass(mGate);
  if (pass != RenderGate::kOpen) return kDequeue_NoData;
  if (mOwesEndMessage) SendEndMessage();
  if (!mIsPlaying) return kDequeue_NoData;

  const UInt32 byteSize = buffers.buffers[0].dataByteSize;
  UInt32 converted = frames;
  mHandOversLeft = frames;
  const OSStatus status = AudioConverterFillComplexBuffer(mConverter, ACFillProc, this, &converted, &buffers, nullptr);
  if (mFadesOut) mFadedFrames += frames;
  const bool isFadedOut = mFadedFrames >= kFadeOutSeconds * ioFormat.sampleRate;
  if (status == kNoError && converted >= frames && !isFadedOut) return 0;

  mIsPlaying = false;
  SendEndMessage();
  if (status != kNoError || converted == 0) return kDequeue_NoData;
  for (AudioBuffer& buffer : Buffers(buffers)) {
    std::memset(static_cast<UInt8*>(buffer.data) + buffer.dataByteSize, 0, byteSize - buffer.dataByteSize);
    buffer.dataByteSize = byteSize;
  }
  return 0;
}

/// Gives no more than is wanted: the converter would take memory to keep the rest.
OSStatus Hv_UISoundClient::ACFillProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                      AudioStreamPacketDescription** outPacketDescriptions, void* self) {
  auto& client = *static_cast<Hv_UISoundClient*>(self);
  const UISoundData& sound = client.mSound;
  if (client.mNextPacket == client.mNumberPackets && client.mLoops) client.mNextPacket = 0;
  const UInt32 packets = std::min(*ioPackets, client.mNumberPackets - client.mNextPacket);
  AudioBuffer& buffer = ioData->buffers[0];
  // A loop of packets that hold nothing would go on for ever.
  if (packets == 0 || client.mHandOversLeft-- == 0) {
    *ioPackets = 0;
    buffer.dataByteSize = 0;
    return kNoError;
  }
  std::span<const UInt8> bytes = sound.bytes;
  if (sound.packetDescriptions) {
    if (outPacketDescriptions) {
      *outPacketDescriptions = const_cast<AudioStreamPacketDescription*>(sound.packetDescriptions + client.mNextPacket);
    }
  } else {
    const size_t size = sound.format.bytesPerPacket;
    bytes = bytes.subspan(client.mNextPacket * size, packets * size);
  }
  buffer = {sound.format.channelsPerFrame, static_cast<UInt32>(bytes.size()), const_cast<UInt8*>(bytes.data())};
  client.mNextPacket += packets;
  *ioPackets = packets;
  return kNoError;
}

/// Never waits: the next cycle tries again.
void Hv_UISoundClient::SendEndMessage() {
  if (!mSound.endMessage) return;
  mOwesEndMessage = mach_msg(const_cast<void*>(mSound.endMessage), {.send = true, .sendTimeout = 0}) == kSend_TimedOut;
}

char* Hv_UISoundClient::AQIONodeClientDescription(char* buffer, UInt32 size) const {
  std::snprintf(buffer, size, "<Hv_UISoundClient@%p>", static_cast<const void*>(this));
  return buffer;
}
