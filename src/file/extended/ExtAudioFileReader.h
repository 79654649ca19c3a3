#pragma once

#include "file/extended/ExtAudioFile.h"

/// A file that exists, in the client's format.
class ExtAudioFileReader final : public ExtAudioFile {
 public:
  void Open(QLURLRef url);
  void Wrap(AudioFileID file);

  UInt32 Read(UInt32 frames, AudioBufferList& ioData) override;
  void SetFilePacketTable(const AudioFilePacketTableInfo& info) override;

 private:
  void SeekTo(SInt64 frame) override;
  void PrepareConverter() override;
  void UpdateInternals() override;

  static OSStatus ReadInputProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                                AudioStreamPacketDescription** outPacketDescriptions, void* self);
  OSStatus ReadPackets(bool forConverter, UInt32& ioPackets, AudioBufferList& ioData,
                       AudioStreamPacketDescription** outPacketDescriptions);
  UInt32 Produce(UInt32 frames, AudioBufferList& ioData, const char* operation);
  bool SkipFrames(UInt32 capacity, AudioBufferList& ioData);

  SInt64 FrameToPacket(SInt64 frame) const;
  SInt64 PacketToFrame(SInt64 packet) const;
  /// The file's frame that the client reads next.
  SInt64 FilePosition() const;
  UInt32 PreRollPackets() const;
  SInt64 ClientFrames(SInt64 decodedFrames) const;

  std::vector<UInt8> mMagicCookie;
  UInt32 mPacketReadLimit = 0;
  SInt64 mFramesToSkip = 0;  // as the client counts
  SInt64 mEndPosition = 0;   // the frame position behind the valid frames
};
