#pragma once

#include <cmath>
#include <memory>
#include <optional>
#include <vector>

#include "Sonorix/ExtAudioFile.h"
#include "platform/Saturate.h"
#include "utility/HvBufferList.h"
#include "utility/OpaqueObject.h"
#include "utility/PropertyTable.h"

/// To the nearest one: where rates differ, a frame falls between others.
inline SInt64 RoundFrames(Float64 frames) { return SaturateTo<SInt64>(std::floor(frames + 0.5)); }

/// An audio file with the converter between what it holds and the linear PCM that the client wants. Without a client
/// format, or when both are the same, there is no converter and packets pass as they are. A file is either read or
/// written; what the other kind does ends with a status here.
///
/// Failures are thrown as HvXException.
class ExtAudioFile : public TOpaqueObject<ExtAudioFileRef, ExtAudioFile> {
 public:
  ~ExtAudioFile() override { CloseFile(); }

  void PrintObject(FILE*) override {}

  /// Finishes in any case and returns what went wrong first.
  virtual OSStatus Close() noexcept { return CloseFile(); }

  /// ioData's buffers say how much room there is before, and how much was read after.
  virtual UInt32 Read(UInt32 frames, AudioBufferList& ioData);
  /// Behind all frames that wait for the writer thread. 0, or one of the two statuses for a codec that is busy.
  virtual OSStatus Write(UInt32 frames, const AudioBufferList& data);
  virtual void WriteFramesAsync(UInt32 frames, const AudioBufferList* data);
  void Seek(SInt64 frame);
  SInt64 Tell() const { return mFramePosition; }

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
  virtual void SetFileChannelLayout(const HvAudioChannelLayout& layout) { mFileLayout = layout; }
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
  virtual void SetFilePacketTable(const AudioFilePacketTableInfo& info);
  void EnableProfiling(bool on);
  QLDictionaryRef GetInstrumentation() const;

  UInt32 codecManufacturer = 0;     // for the next converter; 0 for any
  UInt32 ioBufferSize = 64 * 1024;  // for the next buffer

 protected:
  ExtAudioFile() = default;

  // What readers and writers do in their own ways.

  /// To a frame of the file.
  virtual void SeekTo(SInt64 frame);
  virtual void RequireNoFramesYet() const {}
  /// Makes the converter when there is none, and gives it the layouts.
  virtual void PrepareConverter() = 0;
  /// Derives what depends on the converter and the file's format.
  virtual void UpdateInternals() = 0;
  virtual void ConverterChanged() {}

  void MakeConverter(const AudioStreamBasicDescription& source, const AudioStreamBasicDescription& destination,
                     OSType codecType, const std::vector<UInt8>& decoderCookie);
  void SetConverterChannelLayout(bool output, const HvAudioChannelLayout& layout);
  void UpdateInternals(UInt32 clientSideOfConverter);
  void GetExistingFileInfo();
  void InitFileMaxPacketSize();
  void AllocateBuffers(bool allowUnknownSize);
  void RequireBuffers(const AudioBufferList& data) const;
  OSStatus CloseFile() noexcept;

  bool IsClientPCM() const { return mClientFormat.framesPerPacket == 1; }
  /// The client's format was refused for want of a codec: what passes now would be taken for something else.
  bool LacksConverter() const { return !mConverter && mClientFormat.formatID != 0 && !(mClientFormat == mFileFormat); }
  SInt64 FramesOf(UInt32 packets, const AudioStreamPacketDescription* descriptions) const;
  UInt32 EndOnPage(UInt32 packets);
  /// For the time that the file itself takes; null while nobody wants to know.
  UInt64* TimeInIO() { return mProfiling ? &mTimeInIO : nullptr; }

  struct ConverterDisposer {
    void operator()(AudioConverterRef converter) const;
  };

  AudioFileID mFile = nullptr;
  bool mOwnsFile = false;
  std::unique_ptr<std::remove_pointer_t<AudioConverterRef>, ConverterDisposer> mConverter;
  HvStreamBasicDescription mFileFormat;
  HvStreamBasicDescription mClientFormat;  // all 0 until the client sets one
  HvAudioChannelLayout mFileLayout;
  HvAudioChannelLayout mClientLayout;

  SInt64 mPacketPosition = 0;
  SInt64 mFramePosition = 0;
  SInt64 mValidFrames = 0;        // of a compressed file, as the client counts; 0 when unknown
  Float64 mClientRateFactor = 1;  // client frames for each decoded one
  UInt32 mPrimingFrames = 0;      // decoded ones

  void* mIOBuffer = nullptr;
  UInt32 mIOCapacity = 0;
  UInt32 mPacketsPerBuffer = 0;
  std::vector<AudioStreamPacketDescription> mDescriptions;
  UInt32 mFileMaxPacketSize = 0;
  UInt32 mClientMaxPacketSize = 0;

 private:
  bool FindPlayableFormat();
  SInt64 GetNumberPackets() const;
  SInt64 FileDataOffset();

  Float64 mDecodedRateFactor = 1;         // sample rate of the decoded format over that of the file's base format
  SInt64 mDataOffset = -1;                // asked once
  std::unique_ptr<UInt8[]> mOwnIOBuffer;  // null while the client's is used
  SInt32 mPrimingOverride = -1;
  SInt32 mRemainderOverride = -1;
  bool mProfiling = false;
  UInt64 mTimeInIO = 0;
};
