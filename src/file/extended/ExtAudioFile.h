#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "Sonorix/ExtAudioFile.h"
#include "utility/HvBufferList.h"
#include "utility/OpaqueObject.h"
#include "utility/PropertyTable.h"

class AsyncFrames;

/// An audio file with the converter between what it holds and the linear PCM that the client wants. Without a client
/// format, or when both are the same, there is no converter and packets pass as they are.
///
/// Failures are thrown as HvXException.
class ExtAudioFile final : public TOpaqueObject<ExtAudioFileRef, ExtAudioFile> {
 public:
  ExtAudioFile();
  ~ExtAudioFile() override;

  void PrintObject(FILE*) override {}

  void Open(QLURLRef url);
  void Wrap(AudioFileID file, bool forWriting);
  void CreateNew(QLURLRef url, OSType fileType, const AudioStreamBasicDescription& format, UInt32 flags,
                 const AudioChannelLayout* layout);
  /// Finishes in any case and returns what went wrong first.
  OSStatus Close() noexcept;

  /// ioData's buffers say how much room there is before, and how much was read after.
  UInt32 Read(UInt32 frames, AudioBufferList& ioData);
  /// Behind all frames that wait for the writer thread. 0, or one of the two statuses for a codec that is busy.
  OSStatus Write(UInt32 frames, const AudioBufferList& data);
  void WriteFramesAsync(UInt32 frames, const AudioBufferList* data);
  void Seek(SInt64 frame);
  SInt64 Tell() const { return mFramePosition; }

  // For the writer thread.

  /// Writes one stretch of the frames that wait. False when there is nothing to do before more frames come.
  bool PerformAsyncWrites() noexcept;

  // What the properties get and set.

  struct PropertyRules {
    static constexpr OSStatus kBadSize = kExtFileError_BadPropertySize;
    static constexpr OSStatus kNotReadable = kExtFileError_UnknownProperty;
    static constexpr OSStatus kNotWritable = kExtFileError_UnknownProperty;

    PropertyRoom room = PropertyRoom::kEnough;
  };
  using PropertyRow = ::PropertyRow<ExtAudioFile, PropertyRules>;

  const AudioStreamBasicDescription& FileFormat() const { return mFileFormat; }
  const AudioStreamBasicDescription& ClientFormat() const { return mClientFormat; }
  const HvAudioChannelLayout& FileLayout() const { return mFileLayout; }
  const HvAudioChannelLayout& ClientLayout() const { return mClientLayout; }
  void SetFileChannelLayout(const HvAudioChannelLayout& layout);
  void SetClientFormat(const HvStreamBasicDescription& format, const HvAudioChannelLayout* layout);
  AudioConverterRef Converter() const { return mConverter.get(); }
  AudioFileID File() const { return mFile; }
  UInt32 FileMaxPacketSize() const { return mFileMaxPacketSize; }
  UInt32 ClientMaxPacketSize() const { return mClientMaxPacketSize; }
  SInt64 GetNumberFrames() const;
  void SetNumberFrames(SInt64 frames);
  QLArrayRef GetConverterConfig() const;
  void SetConverterProperty(UInt32 propertyID, UInt32 size, const void* value, bool ignoreErrors);
  void* GetIOBuffer() const { return mIOBuffer; }
  void SetIOBuffer(void* buffer);
  OSStatus GetFilePacketTable(AudioFilePacketTableInfo& info) const;
  void SetFilePacketTable(const AudioFilePacketTableInfo& info);
  void EnableProfiling(bool on);
  QLDictionaryRef GetInstrumentation() const;

  UInt32 codecManufacturer = 0;     // for the next converter; 0 for any
  UInt32 ioBufferSize = 64 * 1024;  // for the next buffer

 private:
  enum class State { kClosed, kReading, kCreating, kReadyToWrite, kWriting };
  struct ConverterDisposer {
    void operator()(AudioConverterRef converter) const;
  };
  using ConverterOwner = std::unique_ptr<std::remove_pointer_t<AudioConverterRef>, ConverterDisposer>;

  void RequireClosed() const;
  bool IsWriting() const { return mState >= State::kCreating; }
  HvStreamBasicDescription StoredFormat() const { return mClientFormat.formatID != 0 ? mClientFormat : mFileFormat; }
  bool IsClientPCM() const { return mClientFormat.framesPerPacket == 1; }
  /// The client's format was refused for want of a codec: what passes now would be taken for something else.
  bool LacksConverter() const { return !mConverter && mClientFormat.formatID != 0 && !(mClientFormat == mFileFormat); }

  // The file's format and what follows from it.
  void GetExistingFileInfo();
  bool FindPlayableFormat();
  void FileFormatChanged(QLURLRef url = nullptr, OSType fileType = 0, UInt32 flags = 0);
  void TakeFormatFromEncoder();
  void InitFileMaxPacketSize();
  void AllocateBuffers(bool allowUnknownSize);
  void UpdateInternals();
  void CopyEncoderCookieToFile(bool tolerateMP4);
  void MakeConverter();
  void SetConverterChannelLayout(bool output, const HvAudioChannelLayout& layout);
  SInt64 GetNumberPackets() const;
  SInt64 FileDataOffset();
  SInt64 FrameToPacket(SInt64 frame) const;
  SInt64 PacketToFrame(SInt64 packet) const;
  /// The file's frame that the client reads next.
  SInt64 FilePosition() const;
  UInt32 PreRollPackets() const;
  SInt64 ClientFrames(SInt64 decodedFrames) const;
  UInt32 EndOnPage(UInt32 packets);

  // Reading and writing.
  static OSStatus ReadInputProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                                AudioStreamPacketDescription** outPacketDescriptions, void* self);
  static OSStatus WriteInputProc(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                                 AudioStreamPacketDescription** outPacketDescriptions, void* self);
  OSStatus ReadPackets(bool forConverter, UInt32& ioPackets, AudioBufferList& ioData,
                       AudioStreamPacketDescription** outPacketDescriptions);
  UInt32 Produce(UInt32 frames, AudioBufferList& ioData, const char* operation);
  bool SkipFrames(UInt32 capacity, AudioBufferList& ioData);
  void RequireBuffers(const AudioBufferList& data) const;
  OSStatus WriteNow(UInt32 frames, const AudioBufferList& data);
  bool WriteWaitingFrames(bool all) noexcept;
  OSStatus WritePacketsFromEncoder();
  OSStatus WriteToFile(UInt32 bytes, const AudioStreamPacketDescription* descriptions, UInt32& ioPackets,
                       const void* data);
  SInt64 FramesOf(UInt32 packets, const AudioStreamPacketDescription* descriptions) const;
  OSStatus FlushEncoder();
  void StorePriming();
  OSStatus FinishAsyncWrites() noexcept;

  AudioFileID mFile = nullptr;
  OSType mFileType = 0;  // of a file that is being made
  bool mOwnsFile = false;
  State mState = State::kClosed;

  ConverterOwner mConverter;
  HvStreamBasicDescription mFileFormat;
  HvStreamBasicDescription mClientFormat;  // all 0 until the client sets one
  HvAudioChannelLayout mFileLayout;
  HvAudioChannelLayout mClientLayout;
  Float64 mDecodedRateFactor = 1;  // sample rate of the decoded format over that of the file's base format
  std::vector<UInt8> mMagicCookie;

  SInt64 mDataOffset = -1;  // asked once
  SInt64 mPacketPosition = 0;
  SInt64 mFramePosition = 0;
  SInt64 mValidFrames = 0;        // of a compressed file, as the client counts; 0 when unknown
  SInt64 mEndPosition = 0;        // the frame position behind them
  Float64 mClientRateFactor = 1;  // client frames for each decoded one
  UInt32 mPrimingFrames = 0;      // decoded ones
  SInt64 mFramesToSkip = 0;       // as the client counts
  SInt32 mPrimingOverride = -1;
  SInt32 mRemainderOverride = -1;

  void* mIOBuffer = nullptr;
  UInt32 mIOCapacity = 0;
  std::unique_ptr<UInt8[]> mOwnIOBuffer;  // null while the client's is used
  UInt32 mPacketsPerBuffer = 0;
  std::vector<AudioStreamPacketDescription> mDescriptions;
  UInt32 mFileMaxPacketSize = 0;
  UInt32 mClientMaxPacketSize = 0;
  UInt32 mPacketReadLimit = 0;

  // Frames on their way into the encoder.
  UInt32 mFramesToWrite = 0;
  const AudioBufferList* mDataToWrite = nullptr;
  bool mInputConsumed = false;
  bool mFlushing = false;

  std::unique_ptr<AsyncFrames> mAsync;
  bool mProfiling = false;
  UInt64 mTimeInIO = 0;
};
