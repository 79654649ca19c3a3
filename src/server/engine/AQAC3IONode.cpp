#include "server/engine/AQAC3IONode.h"

#include <algorithm>

#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioQueue.h"
#include "platform/threads/HostClock.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/AQMEIOManager.h"
#include "server/engine/ClientTime.h"
#include "server/engine/EngineLog.h"
#include "server/engine/HardwareValue.h"
#include "units/framework/HvComponent.h"

bool TreatCAC3AsPCM() {
  static const bool isUnknown = std::ranges::none_of(
      std::initializer_list<OSType>{kFormatID_AC3, FourCC("pac3"), FourCC("zac3")},
      [](OSType format) { return HvComponent(kComponentType_Decoder, format, 0).Component() != nullptr; });
  return isUnknown;
}

AQAC3IONode::AQAC3IONode(UInt32 deviceID)
    : AQIONode(deviceID), mIOUnit(AQMEIOManager::Instance().FindIOUnit(deviceID)) {
  mIOUnit->AddNotificationClient(*this);
  IO_AdaptToDevice(0);
  AQIONodeManager::Instance().AddIONode(*this);
}

AQAC3IONode::~AQAC3IONode() {
  AQIONodeManager::Instance().RemoveIONode(*this);
  mIOUnit->RemoveNotificationClient(*this);
  mIOUnit->DisconnectClientFromAllStreams(*this);
}

QLStringRef AQAC3IONode::CopyAudioDeviceUID() {
  QLStringRef uid = nullptr;
  GetHardwareValue(GetRealAudioDeviceID(), kDevice_UID, uid);
  return uid;
}

UInt32 AQAC3IONode::GetBitDepth(bool input) const {
  HvStreamBasicDescription format;
  mIOUnit->GetIOFormat(input, kStream_Main, format);
  return format.bitsPerChannel;
}

void AQAC3IONode::IO_AdaptToDevice(UInt32) {
  const HvMutex::Locker lock(mIOUnit->Mutex());
  const RenderGate::Pause pause(mIOUnit->Gate(), RenderGate::kForEver);
  mIOUnit->FetchStreamFormats();
  HvStreamBasicDescription format;
  const OSStatus status = mIOUnit->GetIOFormat(false, kStream_PassThrough, format);
  Float64 rate = mDeviceSampleRate;
  GetHardwareValue(GetRealAudioDeviceID(), kDevice_SampleRate, rate);
  mDeviceSampleRate = rate;
  mTracker.SetSampleRate(rate);
  if (status != kNoError) return;
  mIOUnit->SetClientFormat(false, kStream_PassThrough, format);
  mIOUnit->ConnectClientToStream(*this, false, kStream_PassThrough);
}

HvStreamBasicDescription AQAC3IONode::DetermineClientIOFormat() const {
  HvStreamBasicDescription format;
  mIOUnit->GetIOFormat(false, kStream_PassThrough, format);
  if (format.formatID == kFormatID_CodedAC3 && TreatCAC3AsPCM() && format.framesPerPacket != 0) {
    format.formatID = kFormatID_LinearPCM;
    format.bytesPerFrame = format.bytesPerPacket = format.bytesPerPacket / format.framesPerPacket;
    format.framesPerPacket = 1;
  }
  return format;
}

// The client

OSStatus AQAC3IONode::AddIOClient(AQIONodeClient& client) {
  const HvMutex::Locker lock(mIOUnit->Mutex());
  if (client.isAdded) return kNoError;
  if (mClient) return kParameterError;  // coded sound cannot be mixed
  client.isAdded = true;
  client.ioFormat = DetermineClientIOFormat();
  client.timestampGenerator.tracker = &mTracker;
  client.timestampGenerator.sampleRate = client.ioFormat.sampleRate;
  ResetClientTime(client);
  mClient = &client;
  return kNoError;
}

void AQAC3IONode::RemoveIOClient(AQIONodeClient& client) {
  const HvMutex::Locker lock(mIOUnit->Mutex());
  RemoveRunningClient(client, false);
  if (!client.isAdded) return;
  client.isAdded = false;
  mClient = nullptr;
  mIOUnit->AwaitCycleEnd();
}

OSStatus AQAC3IONode::AddRunningClient(AQIONodeClient& client, bool waitForFirstCycle) {
  const UInt64 end = HostTimeAfter(AQMEIOUnit::kLongestWait);
  const HvMutex::Locker lock(mIOUnit->Mutex());
  if (client.isRunning) return kNoError;
  ResetClientTime(client);
  client.wasServiced = false;
  client.outputEndHostTime = 0;
  mTracker.Restart();
  client.isRunning = true;
  if (const OSStatus status = mIOUnit->DoStartIO()) {
    LogEngine(3, "AQAC3IONode::AddRunningClient: DoStartIO failed (%d)", static_cast<int>(status));
    client.isRunning = false;
    return status;
  }
  const OSStatus status = waitForFirstCycle ? mIOUnit->AwaitService(client, end) : OSStatus{kNoError};
  if (status != kNoError) RemoveRunningClient(client, false);
  return status;
}

void AQAC3IONode::RemoveRunningClient(AQIONodeClient& client, bool) {
  const HvMutex::Locker lock(mIOUnit->Mutex());
  if (!client.isRunning) return;
  client.isRunning = false;
  mIOUnit->DoStopIO();
  mIOUnit->AwaitCycleEnd();
}

bool AQAC3IONode::AwaitIOCycle(bool oneCycleTimeout) {
  return mIOUnit->AwaitIOCycle(oneCycleTimeout ? AQMEIOUnit::WaitFor::kOneCycle : AQMEIOUnit::WaitFor::kCycle);
}

OSStatus AQAC3IONode::SilenceOutput(int processID, UInt32 silence) {
  const HvMutex::Locker lock(mIOUnit->Mutex());
  const AQIONodeClient* const client = mClient;
  const bool isMeant = client && client->ownerProcessID == static_cast<UInt32>(processID);
  return isMeant ? mIOUnit->SilenceOutput(silence) : OSStatus{kNoError};
}

void AQAC3IONode::RestartIOFollowingRouteChange() {
  const HvMutex::Locker lock(mIOUnit->Mutex());
  const AQIONodeClient* const client = mClient;
  if (!client || !client->isRunning || mIOUnit->IsRunning()) return;
  if (const OSStatus status = mIOUnit->RestartIO()) {
    LogEngine(3, "AQAC3IONode::RestartIOFollowingRouteChange: DoStartIO failed (%d)", static_cast<int>(status));
  }
}

OSStatus AQAC3IONode::SetParameters(AQIONodeClient&, const XAudioTimeStamp*, int, const UInt32*, const Float32*) {
  return kUnimplementedError;
}

OSStatus AQAC3IONode::GetParameters(AQIONodeClient&, int, const UInt32*, Float32*) { return kUnimplementedError; }

OSStatus AQAC3IONode::DeviceGetNearestStartTime(AudioTimeStamp&, UInt32) { return kUnimplementedError; }

UInt32 AQAC3IONode::IO_PerformOutput(UInt32 frames, AudioBufferList& buffers, const AudioTimeStamp& time) {
  AQIONodeClient* const client = mClient;
  if (!client || !client->isRunning || buffers.numberBuffers == 0) return kOutput_Nothing;
  mTracker.AddDeviceTime(time, frames);
  StepClientTime(*client, frames);
  SInt64 sampleTime = kNoSampleTime;
  const UInt32 result = client->DequeueOutput(client->nodeTime, frames, buffers, false, sampleTime);
  if (result & kDequeue_Ended) {
    NoteOutputEnd(*client, time, mDeviceSampleRate > 0 ? mIOUnit->GetOutputLatencySamples() / mDeviceSampleRate : 0);
  }
  client->wasServiced = true;
  return result & kDequeue_NoData ? kOutput_Nothing : kOutput_HasData;
}
