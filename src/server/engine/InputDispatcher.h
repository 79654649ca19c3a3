#pragma once

#include "server/engine/AQIONode.h"
#include "server/engine/AQMEIOUnit.h"

/// What hands a device's input to one recorder. The operations on parameters and processors are those of AQIONode.
class BaseInputDispatcher {
 public:
  virtual ~BaseInputDispatcher() = default;

  virtual OSStatus SetParameters(const XAudioTimeStamp* when, int count, const UInt32* ids, const Float32* values);
  virtual OSStatus ClearScheduledParameters() { return 0; }
  virtual OSStatus GetParameters(int count, const UInt32* ids, Float32* outValues);
  virtual OSStatus IsProcessorEnabled(EProcessorID processor, UInt32& outEnabled);
  virtual OSStatus EnableProcessor(EProcessorID processor, bool enable);
  virtual OSStatus AccessProcessorProperty(EProcessorID processor, UInt32 propertyID, bool set, UInt32& ioSize,
                                           void* ioData);

  /// On the I/O thread, once a cycle.
  virtual void DispatchInput(const AudioTimeStamp& time, UInt32 frames, const AudioBufferList& buffers) = 0;
  virtual void SRCQualityChanged() = 0;
  virtual void AdaptToIOFormat(const HvStreamBasicDescription& deviceFormat) = 0;
  virtual void DebugPrint(FILE* file, SInt32 index) const = 0;
};

namespace engine {
class InputConverter;
}

/// Converts the input for its recorder where the formats differ.
class InputDispatcher final : public BaseInputDispatcher {
 public:
  InputDispatcher(AQMEIOUnit& unit, AQIONodeClient& client) : mUnit(unit), mClient(client) {}

  void DispatchInput(const AudioTimeStamp& time, UInt32 frames, const AudioBufferList& buffers) override;
  void SRCQualityChanged() override { MakeConverter(); }
  void AdaptToIOFormat(const HvStreamBasicDescription& deviceFormat) override;
  void DebugPrint(FILE* file, SInt32 index) const override;

 private:
  struct Route {
    std::unique_ptr<engine::InputConverter> converter;  // null: as the device gives it
  };
  void MakeConverter();

  AQMEIOUnit& mUnit;
  AQIONodeClient& mClient;
  HvStreamBasicDescription mDeviceFormat;
  Published<Route> mRoute;  // none: no input for now
};
