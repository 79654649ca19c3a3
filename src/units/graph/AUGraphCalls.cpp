#include <algorithm>

#include "units/graph/AUGraphRetain.h"
#include "units/graph/AudioUnitGraph.h"

namespace {

template <class Body>
OSStatus Call(AUGraph ref, Body&& body) {
  AudioUnitGraph* const graph = AudioUnitGraph::FromRef(ref);
  if (!graph) return kParameterError;
  constexpr OSStatus kFailure = kUnitError_CannotDoInCurrentContext;
  return CatchStatus(kFailure, kFailure, [&] { return body(*graph); });
}

/// A call that reads or changes what the graph consists of.
template <class Body>
OSStatus LockedCall(AUGraph ref, Body&& body) {
  return Call(ref, [&](AudioUnitGraph& graph) { return graph.Locked([&] { return body(graph); }); });
}

/// A question that is answered without the lock.
template <class Value, class Answer>
OSStatus Tell(AUGraph ref, Value* outValue, Answer&& answer) {
  if (!outValue) return kParameterError;
  return Call(ref, [&](AudioUnitGraph& graph) {
    *outValue = answer(graph);
    return kNoError;
  });
}

template <class Value, class Answer>
OSStatus LockedTell(AUGraph ref, Value* outValue, Answer&& answer) {
  if (!outValue) return kParameterError;
  return LockedCall(ref, [&](AudioUnitGraph& graph) {
    *outValue = static_cast<Value>(answer(graph));
    return kNoError;
  });
}

/// In two steps: listeners hear that the graph has stopped while there are units.
OSStatus Close(AUGraph ref, bool isForGood) {
  const auto take = [&](auto&& step) {
    return Call(ref, [&](AudioUnitGraph& graph) {
      constexpr OSStatus kNotNow = kUnitError_CannotDoInCurrentContext;
      if (graph.IsInsideCall()) return kNotNow;
      return graph.Locked([&] { return isForGood && graph.IsHeld() ? kNotNow : step(graph); });
    });
  };
  const OSStatus status = take([](AudioUnitGraph& graph) { return graph.StopToClose(); });
  if (status != kNoError) return status;
  return take([&](AudioUnitGraph& graph) {
    if (isForGood) graph.Uninitialize();
    return graph.Close();
  });
}

OSStatus MakeEdit(AUGraph ref, const GraphEdit& edit) {
  return LockedCall(ref, [&](AudioUnitGraph& graph) { return graph.Edit(edit); });
}

}  // namespace

OSStatus NewAUGraph(AUGraph* outGraph) {
  if (!outGraph) return kParameterError;
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&] {
    *outGraph = (new AudioUnitGraph)->GetRef();
    return kNoError;
  });
}

OSStatus DisposeAUGraph(AUGraph ref) {
  const OSStatus status = Close(ref, true);
  if (status == kNoError) delete AudioUnitGraph::FromRef(ref);
  return status;
}

OSStatus AUGraphAddNode(AUGraph ref, const AudioComponentDescription* description, AUNode* outNode) {
  if (!description || !outNode || description->type == 0 || description->subtype == 0) return kParameterError;
  if (description->manufacturer == 0 && description->type != kComponentType_OutputUnit) return kParameterError;
  return LockedCall(ref, [&](AudioUnitGraph& graph) { return graph.NewNode(*description, *outNode); });
}

OSStatus AUGraphRemoveNode(AUGraph ref, AUNode node) {
  return LockedCall(ref, [&](AudioUnitGraph& graph) { return graph.RemoveNode(node); });
}

OSStatus AUGraphGetNodeCount(AUGraph ref, UInt32* outNumberNodes) {
  return LockedTell(ref, outNumberNodes, [](AudioUnitGraph& graph) { return graph.Nodes().size(); });
}

OSStatus AUGraphGetIndNode(AUGraph ref, UInt32 index, AUNode* outNode) {
  if (!outNode) return kParameterError;
  return LockedCall(ref, [&](AudioUnitGraph& graph) -> OSStatus {
    if (index >= graph.Nodes().size()) return kGraphError_NodeNotFound;
    *outNode = graph.Nodes()[index]->Node();
    return kNoError;
  });
}

OSStatus AUGraphNodeInfo(AUGraph ref, AUNode node, AudioComponentDescription* outDescription, AudioUnit* outUnit) {
  return LockedCall(ref, [&](AudioUnitGraph& graph) -> OSStatus {
    const AudioUnitNodeInfo* found = graph.FindNode(node);
    if (!found) return kParameterError;
    if (outDescription) *outDescription = found->Description();
    if (outUnit) *outUnit = found->Unit();
    return kNoError;
  });
}

OSStatus AUGraphConnectNodeInput(AUGraph ref, AUNode sourceNode, UInt32 sourceOutput, AUNode destinationNode,
                                 UInt32 destinationInput) {
  if (sourceNode == kNoNode) return kGraphError_NodeNotFound;
  return MakeEdit(ref, {.kind = GraphEdit::kConnect,
                        .wire = {.source = sourceNode,
                                 .sourceOutput = sourceOutput,
                                 .destination = destinationNode,
                                 .destinationInput = destinationInput}});
}

OSStatus AUGraphSetNodeInputCallback(AUGraph ref, AUNode destinationNode, UInt32 destinationInput,
                                     const AURenderCallbackRecord* inputCallback) {
  if (!inputCallback) return kParameterError;
  return MakeEdit(
      ref,
      {.kind = GraphEdit::kSetInputCallback,
       .wire = {.destination = destinationNode, .destinationInput = destinationInput, .callback = *inputCallback}});
}

OSStatus AUGraphDisconnectNodeInput(AUGraph ref, AUNode destinationNode, UInt32 destinationInput) {
  return MakeEdit(ref, {.kind = GraphEdit::kDisconnect,
                        .wire = {.destination = destinationNode, .destinationInput = destinationInput}});
}

OSStatus AUGraphClearConnections(AUGraph ref) { return MakeEdit(ref, {.kind = GraphEdit::kClearConnections}); }

OSStatus AUGraphGetNumberOfInteractions(AUGraph ref, UInt32* outNumberInteractions) {
  return LockedTell(ref, outNumberInteractions, [](AudioUnitGraph& graph) { return graph.Wires().size(); });
}

OSStatus AUGraphGetInteractionInfo(AUGraph ref, UInt32 index, AUNodeInteraction* outInteraction) {
  if (!outInteraction) return kParameterError;
  return LockedCall(ref, [&](AudioUnitGraph& graph) -> OSStatus {
    if (index >= graph.Wires().size()) return kParameterError;
    *outInteraction = graph.Wires()[index].AsInteraction();
    return kNoError;
  });
}

OSStatus AUGraphCountNodeInteractions(AUGraph ref, AUNode node, UInt32* outNumberInteractions) {
  if (node == 0) return kParameterError;
  return LockedTell(ref, outNumberInteractions, [node](AudioUnitGraph& graph) {
    return std::ranges::count_if(graph.Wires(), [node](const GraphWire& wire) { return wire.Touches(node); });
  });
}

OSStatus AUGraphGetNodeInteractions(AUGraph ref, AUNode node, UInt32* ioNumberInteractions,
                                    AUNodeInteraction* outInteractions) {
  if (node == 0 || !ioNumberInteractions || !outInteractions) return kParameterError;
  return LockedCall(ref, [&](AudioUnitGraph& graph) {
    const UInt32 room = *ioNumberInteractions;
    UInt32 count = 0;
    for (const GraphWire& wire : graph.Wires()) {
      if (wire.Touches(node) && count < room) outInteractions[count++] = wire.AsInteraction();
    }
    *ioNumberInteractions = count;
    return kNoError;
  });
}

OSStatus AUGraphUpdate(AUGraph ref, UInt8* outIsUpdated) {
  return Call(ref, [&](AudioUnitGraph& graph) {
    if (!outIsUpdated) return graph.UpdateAndWait();
    bool isUpdated;
    const OSStatus status = graph.Update(isUpdated);
    *outIsUpdated = isUpdated;
    return status;
  });
}

OSStatus AUGraphOpen(AUGraph ref) {
  return LockedCall(ref, [](AudioUnitGraph& graph) { return graph.Open(); });
}

OSStatus AUGraphClose(AUGraph ref) { return Close(ref, false); }

OSStatus AUGraphInitialize(AUGraph ref) {
  return LockedCall(ref, [](AudioUnitGraph& graph) { return graph.Initialize(); });
}

OSStatus AUGraphUninitialize(AUGraph ref) {
  return LockedCall(ref, [](AudioUnitGraph& graph) { return graph.Uninitialize(); });
}

OSStatus AUGraphStart(AUGraph ref) {
  return LockedCall(ref, [](AudioUnitGraph& graph) { return graph.Start(); });
}

OSStatus AUGraphStop(AUGraph ref) {
  return LockedCall(ref, [](AudioUnitGraph& graph) { return graph.Stop(); });
}

OSStatus AUGraphIsOpen(AUGraph ref, UInt8* outIsOpen) {
  return Tell(ref, outIsOpen, [](AudioUnitGraph& graph) { return graph.IsOpen(); });
}

OSStatus AUGraphIsInitialized(AUGraph ref, UInt8* outIsInitialized) {
  return Tell(ref, outIsInitialized, [](AudioUnitGraph& graph) { return graph.IsInitialized(); });
}

OSStatus AUGraphIsRunning(AUGraph ref, UInt8* outIsRunning) {
  return Tell(ref, outIsRunning, [](AudioUnitGraph& graph) { return graph.IsRunning(); });
}

OSStatus AUGraphGetCPULoad(AUGraph ref, Float32* outAverageLoad) {
  return Tell(ref, outAverageLoad, [](AudioUnitGraph& graph) { return static_cast<Float32>(graph.GetCPULoad()); });
}

OSStatus AUGraphGetMaxCPULoad(AUGraph ref, Float32* outMaximumLoad) {
  return Tell(ref, outMaximumLoad, [](AudioUnitGraph& graph) { return graph.TakeMaximumCPULoad(); });
}

OSStatus AUGraphAddRenderNotify(AUGraph ref, AURenderCallback procedure, void* clientData) {
  if (!procedure) return kParameterError;
  return Call(ref, [&](AudioUnitGraph& graph) {
    graph.AddRenderNotify({procedure, clientData});
    return kNoError;
  });
}

OSStatus AUGraphRemoveRenderNotify(AUGraph ref, AURenderCallback procedure, void* clientData) {
  return Call(ref, [&](AudioUnitGraph& graph) {
    graph.RemoveRenderNotify({procedure, clientData});
    return kNoError;
  });
}

void AUGraphRetain(AUGraph ref) {
  if (AudioUnitGraph* graph = AudioUnitGraph::FromRef(ref)) graph->Retain();
}

void AUGraphRelease(AUGraph ref) {
  if (AudioUnitGraph* graph = AudioUnitGraph::FromRef(ref)) graph->Release();
}

AUGraphUse::AUGraphUse(AUGraph graph) : mGraph(graph) {
  if (AudioUnitGraph* used = AudioUnitGraph::FromRef(mGraph)) used->BeginUse();
}

AUGraphUse::~AUGraphUse() {
  if (AudioUnitGraph* used = AudioUnitGraph::FromRef(mGraph)) used->EndUse();
}
