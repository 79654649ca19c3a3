#pragma once

#include "server/engine/InputDispatcher.h"

class VoicePath;

/// The recorders of a device. A client's bus is its place in the list.
class AudioInputManager {
 public:
  explicit AudioInputManager(AQMEIOUnit& unit) : mUnit(unit) {}

  // With the device's lock held.

  /// The path is for clients that want voice processing.
  OSStatus AddInputClient(AQIONodeClient& client, VoicePath* voicePath);
  void RemoveInputClient(AQIONodeClient& client, VoicePath* voicePath);
  /// Null when there is none.
  BaseInputDispatcher* Dispatcher(const AQIONodeClient& client) const;
  void AdaptToIOFormat(const HvStreamBasicDescription& deviceFormat);
  void DebugPrint(FILE* file) const;

  /// For the I/O thread.
  void DispatchInput(const AudioTimeStamp& time, UInt32 frames, const AudioBufferList& buffers);

 private:
  using Dispatchers = std::vector<std::shared_ptr<BaseInputDispatcher>>;  // null: a free place

  void Publish() { mPublished.Set(mUnit.Gate(), std::make_shared<Dispatchers>(mDispatchers)); }

  AQMEIOUnit& mUnit;
  HvStreamBasicDescription mDeviceFormat;
  Dispatchers mDispatchers;
  Published<Dispatchers> mPublished;
};
