#pragma once

#include <vector>

#include "server/queues/ConverterConnection.h"

/// Turns what a queue has recorded into its client's buffers. For the converter thread, or who keeps it out.
class QueueEncoder {
 public:
  explicit QueueEncoder(AudioQueueObject& queue) : mQueue(queue) {}

  /// Fills the buffer of the command at the head and gives it back when three quarters are full. False when nothing
  /// came.
  bool Convert(ConverterConnection& connection, AQCommand& command);
  /// Encodes what was recorded so far into the waiting buffers and forgets the rest. Unless the last buffer may be
  /// given back with less than usual, it stays.
  void FlushPendingInput(ConverterConnection& connection, bool allowPartial);

  /// The next frame is the first one of a recording.
  void Restart();
  /// The recording pauses at that queue time. What was recorded before keeps its host time.
  void NotePause(SInt64 position) {
    if (mPauses.size() < kMostPauses) mPauses.push_back(TimeAt(position));
  }

 private:
  static constexpr size_t kMostPauses = 1024;  // with nothing to record into, they would add up

  struct Pass {
    UInt32 packets = 0;
    OSStatus status = 0;
  };
  static OSStatus EncoderInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                   AudioStreamPacketDescription** outDescriptions, void* encoder);
  Pass Encode(ConverterConnection& connection, AQCommand& command);
  void FinishBuffer(AQCommand& command);
  XAudioTimeStamp TimeOfBuffer();
  XAudioTimeStamp TimeAt(SInt64 position) const;

  AudioQueueObject& mQueue;
  InputRingBuffer* mInput = nullptr;  // while a pass is in progress
  bool mIsFlushing = false;
  std::vector<AudioStreamPacketDescription> mDescriptions;  // of the packets in the buffer at the head
  SInt64 mNextSampleTime = 0;                               // of the buffer at the head
  std::vector<XAudioTimeStamp> mPauses;                     // after that
};
