#pragma once

#include <atomic>

#include "Sonorix/AudioUnit.h"
#include "platform/runtime/QLRef.h"
#include "server/engine/AQIONodeClient.h"

class HvListenerProxy;
struct AudioObjectPropertyAddress;

/// Names a processing stage of a client's chain or of a recorder's dispatcher, which define the values.
using EProcessorID = UInt32;

/// One device as players and recorders see it: a piece of hardware, the default output, or a program that renders
/// without hardware.
///
/// A client's life: AddIOClient (which decides its format), AddRunningClient, RemoveRunningClient, RemoveIOClient.
/// After RemoveIOClient, and after RemoveRunningClient with waiting, no call into the client is in progress.
class AQIONode {
 public:
  explicit AQIONode(UInt32 deviceID) : mDeviceID(deviceID) {}
  virtual ~AQIONode() = default;
  AQIONode(const AQIONode&) = delete;
  AQIONode& operator=(const AQIONode&) = delete;

  /// A device of the hardware layer, or one of the stand-ins for the default devices.
  UInt32 GetDeviceID() const { return mDeviceID; }
  /// The device of the hardware layer that is in use now.
  virtual UInt32 GetRealAudioDeviceID() const = 0;
  virtual QLStringRef CopyAudioDeviceUID() = 0;
  /// 0 until the node has adapted to its device.
  virtual Float64 GetDeviceSampleRate() const { return mDeviceSampleRate; }
  virtual UInt32 GetDeviceNumberChannels(bool input) const = 0;
  virtual UInt32 GetBitDepth(bool input) const = 0;
  virtual void SetBitDepth(bool input, UInt32 bits) = 0;
  virtual bool FreewheelingDisabled() = 0;
  virtual bool CanDo(bool input) const = 0;

  virtual OSStatus AddIOClient(AQIONodeClient& client) = 0;
  virtual void RemoveIOClient(AQIONodeClient& client) = 0;
  virtual OSStatus RemoveAndReAddIOClient(AQIONodeClient& client);
  /// The client's wishes have changed.
  virtual OSStatus RenegotiateIOFormat(AQIONodeClient& client, bool& outChanged);
  virtual void CheckSystemDeviceChange(UInt32 systemSoundsDevice);

  virtual OSStatus AddRunningClient(AQIONodeClient& client, bool waitForFirstCycle) = 0;
  /// With waiting, a player fades out before.
  virtual void RemoveRunningClient(AQIONodeClient& client, bool awaitCycle) = 0;
  /// Gives up the node's lock meanwhile.
  virtual bool AwaitIOCycle(bool oneCycleTimeout) = 0;

  /// Has a running player fade out, or in again. It goes on giving its frames, and nobody waits.
  virtual void SetSilent(AQIONodeClient&, bool) {}
  /// Returns when a player that is fading out is not heard any more. Gives up the node's lock meanwhile.
  virtual void AwaitSilence(AQIONodeClient&) {}

  /// Whether calls would wait for another thread's, which may be starting the device.
  virtual bool IsBusy() { return false; }

  /// Stops a device that runs on although nobody plays.
  virtual void StopFreewheeling() = 0;
  virtual OSStatus SilenceOutput(int processID, UInt32 silence) = 0;
  virtual void BalanceChanged() {}
  virtual void RestartIOFollowingRouteChange() = 0;

  virtual OSStatus IsProcessingFeatureEnabled(AQIONodeClient& client, EProcessorID processor, UInt32& outEnabled);
  virtual OSStatus SetProcessingFeatureEnabled(AQIONodeClient& client, EProcessorID processor, bool enabled);
  virtual OSStatus ResetProcessors(AQIONodeClient& client);
  virtual OSStatus AccessProcessorProperty(AQIONodeClient& client, EProcessorID processor, UInt32 propertyID, bool set,
                                           UInt32& ioSize, void* ioData);
  virtual OSStatus GetTimeCompressionRange(AQIONodeClient& client, AudioValueRange& outRange);
  virtual void SRCQualityChanged(AQIONodeClient& client);

  /// At a time of the client's own timeline, or at once without one.
  virtual OSStatus SetParameters(AQIONodeClient& client, const XAudioTimeStamp* when, int count, const UInt32* ids,
                                 const Float32* values) = 0;
  virtual OSStatus ClearScheduledParameters(AQIONodeClient& client) = 0;
  virtual OSStatus GetParameters(AQIONodeClient& client, int count, const UInt32* ids, Float32* outValues) = 0;

  // Properties of the hardware: object 0 stands for the node's own device.
  virtual bool IsOwnerOfAudioObject(UInt32 object) = 0;
  virtual OSStatus SetAudioObjectProperty(UInt32 object, const AudioObjectPropertyAddress& address,
                                          UInt32 qualifierSize, const void* qualifier, UInt32 size,
                                          const void* data) = 0;
  virtual OSStatus GetAudioObjectProperty(UInt32 object, const AudioObjectPropertyAddress& address,
                                          UInt32 qualifierSize, const void* qualifier, UInt32& ioSize,
                                          void* outData) = 0;
  virtual OSStatus GetAudioObjectPropertySize(UInt32 object, const AudioObjectPropertyAddress& address,
                                              UInt32 qualifierSize, const void* qualifier, UInt32& outSize) = 0;

  virtual OSStatus DeviceGetCurrentTime(AudioTimeStamp& outTime) = 0;
  virtual OSStatus DeviceTranslateTime(const AudioTimeStamp& time, AudioTimeStamp& ioTime) = 0;
  virtual OSStatus DeviceGetNearestStartTime(AudioTimeStamp& ioTime, UInt32 flags) = 0;

  virtual OSStatus SetChannelMap(QLDataRef map);
  /// Null for hardware.
  virtual AudioUnit GetOfflineRenderer() { return nullptr; }
  virtual HvListenerProxy* GetListenerProxy() { return nullptr; }
  virtual UInt32 GetIOCycleSizeFrames();
  /// The host time at which the cycle in progress began, for the I/O thread.
  virtual UInt64 GetIOCycleStart() const { return 0; }
  /// A cycle, and what the device adds to it.
  virtual UInt32 GetOutputLatencySamples();

 protected:
  const UInt32 mDeviceID;
  std::atomic<Float64> mDeviceSampleRate{0};
};
