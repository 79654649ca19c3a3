#pragma once

#include "server/engine/AQMEIOUnit.h"

/// The unit of a device of the hardware layer: its I/O procedure, and the streams that clients fill and read in formats
/// of their own.
class AQMEIO_HAL final : public AQMEIOUnit {
 public:
  /// Throws when the device cannot be used.
  explicit AQMEIO_HAL(AudioDeviceID device);
  ~AQMEIO_HAL() override;

  bool IsOwnerOfAudioObject(HardwareObject object) const override;
  void FetchStreamFormats() override;
  OSStatus GetIOFormat(bool input, StreamSelector stream, HvStreamBasicDescription& outFormat,
                       bool* outHighQuality) override;
  OSStatus SetClientFormat(bool input, StreamSelector stream, const HvStreamBasicDescription& format) override;
  OSStatus ConnectClientToStream(AQMEIOClient& client, bool input, StreamSelector stream) override;
  void DisconnectClientFromAllStreams(AQMEIOClient& client) override;
  UInt32 GetTotalChannelCount(bool input) override;
  void DebugPrint(FILE* file) override;

 protected:
  OSStatus StartIO() override;
  OSStatus StopIO() override;
  OSStatus AttachToDevice() override;
  void DetachFromDevice() override;

 private:
  class IOStream;
  /// Changed only while the gate is paused. The streams' clients may change at any time.
  using StreamList = std::vector<std::unique_ptr<IOStream>>;

  StreamList& Streams(bool input) { return input ? mInputStreams : mOutputStreams; }
  const StreamList& Streams(bool input) const { return input ? mInputStreams : mOutputStreams; }
  IOStream* FindStream(bool input, UInt32 selector) const;

  static OSStatus IOProc(AudioDeviceID device, const AudioTimeStamp* now, const AudioBufferList* input,
                         const AudioTimeStamp* inputTime, AudioBufferList* output, const AudioTimeStamp* outputTime,
                         void* self);
  void PerformInput(const AudioBufferList& buffers, const AudioTimeStamp& time);
  void PerformOutput(AudioBufferList& buffers, const AudioTimeStamp& time);

  DeviceProcedureID mProcedure = 0;
  StreamList mOutputStreams;
  StreamList mInputStreams;
  mutable HvMutex mStreamIDsLock{"AQMEIO_HAL.mStreamIDsLock"};  // held for moments only
  std::vector<HardwareObject> mStreamIDs;                       // of both directions
};
