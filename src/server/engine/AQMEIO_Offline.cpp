#include "server/engine/AQMEIO_Offline.h"

#include <cstring>

#include "platform/hardware/AudioHardware.h"
#include "utility/HvBufferList.h"
#include "utility/Status.h"

AQMEIO_Offline::AQMEIO_Offline(const AudioStreamBasicDescription& format) : mFormat(format) {
  ThrowIfError(mOutputUnit.Open(kComponentType_OutputUnit, kUnitSubtype_GenericOutput));
  mOutputUnit.Set(kUnitProperty_StartInputTimeAtZero, kUnitScope_Global, 0, UInt32{0});
  ThrowIfError(mOutputUnit.SetFormat(kUnitScope_Output, 0, format));
  ThrowIfError(mOutputUnit.Connect(0, AURenderCallbackRecord{ProvideOutput, this}));
}

OSStatus AQMEIO_Offline::Initialize() { return mOutputUnit.Initialize(kMostCycleFrames); }

OSStatus AQMEIO_Offline::GetIOFormat(bool input, StreamSelector, HvStreamBasicDescription& outFormat,
                                     bool* outHighQuality) {
  if (input) return kUnimplementedError;
  outFormat = mFormat;
  if (outHighQuality) *outHighQuality = true;
  return kNoError;
}

OSStatus AQMEIO_Offline::SetClientFormat(bool input, StreamSelector, const HvStreamBasicDescription& format) {
  return input ? OSStatus{kUnimplementedError} : mOutputUnit.SetFormat(kUnitScope_Input, 0, format);
}

OSStatus AQMEIO_Offline::ConnectClientToStream(AQMEIOClient& client, bool input, StreamSelector) {
  if (input) return kUnimplementedError;
  mClient = &client;
  return kNoError;
}

void AQMEIO_Offline::DisconnectClientFromAllStreams(AQMEIOClient& client) {
  AQMEIOClient* expected = &client;
  mClient.compare_exchange_strong(expected, nullptr);
  AwaitCycleEnd();
}

OSStatus AQMEIO_Offline::ProvideOutput(void* client, UInt32* ioActionFlags, const AudioTimeStamp* time, UInt32,
                                       UInt32 frames, AudioBufferList* ioData) {
  auto& self = *static_cast<AQMEIO_Offline*>(client);
  const Cycle cycle(self);
  AQMEIOClient* const player = self.mClient;
  if (cycle.CanRun() && player) {
    self.mCycleFrames = frames;
    if (player->IO_PerformOutput(frames, *ioData, *time) & AQMEIOClient::kOutput_HasData) return kNoError;
  }
  for (AudioBuffer& buffer : Buffers(*ioData)) std::memset(buffer.data, 0, buffer.dataByteSize);
  *ioActionFlags |= kRenderAction_OutputIsSilence;
  return kNoError;
}
