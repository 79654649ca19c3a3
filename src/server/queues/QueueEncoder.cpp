#include "server/queues/QueueEncoder.h"

#include <algorithm>
#include <numeric>

#include "server/queues/AQAudioConverter.h"
#include "server/queues/RecordingQueue.h"
#include "utility/HvHostTimeBase.h"
#include "utility/XLog.h"

namespace {

constexpr UInt32 kMostInputFrames = 4096;  // in one go
// How much is waiting before the thread is woken, unless the buffer takes less.
constexpr UInt32 kUsualFramesWaiting = 8192;
constexpr UInt32 kMostFramesWaiting = 16384;
constexpr size_t kMostPauses = 1024;  // with nothing to record into, they would add up

bool HasEqualPackets(const HvStreamBasicDescription& format) {
  return format.bytesPerPacket != 0 && format.framesPerPacket != 0;
}

/// A buffer goes back to the client when it holds so many.
UInt32 EnoughPackets(const AQBuffer& buffer) { return std::max<UInt32>(UInt64{buffer.packetCapacity} * 3 / 4, 1); }

}  // namespace

QueueEncoder::QueueEncoder(RecordingQueue& queue)
    : QueueConverter(queue, kComponentType_Encoder, kConverterProperty_EncoderCookie), mQueue(queue) {}

void QueueEncoder::Build() {
  mCodec.reset();
  ChooseCodec(kComponentType_Encoder);
  const HvStreamBasicDescription& ioFormat = mQueue.ioFormat;
  const HvStreamBasicDescription& dataFormat = mQueue.DataFormat();
  AudioConverterRef converter = nullptr;
  const OSStatus status = dataFormat.IsPCM()
                              ? AudioConverterNew(&ioFormat, &dataFormat, &converter)
                              : AudioConverterNewSpecific(&ioFormat, &dataFormat, 1, &mCodecClass, &converter);
  if (status != kNoError) {
    XLog::Log(3, "AudioConverterNew returned %s", HvX4CCString(status).get());
    Throw(status);
  }
  mCodec = std::make_unique<AQAudioConverter>(converter);
  ConfigureCodec();
  mInput = std::make_unique<InputRingBuffer>(ioFormat);
}

void QueueEncoder::AdaptToIOFormat() {
  FlushPendingInput(false);
  const bool hadHardware = ReleaseHardwareCodec();
  Build();
  if (hadHardware) AcquireHardwareCodec();
}

void QueueEncoder::Close() {
  QueueConverter::Close();
  mInput.reset();
}

void QueueEncoder::Clear() {
  const AudioQueueObject::IOHold io(mQueue);
  FlushPendingInput(true);
}

bool QueueEncoder::NeedsStep(WorkQueue::HeadFacts next) const {
  if (next.kind != AQCommand::kBuffer && next.kind != AQCommand::kFlush) return next.kind != AQCommand::kNull;
  const UInt32 missing = next.frameCapacity - std::min<UInt32>(mFramesInBuffer, next.frameCapacity);
  return mInput->FramesWaiting() >= std::min(missing != 0 ? missing : kUsualFramesWaiting, kMostFramesWaiting);
}

std::optional<StepResult> QueueEncoder::Convert(AQCommand& command) {
  if (command.kind != AQCommand::kBuffer) return std::nullopt;
  const Pass pass = Encode(command);
  if (command.packetsWritten >= EnoughPackets(*command.buffer)) FinishBuffer(command);
  return pass.packets != 0 ? StepResult::kMore : StepResult::kIdle;
}

void QueueEncoder::FlushPendingInput(bool allowPartial) {
  if (!mInput) return;
  mIsFlushing = true;
  for (AQCommand* command; (command = mQueue.Commands().Head()) && command->kind == AQCommand::kBuffer;) {
    const Pass pass = Encode(*command);
    const bool isAtEnd = pass.packets == 0 || pass.status != kNoError;
    if (command->packetsWritten >= EnoughPackets(*command->buffer) ||
        (isAtEnd && allowPartial && command->packetsWritten != 0)) {
      FinishBuffer(*command);
    }
    if (isAtEnd) break;
  }
  mIsFlushing = false;
  mInput->Restart();
}

QueueEncoder::Pass QueueEncoder::Encode(AQCommand& command) {
  if (LacksHardware()) {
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
  const OSStatus status =
      mCodec->FillComplexBuffer(EncoderInputProc, this, &packets, &output.List(),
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
  mFramesInBuffer = command.packetsWritten * format.framesPerPacket;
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
  mFramesInBuffer = 0;
  mQueue.Commands().RemoveHead();
  mQueue.HandBack(buffer, time, packets, descriptions);
  mDescriptions.clear();
}

void QueueEncoder::Restart() {
  mInput->Restart();
  mNextSampleTime = 0;
  mPauses.clear();
}

void QueueEncoder::NotePause(SInt64 position) {
  if (mPauses.size() < kMostPauses) mPauses.push_back(mQueue.TimeAt(position));
}

XAudioTimeStamp QueueEncoder::TimeOfBuffer() {
  std::erase_if(mPauses, [this](const XAudioTimeStamp& pause) { return pause.sampleTime <= mNextSampleTime; });
  if (mPauses.empty()) return mQueue.TimeAt(mNextSampleTime);
  XAudioTimeStamp time = mPauses.front();
  const auto earlier = static_cast<Float64>(time.sampleTime - mNextSampleTime);
  time.hostTime -= HvHostTimeBase::FromSeconds(earlier / mQueue.DataFormat().sampleRate);
  time.sampleTime = mNextSampleTime;
  return time;
}
