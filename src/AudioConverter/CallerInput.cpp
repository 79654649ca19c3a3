#include "AudioConverter/CallerInput.h"

#include <algorithm>
#include <utility>

namespace {

void Clear(AudioBufferList& list) {
  for (AudioBuffer& buffer : Buffers(list)) {
    buffer.dataByteSize = 0;
    buffer.data = nullptr;
  }
}

/// Every buffer must hold what the first one says. A later one may leave its size open.
OSStatus CheckBuffers(AudioBufferList& list) {
  const UInt32 bytes = list.buffers[0].dataByteSize;
  for (AudioBuffer& buffer : Buffers(list)) {
    if (!buffer.data) return kParameterError;
    if (buffer.dataByteSize != 0 && buffer.dataByteSize < bytes) return kConverterError_InvalidInputSize;
    buffer.dataByteSize = bytes;
  }
  return kNoError;
}

bool LieInside(const AudioStreamPacketDescription* descriptions, UInt32 packets, UInt32 bytes) {
  return std::all_of(descriptions, descriptions + packets, [bytes](const AudioStreamPacketDescription& packet) {
    return packet.startOffset >= 0 && packet.startOffset < bytes && packet.dataByteSize <= bytes - packet.startOffset;
  });
}

/// True for as long as this stands, also when the application's procedure throws.
class RaisedFlag {
 public:
  explicit RaisedFlag(bool& flag) : mFlag(flag) { mFlag = true; }
  ~RaisedFlag() { mFlag = false; }

 private:
  bool& mFlag;
};

}  // namespace

CallerInput::CallerInput(AudioConverterRef converter, const HvStreamBasicDescription& format)
    : mConverter(converter), mFormat(format), mData("input", format), mKept("kept input", format) {}

void CallerInput::SetFormat(const HvStreamBasicDescription& format) {
  mFormat = format;
  mData = HvBufferList("input", format);
  mKept = HvBufferList("kept input", format);
}

void CallerInput::SetInputProc(AudioConverterInputProc inputProc, void* clientData) {
  mInputProc = inputProc;
  mClientData = clientData;
}

OSStatus CallerInput::SetBlock(const AudioBufferList& block, bool thenEnd) {
  Reset();
  AudioBufferList& data = mData.GetBufferList();
  std::copy_n(block.buffers, data.numberBuffers, data.buffers);
  const OSStatus status = CheckBuffers(data);
  if (status != kNoError) Clear(data);
  mEnded = thenEnd;
  mDataIsKept = false;
  return status;
}

OSStatus CallerInput::Take(UInt32& ioPackets, AudioBufferList& outData) {
  const UInt32 wanted = std::exchange(ioPackets, 0);
  const UInt32 packetBytes = mFormat.bytesPerPacket;
  if (packetBytes == 0) return kConverterError_OperationNotSupported;
  if (BytesLeft() < packetBytes && !mEnded) {
    if (const OSStatus status = Refill(mBudget != 0 ? mBudget : wanted); status != kNoError) return status;
  }

  ioPackets = PacketsThatFit(wanted, packetBytes, BytesLeft());
  mBudget -= std::min(mBudget, ioPackets);
  const UInt32 bytes = ioPackets * packetBytes;
  for (UInt32 i = 0; i < outData.numberBuffers; ++i) {
    AudioBuffer& buffer = mData.GetBufferList().buffers[i];
    outData.buffers[i].dataByteSize = bytes;
    outData.buffers[i].data = buffer.data;
    buffer.data = static_cast<UInt8*>(buffer.data) + bytes;
    buffer.dataByteSize -= bytes;
  }
  return kNoError;
}

OSStatus CallerInput::Refill(UInt32 packets) {
  AudioBufferList& list = mData.GetBufferList();
  OSStatus status = CallInputProc(packets, list, nullptr);
  if (status == kNoError && UInt64{packets} * mFormat.bytesPerPacket != list.buffers[0].dataByteSize) {
    status = kConverterError_InvalidInputSize;
  }
  if (status != kNoError) Clear(list);
  mEnded = status == kNoError && packets == 0;
  mDelivered = list.buffers[0].dataByteSize;
  mDataIsKept = false;
  return status;
}

OSStatus CallerInput::CallInputProc(UInt32& ioPackets, AudioBufferList& ioData,
                                    AudioStreamPacketDescription** outDescriptions) {
  const UInt32 wanted = std::exchange(ioPackets, 0);
  const UInt32 buffers = ioData.numberBuffers;
  Clear(ioData);
  if (!mInputProc) return kConverterError_InvalidInputSize;

  UInt32 packets = wanted;
  OSStatus status;
  {
    const RaisedFlag running(mInInputProc);
    status = mInputProc(mConverter, &packets, &ioData, outDescriptions, mClientData);
  }
  if (std::exchange(ioData.numberBuffers, buffers) != buffers && status == kNoError) status = kParameterError;
  if (status == kNoError && packets != 0) status = CheckBuffers(ioData);
  if (status == kNoError && outDescriptions && *outDescriptions &&
      !LieInside(*outDescriptions, packets, ioData.buffers[0].dataByteSize)) {
    status = kParameterError;
  }
  if (status != kNoError || packets == 0) {
    Clear(ioData);
    return status;
  }
  ioPackets = packets;
  return kNoError;
}

void CallerInput::KeepRest() {
  if (BytesLeft() == 0 || mDataIsKept) return;
  // With room for a whole delivery, the next ones of that size need no new memory.
  mKept.AllocateBuffersAndCopyFrom(mDelivered, mData, mData);
  mDataIsKept = true;
}

void CallerInput::Reset() {
  Clear(mData.GetBufferList());
  mEnded = false;
}
