#include "server/sounds/SystemSoundServer.h"

#include "Quillon/QLTime.h"
#include "server/sounds/SystemSoundHandlers.h"

namespace {

constexpr Float64 kNever = 4e9;  // seconds since 1970
constexpr Float64 kSendAgainSeconds = 0.1;

}  // namespace

SystemSoundServer::SystemSoundServer(OSStatus& status)
    : XMachServer("quorvel.plenumd.SystemSounds", kFlag_PrivatePort, kSystemSoundProtocol, status),
      mThread(new GenericRunLoopThread("SystemSoundServer")),
      mLoop(mThread->StartRunLoop()),
      mDirectory(MediaServerIPC::kServerName, kFlag_CheckIn, kSubServerDirectory, status),
      mRetry(std::make_shared<RunLoopTimer>(kNever, 0, [this] { Use([](SoundPlays&) {}); })),
      mReadiness(std::make_shared<SignalledSource>([this] { SoundsAreReady(); })),
      mPlays((mEnds.CreateMachPort(), mEnds.GetMachPort())) {
  if (GetMachPort() == kNoPort || mEnds.GetMachPort() == kNoPort) status = kPort_NoResources;
}

SystemSoundServer::~SystemSoundServer() {
  Leave();
  mThread->StopRunLoop();
}

bool SystemSoundServer::Enter() {
  mLoop->Add(mEnds.GetMIGSource(mEnds.GetMachPort(), kSoundEndProtocol), RunLoop::kDefaultMode);
  mLoop->Add(mRetry, RunLoop::kDefaultMode);
  mLoop->Add(mReadiness, RunLoop::kDefaultMode);
  return AttachToRunLoop(mLoop) && mDirectory.AttachToRunLoop(mLoop);
}

void SystemSoundServer::Leave() {
  mDirectory.StopServing();
  mDirectory.SetMachPort(kNoPort);  // the next server takes its name
  mEnds.StopServing();
  Stop();
  mRetry->Invalidate();
  mReadiness->Invalidate();
}

// Clients

void SystemSoundServer::AddClient(const MessageSender& sender, mach_port_t port) {
  const auto known = FindClient(sender.ProcessID());
  if (known && known->GetPort() == port) return;
  ThrowIfError(AddMachClient(std::make_shared<SoundClient>(port, sender)));
  if (!known) return;
  RemoveMachClient(*known);
  ClientDied(known);
}

std::shared_ptr<SoundClient> SystemSoundServer::FindClient(SInt32 process) const {
  for (auto& client : GetClients<SoundClient>()) {
    if (client->GetProcessID() == process) return client;
  }
  return nullptr;
}

void SystemSoundServer::ClientDied(const std::shared_ptr<Client>& client) {
  Use([&](SoundPlays& plays) { plays.ClientDied(static_cast<const SoundClient&>(*client)); });
}

void SystemSoundServer::Decode(const SoundClient& client, const std::shared_ptr<LoadedSound>& sound) {
  dispatch_async(client.decoder, [sound = std::weak_ptr(sound), readiness = mReadiness] {
    if (const auto wanted = sound.lock()) wanted->Decode();  // it may have been disposed of
    readiness->Signal();
  });
}

void SystemSoundServer::SoundsAreReady() {
  Use([&](SoundPlays& plays) {
    plays.StartWaiting();
    for (const auto& client : GetClients<SoundClient>()) client->MakeRoom();
  });
}

void SystemSoundServer::SendOwed() {
  bool isAllSent = true;
  for (const auto& client : GetClients<SoundClient>()) isAllSent &= client->SendOwed();
  if (!isAllSent) mRetry->SetNextFireDate(QLAbsoluteTimeGetCurrent() + kSendAgainSeconds);
}
