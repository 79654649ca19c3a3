#pragma once

#include <optional>
#include <vector>

#include "AudioConverter/ChainBuildSettings.h"
#include "AudioConverter/CodecInput.h"
#include "AudioConverter/CodecStep.h"
#include "AudioConverter/PropertyTable.h"

/// The step in which a codec component decodes or encodes. It feeds the codec, keeps what comes out beyond what was
/// asked for, and drops the frames that an encoder put before the first one of a recording.
class CodecConverter final : public CodecStep {
 public:
  /// Takes the instance out of the settings. The codec has accepted the formats.
  CodecConverter(const StreamDescPair& formats, ChainBuildSettings& settings);
  ~CodecConverter() override;

  const char* ConverterName() const override { return "CodecConverter"; }
  void PrintConverter(FILE* file, const char* indent) const override;
  void Link(AudioConverterChain& chain, BufferedAudioConverter* previous) override;
  OSStatus Reset() override;
  void GetChainBuildSettings(ChainBuildSettings& settings) override;
  OSStatus PostBuild() override;
  OSStatus AcquireOrReleaseHardware(bool acquire) override;

  OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) override;
  OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) override;
  OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* value) override;
  bool CodecSupportsProperty(UInt32 propertyID) override;

  OSStatus SetInputChannelLayout(const AudioChannelLayout& layout, UInt32 size, UInt32 channels) override;
  OSStatus SetOutputChannelLayout(const AudioChannelLayout& layout, UInt32 size, UInt32 channels) override;
  OSStatus GetInputLayout(HvAudioChannelLayout& outLayout) override;
  OSStatus GetOutputLayout(HvAudioChannelLayout& outLayout) override;

  bool HasPrimeInfo() const override { return true; }
  bool HasPropertySettings() override;
  OSStatus GetPropertySettings(QLDictionaryRef& outSettings) override;
  OSStatus SetPropertySettings(QLDictionaryRef settings) override;
  void EnableInstrumentation(bool on) override;
  QLTypeRef GetInstrumentationData() override;

  OSStatus FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                      AudioStreamPacketDescription* outDescriptions) override;

 private:
  using Self = CodecConverter;
  /// One end of the codec and the layout that it did not take there.
  struct End {
    UInt32 layoutProperty;
    const HvStreamBasicDescription& format;
    HvAudioChannelLayout& layout;
    const char* name;
  };

  OSStatus RenderOutput(UInt32&, const AudioBufferList&) override { return kConverterError_OperationNotSupported; }

  /// Makes the codec ready and learns its formats and sizes, if either is due. These throw a status.
  void CheckInitialize(const void* cookie = nullptr, UInt32 cookieSize = 0);
  void CheckUninitialize();
  void LearnFormats();
  UInt32 AskMaximumPacketSize();
  std::vector<UInt8> AskMagicCookie();
  template <class Value>
  Value Ask(UInt32 codecProperty) {
    Value value{};
    UInt32 size = sizeof value;
    ThrowIfError(AudioCodecGetProperty(mCodec.get(), codecProperty, &size, &value));
    return value;
  }
  template <class Value>
  Value Ask(UInt32 codecProperty, Value otherwise) {
    Value value{};
    UInt32 size = sizeof value;
    return AudioCodecGetProperty(mCodec.get(), codecProperty, &size, &value) == kNoError ? value : otherwise;
  }

  UInt32 DecoderFillBuffer(UInt32 frames, AudioBufferList& ioOutput, OSStatus& outStatus);
  UInt32 EncoderFillBuffer(UInt32 packets, AudioBuffer& ioOutput, AudioStreamPacketDescription* outDescriptions,
                           OSStatus& outStatus);
  OSStatus GetCodecInput(UInt32 packets);
  OSStatus FeedCodec(UInt32& ioPackets);
  OSStatus ProduceOutput(UInt32& ioPackets, AudioStreamPacketDescription* outDescriptions);
  OSStatus RunCodec(UInt32& ioPackets, AudioStreamPacketDescription* outDescriptions);
  void ShowTarget(const AudioBufferList& list, UInt32 offset, UInt32 bytes);
  UInt32 TakeStagedFrames(UInt32 frames, const AudioBufferList& output, UInt32 offset);

  template <UInt32 kCodecProperty>
  OSStatus GetOfEncoder(UInt32& ioSize, void* outValue);
  template <UInt32 kCodecProperty>
  OSStatus DescribeOfEncoder(UInt32& ioSize, bool& ioWritable);
  template <UInt32 kCodecProperty>
  OSStatus GetOfCodec(UInt32& ioSize, void* outValue);
  template <UInt32 kCodecProperty>
  OSStatus DescribeOfCodec(UInt32& ioSize, bool& ioWritable);
  OSStatus GetSourceFormat(UInt32&, void* outValue);
  OSStatus GetDestinationFormat(UInt32&, void* outValue);
  OSStatus GetEncoderSampleRate(UInt32&, void* outValue);
  OSStatus SetEncoderSampleRate(UInt32 size, const void* value);
  OSStatus DescribeEncoderSampleRate(UInt32&, bool& ioWritable);
  OSStatus SetBitRate(UInt32 size, const void* value);
  OSStatus SetCodecQuality(UInt32 size, const void* value);
  OSStatus SetEncoderCookie(UInt32 size, const void* value);
  OSStatus SetDecoderCookie(UInt32 size, const void* value);
  OSStatus GetFormatList(UInt32& ioSize, void* outValue);
  OSStatus DescribeFormatList(UInt32& ioSize, bool& ioWritable);
  OSStatus GetMinimumInputSize(UInt32&, void* outValue) { return AnswerProperty(outValue, UInt32{0}); }
  OSStatus GetMaximumInputSize(UInt32&, void* outValue);
  OSStatus GetMaximumInputPacketSize(UInt32&, void* outValue);
  OSStatus GetMaximumOutputPacketSize(UInt32&, void* outValue);
  OSStatus GetPrimeInfo(UInt32& ioSize, void* outValue);
  OSStatus SetPrimeInfo(UInt32 size, const void* value);
  OSStatus DescribePrimeInfo(UInt32& ioSize, bool& ioWritable);
  void TakeOverSampleRate();
  static const PropertyRow<CodecConverter> kProperties[];

  End InputEnd() { return {kConverterProperty_InputChannelLayout, Source(), mInputLayout, "input"}; }
  End OutputEnd() { return {kConverterProperty_OutputChannelLayout, Destination(), mOutputLayout, "output"}; }
  OSStatus SetLayout(const End& end, const End& other, const AudioChannelLayout& layout, UInt32 size, UInt32 channels);
  OSStatus GetLayout(const End& end, HvAudioChannelLayout& outLayout);

  CodecInstance mCodec;
  bool mFormatsAreKnown = false;

  // What the codec says of itself, as long as the formats are known.
  UInt32 mInputBufferSize = 0;    // bytes
  UInt32 mMaximumPacketSize = 0;  // bytes
  UInt32 mPacketFrames = 0;
  UInt32 mMinimumPackets = 1;  // of output for each call
  bool mTakesAllInput = false;

  std::optional<AudioConverterPrimeInfo> mPrimeInfo;
  UInt32 mFramesToSkip = 0;

  CodecInput mInput;
  bool mInputEnded = false;
  bool mDrained = false;
  UInt32 mProduced = 0;  // kCodecProduced_... of the last call
  UInt32 mFailures = 0;  // calls in a row that led to nothing
  BufferListStorage mTarget;

  // Output that nobody has asked for yet.
  HvBufferList mStaging;
  UInt32 mStagingSize = 0;   // bytes in each buffer
  UInt32 mStagedOffset = 0;  // bytes before the first frame or packet that is left
  UInt32 mStagedFrames = 0;
  std::vector<AudioStreamPacketDescription> mStagedPackets;
  UInt32 mNextStagedPacket = 0;

  HvAudioChannelLayout mInputLayout;
  HvAudioChannelLayout mOutputLayout;
};
