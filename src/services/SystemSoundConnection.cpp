/*
 * Connects this process to the media server's system sounds and keeps the run loop sources that
 * serve the server's messages. Connecting first makes the process's own ports, then finds the
 * server in two steps: a look-up by name, and a question to the port found there. When the server
 * dies, the state of sounds and session is reset at once, and a signalled source tells the
 * application later on the run loop. One lock guards the run loop and the listener, which move
 * together when the loop is replaced.
 */
#include "services/SystemSoundConnection.h"

#include <unistd.h>

#include "platform/threads/PerProcess.h"
#include "services/AudioSession.h"
#include "services/SystemSoundListener.h"
#include "services/SystemSounds.h"
#include "utility/SonorixBundle.h"
#include "utility/ipc/MSHRunLoopSource.h"

namespace {

constexpr SInt32 kConnectTimeout = 5000;  // ms
constexpr UInt32 kQueueLimit = 32;

}  // namespace

SystemSoundConnection& SystemSoundConnection::Get() { return PerProcess<SystemSoundConnection>(); }

SystemSoundConnection::SystemSoundConnection()
    : XRemoteMachServer(MediaServerIPC::kServerName, "System sounds"),
      mLoop(RunLoop::Main()),
      mDeath(std::make_shared<SignalledSource>([] {
        SystemSounds::Get().TellOfServerDeath();
        AudioSession::Get().TellOfServerDeath();
      })) {
  GetMediaServerRPCTimeout();
  mLoop->Add(mDeath, RunLoop::kCommonModes);
  // Not on the main run loop, which many programs never run.
  SetDeathNotificationDispatchQueue(dispatch_get_global_queue(DispatchPriority::kDefault));
}

std::shared_ptr<PortSource> SystemSoundConnection::CreateClientMIGPort() {
  auto source = MSHCreateMIGServerSource(0, kSystemSoundListener);
  if (source) mach_port_set_attributes(source->Port(), kQueueLimit);
  return source;
}

// Makes just what is still lacking, so it can be called again after a failure or when everything
// exists.
bool SystemSoundConnection::HasPorts() {
  const std::lock_guard lock(mSourcesLock);
  if (mClientPort.GetMachPort() == kNoPort && mClientPort.CreateMachPort() != kNoError) return false;
  if (!mListener) {
    mListener = CreateClientMIGPort();
    if (mListener) mLoop->Add(mListener, RunLoop::kCommonModes);
  }
  return mListener != nullptr;
}

bool SystemSoundConnection::InitializeSystemSoundPorts(UInt32 mostSeconds) {
  // The ports come first, because Introduce sends the client port to the server.
  while (!HasPorts() || GetServer().port == kNoPort) {
    if (!AwaitMediaServer(mostSeconds)) return false;
  }
  return true;
}

OSStatus SystemSoundConnection::LookUp(const char* name, mach_port_t* outPort) {
  mach_port_t directory = kNoPort;
  OSStatus status = bootstrap_look_up(name, &directory);
  if (status != kNoError) return status;
  status = SendRequest<MediaServerIPC::FindSubServer>({directory, kConnectTimeout},
                                                      {MediaServerIPC::kSubServer_SystemSounds}, *outPort);
  // The directory port was needed for one question. Its send right is given back whether or not
  // the question was answered; otherwise each look-up would leak one.
  mach_port_mod_refs(directory, PortRight::kSend, -1);
  return CheckRPCTimeout(status, "InitializeSystemSoundPorts", 0);
}

SInt32 SystemSoundConnection::Introduce(const MessageTarget& server) {
  // Starts as zeros, so that the process identifier is 0 when no answer comes.
  SystemSoundIPC::AudioSessionCreateForPID::Out out{};
  SendRequest<SystemSoundIPC::AudioSessionCreateForPID>({server.port, kConnectTimeout}, {HvLinkTimeSDKVersion()},
                                                        mClientPort.GetMachPort(), out);
  return out.processID;
}

/// The state changes at once, so that the next call finds another server. What the application is told, it is told on
/// its run loop.
void SystemSoundConnection::ServerPortDied(SInt32) {
  // Both resets must come before the signal: the handler on the run loop looks for the lost
  // completions that ServerDied marks.
  SystemSounds::Get().ServerDied();
  AudioSession::Get().AudioSessionServerDied();
  mDeath->Signal();
}

std::shared_ptr<RunLoop> SystemSoundConnection::GetRunLoop() const {
  const std::lock_guard lock(mSourcesLock);
  return mLoop;
}

void SystemSoundConnection::SetRunLoop(std::shared_ptr<RunLoop> loop) {
  const std::lock_guard lock(mSourcesLock);
  const auto old = std::exchange(mLoop, std::move(loop));
  for (const std::shared_ptr<RunLoopSource>& source : {std::shared_ptr<RunLoopSource>(mDeath), {mListener}}) {
    // There is no listener before the first connection. HasPorts adds it later to the loop that is
    // set by then.
    if (!source) continue;
    old->Remove(*source, RunLoop::kCommonModes);
    mLoop->Add(source, RunLoop::kCommonModes);
  }
}
