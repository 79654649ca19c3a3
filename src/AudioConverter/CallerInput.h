#pragma once

#include "AudioConverter/AudioConverter.h"
#include "utility/HvBufferList.h"

/// The caller's audio on its way into a chain. It is read in place; what is left when a call ends is copied once into
/// memory of our own, since the caller's may be gone by the next call.
class CallerInput {
 public:
  /// The flag is raised while the input procedure runs.
  CallerInput(AudioConverterRef converter, const HvStreamBasicDescription& format, std::atomic<bool>& inInputProc);

  /// A new format drops what is left of the old one.
  void SetFormat(const HvStreamBasicDescription& format);

  void SetInputProc(AudioConverterInputProc inputProc, void* clientData);

  /// Asks the procedure for exactly that many packets altogether, so that none are left; 0 lets each step's wish count.
  void SetBudget(UInt32 packets) { mBudget = packets; }

  /// Whole packets to be taken before the procedure is asked, or instead of it.
  OSStatus SetBlock(const AudioBufferList& block, bool thenEnd);

  /// Up to that many packets, valid until the next call; 0 with status 0 is the end. The buffers may hold more.
  OSStatus Take(UInt32& ioPackets, const AudioBufferList*& outData);

  /// One call of the procedure, for steps that keep track of packets of varying size themselves. The buffers and
  /// descriptions that come back can be read as far as they say.
  OSStatus CallInputProcForPackets(UInt32& ioPackets, AudioBufferList& ioData,
                                   const AudioStreamPacketDescription*& outDescriptions);

  /// Bytes in each buffer that no step has taken yet, once the call is over.
  UInt32 BytesLeft() const { return mData.GetBufferList().buffers[0].dataByteSize; }
  /// The call ends: copies what is left in the caller's memory, which may go now. After an end the next call asks the
  /// procedure again.
  void KeepRest();
  /// Packets that the procedure has given.
  UInt32 PacketCount() const { return mPacketCount; }
  void ResetPacketCount() { mPacketCount = 0; }

  /// Drops everything.
  void Reset();

 private:
  OSStatus Refill(UInt32 packets);
  OSStatus CallInputProc(UInt32& ioPackets, AudioBufferList& ioData, AudioStreamPacketDescription** outDescriptions);
  void Consume();

  AudioConverterRef mConverter;
  HvStreamBasicDescription mFormat;
  AudioConverterInputProc mInputProc = nullptr;
  void* mClientData = nullptr;
  std::atomic<bool>& mInInputProc;
  bool mEnded = false;
  UInt32 mPacketCount = 0;

  UInt32 mTaken = 0;      // bytes at the start of each buffer that the first step is reading
  UInt32 mBudget = 0;     // packets
  UInt32 mDelivered = 0;  // bytes in each buffer of the last delivery
  HvBufferList mData;     // what no step has taken yet; owns no memory
  HvBufferList mKept;     // the memory for what is left between two calls
  bool mDataIsKept = false;
};
