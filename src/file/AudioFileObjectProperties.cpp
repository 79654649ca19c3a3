#include <algorithm>

#include "file/AudioFileObject.h"

const AudioFileProperty* AudioFileObject::FindProperty(UInt32 id) {
  using Self = AudioFileObject;
  static constexpr AudioFileProperty kProperties[] = {
      {kFileProperty_NumberBytes, sizeof(SInt64), FileCall<&Self::GetNumBytes>, FileCall<&Self::LowerNumBytes>},
      {kFileProperty_NumberPackets, sizeof(SInt64), FileCall<&Self::GetNumPackets>, FileCall<&Self::LowerNumPackets>},
      {kFileProperty_DataFormat, sizeof(AudioStreamBasicDescription), FileCall<&Self::GetDataFormat>,
       FileCall<&Self::UpdateDataFormat>},
      {kFileProperty_DeferSizeUpdates, sizeof(UInt32), FileCall<&Self::GetDeferSizeUpdates>,
       FileCall<&Self::SetDeferSizeUpdates>},
      {kFileProperty_DataOffset, sizeof(SInt64), FileCall<&Self::GetDataOffset>},
      {kFileProperty_FileType, sizeof(OSType), FileCall<&Self::GetFileType>},
      {kFileProperty_IsOptimized, sizeof(UInt32), FileCall<&Self::GetIsOptimized>},
      {kFileProperty_MaximumPacketSize, sizeof(UInt32), FileCall<&Self::FindMaximumPacketSize>},
      {kFileProperty_PacketSizeUpperBound, sizeof(UInt32), FileCall<&Self::GetPacketSizeUpperBound>},
      {kFileProperty_BitRate, sizeof(UInt32), FileCall<&Self::GetBitRate>},
      {kFileProperty_EstimatedDuration, sizeof(Float64), FileCall<&Self::GetEstimatedDuration>},
      {kFileProperty_IsAtEnd, sizeof(UInt32), FileCall<&Self::IsAtEnd>},
      {kFileProperty_SourceBitDepth, sizeof(SInt32), FileCall<&Self::GetSourceBitDepthOrBits>,
       FileCall<&Self::SetSourceBitDepth>, FileCall<&Self::GetSourceBitDepthSize>},
      {kFileProperty_PacketToFrame, sizeof(AudioFileFrameTranslation), FileCall<&Self::PacketToFrame>},
      {kFileProperty_FrameToPacket, sizeof(AudioFileFrameTranslation), FileCall<&Self::FrameToPacket>},
      {kFileProperty_PacketToByte, sizeof(AudioBytePacketTranslation), FileCall<&Self::PacketToByte>},
      {kFileProperty_ByteToPacket, sizeof(AudioBytePacketTranslation), FileCall<&Self::ByteToPacket>},
      {kFileProperty_InfoDictionary, sizeof(QLDictionaryRef), FileCall<&Self::CopyInfoDictionary>,
       FileCall<&Self::TakeInfoDictionary>, FileCall<&Self::GetInfoDictionarySize>},
      {kFileProperty_SoundCheckDictionary, sizeof(QLDictionaryRef), FileCall<&Self::CopySoundCheckDictionary>,
       FileCall<&Self::TakeSoundCheckDictionary>, FileCall<&Self::GetSoundCheckDictionarySize>},
      {kFileProperty_Lyrics, 0, FileCall<&Self::GetLyricsString>, nullptr,
       [](AudioFileObject&) {
         return AudioFileValueInfo{sizeof(QLStringRef), false};
       }},
      {kFileProperty_ChannelLayout, 0, FileCall<&Self::GetWholeChannelLayout>, FileCall<&Self::SetChannelLayout>,
       FileCall<&Self::GetChannelLayoutSize>},
      {kFileProperty_MagicCookie, 0, FileCall<&Self::GetMagicCookieData>, FileCall<&Self::SetMagicCookieData>,
       FileCall<&Self::GetMagicCookieDataSize>},
      {kFileProperty_MarkerList, 0, FileCall<&Self::GetMarkerList>, FileCall<&Self::SetMarkerList>,
       FileCall<&Self::GetMarkerListSize>},
      {kFileProperty_RegionList, 0, FileCall<&Self::GetClearedRegionList>, FileCall<&Self::SetRegionList>,
       FileCall<&Self::GetRegionListSize>},
      {kFileProperty_FormatList, 0, FileCall<&Self::GetFormatList>, FileCall<&Self::SetFormatList>,
       FileCall<&Self::GetFormatListInfo>},
  };
  return FindFileProperty(kProperties, id);
}

AudioFileValueInfo AudioFileObject::GetPropertyInfo(UInt32 id) {
  const AudioFileProperty* property = FindProperty(id);
  if (!property) Throw(kFileError_UnsupportedProperty);
  return property->info ? property->info(*this) : AudioFileValueInfo{property->size, property->set != nullptr};
}

void AudioFileObject::GetProperty(UInt32 id, UInt32& ioSize, void* outValue) {
  const AudioFileProperty* property = FindProperty(id);
  if (!property || !property->get) Throw(kFileError_UnsupportedProperty);
  if (property->size != 0 && ioSize != property->size) Throw(kFileError_BadPropertySize);
  property->get(*this, ioSize, outValue);
}

void AudioFileObject::SetProperty(UInt32 id, UInt32 size, const void* value) {
  const AudioFileProperty* property = FindProperty(id);
  if (!CanWrite() && !(property && property->settableWhenReadOnly)) Throw(kFileError_Permissions);
  if (!property || !property->set) Throw(kFileError_UnsupportedProperty);
  if (property->size != 0 && size != property->size) Throw(kFileError_BadPropertySize);
  property->set(*this, size, value);
}

void AudioFileObject::LowerNumBytes(SInt64 count) {
  if (count < 0) Throw(kParameterError);
  if (count > GetNumBytes()) Throw(kFileError_UnsupportedOperation);
  if (count == GetNumBytes()) return;
  // The headers must be right for the file as it is before anything is cut off it.
  UpdateSizeIfNeeded();
  if (HasConstantPackets()) {
    SetNumBytes(count);
    SetNumPackets(count / mDataFormat.bytesPerPacket);
  } else {
    ScanForPackets(DataSource::kUnknownSize);
    KeepPackets(CountPacketsUpTo(count));
  }
  mNeedsSizeUpdate = true;
  UpdateSizeIfNeeded();
}

void AudioFileObject::LowerNumPackets(SInt64 count) {
  if (count < 0) Throw(kParameterError);
  if (count > GetNumPackets()) Throw(kFileError_UnsupportedOperation);
  if (count == GetNumPackets()) return;
  UpdateSizeIfNeeded();
  KeepPackets(count);
  SizesChanged();
}

SInt32 AudioFileObject::GetSourceBitDepthOrBits() {
  const std::optional<SInt32> depth = GetSourceBitDepth();
  if (depth.value_or(0) != 0) return *depth;
  if (mDataFormat.formatID == kFormatID_LinearPCM) {
    const auto bits = static_cast<SInt32>(mDataFormat.bitsPerChannel);
    return mDataFormat.formatFlags & kStreamFormat_Float ? -bits : bits;
  }
  if (!depth) Throw(kFileError_UnsupportedProperty);
  return 0;
}

void AudioFileObject::GetWholeChannelLayout(UInt32& ioSize, void* outLayout) {
  const AudioFileValueInfo info = GetChannelLayoutSize();
  if (info.size == 0 && info.writable) Throw(kFileError_InvalidChunk);  // it can have one, but has none
  if (ioSize != info.size) Throw(kFileError_BadPropertySize);
  GetChannelLayout(ioSize, outLayout);
}

void AudioFileObject::GetClearedRegionList(UInt32& ioSize, void* outList) {
  std::memset(outList, 0, ioSize);
  GetRegionList(ioSize, outList);
}

void AudioFileObject::GetLyricsString(UInt32& ioSize, void* outString) {
  if (ioSize < sizeof(QLStringRef)) Throw(kFileError_BadPropertySize);
  ioSize = sizeof(QLStringRef);
  const auto lyrics = GetLyrics().Release<QLStringRef>();
  std::memcpy(outString, &lyrics, sizeof lyrics);
}

QLRef AudioFileObject::CopyInfoDictionary() {
  HvQLDictionary dictionary;
  GetInfoDictionary(dictionary);
  return QLRef::Retain(dictionary.Get());
}

QLRef AudioFileObject::CopySoundCheckDictionary() {
  HvQLDictionary dictionary;
  GetSoundCheckDictionary(dictionary);
  return QLRef::Retain(dictionary.Get());
}
