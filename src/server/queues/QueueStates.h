#pragma once

/// What a queue is doing for its client.
enum class QueueState {
  kStopped,
  kPrimed,  // decoded ahead, not started
  kRunning,
  kPaused,
  kStopping  // stops when everything has been played
};

enum class QueueCall { kPrime, kStart, kPause, kStopAfterAudio, kStopNow, kReset };

enum class QueueAction {
  kNothing,
  kDecode,  // ahead of the start
  kStart,
  kResume,  // where it was paused
  kPause,
  kQueueStop,  // behind what is enqueued
  kStop,
  kFlush  // give everything back, and stay in the state. A primed queue is no longer primed, a stopping one goes on
};

/// What each call does in each state.
constexpr QueueAction ActionOf(QueueCall call, QueueState state) {
  using enum QueueAction;
  constexpr QueueAction kActions[][6] = {
      //             Prime    Start     Pause     Stop after audio  Stop now  Reset
      /* stopped  */ {kDecode, kStart, kNothing, kQueueStop, kStop, kFlush},
      /* primed   */ {kDecode, kStart, kNothing, kQueueStop, kStop, kFlush},
      /* running  */ {kDecode, kNothing, kPause, kQueueStop, kStop, kFlush},
      /* paused   */ {kDecode, kResume, kNothing, kStop, kStop, kFlush},
      /* stopping */ {kDecode, kNothing, kPause, kQueueStop, kStop, kFlush},
  };
  return kActions[static_cast<int>(state)][static_cast<int>(call)];
}
