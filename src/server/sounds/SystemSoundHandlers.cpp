#include "server/sounds/SystemSoundHandlers.h"

#include "Sonorix/AudioQueueServer.h"
#include "Sonorix/AudioSession.h"
#include "server/sounds/SystemSoundServer.h"
#include "services/SoundFile.h"
#include "utility/HvQLCollections.h"

namespace {

namespace IPC = SystemSoundIPC;

/// Calls function(client, plays) with the server's lock. The client has made himself known by that port, and is who he
/// says: throws -50 otherwise.
template <class Function>
OSStatus WithClient(const MessageSender& sender, mach_port_t port, Function&& function) {
  const auto server = SystemSoundServer::Require();
  const auto client = server->FindClient(sender.ProcessID());
  if (!client || client->GetPort() != port) Throw(kParameterError);
  return server->Use([&](SoundPlays& plays) {
    function(client, plays);
    return OSStatus{kNoError};
  });
}

/// The same for a request about the session, whose answer has a status of its own.
template <class Function>
OSStatus WithSession(const MessageSender& sender, mach_port_t port, OSStatus& outStatus, Function&& function) {
  return WithClient(sender, port, [&](const auto& client, SoundPlays&) {
    outStatus = CatchStatus(kMemoryFullError, kSessionError_Unspecified, [&] {
      function(client->session);
      return kNoError;
    });
  });
}

// Sounds

OSStatus HandleSetActionData(const MessageSender& sender, const IPC::AudioServicesSetActionDataMessageAsync::In& in,
                             mach_port_t port, ByteSpan file) {
  return WithClient(sender, port, [&](const auto& client, SoundPlays&) {
    // What cannot be played is known all the same: its plays end at once.
    std::shared_ptr<LoadedSound> sound;
    if (!file.empty() && file.size() <= kLargestSystemSound) {
      sound = std::make_shared<LoadedSound>(MessageMemory::Keep(file));
    }
    client->SetSound(in.sound, sound);
    if (sound) SystemSoundServer::Require()->Decode(*client, sound);
  });
}

OSStatus HandleDisposeSystemSoundID(const MessageSender& sender,
                                    const IPC::AudioServicesDisposeSystemSoundIDMessageAsync::In& in,
                                    mach_port_t port) {
  return WithClient(sender, port, [&](const auto& client, SoundPlays& plays) {
    plays.Stop(*client, in.sound, false);
    client->DisposeSound(in.sound, plays.IsLoopPlaying(*client, in.sound));
  });
}

/// Calls function(sound) when the server has the sound.
template <class Function>
OSStatus WithSound(const MessageSender& sender, mach_port_t port, UInt32 id, Function&& function) {
  return WithClient(sender, port, [&](const auto& client, SoundPlays&) {
    if (SoundClient::Sound* const sound = client->FindSound(id)) function(*sound);
  });
}

OSStatus HandleSetSoundProperty(const MessageSender& sender,
                                const IPC::AudioServicesSetPropertyUInt32MessageAsync::In& in, mach_port_t port) {
  return WithSound(sender, port, in.sound, [&](SoundClient::Sound& sound) { sound.isUISound = in.value; });
}

OSStatus HandleSetActiveValue(const MessageSender& sender, const IPC::AudioServicesSetActiveMessage::In& in,
                              mach_port_t port) {
  return WithSound(sender, port, in.sound, [&](SoundClient::Sound& sound) { sound.activeValue = in.value; });
}

OSStatus HandleAddCompletion(const MessageSender& sender,
                             const IPC::AudioServicesAddSystemSoundCompletionMessageAsync::In& in, mach_port_t port,
                             mach_port_t completionPort) {
  return WithSound(sender, port, in.sound,
                   [&](SoundClient::Sound& sound) { sound.completionPort = PortReference(completionPort); });
}

OSStatus HandleRemoveCompletion(const MessageSender& sender,
                                const IPC::AudioServicesRemoveSystemSoundCompletionMessage::In& in, mach_port_t port) {
  return WithSound(sender, port, in.sound, [](SoundClient::Sound& sound) {
    sound.completionPort = {};
    sound.owesCompletion = false;
  });
}

OSStatus HandlePlay(const MessageSender& sender, const IPC::AudioServicesPlayWithBehaviorMessage::In& in,
                    mach_port_t port, mach_port_t listenerPort) {
  return WithClient(sender, port, [&](const auto& client, SoundPlays& plays) {
    if (const SoundClient::Sound* const sound = client->FindSound(in.sound)) {
      plays.Start(client, sound->data, {in.sound, in.behavior, in.start != 0, in.completeIfAppDies != 0});
    } else {
      using SystemSoundCallbacks::SystemSoundResendDataAndPlayWithBehaviorMessage;
      SendCallback<SystemSoundResendDataAndPlayWithBehaviorMessage>(listenerPort, {in.sound, in.behavior});
    }
  });
}

OSStatus HandleStop(const MessageSender& sender, const IPC::AudioServicesStopMessage::In& in, mach_port_t port) {
  return WithClient(sender, port,
                    [&](const auto& client, SoundPlays& plays) { plays.Stop(*client, in.sound, in.now != 0); });
}

OSStatus HandleSoundEnded(const SoundEnded::In& in) {
  SystemSoundServer::Require()->Use([&](SoundPlays& plays) { plays.Ended(in.play); });
  return kNoError;
}

// The session

OSStatus HandleCreateForPID(const MessageSender& sender, const IPC::AudioSessionCreateForPID::In&, mach_port_t port,
                            IPC::AudioSessionCreateForPID::Out& out) {
  SystemSoundServer::Require()->AddClient(sender, port);
  out.processID = getpid();
  return kNoError;
}

OSStatus HandleAddListenerPort(const MessageSender& sender, const IPC::AudioSessionAddListenerPortMessage::In&,
                               mach_port_t port, mach_port_t listenerPort, IPC::StatusAnswer& out) {
  return WithSession(sender, port, out.status, [&](ClientSession& session) { session.SetListenerPort(listenerPort); });
}

OSStatus SetActive(const MessageSender& sender, mach_port_t port, UInt32 active, OSStatus& outStatus) {
  const OSStatus status = WithSession(sender, port, outStatus, [](ClientSession&) {});
  if (active) SonorixServerHandleInterruption(sender.ProcessID(), kInterruption_SessionBecameActive, nullptr);
  return status;
}
OSStatus HandleSetActive(const MessageSender& sender, const IPC::AudioSessionSetActive::In& in, mach_port_t port,
                         IPC::StatusAnswer& out) {
  return SetActive(sender, port, in.active, out.status);
}
OSStatus HandleSetActiveWithFlags(const MessageSender& sender, const IPC::AudioSessionSetActiveWithFlags::In& in,
                                  mach_port_t port, IPC::StatusAnswer& out) {
  return SetActive(sender, port, in.active, out.status);
}

OSStatus HandleAddPropertyListener(const MessageSender& sender, const IPC::PropertyOfSession& in, mach_port_t port,
                                   IPC::StatusAnswer& out) {
  return WithSession(sender, port, out.status, [&](ClientSession& session) { session.AddNotice(in.property); });
}
OSStatus HandleRemovePropertyListener(const MessageSender& sender, const IPC::PropertyOfSession& in, mach_port_t port,
                                      IPC::StatusAnswer& out) {
  return WithSession(sender, port, out.status, [&](ClientSession& session) { session.RemoveNotice(in.property); });
}

template <class Value, SessionValue Type>
OSStatus HandleSetNumber(const MessageSender& sender, const IPC::PropertyValue<Value>& in, mach_port_t port,
                         IPC::StatusAnswer& out) {
  const ByteSpan bytes(reinterpret_cast<const UInt8*>(&in.value), sizeof in.value);
  return WithSession(sender, port, out.status,
                     [&](ClientSession& session) { session.SetProperty(in.property, Type, bytes); });
}
template <class Value, SessionValue Type>
OSStatus HandleGetNumber(const MessageSender& sender, const IPC::PropertyName& in, mach_port_t port,
                         IPC::ValueAnswer<Value>& out) {
  return WithSession(sender, port, out.status, [&](const ClientSession& session) {
    out.value = LoadNative<Value>(session.GetProperty(in.property, Type).data());
  });
}

OSStatus HandleSetBytes(const MessageSender& sender, const IPC::AudioServicesSetPropertyBlobMessage::In& in,
                        mach_port_t port, IPC::StatusAnswer& out) {
  return WithSession(sender, port, out.status, [&](ClientSession& session) {
    session.SetProperty(in.property, SessionValue::kIntegers, {in.value.items, in.value.count});
  });
}
template <class Question, SessionValue Type>
OSStatus HandleGetBytes(const MessageSender& sender, const Question& in, mach_port_t port, IPC::BytesAnswer& out) {
  return WithSession(sender, port, out.status, [&](const ClientSession& session) {
    const ClientSession::Bytes bytes = session.GetProperty(in.property, Type);
    out.value.count = static_cast<UInt32>(bytes.size());
    std::ranges::copy(bytes, out.value.items);
  });
}

OSStatus HandleAppWillTerminate(const MessageSender& sender, const IPC::AudioSessionAppWillTerminate::In&) {
  const auto server = SystemSoundServer::Require();
  const auto client = server->FindClient(sender.ProcessID());
  if (client) server->Use([&](SoundPlays&) { client->session = {}; });
  return kNoError;
}

OSStatus HandleSilenceOutput(const MessageSender& sender, const IPC::AudioSessionSilenceOutput::In& in) {
  HvQLDictionary options;
  options.AddUInt32("flags", in.flags);
  SonorixServerHandleInterruption(sender.ProcessID(), kInterruption_SilenceOutput, options.Get());
  return kNoError;
}

// Where the server is

OSStatus HandleFindSubServer(const MediaServerIPC::FindSubServer::In& in, mach_port_t& outPort) {
  if (in.subServer != MediaServerIPC::kSubServer_SystemSounds) return kParameterError;
  outPort = SystemSoundServer::Require()->GetMachPort();
  return kNoError;
}

constexpr auto kDirectory = MessageProtocol<Serves<MediaServerIPC::FindSubServer, HandleFindSubServer>>::kSubsystem;
constexpr auto kEnds = MessageProtocol<Serves<SoundEnded, HandleSoundEnded>>::kSubsystem;
constexpr auto kSounds = MessageProtocol<
    Serves<IPC::AudioServicesStopMessage, HandleStop>,
    Serves<IPC::AudioServicesRemoveSystemSoundCompletionMessage, HandleRemoveCompletion>,
    Serves<IPC::AudioServicesSetActiveMessage, HandleSetActiveValue>,
    Serves<IPC::AudioServicesSetActionDataMessageAsync, HandleSetActionData>,
    Serves<IPC::AudioServicesDisposeSystemSoundIDMessageAsync, HandleDisposeSystemSoundID>,
    Serves<IPC::AudioServicesAddSystemSoundCompletionMessageAsync, HandleAddCompletion>,
    Serves<IPC::AudioServicesSetPropertyUInt32MessageAsync, HandleSetSoundProperty>,
    Serves<IPC::AudioServicesPlayWithBehaviorMessage, HandlePlay>,
    Serves<IPC::AudioSessionCreateForPID, HandleCreateForPID>,
    Serves<IPC::AudioServicesSetPropertyUInt32Message, HandleSetNumber<UInt32, SessionValue::kUInt32>>,
    Serves<IPC::AudioServicesSetPropertyFloat32Message, HandleSetNumber<Float32, SessionValue::kFloat32>>,
    Serves<IPC::AudioServicesSetPropertyFloat64Message, HandleSetNumber<Float64, SessionValue::kFloat64>>,
    Serves<IPC::AudioServicesGetPropertyUInt32Message, HandleGetNumber<UInt32, SessionValue::kUInt32>>,
    Serves<IPC::AudioServicesGetPropertyFloat32Message, HandleGetNumber<Float32, SessionValue::kFloat32>>,
    Serves<IPC::AudioServicesGetPropertyFloat64Message, HandleGetNumber<Float64, SessionValue::kFloat64>>,
    Serves<IPC::AudioServicesGetPropertyCStringMessage, HandleGetBytes<IPC::PropertyName, SessionValue::kText>>,
    Serves<IPC::AudioSessionAddListenerPortMessage, HandleAddListenerPort>,
    Serves<IPC::AudioSessionSetActive, HandleSetActive>,
    Serves<IPC::AudioSessionAddPropertyListener, HandleAddPropertyListener>,
    Serves<IPC::AudioSessionRemovePropertyListener, HandleRemovePropertyListener>,
    Serves<IPC::AudioSessionAppWillTerminate, HandleAppWillTerminate>,
    Serves<IPC::AudioServicesSetPropertyBlobMessage, HandleSetBytes>,
    Serves<IPC::AudioServicesGetPropertyBlobMessage,
           HandleGetBytes<IPC::AudioServicesGetPropertyBlobMessage::In, SessionValue::kPropertyList>>,
    Serves<IPC::AudioSessionSetActiveWithFlags, HandleSetActiveWithFlags>,
    Serves<IPC::AudioSessionSilenceOutput, HandleSilenceOutput>>::kSubsystem;

}  // namespace

const MIGSubsystem& kSubServerDirectory = kDirectory;
const MIGSubsystem& kSystemSoundProtocol = kSounds;
const MIGSubsystem& kSoundEndProtocol = kEnds;
