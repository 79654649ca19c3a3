#pragma once

#include "Sonorix/AUProcessingBlock.h"
#include "utility/ipc/MessageProtocol.h"

inline constexpr const char* kProcessingBlockServerName = "quorvel.audio.AUPBServer";

#pragma pack(push, 4)

/// What clients ask about processing blocks and the units in them. Values of blocks travel as property lists, those of
/// units as AUPropertyMarshaller writes them.
namespace AUProcessingBlockIPC {

/// Carries the port for AUPBCallbacks.
struct RegisterClientProcess : TwoWay<91000> {
  struct In {
    using Carried = Carries<PortArgument<>>;
  };
  struct Out {
    SInt32 processID;
  };
};

struct CopyProperty : TwoWay<91001> {
  struct In {
    AUPBRef block;
    UInt32 property;
  };
  struct Out {
    UInt32 size;
    using Carried = Carries<MemoryArgument<&Out::size>>;
  };
};

struct SetProperty : TwoWay<91002> {
  struct In {
    AUPBRef block;
    UInt32 property;
    UInt32 size;
    using Carried = Carries<MemoryArgument<&In::size>>;
  };
};

struct AUGetPropertyInfo : TwoWay<91003> {
  struct In {
    RemoteAudioUnit unit;
    UInt32 property, scope, element;
  };
  struct Out {
    UInt32 size;
    UInt32 writable;
  };
};

struct AUGetProperty : TwoWay<91004> {
  struct In {
    RemoteAudioUnit unit;
    UInt32 property, scope, element;
    UInt32 capacity;  // bytes
  };
  struct Out {
    UInt32 size;
    using Carried = Carries<MemoryArgument<&Out::size>>;
  };
};

struct AUSetProperty : TwoWay<91005> {
  struct In {
    RemoteAudioUnit unit;
    UInt32 property, scope, element;
    UInt32 size;
    using Carried = Carries<MemoryArgument<&In::size>>;
  };
};

struct AUGetParameter : TwoWay<91006> {
  struct In {
    RemoteAudioUnit unit;
    UInt32 parameter, scope, element;
  };
  struct Out {
    Float32 value;
  };
};

struct AUSetParameter : TwoWay<91007> {
  struct In {
    RemoteAudioUnit unit;
    UInt32 parameter, scope, element;
    Float32 value;
  };
};

}  // namespace AUProcessingBlockIPC

namespace AUPBCallbacks {

struct PropertiesChanged : OneWay<92000> {
  struct In {
    AUPBRef block;
    VariableArray<UInt32, 64> properties;
    using Arrays = Variable<&In::properties>;
  };
};

}  // namespace AUPBCallbacks

#pragma pack(pop)
