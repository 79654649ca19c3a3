/*
 * Gives the first step the caller's audio without copying it while a call runs. Take steps past
 * what it gave last, asks the input procedure through Refill when less than a packet is left, and
 * answers with mData, whose pointers lead into the caller's memory. KeepRest ends the call by
 * copying the remainder into mKept's memory, from which the next Take goes on.
 * CallInputProcForPackets bypasses mData and fills the list of the step that asks.
 */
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
  // Sizes of 512, 0 and 600 all become 512, while 512 and 256 fail. Afterwards the first buffer's
  // size can stand for the whole list, as the rest of this class assumes.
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
    // The offset is tested first, so the subtraction cannot go below zero. Of 100 bytes, a packet
    // at 90 may have 10 but not 11.
    return packet.startOffset >= 0 && packet.startOffset < bytes && packet.dataByteSize <= bytes - packet.startOffset;
  });
}

/// True for as long as this stands, also when the application's procedure throws.
class RaisedFlag {
 public:
  explicit RaisedFlag(std::atomic<bool>& flag) : mFlag(flag) { mFlag.store(true, std::memory_order_relaxed); }
  ~RaisedFlag() { mFlag.store(false, std::memory_order_relaxed); }

 private:
  std::atomic<bool>& mFlag;
};

}  // namespace

CallerInput::CallerInput(AudioConverterRef converter, const HvStreamBasicDescription& format,
                         std::atomic<bool>& inInputProc)
    : mConverter(converter),
      mFormat(format),
      mInInputProc(inInputProc),
      mData("input", format),
      mKept("kept input", format) {}

void CallerInput::SetFormat(const HvStreamBasicDescription& format) {
  if (format.IsEqual(mFormat, false)) return;
  mFormat = format;
  mData = HvBufferList("input", format);
  mKept = HvBufferList("kept input", format);
}

void CallerInput::SetInputProc(AudioConverterInputProc inputProc, void* clientData) {
  mInputProc = inputProc;
  mClientData = clientData;
}

OSStatus CallerInput::SetBlock(const AudioBufferList& block, bool thenEnd) {
  // Without this, bytes still marked as taken would be skipped at the start of the new block.
  Reset();
  AudioBufferList& data = mData.GetBufferList();
  // Only pointers and sizes are copied, so the block's memory must stay until its data is taken or
  // kept. The block needs at least as many buffers as our list.
  std::copy_n(block.buffers, data.numberBuffers, data.buffers);
  const OSStatus status = CheckBuffers(data);
  if (status != kNoError) Clear(data);
  mEnded = thenEnd;
  mDataIsKept = false;
  return status;
}

/// Steps past what was taken last.
void CallerInput::Consume() {
  // This waits until the next Take or KeepRest, because the step is still reading those bytes
  // after Take has returned.
  const UInt32 taken = std::exchange(mTaken, 0);
  AudioBufferList& data = mData.GetBufferList();
  if (taken == data.buffers[0].dataByteSize) {
    data.buffers[0].dataByteSize = 0;  // which stands for all
  } else if (taken != 0) {
    for (AudioBuffer& buffer : Buffers(data)) {
      buffer.data = static_cast<UInt8*>(buffer.data) + taken;
      buffer.dataByteSize -= taken;
    }
  }
}

OSStatus CallerInput::Take(UInt32& ioPackets, const AudioBufferList*& outData) {
  const UInt32 wanted = std::exchange(ioPackets, 0);
  const UInt32 packetBytes = mFormat.bytesPerPacket;
  AudioBufferList& data = mData.GetBufferList();
  outData = &data;
  if (packetBytes == 0) return kConverterError_OperationNotSupported;
  Consume();
  if (data.buffers[0].dataByteSize < packetBytes && !mEnded) {
    // With a budget of 1000 and a step that wants 256, the procedure is asked for 1000 at once.
    // The next takes are then served from that delivery, and each lowers the budget by what it
    // gives.
    if (const OSStatus status = Refill(mBudget != 0 ? mBudget : wanted); status != kNoError) return status;
  }
  ioPackets = PacketsThatFit(wanted, packetBytes, data.buffers[0].dataByteSize);
  mBudget -= std::min(mBudget, ioPackets);
  mTaken = ioPackets * packetBytes;
  return kNoError;
}

OSStatus CallerInput::Refill(UInt32 packets) {
  AudioBufferList& list = mData.GetBufferList();
  OSStatus status = CallInputProc(packets, list, nullptr);
  // The procedure may give another number of packets than it was asked for, but the bytes must
  // match: 100 packets of 4 bytes need exactly 400 in each buffer.
  if (status == kNoError && UInt64{packets} * mFormat.bytesPerPacket != list.buffers[0].dataByteSize) {
    status = kConverterError_InvalidInputSize;
  }
  if (status != kNoError) Clear(list);
  // Only an answer of 0 packets without an error is the end. After an error the next Take asks
  // again.
  mEnded = status == kNoError && packets == 0;
  mDelivered = list.buffers[0].dataByteSize;
  mDataIsKept = false;
  return status;
}

OSStatus CallerInput::CallInputProc(UInt32& ioPackets, AudioBufferList& ioData,
                                    AudioStreamPacketDescription** outDescriptions) {
  const UInt32 buffers = ioData.numberBuffers;
  // Set to 0 at once, so that each way out that fails reports no packets.
  UInt32 packets = std::exchange(ioPackets, 0);
  Clear(ioData);
  if (!mInputProc) return kConverterError_InvalidInputSize;

  OSStatus status;
  {
    const RaisedFlag running(mInInputProc);
    status = mInputProc(mConverter, &packets, &ioData, outDescriptions, mClientData);
  }
  // The procedure can change the buffer count too. It is put back before CheckBuffers or Clear
  // walks the list, and a changed count fails the call.
  const bool hasAllBuffers = std::exchange(ioData.numberBuffers, buffers) == buffers;
  if (status == kNoError && !hasAllBuffers) status = kParameterError;
  if (status == kNoError && packets != 0) {
    status = CheckBuffers(ioData);
    if (status == kNoError) {
      ioPackets = packets;
      mPacketCount += packets;
      return kNoError;
    }
  }
  Clear(ioData);
  return status;
}

OSStatus CallerInput::CallInputProcForPackets(UInt32& ioPackets, AudioBufferList& ioData,
                                              const AudioStreamPacketDescription*& outDescriptions) {
  AudioStreamPacketDescription* descriptions = nullptr;
  OSStatus status = CallInputProc(ioPackets, ioData, &descriptions);
  if (descriptions && !LieInside(descriptions, ioPackets, ioData.buffers[0].dataByteSize)) {
    ioPackets = 0;
    Clear(ioData);
    status = kParameterError;
  }
  outDescriptions = descriptions;
  return status;
}

void CallerInput::KeepRest() {
  mEnded = false;
  Consume();
  // Data that is already in mKept needs no second copy: Consume has moved the pointers forward
  // within it.
  if (BytesLeft() == 0 || mDataIsKept) return;
  // With room for a whole delivery, the next ones of that size need no new memory.
  mKept.AllocateBuffersAndCopyFrom(mDelivered, mData, mData);
  mDataIsKept = true;
}

void CallerInput::Reset() {
  // The procedure, the budget and the packet count stay as they are.
  Clear(mData.GetBufferList());
  mTaken = 0;
  mEnded = false;
}
