#include "Sonorix/AudioQueue.h"
#include "server/engine/AQMEDevice.h"
#include "server/engine/HardwareValue.h"
#include "server/engine/VoicePath.h"

namespace {

/// Calls the function with a player's channel or a recorder's dispatcher.
template <class Function>
OSStatus WithTarget(MixerChannel* channel, BaseInputDispatcher* dispatcher, Function&& function) {
  return channel ? function(*channel) : dispatcher ? function(*dispatcher) : OSStatus{kQueueError_NoParameterTarget};
}

}  // namespace

// Parameters and processors

BaseInputDispatcher* AQMEDevice::DispatcherOf(const AQIONodeClient& client) const {
  return client.isAdded && client.isInput ? mInputManager.Dispatcher(client) : nullptr;
}

OSStatus AQMEDevice::SetParameters(AQIONodeClient& client, const XAudioTimeStamp* when, int count, const UInt32* ids,
                                   const Float32* values) {
  const auto setAll = [&](auto&& set) {
    for (int i = 0; i < count; ++i) {
      if (const OSStatus status = set(ids[i], values[i])) return status;
    }
    return OSStatus{kNoError};
  };
  if (mIOUnit->Gate().IsInsideRender()) {
    MixerChannel* const channel = mChannelInCall;
    if (!channel || &channel->Client() != &client || when) return kQueueError_NoParameterTarget;
    return setAll([&](UInt32 id, Float32 value) { return channel->SetParameterInCycle(id, value); });
  }
  const HvMutex::Locker lock(Mutex());
  if (BaseInputDispatcher* const dispatcher = DispatcherOf(client)) {
    return dispatcher->SetParameters(when, count, ids, values);
  }
  MixerChannel* const channel = ChannelOf(client);
  if (!channel && mVoicePath && !when) {
    return setAll([&](UInt32 id, Float32 value) { return mVoicePath->SetOutputParameter(client, id, value); });
  }
  if (!channel) return kQueueError_NoParameterTarget;
  if (when && when->flags != 0) return channel->ScheduleParameters(*when, count, ids, values);
  return setAll([&](UInt32 id, Float32 value) { return channel->SetParameter(id, value); });
}

OSStatus AQMEDevice::ClearScheduledParameters(AQIONodeClient& client) {
  const HvMutex::Locker lock(Mutex());
  if (BaseInputDispatcher* const dispatcher = DispatcherOf(client)) return dispatcher->ClearScheduledParameters();
  MixerChannel* const channel = ChannelOf(client);
  if (!channel) return kQueueError_NoParameterTarget;
  channel->ClearScheduledParameters();
  return kNoError;
}

OSStatus AQMEDevice::GetParameters(AQIONodeClient& client, int count, const UInt32* ids, Float32* outValues) {
  const HvMutex::Locker lock(Mutex());
  if (BaseInputDispatcher* const dispatcher = DispatcherOf(client)) {
    return dispatcher->GetParameters(count, ids, outValues);
  }
  return ChannelOf(client) ? OSStatus{kUnimplementedError} : OSStatus{kQueueError_NoParameterTarget};
}

OSStatus AQMEDevice::IsProcessingFeatureEnabled(AQIONodeClient& client, EProcessorID processor, UInt32& outEnabled) {
  const HvMutex::Locker lock(Mutex());
  outEnabled = 0;
  if (BaseInputDispatcher* const dispatcher = DispatcherOf(client)) {
    return dispatcher->IsProcessorEnabled(processor, outEnabled);
  }
  MixerChannel* const channel = ChannelOf(client);
  if (!channel) return kQueueError_NoParameterTarget;
  if (!MixerChannel::IsProcessor(processor)) return kQueueError_ProcessorNotSupported;
  outEnabled = channel->HasProcessor(processor);
  return kNoError;
}

OSStatus AQMEDevice::SetProcessingFeatureEnabled(AQIONodeClient& client, EProcessorID processor, bool enabled) {
  const HvMutex::Locker lock(Mutex());
  const OSStatus status = WithTarget(ChannelOf(client), DispatcherOf(client),
                                     [&](auto& target) { return target.EnableProcessor(processor, enabled); });
  EvaluateGraphForOptimizations();
  return status;
}

OSStatus AQMEDevice::AccessProcessorProperty(AQIONodeClient& client, EProcessorID processor, UInt32 propertyID,
                                             bool set, UInt32& ioSize, void* ioData) {
  const HvMutex::Locker lock(Mutex());
  const OSStatus status = WithTarget(ChannelOf(client), DispatcherOf(client), [&](auto& target) {
    return target.AccessProcessorProperty(processor, propertyID, set, ioSize, ioData);
  });
  if (set) EvaluateGraphForOptimizations();
  return status;
}

OSStatus AQMEDevice::ResetProcessors(AQIONodeClient& client) {
  const HvMutex::Locker lock(Mutex());
  MixerChannel* const channel = ChannelOf(client);
  return channel ? channel->ResetProcessors() : OSStatus{kQueueError_NoParameterTarget};
}

OSStatus AQMEDevice::GetTimeCompressionRange(AQIONodeClient& client, AudioValueRange& outRange) {
  const HvMutex::Locker lock(Mutex());
  const MixerChannel* const channel = ChannelOf(client);
  return channel ? channel->GetTimeCompressionRange(outRange) : OSStatus{kQueueError_NoParameterTarget};
}

/// Players leave the conversion to the graphs, which always do their best.
void AQMEDevice::SRCQualityChanged(AQIONodeClient& client) {
  const HvMutex::Locker lock(Mutex());
  if (BaseInputDispatcher* const dispatcher = DispatcherOf(client)) dispatcher->SRCQualityChanged();
}

void AQMEDevice::Reset() {
  const HvMutex::Locker lock(Mutex());
  for (const auto& graph : mGraphs) graph->Reset();
}

// Properties of the hardware

UInt32 AQMEDevice::GetBitDepth(bool input) const {
  const HvMutex::Locker lock(Mutex());
  if (mBitDepth != 0) return mBitDepth > 23 ? 32 : 16;
  HvStreamBasicDescription format;
  mIOUnit->GetIOFormat(input, kStream_Main, format, nullptr);
  return format.bitsPerChannel;
}

void AQMEDevice::SetBitDepth(bool input, UInt32 bits) {
  const HvMutex::Locker lock(Mutex());
  if (input || bits == mBitDepth) return;
  mBitDepth = bits;
  IO_AdaptToDevice(0);
}

QLStringRef AQMEDevice::CopyAudioDeviceUID() {
  QLStringRef uid = nullptr;
  GetHardwareValue(GetRealAudioDeviceID(), kDevice_UID, uid);
  return uid;
}

/// Without the lock, which whoever waits for a cycle holds.
bool AQMEDevice::IsOwnerOfAudioObject(UInt32 object) { return mIOUnit->IsOwnerOfAudioObject(object); }

OSStatus AQMEDevice::SetAudioObjectProperty(UInt32 object, const AudioObjectPropertyAddress& address,
                                            UInt32 qualifierSize, const void* qualifier, UInt32 size,
                                            const void* data) {
  const auto write = [&] {
    return mIOUnit->SetAudioObjectProperty(object, address, qualifierSize, qualifier, size, data);
  };
  // Whoever waits for a cycle has the lock, and the cycle may wait for this change.
  if (AQMEIOUnit::CountWaitingThreads() > 0 && address.selector != kDevice_VoiceBufferFrames) return write();

  const HvMutex::Locker lock(Mutex());
  switch (address.selector) {
    case kDevice_HostFormat:
    case kDevice_HostContext:
    case kStream_Format:
      StopFreewheeling();
      break;
    case kDevice_BufferFrames:
    case kDevice_VoiceBufferFrames: {
      UInt32 frames = 0, wanted = 0;
      if (size < sizeof wanted || !data) return kParameterError;
      std::memcpy(&wanted, data, sizeof wanted);
      if (GetHardwareValue(GetRealAudioDeviceID(), kDevice_BufferFrames, frames) && frames == wanted) return kNoError;
      break;
    }
    default:
      break;
  }
  const OSStatus status = write();
  if (address.selector == kDevice_VoiceBufferFrames && mVoicePath) mVoicePath->AdaptToDevice();
  return status;
}

OSStatus AQMEDevice::GetAudioObjectProperty(UInt32 object, const AudioObjectPropertyAddress& address,
                                            UInt32 qualifierSize, const void* qualifier, UInt32& ioSize,
                                            void* outData) {
  const HvMutex::Locker lock(Mutex());
  return mIOUnit->GetAudioObjectProperty(object, address, qualifierSize, qualifier, ioSize, outData);
}

OSStatus AQMEDevice::GetAudioObjectPropertySize(UInt32 object, const AudioObjectPropertyAddress& address,
                                                UInt32 qualifierSize, const void* qualifier, UInt32& outSize) {
  const HvMutex::Locker lock(Mutex());
  return mIOUnit->GetAudioObjectPropertySize(object, address, qualifierSize, qualifier, outSize);
}

void AQMEDevice::DebugPrint(FILE* file) {
  const HvMutex::Locker lock(Mutex());
  std::fprintf(file, "AQMEDevice @ %p: device 0x%x, %g Hz, %d running\n", static_cast<void*>(this), mDeviceID,
               mDeviceSampleRate.load(), static_cast<int>(mRunningClients));
  mIOUnit->DebugPrint(file);
  for (const auto& graph : mGraphs) graph->DebugPrint(file);
  mInputManager.DebugPrint(file);
}
