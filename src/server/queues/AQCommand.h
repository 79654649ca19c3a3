#pragma once

#include <memory>
#include <vector>

#include "Sonorix/AudioQueue.h"
#include "platform/runtime/QLRef.h"
#include "server/common/ClientAllowance.h"
#include "utility/XAudioTimeStamp.h"

struct AQBuffer;

/// Values that take effect with the first frame of a buffer.
struct ParameterEvents {
  std::vector<AudioQueueParameterEvent> values;
  ClientAllowance::Share memory;
};

/// What a queue's client wants done, in its turn. Control threads make it, the converter thread carries it out.
struct AQCommand {
  enum Kind : UInt32 { kNull, kBuffer, kSilence, kFlush, kStop, kDispose, kSetCookie, kSetCodecPropertyData };

  static const char* Name(Kind kind);
  /// Lines for PrintObject.
  void Show(FILE* file) const;
  /// Bytes that the command takes while it waits, but for the parameter events.
  UInt64 Size() const;

  Kind kind = kNull;
  AQBuffer* buffer = nullptr;                              // counts as enqueued
  std::vector<AudioStreamPacketDescription> descriptions;  // all inside the buffer
  ParameterEvents parameterEvents;
  XAudioTimeStamp startTime;
  UInt32 packets = 0;
  UInt32 frames = 0;  // as far as the format tells before decoding
  UInt32 trimAtStart = 0;
  UInt32 trimAtEnd = 0;
  bool endsTheStream = false;
  QLRef data;    // a cookie, or a codec's property and its value
  QLRef object;  // one that the data refers to
  ClientAllowance::Share memory;

  // The converter's marks.
  bool isTaken = false;       // by the decoder
  UInt32 packetsWritten = 0;  // while recording
};
