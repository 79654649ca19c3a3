#pragma once

#include <atomic>

#include "server/queues/ConverterConnection.h"
#include "server/queues/TrimQueue.h"

/// Turns what a playback queue's client has enqueued into slices for the player, one a step. For the converter thread,
/// or who keeps it out.
class QueueDecoder {
 public:
  explicit QueueDecoder(AudioQueueObject& queue) : mQueue(queue) {}

  enum Result {
    kScheduled,  // and there is more of the command
    kNothing,    // as long as nothing changes
    kFinished,   // the command has been removed
    kNoRoom
  };
  /// Works on a buffer or silence. A flush command empties the codec and stays. 0 stands for the usual number of
  /// frames.
  Result Convert(ConverterConnection& connection, AQCommand& command, UInt32 maxFrames);

  /// The codec has been emptied: the next buffer's time counts anew.
  void Flush();
  void Reset();

  /// Between a buffer's time and its first frame.
  bool HasLatchedTime() const { return mHasLatchedTime; }

  // Any thread may ask.
  UInt64 FramesDecoded() const { return mFramesDecoded; }  // since the last reset
  bool IsBlocked() const { return mIsBlocked; }            // for lack of room, as of its last step
  void ForgetBlock() { mIsBlocked = false; }

 private:
  static OSStatus DecoderInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                   AudioStreamPacketDescription** outDescriptions, void* decoder);
  Result ConvertWithCodec(ConverterConnection& connection, AQCommand& command, UInt32 maxFrames);
  /// Returns whether the command is finished.
  bool Decode(ConverterConnection& connection, AQCommand& command, AudioRingAllocator::Range room,
              ScheduledSlice& slice);
  void ShowPCM(const AQCommand& command, ScheduledSlice& slice);
  void Schedule(ConverterConnection& connection, AQCommand& command, ScheduledSlice& slice);
  XAudioTimeStamp TimeOfNextSlice(const XAudioTimeStamp& given);
  Result Finish(AQCommand& command, bool bufferIsPlaying);

  AudioQueueObject& mQueue;
  AQCommand* mCommand = nullptr;  // while its step is in progress
  TrimQueue mTrimQueue;
  std::atomic<UInt64> mFramesDecoded{0};
  std::atomic<bool> mIsBlocked{false};
  UInt64 mFramesSinceFlush = 0;
  bool mHasLatchedTime = false;
  XAudioTimeStamp mLatchedTime;  // of the buffer whose frames come next
  UInt32 mFailures = 0;          // of the codec, in a row, with nothing decoded
};
