#ifndef SONORIX_AUDIOQUEUESERVER_H
#define SONORIX_AUDIOQUEUESERVER_H

/* For the program that hosts the media server. An application may be that program itself: it calls AudioQueueServerInit
   before it makes its first queue, and then plays and records without another process. */

#include <Sonorix/SonorixBase.h>

enum {
  kClientPlayState_Stopped = 0, /* always accepted */
  kClientPlayState_Running = 1,
  kClientPlayState_Paused = 2,
  kClientPlayState_Primed = 3
};

/* Who changes its state. Other services add kinds of their own. */
enum {
  kPlayStateReporter_RecordingQueue = 1,
  kPlayStateReporter_PlaybackQueue = 2,
  kPlayStateReporter_HardwareConverter = 4
};

/* What the server asks its host, on any thread. Null answers: all may play and use hardware codecs, each process for
   itself. */
typedef struct AudioSessionCallbacks {
  /* Before a process's queue, unit or converter changes its state: a status other than 0 refuses, and the process gets
     it. The reporter is an identity, never to be read. */
  OSStatus (*setClientPlayState)(SInt32 process, const void* reporter, UInt32 kind, UInt32 state);
  OSStatus (*getHardwareCodecPermission)(SInt32 process, UInt8* outPermitted);
  /* A client names the process for which it plays. */
  OSStatus (*setResponsibleProcess)(SInt32 process);
  void* (*getSession)(SInt32 process);
  SInt32 (*killSystemSounds)(SInt32 process);
  void (*reserved)(void);
} AudioSessionCallbacks;

/* What SonorixServerHandleInterruption does to all audio of a process. Fades are over when it returns. */
enum {
  kInterruption_Begin = 0,      /* fade out and stop */
  kInterruption_Duck = 2,       /* to "QuietVolume" within "VolumeChangeDuration" seconds */
  kInterruption_EndDucking = 3, /* back within "VolumeChangeDuration" */
  kInterruption_BeginKeepingConverters = 4,
  kInterruption_End = 5, /* go on and fade in */
  kInterruption_Mute = 6,
  kInterruption_Unmute = 7,
  kInterruption_HoldFormatNotices = 258,
  kInterruption_ReleaseFormatNotices = 259,
  kInterruption_ReleaseFormatNotices2 = 260,
  kInterruption_SessionBecameActive = 32768,
  kInterruption_SilenceOutput = 32769 /* by "flags" */
};

SONORIX_BEGIN

/* Makes this process the media server. Requests are served on the run loop, or on a thread of the library's own when it
   is null; the callbacks may be null. -1 when another process serves already. */
SONORIX_EXPORT SInt32 AudioQueueServerInit(QLRunLoopRef runLoop, const AudioSessionCallbacks* callbacks);
/* Ends all queues and returns when nothing more runs. */
SONORIX_EXPORT void AudioQueueServerTeardown(void);

/* The same for applications' I/O units alone, on another run loop. AudioQueueServerInit has them served with the
 * queues. */
SONORIX_EXPORT SInt32 AURemoteIOServerInit(QLRunLoopRef runLoop);
SONORIX_EXPORT SInt32 AURemoteIOServerSetActive(void); /* does nothing */
SONORIX_EXPORT void AURemoteIOServerTeardown(void);

/* The options may be null. Waits for fades: not for a thread that serves others. Returns 0. */
SONORIX_EXPORT SInt32 SonorixServerHandleInterruption(SInt32 process, SInt32 command, QLDictionaryRef options);

/* The host's own answers, for services inside the server. */
SONORIX_EXPORT void* AudioSessionGetDVSessionForPID(SInt32 process);
SONORIX_EXPORT SInt32 AudioSessionKillClientSystemSounds(SInt32 process);

SONORIX_END

#endif
