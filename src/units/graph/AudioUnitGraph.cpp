#include "units/graph/AudioUnitGraph.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "platform/Saturate.h"
#include "utility/HvFormatter.h"

namespace {

using Node = AudioUnitNodeInfo;

constexpr size_t kMaximumPendingEdits = 511;

OSStatus Connect(const Node& destination, UInt32 input, AudioUnit source, UInt32 output) {
  const AudioUnitConnection connection{source, output, input};
  return AudioUnitSetProperty(destination.Unit(), kUnitProperty_Connection, kUnitScope_Input, input, &connection,
                              sizeof connection);
}

OSStatus SetCallback(const Node& destination, UInt32 input, const AURenderCallbackRecord& callback) {
  return AudioUnitSetProperty(destination.Unit(), kUnitProperty_RenderCallback, kUnitScope_Input, input, &callback,
                              sizeof callback);
}

AudioStreamBasicDescription InputFormat(const Node* destination, UInt32 input) {
  AudioStreamBasicDescription format{};
  UInt32 size = sizeof format;
  if (destination) {
    AudioUnitGetProperty(destination->Unit(), kUnitProperty_StreamFormat, kUnitScope_Input, input, &format, &size);
  }
  return format;
}

void Print(FILE* file, const char* title, const std::vector<GraphEdit>& edits) {
  if (!edits.empty()) std::fprintf(file, "  %s:\n", title);
  for (const GraphEdit& edit : edits) {
    const GraphWire& wire = edit.wire;
    switch (edit.kind) {
      case GraphEdit::kConnect:
        std::fprintf(file, "\tconnect:source=%d,bus=%d,dest=%d,bus=%d\n", wire.source, wire.sourceOutput,
                     wire.destination, wire.destinationInput);
        break;
      case GraphEdit::kDisconnect:
        std::fprintf(file, "\tdisconnect:dest=%d,bus=%d\n", wire.destination, wire.destinationInput);
        break;
      case GraphEdit::kClearConnections:
        std::fprintf(file, "\tclear all connections\n");
        break;
      case GraphEdit::kRemoveNode:
        std::fprintf(file, "\tremove node=%d\n", edit.removed);
        break;
      case GraphEdit::kSetInputCallback:
        std::fprintf(file, "\tinput callback:dest=%d,bus=%d\n", wire.destination, wire.destinationInput);
        break;
    }
  }
}

}  // namespace

AudioUnitGraph::AudioUnitGraph() {
  // The render thread seldom has to take memory for an edit then.
  mNodes.reserve(16);
  mWires.reserve(40);
  mPendingEdits.reserve(kMaximumPendingEdits);
  mProblemEdits.reserve(16);
  mRemovedNodes.reserve(16);
  mNodesInTurn.reserve(16);
}

// Nodes

AudioUnitGraph::Node* AudioUnitGraph::FindNode(AUNode node) const {
  const auto found = std::ranges::find(mNodes, node, &Node::Node);
  return found == mNodes.end() ? nullptr : found->get();
}

AudioUnitGraph::Node* AudioUnitGraph::OutputNode() const {
  const auto found = std::ranges::find_if(mNodes, &Node::IsOutput);
  return found == mNodes.end() ? nullptr : found->get();
}

OSStatus AudioUnitGraph::NewNode(const AudioComponentDescription& description, AUNode& outNode) {
  if (description.type == FourCC("aunt")) return kGraphError_InvalidAudioUnit;
  if (description.type == kComponentType_OutputUnit && OutputNode()) return kGraphError_OutputNode;
  auto node = std::make_unique<Node>(mNextNode++, description);
  if (mIsOpen) {
    if (const OSStatus status = node->Open()) return status;
  }
  if (mIsInitialized && node->IsTap()) {
    if (const OSStatus status = node->Initialize()) return status;
  }
  outNode = node->Node();
  mNodes.push_back(std::move(node));
  return kNoError;
}

OSStatus AudioUnitGraph::RemoveNode(AUNode node) {
  if (IsRunning()) {
    const auto touches = [node](const GraphWire& wire) { return wire.Touches(node); };
    if (std::ranges::any_of(mWires, touches) || std::ranges::any_of(mPendingEdits, touches, &GraphEdit::wire)) {
      return Queue({.kind = GraphEdit::kRemoveNode, .removed = node});
    }
    const Node* found = FindNode(node);
    if (found && found->IsOutput()) return kGraphError_OutputNode;
  }
  RemoveWiresOf(node);
  return TakeOut(node);
}

/// The unit is disposed of later, by another thread than the render thread.
OSStatus AudioUnitGraph::TakeOut(AUNode node) {
  const auto found = std::ranges::find(mNodes, node, &Node::Node);
  if (found == mNodes.end()) return kParameterError;
  mRemovedNodes.push_back({std::move(*found), mCycle});
  mHasRemovedNodes = true;
  mNodes.erase(found);
  return kNoError;
}

/// Whoever renders the output unit may read the buffers of a removed one until the next cycle begins. The last of
/// several calls disposes of the units: the others may still be inside them.
void AudioUnitGraph::DisposeOfRemovedNodes() {
  while (mUses == 0 && mCallsInProgress == 1) {
    const auto gone = std::ranges::find_if(
        mRemovedNodes, [&](const RemovedNode& removed) { return !IsRunning() || removed.cycle != mCycle; });
    if (gone == mRemovedNodes.end()) break;
    std::unique_ptr<Node> node = std::move(gone->node);
    mRemovedNodes.erase(gone);
    WhileOthersCall([&] { node.reset(); });
  }
  // Another call may still be inside one that is on the list no more.
  if (mCallsInProgress == 1) mHasRemovedNodes = !mRemovedNodes.empty();
}

// Wiring

OSStatus AudioUnitGraph::AddWire(const GraphWire& wire) {
  if (std::ranges::any_of(mWires, [&](const GraphWire& other) { return other.IsInTheWayOf(wire); })) {
    return kGraphError_InvalidConnection;
  }
  mWires.insert(wire.IsConnection() ? std::ranges::find_if_not(mWires, &GraphWire::IsConnection) : mWires.end(), wire);
  if (!mIsOpen || !mIsInitialized) return kNoError;
  if (const OSStatus status = SetSource(wire)) return status;
  return InitializeEnds(wire);
}

OSStatus AudioUnitGraph::RemoveWire(AUNode destination, UInt32 input) {
  const auto found = std::ranges::find_if(mWires, [&](const auto& wire) { return wire.Feeds(destination, input); });
  if (found == mWires.end()) return kGraphError_NodeNotFound;
  const bool wasConnection = found->IsConnection();
  mWires.erase(found);
  if (!mIsOpen) return kNoError;
  const Node* node = FindNode(destination);
  if (!node) return kParameterError;
  return wasConnection ? Connect(*node, input, nullptr, 0) : SetCallback(*node, input, {});
}

void AudioUnitGraph::RemoveWiresOf(AUNode node) {
  for (size_t i = mWires.size(); i-- > 0;) {
    if (mWires[i].Touches(node)) RemoveWire(mWires[i].destination, mWires[i].destinationInput);
  }
}

/// Tells the destination's unit where its input comes from.
OSStatus AudioUnitGraph::SetSource(const GraphWire& wire) {
  const Node* destination = FindNode(wire.destination);
  if (!destination) return kGraphError_NodeNotFound;
  if (!wire.IsConnection()) return SetCallback(*destination, wire.destinationInput, wire.callback);
  const Node* source = FindNode(wire.source);
  if (!source) return kGraphError_NodeNotFound;
  return Connect(*destination, wire.destinationInput, source->Unit(), wire.sourceOutput);
}

OSStatus AudioUnitGraph::InitializeEnds(const GraphWire& wire) {
  for (const AUNode end : {wire.destination, wire.source}) {
    if (end == kNoNode) continue;
    Node* node = FindNode(end);
    if (!node) return kGraphError_NodeNotFound;
    if (const OSStatus status = node->Initialize()) return status;
  }
  return kNoError;
}

// Edits

OSStatus AudioUnitGraph::Edit(const GraphEdit& edit) {
  if (!MayEditNow()) return Queue(edit);
  OSStatus status;
  return TryApply(edit, status) ? status : OSStatus{kUnitError_CannotDoInCurrentContext};
}

OSStatus AudioUnitGraph::Queue(const GraphEdit& edit) {
  if (mPendingEdits.size() >= kMaximumPendingEdits) return kUnitError_CannotDoInCurrentContext;
  mPendingEdits.push_back(edit);
  return kNoError;
}

/// False when another thread has one of the units and this is a render, which does not wait: then nothing has changed.
bool AudioUnitGraph::TryApply(const GraphEdit& edit, OSStatus& outStatus) {
  AUBase::Changes changes;
  const bool hasTurns = !RenderGate::IsInsideAnyRender() || TryTurns(edit, changes);
  if (hasTurns) {
    outStatus = CatchStatus(kMemoryFullError, kUnitError_CannotDoInCurrentContext, [&] { return Apply(edit); });
  }
  for (Node* node : mNodesInTurn) node->EndTurn();
  mNodesInTurn.clear();
  changes.Tell();
  return hasTurns;
}

/// Takes the turns of all units that the edit may touch. What it does with them cannot be refused half way.
bool AudioUnitGraph::TryTurns(const GraphEdit& edit, AUBase::Changes& outChanges) {
  const auto isTouched = [&](AUNode node) {
    if (edit.wire.Touches(node) || edit.removed == node || edit.kind == GraphEdit::kClearConnections) return true;
    return edit.kind == GraphEdit::kRemoveNode && std::ranges::any_of(mWires, [&](const GraphWire& wire) {
             return wire.Touches(node) && wire.Touches(edit.removed);
           });
  };
  return std::ranges::all_of(mNodes, [&](const auto& node) {
    if (!isTouched(node->Node())) return true;
    mNodesInTurn.push_back(node.get());
    return node->TryTurn(outChanges);
  });
}

OSStatus AudioUnitGraph::Apply(const GraphEdit& edit) {
  switch (edit.kind) {
    case GraphEdit::kConnect:
    case GraphEdit::kSetInputCallback:
      return AddWire(edit.wire);
    case GraphEdit::kDisconnect:
      return RemoveWire(edit.wire.destination, edit.wire.destinationInput);
    case GraphEdit::kClearConnections:
      while (!mWires.empty()) RemoveWire(mWires.back().destination, mWires.back().destinationInput);
      return kNoError;
    case GraphEdit::kRemoveNode: {
      const Node* node = FindNode(edit.removed);
      if (node && node->IsOutput()) return kUnitError_CannotDoInCurrentContext;
      RemoveWiresOf(edit.removed);
      return TakeOut(edit.removed);
    }
  }
  return kParameterError;
}

/// Up to the first that fails. Those after it wait until somebody has heard of the failure and asks for another update.
/// One that another thread is in the way of stays, with those after it, for the next cycle.
void AudioUnitGraph::ApplyPendingEdits() {
  mUpdateIsDue = false;
  auto next = mPendingEdits.begin();
  while (next != mPendingEdits.end() && mLastUpdateError == kNoError) {
    if (!TryApply(*next, mLastUpdateError)) {
      mUpdateIsDue = true;
      break;
    }
    if (mLastUpdateError != kNoError) mProblemEdits.push_back(*next);
    ++next;
  }
  mPendingEdits.erase(mPendingEdits.begin(), next);
}

OSStatus AudioUnitGraph::Update(bool& outIsUpdated) {
  outIsUpdated = false;
  mUpdateIsDue = true;  // also when the render thread does not get the lock
  OSStatus status = kNoError;
  Locked([&] {
    if (!mPendingEdits.empty() && MayEditNow() && mLastUpdateError == kNoError) {
      mProblemEdits.clear();
      ApplyPendingEdits();
      outIsUpdated = !mUpdateIsDue;
    } else {
      outIsUpdated = mPendingEdits.empty();
      mUpdateIsDue = !outIsUpdated;
    }
    status = std::exchange(mLastUpdateError, kNoError);
    if (status == kNoError) mProblemEdits.clear();
    return kNoError;
  });
  return status;
}

OSStatus AudioUnitGraph::UpdateAndWait() {
  // Those whom it would wait for need the lock.
  const int mostTries = IsInsideCall() || RenderGate::IsInsideAnyRender() ? 0 : 100;
  const AUBase::CallsUnderLock calls(mLock);  // listeners come last: they may dispose of the graph
  for (int tries = 0;; ++tries) {
    bool isUpdated;
    const OSStatus status = Update(isUpdated);
    if (status != kNoError) return status;
    const bool mayWait = tries < mostTries && !IsRenderThread();
    // The caller may wait for what a removed unit still has of his.
    if (isUpdated && (!mHasRemovedNodes || !mayWait)) return kNoError;
    if (!mayWait) return kUnitError_CannotDoInCurrentContext;
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
}

// Description

void AudioUnitGraph::PrintObject(FILE* file) {
  Locked([&] {
    PrintState(file);
    return kNoError;
  });
}

void AudioUnitGraph::PrintState(FILE* file) const {
  std::fprintf(file, "AudioUnitGraph 0x%X:\n  Member Nodes:\n", SerialNumber());
  for (const auto& node : mNodes) {
    const AudioComponentDescription& description = node->Description();
    std::fprintf(file, "\tnode %d: %s %s %s, instance %p %c %c\n", node->Node(), HvX4CCString(description.type).get(),
                 HvX4CCString(description.subtype).get(), HvX4CCString(description.manufacturer).get(),
                 static_cast<void*>(node->Unit()), node->Unit() ? 'O' : ' ', node->IsInitialized() ? 'I' : ' ');
  }
  const char* title = nullptr;
  for (const GraphWire& wire : mWires) {
    const char* const kind = wire.IsConnection() ? "Connections" : "Input Callbacks";
    if (title != kind) std::fprintf(file, "  %s:\n", title = kind);
    const AudioStreamBasicDescription format = InputFormat(FindNode(wire.destination), wire.destinationInput);
    if (wire.IsConnection()) {
      std::fprintf(file, "\tnode %3d bus %3d => node %3d bus %3d", wire.source, wire.sourceOutput, wire.destination,
                   wire.destinationInput);
      if (mIsOpen) std::fprintf(file, "  [%s]", HvFormatter(format).get());
    } else {
      std::fprintf(file, "\t{%p, %p} => node %3d bus %3d", reinterpret_cast<void*>(wire.callback.procedure),
                   wire.callback.clientData, wire.destination, wire.destinationInput);
      if (mIsOpen)
        std::fprintf(file, "  [%d ch, %d Hz]", format.channelsPerFrame, SaturateTo<SInt32>(format.sampleRate));
    }
    std::fprintf(file, "\n");
  }
  Print(file, "Events to be updated", mPendingEdits);
  Print(file, "Problem Events when updated", mProblemEdits);
  std::fprintf(file, "  CurrentState:\n\tmLastUpdateError=%d, eventsToProcess=%c, isRunning=%c", mLastUpdateError,
               mUpdateIsDue ? 'T' : 'F', IsRunning() ? 'T' : 'F');
  if (IsRunning()) std::fprintf(file, " (%d)", mStarts.load());
  std::fprintf(file, "\n");
}
