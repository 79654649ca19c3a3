#pragma once

#include "Sonorix/AUGraph.h"

/// A graph that others hold cannot be disposed of. References to no graph do nothing.
void AUGraphRetain(AUGraph graph);
void AUGraphRelease(AUGraph graph);
