#pragma once

#include "server/engine/AQMEIOUnit.h"
#include "server/engine/XAudioUnit.h"

/// The unit without hardware: each render of its output unit is a cycle, on the thread that renders.
class AQMEIO_Offline final : public AQMEIOUnit {
 public:
  /// The format is what the output unit gives.
  explicit AQMEIO_Offline(const AudioStreamBasicDescription& format);

  OSStatus GetIOFormat(bool input, StreamSelector stream, HvStreamBasicDescription& outFormat,
                       bool* outHighQuality) override;
  OSStatus SetClientFormat(bool input, StreamSelector stream, const HvStreamBasicDescription& format) override;
  OSStatus ConnectClientToStream(AQMEIOClient& client, bool input, StreamSelector stream) override;
  void DisconnectClientFromAllStreams(AQMEIOClient& client) override;
  UInt32 GetTotalChannelCount(bool input) override { return input ? 0 : mFormat.channelsPerFrame; }
  AudioUnit GetOfflineRenderer() override { return mOutputUnit.Get(); }
  OSStatus Initialize() override;

 protected:
  OSStatus StartIO() override { return AudioOutputUnitStart(mOutputUnit.Get()); }
  OSStatus StopIO() override { return AudioOutputUnitStop(mOutputUnit.Get()); }

 private:
  static OSStatus ProvideOutput(void* self, UInt32* ioActionFlags, const AudioTimeStamp* time, UInt32 bus,
                                UInt32 frames, AudioBufferList* ioData);

  const HvStreamBasicDescription mFormat;
  XAudioUnit mOutputUnit;
  std::atomic<AQMEIOClient*> mClient{nullptr};
};
