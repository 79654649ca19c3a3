#pragma once

#include "server/engine/AQIONode.h"

/// Keeps another device running along with one, where both end in the same hardware. Plays nothing.
class PellAQIONodeClient final : public AQIONodeClient {
 public:
  PellAQIONodeClient(UInt32 topologyFlags, AQIONode& node)
      : AQIONodeClient(0, false), mFlags(topologyFlags), mNode(node) {
    node.AddIOClient(*this);
  }
  ~PellAQIONodeClient() override { mNode.RemoveIOClient(*this); }

  OSStatus Start() { return mNode.AddRunningClient(*this, false); }
  void Stop() { mNode.RemoveRunningClient(*this, false); }

  HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription& deviceFormat, bool) override {
    return deviceFormat;
  }
  const HvAudioChannelLayout& GetChannelLayout() const override { return mLayout; }
  UInt32 GetTopologyFlags() const override { return mFlags; }
  void HardwareFormatChanged(UInt32, UInt32) override {
    const bool wasRunning = isRunning;
    mNode.RemoveAndReAddIOClient(*this);
    if (wasRunning) Start();
  }
  void ApplyParameters(AQIONode*) override {}
  char* AQIONodeClientDescription(char* buffer, UInt32 size) const override {
    std::snprintf(buffer, size, "<PellAQIONodeClient@%p>", static_cast<const void*>(this));
    return buffer;
  }

 private:
  const UInt32 mFlags;
  AQIONode& mNode;
  const HvAudioChannelLayout mLayout;
};
