#ifndef SONORIX_MUSICPLAYER_H
#define SONORIX_MUSICPLAYER_H

/* Music sequences: tracks of notes and other events at musical times. Make a sequence or load one from a MIDI file, add
   and edit events, and save it. Times are in beats, which are quarter notes; the tempo track tells how long one lasts.
   Sequences, tracks and iterators belong to one thread at a time. */

#include <Sonorix/AUGraph.h>

#include <Notarel/MIDI.h>

typedef struct OpaqueMusicSequence* MusicSequence;
typedef struct OpaqueMusicTrack* MusicTrack;
typedef struct OpaqueMusicEventIterator* MusicEventIterator;
typedef struct OpaqueMusicPlayer* MusicPlayer;

/* The kinds of events, each with its record. */
typedef enum MusicEventKind {
  kMusicEvent_ExtendedNote = 1,  /* ExtendedNoteOnEvent */
  kMusicEvent_ExtendedTempo = 3, /* Float64: beats per minute */
  kMusicEvent_User = 4,          /* MusicEventUserData */
  kMusicEvent_Meta = 5,          /* MIDIMetaEvent */
  kMusicEvent_MIDINote = 6,      /* MIDINoteMessage */
  kMusicEvent_MIDIChannel = 7,   /* MIDIChannelMessage */
  kMusicEvent_MIDIRawData = 8,   /* MIDIRawData */
  kMusicEvent_Parameter = 9,     /* ParameterEvent */
  kMusicEvent_AUPreset = 10      /* AUPresetEvent */
} MusicEventKind;

/* A note for an instrument unit, with fractional pitch and any controls. */
typedef struct ExtendedNoteOnEvent {
  UInt32 instrumentID;
  UInt32 groupID;
  Float32 duration; /* beats */
  MusicDeviceNoteParams extendedParams;
} ExtendedNoteOnEvent;

/* An application's own event. */
typedef struct MusicEventUserData {
  UInt32 length;
  UInt8 data[1]; /* length bytes */
} MusicEventUserData;

/* A text, signature or the like, as MIDI files have them. */
typedef struct MIDIMetaEvent {
  UInt8 metaEventType;
  UInt8 reserved[3];
  UInt32 dataLength;
  UInt8 data[1]; /* dataLength bytes */
} MIDIMetaEvent;

typedef struct MIDINoteMessage {
  UInt8 channel; /* from 0 */
  UInt8 note;
  UInt8 velocity;
  UInt8 releaseVelocity;
  Float32 duration; /* beats */
} MIDINoteMessage;

typedef struct MIDIChannelMessage {
  UInt8 status; /* with the channel */
  UInt8 data1;
  UInt8 data2;
  UInt8 reserved;
} MIDIChannelMessage;

/* A system-exclusive message, or any bytes. */
typedef struct MIDIRawData {
  UInt32 length;
  UInt8 data[1]; /* length bytes */
} MIDIRawData;

/* Sets a parameter of the unit that plays the track. */
typedef struct ParameterEvent {
  UInt32 parameterID;
  UInt32 scope;
  UInt32 element;
  Float32 value;
} ParameterEvent;

/* Gives the unit that plays the track a preset. */
typedef struct AUPresetEvent {
  UInt32 scope;
  UInt32 element;
  QLPropertyListRef preset;
} AUPresetEvent;

/* A time as musicians count it. */
typedef struct HvBarBeatTime {
  SInt32 bar;            /* from 1 */
  UInt16 beat;           /* within the bar, from 1 */
  UInt16 subbeat;        /* within the beat, from 0 */
  UInt16 subbeatDivisor; /* subbeats in a quarter note */
} HvBarBeatTime;

/* The last beats of a track are played several times. */
typedef struct MusicTrackLoopInfo {
  Float64 loopDuration; /* beats; 0 for no loop */
  SInt32 numberOfLoops; /* with the first time; 0 is without end */
} MusicTrackLoopInfo;

typedef enum MusicTrackProperty {
  kTrackProperty_LoopInfo = 0,            /* MusicTrackLoopInfo */
  kTrackProperty_Offset = 1,              /* Float64: beats to play the track later */
  kTrackProperty_Mute = 2,                /* UInt8 */
  kTrackProperty_Solo = 3,                /* UInt8: silences tracks that are not soloed */
  kTrackProperty_AutomatedParameters = 4, /* UInt32: the track holds parameter events only */
  kTrackProperty_Length = 5,              /* Float64: beats, to the end of the last note at least */
  kTrackProperty_TimeResolution = 6       /* SInt16, read only, of the tempo track: ticks in a quarter note */
} MusicTrackProperty;

/* What the times of a sequence are. */
enum {
  kSequenceType_Beats = 0x62656174,   /* 'beat' */
  kSequenceType_Seconds = 0x73656373, /* 'secs' */
  kSequenceType_Samples = 0x73616D70  /* 'samp' */
};

enum {
  kMusicFile_MIDI = 0,            /* as does any code but those below */
  kMusicFile_iMelody = 0x696D656C /* 'imel': ringtones, only to load */
};

enum { kMusicFileLoad_ChannelsToTracks = 0x1 /* a track for each MIDI channel, and one for the rest */ };
enum { kMusicFileCreate_Replace = 0x1 /* a file that is there */ };

enum {
  kMusicError_FileAccess = -1, /* it is not there, or cannot be read or written */
  kMusicError_DamagedTrack = -3,
  kMusicError_FileExists = -54,
  kMusicError_SequenceType = -10846, /* does not go with the tempo events or the resolution */
  kMusicError_Playing = -10852,      /* not now */
  kMusicError_EventKind = -10853,    /* no such kind */
  kMusicError_NoSequence = -10854,
  kMusicError_TrackKind = -10855, /* not on this track, or not of it */
  kMusicError_StartOfTrack = -10856,
  kMusicError_EndOfTrack = -10857,
  kMusicError_TrackNotFound = -10858,
  kMusicError_TrackIndex = -10859,
  kMusicError_SequenceInUse = -10863, /* a player has it */
  kMusicError_InvalidFileHeader = -10870,
  kMusicError_InvalidFile = -10871
};

/* Is called on the playing thread for each user event, with the times between which events are being played. */
typedef void (*MusicSequenceUserCallback)(void* clientData, MusicSequence sequence, MusicTrack track, Float64 eventTime,
                                          const MusicEventUserData* eventData, Float64 startBeat, Float64 endBeat);

SONORIX_BEGIN

/* Sequences */

SONORIX_EXPORT OSStatus NewMusicSequence(MusicSequence* outSequence);
/* With its tracks. kMusicError_SequenceInUse while a player has it. */
SONORIX_EXPORT OSStatus DisposeMusicSequence(MusicSequence sequence);

SONORIX_EXPORT OSStatus MusicSequenceNewTrack(MusicSequence sequence, MusicTrack* outTrack);
SONORIX_EXPORT OSStatus MusicSequenceDisposeTrack(MusicSequence sequence, MusicTrack track);
/* The tempo track is not counted and has no index. */
SONORIX_EXPORT OSStatus MusicSequenceGetTrackCount(MusicSequence sequence, UInt32* outNumberOfTracks);
SONORIX_EXPORT OSStatus MusicSequenceGetIndTrack(MusicSequence sequence, UInt32 index, MusicTrack* outTrack);
SONORIX_EXPORT OSStatus MusicSequenceGetTrackIndex(MusicSequence sequence, MusicTrack track, UInt32* outIndex);
SONORIX_EXPORT OSStatus MusicSequenceGetTempoTrack(MusicSequence sequence, MusicTrack* outTrack);

/* Points every track at the graph's first music device. The graph stays the caller's. Without one the sequence
   makes its own. */
SONORIX_EXPORT OSStatus MusicSequenceSetAUGraph(MusicSequence sequence, AUGraph graph);
SONORIX_EXPORT OSStatus MusicSequenceGetAUGraph(MusicSequence sequence, AUGraph* outGraph);
/* Points every track at a MIDI destination. */
SONORIX_EXPORT OSStatus MusicSequenceSetMIDIEndpoint(MusicSequence sequence, MIDIEndpointRef endpoint);

SONORIX_EXPORT OSStatus MusicSequenceSetSequenceType(MusicSequence sequence, OSType type);
SONORIX_EXPORT OSStatus MusicSequenceGetSequenceType(MusicSequence sequence, OSType* outType);

/* Adds what the file holds to the sequence. */
SONORIX_EXPORT OSStatus MusicSequenceFileLoad(MusicSequence sequence, QLURLRef url, OSType fileTypeHint, UInt32 flags);
SONORIX_EXPORT OSStatus MusicSequenceFileLoadData(MusicSequence sequence, QLDataRef data, OSType fileTypeHint,
                                                  UInt32 flags);
/* A resolution of 0 is that of the sequence. */
SONORIX_EXPORT OSStatus MusicSequenceFileCreate(MusicSequence sequence, QLURLRef url, OSType fileType, UInt32 flags,
                                                SInt16 resolution);
SONORIX_EXPORT OSStatus MusicSequenceFileCreateData(MusicSequence sequence, OSType fileType, UInt32 flags,
                                                    SInt16 resolution, QLDataRef* outData);

/* Turns the events of each track round; the tempo track stays. */
SONORIX_EXPORT OSStatus MusicSequenceReverse(MusicSequence sequence);

SONORIX_EXPORT OSStatus MusicSequenceGetSecondsForBeats(MusicSequence sequence, Float64 beats, Float64* outSeconds);
SONORIX_EXPORT OSStatus MusicSequenceGetBeatsForSeconds(MusicSequence sequence, Float64 seconds, Float64* outBeats);
SONORIX_EXPORT OSStatus MusicSequenceBeatsToBarBeatTime(MusicSequence sequence, Float64 beats, UInt32 subbeatDivisor,
                                                        HvBarBeatTime* outBarBeatTime);
SONORIX_EXPORT OSStatus MusicSequenceBarBeatTimeToBeats(MusicSequence sequence, const HvBarBeatTime* barBeatTime,
                                                        Float64* outBeats);

SONORIX_EXPORT OSStatus MusicSequenceSetUserCallback(MusicSequence sequence, MusicSequenceUserCallback callback,
                                                     void* clientData);
/* "tempo", "time signature", "key signature", "title", "copyright" and "lyrics", as far as they are there. The caller
   releases it. */
SONORIX_EXPORT QLDictionaryRef MusicSequenceGetInfoDictionary(MusicSequence sequence);

/* Tracks. A range of events ends before its end time; an end below 0 is that of the track. */

SONORIX_EXPORT OSStatus MusicTrackGetSequence(MusicTrack track, MusicSequence* outSequence);
SONORIX_EXPORT OSStatus MusicTrackSetDestNode(MusicTrack track, AUNode node);
SONORIX_EXPORT OSStatus MusicTrackGetDestNode(MusicTrack track, AUNode* outNode);
SONORIX_EXPORT OSStatus MusicTrackSetDestMIDIEndpoint(MusicTrack track, MIDIEndpointRef endpoint);
SONORIX_EXPORT OSStatus MusicTrackGetDestMIDIEndpoint(MusicTrack track, MIDIEndpointRef* outEndpoint);

SONORIX_EXPORT OSStatus MusicTrackSetProperty(MusicTrack track, UInt32 propertyID, const void* data);
/* The buffer has room for the whole value; without one, only the size is told. */
SONORIX_EXPORT OSStatus MusicTrackGetProperty(MusicTrack track, UInt32 propertyID, void* outData, UInt32* outLength);

SONORIX_EXPORT OSStatus MusicTrackMoveEvents(MusicTrack track, Float64 startTime, Float64 endTime, Float64 moveTime);
SONORIX_EXPORT OSStatus MusicTrackClear(MusicTrack track, Float64 startTime, Float64 endTime);
/* What follows moves up. */
SONORIX_EXPORT OSStatus MusicTrackCut(MusicTrack track, Float64 startTime, Float64 endTime);
/* Copies the range to the same beats as what is there. */
SONORIX_EXPORT OSStatus MusicTrackMerge(MusicTrack source, Float64 startTime, Float64 endTime, MusicTrack destination,
                                        Float64 insertTime);
/* Copies the range; what is there moves back. */
SONORIX_EXPORT OSStatus MusicTrackCopyInsert(MusicTrack source, Float64 startTime, Float64 endTime,
                                             MusicTrack destination, Float64 insertTime);

SONORIX_EXPORT OSStatus MusicTrackNewMIDINoteEvent(MusicTrack track, Float64 time, const MIDINoteMessage* message);
SONORIX_EXPORT OSStatus MusicTrackNewMIDIChannelEvent(MusicTrack track, Float64 time,
                                                      const MIDIChannelMessage* message);
/* Tempos and time signatures go to the tempo track, here as bytes of a MIDI file or as a meta event. */
SONORIX_EXPORT OSStatus MusicTrackNewMIDIRawDataEvent(MusicTrack track, Float64 time, const MIDIRawData* rawData);
SONORIX_EXPORT OSStatus MusicTrackNewMetaEvent(MusicTrack track, Float64 time, const MIDIMetaEvent* metaEvent);
SONORIX_EXPORT OSStatus MusicTrackNewExtendedNoteEvent(MusicTrack track, Float64 time, const ExtendedNoteOnEvent* note);
SONORIX_EXPORT OSStatus MusicTrackNewParameterEvent(MusicTrack track, Float64 time, const ParameterEvent* parameter);
SONORIX_EXPORT OSStatus MusicTrackNewAUPresetEvent(MusicTrack track, Float64 time, const AUPresetEvent* preset);
SONORIX_EXPORT OSStatus MusicTrackNewUserEvent(MusicTrack track, Float64 time, const MusicEventUserData* userData);
SONORIX_EXPORT OSStatus MusicTrackNewExtendedTempoEvent(MusicTrack track, Float64 time, Float64 beatsPerMinute);

/* Iterators stand on an event of a track, at first on the first one, or behind the last. */

SONORIX_EXPORT OSStatus NewMusicEventIterator(MusicTrack track, MusicEventIterator* outIterator);
SONORIX_EXPORT OSStatus DisposeMusicEventIterator(MusicEventIterator iterator);

/* Goes to the first event that is not before the time. */
SONORIX_EXPORT OSStatus MusicEventIteratorSeek(MusicEventIterator iterator, Float64 time);
SONORIX_EXPORT OSStatus MusicEventIteratorNextEvent(MusicEventIterator iterator);
SONORIX_EXPORT OSStatus MusicEventIteratorPreviousEvent(MusicEventIterator iterator);
SONORIX_EXPORT OSStatus MusicEventIteratorHasNextEvent(MusicEventIterator iterator, UInt8* outHasNextEvent);
SONORIX_EXPORT OSStatus MusicEventIteratorHasPreviousEvent(MusicEventIterator iterator, UInt8* outHasPreviousEvent);
SONORIX_EXPORT OSStatus MusicEventIteratorHasCurrentEvent(MusicEventIterator iterator, UInt8* outHasCurrentEvent);

/* Each result may be null. The data is there until the event is changed. */
SONORIX_EXPORT OSStatus MusicEventIteratorGetEventInfo(MusicEventIterator iterator, Float64* outTime, UInt32* outKind,
                                                       const void** outData, UInt32* outDataSize);
SONORIX_EXPORT OSStatus MusicEventIteratorSetEventInfo(MusicEventIterator iterator, UInt32 kind, const void* data);
/* The iterator keeps its place among the events, not the event. */
SONORIX_EXPORT OSStatus MusicEventIteratorSetEventTime(MusicEventIterator iterator, Float64 time);
SONORIX_EXPORT OSStatus MusicEventIteratorDeleteEvent(MusicEventIterator iterator);

/* Players. A sequence can have several, one of which plays it at a time. While it does, tracks can be edited, but
   neither disposed of nor sent elsewhere. Inside a user callback the calls that move or change a player, and
   DisposeMusicPlayer, fail with kMusicError_Playing. */

SONORIX_EXPORT OSStatus NewMusicPlayer(MusicPlayer* outPlayer);
SONORIX_EXPORT OSStatus DisposeMusicPlayer(MusicPlayer player);

/* May be null. Not while it plays. */
SONORIX_EXPORT OSStatus MusicPlayerSetSequence(MusicPlayer player, MusicSequence sequence);
SONORIX_EXPORT OSStatus MusicPlayerGetSequence(MusicPlayer player, MusicSequence* outSequence);

/* Makes ready what takes time, so that the start is quick. */
SONORIX_EXPORT OSStatus MusicPlayerPreroll(MusicPlayer player);
/* Starts the graph, if tracks go there, and waits until it renders, for a second at most: then it gives
   kMusicError_Playing. So another thread renders a generic output unit meanwhile, to have a file of the music for
   example, and MusicPlayerSetTime goes back to the beginning afterwards. */
SONORIX_EXPORT OSStatus MusicPlayerStart(MusicPlayer player);
/* The next start goes on from there. */
SONORIX_EXPORT OSStatus MusicPlayerStop(MusicPlayer player);
SONORIX_EXPORT OSStatus MusicPlayerIsPlaying(MusicPlayer player, UInt8* outIsPlaying);

/* In beats; also while it plays. */
SONORIX_EXPORT OSStatus MusicPlayerSetTime(MusicPlayer player, Float64 beats);
SONORIX_EXPORT OSStatus MusicPlayerGetTime(MusicPlayer player, Float64* outBeats);
/* 2 is twice as fast. Above 0. */
SONORIX_EXPORT OSStatus MusicPlayerSetPlayRateScalar(MusicPlayer player, Float64 scalar);
SONORIX_EXPORT OSStatus MusicPlayerGetPlayRateScalar(MusicPlayer player, Float64* outScalar);

/* While it plays, for times since the start. */
SONORIX_EXPORT OSStatus MusicPlayerGetHostTimeForBeats(MusicPlayer player, Float64 beats, UInt64* outHostTime);
SONORIX_EXPORT OSStatus MusicPlayerGetBeatsForHostTime(MusicPlayer player, UInt64 hostTime, Float64* outBeats);

SONORIX_END

#endif
