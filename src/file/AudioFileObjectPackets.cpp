/*
 * Moves audio data between a caller's buffer and the file, and converts between packets, frames
 * and bytes. Formats with a constant packet size get by with arithmetic on top of ReadBytes and
 * WriteBytes. For the others the packet table gives the place of a packet, and ScanForPackets is
 * asked to fill it before it is relied on for reading or appending. Such packets can only be
 * appended, and they enter the table after their bytes are written. Counts passed by reference are
 * mostly set to zero first and then raised, so that they are right when something throws.
 */
#include <algorithm>
#include <cmath>

#include "file/AudioFileObject.h"
#include "platform/Saturate.h"

namespace {

SInt64 EndOf(const AudioStreamPacketDescription& packet) { return packet.startOffset + packet.dataByteSize; }

/// Packets are counted up from any start that a caller may give.
SInt64 Advance(SInt64 packet, UInt32 count) {
  // Compares by subtraction, since packet + count could overflow for a start near the limit.
  return packet > DataSource::kUnknownSize - count ? DataSource::kUnknownSize : packet + count;
}

/// Estimates from fewer packets would mislead.
constexpr SInt64 kPacketsForEstimate = 8;

}  // namespace

UInt32 AudioFileObject::ReadBytes(bool useCache, SInt64 start, UInt32 count, void* buffer) {
  if (!buffer || start < 0) Throw(kParameterError);
  // The cap keeps mDataOffset + start within kUnknownSize, even when the number of bytes is itself
  // that large. A start at or behind the end reads nothing and is no error.
  const SInt64 left = std::min(GetNumBytes(), DataSource::kUnknownSize - mDataOffset) - start;
  if (left <= 0) return 0;
  const std::span bytes(static_cast<UInt8*>(buffer), std::min<UInt64>(count, left));
  return static_cast<UInt32>(mDataSource->ReadBytes(mDataOffset + start, bytes, useCache));
}

void AudioFileObject::WriteBytes(bool useCache, SInt64 start, UInt32& ioCount, const void* buffer) {
  // From here on a throw reports zero bytes until the write has begun.
  const UInt32 count = std::exchange(ioCount, 0);
  if (!CanWrite()) Throw(kFileError_Permissions);
  if (!buffer) Throw(kFileError_Unspecified);
  if (start < 0 || start > DataSource::kUnknownSize - mDataOffset - count) Throw(kParameterError);
  CheckFilePosition(start + count);
  // Growing the audio data would overwrite what lies behind it. Overwriting within the present
  // data is still allowed.
  if (start + count > GetNumBytes() && !mIsOptimized) Throw(kFileError_NotOptimized);

  const SInt64 position = mDataOffset + start;
  try {
    mDataSource->WriteBytes(position, {static_cast<const UInt8*>(buffer), count}, useCache);
  } catch (...) {
    // The position of the source tells how far the write came. With 4 bytes per packet, start 8
    // and 7 bytes written, ioCount is 7, but the data end goes from 15 back to 12, the last whole
    // packet.
    ioCount = static_cast<UInt32>(mDataSource->GetPos() - position);
    SInt64 end = start + ioCount;
    if (HasConstantPackets()) end -= end % mDataFormat.bytesPerPacket;
    // The larger end is used, so a failed overwrite in the middle does not cut off audio data that
    // was there before.
    CutOffFragment(std::max(end, GetNumBytes()));
    DataWritten(end);
    throw;
  }
  ioCount = count;
  DataWritten(start + count);
}

void AudioFileObject::CutOffFragment(SInt64 dataEnd) {
  const SInt64 fileEnd = mDataOffset + dataEnd;
  CatchStatus(0, 0, [&] {
    // Cuts only if the write stopped behind the audio data and at the very end of the file;
    // otherwise other content follows, which must stay.
    if (mDataSource->GetPos() > fileEnd && mDataSource->GetPos() == mDataSource->GetSize()) SetFileSize(fileEnd);
    return OSStatus{kNoError};
  });
}

void AudioFileObject::DataWritten(SInt64 end) {
  // Overwriting inside the data leaves the count and the header as they are.
  if (end > GetNumBytes()) UpdateNumBytes(end);
}

void AudioFileObject::ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions,
                                  SInt64 start, UInt32& ioPackets, void* buffer) {
  outBytes = 0;
  // Without a buffer there must be descriptions to fill, which makes sense only for packets that
  // vary in size.
  if (start < 0 || (!buffer && (HasConstantPackets() || !descriptions))) Throw(kParameterError);
  if (HasConstantPackets()) return ReadConstantPackets(useCache, outBytes, start, ioPackets, buffer);

  const UInt32 wanted = std::exchange(ioPackets, 0);
  ScanForPackets(Advance(start, wanted));
  if (!mPacketTable) Throw(kFileError_InvalidFile);
  const CompressedPacketTable& table = *mPacketTable;
  const SInt64 end = std::min(Advance(start, wanted), table.size());
  SInt64 packet = start;
  if (!buffer) {
    // These offsets stay positions in the audio data, unlike those given along with a buffer, and
    // outBytes stays zero.
    for (; packet < end; ++packet) descriptions[packet - start] = table[packet];
    ioPackets = static_cast<UInt32>(std::max<SInt64>(0, packet - start));
    return;
  }
  while (packet < end) {
    // One read for all packets that lie back to back. In the buffer they all do.
    const SInt64 runStart = table[packet].startOffset;
    const SInt64 firstOfRun = packet;
    UInt64 runBytes = 0;
    // Packets at 0 (100 bytes), 100 (50) and 200 (80) make two runs: 150 bytes from 0, then 80
    // bytes from 200. The buffer has no gap, so the descriptions say 0, 100 and 150.
    for (; packet < end; ++packet) {
      const AudioStreamPacketDescriptionExtended next = table[packet];
      if (next.startOffset != runStart + static_cast<SInt64>(runBytes)) break;
      // outBytes has 32 bits: the run ends before the total would exceed them.
      if (outBytes + runBytes + next.dataByteSize > UINT32_MAX) break;
      if (descriptions) {
        descriptions[packet - start] = next;
        descriptions[packet - start].startOffset = outBytes + static_cast<SInt64>(runBytes);
      }
      runBytes += next.dataByteSize;
    }
    // Not even one packet could be added to the total, so another round would get no further.
    if (packet == firstOfRun) return;
    const UInt32 count =
        ReadBytes(useCache, runStart, static_cast<UInt32>(runBytes), static_cast<UInt8*>(buffer) + outBytes);
    // If 120 of 150 bytes arrive for packets of 100 and 50, one packet and 100 bytes are counted.
    // Descriptions behind the returned count are already filled in, but do not count.
    if (count < runBytes) {
      // The file ends too early: what is left of the last packet is none.
      const SInt64 whole =
          table.CountWhile(firstOfRun, packet, [&](const auto& listed) { return EndOf(listed) <= runStart + count; });
      if (whole > 0) outBytes += static_cast<UInt32>(EndOf(table[firstOfRun + whole - 1]) - runStart);
      ioPackets += static_cast<UInt32>(whole);
      return;
    }
    outBytes += count;
    // Set after each full run, so when a later read throws, the counts cover the runs before it.
    ioPackets = static_cast<UInt32>(packet - start);
  }
}

void AudioFileObject::ReadConstantPackets(bool useCache, UInt32& outBytes, SInt64 start, UInt32& ioPackets,
                                          void* buffer) {
  const UInt32 packetSize = mDataFormat.bytesPerPacket;
  // Limits the count so that wanted * packetSize fits in 32 bits.
  const UInt32 wanted = std::min(std::exchange(ioPackets, 0), UINT32_MAX / packetSize);
  if (start > DataSource::kUnknownSize / packetSize) return;
  // The division drops a fragment at the end: 10 bytes of 4-byte packets give 2 packets and 8
  // bytes.
  ioPackets = ReadBytes(useCache, start * packetSize, wanted * packetSize, buffer) / packetSize;
  outBytes = ioPackets * packetSize;
}

void AudioFileObject::ReadPacketData(bool useCache, UInt32& ioBytes, AudioStreamPacketDescription* descriptions,
                                     SInt64 start, UInt32& ioPackets, void* buffer) {
  const UInt32 room = std::exchange(ioBytes, 0);
  if (start < 0 || (HasConstantPackets() ? !buffer : !descriptions)) Throw(kParameterError);
  if (HasConstantPackets()) {
    ioPackets = std::min(ioPackets, room / mDataFormat.bytesPerPacket);
    return ReadConstantPackets(useCache, ioBytes, start, ioPackets, buffer);
  }

  const UInt32 wanted = std::exchange(ioPackets, 0);
  // With a buffer it is enough to know where the first packet starts; more can be found in the
  // bytes that are read. Without one, the descriptions need the whole range listed.
  ScanForPackets(Advance(start, buffer ? 1 : wanted));
  if (!mPacketTable) Throw(kFileError_InvalidFile);
  const CompressedPacketTable& table = *mPacketTable;
  if (start >= table.size()) return;

  const SInt64 origin = table[start].startOffset;
  // Counts packets from start whose ends lie within so many bytes of the origin, gaps included.
  // The table size is asked at each call, so packets that a scan has just listed are counted too.
  const auto countWithin = [&](SInt64 end, SInt64 bytes) {
    return table.CountWhile(start, std::min(end, table.size()),
                            [&](const auto& packet) { return EndOf(packet) - origin <= bytes; });
  };
  SInt64 packets;
  if (!buffer) {
    packets = countWithin(start + wanted, room);
  } else if (start + wanted > table.size()) {
    // More packets may follow the known ones: find them in what is read anyway.
    const UInt32 count = ReadBytes(useCache, origin, room, buffer);
    // The buffer poses as a source that begins at the file position it was read from, so the scan
    // finds the packets at their true offsets without reading the file again.
    Buffer_DataSource found({static_cast<const UInt8*>(buffer), count}, mDataOffset + origin);
    ScanForPackets(DataSource::kUnknownSize, &found);
    packets = countWithin(start + wanted, count);
  } else {
    // With room 260 and packets of 100, 120 and 90 bytes back to back, the ends are at 100, 220
    // and 310: two packets fit and 220 bytes are read.
    packets = countWithin(start + wanted, room);
    // Room for less than the first packet is an error here.
    if (packets == 0) Throw(kParameterError);
    const auto span = static_cast<UInt32>(EndOf(table[start + packets - 1]) - origin);
    // Counts again with what really came, as a short read may hold fewer whole packets.
    packets = countWithin(start + packets, ReadBytes(useCache, origin, span, buffer));
  }
  for (SInt64 i = 0; i < packets; ++i) {
    descriptions[i] = table[start + i];
    // The bytes were read in one piece, gaps included, so offsets count from the first packet.
    descriptions[i].startOffset -= origin;
  }
  ioPackets = static_cast<UInt32>(packets);
  if (packets > 0) ioBytes = static_cast<UInt32>(EndOf(descriptions[packets - 1]));
}

void AudioFileObject::WritePackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                   SInt64 start, UInt32& ioPackets, const void* buffer) {
  if (HasConstantPackets()) {
    WriteConstantPackets(useCache, start, ioPackets, buffer);
  } else {
    AppendPackets(useCache, bytes, descriptions, start, ioPackets, buffer);
  }
}

void AudioFileObject::WriteConstantPackets(bool useCache, SInt64 start, UInt32& ioPackets, const void* buffer) {
  const UInt32 packetSize = mDataFormat.bytesPerPacket;
  const UInt64 bytes = UInt64{std::exchange(ioPackets, 0)} * packetSize;
  // Writing may begin at an existing packet or right behind the last one, but not leave a gap.
  if (start < 0 || start > GetNumPackets()) Throw(kFileError_InvalidPacket);
  if (bytes > UINT32_MAX) Throw(kParameterError);
  auto count = static_cast<UInt32>(bytes);
  try {
    WriteBytes(useCache, start * packetSize, count, buffer);
  } catch (...) {
    // WriteBytes leaves the written bytes in count also when it throws; a partly written packet is
    // not counted.
    ioPackets = count / packetSize;
    throw;
  }
  ioPackets = count / packetSize;
}

std::span<const AudioStreamPacketDescription> AudioFileObject::CheckNewPackets(
    UInt32 bytes, const AudioStreamPacketDescription* descriptions, SInt64 start, UInt32 count, const void* buffer) {
  const std::span packets(descriptions, count);
  if (packets.empty()) return packets;
  // Lists what the file already holds, since new packets must begin exactly at the count of listed
  // ones.
  ScanForPackets(DataSource::kUnknownSize);
  if (!descriptions || start != CountListedPackets()) Throw(kFileError_InvalidPacket);
  if (!buffer) Throw(kFileError_Unspecified);
  SInt64 end = EndOfPackets();
  for (const AudioStreamPacketDescription& packet : packets) {
    // The first two tests keep the offset within the bytes, so the subtraction cannot go below
    // zero.
    if (packet.startOffset < 0 || packet.startOffset > bytes || packet.dataByteSize > bytes - packet.startOffset) {
      Throw(kFileError_InvalidPacket);
    }
    // Sums sizes without the gaps of the buffer, which are not written. Behind data that ends at
    // 1000, packets of 200 and 300 bytes end at 1500.
    end += packet.dataByteSize;
  }
  CheckFilePosition(end);
  if (!mIsOptimized) Throw(kFileError_NotOptimized);
  return packets;
}

void AudioFileObject::AppendPackets(bool useCache, UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                    SInt64 start, UInt32& ioPackets, const void* buffer) {
  const auto packets = CheckNewPackets(bytes, descriptions, start, std::exchange(ioPackets, 0), buffer);
  // AppendRun raises ioPackets, which also moves this loop on. Packets at 0 (10 bytes), 10 (20)
  // and 40 (5) give the runs 0 to 30 and 40 to 45; in the file the second directly follows the
  // first.
  while (ioPackets < packets.size()) {
    // One write for all packets that lie back to back.
    const SInt64 runStart = packets[ioPackets].startOffset;
    SInt64 runEnd = runStart;
    UInt32 nextRun = ioPackets;
    while (nextRun < packets.size() && packets[nextRun].startOffset == runEnd) runEnd = EndOf(packets[nextRun++]);
    const ByteSpan run(static_cast<const UInt8*>(buffer) + runStart, static_cast<size_t>(runEnd - runStart));
    AppendRun(useCache, run, runStart, packets.subspan(ioPackets, nextRun - ioPackets), ioPackets);
  }
}

void AudioFileObject::AppendRun(bool useCache, ByteSpan run, SInt64 runStart,
                                std::span<const AudioStreamPacketDescription> packets, UInt32& ioPackets) {
  // Taken before anything is listed, since AppendPacket moves the end.
  const SInt64 fileStart = EndOfPackets();
  const auto listWritten = [&] {
    const SInt64 written = mDataSource->GetPos() - mDataOffset - fileStart;
    for (AudioStreamPacketDescription packet : packets) {
      packet.startOffset -= runStart;
      // Here the offset counts from the start of the run, as written does, so the file start is
      // added only afterwards.
      if (EndOf(packet) > written) break;
      packet.startOffset += fileStart;
      AppendPacket(packet);
      ++ioPackets;
    }
    SetNumBytes(EndOfPackets());
    SetNumPackets(CountListedPackets());
    mNeedsSizeUpdate = true;
  };
  try {
    mDataSource->WriteBytes(mDataOffset + fileStart, run, useCache);
  } catch (...) {
    // Must come before the cut, which relies on the new number of bytes.
    listWritten();
    CutOffFragment(GetNumBytes());
    throw;
  }
  listWritten();
}

void AudioFileObject::PacketToFrame(AudioFileFrameTranslation& translation) {
  const SInt64 packet = translation.packet;
  if (mDataFormat.framesPerPacket != 0) {
    // Plain arithmetic, which does not ask whether the packet exists: at 1024 frames per packet,
    // packet 10 begins at frame 10240.
    if (__builtin_mul_overflow(packet, SInt64{mDataFormat.framesPerPacket}, &translation.frame)) {
      Throw(kFileError_InvalidPacket);
    }
    return;
  }
  if (packet < 0) Throw(kFileError_InvalidPacket);
  ScanForPackets(Advance(packet, 1));
  if (!mPacketTable) Throw(kFileError_InvalidPacket);
  if (packet >= mPacketTable->size()) Throw(kFileError_EndOfFile);
  translation.frame = (*mPacketTable)[packet].frameOffset;
}

void AudioFileObject::FrameToPacket(AudioFileFrameTranslation& translation) {
  const SInt64 frame = translation.frame;
  if (mDataFormat.framesPerPacket != 0) {
    // At 1024 frames per packet, frame 2500 is in packet 2 at offset 452.
    translation.packet = frame / mDataFormat.framesPerPacket;
    translation.frameOffsetInPacket = static_cast<UInt32>(frame % mDataFormat.framesPerPacket);
    return;
  }
  if (CountListedPackets() == 0) Throw(kFileError_InvalidPacket);
  // Nothing is scanned here: frames behind the listed packets are refused. A frame equal to the
  // total still passes.
  if (frame < 0 || frame > mPacketTable->FrameCount()) Throw(kFileError_InvalidPacket);
  translation.packet = mPacketTable->FindFrame(frame);
  translation.frameOffsetInPacket = static_cast<UInt32>(frame - (*mPacketTable)[translation.packet].frameOffset);
}

Float64 AudioFileObject::EstimatePacketSize() const {
  const SInt64 packets = CountListedPackets();
  if (packets < kPacketsForEstimate || EndOfPackets() <= 0) Throw(kFileError_NotEnoughPackets);
  // The average over the listed packets: 8 packets that end at 3200 give 400 bytes.
  return static_cast<Float64>(EndOfPackets()) / static_cast<Float64>(packets);
}

void AudioFileObject::PacketToByte(AudioBytePacketTranslation& translation) {
  const SInt64 packet = translation.packet;
  translation.flags = 0;
  if (HasConstantPackets()) {
    if (__builtin_mul_overflow(packet, SInt64{mDataFormat.bytesPerPacket}, &translation.byte)) {
      Throw(kFileError_InvalidPacket);
    }
    return;
  }
  if (!mPacketTable || packet < 0) Throw(kFileError_InvalidPacket);
  if (packet < mPacketTable->size()) {
    translation.byte = (*mPacketTable)[packet].startOffset;
  } else {
    // A packet not listed yet is not searched for, but estimated: at 400 bytes on average, packet
    // 100 begins near 40000. The flag tells the caller.
    translation.byte = SaturateTo<SInt64>(std::floor(static_cast<Float64>(packet) * EstimatePacketSize()));
    translation.flags = kBytePacketTranslation_IsEstimate;
  }
}

void AudioFileObject::ByteToPacket(AudioBytePacketTranslation& translation) {
  const SInt64 byte = translation.byte;
  translation.flags = 0;
  if (HasConstantPackets()) {
    translation.packet = byte / mDataFormat.bytesPerPacket;
    translation.byteOffsetInPacket = static_cast<UInt32>(byte % mDataFormat.bytesPerPacket);
    return;
  }
  if (!mPacketTable) Throw(kFileError_InvalidPacket);
  if (mPacketTable->empty()) Throw(kFileError_NotEnoughPackets);
  if (byte < EndOfPackets()) {
    translation.packet = mPacketTable->FindByte(byte);
    translation.byteOffsetInPacket =
        ClipTo<UInt32>(std::max<SInt64>(0, byte - (*mPacketTable)[translation.packet].startOffset));
  } else {
    // At 400 bytes on average, byte 5000 gives 12.5 packets, so packet 12 and offset 200.
    const Float64 packets = static_cast<Float64>(byte) / EstimatePacketSize();
    translation.packet = SaturateTo<SInt64>(std::floor(packets));
    translation.byteOffsetInPacket = SaturateTo<UInt32>((packets - std::floor(packets)) * EstimatePacketSize());
    translation.flags = kBytePacketTranslation_IsEstimate;
  }
}

SInt64 AudioFileObject::CountPacketsUpTo(SInt64 position) const {
  // Leaves out a packet that the position cuts through: with ends at 100, 220 and 310, position
  // 300 gives 2.
  return mPacketTable ? mPacketTable->CountWhile(0, mPacketTable->size(),
                                                 [&](const auto& packet) { return EndOf(packet) <= position; })
                      : 0;
}
