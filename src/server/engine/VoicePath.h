#pragma once

#include <memory>

#include "server/engine/InputDispatcher.h"

class AQMEDevice;
class AudioInputManager;

/// What a device's voice processing does for the engine: it takes the sound of one player and one recorder, and hears
/// all that the device plays.
class VoicePath {
 public:
  virtual ~VoicePath() = default;

  // With the device's lock held.

  virtual OSStatus AddOutputClient(AQIONodeClient& client) = 0;
  virtual void RemoveOutputClient(AQIONodeClient& client) = 0;
  virtual OSStatus SetOutputParameter(const AQIONodeClient& client, UInt32 id, Float32 value) = 0;
  /// Has a player fade out until it starts again. False when it is not heard any more.
  virtual bool FadeOut(const AQIONodeClient& client) = 0;
  /// Gives the client's place among the recorders.
  virtual OSStatus AddInputClient(AQIONodeClient& client, std::shared_ptr<BaseInputDispatcher>& outDispatcher) = 0;
  virtual void RemoveInputClient(AQIONodeClient& client) = 0;
  /// Its formats or the length of its cycles have changed.
  virtual void AdaptToDevice() = 0;

  // On the I/O thread.

  /// Whether the path changes what the device plays.
  virtual bool IsActive() const = 0;
  virtual void ProcessDownlinkAudio(AudioBufferList& buffers, UInt32 frames, const AudioTimeStamp& time) = 0;

  /// Makes a device's voice path, once the voice processing has registered here. Without it clients that ask for voice
  /// processing are refused.
  using Factory = std::unique_ptr<VoicePath> (*)(AQMEDevice& device, AudioInputManager& recorders);
  static inline std::atomic<Factory> sFactory{nullptr};
};
