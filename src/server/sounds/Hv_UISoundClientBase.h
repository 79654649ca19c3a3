#pragma once

#include "Sonorix/UISound.h"
#include "server/engine/AQIONode.h"
#include "utility/HvMutex.h"

/// A system sound's place at the engine's node for system sounds. By itself it is silent and keeps the output running.
///
/// The node's lock guards it: the node holds it when it calls, and so do the calls of other threads.
class Hv_UISoundClientBase : public AQIONodeClient {
 public:
  /// A sample rate of 0 is the device's.
  Hv_UISoundClientBase(Float64 sampleRate, UInt32 channels);
  ~Hv_UISoundClientBase() override { LeaveNode(); }

  /// Comes first. Throws when the sound cannot be played.
  void JoinNode();

  /// Busy becomes true when it was playing or cannot play.
  virtual void StartPlaying(bool loop, Float32 volume, UInt32 flags, bool& outBusy);
  virtual void StopPlaying(bool now);
  virtual void PlayFinished() {}
  /// Has it glide to silence and then end like a sound that is over. False when nothing is heard of it.
  virtual bool FadeOut() { return false; }

  HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription&, bool) override {
    return mProposedIOFormat;
  }
  const HvAudioChannelLayout& GetChannelLayout() const override { return mLayout; }
  UInt32 GetTopologyFlags() const override { return kTopology_FollowsSystemDevice; }
  void HardwareFormatChanged(UInt32, UInt32) override {}
  void SystemDeviceChanged() override;
  void ApplyParameters(AQIONode*) override {}
  char* AQIONodeClientDescription(char* buffer, UInt32 size) const override;

 protected:
  /// From the sound's format to ioFormat, which is new.
  virtual OSStatus BuildAudioConverter() { return kNoError; }

  /// The sound cannot go on, and no cycle comes that would end it.
  virtual void OutputLost() { mIsPlaying = false; }

  /// Calls function(node) with the lock of the node that the client is at. False when there is none.
  template <class Function>
  bool WithNode(Function&& function) {
    while (AQIONode* const node = mNode) {
      const HvMutex::Locker lock(LockOf(*node));
      if (node != mNode) continue;  // the device for system sounds changed just now
      function(*node);
      return true;
    }
    return false;
  }
  /// Classes with parts of their own call this first in their destructors: afterwards the node does not call.
  void LeaveNode();
  /// False when the device does not start.
  bool Run(AQIONode& node);

  std::atomic<bool> mIsPlaying{false};

 private:
  static HvMutex* LockOf(AQIONode& node);
  OSStatus Enter(AQIONode& node);

  HvStreamBasicDescription mProposedIOFormat;
  const HvAudioChannelLayout mLayout;
  std::atomic<AQIONode*> mNode{nullptr};  // one that always stays: see AQIONodeManager
};

/// The same for a renderer. False for null.
bool UISoundFadeOut(UISoundRendererRef renderer);
