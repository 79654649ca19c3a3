/*
 * Turns the boxes of an audio track into a description of its coding and an index of its packets.
 * The constructor finds the sample table, ReadSampleTable takes description, timing and packet
 * sizes from it, and ReadChunks joins the sizes with chunk offsets and packets per chunk in
 * mPackets. AddTrackFragment later appends the packets of movie fragments to the same index. The
 * totals and the priming are worked out from these members on request.
 */
#include "file/mp4/boxes/MP4PacketProvider.h"

#include <algorithm>

#include "Sonorix/AudioFile.h"
#include "platform/Saturate.h"

namespace {

/// A box that a track cannot do without.
MP4FullBox Need(const std::optional<MP4Box>& box) {
  if (!box) Throw(kMalformedBox);
  return MP4FullBox(*box);
}

std::vector<UInt64> ReadChunkOffsets(ByteSpan sampleTable) {
  const auto shortOffsets = FindMP4Box(sampleTable, FourCC("stco"));
  MP4FullBox box = Need(shortOffsets ? shortOffsets : FindMP4Box(sampleTable, FourCC("co64")));
  const UInt64 count = box.fields.Be32();
  // Cut to what the box can hold, so that a damaged count cannot ask for a huge vector: a million
  // offsets in 40 bytes of 'stco' become 10.
  std::vector<UInt64> offsets(std::min(count, box.fields.Remaining() / (shortOffsets ? 4 : 8)));
  for (UInt64& offset : offsets) offset = shortOffsets ? box.fields.Be32() : box.fields.Be64();
  return offsets;
}

/// How many packets each chunk has, from one chunk up to that of the next run.
struct ChunkRun {
  UInt64 firstChunk;  // from 0
  UInt64 packetsPerChunk;
};

std::vector<ChunkRun> ReadChunkRuns(ByteSpan sampleTable) {
  MP4FullBox box = Need(FindMP4Box(sampleTable, FourCC("stsc")));
  const UInt64 count = box.fields.Be32();
  std::vector<ChunkRun> runs(std::min(count, box.fields.Remaining() / 12));
  for (ChunkRun& run : runs) {
    // The file counts chunks from 1. Raising a 0 to 1 first keeps the subtraction from wrapping.
    run.firstChunk = std::max<UInt32>(box.fields.Be32(), 1) - 1;
    run.packetsPerChunk = box.fields.Be32();
    box.fields.Skip(4);  // sample description
  }
  return runs;
}

/// Frames by the track's own timing.
UInt64 ReadFrameCount(ByteSpan sampleTable) {
  const auto box = FindMP4Box(sampleTable, FourCC("stts"));
  if (!box) return 0;
  MP4FullBox times(*box);
  UInt64 frames = 0;
  for (UInt32 count = times.fields.Be32(); count > 0 && times.fields.Remaining() >= 8; --count) {
    const UInt64 samples = times.fields.Be32();
    // Packets times the duration of each: 100 of 1024 and 1 of 500 give 102900.
    frames += samples * times.fields.Be32();
  }
  return frames;
}

UInt32 ReadFirstField(const MP4Box& box) { return MP4FullBox(box).fields.Be32(); }

struct TrackFragmentHeader {  // 'tfhd'
  UInt32 trackID;
  UInt64 baseDataOffset = 0;  // 0 when absent
  UInt32 defaultSampleSize = 0;
  bool hasSamples;

  static TrackFragmentHeader Read(const MP4Box& box) {
    MP4FullBox full(box);
    TrackFragmentHeader header{.trackID = full.fields.Be32(), .hasSamples = !(full.flags & 0x010000)};
    if (full.flags & 0x01) header.baseDataOffset = full.fields.Be64();
    // All ones is taken as absent too, so AddTrackFragment falls back on the position of the movie
    // fragment.
    if (header.baseDataOffset == ~UInt64{0}) header.baseDataOffset = 0;
    // The flags tell which fields are there, and their order is fixed. Without these skips the
    // default size would be read from the wrong place.
    if (full.flags & 0x02) full.fields.Skip(4);  // sample description
    if (full.flags & 0x08) full.fields.Skip(4);  // duration
    if (full.flags & 0x10) header.defaultSampleSize = full.fields.Be32();
    return header;
  }
};

struct TrackRun {  // 'trun'
  UInt32 sampleCount;
  std::optional<SInt32> dataOffset;
  bool hasSizes;
  UInt32 recordSize;   // bytes for each sample
  ByteReader records;  // from the first size on, when there are sizes

  static TrackRun Read(const MP4Box& box) {
    MP4FullBox full(box);
    const UInt32 sampleCount = full.fields.Be32();
    std::optional<SInt32> dataOffset;
    if (full.flags & 0x01) dataOffset = full.fields.Big<SInt32>();
    if (full.flags & 0x04) full.fields.Skip(4);  // flags of the first sample
    const bool hasDurations = full.flags & 0x100;
    const bool hasSizes = full.flags & 0x200;
    // Four flag bits stand for four optional fields of 4 bytes. 0x300 is duration and size, so 8
    // bytes a sample.
    const UInt32 recordSize = 4 * static_cast<UInt32>(std::popcount(full.flags & 0xF00));
    if (UInt64{sampleCount} * recordSize > full.fields.Remaining()) Throw(kMalformedBox);
    // The duration precedes the size. Once the first is passed, steps of recordSize land on size
    // after size.
    if (sampleCount > 0 && hasSizes && hasDurations) full.fields.Skip(4);
    return {sampleCount, dataOffset, hasSizes, recordSize, full.fields};
  }
};

}  // namespace

MP4MovieFragment MP4MovieFragment::Read(const MP4Box& box) {
  MP4MovieFragment fragment;
  MP4BoxWalk walk(box.Children());
  while (const auto child = walk.Next()) {
    if (child->type == FourCC("traf")) fragment.trackFragments.push_back(*child);
    if (child->type == FourCC("mfhd")) fragment.sequenceNumber = ReadBox(child, ReadFirstField).value_or(0);
  }
  return fragment;
}

UInt32 ReadMP4TrackFragmentID(const MP4Box& box) {
  return ReadBox(FindMP4Box(box.Children(), FourCC("tfhd")), ReadFirstField).value_or(0);
}

std::vector<MP4Box> FindMP4AudioTracks(const MP4Box& movie) {
  std::vector<MP4Box> tracks;
  MP4BoxWalk walk(movie.Children());
  while (const auto child = walk.Next()) {
    if (child->type != FourCC("trak")) continue;
    const auto handler = FindMP4Box(child->Children(), {FourCC("mdia"), FourCC("hdlr")});
    // A missing or damaged handler gives an empty optional, which equals no type, so that track is
    // left out.
    if (ReadBox(handler, ReadMP4HandlerType) == FourCC("soun")) tracks.push_back(*child);
  }
  return tracks;
}

MP4Parser_PacketProvider::MP4Parser_PacketProvider(const MP4Box& track, UInt64 fileSize) : mFileSize(fileSize) {
  const ByteSpan boxes = track.Children();
  mTrackID = ReadBox(FindMP4Box(boxes, FourCC("tkhd")), ReadMP4TrackID).value_or(0);
  mTrackType = ReadBox(FindMP4Box(boxes, {FourCC("mdia"), FourCC("hdlr")}), ReadMP4HandlerType).value_or(0);
  if (mTrackType != FourCC("soun")) return;

  const auto sampleTable = FindMP4Box(boxes, {FourCC("mdia"), FourCC("minf"), FourCC("stbl")});
  if (!sampleTable) Throw(kMalformedBox);
  ReadSampleTable(sampleTable->Children());

  // Without this mark the edit list is not read and GetPacketTableInfo returns false.
  if (HasMP4PreRoll(sampleTable->Children())) {
    mGaplessEdit = ReadBox(FindMP4Box(boxes, {FourCC("edts"), FourCC("elst")}), MP4EditListBox::Read);
  }
}

void MP4Parser_PacketProvider::ReadSampleTable(ByteSpan sampleTable) {
  const auto description = FindMP4Box(sampleTable, FourCC("stsd"));
  if (!description) Throw(kMalformedBox);
  mDescription = MP4SampleDescription::Read(*description);
  mTimedFrames = ReadFrameCount(sampleTable);

  MP4FullBox sizes = Need(FindMP4Box(sampleTable, FourCC("stsz")));
  mConstantPacketSize = sizes.fields.Be32();
  const UInt64 packetCount = sizes.fields.Be32();
  if (mConstantPacketSize == 0) {
    if (packetCount > sizes.fields.Remaining() / 4) Throw(kFileError_Unspecified);
    // The index is still empty, so these sizes start at 0 and a packet's number is also that of
    // its size. ReadChunks relies on this when it passes the packet as the first size.
    mPackets.AddSizes(sizes.fields, packetCount);
  }

  ReadChunks(sampleTable, packetCount);
}

void MP4Parser_PacketProvider::ReadChunks(ByteSpan sampleTable, UInt64 packetCount) {
  const std::vector<UInt64> offsets = ReadChunkOffsets(sampleTable);
  const std::vector<ChunkRun> runs = ReadChunkRuns(sampleTable);
  mPackets.ReserveChunks(std::min<UInt64>(offsets.size(), packetCount));
  UInt64 chunk = 0;
  UInt64 packet = 0;
  for (size_t i = 0; i < runs.size(); ++i) {
    // A run reaches up to the chunk where the next one begins, the last run to the end. With 3
    // packets from chunk 0 and 1 from chunk 2, five chunks get 3, 3, 1, 1 and 1.
    const UInt64 end = i + 1 < runs.size() ? std::min(runs[i + 1].firstChunk, offsets.size()) : offsets.size();
    for (; chunk < end && packet < packetCount; ++chunk) {
      const UInt64 packets = std::min(runs[i].packetsPerChunk, packetCount - packet);
      if (mConstantPacketSize) {
        mPackets.AddChunk(offsets[chunk], packets, mConstantPacketSize, mFileSize);
      } else {
        mPackets.AddSizedChunk(offsets[chunk], packets, packet, mFileSize);
      }
      // Advances by the table's count even when the index left packets out, because the sizes of
      // later chunks are found by this number.
      packet += packets;
    }
  }
}

UInt64 MP4Parser_PacketProvider::GetTotalFrames() const {
  const UInt32 framesPerPacket = mDescription.format.framesPerPacket;
  return framesPerPacket ? GetNumPackets() * framesPerPacket : mTimedFrames;
}

Float64 MP4Parser_PacketProvider::GetDurationInSeconds() const {
  const Float64 sampleRate = mDescription.format.sampleRate;
  return sampleRate > 0 ? static_cast<Float64>(GetTotalFrames()) / sampleRate : 0;
}

bool MP4Parser_PacketProvider::GetPacketTableInfo(AudioFilePacketTableInfo& info, UInt32 movieTimeScale) const {
  if (!mGaplessEdit) return false;
  const UInt64 totalFrames = GetTotalFrames();
  // No more than the total, so that validFrames cannot wrap, and no more than the 32-bit field of
  // the result holds.
  const UInt64 priming = std::min<UInt64>({mGaplessEdit->mediaTime, totalFrames, std::numeric_limits<SInt32>::max()});
  UInt64 validFrames = totalFrames - priming;
  UInt64 remainder = 0;
  // Fragmented files leave the duration open.
  if (movieTimeScale != 0 && mGaplessEdit->segmentDuration != 0) {
    const Float64 editFrames =
        static_cast<Float64>(mGaplessEdit->segmentDuration) * mDescription.format.sampleRate / movieTimeScale;
    UInt64 edited = std::min(SaturateTo<UInt64>(editFrames), validFrames);
    // Milliseconds are too coarse, but where the last packet is told to be short, the track says exactly where it ends.
    const Float64 unit = mDescription.format.sampleRate / movieTimeScale;
    // Used only when the timing has fewer frames than full packets would. It then stays within
    // validFrames, so the remainder cannot wrap.
    const UInt64 timed = mTimedFrames < totalFrames ? mTimedFrames - std::min(priming, mTimedFrames) : 0;
    // At 44100 and a time scale of 1000 a unit is 44.1 frames. Take 102400 frames, 2112 of them
    // priming, and an edit of 2260 units: edited is 99666. If the timing ends at 101800, timed is
    // 99688, only 22 more, so it is used and the remainder is 100288 - 99688 = 600.
    if (timed > edited && static_cast<Float64>(timed - edited) < unit) edited = timed;
    remainder = validFrames - edited;
    validFrames = edited;
  }
  info = {static_cast<SInt64>(validFrames), static_cast<SInt32>(priming),
          ClipTo<SInt32>(static_cast<SInt64>(remainder))};
  return true;
}

// The track ID is not compared here, so the caller must pass fragments of this track only, in the
// order in which their packets are to be numbered.
void MP4Parser_PacketProvider::AddTrackFragment(const MP4Box& trackFragment, UInt64 movieFragmentPosition) {
  const auto headerBox = FindMP4Box(trackFragment.Children(), FourCC("tfhd"));
  const auto header = ReadBox(headerBox, TrackFragmentHeader::Read);
  if (!header || !header->hasSamples) return;
  const UInt64 base = header->baseDataOffset ? header->baseDataOffset : movieFragmentPosition;
  // Without a default in the fragment the size from 'stsz' is used. If that is 0 as well, AddChunk
  // adds nothing.
  const UInt32 defaultSize = header->defaultSampleSize ? header->defaultSampleSize : mConstantPacketSize;

  UInt64 position = base;
  MP4BoxWalk walk(trackFragment.Children());
  while (const auto box = walk.Next()) {
    if (box->type != FourCC("trun")) continue;
    auto run = ReadBox(box, TrackRun::Read);
    if (!run) continue;
    // Counts from the base, not from the run before, and may be negative.
    if (run->dataOffset) position = base + static_cast<SInt64>(*run->dataOffset);
    const UInt64 bytesBefore = mPackets.ByteCount();
    if (run->hasSizes) {
      const size_t firstSize = mPackets.AddSizes(run->records, run->sampleCount, run->recordSize);
      mPackets.AddSizedChunk(position, run->sampleCount, firstSize, mFileSize);
    } else {
      mPackets.AddChunk(position, run->sampleCount, defaultSize, mFileSize);
    }
    // A run without an offset of its own starts where this one ends. With a base of 5000, an
    // offset of 108 and sizes 10, 20 and 30, that is 5168.
    position += mPackets.ByteCount() - bytesBefore;
  }
}
