#pragma once

#include "server/engine/AQMERouteMonitor.h"
#include "server/engine/VoicePath.h"
#include "server/engine/voice/VoiceDownlink.h"
#include "server/engine/voice/VoiceProcessor.h"

/// A device's voice processing: one recorder hears the microphone without the loudspeaker's echo, and the voice of one
/// player stands out from the rest. Both are set up anew whenever the device, its formats or its route change; the I/O
/// thread meets them finished.
class VoiceProcessorManager final : public VoicePath, public BaseInputDispatcher {
 public:
  /// For the start of the media server: devices find the voice processing from then on.
  static void Register();

  VoiceProcessorManager(AQMEDevice& device, AudioInputManager& recorders);
  ~VoiceProcessorManager() override;

  // The device's path

  OSStatus AddOutputClient(AQIONodeClient& client) override;
  void RemoveOutputClient(AQIONodeClient& client) override;
  OSStatus SetOutputParameter(const AQIONodeClient& client, UInt32 id, Float32 value) override;
  bool FadeOut(const AQIONodeClient& client) override { return &client == mOutputClient && mMix.FadeOut(); }
  OSStatus AddInputClient(AQIONodeClient& client, std::shared_ptr<BaseInputDispatcher>& outDispatcher) override;
  void RemoveInputClient(AQIONodeClient& client) override;
  void AdaptToDevice() override;

  bool IsActive() const override;
  void ProcessDownlinkAudio(AudioBufferList& buffers, UInt32 frames, const AudioTimeStamp& time) override;

  // The recorder's dispatcher

  OSStatus SetParameters(const XAudioTimeStamp* when, int count, const UInt32* ids, const Float32* values) override;
  OSStatus GetParameters(int count, const UInt32* ids, Float32* outValues) override;
  OSStatus AccessProcessorProperty(EProcessorID processor, UInt32 propertyID, bool set, UInt32& ioSize,
                                   void* ioData) override;
  void DispatchInput(const AudioTimeStamp& time, UInt32 frames, const AudioBufferList& buffers) override;
  void SRCQualityChanged() override {}
  void AdaptToIOFormat(const HvStreamBasicDescription&) override {}
  void DebugPrint(FILE* file, SInt32 index) const override;

 private:
  class Attachment;
  struct Uplink {
    std::unique_ptr<VoiceProcessor> processor;
    std::unique_ptr<engine::InputConverter> encoder;  // null: the recorder takes frames
  };

  bool HasClients() const { return mInputClient || mOutputClient; }
  void FollowDevice();
  void SetUp();
  OSStatus SetUpUplink();
  std::unique_ptr<engine::InputConverter> MakeEncoder(UInt32 cycleFrames);
  void Encode(engine::InputConverter& encoder, const AudioBufferList& voice, UInt32 frames);
  OSStatus SetUpDownlink();
  VoiceDefaults FindDefaults(const AQIONodeClient& client) const;
  OSStatus AccessEncoderProperty(UInt32 id, bool set, UInt32& ioSize, void* ioData);
  OSStatus SetProcessorProperty(UInt32 id, UInt32 size, const void* data);
  OSStatus GetProcessorProperty(UInt32 id, UInt32& ioSize, void* outData) const;

  AQMEDevice& mDevice;
  AQIONodeClient* mInputClient = nullptr;
  AQIONodeClient* mOutputClient = nullptr;
  VoiceSettings mSettings;
  VoiceMix mMix;
  Published<Uplink> mUplink;
  Published<std::unique_ptr<VoiceDownlink>> mDownlink;
  std::unique_ptr<Attachment> mAttachment;  // while there are clients
};
