#pragma once

#include "utility/ipc/MessageProtocol.h"

/// How applications find the media server's services that have no name of their own.
#pragma pack(push, 4)
namespace MediaServerIPC {

inline constexpr const char* kServerName = "quorvel.plenumd";

enum SubServer : UInt32 { kSubServer_SystemSounds = 1 };

struct FindSubServer : TwoWay<42000> {
  struct In {
    UInt32 subServer;
  };
  struct Out {
    using Carried = Carries<PortArgument<kPort_MakeSend>>;
  };
};

}  // namespace MediaServerIPC

/// What applications ask of system sounds and of their session. Wherever ports travel, the client's own comes first: it
/// says whose sounds and session are meant. Flags are 0 or 1, specifiers 0.
namespace SystemSoundIPC {

inline constexpr UInt32 kMostValueBytes = 1024;

/// A text with the 0 at its end, a list of SInt32 or a binary property list.
using ValueBytes = VariableArray<UInt8, kMostValueBytes>;

template <class Value>
struct PropertyValue {
  UInt32 specifier;
  UInt32 property;
  Value value;
  using Carried = Carries<PortArgument<>>;
};
struct PropertyName {
  UInt32 specifier;
  UInt32 property;
  using Carried = Carries<PortArgument<>>;
};
struct StatusAnswer {
  OSStatus status;
};
template <class Value>
struct ValueAnswer {
  Value value;
  OSStatus status;
};

// Sounds

struct AudioServicesStopMessage : OneWay<24001> {
  struct In {
    UInt32 sound;
    UInt32 now;  // otherwise at the end of this pass
    using Carried = Carries<PortArgument<>>;
  };
};

struct AudioServicesRemoveSystemSoundCompletionMessage : OneWay<24005> {
  struct In {
    UInt32 sound;
    using Carried = Carries<PortArgument<>>;
  };
};

struct AudioServicesSetActiveMessage : OneWay<24007> {
  struct In {
    UInt32 value;
    UInt32 sound;
    using Carried = Carries<PortArgument<>>;
  };
};

/// Carries the sound's file: nothing for a sound without one.
struct AudioServicesSetActionDataMessageAsync : OneWay<24011> {
  struct In {
    VariableArray<char, 1024> path;  // with the 0 at its end
    UInt32 byteSize;
    UInt32 sound;
    using Arrays = Variable<&In::path>;
    using Carried = Carries<PortArgument<>, MemoryArgument<&In::byteSize>>;
  };
};

struct AudioServicesDisposeSystemSoundIDMessageAsync : OneWay<24012> {
  struct In {
    UInt32 sound;
    using Carried = Carries<PortArgument<>>;
  };
};

/// Carries the port that is told when the sound has ended.
struct AudioServicesAddSystemSoundCompletionMessageAsync : OneWay<24013> {
  struct In {
    UInt32 sound;
    using Carried = Carries<PortArgument<>, PortArgument<>>;
  };
};

struct AudioServicesSetPropertyUInt32MessageAsync : OneWay<24014> {
  struct In {
    UInt32 sound;
    UInt32 property;
    UInt32 value;
    using Carried = Carries<PortArgument<>>;
  };
};

/// Carries the port that is asked for the sound's data when the server has none.
struct AudioServicesPlayWithBehaviorMessage : OneWay<24015> {
  struct In {
    UInt64 requestTime;  // host time
    UInt32 sound;
    UInt32 behavior;
    UInt32 start;  // repeat until it is stopped
    UInt32 completeIfAppDies;
    using Carried = Carries<PortArgument<>, PortArgument<>>;
  };
};

// The session

/// Comes before everything else.
struct AudioSessionCreateForPID : TwoWay<24016> {
  struct In {
    UInt32 linkLevel;
    using Carried = Carries<PortArgument<>>;
  };
  struct Out {
    SInt32 processID;  // the server's
  };
};

template <SInt32 Identifier, class Value>
struct SetProperty : TwoWay<Identifier> {
  using In = PropertyValue<Value>;
  using Out = StatusAnswer;
};
template <SInt32 Identifier, class Value>
struct GetProperty : TwoWay<Identifier> {
  using In = PropertyName;
  using Out = ValueAnswer<Value>;
};
using AudioServicesSetPropertyUInt32Message = SetProperty<24008, UInt32>;
using AudioServicesSetPropertyFloat32Message = SetProperty<24017, Float32>;
using AudioServicesSetPropertyFloat64Message = SetProperty<24018, Float64>;
using AudioServicesGetPropertyUInt32Message = GetProperty<24020, UInt32>;
using AudioServicesGetPropertyFloat32Message = GetProperty<24021, Float32>;
using AudioServicesGetPropertyFloat64Message = GetProperty<24022, Float64>;

struct BytesAnswer : ValueAnswer<ValueBytes> {
  using Arrays = Variable<&ValueAnswer<ValueBytes>::value>;
};

struct AudioServicesGetPropertyCStringMessage : TwoWay<24023> {
  using In = PropertyName;
  using Out = BytesAnswer;
};

struct AudioServicesSetPropertyBlobMessage : TwoWay<24029> {
  struct In : PropertyValue<ValueBytes> {
    using Arrays = Variable<&PropertyValue<ValueBytes>::value>;
  };
  using Out = StatusAnswer;
};

struct AudioServicesGetPropertyBlobMessage : TwoWay<24030> {
  struct In : PropertyValue<VariableArray<UInt8, 64>> {  // the value narrows the question; nobody sends one
    using Arrays = Variable<&PropertyValue<VariableArray<UInt8, 64>>::value>;
  };
  using Out = BytesAnswer;
};

/// Carries the port that hears of the session.
struct AudioSessionAddListenerPortMessage : TwoWay<24024> {
  struct In {
    using Carried = Carries<PortArgument<>, PortArgument<>>;
  };
  using Out = StatusAnswer;
};

struct AudioSessionSetActive : TwoWay<24025> {
  struct In {
    UInt32 active;
    using Carried = Carries<PortArgument<>>;
  };
  using Out = StatusAnswer;
};

struct AudioSessionSetActiveWithFlags : TwoWay<24031> {
  struct In {
    UInt32 active;
    UInt32 flags;
    using Carried = Carries<PortArgument<>>;
  };
  using Out = StatusAnswer;
};

struct PropertyOfSession {
  UInt32 property;
  using Carried = Carries<PortArgument<>>;
};
struct AudioSessionAddPropertyListener : TwoWay<24026> {
  using In = PropertyOfSession;
  using Out = StatusAnswer;
};
struct AudioSessionRemovePropertyListener : TwoWay<24027> {
  using In = PropertyOfSession;
  using Out = StatusAnswer;
};

// These know their client by his process.

struct AudioSessionAppWillTerminate : TwoWay<24028> {};

struct AudioSessionSilenceOutput : TwoWay<24032> {
  struct In {
    UInt32 flags;
  };
};

}  // namespace SystemSoundIPC

/// What the server tells applications, on the ports that they gave it.
namespace SystemSoundCallbacks {

struct SystemSoundActionCompletedMessage : OneWay<25000> {
  struct In {
    UInt32 sound;
  };
};

/// The sound's data is wanted again, and then the sound.
struct SystemSoundResendDataAndPlayMessage : OneWay<25001> {
  struct In {
    UInt32 sound;
    UInt32 alert;
  };
};

struct SystemSoundFlashScreenMessage : OneWay<25002> {};

struct SystemSoundResendDataAndPlayWithBehaviorMessage : OneWay<25003> {
  struct In {
    UInt32 sound;
    UInt32 behavior;
  };
};

struct AudioSessionInterruptionListenerMessage : OneWay<25004> {
  struct In {
    UInt32 state;
    UInt32 type;
  };
};

template <SInt32 Identifier, class Value>
struct PropertyChanged : OneWay<Identifier> {
  struct In {
    UInt32 property;
    Value value;
  };
};
using AudioSessionPropertyChangedFloat32ListenerMessage = PropertyChanged<25005, Float32>;
using AudioSessionPropertyChangedUInt32ListenerMessage = PropertyChanged<25006, UInt32>;

/// Carries several notices: see DeferredNotices.h.
struct AudioSessionDeferredListenerMessage : OneWay<25007> {
  struct In {
    UInt32 byteSize;
    using Carried = Carries<MemoryArgument<&In::byteSize>>;
  };
};

struct AudioSessionPropertyChangedBlobListenerMessage : OneWay<25008> {
  struct In {
    UInt32 property;
    SystemSoundIPC::ValueBytes value;
    using Arrays = Variable<&In::value>;
  };
};

}  // namespace SystemSoundCallbacks
#pragma pack(pop)
