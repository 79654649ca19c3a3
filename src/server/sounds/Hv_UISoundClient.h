#pragma once

#include <span>

#include "Sonorix/AudioConverter.h"
#include "realtime/RenderGate.h"
#include "server/sounds/Hv_UISoundClientBase.h"

/// What a system sound consists of. It all stays the owner's.
struct UISoundData {
  HvStreamBasicDescription format;
  std::span<const UInt8> bytes;
  UInt32 numberPackets;
  const AudioStreamPacketDescription* packetDescriptions;
  std::span<const UInt8> magicCookie;
  const void* endMessage;  // a message ready to send, or null
};

/// Plays a system sound.
class Hv_UISoundClient final : public Hv_UISoundClientBase {
 public:
  explicit Hv_UISoundClient(const UISoundData& sound);
  ~Hv_UISoundClient() override;

  void StartPlaying(bool loop, Float32 volume, UInt32 flags, bool& outBusy) override;
  void StopPlaying(bool now) override;
  void PlayFinished() override;
  bool FadeOut() override;

  UInt32 DequeueOutput(const XAudioTimeStamp& nodeTime, UInt32 frames, AudioBufferList& buffers, bool handOverAllowed,
                       SInt64& outSampleTime) override;
  void ApplyParameters(AQIONode* node) override;
  char* AQIONodeClientDescription(char* buffer, UInt32 size) const override;

 private:
  OSStatus BuildAudioConverter() override;
  void OutputLost() override;
  void DisposeConverter();
  /// The converter's input.
  static OSStatus ACFillProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                             AudioStreamPacketDescription** outPacketDescriptions, void* self);
  void SendEndMessage();

  const UISoundData mSound;
  UInt32 mNumberPackets;

  RenderGate mGate;  // control calls keep the I/O thread out with it
  AudioConverterRef mConverter = nullptr;
  Float32 mVolume = 1;
  Float32 mDucking = 0;
  bool mHasDucked = false;  // once it did, the node always gets the amount
  std::atomic<bool> mLoops{false};
  std::atomic<bool> mFadesOut{false};

  // For the I/O thread.
  UInt32 mNextPacket = 0;
  bool mOwesEndMessage = false;  // its port was full
  UInt32 mHandOversLeft = 0;     // in this cycle
  UInt32 mFadedFrames = 0;       // since it began to fade out
};
