#include "server/engine/AudioInputManager.h"

#include <algorithm>

#include "server/engine/EngineLog.h"
#include "server/engine/VoicePath.h"

OSStatus AudioInputManager::AddInputClient(AQIONodeClient& client, VoicePath* voicePath) {
  std::shared_ptr<BaseInputDispatcher> dispatcher;
  if (client.GetTopologyFlags() & kTopology_VoiceProcessing) {
    if (const OSStatus status = voicePath->AddInputClient(client, dispatcher)) {
      LogEngine(3, "AudioInputManager::AddInputClient: failing with error %d", static_cast<int>(status));
      return status;
    }
  } else {
    dispatcher = std::make_shared<InputDispatcher>(mUnit, client);
  }
  dispatcher->AdaptToIOFormat(mDeviceFormat);
  auto place = std::ranges::find(mDispatchers, nullptr);
  if (place == mDispatchers.end()) place = mDispatchers.emplace(place);
  *place = std::move(dispatcher);
  client.busID = static_cast<SInt32>(place - mDispatchers.begin());
  Publish();
  return kNoError;
}

void AudioInputManager::RemoveInputClient(AQIONodeClient& client, VoicePath* voicePath) {
  if (!Dispatcher(client)) return;
  const auto dispatcher = std::exchange(mDispatchers[client.busID], nullptr);
  Publish();
  mUnit.AwaitCycleEnd();
  if (client.GetTopologyFlags() & kTopology_VoiceProcessing) voicePath->RemoveInputClient(client);
}

BaseInputDispatcher* AudioInputManager::Dispatcher(const AQIONodeClient& client) const {
  const auto bus = static_cast<size_t>(client.busID);
  return bus < mDispatchers.size() ? mDispatchers[bus].get() : nullptr;
}

void AudioInputManager::AdaptToIOFormat(const HvStreamBasicDescription& deviceFormat) {
  mDeviceFormat = deviceFormat;
  for (const auto& dispatcher : mDispatchers) {
    if (dispatcher) dispatcher->AdaptToIOFormat(deviceFormat);
  }
}

void AudioInputManager::DispatchInput(const AudioTimeStamp& time, UInt32 frames, const AudioBufferList& buffers) {
  const Dispatchers* const dispatchers = mPublished.ForRender();
  if (!dispatchers) return;
  for (const auto& dispatcher : *dispatchers) {
    if (dispatcher) dispatcher->DispatchInput(time, frames, buffers);
  }
}

void AudioInputManager::DebugPrint(FILE* file) const {
  for (size_t i = 0; i < mDispatchers.size(); ++i) {
    if (mDispatchers[i]) mDispatchers[i]->DebugPrint(file, static_cast<SInt32>(i));
  }
}
