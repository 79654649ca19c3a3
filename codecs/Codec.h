#pragma once

#include <array>
#include <memory>
#include <vector>

#include "CodecTable.h"
#include "Handles.h"
#include "utility/ByteReader.h"
#include "utility/HvStreamBasicDescription.h"
#include "utility/PropertyTable.h"

using Bytes = std::vector<UInt8>;

/// An instance of one of our components: libavcodec behind the codec calls. Samples pass in the form in which
/// libavcodec has them; the converter does the rest. Functions throw a status.
class Codec : public AudioComponentPlugInInterface {
 public:
  static std::unique_ptr<Codec> Create(const CodecRow& row, OSType type);
  virtual ~Codec() = default;

  enum class Side : UInt8 { kBoth, kDecoder, kEncoder };
  struct PropertyRules {
    static constexpr OSStatus kBadSize = kCodecError_SmallBuffer;
    static constexpr OSStatus kNotReadable = kCodecError_UnknownProperty;
    static constexpr OSStatus kNotWritable = kCodecError_Refused;

    Side side = Side::kBoth;
    PropertyRoom room = PropertyRoom::kEnough;
  };
  using PropertyRow = ::PropertyRow<Codec, PropertyRules>;
  /// Null for a property that this side of the codec does not have.
  const PropertyRow* FindProperty(UInt32 id) const;

  /// What is left out stays as it was. A failure changes nothing but that the codec is not initialised.
  void Initialize(const AudioStreamBasicDescription* input, const AudioStreamBasicDescription* output, ByteSpan cookie);
  void Uninitialize() { mContext.reset(); }
  bool IsInitialized() const { return mContext != nullptr; }
  /// Starts with another stream.
  void Reset();

  /// In: the bytes and packets that there are. Out: those that were taken. No packets are the end.
  virtual void AppendInput(const AudioBufferList& data, UInt32& ioBytes, UInt32& ioPackets,
                           const AudioStreamPacketDescription* descriptions) = 0;
  /// In: room and packets wanted. Out: what was written. Returns one of kCodecProduced_...
  virtual UInt32 ProduceOutput(AudioBufferList& ioData, UInt32& ioPackets,
                               AudioStreamPacketDescription* outDescriptions) = 0;

 protected:
  /// Both sides as they are, or as they will be once Initialize has succeeded.
  struct Formats {
    HvStreamBasicDescription coded;
    HvStreamBasicDescription samples;
    Bytes cookie;
  };

  Codec(const CodecRow& row, const AVCodec& codec, bool isDecoder);

  /// A context that is ready to run, and the formats as it works with them.
  virtual Context Open(Formats& ioFormats) = 0;
  virtual void ForgetStream() = 0;

  Context NewContext(const HvStreamBasicDescription& format) const;
  /// In which order and places the format has that many channels, as far as the codec knows.
  AVChannelLayout UsualLayout(UInt32 channels) const;
  /// Linear PCM as libavcodec has it in memory.
  HvStreamBasicDescription DescribeSamples(AVSampleFormat sampleFormat, Float64 rate, UInt32 channels) const;
  /// The formats of samples that there are beside a compressed format.
  std::vector<AudioStreamBasicDescription> SampleFormats(const HvStreamBasicDescription& coded) const;
  UInt32 MaximumPacketSize(const HvStreamBasicDescription& coded) const;
  /// Channels that are not interleaved pass in a buffer each.
  void RequireAllBuffers(const AudioBufferList& samples) const {
    if (samples.numberBuffers != mFormats.samples.NumberBuffers()) Throw(kCodecError_BadData);
  }

  /// Where each channel of the output comes from among those of the input. libavcodec's are on the coded side.
  const std::vector<UInt32>& ChannelMap() const { return mChannelMap; }

  static constexpr UInt32 kInputBufferSize = 65536;

  const CodecRow& mRow;
  const AVCodec& mCodec;
  const bool mIsDecoder;
  Formats mFormats;
  Context mContext;
  bool mHasRun = false;

  UInt32 mBitRate = 0;
  UInt32 mLeadingFrames = 0;
  UInt32 mTrailingFrames = 0;
  UInt32 mBufferedBytes = 0;

 private:
  // What the properties get and set.
  static constexpr UInt32 kMostListedFormats = 3;
  UInt32 GetIsInitialized() const { return IsInitialized(); }
  AudioStreamBasicDescription GetInputFormat() const { return mIsDecoder ? mFormats.coded : mFormats.samples; }
  AudioStreamBasicDescription GetOutputFormat() const { return mIsDecoder ? mFormats.samples : mFormats.coded; }
  UInt32 GetInputBufferSize() const;
  UInt32 GetPacketFrames() const { return mFormats.coded.framesPerPacket; }
  UInt32 GetMaximumPacketSize() const { return MaximumPacketSize(mFormats.coded); }
  const Bytes& GetMagicCookie() const;
  std::array<UInt32, 2> GetPrimeInfo() const { return {mLeadingFrames, mTrailingFrames}; }
  void SetPrimeInfo(std::array<UInt32, 2> frames);
  UInt32 HasVariablePackets() const { return mRow.channelPacketBytes == 0 && mRow.packetFrames != 0; }
  UInt32 GetBitRate() const;
  void SetBitRate(UInt32 bitRate);
  AudioValueRange GetBitRates() const;
  std::vector<AudioValueRange> GetSampleRates() const;
  Float64 GetOutputRate() const { return mFormats.coded.sampleRate; }
  std::vector<UInt32> GetChannelCounts() const;
  std::vector<UInt32> GetLayoutTags() const;
  void SetLayout(ByteSpan layout);
  bool MapChannels(const Bytes& codersLayout, ByteSpan layout);
  std::vector<AudioFormatListItem> GetFormatList(const CodecFormatListRequest& request) const;
  PropertyInfo DescribeFormatList() const;
  void CompleteFormatInfo(AudioFormatInfo& info) const;
  void MakeCookieOfFrame(CodecFrameRequest& frame) const;
  PropertyInfo DescribeCookieOfFrame() const;

  std::vector<UInt32> mChannelMap;
  Bytes mCodersLayout;  // AudioChannelLayout records: in libavcodec's order,
  Bytes mLayout;        // and of the samples that pass in and out
};
