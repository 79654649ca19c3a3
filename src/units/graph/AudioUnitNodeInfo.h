#pragma once

#include "Sonorix/AUGraph.h"

/// A node of a graph: a description and, while the node is open, the unit that it stands for.
class AudioUnitNodeInfo {
 public:
  AudioUnitNodeInfo(AUNode node, const AudioComponentDescription& description)
      : mNode(node), mDescription(description) {}
  ~AudioUnitNodeInfo() { Close(); }
  AudioUnitNodeInfo(const AudioUnitNodeInfo&) = delete;
  AudioUnitNodeInfo& operator=(const AudioUnitNodeInfo&) = delete;

  OSStatus Open();
  OSStatus Close();
  /// Does nothing when the unit is initialized.
  OSStatus Initialize();
  OSStatus Uninitialize();

  AUNode Node() const { return mNode; }
  const AudioComponentDescription& Description() const { return mDescription; }
  AudioUnit Unit() const { return mUnit; }
  bool IsInitialized() const { return mIsInitialized; }

  bool IsOutput() const { return mDescription.type == kComponentType_OutputUnit; }
  /// Taps work without being wired.
  bool IsTap() const { return mDescription.manufacturer == SONORIX_4CC("tap!"); }

 private:
  const AUNode mNode;
  const AudioComponentDescription mDescription;
  AudioUnit mUnit = nullptr;
  bool mIsInitialized = false;
};
