#pragma once

/// What a queue is doing for its client.
enum class QueueState {
  kStopped,
  kPrimed,  // decoded ahead, not started
  kRunning,
  kPaused,
  kStopping  // stops when everything has been played
};

enum class QueueCall { kStart, kPause, kStopAfterAudio };

enum class QueueAction {
  kNothing,
  kStart,
  kResume,  // where it was paused
  kPause,
  kQueueStop,  // behind what is enqueued
  kStop
};

/// What each call does in each state. Others do the same in all.
constexpr QueueAction ActionOf(QueueCall call, QueueState state) {
  using enum QueueAction;
  constexpr QueueAction kActions[][3] = {
      //             Start     Pause     Stop after audio
      /* stopped  */ {kStart, kNothing, kQueueStop},
      /* primed   */ {kStart, kNothing, kQueueStop},
      /* running  */ {kNothing, kPause, kQueueStop},
      /* paused   */ {kResume, kNothing, kStop},
      /* stopping */ {kNothing, kPause, kQueueStop},
  };
  return kActions[static_cast<int>(state)][static_cast<int>(call)];
}
