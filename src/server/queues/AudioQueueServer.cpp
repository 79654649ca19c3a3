#include "Sonorix/AudioQueueServer.h"

#include "Sonorix/AudioCodec.h"
#include "server/common/MediaServerServices.h"
#include "server/common/SessionCallbacks.h"
#include "server/engine/Brinkwater.h"
#include "server/queues/AQServer.h"
#include "utility/MediaServer.h"
#include "utility/ipc/GenericRunLoopThread.h"

namespace {

constexpr const char* kThreadName = "AudioQueueServer";
constexpr UInt32 kThreadPriority = 60;

struct ServerThread {
  std::mutex lock;
  GenericRunLoopThread* thread = nullptr;  // deletes itself when it is stopped
  std::shared_ptr<RunLoop> loop;
};

std::shared_ptr<RunLoop> StartThread() {
  ServerThread& server = PerProcess<ServerThread>();
  const std::lock_guard lock(server.lock);
  if (!server.thread) {
    auto thread = std::make_unique<GenericRunLoopThread>(kThreadName);
    thread->SetPriority(kThreadPriority, true);
    server.loop = thread->StartRunLoop();
    server.thread = thread.release();
  }
  return server.loop;
}

void StopThread() {
  ServerThread& server = PerProcess<ServerThread>();
  const std::lock_guard lock(server.lock);
  if (server.thread) server.thread->StopRunLoop();
  server.thread = nullptr;
  server.loop = nullptr;
}

/// The first who asks for a decoder would otherwise wait for all of them to be loaded.
void LoadDecoders() {
  const AudioComponentDescription anyDecoder = {kComponentType_Decoder, 0, 0, 0, 0};
  AudioComponentCount(&anyDecoder);
}

}  // namespace

SInt32 AudioQueueServerInit(QLRunLoopRef runLoop, const AudioSessionCallbacks* callbacks) {
  return CatchStatus(-1, -1, [&]() -> OSStatus {
    gComponentVisibilityMask |= kServerComponents;
    // Not those of a server that has ended.
    if (callbacks || !AQServer::Instance()) SessionCallbacks::Set(callbacks ? *callbacks : AudioSessionCallbacks{});
    const auto loop = runLoop ? RunLoop::FromRef(runLoop) : StartThread();
    if (!loop) return -1;
    if (CatchStatus(-1, -1, [&] { return AQServer::Start(loop); }) != kNoError) {
      if (!runLoop) StopThread();
      return -1;
    }
    gMediaServerProcessID = getpid();
    CallMediaServerServices(&MediaServerService::start, loop);
    Brinkwater::Init();
    LoadDecoders();
    return kNoError;
  });
}

void AudioQueueServerTeardown() {
  AQServer::End();
  CallMediaServerServices(&MediaServerService::stop);
  StopThread();
  gMediaServerProcessID = -1;
}
