#include "music/SequenceGraph.h"

#include <utility>

#include "units/graph/AUGraphRetain.h"
#include "utility/Status.h"

namespace {

OSStatus FillDefaultGraph(AUGraph graph) {
  constexpr AudioComponentDescription kSampler{kComponentType_MusicDevice, FourCC("samp"),
                                               kComponentManufacturer_Quorvel};
  constexpr AudioComponentDescription kOutput{kComponentType_OutputUnit, FourCC("rioc"),
                                              kComponentManufacturer_Quorvel};
  constexpr AudioComponentDescription kDynamics{kComponentType_EffectUnit, kUnitSubtype_DynamicsProcessor,
                                                kComponentManufacturer_Quorvel};
  AUNode sampler;
  AUNode output;
  AUNode dynamics;
  OSStatus status = AUGraphAddNode(graph, &kSampler, &sampler);
  if (status == kNoError) status = AUGraphAddNode(graph, &kOutput, &output);
  if (status == kNoError) status = AUGraphAddNode(graph, &kDynamics, &dynamics);
  if (status == kNoError) status = AUGraphConnectNodeInput(graph, sampler, 0, dynamics, 0);
  if (status == kNoError) status = AUGraphConnectNodeInput(graph, dynamics, 0, output, 0);
  return status;
}

}  // namespace

OSStatus FindGraphNode(AUGraph graph, OSType componentType, AUNode& outNode) {
  UInt32 count = 0;
  OSStatus status = AUGraphGetNodeCount(graph, &count);
  for (UInt32 i = 0; i < count && status == kNoError; ++i) {
    AUNode node;
    AudioComponentDescription description;
    status = AUGraphGetIndNode(graph, i, &node);
    if (status == kNoError) status = AUGraphNodeInfo(graph, node, &description, nullptr);
    if (status == kNoError && description.type == componentType) {
      outNode = node;
      return kNoError;
    }
  }
  return status != kNoError ? status : OSStatus{kGraphError_NodeNotFound};
}

SequenceGraph::~SequenceGraph() { LetGo(); }

void SequenceGraph::LetGo() {
  AUGraphRelease(mGraph);
  if (mIsDefault) DisposeAUGraph(mGraph);
  mGraph = nullptr;
  mIsDefault = false;
}

void SequenceGraph::Set(AUGraph graph) {
  if (graph == mGraph && mIsDefault) return;
  if (graph) {
    UInt32 count;
    ThrowIfError(AUGraphGetNodeCount(graph, &count));  // it may be gone
  }
  if (mGraph && !mIsDefault) ThrowIfError(AUGraphStop(mGraph));
  AUGraphRetain(graph);  // first, as it may be the same
  LetGo();
  mGraph = graph;
}

bool SequenceGraph::MakeDefault() {
  if (mGraph) return true;
  AUGraph graph;
  if (NewAUGraph(&graph) != kNoError) return false;
  if (FillDefaultGraph(graph) != kNoError) {
    DisposeAUGraph(graph);
    return false;
  }
  AUGraphRetain(graph);
  mGraph = graph;
  mIsDefault = true;
  return true;
}
