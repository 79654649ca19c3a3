#pragma once

#include <vector>

#include "Sonorix/AudioConverter.h"
#include "server/engine/AQIONodeClient.h"
#include "server/engine/voice/VoiceDefaults.h"
#include "server/engine/voice/VoiceMix.h"
#include "utility/HvBufferList.h"

/// Fetches the voice of the far end for the device's mix.
class VoiceDownlink {
 public:
  /// At the device's sample rate. The volume is the voice's, from 0 to 1; it outlives this object.
  VoiceDownlink(AQIONodeClient& client, Float64 sampleRate, const VoiceDefaults& defaults,
                const std::atomic<Float32>& volume);
  ~VoiceDownlink();
  VoiceDownlink(const VoiceDownlink&) = delete;
  VoiceDownlink& operator=(const VoiceDownlink&) = delete;

  // On the I/O thread.

  bool IsRunning() const { return mClient.isRunning; }
  /// In this cycle the voice begins to be heard.
  bool IsBeginning() const { return !mClient.wasServiced; }
  VoiceMix::Voice Fetch(UInt32 frames);

 private:
  AudioBufferList& Pull(UInt32 frames);
  static OSStatus InputProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                            AudioStreamPacketDescription** outPacketDescriptions, void* self);

  AQIONodeClient& mClient;
  const std::atomic<Float32>& mVolume;
  const Float32 mOthersGain, mOutputGain;
  HvBufferList mPulled;                    // in the client's format
  AudioConverterRef mConverter = nullptr;  // null: the client's sample rate is the device's
  std::vector<Float32> mVoice;             // of this cycle
};
