#pragma once

#include "file/stream/AudioFileStreamObject.h"

/// Base for streams that are nothing but frames, each with a header of its own, perhaps among tags and junk. Every
/// frame is a packet. The format is that of the first frame that others follow; frames of another format are junk.
class FrameStream : public AudioFileStreamObject {
 public:
  void Flush() override;

 protected:
  struct Frame {
    AudioStreamBasicDescription format = {};
    UInt32 size = 0;
    UInt32 payloadOffset = 0;  // the packet is the frame from there on
    UInt32 bitRate = 0;        // 0 where frames do not tell
  };

  struct Traits {
    UInt32 headerSize;     // bytes that tell what a frame is
    int followers;         // frames that must follow the first one
    bool canChangeFormat;  // when the client accepts any format
  };
  FrameStream(AudioFileStreamWrapper& stream, OSType fileType, const Traits& traits)
      : AudioFileStreamObject(stream, fileType), mTraits(traits) {}

  /// Whether a frame starts here; there are at least as many bytes as the header takes.
  virtual bool ReadHeader(ByteSpan bytes, Frame& frame) = 0;
  /// Whether two frames can be of one stream.
  virtual bool IsSameStream(const Frame& frame) const;
  /// A whole frame that says something of the stream but is no audio: true after it was read.
  virtual bool ReadInformationFrame(const Frame&, ByteSpan) { return false; }
  /// Announces the format of the first frame, which is at the input's position.
  virtual void AnnounceFormat(const Frame& frame, ByteSpan bytes);
  /// Asks format information about the codec's header that a tag brought.
  std::vector<UInt8> GetFromPackedHeader(UInt32 formatPropertyID) const;
  bool HasPackedHeader() const { return !Stream().PackedCodecHeader().empty(); }
  /// Bytes of a tag in the stream to jump over after its announcement; 0 looks for frames also inside it.
  virtual UInt32 GetTagSize(ByteSpan) const { return 0; }

  bool ParseHeader() override;
  bool GeneratePackets() override;
  bool HandleDiscontinuity() override;
  const PropertyRow* FindProperty(UInt32 id) const override;

 private:
  std::vector<UInt8> GetPackedFormat() const;
  UInt32 GetAcceptAnyFormat() const { return mAcceptAnyFormat; }
  void SetAcceptAnyFormat(UInt32 accept) { mAcceptAnyFormat = accept != 0; }

  bool ReadFrame(ByteSpan bytes, Frame& frame);
  bool FindFrame(Frame& frame);
  bool FindNextFrame(Frame& frame);
  enum class Chain { kBroken, kHolds, kEndsEarly };
  Chain FollowChain(const Frame& first, int length);
  bool AnnounceTag(ByteSpan bytes, size_t offset);

  const Traits mTraits;
  bool mAcceptAnyFormat = false;
  bool mHasFormat = false;
  bool mIsLost = true;  // nothing tells where the next frame starts
  SInt64 mEndOfLastFrame = 0;
  bool mFlushing = false;
  SInt32 mTagOffset = 0;
  std::vector<AudioStreamPacketDescription> mFrames;
};
