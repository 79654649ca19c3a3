#include "file/stream/AudioFileStreamObject.h"

#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"
#include "utility/HvAudioChannelLayout.h"

namespace {

void EstimateByte(AudioBytePacketTranslation& translation, Float64 average) {
  translation.byte = SaturateTo<SInt64>(std::floor(static_cast<Float64>(translation.packet) * average));
  translation.flags = kBytePacketTranslation_IsEstimate;
}

void EstimatePacket(AudioBytePacketTranslation& translation, Float64 average) {
  const Float64 packets = static_cast<Float64>(translation.byte) / average;
  translation.packet = SaturateTo<SInt64>(std::floor(packets));
  translation.byteOffsetInPacket = SaturateTo<UInt32>(std::floor((packets - std::floor(packets)) * average));
  translation.flags = kBytePacketTranslation_IsEstimate;
}

template <class Value>
OSStatus Put(void* out, const Value& value) {
  std::memcpy(out, &value, sizeof value);
  return kNoError;
}

}  // namespace

void AudioFileStreamObject::Parse() {
  if (mDiscontinuityPending) {
    if (!HandleDiscontinuity()) {
      Input().Skip(Input().Available().size());
      Throw(kFileStreamError_Discontinuity);
    }
    mDiscontinuityPending = false;
    Input().ForgetKept();
  }
  try {
    if (mStep == Step::kHeader && ParseHeader()) mStep = Step::kPackets;
    if (mStream.HasNextParser()) return;
    if (mStep == Step::kPackets && GeneratePackets()) End();
  } catch (OSStatus status) {
    mIsInvalid = status == kFileStreamError_InvalidFile;
    End();
    throw;
  } catch (...) {
    End();
    throw;
  }
  if (mStep == Step::kEnded) Input().Skip(Input().Available().size());  // nobody will look at these bytes
}

// Packets

std::optional<AudioFileStreamObject::PacketInfo> AudioFileStreamObject::GetPacketInfo(SInt64 packet) const {
  if (packet < 0) return std::nullopt;
  if (const UInt32 size = mDataFormat.bytesPerPacket) {
    SInt64 offset;
    if (__builtin_mul_overflow(packet, SInt64{size}, &offset)) return std::nullopt;
    return PacketInfo{offset, size, 0};
  }
  if (!mPacketTable || packet >= mPacketTable->size()) return std::nullopt;
  const auto entry = (*mPacketTable)[packet];
  return PacketInfo{entry.startOffset, entry.dataByteSize, entry.variableFramesInPacket};
}

bool AudioFileStreamObject::GeneratePackets() {
  while (true) {
    const auto packet = GetPacketInfo(mCurrentPacket);
    if (!packet || (GetDataEnd() >= 0 && packet->offset + packet->size > GetDataEnd())) return true;

    const SInt64 distance = mDataOffset + packet->offset - Input().Position();
    if (distance < 0) Throw(kFileStreamError_NotOptimized);
    Input().Skip(distance);
    if (!Input().Peek(packet->size)) return false;

    const Batch batch = CollectPackets(*packet, Input().Available().size());
    DeliverPackets(batch.bytes, batch.packets, mDataFormat.bytesPerPacket != 0 ? nullptr : mDescriptions.data());
  }
}

/// The first packet and those that follow it without a gap, as far as they lie whole in the available bytes.
AudioFileStreamObject::Batch AudioFileStreamObject::CollectPackets(const PacketInfo& first, size_t available) {
  if (GetDataEnd() >= 0) available = std::min<size_t>(available, GetDataEnd() - first.offset);
  if (PacketsFollowEachOther()) {
    const auto packets = static_cast<UInt32>(available / first.size);
    return {packets * first.size, packets};
  }
  mDescriptions.clear();
  Batch batch;
  for (std::optional<PacketInfo> packet = first; packet; packet = GetPacketInfo(mCurrentPacket + batch.packets)) {
    const SInt64 start = packet->offset - first.offset;
    if (start != batch.bytes || start + packet->size > static_cast<SInt64>(available)) break;
    mDescriptions.push_back({start, packet->variableFrames, packet->size});
    batch.bytes = static_cast<UInt32>(start + packet->size);
    ++batch.packets;
  }
  return batch;
}

void AudioFileStreamObject::DeliverPackets(UInt32 numberBytes, UInt32 packets,
                                           AudioStreamPacketDescription* descriptions) {
  if (packets == 0) return;
  const ByteSpan bytes = Input().Available().first(numberBytes);
  // All is up to date when the client is called: it may seek, or close the stream.
  Input().Skip(numberBytes);
  mCurrentPacket += packets;
  mPacketsDelivered += packets;
  const auto* last = descriptions ? descriptions + packets - 1 : nullptr;
  mBytesDelivered += last ? last->startOffset + last->dataByteSize - descriptions->startOffset : numberBytes;
  mStream.CallPacketsProc(bytes, packets, descriptions);
}

void AudioFileStreamObject::AppendPacket(const AudioStreamPacketDescription& packet) {
  if (!mPacketTable) mPacketTable.emplace(mDataFormat.framesPerPacket);
  mPacketTable->Append(packet);
  mMaximumPacketSize = std::max(mMaximumPacketSize, packet.dataByteSize);
}

OSStatus AudioFileStreamObject::Seek(SInt64 packet, SInt64& outByteOffset, UInt32& outFlags) {
  if (!WasAnnounced(kFileProperty_DataFormat) || mDataOffset < 0) return kFileStreamError_MoreDataNeeded;
  if (packet < 0) return kEndOfDataError;
  SInt64 offset;
  UInt32 flags = 0;
  if (const auto info = GetPacketInfo(packet)) {
    offset = info->offset;
  } else if (mDataFormat.bytesPerPacket != 0 || mPacketTable) {
    return kEndOfDataError;
  } else {
    Float64 average;
    if (mNumBytes > 0 && mNumPackets > 0) {
      average = static_cast<Float64>(mNumBytes) / static_cast<Float64>(mNumPackets);
    } else if (mPacketsDelivered > 0) {
      average = static_cast<Float64>(mBytesDelivered) / static_cast<Float64>(mPacketsDelivered);
    } else {
      return kFileStreamError_MoreDataNeeded;
    }
    offset = SaturateTo<SInt64>(static_cast<Float64>(packet) * average);
    flags = kFileStreamSeek_OffsetIsEstimated;
  }
  SInt64 position;
  if (__builtin_add_overflow(mDataOffset, offset, &position)) return kEndOfDataError;

  if (flags & kFileStreamSeek_OffsetIsEstimated) SetDiscontinuity();
  if (mStep == Step::kEnded && !mIsInvalid) mStep = Step::kPackets;
  mCurrentPacket = packet;
  Input().ContinueAt(position);
  outByteOffset = offset;
  outFlags = flags;
  return kNoError;
}

// Properties

struct AudioFileStreamObject::PropertyRow {
  UInt32 id;
  size_t size;  // 0: the value's own
  /// Whether the value can be had; null when it always can.
  OSStatus (*availability)(const Self&);
  /// Whether also its size is unknown until then.
  bool hidesSize;
  bool acceptsLargerBuffer;
  /// Translations find their question in the buffer.
  OSStatus (*get)(const Self&, void* ioValue);
  size_t (*variableSize)(const Self&) = nullptr;

  size_t Size(const Self& self) const { return variableSize ? variableSize(self) : size; }
};

namespace {

OSStatus CopyBytes(void* out, const auto& values) {
  if (!values.empty()) std::memcpy(out, values.data(), values.size() * sizeof values[0]);
  return kNoError;
}

/// Lets a method answer into the caller's unaligned value, where a translation finds its question.
template <class Value, OSStatus (AudioFileStreamObject::*answer)(Value&) const>
OSStatus Ask(const AudioFileStreamObject& stream, void* ioValue) {
  Value value;
  std::memcpy(&value, ioValue, sizeof value);
  const OSStatus status = (stream.*answer)(value);
  return status == kNoError ? Put(ioValue, value) : status;
}

}  // namespace

const AudioFileStreamObject::PropertyRow AudioFileStreamObject::kProperties[] = {
    {kFileProperty_FileType, sizeof(OSType), [](const Self& s) { return s.Known(kFileProperty_FileType); }, false,
     false, [](const Self& s, void* value) { return Put(value, s.mFileType); }},
    {kFileProperty_DataFormat, sizeof(AudioStreamBasicDescription),
     [](const Self& s) { return s.Known(kFileProperty_DataFormat); }, true, false,
     [](const Self& s, void* value) { return Put(value, s.mDataFormat); }},
    {kFileProperty_FormatList, 0, [](const Self& s) { return s.FormatListIsKnown(); }, true, true,
     [](const Self& s, void* value) { return CopyBytes(value, s.mFormatList); },
     [](const Self& s) { return s.mFormatList.size() * sizeof(AudioFormatListItem); }},
    {kFileProperty_MagicCookie, 0, [](const Self& s) { return s.CookieOrFormatListIsKnown(); }, true, false,
     [](const Self& s, void* value) { return CopyBytes(value, s.mMagicCookie); },
     [](const Self& s) { return s.mMagicCookie.size(); }},
    {kFileProperty_ChannelLayout, 0, [](const Self& s) { return s.Known(kFileProperty_ChannelLayout); }, true, false,
     [](const Self& s, void* value) { return CopyBytes(value, s.mChannelLayout); },
     [](const Self& s) { return s.mChannelLayout.size(); }},
    {kFileProperty_NumberBytes, sizeof(SInt64),
     [](const Self& s) { return s.mNumBytes >= 0 ? OSStatus{kNoError} : s.NotYetKnown(); }, true, false,
     [](const Self& s, void* value) { return Put(value, s.mNumBytes); }},
    {kFileProperty_NumberPackets, sizeof(SInt64),
     [](const Self& s) { return s.mNumPackets >= 0 ? OSStatus{kNoError} : s.NotYetKnown(); }, true, false,
     [](const Self& s, void* value) { return Put(value, s.mNumPackets); }},
    {kFileProperty_DataOffset, sizeof(SInt64),
     [](const Self& s) { return s.mDataOffset >= 0 ? OSStatus{kNoError} : s.NotYetKnown(); }, true, false,
     [](const Self& s, void* value) { return Put(value, s.mDataOffset); }},
    {kFileProperty_MaximumPacketSize, sizeof(UInt32), nullptr, false, false,
     [](const Self& s, void* value) { return Put(value, s.mMaximumPacketSize); }},
    {kFileProperty_PacketSizeUpperBound, sizeof(UInt32), [](const Self& s) { return s.NotYetKnown(); }, false, false,
     [](const Self&, void*) { return OSStatus{kNoError}; }},
    {kFileStreamProperty_AverageBytesPerPacket, sizeof(Float64), nullptr, false, false,
     Ask<Float64, &Self::GetAverageBytesPerPacket>},
    {kFileProperty_BitRate, sizeof(UInt32), nullptr, false, false, Ask<UInt32, &Self::GetBitRate>},
    {kFileProperty_PacketTableInfo, sizeof(AudioFilePacketTableInfo),
     [](const Self& s) { return s.Known(kFileProperty_PacketTableInfo); }, false, true,
     [](const Self& s, void* value) { return Put(value, s.mPacketTableInfo); }},
    {kFileProperty_SourceBitDepth, sizeof(SInt32),
     [](const Self& s) -> OSStatus { return s.mSourceBitDepth != 0 ? 0 : kFileStreamError_UnsupportedProperty; }, true,
     false, [](const Self& s, void* value) { return Put(value, s.mSourceBitDepth); }},
    {kFileProperty_PacketToFrame, sizeof(AudioFileFrameTranslation), nullptr, false, false,
     Ask<AudioFileFrameTranslation, &Self::PacketToFrame>},
    {kFileProperty_FrameToPacket, sizeof(AudioFileFrameTranslation), nullptr, false, false,
     Ask<AudioFileFrameTranslation, &Self::FrameToPacket>},
    {kFileProperty_PacketToByte, sizeof(AudioBytePacketTranslation), nullptr, false, false,
     Ask<AudioBytePacketTranslation, &Self::PacketToByte>},
    {kFileProperty_ByteToPacket, sizeof(AudioBytePacketTranslation), nullptr, false, false,
     Ask<AudioBytePacketTranslation, &Self::ByteToPacket>},
    {kFileStreamProperty_ReadyToProducePackets, sizeof(UInt32), nullptr, false, false,
     [](const Self& s,
        void* value) { return Put(value, UInt32{s.WasAnnounced(kFileStreamProperty_ReadyToProducePackets)}); }},
};

const AudioFileStreamObject::PropertyRow* AudioFileStreamObject::FindProperty(UInt32 propertyID) {
  const auto found = std::ranges::find(kProperties, propertyID, &PropertyRow::id);
  return found == std::end(kProperties) ? nullptr : found;
}

OSStatus AudioFileStreamObject::GetPropertyInfo(UInt32 propertyID, UInt32& outSize, bool& outWritable) {
  outSize = 0;
  outWritable = false;
  if (mIsInvalid) return kFileStreamError_InvalidFile;
  const PropertyRow* row = FindProperty(propertyID);
  if (!row) return kFileStreamError_UnsupportedProperty;
  outSize = static_cast<UInt32>(row->Size(*this));
  return row->hidesSize ? row->availability(*this) : OSStatus{kNoError};
}

OSStatus AudioFileStreamObject::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outData) {
  if (mIsInvalid) return kFileStreamError_InvalidFile;
  const PropertyRow* row = FindProperty(propertyID);
  if (!row) return kFileStreamError_UnsupportedProperty;
  if (row->availability) {
    if (const OSStatus status = row->availability(*this)) return status;
  }
  const size_t size = row->Size(*this);
  if (ioSize < size || (ioSize > size && !row->acceptsLargerBuffer)) return kFileStreamError_BadPropertySize;
  ioSize = static_cast<UInt32>(size);
  return row->get(*this, outData);
}

OSStatus AudioFileStreamObject::SetProperty(UInt32, UInt32, const void*) {
  return kFileStreamError_UnsupportedProperty;
}

OSStatus AudioFileStreamObject::NotYetKnown() const {
  return WasAnnounced(kFileStreamProperty_ReadyToProducePackets) ? kFileStreamError_ValueUnknown
                                                                 : kFileStreamError_MoreDataNeeded;
}

OSStatus AudioFileStreamObject::CookieOrFormatListIsKnown() const {
  return WasAnnounced(kFileProperty_FormatList) ? OSStatus{kNoError} : Known(kFileProperty_MagicCookie);
}

OSStatus AudioFileStreamObject::FormatListIsKnown() const {
  return mFormatList.empty() ? NotYetKnown() : CookieOrFormatListIsKnown();
}

OSStatus AudioFileStreamObject::GetBitRate(UInt32& outBitRate) const {
  if (mBitRateSum == 0 || mPacketsDelivered == 0) return kFileStreamError_MoreDataNeeded;
  outBitRate = static_cast<UInt32>(mBitRateSum / mPacketsDelivered);
  return kNoError;
}

OSStatus AudioFileStreamObject::GetAverageBytesPerPacket(Float64& average) const {
  if (mDataFormat.bytesPerPacket != 0) {
    average = mDataFormat.bytesPerPacket;
  } else if (mPacketTable && !mPacketTable->empty()) {
    average = static_cast<Float64>(mPacketTable->End()) / static_cast<Float64>(mPacketTable->size());
  } else if (mPacketsDelivered > 0) {
    average = static_cast<Float64>(mBytesDelivered) / static_cast<Float64>(mPacketsDelivered);
  } else {
    return kFileStreamError_MoreDataNeeded;
  }
  return average > 0 ? OSStatus{kNoError} : OSStatus{kFileStreamError_MoreDataNeeded};
}

OSStatus AudioFileStreamObject::PacketToFrame(AudioFileFrameTranslation& translation) const {
  if (const UInt32 frames = mDataFormat.framesPerPacket) {
    SInt64 frame;
    if (__builtin_mul_overflow(SInt64{translation.packet}, SInt64{frames}, &frame))
      return kFileStreamError_InvalidPacket;
    translation.frame = frame;
    return kNoError;
  }
  if (!mPacketTable) return kFileStreamError_ValueUnknown;
  const SInt64 packet = translation.packet;
  if (packet < 0 || packet >= mPacketTable->size()) return kFileStreamError_InvalidPacket;
  translation.frame = (*mPacketTable)[packet].frameOffset;
  return kNoError;
}

OSStatus AudioFileStreamObject::FrameToPacket(AudioFileFrameTranslation& translation) const {
  const SInt64 frame = translation.frame;
  if (frame < 0) return kFileStreamError_InvalidPacket;
  if (const UInt32 frames = mDataFormat.framesPerPacket) {
    translation.packet = frame / frames;
    translation.frameOffsetInPacket = static_cast<UInt32>(frame % frames);
    return kNoError;
  }
  if (!mPacketTable) return kFileStreamError_ValueUnknown;
  if (mPacketTable->empty()) return kFileStreamError_InvalidPacket;
  const SInt64 packet = mPacketTable->FindFrame(frame);
  const auto entry = (*mPacketTable)[packet];
  if (frame - entry.frameOffset >= std::max<SInt64>(entry.variableFramesInPacket, 1)) {
    return kFileStreamError_InvalidPacket;
  }
  translation.packet = packet;
  translation.frameOffsetInPacket = static_cast<UInt32>(frame - entry.frameOffset);
  return kNoError;
}

OSStatus AudioFileStreamObject::PacketToByte(AudioBytePacketTranslation& translation) const {
  if (translation.packet < 0) return kFileStreamError_InvalidPacket;
  if (const auto packet = GetPacketInfo(translation.packet)) {
    translation.byte = packet->offset;
    translation.flags = 0;
    return kNoError;
  }
  if (mDataFormat.bytesPerPacket != 0 || mPacketTable) return kFileStreamError_InvalidPacket;
  Float64 average;
  if (const OSStatus status = GetAverageBytesPerPacket(average)) return status;
  EstimateByte(translation, average);
  return kNoError;
}

OSStatus AudioFileStreamObject::ByteToPacket(AudioBytePacketTranslation& translation) const {
  const SInt64 byte = translation.byte;
  if (byte < 0) return kFileStreamError_InvalidPacket;
  if (const UInt32 size = mDataFormat.bytesPerPacket) {
    translation.packet = byte / size;
    translation.byteOffsetInPacket = static_cast<UInt32>(byte % size);
    translation.flags = 0;
    return kNoError;
  }
  if (mPacketTable && !mPacketTable->empty()) {
    const SInt64 packet = mPacketTable->FindByte(byte);
    const auto entry = (*mPacketTable)[packet];
    if (packet + 1 < mPacketTable->size() || byte < entry.startOffset + entry.dataByteSize) {
      translation.packet = packet;
      translation.byteOffsetInPacket = ClipTo<UInt32>(byte - entry.startOffset);
      translation.flags = 0;
      return kNoError;
    }
  }
  Float64 average;
  if (const OSStatus status = GetAverageBytesPerPacket(average)) return status;
  EstimatePacket(translation, average);
  return kNoError;
}
