#pragma once

#include "file/formats/ChunkyAudioFile.h"
#include "file/formats/HVFChunks.h"

/// The system's own file: holds any data format, with 64-bit sizes. The audio chunk of a file that is being recorded
/// says that it reaches to the end of the file.
class HVFAudioFile : public ChunkyAudioFile {
 public:
  explicit HVFAudioFile(OSType fileType);

  const AudioFileProperty* FindProperty(UInt32 id) override;
  void WriteBytes(bool useCache, SInt64 start, UInt32& ioCount, const void* buffer) override;
  void WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start,
                    UInt32& ioPackets, const void* buffer) override;
  Float64 GetEstimatedDuration() override;

  AudioFileValueInfo GetMagicCookieDataSize() override;
  void GetMagicCookieData(UInt32& ioSize, void* outData) override;
  void SetMagicCookieData(UInt32 size, const void* data) override;
  AudioFileValueInfo GetChannelLayoutSize() override;
  void GetChannelLayout(UInt32& ioSize, void* outLayout) override;
  void SetChannelLayout(UInt32 size, const void* layout) override;
  AudioFileValueInfo GetMarkerListSize() override;
  void GetMarkerList(UInt32& ioSize, void* outList) override;
  void SetMarkerList(UInt32 size, const void* list) override;
  AudioFileValueInfo GetRegionListSize() override;
  void GetRegionList(UInt32& ioSize, void* outList) override;
  void SetRegionList(UInt32 size, const void* list) override;
  AudioFileValueInfo GetFormatListInfo() override;
  void GetFormatList(UInt32& ioSize, void* outItems) override;
  void SetFormatList(UInt32 size, const void* items) override;
  AudioFileValueInfo GetInfoDictionarySize() override { return {sizeof(QLTypeRef), true}; }
  void GetInfoDictionary(HvQLDictionary& dictionary) override;
  void SetInfoDictionary(const HvQLDictionary& dictionary) override;
  // Sound check is part of the info.
  AudioFileValueInfo GetSoundCheckDictionarySize() override { return GetInfoDictionarySize(); }
  void GetSoundCheckDictionary(HvQLDictionary& dictionary) override { GetInfoDictionary(dictionary); }
  void SetSoundCheckDictionary(const HvQLDictionary& dictionary) override { SetInfoDictionary(dictionary); }
  std::optional<SInt32> GetSourceBitDepth() override;
  void SetSourceBitDepth(SInt32 depth) override;

 private:
  bool IsDataFormatSupported(const AudioStreamBasicDescription& format) override;
  void OpenFromDataSource() override;
  void InitializeDataSource(const AudioStreamBasicDescription& format, UInt32 flags) override;
  void UpdateDataFormat(const AudioStreamBasicDescription& format) override;
  void UpdateSize() override;
  /// So that the packet table finds room before the audio data.
  SInt64 GetAlignedDataOffset(SInt64 sizeOfChunks) const override;
  void Close() override;

  void WriteDescription(const AudioStreamBasicDescription& format);
  void OpenSoundData(const ChunkInfo& chunk, SInt64 fileSize);
  void AudioChanges();

  /// Whether each packet has an entry in the packet table.
  bool HasPacketEntries() const { return mDataFormat.bytesPerPacket == 0 || mDataFormat.framesPerPacket == 0; }
  void ParsePacketTableChunk();
  void UpdatePacketTableChunk();
  void WritePacketTableChunk(const AudioFilePacketTableInfo& info);
  void AdjustPrimingForMultiLayerCodecs();
  SInt64 CountFrames() const;
  AudioFilePacketTableInfo GetFrameCounts();
  void SetPacketTableInfo(const AudioFilePacketTableInfo& changed);

  Float64 GetReserveDuration();
  void SetReserveDuration(Float64 seconds);
  AudioFileValueInfo GetReserveDurationSize() { return {sizeof mReserveDuration, CanWrite()}; }

  HVFStringsWrapper GetStringTable();
  void SetStringTable(const HVFStringsWrapper& strings);
  HVFRegionChunk GetRegions();
  void ReadInfo(HvQLDictionary& dictionary);

  UInt32 mEditCount = 0;  // as the file was opened
  bool mDataModified = false;
  // Of all frames in the packets, those at the ends that are no part of the recording.
  SInt32 mPrimingFrames = 0;
  SInt32 mRemainderFrames = 0;
  SInt64 mCountedFrames = 0;       // when the remainder was last right
  SInt64 mMiscountedFrames = 0;    // by which the file's own count of valid frames is larger than the packets say
  Float64 mReserveDuration = 300;  // seconds
  /// What the packets hold when the magic cookie describes several layers: the last of them.
  AudioStreamBasicDescription mLayerFormat{};
};
