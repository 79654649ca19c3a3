#pragma once

/// While it lives, this thread must behave as an audio thread: taking memory or a lock ends the program, unless the
/// lock passes this thread's priority on to its holder. The builds with sanitizers do not watch, they have an allocator
/// of their own.
class RealTime {
 public:
  RealTime();
  ~RealTime();
  RealTime(const RealTime&) = delete;
  RealTime& operator=(const RealTime&) = delete;
};
