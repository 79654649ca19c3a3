#pragma once

#include <memory>
#include <optional>

#include "file/AudioFileProperty.h"
#include "file/CompressedPacketTable.h"
#include "file/DataSource.h"
#include "utility/HvQLCollections.h"

/// An open audio file. Each format derives a class from it; what a format has to say is what it overrides.
/// Failures are thrown as statuses. Positions in audio data count from its start.
///
/// A format must define IsDataFormatSupported, OpenFromDataSource for reading, InitializeDataSource for writing, and
/// UpdateSize when its header tells sizes. One whose packets vary in size lists them with AppendPacket, at once or in
/// ScanForPackets; then everything about packets is answered here.
class AudioFileObject {
 public:
  using PropertyRow = AudioFileProperty;

  explicit AudioFileObject(OSType fileType) : mFileType(fileType) {}
  virtual ~AudioFileObject() = default;
  AudioFileObject(const AudioFileObject&) = delete;
  AudioFileObject& operator=(const AudioFileObject&) = delete;

  // The life of a file, as the public functions call it.

  void DoOpen(std::unique_ptr<DataSource> source, UInt8 permissions);
  /// Throws 'fmt?' for a format that cannot be written into such a file.
  void CheckDataFormat(const AudioStreamBasicDescription& format);
  /// Makes a new file of whatever the source holds; with a format that cannot be, it leaves it alone.
  void DoInitialize(std::unique_ptr<DataSource> source, const AudioStreamBasicDescription& format, UInt32 flags);
  /// When it throws, the file is still open unless IsOpen() says otherwise.
  void DoClose();
  void DoOptimize();
  bool IsOpen() const { return mDataSource != nullptr; }
  bool CanWrite() const { return mPermissions & kFilePermission_Write; }

  // Audio data. Reads end where the data ends and say how much there was.

  virtual UInt32 ReadBytes(bool useCache, SInt64 start, UInt32 count, void* buffer);
  /// The count is right also when it throws.
  virtual void WriteBytes(bool useCache, SInt64 start, UInt32& ioCount, const void* buffer);
  /// Descriptions may be null. Without a buffer only the descriptions are given.
  virtual void ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions, SInt64 start,
                           UInt32& ioPackets, void* buffer);
  /// Reads as many whole packets as fit in ioBytes.
  virtual void ReadPacketData(bool useCache, UInt32& ioBytes, AudioStreamPacketDescription* descriptions, SInt64 start,
                              UInt32& ioPackets, void* buffer);
  /// The count is right also when it throws.
  virtual void WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start,
                            UInt32& ioPackets, const void* buffer);

  // Properties.

  AudioFileValueInfo GetPropertyInfo(UInt32 id);
  void GetProperty(UInt32 id, UInt32& ioSize, void* outValue);
  void SetProperty(UInt32 id, UInt32 size, const void* value);
  /// Null for a property that such files do not have.
  virtual const AudioFileProperty* FindProperty(UInt32 id);

  const AudioStreamBasicDescription& DataFormat() const { return mDataFormat; }
  virtual SInt64 GetNumBytes() { return mNumBytes; }
  virtual SInt64 GetNumPackets() { return mNumPackets; }
  /// The largest packet there is.
  virtual UInt32 FindMaximumPacketSize() { return mMaximumPacketSize; }
  /// What no packet exceeds, without looking for it.
  virtual UInt32 GetPacketSizeUpperBound() { return mMaximumPacketSize; }
  /// Seconds; an estimate while not all packets are known.
  virtual Float64 GetEstimatedDuration();
  UInt32 GetBitRate();

  // What most formats do not have answers 'pty?'. A get is given the room and says how much it used.

  virtual AudioFileValueInfo GetMagicCookieDataSize();
  virtual void GetMagicCookieData(UInt32& ioSize, void* outData);
  virtual void SetMagicCookieData(UInt32 size, const void* data);
  virtual AudioFileValueInfo GetChannelLayoutSize();
  virtual void GetChannelLayout(UInt32& ioSize, void* outLayout);
  virtual void SetChannelLayout(UInt32 size, const void* layout);
  virtual AudioFileValueInfo GetMarkerListSize();
  virtual void GetMarkerList(UInt32& ioSize, void* outList);
  virtual void SetMarkerList(UInt32 size, const void* list);
  virtual AudioFileValueInfo GetRegionListSize();
  virtual void GetRegionList(UInt32& ioSize, void* outList);
  virtual void SetRegionList(UInt32 size, const void* list);
  /// One item: the data format and its layout.
  virtual AudioFileValueInfo GetFormatListInfo();
  virtual void GetFormatList(UInt32& ioSize, void* outItems);
  virtual void SetFormatList(UInt32 size, const void* items);
  /// The dictionaries' sizes are those of references.
  virtual AudioFileValueInfo GetInfoDictionarySize();
  /// Adds the duration; formats add what the file says under the keys of InfoDictionary.h.
  virtual void GetInfoDictionary(HvQLDictionary& dictionary);
  virtual void SetInfoDictionary(const HvQLDictionary& dictionary);
  virtual AudioFileValueInfo GetSoundCheckDictionarySize();
  virtual void GetSoundCheckDictionary(HvQLDictionary& dictionary);
  virtual void SetSoundCheckDictionary(const HvQLDictionary& dictionary);
  virtual QLRef GetLyrics();
  /// None when the file does not tell it.
  virtual std::optional<SInt32> GetSourceBitDepth() { return std::nullopt; }
  virtual void SetSourceBitDepth(SInt32 depth);

  // Data that an application keeps in the file.

  virtual UInt32 CountUserData(UInt32 userDataID);
  virtual UInt32 GetUserDataSize(UInt32 userDataID, UInt32 index);
  virtual void GetUserData(UInt32 userDataID, UInt32 index, UInt32& ioSize, void* outData);
  virtual void SetUserData(UInt32 userDataID, UInt32 index, UInt32 size, const void* data);
  virtual void RemoveUserData(UInt32 userDataID, UInt32 index);

 protected:
  // What a format defines.

  virtual bool IsDataFormatSupported(const AudioStreamBasicDescription& format) = 0;
  /// Reads the headers: sets the data format, offset and counts.
  virtual void OpenFromDataSource() { Throw(kFileError_UnsupportedOperation); }
  /// Writes the headers of a new file, whose data format is set.
  virtual void InitializeDataSource(const AudioStreamBasicDescription& /*format*/, UInt32 /*flags*/) {
    Throw(kFileError_UnsupportedOperation);
  }
  /// Writes the sizes into the headers and cuts the file behind the audio data.
  virtual void UpdateSize() {}
  /// Ends the file and lets go of the source.
  virtual void Close() { mDataSource.reset(); }
  /// Makes the audio data the last thing in the file.
  virtual void Optimize() { mIsOptimized = true; }
  /// An application changes the data format of a file that it writes.
  virtual void UpdateDataFormat(const AudioStreamBasicDescription& format) { SetDataFormat(format); }
  /// Throws 'off?' unless audio data may reach up to that position.
  virtual void CheckFilePosition(SInt64) {}
  /// Lists packets until there are that many or no more. With a source it looks only there, for packets that
  /// follow the last one; then the end of the source is not the end of the data.
  virtual void ScanForPackets(SInt64 /*packetCount*/, DataSource* /*source*/ = nullptr) {}
  /// Forgets packets at the end, and the bytes behind them.
  virtual void KeepPackets(SInt64 count);

  virtual void SetNumBytes(SInt64 count) { mNumBytes = count; }
  virtual void SetNumPackets(SInt64 count) { mNumPackets = count; }

  // What formats use.

  void SetDataFormat(const AudioStreamBasicDescription& format);
  void AppendPacket(const AudioStreamPacketDescription& packet);
  /// What an application wants to write. Throws unless the packets lie in its bytes and follow the last one.
  std::span<const AudioStreamPacketDescription> CheckNewPackets(UInt32 bytes,
                                                                const AudioStreamPacketDescription* descriptions,
                                                                SInt64 start, UInt32 count, const void* buffer);
  /// Writes bytes behind the last packet and lists the packets in them, as far as they were written. The packets'
  /// offsets count from where the run has runStart.
  void AppendRun(bool useCache, ByteSpan run, SInt64 runStart, std::span<const AudioStreamPacketDescription> packets,
                 UInt32& ioPackets);
  /// What a failed write leaves of a packet at the end of the file is no audio, and what comes next would not be found
  /// behind it.
  void CutOffFragment(SInt64 dataEnd);
  SInt64 CountListedPackets() const { return mPacketTable ? mPacketTable->size() : 0; }
  /// The end of the last listed packet.
  SInt64 EndOfPackets() const { return mPacketTable ? mPacketTable->End() : 0; }
  /// The first that do not reach behind a position.
  SInt64 CountPacketsUpTo(SInt64 position) const;
  bool HasConstantPackets() const { return mDataFormat.bytesPerPacket != 0; }
  /// Takes the new count and brings the header up to date, now or later.
  void UpdateNumBytes(SInt64 count);
  void UpdateSizeIfNeeded();
  /// The sizes in the header are stale: writes them, unless that can wait.
  void SizesChanged();
  /// Cuts or extends the file unless it has that size.
  void SetFileSize(SInt64 size);

  std::unique_ptr<DataSource> mDataSource;
  std::unique_ptr<CompressedPacketTable> mPacketTable;  // made by AppendPacket
  AudioStreamBasicDescription mDataFormat{};
  SInt64 mNumBytes = 0;
  SInt64 mNumPackets = 0;
  SInt64 mDataOffset = 0;  // of the audio data in the file
  UInt32 mMaximumPacketSize = 0;
  const OSType mFileType;
  UInt8 mPermissions = 0;
  bool mIsOptimized = true;  // nothing lies behind the audio data
  bool mPageAlignAudioData = true;
  bool mNeedsSizeUpdate = false;

 private:
  void ReadConstantPackets(bool useCache, UInt32& outBytes, SInt64 start, UInt32& ioPackets, void* buffer);
  void WriteConstantPackets(bool useCache, SInt64 start, UInt32& ioPackets, const void* buffer);
  void AppendPackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start,
                     UInt32& ioPackets, const void* buffer);
  /// Takes the new end of audio data that was written.
  void DataWritten(SInt64 end);

  void PacketToFrame(AudioFileFrameTranslation& translation);
  void FrameToPacket(AudioFileFrameTranslation& translation);
  void PacketToByte(AudioBytePacketTranslation& translation);
  void ByteToPacket(AudioBytePacketTranslation& translation);
  Float64 EstimatePacketSize() const;

  // Behind the rows of the property table.
  OSType GetFileType() { return mFileType; }
  UInt32 GetIsOptimized() { return mIsOptimized; }
  void LowerNumBytes(SInt64 count);
  void LowerNumPackets(SInt64 count);
  UInt32 IsAtEnd() { return mDataSource->GetPos() >= mDataOffset + GetNumBytes(); }
  AudioFileValueInfo GetSourceBitDepthSize() { return {sizeof(SInt32), CanWrite()}; }
  SInt32 GetSourceBitDepthOrBits();
  void GetWholeChannelLayout(UInt32& ioSize, void* outLayout);
  void GetClearedRegionList(UInt32& ioSize, void* outList);
  QLRef CopyInfoDictionary();
  void TakeInfoDictionary(QLDictionaryRef dictionary) { SetInfoDictionary(HvDictionary(dictionary)); }
  QLRef CopySoundCheckDictionary();
  void TakeSoundCheckDictionary(QLDictionaryRef dictionary) { SetSoundCheckDictionary(HvDictionary(dictionary)); }

  UInt32 mDeferSizeUpdates = 1;
  bool mFirstSetFormat = true;
};
