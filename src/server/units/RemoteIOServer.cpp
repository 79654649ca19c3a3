#include "server/units/RemoteIOServer.h"

#include "Sonorix/AudioQueueServer.h"
#include "server/engine/voice/VoiceProcessorManager.h"
#include "server/units/RemoteIOHandlers.h"
#include "units/io/RIOServer.h"
#include "utility/XLog.h"
#include "utility/ipc/LongRequests.h"

namespace {

/// Calls function(client) for each unit of a process, without any lock. One that fails does not keep the others.
template <class Function>
void ForEachClientOf(SInt32 process, Function&& function) {
  const auto server = RemoteIOServer::Instance();
  if (!server) return;
  for (const auto& client : server->GetClients<RemoteIOClient>()) {
    if (client->GetProcessID() != process) continue;
    CatchStatus(0, 0, [&] {
      function(*client);
      return kNoError;
    });
  }
}
/// The same with each unit's lock.
template <class Function>
void ForEachOpenClientOf(SInt32 process, Function&& function) {
  ForEachClientOf(process, [&](RemoteIOClient& client) {
    const HvMutex::Locker lock(client.GetMutex());
    if (!client.HasEnded()) function(client);
  });
}

void Activate(RemoteIOClient& client) {
  {
    const HvMutex::Locker lock(client.GetMutex());
    if (!client.IsSuspended()) return;
  }
  client.ChangeState(kClientPlayState_Running, [&] { client.Resume(); });
}

void Deactivate(RemoteIOClient& client) {
  {
    const HvMutex::Locker lock(client.GetMutex());
    if (!client.Suspend()) return;
  }
  client.ReportState(kClientPlayState_Stopped);
}

OSStatus StartOn(const std::shared_ptr<RunLoop>& loop) {
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    VoiceProcessorManager::Register();
    return RemoteIOServer::Start(loop);
  });
  if (status != kNoError) XLog::Log(3, "AURemoteIOServerInit: failed: %d", static_cast<int>(status));
  return status;
}

}  // namespace

const MediaServerService kRemoteIOService = {
    .start = [](const std::shared_ptr<RunLoop>& loop) { StartOn(loop); },
    .stop = RemoteIOServer::End,
    .mute = [](SInt32 process,
               bool mute) { ForEachOpenClientOf(process, [=](RemoteIOClient& client) { client.SetMuted(mute); }); },
    .fade =
        [](SInt32 process, Float32 volume, Float32 seconds) {
          UInt32 count = 0;
          ForEachOpenClientOf(process, [&](RemoteIOClient& client) { count += client.Fade(volume, seconds); });
          return count;
        },
    .activate = [](SInt32 process, bool activate) { ForEachClientOf(process, activate ? Activate : Deactivate); },
    .holdFormatNotices =
        [](SInt32 process, bool hold) {
          ForEachOpenClientOf(process, [=](RemoteIOClient& client) { client.HoldFormatNotices(hold); });
        },
};

RemoteIOServer::RemoteIOServer(OSStatus& status)
    : XMachServer(kRemoteIOServerName, kFlag_CheckIn, kRemoteIOProtocol, status) {}

void RemoteIOServer::Leave() {
  Stop();
  for (const auto& client : GetClients<RemoteIOClient>()) {
    RemoveMachClient(*client);
    EndClient(*client);
  }
  RIOServer::Get().ServerPortDied(getpid());
}

void RemoteIOServer::EndClient(RemoteIOClient& client) {
  {
    const HvMutex::Locker lock(client.GetMutex());
    client.End();
  }
  client.ReportState(kClientPlayState_Stopped);
}

void RemoteIOServer::ClientDied(const std::shared_ptr<Client>& client) {
  LongRequests::Get().AddEnd(client->GetProcessID(), [client] { EndClient(static_cast<RemoteIOClient&>(*client)); });
}

// The host's calls

SInt32 AURemoteIOServerInit(QLRunLoopRef runLoop) {
  const auto loop = RunLoop::FromRef(runLoop);
  if (!loop) return kParameterError;
  return StartOn(loop) == kNoError ? 0 : -1;
}

SInt32 AURemoteIOServerSetActive(void) { return kNoError; }

void AURemoteIOServerTeardown(void) { RemoteIOServer::End(); }
