#pragma once

#include "Sonorix/AUGraph.h"

/// The first node of a component type, or an error when there is none.
OSStatus FindGraphNode(AUGraph graph, OSType componentType, AUNode& outNode);

/// The graph that plays a sequence: the application's, or one that the sequence made for itself.
class SequenceGraph {
 public:
  SequenceGraph() = default;
  ~SequenceGraph();
  SequenceGraph(const SequenceGraph&) = delete;
  SequenceGraph& operator=(const SequenceGraph&) = delete;

  AUGraph Get() const { return mGraph; }
  /// Takes the place of another graph, which is stopped or, if it was made here, disposed of.
  void Set(AUGraph graph);
  /// A sampler, a dynamics processor and the output, unless there is a graph. False when it cannot be made.
  bool MakeDefault();
  bool IsDefault() const { return mIsDefault; }

 private:
  void LetGo();

  AUGraph mGraph = nullptr;
  bool mIsDefault = false;
};
