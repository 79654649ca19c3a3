#ifndef NOTAREL_MIDI_H
#define NOTAREL_MIDI_H

/* MIDI messages within an application. A client sends through its output ports to destinations, which any client can
   make: each packet arrives at its own host time. Times are ticks of the host clock, which are nanoseconds. */

#include <Sonorix/SonorixBase.h>

typedef struct OpaqueMIDIClient* MIDIClientRef;
typedef struct OpaqueMIDIPort* MIDIPortRef;
typedef struct OpaqueMIDIEndpoint* MIDIEndpointRef;

#pragma pack(push, 4)
/* Whole messages that are due at one time. */
typedef struct MIDIPacket {
  UInt64 time; /* 0 is at once */
  UInt16 length;
  UInt8 bytes[1]; /* length of them; the next packet follows right behind: see MIDIPacketNext */
} MIDIPacket;

typedef struct MIDIPacketList {
  UInt32 count;
  MIDIPacket packets[1]; /* count of them */
} MIDIPacketList;
#pragma pack(pop)

/* A long message. The record and the data stay as they are until it is complete. */
typedef struct MIDISysexSendRequest {
  MIDIEndpointRef destination;
  const UInt8* data;
  UInt32 bytesToSend;
  UInt8 complete;
  UInt8 reserved[3];
  void (*completionProc)(struct MIDISysexSendRequest* request); /* may be null */
  void* clientData;
} MIDISysexSendRequest;

enum {
  kMIDIError_InvalidClient = 0x636C6E3F,   /* 'cln?' */
  kMIDIError_InvalidPort = 0x7072743F,     /* 'prt?' */
  kMIDIError_InvalidEndpoint = 0x656E643F, /* 'end?' */
  kMIDIError_TooManyPackets = 0x66756C6C   /* 'full': wait until some are delivered */
};

/* For changes of the MIDI set-up. Destinations are those of this process, so there are none to tell of. */
typedef void (*MIDINotifyProc)(const void* message, void* clientData);
/* Receives packets, on the delivering thread: be quick. */
typedef void (*MIDIReadProc)(const MIDIPacketList* packets, void* clientData, void* sourceData);

SONORIX_BEGIN

/* Names are for people and may be null. */
SONORIX_EXPORT OSStatus MIDIClientCreate(QLStringRef name, MIDINotifyProc notifyProc, void* notifyData,
                                         MIDIClientRef* outClient);
SONORIX_EXPORT OSStatus MIDIOutputPortCreate(MIDIClientRef client, QLStringRef name, MIDIPortRef* outPort);
/* What was sent is still delivered. */
SONORIX_EXPORT OSStatus MIDIPortDispose(MIDIPortRef port);

SONORIX_EXPORT OSStatus MIDIDestinationCreate(MIDIClientRef client, QLStringRef name, MIDIReadProc readProc,
                                              void* clientData, MIDIEndpointRef* outEndpoint);
/* Returns when its procedure is not running and will not run again. */
SONORIX_EXPORT OSStatus MIDIEndpointDispose(MIDIEndpointRef endpoint);

/* Empties the list and returns the place of its first packet. */
SONORIX_EXPORT MIDIPacket* MIDIPacketListInit(MIDIPacketList* list);
/* Adds a packet behind the current one, or at the first place, and returns it; null when it does not fit. */
SONORIX_EXPORT MIDIPacket* MIDIPacketListAdd(MIDIPacketList* list, size_t listSize, MIDIPacket* current, UInt64 time,
                                             size_t length, const UInt8* data);
SONORIX_EXPORT const MIDIPacket* MIDIPacketNext(const MIDIPacket* packet);

/* Any thread may send. What goes to a destination that is gone is dropped. */
SONORIX_EXPORT OSStatus MIDISend(MIDIPortRef port, MIDIEndpointRef destination, const MIDIPacketList* packets);
/* Returns at once. The completion procedure is called on a thread of the service. */
SONORIX_EXPORT OSStatus MIDISendSysex(MIDISysexSendRequest* request);

SONORIX_END

#endif
