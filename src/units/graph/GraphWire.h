#pragma once

#include "Sonorix/AUGraph.h"

constexpr AUNode kNoNode = -1;

/// What feeds an input of a node: an output of another one, or a callback.
struct GraphWire {
  AUNode source = kNoNode;  // none: the callback
  UInt32 sourceOutput = 0;
  AUNode destination = kNoNode;
  UInt32 destinationInput = 0;
  AURenderCallbackRecord callback{};

  bool IsConnection() const { return source != kNoNode; }
  bool Feeds(AUNode node, UInt32 input) const { return destination == node && destinationInput == input; }
  bool Touches(AUNode node) const { return destination == node || (IsConnection() && source == node); }
  /// An input has one source, and an output feeds one input.
  bool IsInTheWayOf(const GraphWire& other) const {
    return Feeds(other.destination, other.destinationInput) ||
           (IsConnection() && source == other.source && sourceOutput == other.sourceOutput);
  }

  AUNodeInteraction AsInteraction() const;
};

/// A change of a graph that may have to wait for its render thread.
struct GraphEdit {
  enum Kind { kConnect, kDisconnect, kClearConnections, kRemoveNode, kSetInputCallback };

  Kind kind;
  GraphWire wire;            // kDisconnect uses the destination only
  AUNode removed = kNoNode;  // kRemoveNode
};
