#pragma once

#include "server/engine/AQMEDevice.h"

/// A bridge that one hardware model needs for telephone calls: what comes in on the device's second stream is played
/// by the engine, and what the engine's microphone hears goes out there. So both pass the voice processing.
///
/// There is one at most. Routes decide whether it exists; all of it happens on the engine's queue.
class Brinkwater final : AQMEIOClient {
 public:
  /// For the start of the media server.
  static void Init();

  ~Brinkwater();

 private:
  /// One end of the bridge at the engine.
  class MEClient final : public AQIONodeClient {
   public:
    MEClient(Brinkwater& owner, bool isInput) : AQIONodeClient(0, isInput), mOwner(owner) {}

    HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription&, bool) override {
      return mOwner.mFormat;
    }
    const HvAudioChannelLayout& GetChannelLayout() const override { return mLayout; }
    UInt32 GetTopologyFlags() const override;
    UInt32 DequeueOutput(const XAudioTimeStamp& nodeTime, UInt32 frames, AudioBufferList& buffers, bool handOverAllowed,
                         SInt64& outSampleTime) override;
    bool EnqueueInput(const XAudioTimeStamp& nodeTime, UInt32 frames, const AudioBufferList& buffers) override;
    void HardwareFormatChanged(UInt32, UInt32) override {}
    void ApplyParameters(AQIONode*) override {}
    char* AQIONodeClientDescription(char* buffer, UInt32 size) const override;

   private:
    Brinkwater& mOwner;
    const HvAudioChannelLayout mLayout;
  };

  /// Sound on its way over the bridge, within one cycle of the device.
  struct Passage {
    UInt32 cycle = 0;
    UInt32 frames = 0;
    AudioBuffer buffer{};
  };

  static void RouteChanged(QLDictionaryRef route);
  static bool IsWantedFor(QLDictionaryRef route);
  static void Create();

  Brinkwater(AQMEDevice& node, std::shared_ptr<AQMEIOUnit> unit);
  OSStatus Start();

  void Take(Passage& passage, UInt32 frames, const AudioBufferList& buffers) const;
  bool Give(const Passage& passage, UInt32 frames, AudioBufferList& buffers) const;

  UInt32 IO_PerformOutput(UInt32 frames, AudioBufferList& buffers, const AudioTimeStamp& time) override;
  void IO_PerformInput(UInt32 frames, const AudioBufferList& buffers, const AudioTimeStamp& time) override;
  void IO_AdaptToDevice(UInt32) override {}

  AQMEDevice& mNode;
  const std::shared_ptr<AQMEIOUnit> mIOUnit;
  const HvStreamBasicDescription mFormat;
  MEClient mSpeaker{*this, false};
  MEClient mMicrophone{*this, true};
  Passage mFromDevice;
  Passage mToDevice;

  /// Who asks for voice processing: nobody, the microphone, or both.
  enum VoiceProcessing { kNobody, kMicrophone, kBoth };
  static inline SInt32 sVoiceProcessing = kBoth;
  static inline bool sAllRoutes = false;
  static inline Brinkwater* sInstance = nullptr;  // not ended with the process
};
