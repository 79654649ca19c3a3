/*
 * Answers property calls by looking up a row and letting it call back into the file object. The
 * lookup is virtual, so a format can put its own rows in place of these. Most rows name a getter,
 * some also a setter and a function for the size. The functions below the lookup adapt what
 * formats define to what applications expect. Lowering a count shortens the audio data and brings
 * the header up to date around it.
 */
#include <algorithm>

#include "file/AudioFileObject.h"

const AudioFileProperty* AudioFileObject::FindProperty(UInt32 id) {
  using Self = AudioFileObject;
  // Static, so that the pointer to a row stays valid after the return. The rows bind to virtual
  // functions of the base, so overrides in a format are reached without a row of their own.
  static constexpr AudioFileProperty kProperties[] = {
      Property<&Self::GetNumBytes, &Self::LowerNumBytes>(kFileProperty_NumberBytes),
      Property<&Self::GetNumPackets, &Self::LowerNumPackets>(kFileProperty_NumberPackets),
      Property<&Self::mDataFormat, &Self::UpdateDataFormat>(kFileProperty_DataFormat),
      Property<&Self::mDeferSizeUpdates, &Self::mDeferSizeUpdates>(kFileProperty_DeferSizeUpdates),
      Property<&Self::mDataOffset>(kFileProperty_DataOffset),
      Property<&Self::GetFileType>(kFileProperty_FileType),
      Property<&Self::GetIsOptimized>(kFileProperty_IsOptimized),
      Property<&Self::FindMaximumPacketSize>(kFileProperty_MaximumPacketSize),
      Property<&Self::GetPacketSizeUpperBound>(kFileProperty_PacketSizeUpperBound),
      Property<&Self::GetBitRate>(kFileProperty_BitRate),
      Property<&Self::GetEstimatedDuration>(kFileProperty_EstimatedDuration),
      Property<&Self::IsAtEnd>(kFileProperty_IsAtEnd),
      Property<&Self::GetSourceBitDepthOrBits, &Self::SetSourceBitDepth, &Self::GetSourceBitDepthSize>(
          kFileProperty_SourceBitDepth),
      Property<&Self::PacketToFrame>(kFileProperty_PacketToFrame),
      Property<&Self::FrameToPacket>(kFileProperty_FrameToPacket),
      Property<&Self::PacketToByte>(kFileProperty_PacketToByte),
      Property<&Self::ByteToPacket>(kFileProperty_ByteToPacket),
      Property<&Self::CopyInfoDictionary, &Self::TakeInfoDictionary, &Self::GetInfoDictionarySize>(
          kFileProperty_InfoDictionary),
      Property<&Self::CopySoundCheckDictionary, &Self::TakeSoundCheckDictionary, &Self::GetSoundCheckDictionarySize>(
          kFileProperty_SoundCheckDictionary),
      Property<&Self::GetLyrics>(kFileProperty_Lyrics, {.room = PropertyRoom::kEnough}),
      PropertyInPlace<&Self::GetWholeChannelLayout, &Self::SetChannelLayout, &Self::GetChannelLayoutSize>(
          kFileProperty_ChannelLayout),
      PropertyInPlace<&Self::GetMagicCookieData, &Self::SetMagicCookieData, &Self::GetMagicCookieDataSize>(
          kFileProperty_MagicCookie),
      PropertyInPlace<&Self::GetMarkerList, &Self::SetMarkerList, &Self::GetMarkerListSize>(kFileProperty_MarkerList),
      PropertyInPlace<&Self::GetClearedRegionList, &Self::SetRegionList, &Self::GetRegionListSize>(
          kFileProperty_RegionList),
      PropertyInPlace<&Self::GetFormatList, &Self::SetFormatList, &Self::GetFormatListInfo>(kFileProperty_FormatList),
  };
  // The scope operator is needed: the member of the same name would hide the free function.
  return ::FindProperty(kProperties, id);
}

AudioFileValueInfo AudioFileObject::GetPropertyInfo(UInt32 id) {
  const AudioFileProperty* property = FindProperty(id);
  if (!property) Throw(kFileError_UnsupportedProperty);
  return property->Info(*this);
}

void AudioFileObject::GetProperty(UInt32 id, UInt32& ioSize, void* outValue) {
  const AudioFileProperty* property = FindProperty(id);
  if (!property) Throw(kFileError_UnsupportedProperty);
  property->Get(*this, ioSize, outValue);
}

void AudioFileObject::SetProperty(UInt32 id, UInt32 size, const void* value) {
  const AudioFileProperty* property = FindProperty(id);
  // Comes before the test for an unknown property, so in a file that is only read an unknown ID
  // gives the permissions error, not the unsupported one.
  if (!CanWrite() && !(property && property->rules.settableWhenReadOnly)) Throw(kFileError_Permissions);
  if (!property) Throw(kFileError_UnsupportedProperty);
  property->Set(*this, {static_cast<const UInt8*>(value), size});
}

void AudioFileObject::LowerNumBytes(SInt64 count) {
  if (count < 0) Throw(kParameterError);
  // The count can only go down. The present count is accepted and changes nothing.
  if (count > GetNumBytes()) Throw(kFileError_UnsupportedOperation);
  if (count == GetNumBytes()) return;
  // The headers must be right for the file as it is before anything is cut off it.
  UpdateSizeIfNeeded();
  if (HasConstantPackets()) {
    SetNumBytes(count);
    // The count of bytes is taken as given and packets are rounded down: 10 bytes at 4 per packet
    // leave 2 packets.
    SetNumPackets(count / mDataFormat.bytesPerPacket);
  } else {
    // The table must be complete before it is cut, or packets not found yet would be missing from
    // the count. A packet that reaches behind the new end is dropped whole.
    ScanForPackets(DataSource::kUnknownSize);
    KeepPackets(CountPacketsUpTo(count));
  }
  // The update above dealt with the old sizes, so the new ones must be marked as stale again for
  // the next call to write them.
  mNeedsSizeUpdate = true;
  UpdateSizeIfNeeded();
}

void AudioFileObject::LowerNumPackets(SInt64 count) {
  if (count < 0) Throw(kParameterError);
  if (count > GetNumPackets()) Throw(kFileError_UnsupportedOperation);
  if (count == GetNumPackets()) return;
  // As in LowerNumBytes, the header is settled for the old sizes before packets are dropped.
  UpdateSizeIfNeeded();
  KeepPackets(count);
  // Unlike the direct update in LowerNumBytes, this one may be put off.
  SizesChanged();
}

SInt32 AudioFileObject::GetSourceBitDepthOrBits() {
  const std::optional<SInt32> depth = GetSourceBitDepth();
  // No depth and a depth of zero both go on to the linear PCM case below.
  if (depth.value_or(0) != 0) return *depth;
  if (mDataFormat.formatID == kFormatID_LinearPCM) {
    const auto bits = static_cast<SInt32>(mDataFormat.bitsPerChannel);
    // Floating point is told by the sign: 32-bit float samples give -32, 32-bit integers 32.
    return mDataFormat.formatFlags & kStreamFormat_Float ? -bits : bits;
  }
  // For other formats an unknown depth is an error, while a stored zero is returned as zero.
  if (!depth) Throw(kFileError_UnsupportedProperty);
  return 0;
}

void AudioFileObject::GetWholeChannelLayout(UInt32& ioSize, void* outLayout) {
  const AudioFileValueInfo info = GetChannelLayoutSize();
  if (info.size == 0 && info.writable) Throw(kFileError_InvalidChunk);  // it can have one, but has none
  // The room must match exactly; a larger buffer is refused too.
  if (ioSize != info.size) Throw(kFileError_BadPropertySize);
  GetChannelLayout(ioSize, outLayout);
}

void AudioFileObject::GetClearedRegionList(UInt32& ioSize, void* outList) {
  // Must come first: bytes that the format's getter does not fill then read as zero.
  std::memset(outList, 0, ioSize);
  GetRegionList(ioSize, outList);
}

QLRef AudioFileObject::CopyInfoDictionary() {
  HvQLDictionary dictionary;
  GetInfoDictionary(dictionary);
  // The local dictionary ends with this function, so the result takes a reference of its own.
  return QLRef::Retain(dictionary.Get());
}

QLRef AudioFileObject::CopySoundCheckDictionary() {
  HvQLDictionary dictionary;
  GetSoundCheckDictionary(dictionary);
  return QLRef::Retain(dictionary.Get());
}
