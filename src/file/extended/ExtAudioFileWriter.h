#pragma once

#include "file/extended/ExtAudioFile.h"

class AsyncFrames;

/// A new file, or one to which audio is added, that takes the client's format.
class ExtAudioFileWriter final : public ExtAudioFile {
 public:
  ExtAudioFileWriter();
  ~ExtAudioFileWriter() override;

  void CreateNew(QLURLRef url, OSType fileType, const AudioStreamBasicDescription& format, UInt32 flags,
                 const AudioChannelLayout* layout);
  void Wrap(AudioFileID file);
  OSStatus Close() noexcept override;

  OSStatus Write(UInt32 frames, const AudioBufferList& data) override;
  void WriteFramesAsync(UInt32 frames, const AudioBufferList* data) override;
  void SetFileChannelLayout(const HvAudioChannelLayout& layout) override;

  // For the writer thread.

  /// Writes one stretch of the frames that wait. False when there is nothing to do before more frames come.
  bool PerformAsyncWrites() noexcept;

 private:
  void RequireNoFramesYet() const override;
  void PrepareConverter() override;
  void UpdateInternals() override;
  void ConverterChanged() override;

  HvStreamBasicDescription StoredFormat() const { return mClientFormat.formatID != 0 ? mClientFormat : mFileFormat; }
  void FileFormatChanged();
  void TakeFormatFromEncoder();
  void CopyEncoderCookieToFile(bool tolerateMP4);

  static OSStatus WriteInputProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                                 AudioStreamPacketDescription** outPacketDescriptions, void* self);
  OSStatus WriteNow(UInt32 frames, const AudioBufferList& data);
  bool WriteWaitingFrames(bool all) noexcept;
  OSStatus WritePacketsFromEncoder();
  /// Keeps the packets that do not fit on the disk, and all that follow them.
  OSStatus WriteOrKeep(UInt32 bytes, const AudioStreamPacketDescription* descriptions, UInt32 packets,
                       const UInt8* data);
  OSStatus WriteToFile(UInt32 bytes, const AudioStreamPacketDescription* descriptions, UInt32& ioPackets,
                       const void* data);
  OSStatus FlushEncoder();
  void StorePriming();
  OSStatus FinishAsyncWrites() noexcept;

  OSType mFileType = 0;     // of a file that is being made
  bool mHasFrames = false;  // from now on the format stays

  // Frames on their way into the encoder.
  UInt32 mFramesToWrite = 0;
  UInt32 mFramesAhead = 0;  // that it has already: after a failure the client gives them again
  const AudioBufferList* mDataToWrite = nullptr;
  bool mInputConsumed = false;
  bool mFlushing = false;

  // What did not fit on the disk.
  struct KeptPackets {
    std::vector<UInt8> bytes;
    std::vector<AudioStreamPacketDescription> descriptions;  // of packets that vary in size
    UInt32 packets = 0;
  };
  KeptPackets mKept;

  std::unique_ptr<AsyncFrames> mAsync;
};
