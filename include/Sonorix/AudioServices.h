#ifndef SONORIX_AUDIOSERVICES_H
#define SONORIX_AUDIOSERVICES_H

/* System sounds: short sounds that the media server plays for an application, for a click, a message or an alert.
   Playing never waits for the sound.

   What the media server tells an application comes through run loops: a sound's end on the one that was named with its
   completion, all else on the main run loop, unless kSystemSoundProperty_RunLoop names another one. Where that does not
   run, nothing comes.

   In the media server itself there are no system sounds: functions return kSystemSoundError_Unspecified or do nothing.
 */

#include <Sonorix/SonorixBase.h>

/* Below 4096 are the sounds that come with the system, from 4097 on those that the application has made. */
typedef UInt32 SystemSoundID;

enum {
  kSystemSound_NewMail = 1000,
  kSystemSound_MailSent = 1001,
  kSystemSound_ReceivedMessage = 1003,
  kSystemSound_SentMessage = 1004,
  kSystemSound_Alarm = 1005,
  kSystemSound_LowPower = 1006,
  kSystemSound_Lock = 1100,
  kSystemSound_Unlock = 1101,
  kSystemSound_KeyClick = 1104,
  kSystemSound_Beep = 1106,
  kSystemSound_Alert = 4096
};

enum {
  kSystemSoundError_Unspecified = -1500,  /* no media server, no such sound, or a file that cannot be played */
  kSystemSoundError_BadSize = 0x2173697A, /* '!siz' */
  kSystemSoundError_UnsupportedProperty = 0x7074793F /* 'pty?' */
};

/* The specifier of a property that belongs to a sound is its SystemSoundID. */
enum {
  kSystemSoundProperty_IsUISound = 0x69737569,         /* 'isui', sound, UInt32: 1 at first */
  kSystemSoundProperty_CompleteIfAppDies = 0x69666469, /* 'ifdi', sound, UInt32: play to the end all the same */
  kSystemSoundProperty_Active = 0x61637421,            /* 'act!', sound or none, UInt32: write only */
  kSystemSoundProperty_RunLoop = 0x6173726C,           /* 'asrl', QLRunLoopRef: in place of the main one; write only */

  /* The same on every machine. Setting them changes nothing. */
  kSystemSoundProperty_AlertIsEnabled = 0x61616F6E,       /* 'aaon', UInt32 */
  kSystemSoundProperty_AlertURL = 0x6175726C,             /* 'aurl', QLURLRef: the caller releases it */
  kSystemSoundProperty_VisualAlertIsEnabled = 0x61766F6E, /* 'avon', UInt32 */
  kSystemSoundProperty_AlertVolume = 0x7373766C,          /* 'ssvl', Float32 */
  kSystemSoundProperty_UISoundsAreEnabled = 0x75696F6E    /* 'uion', UInt32 */
};

/* Other system-sound functions may be called from it, on its thread. */
typedef void (*AudioServicesSystemSoundCompletionProc)(SystemSoundID sound, void* clientData);

SONORIX_BEGIN

/* A sound of the application's own, from any audio file of 30 seconds and 64 MiB at most. */
SONORIX_EXPORT OSStatus AudioServicesCreateSystemSoundID(QLURLRef url, SystemSoundID* outSound);
SONORIX_EXPORT OSStatus AudioServicesCreateSystemSoundIDWithPath(const char* path, SInt32 length,
                                                                 SystemSoundID* outSound);
/* What is being played is heard to its end. A sound that repeats ends with its pass; then its procedure is called. */
SONORIX_EXPORT OSStatus AudioServicesDisposeSystemSoundID(SystemSoundID sound);

SONORIX_EXPORT void AudioServicesPlaySystemSound(SystemSoundID sound);
SONORIX_EXPORT void AudioServicesPlayAlertSound(SystemSoundID sound);
/* A behaviour of 0 is a plain sound, 1 an alert. */
SONORIX_EXPORT void AudioServicesPlaySoundWithBehavior(SystemSoundID sound, UInt32 behavior);
/* Repeats the sound until it is stopped. */
SONORIX_EXPORT void AudioServicesStartSystemSound(SystemSoundID sound);
/* Now, or at the end of this pass. */
SONORIX_EXPORT void AudioServicesStopSystemSound(SystemSoundID sound, bool now);

/* The procedure is called once for each time the sound was played. Null stands for the main run loop and for its common
   modes. A sound has one procedure. */
SONORIX_EXPORT OSStatus AudioServicesAddSystemSoundCompletion(SystemSoundID sound, QLRunLoopRef runLoop,
                                                              QLStringRef mode,
                                                              AudioServicesSystemSoundCompletionProc procedure,
                                                              void* clientData);
SONORIX_EXPORT void AudioServicesRemoveSystemSoundCompletion(SystemSoundID sound);

/* outSize and outWritable may be null. */
SONORIX_EXPORT OSStatus AudioServicesGetPropertyInfo(UInt32 property, UInt32 specifierSize, const void* specifier,
                                                     UInt32* outSize, UInt8* outWritable);
SONORIX_EXPORT OSStatus AudioServicesGetProperty(UInt32 property, UInt32 specifierSize, const void* specifier,
                                                 UInt32* ioSize, void* outValue);
SONORIX_EXPORT OSStatus AudioServicesSetProperty(UInt32 property, UInt32 specifierSize, const void* specifier,
                                                 UInt32 size, const void* value);

SONORIX_END

#endif
