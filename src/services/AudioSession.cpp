#include "services/AudioSession.h"

#include <cstdlib>

#include "platform/threads/PerProcess.h"
#include "utility/HvQLCollections.h"

namespace IPC = SystemSoundIPC;

AudioSession& AudioSession::Get() { return PerProcess<AudioSession>(); }

AudioSession::AudioSession() { std::atexit(NotificationCallback); }

void AudioSession::Initialize(std::shared_ptr<RunLoop> loop, std::string_view mode,
                              AudioSessionInterruptionListener listener, void* clientData) {
  AudioSessionServerDied();  // if it has
  SystemSoundConnection& connection = SystemSoundConnection::Get();
  const bool isConnected = connection.InitializeSystemSoundPorts();
  const MessageTarget server = connection.GetServer();  // which may tell of a death, and that takes locks
  const HvMutex::Locker lock(mMutex);
  if (mListener.source) {
    if (mInterruptionListener.procedure || mInterruptionListener.clientData) Throw(kSessionError_AlreadyInitialized);
    mInterruptionListener = {listener, clientData};
    return;
  }
  Listener added = {loop ? std::move(loop) : connection.GetRunLoop(), SystemSoundConnection::CreateClientMIGPort(),
                    server};
  if (!isConnected || !added.source) Throw(kSessionError_CannotInitialize);
  IPC::StatusAnswer out{};
  const OSStatus status = connection.SendTo<IPC::AudioSessionAddListenerPortMessage>(
      added.server, "AudioSessionInitialize", {}, added.source->Port(), out);
  if (status != kNoError || out.status != kNoError) Throw(kSessionError_CannotInitialize);
  added.loop->Add(added.source, mode);
  mListener = std::move(added);
  mInterruptionListener = {listener, clientData};
}

MessageTarget AudioSession::ConnectedServer() {
  AudioSessionServerDied();  // if it has, and the notice is still on its way
  const HvMutex::Locker lock(mMutex);
  if (!mListener.source) Throw(kSessionError_NotInitialized);
  MessageTarget server = mListener.server;
  server.timeout = gMediaServerTimeout;
  return server;
}

void AudioSession::AudioSessionServerDied() {
  const HvMutex::Locker lock(mMutex);
  if (!mListener.source || IsPortAlive(mListener.server.port)) return;
  mListener.loop->RemoveFromAllModes(*mListener.source);
  mListener = {};
  mInterruptionListener = {};
  mListeners.ServerDied();
}

void AudioSession::NotificationCallback() {
  constexpr SInt32 kMostMilliseconds = 100;
  AudioSession& session = Get();
  const HvMutex::Locker lock(session.mMutex);
  if (!session.mListener.source) return;
  SendRequest<IPC::AudioSessionAppWillTerminate>({session.mListener.server.port, kMostMilliseconds}, {});
}

void AudioSession::SilenceOutput(UInt32 flags) {
  const MessageTarget server = ConnectedServer();
  CheckRPCTimeout(SendRequest<IPC::AudioSessionSilenceOutput>(server, {flags}), "AudioSessionSilenceOutput",
                  server.processID);
}

void AudioSession::Interrupted(UInt32 state, UInt32 type) {
  InterruptionListener listener;
  {
    const HvMutex::Locker lock(mMutex);
    listener = mInterruptionListener;
  }
  mInterruptionType = type;
  if (listener.procedure) listener.procedure(listener.clientData, state);
  mListeners.CallPropertyListeners(kSessionProperty_Interruption, sizeof state, &state);
  mInterruptionType = kNoInterruption;
}

UInt32 AudioSession::GetInterruptionType() const {
  const UInt32 type = mInterruptionType;
  if (type == kNoInterruption) Throw(kSessionError_UnsupportedProperty);
  return type;
}

// The public functions

OSStatus AudioSessionInitialize(QLRunLoopRef runLoop, QLStringRef mode, AudioSessionInterruptionListener listener,
                                void* clientData) {
  return SessionCall([=](AudioSession& session) {
    const std::string name = mode ? HvQLString::GetText(mode, kQLEncoding_UTF8) : std::string(RunLoop::kDefaultMode);
    session.Initialize(RunLoop::FromRef(runLoop), name, listener, clientData);
    return kNoError;
  });
}

OSStatus AudioSessionCreateForPID() {
  // Once: others who are about to connect to the media server call this first.
  return SessionCall([](AudioSession&) -> OSStatus {
    const bool isConnected = SystemSoundConnection::Get().InitializeSystemSoundPorts(0);
    return isConnected ? OSStatus{kNoError} : OSStatus{kSessionError_CannotInitialize};
  });
}

OSStatus AudioSessionSetActive(UInt32 active) {
  return SessionCall([=](AudioSession& session) {
    IPC::StatusAnswer out{};
    return session.Request<IPC::AudioSessionSetActive>("AudioSessionSetActive", {active}, out);
  });
}

OSStatus AudioSessionSetActiveWithFlags(UInt32 active, UInt32 flags) {
  return SessionCall([=](AudioSession& session) {
    IPC::StatusAnswer out{};
    return session.Request<IPC::AudioSessionSetActiveWithFlags>("AudioSessionSetActiveWithFlags", {active, flags}, out);
  });
}

OSStatus AudioSessionSilenceOutput() { return AudioSessionSilenceOutputWithFlags(0); }

OSStatus AudioSessionSilenceOutputWithFlags(UInt32 flags) {
  return SessionCall([=](AudioSession& session) {
    session.SilenceOutput(flags);
    return kNoError;
  });
}

OSStatus AudioSessionAddPropertyListener(UInt32 property, AudioSessionPropertyListener listener, void* clientData) {
  return SessionCall([=](AudioSession& session) -> OSStatus {
    session.CheckInitialized();
    if (!listener) return kParameterError;
    return session.Listeners().AddPropertyListener(property, listener, clientData);
  });
}

OSStatus AudioSessionRemovePropertyListenerWithUserData(UInt32 property, AudioSessionPropertyListener listener,
                                                        void* clientData) {
  return SessionCall([=](AudioSession& session) {
    session.CheckInitialized();
    return session.Listeners().RemovePropertyListener(property, listener, clientData);
  });
}

OSStatus AudioSessionRemovePropertyListener(UInt32 property) {
  return SessionCall([=](AudioSession& session) {
    session.CheckInitialized();
    return session.Listeners().RemoveAllPropertyListeners(property);
  });
}
