#pragma once

#include "units/io/AURemoteIO.h"

/// The I/O unit for talk: the media server takes the echo out of what it records, and can encode it. Compressed input
/// is fetched with AudioUnitComplexRender, as is metadata beside the sound.
class AUVoiceIO final : public AURemoteIO {
 public:
  explicit AUVoiceIO(AudioComponentInstance instance);

  void Initialize() override;
  void SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) override;
  bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) override;
  OSStatus ComplexRender(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 packets,
                         UInt32* outPackets, AudioStreamPacketDescription* outPacketDescriptions,
                         AudioBufferList& ioData, void* outMetadata, UInt32* outMetadataSize) override;

  // Beside the table there are the encoder's properties, which only the server knows.
  PropertyInfo GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) override;
  void GetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue) override;
  void SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) override;

 private:
  static const AUPropertyRow kProperties[];

  void Connected() override;
  AQIOCompressedInputParams InputLimits(const RemoteIO::IOFormats& formats) const override;

  /// A property that is a parameter of the server's voice processing.
  struct Setting {
    UInt32 parameter;
    bool isSwitch;
    std::atomic<UInt32> value;
    std::atomic<bool> isSet{false};
  };
  Setting& Find(VoiceParameter parameter);
  void SendSetting(const Setting& setting);
  template <VoiceParameter parameter>
  UInt32 GetSetting() {
    return Find(parameter).value;
  }
  template <VoiceParameter parameter>
  void SetSetting(UInt32 value) {
    Setting& setting = Find(parameter);
    setting.value = setting.isSwitch ? value != 0 : value;
    setting.isSet = true;
    SendSetting(setting);
  }
  UInt32 GetGainControl();
  void SetMetadata(UInt32 wantsMetadata);

  struct FarEndVersion {
    UInt8 bytes[132];
  };
  FarEndVersion GetFarEndVersion();
  void SetFarEndVersion(FarEndVersion version);

  const AQIOCompressedInputParams& Limits();
  UInt32 GetMaximumPackets() { return Limits().packets; }
  UInt32 GetMaximumPacketSize() { return Limits().packetSize; }
  UInt32 GetMetadataSize() { return Limits().metadataSize; }

  template <class Message>
  void FetchValue(UInt32 id, void* outValue, UInt32 room);
  template <class Message>
  void SendValue(UInt32 id, ByteSpan value);

  Setting mSettings[7] = {{kVoiceParameter_Bypass, true, 0},     {kVoiceParameter_GainControl, false, 0},
                          {kVoiceParameter_DuckOthers, true, 1}, {kVoiceParameter_Quality, false, 64},
                          {kVoiceParameter_MuteOutput, true, 0}, {kVoiceParameter_Metadata, true, 0},
                          {kVoiceParameter_Processing, false, 0}};
  UInt32 mEncoderPropertySize = 0;  // as the caller was told
};
