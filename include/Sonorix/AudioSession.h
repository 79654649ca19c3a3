#ifndef SONORIX_AUDIOSESSION_H
#define SONORIX_AUDIOSESSION_H

/* An application's audio session: what kind of audio it makes, and what the media server has to tell it.

   Listeners are called while the run loop that was given to AudioSessionInitialize runs. The media server's death is
   told on the main run loop (kSystemSoundProperty_RunLoop of AudioServices.h names another one): a program that never
   runs it hears of none.

   In the media server itself every function returns kSessionError_InMediaServer and does nothing. */

#include <Sonorix/SonorixBase.h>

enum {
  kSessionError_InMediaServer = -1500,
  kSessionError_NoReply = -1501,                  /* the media server does not answer */
  kSessionError_CannotInitialize = 0x696E693F,    /* 'ini?': there is no media server */
  kSessionError_AlreadyInitialized = 0x696E6974,  /* 'init' */
  kSessionError_NotInitialized = 0x21696E69,      /* '!ini': not yet, or the media server has died */
  kSessionError_BadPropertySize = 0x2173697A,     /* '!siz' */
  kSessionError_UnsupportedProperty = 0x7074793F, /* 'pty?' */
  kSessionError_Unspecified = 0x77686174          /* 'what': no property list where one is needed */
};

/* The media server keeps what is set. It acts on nothing yet: sessions play together, and a value that nobody has set
   is 0 or empty. The caller releases QL references that he gets; listeners are given the reference itself. */
enum {
  kSessionProperty_Category = 0x61636174,                /* 'acat', UInt32: of the application's own choice */
  kSessionProperty_Mode = 0x6D6F6465,                    /* 'mode', UInt32 */
  kSessionProperty_MixesWithOthers = 0x636D6978,         /* 'cmix', UInt32 */
  kSessionProperty_DucksOthers = 0x6475636B,             /* 'duck', UInt32 */
  kSessionProperty_AllowsBluetoothInput = 0x63626C75,    /* 'cblu', UInt32 */
  kSessionProperty_DefaultsToSpeaker = 0x6373706B,       /* 'cspk', UInt32 */
  kSessionProperty_OverrideRoute = 0x6F767264,           /* 'ovrd', UInt32: write only */
  kSessionProperty_InputIsAvailable = 0x61696176,        /* 'aiav', UInt32: read only */
  kSessionProperty_InputChannels = 0x63686963,           /* 'chic', UInt32: read only */
  kSessionProperty_OutputChannels = 0x63686F63,          /* 'choc', UInt32: read only */
  kSessionProperty_OthersArePlaying = 0x6F746872,        /* 'othr', UInt32: read only */
  kSessionProperty_InputGainIsAvailable = 0x69676176,    /* 'igav', UInt32: read only */
  kSessionProperty_InputGain = 0x69677363,               /* 'igsc', Float32 */
  kSessionProperty_OutputVolume = 0x63686F76,            /* 'chov', Float32: read only */
  kSessionProperty_PreferredBufferDuration = 0x696F6264, /* 'iobd', Float32: seconds */
  kSessionProperty_BufferDuration = 0x63686264,          /* 'chbd', Float32: read only */
  kSessionProperty_InputLatency = 0x63696C74,            /* 'cilt', Float32: read only */
  kSessionProperty_OutputLatency = 0x636F6C74,           /* 'colt', Float32: read only */
  kSessionProperty_PreferredSampleRate = 0x68777372,     /* 'hwsr', Float64: the device's until it is set */
  kSessionProperty_SampleRate = 0x63687372,              /* 'chsr', Float64: the device's, read only */
  kSessionProperty_Route = 0x726F7574,                   /* 'rout', QLStringRef: read only */
  kSessionProperty_RouteDescription = 0x63726172,        /* 'crar', QLDictionaryRef: read only */
  kSessionProperty_InputSources = 0x73726373,            /* 'srcs', QLArrayRef: read only */
  kSessionProperty_OutputDestinations = 0x64737473,      /* 'dsts', QLArrayRef: read only */
  kSessionProperty_InputSource = 0x69737263,             /* 'isrc', QLNumberRef */
  kSessionProperty_OutputDestination = 0x6F647374,       /* 'odst', QLNumberRef */

  /* For listeners only. */
  kSessionProperty_Interruption = 0x696E7472, /* 'intr', UInt32: kSessionInterruption_... */
  kSessionProperty_RouteChange = 0x726F6368,  /* 'roch', QLDictionaryRef */
  kSessionProperty_ServerDied = 0x64696564,   /* 'died', UInt32: initialize again, then add the listeners again */

  /* Can be read by listeners to an interruption, while they are called. */
  kSessionProperty_InterruptionType = 0x74797065 /* 'type', UInt32: kInterruptionType_... */
};

enum { kSessionInterruption_Ended = 0, kSessionInterruption_Began = 1 };
enum { kInterruptionType_Unspecified = 0, kInterruptionType_MayResume = 1 };

typedef void (*AudioSessionInterruptionListener)(void* clientData, UInt32 interruptionState);
/* The value of a QL property is the reference itself, valid until the listener returns. */
typedef void (*AudioSessionPropertyListener)(void* clientData, UInt32 property, UInt32 size, const void* value);

SONORIX_BEGIN

/* Comes first. Null stands for the main run loop and for its default mode; the listener may be null. */
SONORIX_EXPORT OSStatus AudioSessionInitialize(QLRunLoopRef runLoop, QLStringRef mode,
                                               AudioSessionInterruptionListener listener, void* clientData);
/* Lets the media server know of this process. Needs no AudioSessionInitialize. */
SONORIX_EXPORT OSStatus AudioSessionCreateForPID(void);

SONORIX_EXPORT OSStatus AudioSessionSetActive(UInt32 active);
SONORIX_EXPORT OSStatus AudioSessionSetActiveWithFlags(UInt32 active, UInt32 flags);
/* Silences what is on its way to the output. */
SONORIX_EXPORT OSStatus AudioSessionSilenceOutput(void);
SONORIX_EXPORT OSStatus AudioSessionSilenceOutputWithFlags(UInt32 flags);

SONORIX_EXPORT OSStatus AudioSessionGetPropertySize(UInt32 property, UInt32* outSize);
SONORIX_EXPORT OSStatus AudioSessionGetProperty(UInt32 property, UInt32* ioSize, void* outValue);
SONORIX_EXPORT OSStatus AudioSessionSetProperty(UInt32 property, UInt32 size, const void* value);

/* Listeners may add and remove listeners. */
SONORIX_EXPORT OSStatus AudioSessionAddPropertyListener(UInt32 property, AudioSessionPropertyListener listener,
                                                        void* clientData);
SONORIX_EXPORT OSStatus AudioSessionRemovePropertyListenerWithUserData(UInt32 property,
                                                                       AudioSessionPropertyListener listener,
                                                                       void* clientData);
/* All of the property's. */
SONORIX_EXPORT OSStatus AudioSessionRemovePropertyListener(UInt32 property);

SONORIX_END

#endif
