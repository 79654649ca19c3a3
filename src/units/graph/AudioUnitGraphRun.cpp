#include <algorithm>
#include <chrono>
#include <ranges>
#include <thread>

#include "units/graph/AudioUnitGraph.h"
#include "utility/HvHostTimeBase.h"

namespace {

bool IsSame(const AURenderCallbackRecord& left, const AURenderCallbackRecord& right) {
  return left.procedure == right.procedure && left.clientData == right.clientData;
}

bool IsListed(const AURenderCallbackRecord& callback, const std::vector<AURenderCallbackRecord>& list) {
  return std::ranges::any_of(list, [&](const auto& other) { return IsSame(callback, other); });
}

}  // namespace

// States

OSStatus AudioUnitGraph::Open() {
  if (mIsOpen) return kNoError;
  for (const auto& node : mNodes) {
    if (const OSStatus status = node->Open()) return status;
  }
  mIsOpen = true;
  mIsInitialized = false;  // the units are new ones; a close leaves the answer as it was
  return kNoError;
}

OSStatus AudioUnitGraph::StopToClose() {
  if (IsInsideRender() || !AwaitOthers()) return kUnitError_CannotDoInCurrentContext;
  StopForGood();
  return kNoError;
}

OSStatus AudioUnitGraph::Close() {
  if (const OSStatus status = StopToClose()) return status;
  // Those who call the graph while a unit ends find none of them.
  std::vector<AudioUnit> units;
  if (Node* output = OutputNode()) units.push_back(output->TakeUnit());  // its last cycle may still pull the others
  for (const auto& node : mNodes) units.push_back(node->TakeUnit());
  mIsOpen = false;
  WhileOthersCall([&] {
    for (const AudioUnit unit : units) {
      if (unit) AudioComponentInstanceDispose(unit);
    }
  });
  return kNoError;
}

/// Until nobody else is at work on the units. Without the lock, which they may need. False after half a second, or at
/// once inside a render.
bool AudioUnitGraph::AwaitOthers() {
  constexpr int kTries = 250;
  const int ownCalls = RenderGate::IsInsideAnyRender() ? 0 : 1;
  for (int tries = 0; mUses != 0 || mCallsInProgress > ownCalls; ++tries) {
    if (tries == kTries || ownCalls == 0) return false;
    --mCallsInProgress;  // it has not begun: others need not wait for it
    {
      const HvMutex::Unlocker rest(mLock);
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    ++mCallsInProgress;
  }
  return true;
}

OSStatus AudioUnitGraph::Initialize() {
  if (!mIsOpen || mIsInitialized) return kNoError;
  for (const GraphWire& wire : mWires) {
    if (const OSStatus status = SetSource(wire)) return status;
  }
  if (const OSStatus status = InitializeUnits()) return status;
  mIsInitialized = true;
  return kNoError;
}

OSStatus AudioUnitGraph::InitializeUnits() {
  if (Node* output = OutputNode()) output->Initialize();  // a failure shows when it is started
  for (const GraphWire& wire : mWires) {
    if (const OSStatus status = InitializeEnds(wire)) return status;
  }
  for (const auto& node : mNodes) {
    if (!node->IsTap()) continue;
    if (const OSStatus status = node->Initialize()) return status;
  }
  return kNoError;
}

OSStatus AudioUnitGraph::Uninitialize() {
  if (!mIsInitialized) return kNoError;
  StopForGood();
  // The output unit first: while it is in a cycle, nothing else changes.
  if (Node* output = OutputNode()) {
    if (const OSStatus status = output->Uninitialize()) return status;
  }
  do {
    std::vector<Node*> nodes;  // the application may add and remove some meanwhile
    for (const auto& node : mNodes) nodes.push_back(node.get());
    for (Node* node : nodes) {
      if (const OSStatus status = WhileOthersCall([&] { return node->Uninitialize(); })) {
        InitializeUnits();  // the graph stays initialized
        return status;
      }
    }
  } while (std::ranges::any_of(mNodes, &Node::IsInitialized));  // those that it has connected meanwhile
  mIsInitialized = false;
  StopForGood();  // somebody may have started it meanwhile
  return kNoError;
}

OSStatus AudioUnitGraph::Start() {
  if (IsRunning()) {
    // It stops by itself when the media server ends.
    const Node* output = OutputNode();
    UInt32 isRunning = 1, size = sizeof isRunning;
    if (output) AudioUnitGetProperty(output->Unit(), kUnitProperty_IsRunning, kUnitScope_Global, 0, &isRunning, &size);
    if (!isRunning) {
      if (const OSStatus status = AudioOutputUnitStart(output->Unit())) return status;
    }
  } else {
    if (!mIsInitialized) return kUnitError_CannotDoInCurrentContext;
    const Node* output = OutputNode();
    if (!output) return kGraphError_NodeNotFound;
    if (const OSStatus status = StartOutput(output->Unit())) {
      Unhook(output->Unit());
      return status;
    }
  }
  ++mStarts;
  return kNoError;
}

OSStatus AudioUnitGraph::StartOutput(AudioUnit output) {
  if (const OSStatus status = ReadSampleRate(output)) return status;
  if (const OSStatus status =
          AudioUnitAddPropertyListener(output, kUnitProperty_SampleRate, SampleRateListener, this)) {
    return status;
  }
  if (const OSStatus status = AudioUnitAddRenderNotify(output, GraphRenderCallback, this)) return status;
  return AudioOutputUnitStart(output);
}

OSStatus AudioUnitGraph::Stop() {
  if (!IsRunning()) return kNoError;
  if (mStarts > 1) {
    --mStarts;
    return kNoError;
  }
  const Node* output = OutputNode();
  if (!output) return kGraphError_NodeNotFound;
  // While the output cannot be stopped the graph still runs.
  if (const OSStatus status = AudioOutputUnitStop(output->Unit())) return status;
  mStarts = 0;
  mRenderThread = 0;
  mCPUMonitor.Clear();
  mMaximumCPULoad = 0;
  return Unhook(output->Unit());
}

void AudioUnitGraph::StopForGood() {
  if (!IsRunning()) return;
  mStarts = 1;
  Stop();
  mStarts = 0;
}

OSStatus AudioUnitGraph::Unhook(AudioUnit output) {
  const OSStatus status = AudioUnitRemoveRenderNotify(output, GraphRenderCallback, this);
  const OSStatus listenerStatus =
      AudioUnitRemovePropertyListenerWithUserData(output, kUnitProperty_SampleRate, SampleRateListener, this);
  return status != kNoError ? status : listenerStatus;
}

// Cycles

OSStatus AudioUnitGraph::ReadSampleRate(AudioUnit output) {
  Float64 rate = 0;
  UInt32 size = sizeof rate;
  const OSStatus status = AudioUnitGetProperty(output, kUnitProperty_SampleRate, kUnitScope_Output, 0, &rate, &size);
  if (status == kNoError) mTicksPerFrame = rate > 0 ? HvHostTimeBase::GetFrequency() / rate : 0;
  return status;
}

void AudioUnitGraph::SampleRateListener(void* graph, AudioUnit output, UInt32, UInt32, UInt32) {
  static_cast<AudioUnitGraph*>(graph)->ReadSampleRate(output);
}

OSStatus AudioUnitGraph::GraphRenderCallback(void* client, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp,
                                             UInt32 bus, UInt32 frames, AudioBufferList* ioData) {
  if (bus != 0) return kNoError;
  auto& graph = *static_cast<AudioUnitGraph*>(client);
  const bool isBefore = *ioActionFlags & kRenderAction_PreRender;
  if (isBefore) {
    graph.mRenderStart = HvHostTimeBase::GetCurrentTime();
    graph.mRenderThread = CurrentThread();
    ++graph.mCycle;
  }
  if (graph.mUpdateIsDue) {
    graph.Locked([&] {
      graph.ApplyPendingEdits();
      return kNoError;
    });
  }
  if (!isBefore) graph.MeasureLoad(frames);
  graph.Notify(*ioActionFlags, timeStamp, frames, ioData);
  return kNoError;
}

/// Notifications may remove themselves and each other.
void AudioUnitGraph::Notify(UInt32 actionFlags, const AudioTimeStamp* timeStamp, UInt32 frames,
                            AudioBufferList* ioData) {
  const RenderGate::Pass pass(mGate);
  const auto* notifications = mNotifications.ForRender();
  if (!notifications) return;
  for (const AURenderCallbackRecord& notification : *notifications | std::views::reverse) {
    if (!IsListed(notification, *mNotifications.ForRender())) continue;
    UInt32 flags = actionFlags;
    if (notification.procedure(notification.clientData, &flags, timeStamp, 0, frames, ioData) != kNoError) {
      RemoveRenderNotify(notification);
    }
  }
}

void AudioUnitGraph::MeasureLoad(UInt32 frames) {
  const UInt64 elapsed = HvHostTimeBase::GetCurrentTime() - mRenderStart;
  const Float32 load = mCPUMonitor.AddSample(elapsed, frames * mTicksPerFrame);
  if (load > mMaximumCPULoad) mMaximumCPULoad = load;
}

void AudioUnitGraph::AddRenderNotify(const AURenderCallbackRecord& notification) {
  mNotifications.Edit(mGate, [&](auto& notifications) {
    if (!IsListed(notification, notifications)) notifications.push_back(notification);
  });
}

void AudioUnitGraph::RemoveRenderNotify(const AURenderCallbackRecord& notification) {
  mNotifications.Edit(mGate, [&](auto& notifications) {
    std::erase_if(notifications,
                  [&](const auto& other) { return !notification.procedure || IsSame(notification, other); });
  });
  mGate.WaitForRender();
}
