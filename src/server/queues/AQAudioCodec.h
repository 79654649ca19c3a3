#pragma once

#include <vector>

#include "format/FormatInformation.h"
#include "server/queues/AQConverterOrCodec.h"
#include "utility/HvBufferList.h"

/// A codec component driven directly, for output that is no linear PCM.
class AQAudioCodec final : public AQConverterOrCodec {
 public:
  /// Throws a status when there is no such codec or when it has no such output.
  AQAudioCodec(UInt32 framesPerPacket, const HvStreamBasicDescription& input, const HvStreamBasicDescription& output,
               const AudioClassDescription& codecClass);

  void LogDescription(int level, const char* prefix) const override;

  /// A decoder's cookie is the codec's own. What changes the codec's formats initializes it anew.
  OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* data) override;
  OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) override;
  OSStatus GetProperty(UInt32 propertyID, UInt32* ioSize, void* outData) override;
  OSStatus Reset() override;
  OSStatus FillComplexBuffer(AudioConverterInputProc inputProc, void* clientData, UInt32* ioPackets,
                             AudioBufferList* output, AudioStreamPacketDescription* outDescriptions) override;
  OSStatus AcquireHardwareCodec() override;
  OSStatus ReleaseHardwareCodec() override { return AudioCodecReleaseHardware(mCodec.get()); }

 private:
  OSStatus Initialize();
  OSStatus ChooseOutputFormat();
  /// Gives the codec what is pending, or new input.
  OSStatus FeedInput(AudioConverterInputProc inputProc, void* clientData, UInt32 wantedPackets, bool& outFed);
  void ForgetInput();

  CodecInstance mCodec;
  bool mIsInitialized = false;
  const HvStreamBasicDescription mInputFormat;
  const HvStreamBasicDescription mOutputFormat;
  std::vector<UInt8> mMagicCookie;

  // Input that the codec has not taken yet.
  BufferListStorage mInput;
  UInt32 mPendingPackets = 0;
  std::vector<AudioStreamPacketDescription> mDescriptions;  // of the pending packets
  bool mInputEnded = false;
};
