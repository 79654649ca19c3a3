#pragma once

#include "server/queues/AQCommand.h"
#include "server/queues/AudioRingAllocator.h"
#include "utility/HvBufferList.h"

class ScheduledSliceAllocator;

/// A stretch of audio on its way to be played. The converter thread fills it and schedules it; then it is the player's
/// until it comes back as played.
struct ScheduledSlice {
  ScheduledSlice(ScheduledSliceAllocator& allocator, const HvStreamBasicDescription& format)
      : allocator(allocator), audio(format) {}

  ScheduledSliceAllocator& allocator;
  ScheduledSlice* next = nullptr;

  BufferListStorage audio;  // without data: silence
  UInt32 frames = 0;
  /// On the queue's timeline, or a host time. Without either the slice follows the one before.
  XAudioTimeStamp time;
  ParameterEvents parameterEvents;

  AudioRingAllocator::Range memory;  // of decoded audio
  AQBuffer* buffer = nullptr;        // which goes back to the client when the slice has been played

  bool hasBegun = false;  // for the player
};
