/*
 * Records where each packet lies and how long it lasts, and turns these records into a 'moov' box.
 * AddPacket feeds an index of offsets and sizes and a list of runs of equal duration; totals,
 * field widths and the sample table are all derived from these two. SetFramesPerPacket and
 * MovePackets correct the records afterwards, so they have to run before Serialize. Serialize
 * nests the boxes as lambdas within lambdas, with WriteSampleTable as the innermost part.
 */
#include "file/mp4/boxes/NUMovieBox.h"

#include "file/mp4/boxes/MP4BoxWriter.h"

namespace {

// 1.0 with 16 fraction bits; the volume below has 8, so there 1.0 is 0x100.
constexpr UInt32 kFixedOne = 0x10000;
constexpr UInt16 kFullVolume = 0x100;
constexpr UInt32 kTrackID = 1;

/// The fields of a box that tells a duration: its version says whether times take 64 bits, as they do from a day at
/// 48 kHz on.
struct TimeFields {
  // A duration of 4294967295 still gives version 0, one unit more gives 1. The version holds for
  // the whole box, so creation times widen along with the duration.
  TimeFields(ByteWriter& writer, UInt64 duration) : out(writer), version(duration > UINT32_MAX ? 1 : 0) {}
  void Write(UInt64 time) const { version == 1 ? out.Be64(time) : out.Be32(static_cast<UInt32>(time)); }

  ByteWriter& out;
  const UInt8 version;
};

void WriteIdentityMatrix(ByteWriter& out) {
  // The last column of the matrix has 30 fraction bits, which makes its 1.0 0x40000000 instead of
  // 0x10000.
  for (const UInt32 value : {kFixedOne, 0u, 0u, 0u, kFixedOne, 0u, 0u, 0u, 0x40000000u}) out.Be32(value);
}

void WriteMovieHeader(ByteWriter& out, const NUMovieBox::Movie& movie) {
  const TimeFields times(out, movie.duration);
  WriteMP4FullBox(out, FourCC("mvhd"), times.version, 0, [&] {
    // Creation and modification time, which are the same here.
    times.Write(movie.time);
    times.Write(movie.time);
    out.Be32(movie.timeScale);
    times.Write(movie.duration);
    out.Be32(kFixedOne);  // playback rate
    out.Be16(kFullVolume);
    out.Zeros(10);
    WriteIdentityMatrix(out);
    out.Zeros(24);
    out.Be32(kTrackID + 1);  // the next free one
  });
}

void WriteTrackHeader(ByteWriter& out, const NUMovieBox::Movie& movie) {
  constexpr UInt32 kEnabled = 1;
  const TimeFields times(out, movie.duration);
  WriteMP4FullBox(out, FourCC("tkhd"), times.version, kEnabled, [&] {
    times.Write(movie.time);
    times.Write(movie.time);
    out.Be32(kTrackID);
    out.Zeros(4);
    // Counted in units of movie.timeScale, whereas the duration in 'mdhd' counts frames at the
    // sample rate.
    times.Write(movie.duration);
    out.Zeros(12);
    out.Be16(kFullVolume);
    out.Zeros(2);
    WriteIdentityMatrix(out);
    out.Zeros(8);  // width and height
  });
}

void WriteEditList(ByteWriter& out, const AudioFilePacketTableInfo& gaplessInfo) {
  WriteMP4Box(out, FourCC("edts"), [&] {
    const TimeFields times(out, static_cast<UInt64>(gaplessInfo.validFrames));
    WriteMP4FullBox(out, FourCC("elst"), times.version, 0, [&] {
      out.Be32(1);
      times.Write(static_cast<UInt64>(gaplessInfo.validFrames));
      // The edit starts this far into the media and so skips the priming: with 2112 priming
      // frames, playback begins at frame 2112.
      times.Write(static_cast<UInt64>(gaplessInfo.primingFrames));
      out.Be32(kFixedOne);  // media rate
    });
  });
}

/// Says of all packets that each needs the one before it.
void WritePreRoll(ByteWriter& out, UInt64 packetCount) {
  WriteMP4FullBox(out, FourCC("sgpd"), 1, 0, [&] {
    out.Be32(FourCC("roll"));
    out.Be32(2);  // bytes of an entry
    out.Be32(1);
    // The distance is a signed 16-bit number, so 0xFFFF is -1.
    out.Be16(0xFFFF);  // one packet back
  });
  // A single run puts all packets into group description 1, the one entry of the 'sgpd' box above.
  // Descriptions count from 1, since 0 means no group.
  WriteMP4FullBox(out, FourCC("sbgp"), 0, 0, [&] {
    out.Be32(FourCC("roll"));
    out.Be32(1);
    out.Be32(static_cast<UInt32>(packetCount));
    out.Be32(1);
  });
}

void WriteDataReference(ByteWriter& out) {
  constexpr UInt32 kInThisFile = 1;
  WriteMP4Box(out, FourCC("dinf"), [&] {
    WriteMP4FullBox(out, FourCC("dref"), 0, 0, [&] {
      out.Be32(1);
      // The flag says that the media lies in the same file, so the box needs no location and its
      // body is empty.
      WriteMP4FullBox(out, FourCC("url "), 0, kInThisFile, [] {});
    });
  });
}

}  // namespace

void NUMovieBox::AddPacket(UInt64 offset, UInt32 size, UInt32 frames) {
  mPackets.AddPacket(offset, size);
  // Packets of equal length share a run: lengths 1024, 1024 and 512 give {2, 1024} and {1, 512}. A
  // new run starts at 0 because the next line counts the packet in either case.
  if (mTimes.empty() || mTimes.back().sampleDelta != frames) mTimes.push_back({0, frames});
  mTimes.back().sampleCount++;
}

void NUMovieBox::SetFramesPerPacket(UInt32 frames) {
  // With a single run, replacing its delta corrects all packets at once: {3, 0} becomes {3, 1024}.
  // Without packets there is no run and nothing happens.
  if (mTimes.size() == 1) mTimes[0].sampleDelta = frames;
}

UInt64 NUMovieBox::GetTotalFrames() const {
  UInt64 frames = 0;
  // Widened before multiplying, as 4194304 packets of 1024 frames already make 2^32, which would
  // wrap to 0 in 32 bits.
  for (const TimeToSampleEntry& entry : mTimes) frames += UInt64{entry.sampleCount} * entry.sampleDelta;
  return frames;
}

bool NUMovieBox::Needs64Bits() const {
  if (mPackets.PacketCount() == 0) return false;
  const MP4PacketIndex::Location last = mPackets.Find(mPackets.PacketCount() - 1);
  // Looking at the last packet alone is enough as long as packets are added in ascending file
  // order. An end at exactly 4294967296 already counts as too large.
  return last.offset + last.size >= UInt64{1} << 32;
}

// Changes no records, so it can run again after MovePackets has changed the offsets.
std::vector<UInt8> NUMovieBox::Serialize(const Movie& movie) const {
  ByteWriter out;
  WriteMP4Box(out, FourCC("moov"), [&] {
    WriteMovieHeader(out, movie);
    WriteMP4Box(out, FourCC("trak"), [&] {
      WriteTrackHeader(out, movie);
      if (movie.gaplessInfo) WriteEditList(out, *movie.gaplessInfo);
      WriteMP4Box(out, FourCC("mdia"), [&] {
        const TimeFields times(out, GetTotalFrames());
        WriteMP4FullBox(out, FourCC("mdhd"), times.version, 0, [&] {
          times.Write(movie.time);
          times.Write(movie.time);
          out.Be32(movie.sampleRate);
          times.Write(GetTotalFrames());
          out.Zeros(4);  // language
        });
        WriteMP4FullBox(out, FourCC("hdlr"), 0, 0, [&] {
          out.Zeros(4);
          out.Be32(FourCC("soun"));
          out.Zeros(12);
          out.Zeros(2);  // name
        });
        WriteMP4Box(out, FourCC("minf"), [&] {
          WriteMP4FullBox(out, FourCC("smhd"), 0, 0, [&] { out.Zeros(4); });
          WriteDataReference(out);
          WriteMP4Box(out, FourCC("stbl"), [&] { WriteSampleTable(out, movie); });
        });
      });
    });
    out.Bytes(movie.userData);
  });
  return out.Release();
}

void NUMovieBox::WriteSampleTable(ByteWriter& out, const Movie& movie) const {
  const UInt64 packetCount = mPackets.PacketCount();
  const UInt64 packetsPerChunk = movie.packetsPerChunk;
  // Ten packets at 4 a chunk make 2 whole chunks and 2 packets in a third. Both lines divide by
  // packetsPerChunk, so it must not be 0.
  const UInt64 wholeChunks = packetCount / packetsPerChunk;
  const UInt64 packetsInLast = packetCount % packetsPerChunk;

  WriteMP4FullBox(out, FourCC("stsd"), 0, 0, [&] {
    out.Be32(1);
    out.Bytes(movie.sampleEntry);
  });
  if (movie.gaplessInfo) WritePreRoll(out, packetCount);

  WriteMP4FullBox(out, FourCC("stts"), 0, 0, [&] {
    out.Be32(static_cast<UInt32>(mTimes.size()));
    for (const TimeToSampleEntry& entry : mTimes) {
      out.Be32(entry.sampleCount);
      out.Be32(entry.sampleDelta);
    }
  });

  WriteMP4FullBox(out, FourCC("stsc"), 0, 0, [&] {
    // A run holds from its first chunk until the next run begins, so all whole chunks share one.
    // The ten packets above give the runs (1, 4) and (3, 2); eight would give (1, 4) alone.
    const auto writeRun = [&](UInt64 firstChunk, UInt64 packets) {
      out.Be32(static_cast<UInt32>(firstChunk));
      out.Be32(static_cast<UInt32>(packets));
      out.Be32(1);  // sample description
    };
    out.Be32((wholeChunks > 0) + (packetsInLast > 0));
    if (wholeChunks > 0) writeRun(1, packetsPerChunk);
    if (packetsInLast > 0) writeRun(wholeChunks + 1, packetsInLast);
  });

  WriteMP4FullBox(out, FourCC("stsz"), 0, 0, [&] {
    out.Be32(mConstantPacketSize);
    out.Be32(static_cast<UInt32>(packetCount));
    // A constant size other than 0 speaks for all packets, and the list of sizes is left out.
    if (mConstantPacketSize == 0) {
      for (UInt64 packet = 0; packet < packetCount; ++packet) out.Be32(mPackets.SizeOf(packet));
    }
  });

  const bool isLong = Needs64Bits();
  WriteMP4FullBox(out, isLong ? FourCC("co64") : FourCC("stco"), 0, 0, [&] {
    out.Be32(static_cast<UInt32>(wholeChunks + (packetsInLast > 0)));
    // Visits the first packet of each chunk, in the example 0, 4 and 8. Readers find the others by
    // adding up sizes, so the packets of a chunk must lie directly behind one another.
    for (UInt64 packet = 0; packet < packetCount; packet += packetsPerChunk) {
      const UInt64 offset = mPackets.Find(packet).offset;
      isLong ? out.Be64(offset) : out.Be32(static_cast<UInt32>(offset));
    }
  });
}
