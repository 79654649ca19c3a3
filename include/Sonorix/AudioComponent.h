#ifndef SONORIX_AUDIOCOMPONENT_H
#define SONORIX_AUDIOCOMPONENT_H

/* Components: audio units and codecs that are found by their codes and opened as instances. */

#include <Sonorix/SonorixBase.h>

typedef struct OpaqueAudioComponent* AudioComponent;
typedef struct OpaqueAudioComponentInstance* AudioComponentInstance;

enum {
  kComponentManufacturer_Quorvel = 0x7176726C /* 'qvrl': what comes with the system */
};

/* In a search, a code of 0 stands for any. */
typedef struct AudioComponentDescription {
  OSType type;
  OSType subtype;
  OSType manufacturer;
  UInt32 flags;
  UInt32 flagsMask;
} AudioComponentDescription;

/* One method of a plug-in. Its real type takes the plug-in's interface block first and then the arguments of
   the public function that it serves, without the instance; it returns an OSStatus. */
typedef void (*AudioComponentMethod)(void);

/* What a component's factory returns for each new instance. The plug-in's own data may follow it. */
typedef struct AudioComponentPlugInInterface {
  /* Called once. A block whose Open fails must have freed itself. */
  OSStatus (*Open)(struct AudioComponentPlugInInterface* block, AudioComponentInstance instance);
  /* Frees the block. */
  OSStatus (*Close)(struct AudioComponentPlugInInterface* block);
  /* The method for a selector, or null. The answer holds for every instance of the component. */
  AudioComponentMethod (*Lookup)(SInt16 selector);
  void* reserved;
} AudioComponentPlugInInterface;

typedef AudioComponentPlugInInterface* (*AudioComponentFactory)(const AudioComponentDescription* description);

enum {
  kComponentError_InvalidComponent = -3000 /* a null component */
};

SONORIX_BEGIN

/* The next component that matches, after the given one or from the start; null when there is none. */
SONORIX_EXPORT AudioComponent AudioComponentFindNext(AudioComponent component,
                                                     const AudioComponentDescription* description);
SONORIX_EXPORT UInt32 AudioComponentCount(const AudioComponentDescription* description);

/* Components stay for the life of the process. No other process has them: a queue finds the application's own codec
   only when the application hosts the media server itself. Null when one with the same three codes is there already. */
SONORIX_EXPORT AudioComponent AudioComponentRegister(const AudioComponentDescription* description, QLStringRef name,
                                                     UInt32 version, AudioComponentFactory factory);

SONORIX_EXPORT OSStatus AudioComponentGetDescription(AudioComponent component,
                                                     AudioComponentDescription* outDescription);
/* The caller releases the name. */
SONORIX_EXPORT OSStatus AudioComponentCopyName(AudioComponent component, QLStringRef* outName);
SONORIX_EXPORT OSStatus AudioComponentGetVersion(AudioComponent component, UInt32* outVersion);

SONORIX_EXPORT OSStatus AudioComponentInstanceNew(AudioComponent component, AudioComponentInstance* outInstance);
/* Not while another call uses the instance, nor in a callback of its own render. It is gone then: unlike with files and
   graphs, nothing notices a later use. */
SONORIX_EXPORT OSStatus AudioComponentInstanceDispose(AudioComponentInstance instance);
SONORIX_EXPORT AudioComponent AudioComponentInstanceGetComponent(AudioComponentInstance instance);
/* Whether the instance's plug-in has a method for a selector. */
SONORIX_EXPORT UInt8 AudioComponentInstanceCanDo(AudioComponentInstance instance, SInt16 selector);

SONORIX_END

#endif
