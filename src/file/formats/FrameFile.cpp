#include "file/formats/FrameFile.h"

void FrameFile::ScanForPackets(SInt64 packetCount, DataSource* source) {
  if (HasAllPackets() || packetCount <= CountListedPackets()) return;
  if (!mPacketTable) mPacketTable = std::make_unique<CompressedPacketTable>(mDataFormat.framesPerPacket);
  const SInt64 fileEnd = mDataOffset + GetNumBytes();
  std::optional<FrameWindow> part;
  if (source) {
    part.emplace(*source, source->GetSize());
  } else if (!mWindow) {
    mWindow.emplace(*mDataSource, fileEnd);
  }
  FrameWindow& file = part ? *part : *mWindow;

  SInt64 end = mDataOffset + EndOfPackets();
  for (SInt64 listed = CountListedPackets(); listed < packetCount; ++listed) {
    const std::optional<Packet> packet = FindPacket(file, EndOfTags(file, end, fileEnd));
    if (!packet) {
      if (!source) AllPacketsListed();
      return;
    }
    AppendPacket({packet->position - mDataOffset, 0, packet->size});
    end = packet->position + packet->size;
  }
}

void FrameFile::AllPacketsListed() {
  if (!HasSize()) SetNumBytes(EndOfPackets());
  // A part of a frame may be written over, but not what may be another recording.
  mIsOptimized = GetNumBytes() - EndOfPackets() <= GetPacketSizeUpperBound();
  mHasAllPackets = true;
  mWindow.reset();
}

void FrameFile::TryToListPackets(SInt64 packetCount) {
  try {
    ScanForPackets(HasSize() ? packetCount : DataSource::kUnknownSize);
  } catch (OSStatus) {
  }
}

SInt64 FrameFile::GetNumPackets() {
  if (HasConstantPackets()) return AudioFileObject::GetNumPackets();
  TryToListPackets(DataSource::kUnknownSize);
  return CountListedPackets();
}

UInt32 FrameFile::FindMaximumPacketSize() {
  TryToListPackets(DataSource::kUnknownSize);
  return AudioFileObject::FindMaximumPacketSize();
}

Float64 FrameFile::GetEstimatedDuration() {
  TryToListPackets(2);
  if (HasConstantPackets()) return AudioFileObject::GetEstimatedDuration();
  if (EndOfPackets() <= 0 || !(mDataFormat.sampleRate > 0)) return 0;
  auto frames = static_cast<Float64>(CountListedFrames());
  if (!HasAllPackets()) frames *= static_cast<Float64>(GetNumBytes()) / static_cast<Float64>(EndOfPackets());
  return frames / mDataFormat.sampleRate;
}

void FrameFile::KeepPackets(SInt64 count) {
  ScanForPackets(DataSource::kUnknownSize);
  if (!mIsOptimized) Throw(kFileError_NotOptimized);
  AudioFileObject::KeepPackets(count);
}

void FrameFile::GetChannelLayout(UInt32& ioSize, void* outLayout) {
  GiveRecord(AudioChannelLayout{mLayoutTag}, ioSize, outLayout);
}
