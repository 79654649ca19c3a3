#ifndef SONORIX_AUPROCESSINGBLOCK_H
#define SONORIX_AUPROCESSINGBLOCK_H

/* Processing blocks: named chains of audio units on the media server's paths to the speaker and from the microphone.
   Applications look into them and steer them; the program that hosts the media server registers them. */

#include <Sonorix/AudioUnit.h>

/* A block. 0 stands for the server itself. */
typedef UInt32 AUPBRef;

/* A unit in a block. */
typedef UInt32 RemoteAudioUnit;

/* An entry in a block's list of units. An application that sets the list sends back the entries of the units that are
   to stay, in their order, and entries without a unit for new ones. */
typedef struct AUPBUnit {
  OSType type;
  OSType subtype;
  OSType manufacturer;
  RemoteAudioUnit unit;
} AUPBUnit;

enum {
  /* Of the server. */
  kAUPBServerProperty_Blocks = 0x626C6B6C,    /* 'blkl', QLDataRef of AUPBRef[] */
  kAUPBServerProperty_TestBlock = 0x74657374, /* 'test', boolean: whether there is a block to try things with */

  /* Of a block. The server tells of a change of the name when a block is made. */
  kAUPBProperty_Name = 0x6E616D65,          /* 'name', QLStringRef */
  kAUPBProperty_Units = 0x6175756E,         /* 'auun', QLDataRef of AUPBUnit[], in the order of the sound */
  kAUPBProperty_AvailableUnits = 0x61766175 /* 'avau', QLDataRef of AudioClassDescription[] */
};

enum {
  kAUPBError_UnknownUnit = 0x3F61753F,     /* '?au?': not in a block, or not open to applications */
  kAUPBError_UnknownProperty = 0x3F707270, /* '?prp' */
  kAUPBError_NoPropertyList = 0x72657370,  /* 'resp': the value cannot travel */
  kAUPBError_BadPropertyType = 0x7076616C, /* 'pval' */
  kAUPBError_BadPropertySize = 0x7073697A, /* 'psiz' */
  kAUPBError_NoSuchComponent = -9405       /* for a new entry in a list of units */
};

SONORIX_BEGIN

/* For applications. Any thread may call. */

/* The caller releases the value. */
SONORIX_EXPORT OSStatus AUPBCopyProperty(AUPBRef block, UInt32 propertyID, QLPropertyListRef* outValue);
SONORIX_EXPORT OSStatus AUPBSetProperty(AUPBRef block, UInt32 propertyID, QLPropertyListRef value);

/* Listeners are called on the main thread, while it runs its run loop, once the application has asked the server for
   anything. After a restart of the server they hear again as soon as the application asks again. */
typedef void (*AUPBPropertyListener)(void* clientData, AUPBRef block, UInt32 propertyID);
SONORIX_EXPORT OSStatus AUPBAddPropertyListener(AUPBRef block, UInt32 propertyID, AUPBPropertyListener listener,
                                                void* clientData);
SONORIX_EXPORT OSStatus AUPBRemovePropertyListener(AUPBRef block, UInt32 propertyID, AUPBPropertyListener listener,
                                                   void* clientData);
/* Ends the connection, with all listeners. */
SONORIX_EXPORT OSStatus AUPBClientDestroy(void);

/* As the functions of audio units. outSize and outWritable may be null. The caller releases the objects that it gets,
   also both strings of a parameter's information; those of presets go with their array. Properties that mean something
   in one process only, such as callbacks, give '?prp'. */
SONORIX_EXPORT OSStatus RemoteAudioUnitGetPropertyInfo(RemoteAudioUnit unit, UInt32 propertyID, UInt32 scope,
                                                       UInt32 element, UInt32* outSize, UInt8* outWritable);
SONORIX_EXPORT OSStatus RemoteAudioUnitGetProperty(RemoteAudioUnit unit, UInt32 propertyID, UInt32 scope,
                                                   UInt32 element, void* outData, UInt32* ioSize);
SONORIX_EXPORT OSStatus RemoteAudioUnitSetProperty(RemoteAudioUnit unit, UInt32 propertyID, UInt32 scope,
                                                   UInt32 element, const void* data, UInt32 size);
SONORIX_EXPORT OSStatus RemoteAudioUnitGetParameter(RemoteAudioUnit unit, UInt32 parameterID, UInt32 scope,
                                                    UInt32 element, Float32* outValue);
SONORIX_EXPORT OSStatus RemoteAudioUnitSetParameter(RemoteAudioUnit unit, UInt32 parameterID, UInt32 scope,
                                                    UInt32 element, Float32 value);

/* For the program that hosts the media server. It makes its units and has the sound go through them itself: a block
   only opens them to applications. */

/* What a block can do. The functions are called one at a time, on threads of the server, and may call the functions
   below. A value that is copied is the caller's to release. */
typedef struct AUPBMethods {
  UInt32 version; /* 0 */
  OSStatus (*CopyProperty)(void* clientData, UInt32 propertyID, QLPropertyListRef* outValue);
  OSStatus (*SetProperty)(void* clientData, UInt32 propertyID, QLPropertyListRef value);
  OSStatus (*AUGetPropertyInfo)(void* clientData, AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                UInt32* outSize, UInt8* outWritable);
  OSStatus (*AUGetProperty)(void* clientData, AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                            void* outData, UInt32* ioSize);
  OSStatus (*AUSetProperty)(void* clientData, AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                            const void* data, UInt32 size);
  OSStatus (*AUGetParameter)(void* clientData, AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element,
                             Float32* outValue);
  OSStatus (*AUSetParameter)(void* clientData, AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element,
                             Float32 value);
} AUPBMethods;

/* Serves applications on the run loop. AudioQueueServerInit does so, too. -1 when another process serves already. */
SONORIX_EXPORT OSStatus AUProcessingBlockServerInit(QLRunLoopRef runLoop);

/* The methods stay the caller's until the block is unregistered; then none of them runs any more. */
SONORIX_EXPORT OSStatus AUPBRegister(const AUPBMethods* methods, void* clientData, AUPBRef* outBlock);
SONORIX_EXPORT OSStatus AUPBUnregister(AUPBRef block);
/* Opens a unit of the block to applications. They know it by the number, which may be null here. The unit is
   unregistered before it is disposed of. */
SONORIX_EXPORT OSStatus AUPBRegisterAU(AUPBRef block, AudioUnit unit, RemoteAudioUnit* outUnit);
SONORIX_EXPORT OSStatus AUPBUnregisterAU(AUPBRef block, AudioUnit unit);
/* Tells the applications that listen. Up to 64 properties at once. */
SONORIX_EXPORT OSStatus AUPBPropertiesChanged(AUPBRef block, UInt32 count, const UInt32* propertyIDs);

SONORIX_END

#endif
