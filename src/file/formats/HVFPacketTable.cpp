#include <algorithm>
#include <cmath>

#include "file/formats/HVFAudioFile.h"
#include "platform/Saturate.h"

namespace {

/// Beyond any recording, and far from what a sum of counts can hold.
constexpr SInt64 kMostFrames = SInt64{1} << 60;

}  // namespace

void HVFAudioFile::ParsePacketTableChunk() {
  const ChunkInfo* chunk = GetChunkByID(kHVFChunk_PacketTable);
  if (!chunk) return;
  const std::vector<UInt8> body = ReadChunkData(*chunk);
  if (body.size() < HVFPacketTableHeader::kSize) Throw(kFileError_InvalidChunk);
  ByteReader reader(body, kFileError_InvalidPacket);
  const HVFPacketTableHeader header = HVFPacketTableHeader::Read(reader);

  SInt64 packets = 0;
  bool isCutOff = false;
  if (HasPacketEntries()) {
    const UInt32 framesPerPacket = mDataFormat.framesPerPacket;
    mPacketTable = std::make_unique<CompressedPacketTable>(framesPerPacket);
    SInt64 position = 0;
    for (; packets < header.numberPackets && !reader.AtEnd(); ++packets) {
      const UInt32 size = ReadHVFPacketNumber(reader);
      const UInt32 variableFrames = framesPerPacket == 0 ? ReadHVFPacketNumber(reader) : 0;
      // Somebody lost the end of the audio: the packets before it are still good.
      isCutOff = position + size > GetNumBytes();
      if (isCutOff) break;
      mPacketTable->Append({position, variableFrames, size});
      mMaximumPacketSize = std::max(mMaximumPacketSize, size);
      position += size;
    }
    if (mDataFormat.bytesPerPacket == 0) SetNumPackets(packets);
  }
  if (packets != header.numberPackets && !isCutOff) Throw(kFileError_InvalidChunk);

  const auto& [validFrames, primingFrames, remainderFrames] = header.info;
  mPrimingFrames = primingFrames;
  if (isCutOff) return;
  mRemainderFrames = remainderFrames;
  if (validFrames >= 0 && validFrames <= kMostFrames) {
    mMiscountedFrames = validFrames + primingFrames + remainderFrames - CountFrames();
  }
}

void HVFAudioFile::UpdatePacketTableChunk() {
  const AudioFilePacketTableInfo info = GetFrameCounts();
  const bool isNeeded = HasPacketEntries() || info.primingFrames != 0 || info.remainderFrames != 0;
  if (!isNeeded && !GetChunkByID(kHVFChunk_PacketTable)) return;
  // An empty table would make audio without one look like none.
  if (mDataFormat.bytesPerPacket == 0 && !mPacketTable && GetNumBytes() > 0) return;
  WritePacketTableChunk(info);
}

void HVFAudioFile::WritePacketTableChunk(const AudioFilePacketTableInfo& info) {
  const SInt64 packets = HasPacketEntries() && mPacketTable ? mPacketTable->size() : 0;
  ByteWriter body;
  HVFPacketTableHeader{packets, info}.Write(body);
  for (SInt64 i = 0; i < packets; ++i) {
    const AudioStreamPacketDescription packet = (*mPacketTable)[i];
    WriteHVFPacketNumber(body, packet.dataByteSize);
    if (mDataFormat.framesPerPacket == 0) WriteHVFPacketNumber(body, packet.variableFramesInPacket);
  }
  // An older one may be left from a write that failed.
  while (CountUserData(kHVFChunk_PacketTable) > 1) RemoveUserData(kHVFChunk_PacketTable, 1);
  AddUniqueChunk(kHVFChunk_PacketTable, body.Span());
}

SInt64 HVFAudioFile::CountFrames() const {
  if (const UInt32 framesPerPacket = mDataFormat.framesPerPacket; framesPerPacket != 0) {
    return std::min(mNumPackets, kMostFrames / framesPerPacket) * framesPerPacket;
  }
  return mPacketTable ? mPacketTable->FrameCount() : 0;
}

AudioFilePacketTableInfo HVFAudioFile::GetFrameCounts() {
  const SInt64 frames = CountFrames();
  // Packets that were cut off the end took the remainder along.
  const SInt64 cut = std::max<SInt64>(0, mCountedFrames - frames);
  mRemainderFrames = static_cast<SInt32>(std::max<SInt64>(std::min(mRemainderFrames, 0), mRemainderFrames - cut));
  mCountedFrames = frames;
  const SInt64 validFrames = frames + mMiscountedFrames - mPrimingFrames - mRemainderFrames;
  return {std::max<SInt64>(0, validFrames), mPrimingFrames, mRemainderFrames};
}

Float64 HVFAudioFile::GetEstimatedDuration() {
  if (!(mDataFormat.sampleRate > 0)) return 0;
  return static_cast<Float64>(GetFrameCounts().validFrames) / mDataFormat.sampleRate;
}

void HVFAudioFile::SetPacketTableInfo(const AudioFilePacketTableInfo& changed) {
  // The packets hold as many frames as before.
  const AudioFilePacketTableInfo old = GetFrameCounts();
  const SInt64 frames = old.validFrames + old.primingFrames + old.remainderFrames;
  if (changed.validFrames != frames - changed.primingFrames - changed.remainderFrames) {
    Throw(kParameterError);
  }
  mPrimingFrames = changed.primingFrames;
  mRemainderFrames = changed.remainderFrames;
  SizesChanged();
}

void HVFAudioFile::AdjustPrimingForMultiLayerCodecs() {
  const AudioFilePacketTableInfo info = GetFrameCounts();
  const Float64 layerRate = mLayerFormat.sampleRate;
  const Float64 dataRate = mDataFormat.sampleRate;
  if (!(layerRate > 0) || !(dataRate > 0) || layerRate == dataRate || info.validFrames <= 0) return;
  const auto scale = [&](SInt64 frames) {
    return std::floor(static_cast<Float64>(frames) * layerRate / dataRate + 0.5);
  };
  const SInt64 frames = info.validFrames + info.primingFrames + info.remainderFrames;
  const auto primingFrames = SaturateTo<SInt32>(scale(info.primingFrames));
  const auto remainderFrames = SaturateTo<SInt32>(scale(info.remainderFrames));
  WritePacketTableChunk(
      {SaturateTo<SInt64>(scale(frames)) - primingFrames - remainderFrames, primingFrames, remainderFrames});
  WriteDescription(mLayerFormat);
}
