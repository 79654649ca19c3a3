/*
 * Drives a parser through the steps header, packets and ended, and hands whole packets to the
 * client as bytes arrive. GetPacketInfo is the common source of packet positions: delivery, Seek
 * and PacketToByte ask it, and the latter two fall back to an average packet size when there is
 * neither a fixed size nor a packet table. Properties are answered from a table that pairs an ID
 * with a member or method and a rule for when it can be read. The client may call back into the
 * stream while it receives packets, so state is brought up to date before each delivery.
 */
#include "file/stream/AudioFileStreamObject.h"

#include <algorithm>
#include <cmath>

#include "platform/Saturate.h"
#include "utility/HvAudioChannelLayout.h"

namespace {

// Rounds down: packet 10 at an average of 417.96 bytes gives byte 4179. The conversion saturates
// because casting a floating-point value that does not fit the integer type is undefined.
void EstimateByte(AudioBytePacketTranslation& translation, Float64 average) {
  translation.byte = SaturateTo<SInt64>(std::floor(static_cast<Float64>(translation.packet) * average));
  translation.flags = kBytePacketTranslation_IsEstimate;
}

// The average must be above zero, which GetAverageBytesPerPacket ensures. Byte 1000 at an average
// of 400 is 2.5 packets: packet 2, and half of 400 gives 200 bytes into it.
void EstimatePacket(AudioBytePacketTranslation& translation, Float64 average) {
  const Float64 packets = static_cast<Float64>(translation.byte) / average;
  translation.packet = SaturateTo<SInt64>(std::floor(packets));
  translation.byteOffsetInPacket = SaturateTo<UInt32>(std::floor((packets - std::floor(packets)) * average));
  translation.flags = kBytePacketTranslation_IsEstimate;
}

}  // namespace

void AudioFileStreamObject::Parse() {
  if (mDiscontinuityPending) {
    // When the gap cannot be bridged, the pending flag stays set, so later calls drop their bytes
    // and throw as well until HandleDiscontinuity succeeds.
    if (!HandleDiscontinuity()) {
      Input().Skip(Input().Available().size());
      Throw(kFileStreamError_Discontinuity);
    }
    mDiscontinuityPending = false;
    Input().ForgetKept();
  }
  try {
    // A false result leaves the step as it is, and the next call enters ParseHeader again.
    if (mStep == Step::kHeader && ParseHeader()) mStep = Step::kPackets;
    // The bytes that are left belong to the next parser, so this one must not cut them into
    // packets or skip them.
    if (mStream.HasNextParser()) return;
    if (mStep == Step::kPackets && GeneratePackets()) End();
  } catch (OSStatus status) {
    // An invalid file makes RequireProperty refuse every property and keeps Seek from reviving the
    // parser. After other errors, what was learned can still be read.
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
  // With a fixed size the position is a product, packet 10 of 4 bytes starting at 40, and the
  // number of packets is not checked here; GeneratePackets compares with the data end instead.
  // Without one, only packets already in the table have a position.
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

// Everything is looked up afresh in each round, since a Seek from the packet callback may have
// changed the current packet and the input position.
bool AudioFileStreamObject::GeneratePackets() {
  while (true) {
    const auto packet = GetPacketInfo(mCurrentPacket);
    // Tested before any bytes are asked for, so the end is noticed without waiting for more input.
    // With 10 bytes of audio and packets of 4, packet 2 would end at 12, so parsing ends and the
    // last 2 bytes are not delivered.
    if (!packet || (GetDataEnd() >= 0 && packet->offset + packet->size > GetDataEnd())) return true;

    const SInt64 distance = mDataOffset + packet->offset - Input().Position();
    // The packet lies before the input position, and its bytes have already gone by.
    if (distance < 0) Throw(kFileStreamError_NotOptimized);
    Input().Skip(distance);
    // At least the first packet must be here whole. That guarantees CollectPackets a batch of one
    // or more, so the loop moves on.
    if (!Input().Peek(packet->size)) return false;

    const Batch batch = CollectPackets(*packet, Input().Available().size());
    DeliverPackets(batch.bytes, batch.packets, mDataFormat.bytesPerPacket != 0 ? nullptr : mDescriptions.data());
  }
}

/// The first packet and those that follow it without a gap, as far as they lie whole in the available bytes.
AudioFileStreamObject::Batch AudioFileStreamObject::CollectPackets(const PacketInfo& first, size_t available) {
  // Bytes behind the audio data may already be in the input and must not be taken for packets.
  // With 100 bytes here but 10 left of the audio, packets of 4 give a batch of 2 packets and 8
  // bytes.
  if (GetDataEnd() >= 0) available = std::min<size_t>(available, GetDataEnd() - first.offset);
  if (PacketsFollowEachOther()) {
    const auto packets = static_cast<UInt32>(available / first.size);
    return {packets * first.size, packets};
  }
  mDescriptions.clear();
  Batch batch;
  for (std::optional<PacketInfo> packet = first; packet; packet = GetPacketInfo(mCurrentPacket + batch.packets)) {
    const SInt64 start = packet->offset - first.offset;
    // Offsets count from the first packet of the batch. After packets of 20 and 30 bytes the batch
    // holds 50; a next packet that starts at 60 leaves a gap and has to wait for the next round,
    // which skips to it.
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
  // Taken before the skip, because Available() starts at the input position. The span is still
  // read by the client after the skip.
  const ByteSpan bytes = Input().Available().first(numberBytes);
  // All is up to date when the client is called: it may seek, or close the stream.
  Input().Skip(numberBytes);
  mCurrentPacket += packets;
  mPacketsDelivered += packets;
  const auto* last = descriptions ? descriptions + packets - 1 : nullptr;
  // Counts from the start of the first packet to the end of the last, leaving out bytes around
  // them. Descriptions that start at 4 and end at 34 add 30, even if numberBytes is 36. The
  // averages rest on this sum.
  mBytesDelivered += last ? last->startOffset + last->dataByteSize - descriptions->startOffset : numberBytes;
  mStream.CallPacketsProc(bytes, packets, descriptions);
}

// Once the table exists, Seek and PacketToByte no longer estimate: a packet that is not in it is
// an error.
void AudioFileStreamObject::AppendPacket(const AudioStreamPacketDescription& packet) {
  if (!mPacketTable) mPacketTable.emplace(mDataFormat.framesPerPacket);
  mPacketTable->Append(packet);
  mMaximumPacketSize = std::max(mMaximumPacketSize, packet.dataByteSize);
}

// All checks come before the first change, so a failed seek leaves the parser where it was. The
// offset returned counts from the start of the audio data, while the input continues at that
// offset plus mDataOffset.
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
    // The file's own totals come before what was delivered so far, which may not be typical:
    // 1,000,000 bytes in 2,500 packets average 400, and packet 10 is sought at 4000.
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

  // An estimated position can fall inside a packet, so the next Parse treats it like a gap in the
  // input and HandleDiscontinuity has to find its way from there.
  if (flags & kFileStreamSeek_OffsetIsEstimated) SetDiscontinuity();
  // A stream that had come to its end delivers again from the new position.
  if (mStep == Step::kEnded && !mIsInvalid) mStep = Step::kPackets;
  mCurrentPacket = packet;
  Input().ContinueAt(position);
  outByteOffset = offset;
  outFlags = flags;
  return kNoError;
}

// Properties

const AudioFileStreamObject::PropertyRow* AudioFileStreamObject::FindProperty(UInt32 id) const {
  constexpr PropertyRules kAnnounced{&Self::IsKnown};
  // Rows without an availability rule go straight to the member; methods such as GetBitRate and
  // the translations report through their own status what is missing. For the packet size upper
  // bound this class gives a size but no value, as its rule never succeeds.
  static constexpr PropertyRow kProperties[] = {
      Property<&Self::mFileType>(kFileProperty_FileType, {&Self::IsKnown, true}),
      Property<&Self::mDataFormat>(kFileProperty_DataFormat, kAnnounced),
      Property<&Self::mFormatList>(kFileProperty_FormatList, {&Self::FormatListIsKnown, false, PropertyRoom::kEnough}),
      Property<&Self::mMagicCookie>(kFileProperty_MagicCookie, {&Self::CookieOrFormatListIsKnown}),
      Property<&Self::mChannelLayout>(kFileProperty_ChannelLayout, kAnnounced),
      Property<&Self::mNumBytes>(kFileProperty_NumberBytes, {&Self::IsCounted<&Self::mNumBytes>}),
      Property<&Self::mNumPackets>(kFileProperty_NumberPackets, {&Self::IsCounted<&Self::mNumPackets>}),
      Property<&Self::mDataOffset>(kFileProperty_DataOffset, {&Self::IsCounted<&Self::mDataOffset>}),
      Property<&Self::mMaximumPacketSize>(kFileProperty_MaximumPacketSize),
      Property<&Self::GetPacketSizeUpperBound>(kFileProperty_PacketSizeUpperBound, {&Self::IsNeverKnown, true}),
      Property<&Self::GetAverageBytesPerPacket>(kFileStreamProperty_AverageBytesPerPacket),
      Property<&Self::GetBitRate>(kFileProperty_BitRate),
      Property<&Self::mPacketTableInfo>(kFileProperty_PacketTableInfo, {&Self::IsKnown, true, PropertyRoom::kEnough}),
      Property<&Self::mSourceBitDepth>(kFileProperty_SourceBitDepth, {&Self::SourceBitDepthIsKnown}),
      Property<&Self::PacketToFrame>(kFileProperty_PacketToFrame),
      Property<&Self::FrameToPacket>(kFileProperty_FrameToPacket),
      Property<&Self::PacketToByte>(kFileProperty_PacketToByte),
      Property<&Self::ByteToPacket>(kFileProperty_ByteToPacket),
      Property<&Self::IsReadyToProducePackets>(kFileStreamProperty_ReadyToProducePackets),
  };
  return ::FindProperty(kProperties, id);
}

// Failures are thrown here, so GetPropertyInfo, GetProperty and SetProperty need no test of their
// own.
const AudioFileStreamObject::PropertyRow& AudioFileStreamObject::RequireProperty(UInt32 id) const {
  if (mIsInvalid) Throw(kFileStreamError_InvalidFile);
  const PropertyRow* property = FindProperty(id);
  if (!property) Throw(kFileStreamError_UnsupportedProperty);
  return *property;
}

PropertyInfo AudioFileStreamObject::GetPropertyInfo(UInt32 propertyID) {
  const PropertyRow& property = RequireProperty(propertyID);
  const auto availability = property.rules.availability;
  // A value of known size can be asked for its size early: the file type's size is answered before
  // the file type itself is.
  if (availability && !property.rules.sizeIsKnown) ThrowIfError((this->*availability)(propertyID));
  return property.Info(*this);
}

void AudioFileStreamObject::GetProperty(UInt32 propertyID, UInt32& ioSize, void* outData) {
  const PropertyRow& property = RequireProperty(propertyID);
  if (const auto availability = property.rules.availability) ThrowIfError((this->*availability)(propertyID));
  property.Get(*this, ioSize, outData);
}

void AudioFileStreamObject::SetProperty(UInt32 propertyID, ByteSpan value) {
  RequireProperty(propertyID).Set(*this, value);
}

// Before the announcement that packets are ready, the client is told to come back with more data;
// after it, that the value is unknown.
OSStatus AudioFileStreamObject::NotYetKnown() const {
  return WasAnnounced(kFileStreamProperty_ReadyToProducePackets) ? kFileStreamError_ValueUnknown
                                                                 : kFileStreamError_MoreDataNeeded;
}

// An announced format list also makes the cookie readable, even if no cookie was announced.
OSStatus AudioFileStreamObject::CookieOrFormatListIsKnown(UInt32) const {
  return WasAnnounced(kFileProperty_FormatList) ? OSStatus{kNoError} : IsKnown(kFileProperty_MagicCookie);
}

OSStatus AudioFileStreamObject::FormatListIsKnown(UInt32 id) const {
  // The list can be filled before it is announced, so being non-empty is not enough.
  return mFormatList.empty() ? NotYetKnown() : CookieOrFormatListIsKnown(id);
}

OSStatus AudioFileStreamObject::SourceBitDepthIsKnown(UInt32) const {
  return mSourceBitDepth != 0 ? OSStatus{kNoError} : OSStatus{kFileStreamError_UnsupportedProperty};
}

OSStatus AudioFileStreamObject::GetBitRate(UInt32& outBitRate) const {
  if (mBitRateSum == 0 || mPacketsDelivered == 0) return kFileStreamError_MoreDataNeeded;
  // Packets of 128000 and 192000 give 160000. A sum of zero means that no packet has brought a
  // rate of its own.
  outBitRate = static_cast<UInt32>(mBitRateSum / mPacketsDelivered);
  return kNoError;
}

// Goes from the most exact source to the least: the fixed size, the packet table, then what was
// delivered. An average of zero is refused because EstimatePacket divides by it.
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
  // The table is indexed next, so the range must be checked here; the multiplication above needs
  // no such bound.
  if (packet < 0 || packet >= mPacketTable->size()) return kFileStreamError_InvalidPacket;
  translation.frame = (*mPacketTable)[packet].frameOffset;
  return kNoError;
}

OSStatus AudioFileStreamObject::FrameToPacket(AudioFileFrameTranslation& translation) const {
  const SInt64 frame = translation.frame;
  if (frame < 0) return kFileStreamError_InvalidPacket;
  if (const UInt32 frames = mDataFormat.framesPerPacket) {
    // With 1024 frames per packet, frame 2500 is frame 452 of packet 2.
    translation.packet = frame / frames;
    translation.frameOffsetInPacket = static_cast<UInt32>(frame % frames);
    return kNoError;
  }
  if (!mPacketTable) return kFileStreamError_ValueUnknown;
  if (mPacketTable->empty()) return kFileStreamError_InvalidPacket;
  const SInt64 packet = mPacketTable->FindFrame(frame);
  const auto entry = (*mPacketTable)[packet];
  // Catches frames behind the packet that was found. A packet that starts at 3000 with 500 frames
  // holds 3499 but not 3500; one with a count of 0 is taken as holding one frame.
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
  // Estimates are for streams without any exact source.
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
    // With packets of 4 bytes, byte 10 is byte 2 of packet 2.
    translation.packet = byte / size;
    translation.byteOffsetInPacket = static_cast<UInt32>(byte % size);
    translation.flags = 0;
    return kNoError;
  }
  if (mPacketTable && !mPacketTable->empty()) {
    const SInt64 packet = mPacketTable->FindByte(byte);
    const auto entry = (*mPacketTable)[packet];
    // Inside the table the packet found is accepted as it is; for the last one the byte must lie
    // before its end. Later bytes are estimated below, as the table may still grow.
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
