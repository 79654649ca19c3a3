#pragma once

#include <optional>
#include <vector>

#include "Sonorix/AudioFileStream.h"
#include "file/CompressedPacketTable.h"
#include "file/stream/AudioFileStreamWrapper.h"
#include "utility/PropertyTable.h"

/// Base of the parsers of audio that arrives in pieces: one for each kind of file. A parser keeps what it learns,
/// announces it, and answers the client's questions from it.
///
/// Parsing happens in steps that can stop at any byte. A step looks at the next bytes with Input().Peek(n): null
/// means that they have not come yet, and the step returns false to be called again with more, from where it was.
/// It therefore changes nothing until it has all the bytes that it needs, and moves on with Input().Skip(n). Errors
/// are thrown and end the parsing.
class AudioFileStreamObject {
 public:
  AudioFileStreamObject(AudioFileStreamWrapper& stream, OSType fileType) : mStream(stream), mFileType(fileType) {}
  virtual ~AudioFileStreamObject() = default;
  AudioFileStreamObject(const AudioFileStreamObject&) = delete;
  AudioFileStreamObject& operator=(const AudioFileStreamObject&) = delete;

  /// Goes through the bytes that are here.
  void Parse();
  /// The next bytes do not follow the last ones.
  void SetDiscontinuity() { mDiscontinuityPending = true; }
  /// The stream has ended: delivers what waited for more.
  virtual void Flush() {}

  /// What a property of a stream says beside its members.
  struct PropertyRules {
    static constexpr OSStatus kBadSize = kFileStreamError_BadPropertySize;
    static constexpr OSStatus kNotReadable = kFileStreamError_UnsupportedProperty;
    static constexpr OSStatus kNotWritable = kFileStreamError_UnsupportedProperty;

    /// Whether the value can be had; null when it always can.
    OSStatus (AudioFileStreamObject::*availability)(UInt32 id) const = nullptr;
    bool sizeIsKnown = false;  // also until then
    PropertyRoom room = PropertyRoom::kExact;
  };
  using PropertyRow = ::PropertyRow<AudioFileStreamObject, PropertyRules>;

  PropertyInfo GetPropertyInfo(UInt32 propertyID);
  void GetProperty(UInt32 propertyID, UInt32& ioSize, void* outData);
  void SetProperty(UInt32 propertyID, ByteSpan value);
  /// The byte offset counts from the start of the audio data.
  virtual OSStatus Seek(SInt64 packet, SInt64& outByteOffset, UInt32& outFlags);

 protected:
  /// Null for a property that there is not.
  virtual const PropertyRow* FindProperty(UInt32 id) const;

  struct PacketInfo {
    SInt64 offset;  // from the start of the audio data
    UInt32 size;
    UInt32 variableFrames;
  };

  /// Everything up to the first audio byte. True when it is done and 'redy' was announced, or when another parser
  /// takes over.
  virtual bool ParseHeader() = 0;
  /// Cuts the audio data into packets and delivers them. True when no more will come. The base does it for packets
  /// of one size and for those in the packet table.
  virtual bool GeneratePackets();
  /// Whether parsing can go on after a gap; then the next step is GeneratePackets or ParseHeader as before.
  virtual bool HandleDiscontinuity() { return false; }
  /// Nothing when there is no such packet.
  virtual std::optional<PacketInfo> GetPacketInfo(SInt64 packet) const;
  /// Where the audio data ends, from its start; -1 when unknown. No packet beyond it is delivered.
  virtual SInt64 GetDataEnd() const { return mNumBytes; }
  /// Whether the audio data is nothing but packets of one size.
  virtual bool PacketsFollowEachOther() const { return mDataFormat.bytesPerPacket != 0; }
  virtual OSStatus GetBitRate(UInt32& outBitRate) const;

  StreamInput& Input() { return mStream.Input(); }
  AudioFileStreamWrapper& Stream() const { return mStream; }
  OSType FileType() const { return mFileType; }

  /// For values that were stored just before.
  void Announce(UInt32 propertyID) { mStream.CallPropertyListener(propertyID, 1); }
  /// For what the client can ask for during the call only.
  void AnnounceEvent(UInt32 propertyID) { mStream.CallPropertyListener(propertyID, 0); }
  bool WasAnnounced(UInt32 propertyID) const { return mStream.WasAnnounced(propertyID); }

  /// Adds to the packet table, which needs the data format's frames per packet.
  void AppendPacket(const AudioStreamPacketDescription& packet);
  /// Hands packets at the input's position to the client and moves on behind them.
  void DeliverPackets(UInt32 numberBytes, UInt32 packets, AudioStreamPacketDescription* descriptions);

  /// Nothing else will be parsed.
  void End() { mStep = Step::kEnded; }
  bool HasEnded() const { return mStep == Step::kEnded; }

  AudioStreamBasicDescription mDataFormat = {};
  std::vector<AudioFormatListItem> mFormatList;
  SInt64 mNumBytes = -1;  // of audio data; -1 when unknown
  SInt64 mNumPackets = -1;
  SInt64 mDataOffset = -1;
  UInt32 mMaximumPacketSize = 0;
  std::vector<UInt8> mMagicCookie;
  std::vector<UInt8> mChannelLayout;  // an AudioChannelLayout with its descriptions
  std::optional<CompressedPacketTable> mPacketTable;
  AudioFilePacketTableInfo mPacketTableInfo = {};
  SInt32 mSourceBitDepth = 0;  // where the file type tells it
  SInt64 mCurrentPacket = 0;
  SInt64 mBitRateSum = 0;  // of the packets that were delivered, where each has its own

 private:
  enum class Step { kHeader, kPackets, kEnded };
  using Self = AudioFileStreamObject;
  const PropertyRow& RequireProperty(UInt32 id) const;

  struct Batch {
    UInt32 bytes = 0;
    UInt32 packets = 0;
  };
  Batch CollectPackets(const PacketInfo& first, size_t available);
  OSStatus NotYetKnown() const;

  // What the property table asks.
  OSStatus IsKnown(UInt32 id) const { return WasAnnounced(id) ? kNoError : NotYetKnown(); }
  template <SInt64 AudioFileStreamObject::*count>
  OSStatus IsCounted(UInt32) const {
    return this->*count >= 0 ? OSStatus{kNoError} : NotYetKnown();
  }
  OSStatus IsNeverKnown(UInt32) const { return NotYetKnown(); }
  OSStatus CookieOrFormatListIsKnown(UInt32) const;
  OSStatus FormatListIsKnown(UInt32) const;
  OSStatus SourceBitDepthIsKnown(UInt32) const;
  UInt32 GetPacketSizeUpperBound() const { return 0; }
  UInt32 IsReadyToProducePackets() const { return WasAnnounced(kFileStreamProperty_ReadyToProducePackets); }
  OSStatus GetAverageBytesPerPacket(Float64& average) const;
  OSStatus PacketToFrame(AudioFileFrameTranslation& translation) const;
  OSStatus FrameToPacket(AudioFileFrameTranslation& translation) const;
  OSStatus PacketToByte(AudioBytePacketTranslation& translation) const;
  OSStatus ByteToPacket(AudioBytePacketTranslation& translation) const;

  AudioFileStreamWrapper& mStream;
  const OSType mFileType;
  Step mStep = Step::kHeader;
  bool mDiscontinuityPending = false;
  bool mIsInvalid = false;  // nothing is answered any more
  SInt64 mPacketsDelivered = 0;
  SInt64 mBytesDelivered = 0;
  std::vector<AudioStreamPacketDescription> mDescriptions;
};
