#pragma once

#include "server/queues/InputRingBuffer.h"
#include "server/queues/QueueConverter.h"
#include "server/queues/WorkQueue.h"

class RecordingQueue;

/// Turns what a queue has recorded into its client's buffers.
class QueueEncoder final : public QueueConverter {
 public:
  explicit QueueEncoder(RecordingQueue& queue);

  void Close() override;
  /// Another encoder takes over. The client gets what was recorded so far, but for a rest that does not fill a buffer.
  void AdaptToIOFormat() override;
  /// The client gets all that was recorded, as long as he has buffers for it.
  void Clear() override;

  // For the converter thread, or who keeps it out.
  /// Fills a buffer and gives it back when three quarters are full.
  std::optional<StepResult> Convert(AQCommand& command) override;
  /// The next frame is the first one of a recording. With the I/O thread out, too.
  void Restart();
  /// The recording pauses at that queue time. What was recorded before keeps its host time.
  void NotePause(SInt64 position);

  // For the I/O thread.
  InputRingBuffer& Input() { return *mInput; }
  /// Whether there is enough to do for the converter thread.
  bool NeedsStep(WorkQueue::HeadFacts next) const;

 private:
  void Build() override;
  /// Encodes what was recorded so far into the waiting buffers and forgets the rest. Unless the last buffer may be
  /// given back with less than usual, it stays.
  void FlushPendingInput(bool allowPartial);

  struct Pass {
    UInt32 packets = 0;
    OSStatus status = 0;
  };
  static OSStatus EncoderInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                   AudioStreamPacketDescription** outDescriptions, void* encoder);
  Pass Encode(AQCommand& command);
  void FinishBuffer(AQCommand& command);
  XAudioTimeStamp TimeOfBuffer();

  RecordingQueue& mQueue;
  std::unique_ptr<InputRingBuffer> mInput;  // while the encoder is open
  bool mIsFlushing = false;
  std::atomic<UInt32> mFramesInBuffer{0};                   // at the head
  std::vector<AudioStreamPacketDescription> mDescriptions;  // of the packets in the buffer at the head
  SInt64 mNextSampleTime = 0;                               // of the buffer at the head
  std::vector<XAudioTimeStamp> mPauses;                     // after that
};
