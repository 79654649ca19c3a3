#include <unistd.h>

#include <algorithm>

#include "platform/Saturate.h"
#include "server/common/MediaServerServices.h"
#include "server/common/MutedProcesses.h"
#include "server/common/SessionCallbacks.h"
#include "server/engine/AQIONodeManager.h"
#include "server/queues/QueueAccessor.h"
#include "utility/HvQLCollections.h"

// What the host has done to all audio of a process.

namespace {

constexpr Float32 kInterruptionFadeSeconds = 1.25f;
constexpr Float64 kAfterFadeSeconds = 0.025;

struct Fade {
  Float32 volume;
  Float32 seconds;
};

Fade FadeFromOptions(QLDictionaryRef options, const char* volumeKey, Float32 volume) {
  Fade fade = {volume, 0};
  if (!options) return fade;
  const HvDictionary dictionary(options);
  if (volumeKey) dictionary.GetFloat32(volumeKey, fade.volume);
  dictionary.GetFloat32("VolumeChangeDuration", fade.seconds);
  return fade;
}

class ProcessAudio {
 public:
  explicit ProcessAudio(SInt32 process) : mProcess(process), mServer(AQServer::Instance()) {}

  void Mute(bool mute) {
    mute ? MutedProcesses::Add(mProcess) : MutedProcesses::Remove(mProcess);
    ForEachQueue([=](AudioQueueOwner&, AudioQueueObject& queue) {
      if (!queue.IsOffline()) queue.SetParameter(kQueueParameter_ProcessMute, mute ? 0 : 1);
    });
    CallMediaServerServices(&MediaServerService::mute, mProcess, mute);
  }

  /// What plays, and returns when the fade is over.
  void FadeRunning(const Fade& fade) {
    Finish(fade, FadeQueues(fade, [](AudioQueueObject& queue) { return queue.IsStarted() && !queue.IsPaused(); }));
  }

  /// What an interruption had silenced.
  void FadeBackIn(const Fade& fade) {
    Finish(fade, FadeQueues(fade, [](AudioQueueObject& queue) { return queue.TakeReleasedForInterruption(); }));
  }

  void Deactivate(bool convertersToo) {
    if (AQServer::Instance() != mServer) return;  // it has ended during the fade
    std::vector<UInt32> queues;
    ForEachQueue([](AudioQueueOwner&, AudioQueueObject& queue) { queue.BeginFadeOut(); });
    ForEachQueue([&](AudioQueueOwner& owner, AudioQueueObject& queue) {
      if (queue.IsDisposing()) {
        owner.DisposeNow(queue);  // it had only been playing to its end
      } else {
        queues.push_back(owner.SerialNumber());
      }
    });
    Open(queues, [](QueueAccessor& queue) {
      queue->BeginPause(true);
      queue.SetSessionPlayState(kClientPlayState_Stopped);
    });
    CallMediaServerServices(&MediaServerService::activate, mProcess, false);
    if (convertersToo) CallMediaServerServices(&MediaServerService::deactivateConverters, mProcess);
  }

  void Activate() {
    std::vector<UInt32> queues;
    ForEachQueue([&](AudioQueueOwner& owner, AudioQueueObject& queue) {
      if (queue.IsStarted() && !queue.IsPausedByClient()) queues.push_back(owner.SerialNumber());
    });
    Open(queues, [](QueueAccessor& queue) {
      queue.SetSessionPlayState(kClientPlayState_Running);
      queue->EndPause({}, true);
    });
    CallMediaServerServices(&MediaServerService::activate, mProcess, true);
  }

 private:
  /// Calls function(accessor) for each. One that fails does not keep the others.
  template <class Function>
  static void Open(const std::vector<UInt32>& queues, Function&& function) {
    for (const UInt32 queueID : queues) {
      CatchStatus(0, 0, [&] {
        QueueAccessor queue({}, queueID);
        function(queue);
        return kNoError;
      });
    }
  }
  template <class Function>
  void ForEachQueue(Function&& function) {
    if (!mServer) return;
    mServer->ForEachQueueOf(mProcess, [&](AudioQueueOwner& owner, AudioQueueObject& queue) {
      CatchStatus(0, 0, [&] {
        function(owner, queue);
        return kNoError;
      });
    });
  }

  template <class Choice>
  UInt32 FadeQueues(const Fade& fade, Choice&& isMeant) {
    UInt32 count = 0;
    ForEachQueue([&](AudioQueueOwner&, AudioQueueObject& queue) {
      if (!isMeant(queue) || queue.IsOffline()) return;
      queue.SetParameter(kQueueParameter_FadeRampTime, fade.seconds);
      queue.SetParameter(kQueueParameter_FadeVolume, fade.volume);
      ++count;
    });
    return count;
  }

  void Finish(const Fade& fade, UInt32 fading) {
    for (const MediaServerService* service : AllMediaServerServices()) {
      if (service->fade) fading += service->fade(mProcess, fade.volume, fade.seconds);
    }
    if (fading != 0) usleep(SaturateTo<UInt32>((std::max(fade.seconds, 0.0f) + kAfterFadeSeconds) * 1e6));
  }

  const SInt32 mProcess;
  const std::shared_ptr<AQServer> mServer;
};

}  // namespace

SInt32 SonorixServerHandleInterruption(SInt32 process, SInt32 command, QLDictionaryRef options) {
  ProcessAudio audio(process);
  switch (command) {
    case kInterruption_Begin:
    case kInterruption_BeginKeepingConverters:
      audio.FadeRunning({0, kInterruptionFadeSeconds});
      audio.Deactivate(command == kInterruption_Begin);
      break;
    case kInterruption_Duck:
      audio.FadeRunning(FadeFromOptions(options, "QuietVolume", 0));
      break;
    case kInterruption_EndDucking:
      audio.FadeRunning(FadeFromOptions(options, nullptr, 1));
      break;
    case kInterruption_End:
      audio.Activate();
      audio.FadeBackIn({1, kInterruptionFadeSeconds});
      break;
    case kInterruption_Mute:
    case kInterruption_Unmute:
      audio.Mute(command == kInterruption_Mute);
      break;
    case kInterruption_HoldFormatNotices:
    case kInterruption_ReleaseFormatNotices:
    case kInterruption_ReleaseFormatNotices2:
      CallMediaServerServices(&MediaServerService::holdFormatNotices, process,
                              command == kInterruption_HoldFormatNotices);
      break;
    case kInterruption_SessionBecameActive:
      CallMediaServerServices(&MediaServerService::sessionBecameActive, process);
      break;
    case kInterruption_SilenceOutput: {
      UInt32 flags = 0;
      if (options) HvDictionary(options).GetUInt32("flags", flags);
      if (AQIONodeManager::Exists()) AQIONodeManager::Instance().SilenceOutput(process, flags);
      break;
    }
    default:
      break;
  }
  return 0;
}

void* AudioSessionGetDVSessionForPID(SInt32 process) { return SessionCallbacks::GetSession(process); }

SInt32 AudioSessionKillClientSystemSounds(SInt32 process) { return SessionCallbacks::KillSystemSounds(process); }
