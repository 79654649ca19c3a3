#pragma once

#include <vector>

#include "Sonorix/AudioConverter.h"
#include "server/engine/AQIONodeClient.h"
#include "server/engine/voice/VoiceDefaults.h"
#include "utility/HvBufferList.h"

/// Plays the voice of the far end over the device's mix, which steps back for it.
class VoiceDownlink {
 public:
  /// The mix is of floats, a buffer for each channel. The volume is the voice's, from 0 to 1; it outlives this object.
  VoiceDownlink(AQIONodeClient& client, const HvStreamBasicDescription& mixFormat, const VoiceDefaults& defaults,
                const std::atomic<Float32>& volume);
  ~VoiceDownlink();
  VoiceDownlink(const VoiceDownlink&) = delete;
  VoiceDownlink& operator=(const VoiceDownlink&) = delete;

  // On the I/O thread.

  bool IsRunning() const { return mClient.isRunning; }
  void Process(AudioBufferList& mix, UInt32 frames);

 private:
  AudioBufferList& Pull(UInt32 frames);
  static OSStatus InputProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                            AudioStreamPacketDescription** outPacketDescriptions, void* self);

  AQIONodeClient& mClient;
  const std::atomic<Float32>& mVolume;
  const Float32 mMixGain, mOutputGain;
  HvBufferList mPulled;                    // in the client's format
  AudioConverterRef mConverter = nullptr;  // null: the client's sample rate is the device's
  std::vector<Float32> mVoice;             // of this cycle
  Float32 mLastVolume = 1;                 // where the last cycle left it
};
