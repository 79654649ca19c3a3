#pragma once

#include "AudioConverter/AudioConverter.h"
#include "utility/HvBufferList.h"

/// The caller's audio on its way into a chain. It is read in place; what is left when a call ends is copied once into
/// memory of our own, since the caller's may be gone by the next call.
class CallerInput {
 public:
  CallerInput(AudioConverterRef converter, const HvStreamBasicDescription& format);

  /// Drops what is left and takes the buffers' shape from the new format.
  void SetFormat(const HvStreamBasicDescription& format);

  void SetInputProc(AudioConverterInputProc inputProc, void* clientData);
  bool InInputProc() const { return mInInputProc; }

  /// Asks the procedure for exactly that many packets altogether, so that none are left; 0 lets each step's wish count.
  void SetBudget(UInt32 packets) { mBudget = packets; }

  /// Gives one block of the caller's instead of what the procedure delivers.
  void SetBlock(const void* data, UInt32 size);

  /// Points the list at up to that many packets; 0 with status 0 is the end.
  OSStatus Take(UInt32& ioPackets, AudioBufferList& outData);

  /// One call of the procedure for packets of varying size, which the caller keeps track of.
  OSStatus CallInputProc(UInt32& ioPackets, AudioBufferList& ioData, AudioStreamPacketDescription** outDescriptions);

  /// Bytes in each buffer that no step has taken yet.
  UInt32 BytesLeft() const { return mData.List().buffers[0].dataByteSize; }
  /// To be called before the caller's memory may go.
  void KeepRest();
  void Reset();

 private:
  OSStatus Refill(UInt32 packets);

  AudioConverterRef mConverter;
  AudioConverterInputProc mInputProc = nullptr;
  void* mClientData = nullptr;
  UInt32 mPacketBytes;
  UInt32 mBudget = 0;
  bool mInInputProc = false;
  bool mEnded = false;
  BufferListStorage mData;  // not taken yet
  HvBufferList mKept;       // memory for what is left between two calls
  bool mDataIsKept = false;
};
