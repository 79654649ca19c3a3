#pragma once

#include <atomic>
#include <optional>
#include <utility>

#include "Sonorix/AUGraph.h"
#include "units/framework/AUBase.h"

/// A node of a graph: a description and, while the node is open, the unit that it stands for.
class AudioUnitNodeInfo {
 public:
  AudioUnitNodeInfo(AUNode node, const AudioComponentDescription& description)
      : mNode(node), mDescription(description) {}
  ~AudioUnitNodeInfo() {
    if (mUnit) AudioComponentInstanceDispose(TakeUnit());
  }
  AudioUnitNodeInfo(const AudioUnitNodeInfo&) = delete;
  AudioUnitNodeInfo& operator=(const AudioUnitNodeInfo&) = delete;

  OSStatus Open();
  /// The caller disposes of it.
  AudioUnit TakeUnit() {
    mIsInitialized = false;
    return std::exchange(mUnit, nullptr);
  }
  /// Does nothing when the unit is initialized.
  OSStatus Initialize();
  OSStatus Uninitialize();

  /// For a render that changes the unit: keeps other threads' calls away from it until EndTurn, or is false at once.
  bool TryTurn(AUBase::Changes& outChanges);
  void EndTurn() { mTurn.reset(); }
  /// Whether this thread is rendering the unit.
  bool IsInsideRender() const;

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
  std::atomic<bool> mIsInitialized{false};
  std::optional<AUBase::Turn> mTurn;
};
