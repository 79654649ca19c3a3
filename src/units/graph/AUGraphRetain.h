#pragma once

#include "Sonorix/AUGraph.h"

/// A graph that others hold cannot be disposed of. References to no graph do nothing.
void AUGraphRetain(AUGraph graph);
void AUGraphRelease(AUGraph graph);

/// While it lives, the graph disposes of no unit, whatever other threads ask of it.
class AUGraphUse {
 public:
  explicit AUGraphUse(AUGraph graph);
  ~AUGraphUse();
  AUGraphUse(const AUGraphUse&) = delete;
  AUGraphUse& operator=(const AUGraphUse&) = delete;

 private:
  const AUGraph mGraph;
};
