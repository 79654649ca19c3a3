#pragma once

#include "Sonorix/AudioUnit.h"
#include "units/io/CompressedInput.h"
#include "units/io/VoiceParameter.h"
#include "utility/XAudioTimeStamp.h"
#include "utility/ipc/Marshaller.h"
#include "utility/ipc/MessageProtocol.h"

inline constexpr const char* kRemoteIOServerName = "quorvel.audio.AURemoteIOServer";

/// The sides of an I/O unit, to be combined.
inline constexpr UInt32 kRemoteIO_Input = 1, kRemoteIO_Output = 2;

/// What applications' I/O units ask of the media server. A unit is named by the number that the answer to NewClient
/// gave. Flags are 0 or 1, property values as the property's marshaller writes them.
#pragma pack(push, 4)
namespace RemoteIO {

struct GetServerPID : TwoWay<88000> {
  struct Out {
    SInt32 processID;
  };
};

/// Carries the port for IOFormatsChanged.
struct NewClient : TwoWay<88001> {
  struct In {
    UInt32 token;  // names the unit in callbacks
    UInt32 isVoice;
    using Carried = Carries<PortArgument<>>;
  };
  struct Out {
    UInt32 client;
  };
};

struct DisposeClient : TwoWay<88002> {
  struct In {
    UInt32 client;
  };
};

/// How the sound lies in the shared memory.
struct IOFormats {
  AudioStreamBasicDescription output;
  AudioStreamBasicDescription input;
  AQIOCompressedInputParams compressedInput;
};

/// Gives the unit its place at the device. The formats are what the application would like.
struct Initialize : TwoWay<88003> {
  struct In {
    UInt32 client;
    UInt32 sides;
    AudioStreamBasicDescription output;
    AudioStreamBasicDescription input;
  };
  using Out = IOFormats;
};

/// Whether the unit has lost its place.
struct NeedToReinitialize : TwoWay<88004> {
  struct In {
    UInt32 client;
  };
  struct Out {
    UInt32 isNeeded;
  };
};

/// Carries the port for PerformIO.
struct StartIO : TwoWay<88005> {
  struct In {
    UInt32 client;
    using Carried = Carries<PortArgument<>>;
  };
};

struct StopIO : TwoWay<88006> {
  struct In {
    UInt32 client;
  };
};

/// For a unit that is being called just now: it cannot wait for the end of the cycle.
struct StopIOAsync : OneWay<88007> {
  struct In {
    UInt32 client;
  };
};

struct FormatChangeAcknowledge : OneWay<88008> {
  struct In {
    UInt32 client;
    UInt32 serial;
  };
};

struct BypassIO : TwoWay<88009> {
  struct In {
    UInt32 client;
    UInt32 isInput;
    UInt32 bypass;
  };
};

struct GetVoiceParameter : TwoWay<88010> {
  struct In {
    UInt32 client;
    UInt32 parameter;
  };
  struct Out {
    Float32 value;
  };
};

struct SetVoiceParameter : TwoWay<88011> {
  struct In {
    UInt32 client;
    UInt32 parameter;
    Float32 value;
  };
};

// Properties of the uplink's encoder and of the voice processing, in the same way.

struct PropertyInfoAnswer {
  UInt32 size;
  UInt32 isWritable;
};
struct PropertyQuestion {
  UInt32 client;
  UInt32 property;
};
struct PropertyAnswer {
  UInt32 size;
  using Carried = Carries<MemoryArgument<&PropertyAnswer::size>>;
};
struct PropertyChange {
  UInt32 client;
  UInt32 property;
  UInt32 size;
  using Carried = Carries<MemoryArgument<&PropertyChange::size>>;
};

struct GetCodecPropertyInfo : TwoWay<88012> {
  using In = PropertyQuestion;
  using Out = PropertyInfoAnswer;
};
struct GetCodecProperty : TwoWay<88013> {
  using In = PropertyQuestion;
  using Out = PropertyAnswer;
};
struct SetCodecProperty : TwoWay<88014> {
  using In = PropertyChange;
};
struct GetVoicePropertyInfo : TwoWay<88015> {
  using In = PropertyQuestion;
  using Out = PropertyInfoAnswer;
};
struct GetVoiceProperty : TwoWay<88016> {
  using In = PropertyQuestion;
  using Out = PropertyAnswer;
};
struct SetVoiceProperty : TwoWay<88017> {
  using In = PropertyChange;
};

/// How a property's value travels. Throws -10879 for a property that cannot.
inline const Marshaller& MarshallerOf(UInt32 property) {
  const Marshaller* marshaller = AQGetPropertyMarshaller(property);
  if (!marshaller) Throw(kUnitError_InvalidProperty);
  return *marshaller;
}

struct SetCodecParameter : TwoWay<88018> {
  struct In {
    UInt32 client;
    UInt32 parameter;
    UInt32 value;
  };
};

struct ChangeVADChannelCount : TwoWay<88019> {
  struct In {
    UInt32 client;
    UInt32 channels;
  };
};

}  // namespace RemoteIO

/// What the server tells the ports of a unit.
namespace RemoteIOCallbacks {

/// One cycle: the input lies in the shared memory when the message comes, the output when it is answered.
struct PerformIO : TwoWay<89000> {
  struct In {
    UInt32 token;
    UInt32 inputFrames;  // of compressed input: packets
    UInt32 outputFrames;
    XAudioTimeStamp inputTime;
    XAudioTimeStamp outputTime;
    UInt32 inputSequence;  // of compressed input
  };
  struct Out {
    UInt32 isSilent;
  };
};

/// The device has changed. There is no sound until the unit has acknowledged the newest serial.
struct IOFormatsChanged : OneWay<89002> {
  struct In {
    UInt32 token;
    UInt32 serial;
    RemoteIO::IOFormats formats;
  };
};

/// What a unit tells itself, to hear of it on the thread for notices.
struct ServerDied : OneWay<89003> {};

}  // namespace RemoteIOCallbacks
#pragma pack(pop)
