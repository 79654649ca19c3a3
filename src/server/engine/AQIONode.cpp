#include "server/engine/AQIONode.h"

#include "Sonorix/AudioQueue.h"
#include "platform/hardware/AudioHardware.h"
#include "utility/Status.h"

namespace {

/// A number of the node's own device; what was given when it cannot be read.
UInt32 DeviceNumber(AQIONode& node, HardwareProperty selector, UInt32 scope, UInt32 otherwise) {
  UInt32 value = otherwise;
  UInt32 size = sizeof value;
  const OSStatus status =
      node.GetAudioObjectProperty(0, {selector, scope, kHardwareElement_Whole}, 0, nullptr, size, &value);
  return status == kNoError ? value : otherwise;
}

}  // namespace

OSStatus AQIONode::RemoveAndReAddIOClient(AQIONodeClient& client) {
  RemoveIOClient(client);
  return AddIOClient(client);
}

OSStatus AQIONode::RenegotiateIOFormat(AQIONodeClient& client, bool& outChanged) {
  outChanged = true;
  return RemoveAndReAddIOClient(client);
}

void AQIONode::CheckSystemDeviceChange(UInt32) {}

OSStatus AQIONode::IsProcessingFeatureEnabled(AQIONodeClient&, EProcessorID, UInt32&) {
  return kQueueError_ProcessorNotSupported;
}

OSStatus AQIONode::SetProcessingFeatureEnabled(AQIONodeClient&, EProcessorID, bool) {
  return kQueueError_ProcessorNotSupported;
}

OSStatus AQIONode::ResetProcessors(AQIONodeClient&) { return kQueueError_ProcessorNotSupported; }

OSStatus AQIONode::AccessProcessorProperty(AQIONodeClient&, EProcessorID, UInt32, bool, UInt32&, void*) {
  return kUnimplementedError;
}

OSStatus AQIONode::GetTimeCompressionRange(AQIONodeClient&, AudioValueRange&) {
  return kQueueError_ProcessorNotSupported;
}

void AQIONode::SRCQualityChanged(AQIONodeClient&) {}

OSStatus AQIONode::SetChannelMap(QLDataRef) { return kUnimplementedError; }

UInt32 AQIONode::GetIOCycleSizeFrames() {
  constexpr UInt32 kUsualFrames = 512;
  return DeviceNumber(*this, kDevice_BufferFrames, kHardwareScope_Global, kUsualFrames);
}

UInt32 AQIONode::GetOutputLatencySamples() {
  return GetIOCycleSizeFrames() + DeviceNumber(*this, kDevice_SafetyOffset, kHardwareScope_Output, 0) +
         DeviceNumber(*this, kDevice_Latency, kHardwareScope_Output, 0);
}
