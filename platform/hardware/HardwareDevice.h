#pragma once

#include <functional>
#include <map>
#include <string>

#include "platform/hardware/DeviceCycles.h"
#include "platform/hardware/HardwarePropertyRow.h"
#include "platform/hardware/PropertyListeners.h"
#include "platform/threads/PriorityMutex.h"

/// A device with its streams and ports, whatever drives it.
class HardwareDevice {
 public:
  /// The lower half of the identifier is left for the streams and ports.
  HardwareDevice(AudioDeviceID id, std::string uid, std::unique_ptr<DeviceDriver> driver);
  HardwareDevice(const HardwareDevice&) = delete;
  HardwareDevice& operator=(const HardwareDevice&) = delete;

  AudioDeviceID ID() const { return mID; }
  const std::string& UID() const { return mUID; }
  DeviceDriver& Driver() { return *mDriver; }
  static AudioDeviceID DeviceOf(HardwareObject object) { return object & 0xFFFF0000; }

  HardwareObject StreamID(HardwareScope scope, size_t index) const;
  HardwareObject PortID(HardwarePort port) const;
  /// The numbers of such ports.
  QLRef CopyPortObjects(const std::vector<HardwarePort>& ports) const;

  /// Of the device, or one of its streams or ports.
  OSStatus GetProperty(HardwareObject object, const AudioObjectPropertyAddress& address, PropertyReply& reply) const;
  OSStatus SetProperty(HardwareObject object, const AudioObjectPropertyAddress& address, const PropertyValue& value);

  DeviceSetup Setup() const;
  /// Changes what the function changes, if the device can be so, and tells the listeners.
  OSStatus Change(const std::function<void(DeviceSetup&)>& edit);
  void ChangeVolume(Float32 volume);
  void TellOverload() { mChanges->Post(kChanged_Overload); }

  OSStatus CreateProcedure(DeviceProcedure procedure, void* clientData, DeviceProcedureID& id);
  OSStatus DestroyProcedure(DeviceProcedureID id);
  OSStatus Start(DeviceProcedureID id);
  OSStatus Stop(DeviceProcedureID id);
  /// Whoever started it.
  void Stop() { mCycles.Stop(); }
  bool IsRunning() const { return mCycles.IsRunning(); }
  void WaitForCycle() const { mCycles.WaitForCycle(); }

  OSStatus GetCurrentTime(AudioTimeStamp& time) const;
  OSStatus TranslateTime(const AudioTimeStamp& in, AudioTimeStamp& out) const;
  OSStatus GetNearestStartTime(AudioTimeStamp& time) const;

 private:
  using Self = HardwareDevice;

  // Getters run under the lock.
  OSStatus GetUID(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetSampleRate(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetStreams(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetStereoChannels(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetChannelLayout(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetBufferFrames(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetBufferFramesRange(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetSafetyOffset(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetLatency(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetIsRunning(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetActivePorts(UInt32 scope, PropertyReply& reply) const;
  OSStatus GetEnabledInputChannels(UInt32 scope, PropertyReply& reply) const;
  template <UInt32 selector>
  OSStatus GetHostValue(UInt32 scope, PropertyReply& reply) const;

  OSStatus SetSampleRate(const PropertyValue& value);
  OSStatus SetBufferFrames(const PropertyValue& value);
  OSStatus SetStreamFormat(const PropertyValue& value);
  OSStatus SetEnabledInputChannels(const PropertyValue& value);
  OSStatus SetIsRecorded(const PropertyValue& value);
  OSStatus SilenceOutput(const PropertyValue& value);
  OSStatus AddOutputTap(const PropertyValue& value);
  OSStatus RemoveOutputTap(const PropertyValue& value);
  OSStatus SetVolumeHandler(const PropertyValue& value);
  template <UInt32 selector>
  OSStatus KeepHostValue(const PropertyValue& value);

  const DeviceSetup::Direction& In(UInt32 scope) const {
    return scope == kHardwareScope_Input ? mSetup.input : mSetup.output;
  }
  void MakeBuffers();
  void PublishPlan();

  static const HardwarePropertyRow<HardwareDevice> kProperties[];

  const AudioDeviceID mID;
  const std::string mUID;
  const std::unique_ptr<DeviceDriver> mDriver;
  const std::shared_ptr<HardwareChanges> mChanges;

  // Held for moments only: a device's thread may ask for properties and stop the device.
  mutable PriorityMutex mMutex;
  DeviceSetup mSetup;
  std::shared_ptr<CycleBuffers> mInputBuffers;
  std::shared_ptr<CycleBuffers> mOutputBuffers;
  DeviceProcedure mProcedure = nullptr;
  void* mClientData = nullptr;
  DeviceProcedureID mProcedureID = 0;
  DeviceProcedureID mLastProcedureID = 0;
  std::vector<OutputTap> mTaps;
  VolumeHandler mVolumeHandler = {};
  std::map<UInt32, std::vector<std::byte>> mHostValues;  // by selector

  DeviceCycles mCycles;  // ends before all that its thread uses
};
