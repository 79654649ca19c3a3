#pragma once

#include "utility/ipc/MessageProtocol.h"
#include "utility/ipc/SharedAudioBufferList.h"

inline constexpr const char* kAudioConverterServerName = "quorvel.audio.AudioConverterServer";
/// QLStringRef: the steps of the converter in the server, for people.
inline constexpr UInt32 kConverterProperty_ServerDescription = SONORIX_4CC("rdsc");

inline constexpr UInt32 kFormatID_Speex = SONORIX_4CC("spex");

#pragma pack(push, 4)

/// What clients ask of the converter server. A converter is named by the number that the answer to its making gave.
/// Flags are 0 or 1, property values as the property's marshaller writes them.
namespace AudioConverterIPC {

struct GetServerPID : TwoWay<87000> {
  struct Out {
    SInt32 processID;
  };
};

/// Carries the port for AudioConverterCallbacks.
struct New : TwoWay<87001> {
  struct In {
    AudioStreamBasicDescription source;
    AudioStreamBasicDescription destination;
    VariableArray<AudioClassDescription, 16> classes;
    using Arrays = Variable<&In::classes>;
    using Carried = Carries<PortArgument<>>;
  };
  struct Out {
    UInt32 converter;
  };
};

struct Dispose : TwoWay<87002> {
  struct In {
    UInt32 converter;
  };
};

struct Reset : TwoWay<87003> {
  struct In {
    UInt32 converter;
  };
};

struct AcquireOrReleaseHardware : TwoWay<87004> {
  struct In {
    UInt32 converter;
    UInt32 acquire;
  };
};

struct GetPropertyInfo : TwoWay<87005> {
  struct In {
    UInt32 converter;
    UInt32 property;
  };
  struct Out {
    UInt32 size;
    UInt32 writable;
  };
};

struct GetProperty : TwoWay<87006> {
  struct In {
    UInt32 converter;
    UInt32 property;
    UInt32 capacity;  // bytes
  };
  struct Out {
    UInt32 size;
    using Carried = Carries<MemoryArgument<&Out::size>>;
  };
};

struct SetProperty : TwoWay<87007> {
  struct In {
    UInt32 converter;
    UInt32 property;
    UInt32 size;
    using Carried = Carries<MemoryArgument<&In::size>>;
  };
};

/// Converts. The server asks for input with ProvideInput and tells of the end with FillBufferComplete; both carry the
/// cookie back.
struct FillBuffer : OneWay<87008> {
  struct In {
    UInt32 converter;
    UInt32 capacity;  // bytes in each buffer
    UInt32 packets;
    UInt32 wantsDescriptions;
    UInt32 cookie;
  };
};

}  // namespace AudioConverterIPC

/// What the server asks of the client who converts. Audio lies in two blocks that the server makes, one for each
/// direction.
namespace AudioConverterCallbacks {

/// The client writes his packets into the block, or sends the same bytes along when they do not fit.
struct ProvideInput : TwoWay<87500> {
  struct In {
    UInt32 cookie;
    SharedABLToken block;
    UInt32 packets;
  };
  struct Out {
    UInt32 packets;
    UInt32 size;
    OSStatus status;  // of the application's procedure
    using Carried = Carries<MemoryArgument<&Out::size>>;
  };
};

struct FillBufferComplete : OneWay<87501> {
  struct In {
    UInt32 cookie;
    OSStatus status;
    UInt32 packets;
    SharedABLToken block;
  };
};

}  // namespace AudioConverterCallbacks

#pragma pack(pop)
