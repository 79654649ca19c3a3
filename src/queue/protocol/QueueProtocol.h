#pragma once

#include "utility/XAudioTimeStamp.h"
#include "utility/ipc/MessageProtocol.h"
#include "utility/ipc/SharedAudioBufferList.h"

inline constexpr const char* kAudioQueueServerName = "quorvel.audio.AudioQueueServer";

/// What clients ask of the queue server. A queue, a mixer, a buffer and a timeline are named by the number that the
/// answer to their making gave. Flags are 0 or 1, property values as the property's marshaller writes them.
#pragma pack(push, 4)
namespace AudioQueueIPC {

struct QueryServer : TwoWay<9800> {
  struct Out {
    SInt32 processID;
  };
};

/// Carries the port for AudioQueueCallbacks.
struct NewQueue : TwoWay<9801> {
  struct In {
    UInt32 unused1, unused2;
    UInt32 isInput;
    AudioStreamBasicDescription format;
    UInt32 flags;
    using Carried = Carries<PortArgument<>>;
  };
  struct Out {
    UInt32 queue;
  };
};

struct DisposeQueue : TwoWay<9802> {
  struct In {
    UInt32 queue;
    UInt32 immediate;
  };
};

/// For the server's own use.
struct InternalDisposeQueue : OneWay<9803> {
  struct In {
    UInt32 unused;
  };
};

/// The client maps the buffer's memory, see QueueBufferBlock. In calls within the process memory and descriptions may
/// be handles of MessageMemory, for the caller's own memory; from other processes they mean nothing.
struct AllocateBuffer : TwoWay<9804> {
  struct In {
    UInt32 queue;
    UInt32 memory;
    UInt32 capacity;  // bytes
    UInt32 descriptions;
    UInt32 descriptionCapacity;
  };
  struct Out {
    UInt32 buffer;
    UInt32 unused1, unused2;
  };
};

struct FreeBuffer : TwoWay<9805> {
  struct In {
    UInt32 queue;
    UInt32 buffer;
  };
};

/// Carries the packet descriptions, then the parameter events.
struct EnqueueBuffer : TwoWay<9806> {
  struct In {
    UInt32 queue;
    UInt32 buffer;
    UInt32 byteSize;              // of the audio in the buffer
    UInt32 descriptionsInBuffer;  // that the client wrote there himself
    UInt32 descriptions;
    SInt32 trimAtStart, trimAtEnd;  // frames
    UInt32 parameterEvents;
    XAudioTimeStamp startTime;
    UInt32 carriedBytes;
    UInt32 wantsStartTime;
    using Carried = Carries<MemoryArgument<&In::carriedBytes>>;
  };
  struct Out {
    XAudioTimeStamp startTime;  // when it will be heard
  };
};

struct Start : TwoWay<9807> {
  struct In {
    UInt32 queue;
    XAudioTimeStamp time;
  };
};

struct Prime : TwoWay<9808> {
  struct In {
    UInt32 queue;
    UInt32 frames;
  };
  struct Out {
    UInt32 frames;
  };
};

struct Stop : TwoWay<9809> {
  struct In {
    UInt32 queue;
    UInt32 immediate;
  };
};

/// For the server's own use.
struct InternalStop : OneWay<9810> {
  struct In {
    UInt32 queue;
  };
};

struct Pause : TwoWay<9811> {
  struct In {
    UInt32 queue;
  };
};

struct Flush : TwoWay<9812> {
  struct In {
    UInt32 queue;
    UInt32 immediate;
  };
};

struct Reset : TwoWay<9813> {
  struct In {
    UInt32 queue;
  };
};

struct GetPropertySize : TwoWay<9814> {
  struct In {
    UInt32 queue;
    UInt32 property;
  };
  struct Out {
    UInt32 size;
  };
};

struct GetProperty : TwoWay<9815> {
  struct In {
    UInt32 queue;
    UInt32 property;
  };
  struct Out {
    UInt32 size;
    using Carried = Carries<MemoryArgument<&Out::size>>;
  };
};

struct SetProperty : TwoWay<9816> {
  struct In {
    UInt32 queue;
    UInt32 property;
    UInt32 size;
    using Carried = Carries<MemoryArgument<&In::size>>;
  };
};

struct AddPropertyListener : TwoWay<9817> {
  struct In {
    UInt32 queue;
    UInt32 property;
  };
};

struct RemovePropertyListener : TwoWay<9818> {
  struct In {
    UInt32 queue;
    UInt32 property;
  };
};

struct GetParameter : TwoWay<9819> {
  struct In {
    UInt32 queue;
    UInt32 parameter;
  };
  struct Out {
    Float32 value;
  };
};

struct SetParameter : TwoWay<9820> {
  struct In {
    UInt32 queue;
    UInt32 parameter;
    Float32 value;
  };
};

struct CreateTimeline : TwoWay<9821> {
  struct In {
    UInt32 queue;
  };
  struct Out {
    UInt32 timeline;
  };
};

struct DisposeTimeline : TwoWay<9822> {
  struct In {
    UInt32 queue;
    UInt32 timeline;
  };
};

struct QueueGetCurrentTime : TwoWay<9823> {
  struct In {
    UInt32 queue;
    UInt32 timeline;
  };
  struct Out {
    XAudioTimeStamp time;
    UInt32 discontinuity;
  };
};

struct DeviceGetCurrentTime : TwoWay<9824> {
  struct In {
    UInt32 queue;
  };
  struct Out {
    XAudioTimeStamp time;
  };
};

struct DeviceTranslateTime : TwoWay<9825> {
  struct In {
    UInt32 queue;
    XAudioTimeStamp time;
    XAudioTimeStamp wanted;  // its flags say which times
  };
  struct Out {
    XAudioTimeStamp time;
  };
};

struct DeviceGetNearestStartTime : TwoWay<9826> {
  struct In {
    UInt32 queue;
    XAudioTimeStamp time;
    UInt32 flags;
  };
  struct Out {
    XAudioTimeStamp time;
  };
};

/// Carries an AudioChannelLayout, or nothing.
struct SetOfflineRenderFormat : TwoWay<9827> {
  struct In {
    UInt32 queue;
    UInt32 hasFormat;
    AudioStreamBasicDescription format;
    UInt32 layoutSize;
    using Carried = Carries<MemoryArgument<&In::layoutSize>>;
  };
};

/// The answer carries the numbers of the buffers that were played to their ends.
struct OfflineRender : TwoWay<9828> {
  struct In {
    UInt32 queue;
    XAudioTimeStamp time;
    UInt32 buffer;
    UInt32 frames;
  };
  struct Out {
    UInt32 byteSize;
    UInt32 completions;
    using Carried = Carries<MemoryArgument<&Out::completions, sizeof(UInt32)>>;
  };
};

/// Describes the queue on the server's standard output.
struct Show : TwoWay<9829> {
  struct In {
    UInt32 queue;
    UInt32 unused;
  };
};

/// Carries the port for AudioQueueCallbacks::QueueDisposed.
struct RequestDisposalNotification : TwoWay<9830> {
  struct In {
    UInt32 queue;
    UInt32 token;  // the client's own
    using Carried = Carries<PortArgument<>>;
  };
};

struct EnqueueSilence : TwoWay<9831> {
  struct In {
    UInt32 queue;
    UInt32 options;  // kQueueSilence_...
    SInt64 value;
  };
};

inline constexpr UInt32 kMostParametersAtOnce = 256;

struct ScheduleParameters : TwoWay<9832> {
  struct In {
    UInt32 queue;
    XAudioTimeStamp time;
    VariableArray<UInt32, kMostParametersAtOnce> parameters;
    VariableArray<Float32, kMostParametersAtOnce> values;
    using Arrays = Variable<&In::parameters, &In::values>;
  };
};

/// The records of AQClientCallbackMessageQueue: carried when they are too many for the answer itself.
struct GetPendingCallbackMessages : TwoWay<9833> {
  struct In {
    UInt32 queue;
  };
  struct Out {
    VariableArray<UInt8, 1024> records;
    UInt32 carriedBytes;
    using Arrays = Variable<&Out::records>;
    using Carried = Carries<MemoryArgument<&Out::carriedBytes>>;
  };
};

/// Carries a port whose death ends the mixer, and an AudioChannelLayout or nothing.
struct MixerNew : TwoWay<9834> {
  struct In {
    AudioStreamBasicDescription format;
    UInt32 layoutSize;
    using Carried = Carries<PortArgument<>, MemoryArgument<&In::layoutSize>>;
  };
  struct Out {
    UInt32 mixer;
  };
};

struct MixerDispose : TwoWay<9835> {
  struct In {
    UInt32 mixer;
  };
};

struct MixerConnectQueue : TwoWay<9836> {
  struct In {
    UInt32 mixer;
    UInt32 queue;
    UInt32 connect;
  };
};

/// The buffers that were played to their ends: for each queue its number, their count and their numbers. They lie
/// behind the packet descriptions in the block, where a queue of 0 ends them, or are carried when there is no room.
struct MixerRender : TwoWay<9837> {
  struct In {
    UInt32 mixer;
    UInt32 byteSize;  // of each of the caller's buffers
    UInt32 wantsDescriptions;
    UInt32 packets;
  };
  struct Out {
    UInt32 packets;
    SharedABLToken block;
    UInt32 isAtEnd;
    UInt32 completionWords;
    using Carried = Carries<MemoryArgument<&Out::completionWords, sizeof(UInt32)>>;
  };
};

struct MixerGetPropertySize : TwoWay<9838> {
  struct In {
    UInt32 mixer;
    UInt32 property;
  };
  struct Out {
    UInt32 size;
  };
};

struct MixerGetProperty : TwoWay<9839> {
  struct In {
    UInt32 mixer;
    UInt32 property;
  };
  struct Out {
    UInt32 size;
    using Carried = Carries<MemoryArgument<&Out::size>>;
  };
};

struct MixerSetProperty : TwoWay<9840> {
  struct In {
    UInt32 mixer;
    UInt32 property;
    UInt32 size;
    using Carried = Carries<MemoryArgument<&In::size>>;
  };
};

struct MixerReset : TwoWay<9841> {
  struct In {
    UInt32 mixer;
    SInt64 sampleTime;
  };
};

// Nobody sends these. The server answers them with zeros.

struct ProcessingTapNew : TwoWay<9842> {
  struct In {
    UInt32 unused[4];
  };
  struct Out {
    UInt32 unused[12];
  };
};

struct ProcessingTapDispose : TwoWay<9843> {
  struct In {
    UInt32 unused;
  };
};

struct ProcessingTapGetSourceAudio : TwoWay<9844> {
  struct In {
    UInt32 unused1[2];
    XAudioTimeStamp time;
    UInt32 unused2;
  };
  struct Out {
    XAudioTimeStamp time;  // the request's
    UInt32 unused[2];
  };
};

}  // namespace AudioQueueIPC

/// What the server tells the ports of its clients.
namespace AudioQueueCallbacks {

/// There are records to fetch with GetPendingCallbackMessages.
struct CallbackNotificationsAvailable : OneWay<9900> {
  struct In {
    UInt32 queue;
  };
};

struct QueueDisposed : OneWay<9901> {
  struct In {
    UInt32 token;
  };
};

}  // namespace AudioQueueCallbacks
#pragma pack(pop)
