#include "file/AudioFileObject.h"

#include <algorithm>

#include "platform/Saturate.h"

namespace {

bool IsDataFormatValid(const AudioStreamBasicDescription& format) {
  if (!(format.sampleRate >= 0 && format.sampleRate <= 3'000'000)) return false;
  if (format.channelsPerFrame < 1 || format.channelsPerFrame > 0xFFFFF) return false;
  if (format.formatID != kFormatID_LinearPCM) return true;
  const UInt64 bits = UInt64{format.bitsPerChannel} * format.channelsPerFrame;
  return format.bitsPerChannel >= 1 && format.bitsPerChannel <= 64 && format.framesPerPacket == 1 &&
         format.bytesPerPacket != 0 && format.bytesPerFrame == format.bytesPerPacket &&
         format.bytesPerPacket >= (bits + 7) / 8;
}

}  // namespace

void AudioFileObject::DoOpen(std::unique_ptr<DataSource> source, UInt8 permissions) {
  if (!(permissions & kFilePermission_Read)) Throw(kFileError_Permissions);
  mDataSource = std::move(source);
  mPermissions = permissions;
  OpenFromDataSource();
  if (!IsDataFormatValid(mDataFormat)) Throw(kFileError_InvalidFile);
}

void AudioFileObject::CheckDataFormat(const AudioStreamBasicDescription& format) {
  if (!IsDataFormatValid(format) || !IsDataFormatSupported(format)) Throw(kFileError_UnsupportedDataFormat);
}

void AudioFileObject::DoInitialize(std::unique_ptr<DataSource> source, const AudioStreamBasicDescription& format,
                                   UInt32 flags) {
  CheckDataFormat(format);
  if (!source->CanWrite()) Throw(kWritePermissionError);
  mDataSource = std::move(source);
  mPermissions = kFilePermission_ReadWrite;
  mPageAlignAudioData = !(flags & kNewFile_NoPageAlignment);
  SetFileSize(0);
  SetDataFormat(format);
  InitializeDataSource(format, flags);
}

void AudioFileObject::DoClose() {
  UpdateSizeIfNeeded();
  Close();
}

void AudioFileObject::DoOptimize() {
  if (!CanWrite()) Throw(kFileError_Permissions);
  UpdateSizeIfNeeded();
  if (!mIsOptimized) Optimize();
}

void AudioFileObject::SetDataFormat(const AudioStreamBasicDescription& format) {
  CheckDataFormat(format);
  const UInt32 oldBytesPerPacket = mDataFormat.bytesPerPacket;
  mDataFormat = format;
  if (HasConstantPackets() && format.bytesPerPacket != oldBytesPerPacket) {
    SetNumPackets(GetNumBytes() / format.bytesPerPacket);
    mMaximumPacketSize = format.bytesPerPacket;
    if (!mFirstSetFormat) SizesChanged();
  }
  mFirstSetFormat = false;
}

void AudioFileObject::UpdateSizeIfNeeded() {
  if (!mNeedsSizeUpdate) return;
  UpdateSize();
  mNeedsSizeUpdate = false;
}

void AudioFileObject::SizesChanged() {
  if (!CanWrite()) return;
  mNeedsSizeUpdate = true;
  if (mDeferSizeUpdates == 0) UpdateSizeIfNeeded();
}

void AudioFileObject::UpdateNumBytes(SInt64 count) {
  if (count == GetNumBytes()) return;
  SetNumBytes(count);
  if (HasConstantPackets()) SetNumPackets(count / mDataFormat.bytesPerPacket);
  SizesChanged();
}

void AudioFileObject::KeepPackets(SInt64 count) {
  if (HasConstantPackets()) {
    SetNumBytes(count * mDataFormat.bytesPerPacket);
  } else {
    if (!mPacketTable) Throw(kFileError_UnsupportedOperation);
    mPacketTable->Truncate(count);
    SetNumBytes(EndOfPackets());
  }
  SetNumPackets(count);
}

void AudioFileObject::AppendPacket(const AudioStreamPacketDescription& packet) {
  if (!mPacketTable) mPacketTable = std::make_unique<CompressedPacketTable>(mDataFormat.framesPerPacket);
  mPacketTable->Append(packet);
  mMaximumPacketSize = std::max(mMaximumPacketSize, packet.dataByteSize);
}

void AudioFileObject::SetFileSize(SInt64 size) {
  if (mDataSource->CanSetSize() && mDataSource->GetSize() != size) mDataSource->SetSize(size);
}

UInt32 AudioFileObject::GetBitRate() {
  const AudioStreamBasicDescription& format = mDataFormat;
  if (format.bytesPerPacket != 0 && format.framesPerPacket != 0) {
    return SaturateTo<UInt32>(Float64{8} * format.bytesPerPacket * format.sampleRate / format.framesPerPacket);
  }
  Float64 frames = static_cast<Float64>(GetNumPackets()) * format.framesPerPacket;
  if (format.framesPerPacket == 0) {
    if (!mPacketTable) Throw(kFileError_UnsupportedProperty);
    if (mPacketTable->size() != GetNumPackets()) Throw(kFileError_InvalidFile);
    frames = static_cast<Float64>(mPacketTable->FrameCount());
  }
  return frames > 0 ? SaturateTo<UInt32>(8 * static_cast<Float64>(GetNumBytes()) * format.sampleRate / frames) : 0;
}

Float64 AudioFileObject::GetEstimatedDuration() {
  if (!(mDataFormat.sampleRate > 0)) return 0;
  return static_cast<Float64>(GetNumPackets()) * mDataFormat.framesPerPacket / mDataFormat.sampleRate;
}

AudioFileValueInfo AudioFileObject::GetFormatListInfo() { return {sizeof(AudioFormatListItem), false}; }

void AudioFileObject::GetFormatList(UInt32& ioSize, void* outItems) {
  AudioFormatListItem item{mDataFormat, kChannelLayoutTag_Unknown | mDataFormat.channelsPerFrame};
  try {
    UInt32 size = GetChannelLayoutSize().size;
    std::vector<UInt8> layout(std::max<size_t>(size, sizeof(AudioChannelLayout)));
    GetChannelLayout(size, layout.data());
    if (size >= sizeof item.channelLayoutTag) std::memcpy(&item.channelLayoutTag, layout.data(), sizeof(UInt32));
  } catch (OSStatus) {
    // The file does not tell its layout.
  }
  GiveRecord(item, ioSize, outItems);
}

void AudioFileObject::GetInfoDictionary(HvQLDictionary& dictionary) {
  const QLRef duration = QLRef::Adopt(QLStringCreateWithDecimal(GetEstimatedDuration()));
  dictionary.AddString("approximate duration in seconds", duration);
}

namespace {

constexpr AudioFileValueInfo kReference{sizeof(QLTypeRef), false};

[[noreturn]] void HasNoSuchProperty() { Throw(kFileError_UnsupportedProperty); }
[[noreturn]] void HasNoUserData() { Throw(kFileError_UnsupportedOperation); }

}  // namespace

AudioFileValueInfo AudioFileObject::GetMagicCookieDataSize() { HasNoSuchProperty(); }
void AudioFileObject::GetMagicCookieData(UInt32&, void*) { HasNoSuchProperty(); }
void AudioFileObject::SetMagicCookieData(UInt32, const void*) { Throw(kFileError_InvalidChunk); }
AudioFileValueInfo AudioFileObject::GetChannelLayoutSize() { HasNoSuchProperty(); }
void AudioFileObject::GetChannelLayout(UInt32&, void*) { HasNoSuchProperty(); }
void AudioFileObject::SetChannelLayout(UInt32, const void*) { HasNoSuchProperty(); }
AudioFileValueInfo AudioFileObject::GetMarkerListSize() { HasNoSuchProperty(); }
void AudioFileObject::GetMarkerList(UInt32&, void*) { HasNoSuchProperty(); }
void AudioFileObject::SetMarkerList(UInt32, const void*) { HasNoSuchProperty(); }
AudioFileValueInfo AudioFileObject::GetRegionListSize() { HasNoSuchProperty(); }
void AudioFileObject::GetRegionList(UInt32&, void*) { HasNoSuchProperty(); }
void AudioFileObject::SetRegionList(UInt32, const void*) { HasNoSuchProperty(); }
void AudioFileObject::SetFormatList(UInt32, const void*) { Throw(kFileError_UnsupportedOperation); }
AudioFileValueInfo AudioFileObject::GetInfoDictionarySize() { return kReference; }
void AudioFileObject::SetInfoDictionary(const HvQLDictionary&) { HasNoSuchProperty(); }
AudioFileValueInfo AudioFileObject::GetSoundCheckDictionarySize() { HasNoSuchProperty(); }
void AudioFileObject::GetSoundCheckDictionary(HvQLDictionary&) { HasNoSuchProperty(); }
void AudioFileObject::SetSoundCheckDictionary(const HvQLDictionary&) { HasNoSuchProperty(); }
QLRef AudioFileObject::GetLyrics() { HasNoSuchProperty(); }
void AudioFileObject::SetSourceBitDepth(SInt32) { HasNoSuchProperty(); }

UInt32 AudioFileObject::CountUserData(UInt32) { HasNoUserData(); }
UInt32 AudioFileObject::GetUserDataSize(UInt32, UInt32) { HasNoUserData(); }
void AudioFileObject::GetUserData(UInt32, UInt32, UInt32&, void*) { HasNoUserData(); }
void AudioFileObject::SetUserData(UInt32, UInt32, UInt32, const void*) { HasNoUserData(); }
void AudioFileObject::RemoveUserData(UInt32, UInt32) { HasNoUserData(); }
