#pragma once

#include <optional>
#include <vector>

#include "AudioConverter/ChainBuildSettings.h"
#include "AudioConverter/CodecInput.h"
#include "AudioConverter/CodecStep.h"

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

  const PropertyRow* FindProperty(UInt32 id) const override;
  bool CodecSupportsProperty(UInt32 propertyID) const override;
  PropertyInfo GetCodecPropertyInfo(UInt32 propertyID) override;
  void GetCodecProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) override;
  void SetCodecProperty(UInt32 propertyID, ByteSpan value) override;

  OSStatus SetInputChannelLayout(const AudioChannelLayout& layout, UInt32 size, UInt32 channels) override;
  OSStatus SetOutputChannelLayout(const AudioChannelLayout& layout, UInt32 size, UInt32 channels) override;
  OSStatus GetInputLayout(HvAudioChannelLayout& outLayout) override;
  OSStatus GetOutputLayout(HvAudioChannelLayout& outLayout) override;

  bool HasPrimeInfo() const override { return true; }
  bool HasPropertySettings() override;
  QLRef GetPropertySettings() override;
  void SetPropertySettings(QLDictionaryRef settings) override;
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
  void CheckInitialize(ByteSpan cookie = {});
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

  /// The bytes of a value that only encoders have.
  template <UInt32 kCodecProperty>
  std::vector<UInt8> GetOfEncoder();
  template <UInt32 kCodecProperty>
  PropertyInfo DescribeOfEncoder();
  std::vector<UInt8> GetBytes(UInt32 codecProperty);
  template <UInt32 kCodecProperty, class Value>
  Value GetOfCodec();
  template <UInt32 kCodecProperty>
  PropertyInfo DescribeOfCodec();
  void RequireEncoder() const;

  AudioStreamBasicDescription GetSourceFormat();
  AudioStreamBasicDescription GetDestinationFormat();
  Float64 GetEncoderSampleRate();
  void SetEncoderSampleRate(Float64 rate);
  PropertyInfo DescribeEncoderSampleRate();
  void SetBitRate(UInt32 bitRate);
  void SetCodecQuality(UInt32 quality);
  void SetEncoderCookie(ByteSpan cookie);
  std::vector<UInt8> GetDecoderCookie() { return GetBytes(kConverterProperty_DecoderCookie); }
  void SetDecoderCookie(ByteSpan cookie);
  std::vector<AudioFormatListItem> GetFormatList();
  PropertyInfo DescribeFormatList();
  UInt32 GetMinimumInputSize() const { return 0; }
  UInt32 GetMaximumInputSize();
  UInt32 GetMaximumInputPacketSize();
  UInt32 GetMaximumOutputPacketSize();
  AudioConverterPrimeInfo GetPrimeInfo();
  void SetPrimeInfo(ByteSpan value);
  PropertyInfo DescribePrimeInfo();
  void TakeOverSampleRate();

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
