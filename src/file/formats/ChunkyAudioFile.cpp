#include "file/formats/ChunkyAudioFile.h"

#include <algorithm>
#include <array>
#include <set>

namespace {

constexpr OSType kFiller = FourCC("FLLR");
constexpr SInt64 kPage = 4096;
constexpr UInt32 kContainerHeaderSize = 12;

constexpr UInt64 Even(UInt64 size) { return size + (size & 1); }

/// Where a chunk starts whose header ends with a page, with room for a filler before it.
SInt64 AlignSoundData(SInt64 earliest, SInt64 headerSize) {
  const SInt64 pages = std::max<SInt64>(1, (earliest + headerSize + kPage - 1) / kPage);
  const SInt64 offset = pages * kPage - headerSize;
  return offset - earliest < ChunkInfo::kHeaderSize ? offset + kPage : offset;
}

/// Makes one filler of neighbours. Each reaches up to the next chunk.
std::vector<ChunkInfo> JoinFillers(const std::vector<ChunkInfo>& chunks) {
  std::vector<ChunkInfo> joined;
  for (size_t i = 0; i < chunks.size(); ++i) {
    const bool follows = !joined.empty() && joined.back().id == kFiller && chunks[i].id == kFiller;
    if (!follows) joined.push_back(chunks[i]);
    if (chunks[i].id != kFiller) continue;
    const SInt64 end = i + 1 < chunks.size() ? chunks[i + 1].offset : chunks[i].End();
    joined.back().size = end - joined.back().offset;
  }
  return joined;
}

/// The filler that a chunk fits best. What is left of it must hold a filler again.
std::optional<size_t> FindRoom(const std::vector<ChunkInfo>& chunks, UInt64 need) {
  std::optional<size_t> best;
  for (size_t i = 0; i < chunks.size(); ++i) {
    const ChunkInfo& chunk = chunks[i];
    if (chunk.id != kFiller) continue;
    const bool fits = chunk.size == need || chunk.size > need + ChunkInfo::kHeaderSize;
    if (fits && (!best || chunk.size < chunks[*best].size)) best = i;
  }
  return best;
}

}  // namespace

const AudioFileProperty* ChunkyAudioFile::FindProperty(UInt32 id) {
  static constexpr AudioFileProperty kProperties[] = {
      {kFileProperty_ChunkIDs, 0, FileCall<&ChunkyAudioFile::GetChunkIDList>, nullptr,
       FileCall<&ChunkyAudioFile::GetChunkIDsSize>},
  };
  const AudioFileProperty* property = FindFileProperty(kProperties, id);
  return property ? property : AudioFileObject::FindProperty(id);
}

std::vector<OSType> ChunkyAudioFile::GetChunkIDs() const {
  std::set<OSType> ids;
  for (const ChunkInfo& chunk : mChunks) ids.insert(chunk.id);
  ids.erase(mKind.containerID);
  return {ids.begin(), ids.end()};
}

AudioFileValueInfo ChunkyAudioFile::GetChunkIDsSize() {
  return {static_cast<UInt32>(GetChunkIDs().size() * sizeof(OSType)), false};
}

void ChunkyAudioFile::GetChunkIDList(UInt32& ioSize, void* outIDs) {
  const std::vector<OSType> ids = GetChunkIDs();
  const size_t count = std::min(ids.size(), ioSize / sizeof(OSType));
  std::copy_n(ids.begin(), count, static_cast<OSType*>(outIDs));
  ioSize = static_cast<UInt32>(count * sizeof(OSType));
}

std::optional<size_t> ChunkyAudioFile::FindChunk(const Chunks& chunks, OSType id, UInt32 index) {
  for (size_t i = 0; i < chunks.size(); ++i) {
    if (chunks[i].id == id && index-- == 0) return i;
  }
  return std::nullopt;
}

const ChunkInfo* ChunkyAudioFile::GetChunkByID(OSType id, UInt32 index) const {
  const std::optional<size_t> found = FindChunk(mChunks, id, index);
  return found ? &mChunks[*found] : nullptr;
}

size_t ChunkyAudioFile::FindUserChunk(OSType id, UInt32 index) const {
  const std::optional<size_t> found = FindChunk(mChunks, id, index);
  if (!found || id == mKind.containerID) throw OSStatus{kFileError_InvalidChunk};
  return *found;
}

UInt32 ChunkyAudioFile::CountUserData(UInt32 userDataID) {
  if (userDataID == mKind.containerID) throw OSStatus{kFileError_InvalidChunk};
  return static_cast<UInt32>(
      std::count_if(mChunks.begin(), mChunks.end(), [&](const ChunkInfo& chunk) { return chunk.id == userDataID; }));
}

UInt32 ChunkyAudioFile::GetUserDataSize(UInt32 userDataID, UInt32 index) {
  return static_cast<UInt32>(std::min<UInt64>(mChunks[FindUserChunk(userDataID, index)].DataSize(), UINT32_MAX));
}

void ChunkyAudioFile::GetUserData(UInt32 userDataID, UInt32 index, UInt32& ioSize, void* outData) {
  if (userDataID == mKind.containerID) {
    ioSize = 0;
    return;
  }
  const ChunkInfo& chunk = mChunks[FindUserChunk(userDataID, index)];
  if (ioSize == 0) throw OSStatus{kFileError_BadPropertySize};
  const size_t size = std::min<UInt64>(ioSize, chunk.DataSize());
  ioSize = static_cast<UInt32>(mDataSource->ReadBytes(chunk.DataOffset(), {static_cast<UInt8*>(outData), size}));
}

void ChunkyAudioFile::SetUserData(UInt32 userDataID, UInt32 index, UInt32 size, const void* data) {
  if (userDataID == mKind.containerID) throw OSStatus{kFileError_InvalidChunk};
  const ByteSpan bytes(static_cast<const UInt8*>(data), size);
  if (const std::optional<size_t> found = FindChunk(mChunks, userDataID, index)) {
    ReplaceChunk(*found, bytes);
  } else {
    AddUserChunk(userDataID, bytes);
  }
}

void ChunkyAudioFile::RemoveUserData(UInt32 userDataID, UInt32 index) {
  UpdateSizeIfNeeded();
  TurnIntoFiller(FindUserChunk(userDataID, index));
}

void ChunkyAudioFile::CheckFilePosition(SInt64 position) {
  // The size of the container must hold it, with a pad byte.
  if (mDataOffset + position + kContainerHeaderSize > UINT32_MAX) throw OSStatus{kFileError_TooBig};
}

std::optional<ChunkInfo> ChunkyAudioFile::ReadChunkHeader(SInt64 position) {
  UInt8 header[ChunkInfo::kHeaderSize];
  if (mDataSource->ReadBytes(position, header) < sizeof header) return std::nullopt;
  const UInt32 size = mKind.isBigEndian ? LoadBig<UInt32>(header + 4) : LoadLittle<UInt32>(header + 4);
  return ChunkInfo{LoadBig<UInt32>(header), ChunkInfo::kHeaderSize + UInt64{size}, position};
}

std::vector<UInt8> ChunkyAudioFile::ReadChunkData(const ChunkInfo& chunk) {
  return mDataSource->ReadBlock(chunk.DataOffset(), chunk.DataSize());
}

SInt64 ChunkyAudioFile::FileEnd() {
  const SInt64 size = mDataSource->GetSize();
  return size != DataSource::kUnknownSize ? size : mChunks.back().End();
}

void ChunkyAudioFile::PutSize(ByteWriter& bytes, SInt64 size) const {
  if (size < 0 || size > UINT32_MAX) throw OSStatus{kFileError_TooBig};
  mKind.isBigEndian ? bytes.Be32(static_cast<UInt32>(size)) : bytes.Le32(static_cast<UInt32>(size));
}

void ChunkyAudioFile::WriteChunkHeader(const ChunkInfo& chunk) {
  ByteWriter header;
  header.Be32(chunk.id);
  PutSize(header, chunk.DataSize());
  mDataSource->WriteBytes(chunk.offset, header.Span());
}

void ChunkyAudioFile::WriteContainerSize(SInt64 fileEnd) {
  ChunkInfo& container = mChunks.front();
  const ChunkInfo updated{container.id, static_cast<UInt64>(fileEnd - container.offset), container.offset};
  WriteChunkHeader(updated);
  container = updated;
}

void ChunkyAudioFile::WriteNewFile(OSType formType, std::span<const NewChunk> newChunks) {
  ByteWriter bytes;
  Chunks chunks;
  const auto begin = [&](OSType id, UInt64 dataSize) {
    chunks.push_back({id, ChunkInfo::kHeaderSize + dataSize, static_cast<SInt64>(bytes.Size())});
    bytes.Be32(id);
    PutSize(bytes, dataSize);
  };

  begin(mKind.containerID, 0);
  bytes.Be32(formType);
  for (const NewChunk& chunk : newChunks) {
    begin(chunk.id, chunk.data.size());
    bytes.Bytes(chunk.data);
    bytes.Zeros(chunk.data.size() & 1);
  }
  if (mPageAlignAudioData) {
    const SInt64 fillerEnd = AlignSoundData(bytes.Size(), mKind.soundDataHeaderSize);
    begin(kFiller, fillerEnd - bytes.Size() - ChunkInfo::kHeaderSize);
    bytes.Zeros(fillerEnd - bytes.Size());
  }
  begin(mKind.soundDataID, mKind.soundDataHeaderSize - ChunkInfo::kHeaderSize);
  bytes.Zeros(mKind.soundDataHeaderSize - ChunkInfo::kHeaderSize);

  mDataSource->WriteBytes(0, bytes.Span());
  mChunks = std::move(chunks);
  mDataOffset = bytes.Size();
  mIsOptimized = true;
  WriteContainerSize(mDataOffset);
}

void ChunkyAudioFile::AddUserChunk(OSType id, ByteSpan data) { StoreChunk(id, data, std::nullopt); }

void ChunkyAudioFile::AddUniqueChunk(OSType id, ByteSpan data) {
  if (const std::optional<size_t> found = FindChunk(mChunks, id)) {
    ReplaceChunk(*found, data);
  } else {
    AddUserChunk(id, data);
  }
}

void ChunkyAudioFile::ReplaceChunk(size_t index, ByteSpan data) {
  if (mChunks[index].DataSize() == data.size()) {
    mDataSource->WriteBytes(mChunks[index].DataOffset(), data);
  } else {
    StoreChunk(mChunks[index].id, data, index);
  }
}

void ChunkyAudioFile::StoreChunk(OSType id, ByteSpan data, std::optional<size_t> replaced) {
  UpdateSizeIfNeeded();
  Chunks chunks = mChunks;
  if (replaced) chunks[*replaced].id = kFiller;
  chunks = JoinFillers(chunks);
  if (const std::optional<size_t> room = FindRoom(chunks, ChunkInfo::kHeaderSize + Even(data.size()))) {
    TakeFillers(std::move(chunks));
    UseFiller(*room, id, data);
    return;
  }
  // The old chunk goes when the new one is safe on the disk.
  AppendChunk(id, data);
  if (replaced) TurnIntoFiller(*replaced);
  Optimize();
}

void ChunkyAudioFile::TurnIntoFiller(size_t index) {
  Chunks chunks = mChunks;
  chunks[index].id = kFiller;
  TakeFillers(JoinFillers(chunks));
}

void ChunkyAudioFile::TakeFillers(Chunks chunks) {
  for (const ChunkInfo& chunk : chunks) {
    if (chunk.id == kFiller) WriteChunkHeader(chunk);
  }
  mChunks = std::move(chunks);
}

void ChunkyAudioFile::UseFiller(size_t filler, OSType id, ByteSpan data) {
  const ChunkInfo room = mChunks[filler];
  const ChunkInfo chunk{id, ChunkInfo::kHeaderSize + data.size(), room.offset};
  // Inside the filler first, its header last: whenever this breaks off, the chunks are whole.
  mDataSource->WriteBytes(chunk.DataOffset(), data);
  if (data.size() & 1) mDataSource->WriteBytes(chunk.End() - 1, std::array<UInt8, 1>{});
  if (chunk.End() == room.End()) {
    WriteChunkHeader(chunk);
    mChunks[filler] = chunk;
    return;
  }
  const ChunkInfo rest{kFiller, static_cast<UInt64>(room.End() - chunk.End()), chunk.End()};
  WriteChunkHeader(rest);
  WriteChunkHeader(chunk);
  mChunks[filler] = rest;
  mChunks.insert(mChunks.begin() + filler, chunk);
}

void ChunkyAudioFile::AppendChunk(OSType id, ByteSpan data) {
  const ChunkInfo chunk{id, ChunkInfo::kHeaderSize + data.size(), static_cast<SInt64>(Even(FileEnd()))};
  if (chunk.End() > UINT32_MAX) throw OSStatus{kFileError_TooBig};
  ReserveFileSize(chunk.End());
  mDataSource->WriteBytes(chunk.DataOffset(), data);
  WriteChunkHeader(chunk);
  mChunks.push_back(chunk);
  mIsOptimized = false;
  WriteContainerSize(chunk.End());
}

void ChunkyAudioFile::Optimize() {
  UpdateSizeIfNeeded();
  const std::optional<size_t> soundIndex = FindChunk(mChunks, mKind.soundDataID);
  if (!soundIndex) return;
  ChunkInfo sound = mChunks[*soundIndex];
  const SInt64 fileEnd = FileEnd();
  // What a broken recorder has left between its audio data and the next chunk may be audio, too, and moves along.
  const SInt64 soundEnd = *soundIndex + 1 < mChunks.size() ? mChunks[*soundIndex + 1].offset : fileEnd;

  ByteWriter info;
  Chunks chunks;
  const SInt64 start = mChunks.front().offset;
  for (ChunkInfo chunk : mChunks) {
    if (chunk.id == kFiller || chunk.id == mKind.soundDataID) continue;
    const UInt64 size = chunks.empty() ? kContainerHeaderSize : chunk.size;
    const std::vector<UInt8> bytes = mDataSource->ReadBlock(chunk.offset, size);
    if (bytes.size() < size) throw OSStatus{kFileError_InvalidFile};
    chunk.offset = start + static_cast<SInt64>(info.Size());
    chunks.push_back(chunk);
    info.Bytes(bytes);
    info.Zeros(size & 1);
  }

  const SInt64 infoEnd = start + static_cast<SInt64>(info.Size());
  const SInt64 headerSize = mDataOffset - sound.offset;
  const SInt64 newOffset = mPageAlignAudioData ? AlignSoundData(infoEnd, headerSize) : infoEnd;
  const SInt64 newEnd = newOffset + (soundEnd - sound.offset);
  if (newEnd > UINT32_MAX) throw OSStatus{kFileError_TooBig};
  if (newOffset > infoEnd) {
    chunks.push_back({kFiller, static_cast<UInt64>(newOffset - infoEnd), infoEnd});
    info.Be32(kFiller);
    PutSize(info, chunks.back().DataSize());
  }

  if (newEnd > fileEnd) ReserveFileSize(newEnd);
  MoveData(sound.offset, newOffset, soundEnd - sound.offset);
  mDataSource->WriteBytes(start, info.Span());
  mDataOffset = newOffset + headerSize;
  sound.offset = newOffset;
  chunks.push_back(sound);
  mChunks = std::move(chunks);
  WriteContainerSize(newEnd);
  SetFileSize(newEnd);
  mIsOptimized = true;
}

void ChunkyAudioFile::UpdateChunkSizes() {
  const std::optional<size_t> found = FindChunk(mChunks, mKind.soundDataID);
  if (!found) return;
  ChunkInfo& sound = mChunks[*found];
  const bool isLast = *found + 1 == mChunks.size();
  const ChunkInfo updated{sound.id, static_cast<UInt64>(mDataOffset - sound.offset + GetNumBytes()), sound.offset};
  SInt64 fileEnd = FileEnd();

  if (updated.size < sound.size) {
    const SInt64 oldEnd = isLast ? sound.End() : mChunks[*found + 1].offset;
    const SInt64 rest = std::max<SInt64>(0, fileEnd - oldEnd);
    MoveData(oldEnd, updated.End(), rest);
    for (size_t i = *found + 1; i < mChunks.size(); ++i) mChunks[i].offset -= oldEnd - updated.End();
    fileEnd = updated.End() + rest;
    SetFileSize(fileEnd);
  }
  if (updated.size & 1 && (isLast || updated.End() <= mChunks[*found + 1].offset)) {
    mDataSource->WriteBytes(updated.End() - 1, std::array<UInt8, 1>{});
    fileEnd = std::max(fileEnd, updated.End());
  }
  sound = updated;
  WriteChunkHeader(sound);
  WriteContainerSize(fileEnd);
}
