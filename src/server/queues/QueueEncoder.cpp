#include "server/queues/QueueEncoder.h"

#include <algorithm>
#include <numeric>

#include "server/queues/AudioQueueObject.h"
#include "utility/HvHostTimeBase.h"
#include "utility/XLog.h"

namespace {

constexpr UInt32 kMostInputFrames = 4096;

bool HasEqualPackets(const HvStreamBasicDescription& format) {
  return format.bytesPerPacket != 0 && format.framesPerPacket != 0;
}

/// A buffer goes back to the client when it holds so many.
UInt32 EnoughPackets(const AQBuffer& buffer) { return std::max<UInt32>(UInt64{buffer.packetCapacity} * 3 / 4, 1); }

}  // namespace

bool QueueEncoder::Convert(ConverterConnection& connection, AQCommand& command) {
  const Pass pass = Encode(connection, command);
  if (command.packetsWritten >= EnoughPackets(*command.buffer)) FinishBuffer(command);
  return pass.packets != 0;
}

void QueueEncoder::FlushPendingInput(ConverterConnection& connection, bool allowPartial) {
  if (!connection.Input()) return;
  mIsFlushing = true;
  for (AQCommand* command; (command = mQueue.mWorkQueue.Head()) && command->kind == AQCommand::kBuffer;) {
    const Pass pass = Encode(connection, *command);
    const bool isAtEnd = pass.packets == 0 || pass.status != kNoError;
    if (command->packetsWritten >= EnoughPackets(*command->buffer) ||
        (isAtEnd && allowPartial && command->packetsWritten != 0)) {
      FinishBuffer(*command);
    }
    if (isAtEnd) break;
  }
  mIsFlushing = false;
  connection.Input()->Restart();
}

QueueEncoder::Pass QueueEncoder::Encode(ConverterConnection& connection, AQCommand& command) {
  if (connection.LacksHardware()) {
    mQueue.SetConverterError(kQueueError_HardwareCodecRefused);
    return {0, kQueueError_HardwareCodecRefused};
  }
  AQBuffer& buffer = *command.buffer;
  const HvStreamBasicDescription& format = mQueue.DataFormat();
  if (command.packetsWritten == 0) mDescriptions.clear();
  UInt32 packets = buffer.packetCapacity - command.packetsWritten;
  if (format.framesPerPacket != 0) {
    const auto halfASecond = static_cast<UInt32>(format.sampleRate / 2 / format.framesPerPacket);
    packets = std::min(packets, std::max<UInt32>(halfASecond, 1));
  }
  const bool describes = !HasEqualPackets(format);
  if (describes) mDescriptions.resize(command.packetsWritten + packets);

  BufferListStorage output(1, format.channelsPerFrame);
  output[0].data = buffer.data + buffer.byteSize;
  output[0].dataByteSize = buffer.capacity - buffer.byteSize;
  mInput = connection.Input();
  const OSStatus status =
      connection.Codec()->FillComplexBuffer(EncoderInputProc, this, &packets, &output.List(),
                                            describes ? mDescriptions.data() + command.packetsWritten : nullptr);
  if (status != kNoError && status != kNoInputNow) {
    XLog::Log(3, "aq@%p: ConvertInput: AudioConverterFillComplexBuffer returned %d, packetCount %u",
              static_cast<void*>(&mQueue), status, packets);
    mQueue.SetConverterError(status);
  }
  if (describes) {
    mDescriptions.resize(command.packetsWritten + packets);
    for (UInt32 i = command.packetsWritten; i < mDescriptions.size(); ++i) {
      mDescriptions[i].startOffset += buffer.byteSize;
    }
  }
  buffer.byteSize += output[0].dataByteSize * (packets != 0);
  command.packetsWritten += packets;
  return {packets, status};
}

OSStatus QueueEncoder::EncoderInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                        AudioStreamPacketDescription**, void* self) {
  QueueEncoder& encoder = *static_cast<QueueEncoder*>(self);
  bool isSilence = false;
  *ioPackets = encoder.mInput->FetchPtrs(std::min(*ioPackets, kMostInputFrames), *ioData, isSilence);
  if (isSilence) encoder.mQueue.SetConverterError(kQueueError_RecordingOverrun);
  return *ioPackets != 0 || encoder.mIsFlushing ? kNoError : kNoInputNow;
}

void QueueEncoder::FinishBuffer(AQCommand& command) {
  AQBuffer& buffer = *command.buffer;
  const UInt32 packets = command.packetsWritten;
  const UInt32 packetFrames = mQueue.DataFormat().framesPerPacket;
  const UInt64 frames =
      packetFrames != 0 ? UInt64{packetFrames} * packets
                        : std::accumulate(mDescriptions.begin(), mDescriptions.end(), UInt64{0},
                                          [](UInt64 sum, const auto& one) { return sum + one.variableFramesInPacket; });
  const XAudioTimeStamp time = TimeOfBuffer();
  mNextSampleTime += static_cast<SInt64>(frames);

  std::span<const AudioStreamPacketDescription> descriptions = mDescriptions;
  if (!buffer.descriptions.empty()) {
    std::copy(descriptions.begin(), descriptions.end(), buffer.descriptions.begin());
    descriptions = {};
  }
  mQueue.mWorkQueue.RemoveHead();
  mQueue.HandBackRecorded(buffer, time, packets, descriptions);
  mDescriptions.clear();
}

void QueueEncoder::Restart() {
  mNextSampleTime = 0;
  mPauses.clear();
}

XAudioTimeStamp QueueEncoder::TimeOfBuffer() {
  std::erase_if(mPauses, [this](const XAudioTimeStamp& pause) { return pause.sampleTime <= mNextSampleTime; });
  if (mPauses.empty()) return TimeAt(mNextSampleTime);
  XAudioTimeStamp time = mPauses.front();
  const auto earlier = static_cast<Float64>(time.sampleTime - mNextSampleTime);
  time.hostTime -= HvHostTimeBase::FromSeconds(earlier / mQueue.DataFormat().sampleRate);
  time.sampleTime = mNextSampleTime;
  return time;
}

XAudioTimeStamp QueueEncoder::TimeAt(SInt64 position) const {
  XAudioTimeStamp time = AtSampleTime(position);
  if (!mQueue.mClock.HasAnchor()) return time;
  AudioTimeStamp result{};
  result.flags = kQueueTimeFlags;
  const XAudioTimeStamp deviceTime = AtSampleTime(mQueue.DeviceSampleTimeOf(position));
  if (mQueue.Node().DeviceTranslateTime(ToAudioTimeStamp(deviceTime), result) != kNoError) return time;
  time = FromAudioTimeStamp(result);
  time.sampleTime = position;
  return time;
}
