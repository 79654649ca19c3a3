#pragma once

#include "server/engine/AQIONode.h"
#include "server/engine/AQMEIOUnit.h"
#include "server/engine/DeviceTimeTracker.h"

/// Whether coded AC-3 has to pass for linear PCM here, since no component knows it.
bool TreatCAC3AsPCM();

/// The node that does not mix: the packets of its one player go to a digital output as they are.
class AQAC3IONode final : public AQIONode, public AQMEIOClient {
 public:
  /// A device or one of the stand-ins for the default ones. Throws when there is none.
  explicit AQAC3IONode(UInt32 deviceID);
  ~AQAC3IONode() override;

  UInt32 GetRealAudioDeviceID() const override { return mIOUnit->GetAudioDeviceID(); }
  QLStringRef CopyAudioDeviceUID() override;
  UInt32 GetDeviceNumberChannels(bool input) const override { return mIOUnit->GetTotalChannelCount(input); }
  UInt32 GetBitDepth(bool input) const override;
  void SetBitDepth(bool, UInt32) override {}
  bool FreewheelingDisabled() override { return false; }
  bool CanDo(bool input) const override { return !input && GetDeviceNumberChannels(false) != 0; }

  OSStatus AddIOClient(AQIONodeClient& client) override;
  void RemoveIOClient(AQIONodeClient& client) override;
  OSStatus AddRunningClient(AQIONodeClient& client, bool waitForFirstCycle) override;
  void RemoveRunningClient(AQIONodeClient& client, bool awaitCycle) override;
  bool AwaitIOCycle(bool oneCycleTimeout) override;
  void StopFreewheeling() override {}
  OSStatus SilenceOutput(int processID, UInt32 silence) override;
  void RestartIOFollowingRouteChange() override;

  OSStatus SetParameters(AQIONodeClient&, const XAudioTimeStamp*, int, const UInt32*, const Float32*) override;
  OSStatus ClearScheduledParameters(AQIONodeClient&) override { return 0; }
  OSStatus GetParameters(AQIONodeClient&, int, const UInt32*, Float32*) override;

  bool IsOwnerOfAudioObject(UInt32 object) override { return mIOUnit->IsOwnerOfAudioObject(object); }
  OSStatus SetAudioObjectProperty(UInt32 object, const AudioObjectPropertyAddress& address, UInt32 qualifierSize,
                                  const void* qualifier, UInt32 size, const void* data) override {
    return mIOUnit->SetAudioObjectProperty(object, address, qualifierSize, qualifier, size, data);
  }
  OSStatus GetAudioObjectProperty(UInt32 object, const AudioObjectPropertyAddress& address, UInt32 qualifierSize,
                                  const void* qualifier, UInt32& ioSize, void* outData) override {
    return mIOUnit->GetAudioObjectProperty(object, address, qualifierSize, qualifier, ioSize, outData);
  }
  OSStatus GetAudioObjectPropertySize(UInt32 object, const AudioObjectPropertyAddress& address, UInt32 qualifierSize,
                                      const void* qualifier, UInt32& outSize) override {
    return mIOUnit->GetAudioObjectPropertySize(object, address, qualifierSize, qualifier, outSize);
  }

  OSStatus DeviceGetCurrentTime(AudioTimeStamp& outTime) override { return mIOUnit->GetDeviceCurrentTime(outTime); }
  OSStatus DeviceTranslateTime(const AudioTimeStamp& time, AudioTimeStamp& ioTime) override {
    return mIOUnit->TranslateTime(time, ioTime);
  }
  OSStatus DeviceGetNearestStartTime(AudioTimeStamp& ioTime, UInt32 flags) override;
  HvListenerProxy* GetListenerProxy() override { return &mIOUnit->GetListenerProxy(); }

  UInt32 IO_PerformOutput(UInt32 frames, AudioBufferList& buffers, const AudioTimeStamp& time) override;
  void IO_PerformInput(UInt32, const AudioBufferList&, const AudioTimeStamp&) override {}
  void IO_AdaptToDevice(UInt32 generation) override;

 private:
  HvStreamBasicDescription DetermineClientIOFormat() const;

  const std::shared_ptr<AQMEIOUnit> mIOUnit;
  DeviceTimeTracker mTracker;
  std::atomic<AQIONodeClient*> mClient{nullptr};
};
