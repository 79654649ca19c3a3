#ifndef QUILLON_RUN_LOOP_H
#define QUILLON_RUN_LOOP_H

/* A run loop calls functions back on its thread, one after the other. Each thread has one.

   Much of what this library has to tell an application comes through the main run loop: sounds that have
   finished, interruptions, a media server that has gone. A program that never runs it hears of none. */

#include <Sonorix/SonorixBase.h>

SONORIX_BEGIN

/* Modes are strings. Functions that wait for a run loop's thread can take one, and are only called while the loop
   runs in it. The common modes stand for the default mode. */
#define kQLRunLoop_DefaultMode "QLRunLoopDefaultMode"
#define kQLRunLoop_CommonModes "QLRunLoopCommonModes"

typedef enum QLRunLoopResult {
  kQLRunLoop_NothingToWaitFor = 0,
  kQLRunLoop_Stopped = 1,
  kQLRunLoop_TimedOut = 2,
  kQLRunLoop_Served = 3 /* one function, as it was asked to */
} QLRunLoopResult;

/* The loop of the process's first thread, for any thread. */
SONORIX_EXPORT QLRunLoopRef QLRunLoopGetMain(void);
SONORIX_EXPORT QLRunLoopRef QLRunLoopGetCurrent(void);

/* Runs the calling thread's loop for so many seconds, or until it is stopped: with INFINITY only then. */
SONORIX_EXPORT QLRunLoopResult QLRunLoopRun(Float64 seconds);

/* The same for what waits in one mode, by name: null is the default mode. Can end after one function. */
SONORIX_EXPORT QLRunLoopResult QLRunLoopRunInMode(QLStringRef mode, Float64 seconds, bool returnAfterOne);

/* From any thread. A loop that does not run yet will return at once when it does. */
SONORIX_EXPORT void QLRunLoopStop(QLRunLoopRef loop);

SONORIX_END

#endif
