/*
 * Reads, adds, replaces and removes the chunks around the audio data and keeps the list in mChunks
 * in step with the file. A stored chunk goes into filler if some fits, else over the chunk it
 * replaces and the filler beside that, else to the end of the file, from where PutAudioLast can
 * bring it in front of the audio. mDataOffset and the byte count give the size of the audio chunk,
 * so UpdateChunkSizes runs before chunks are appended or the audio is put last. Where a FileUndo
 * guards the writes, mChunks changes after its Commit.
 */
#include "file/formats/ChunkyAudioFile.h"

#include <algorithm>
#include <array>
#include <set>

#include "file/ChannelLayoutBytes.h"
#include "format/FormatInformation.h"
#include "id3/ID3TagBase.h"
#include "utility/HvAudioChannelLayout.h"

namespace {

constexpr SInt64 kPage = 4096;
constexpr UInt32 kContainerHeaderSize = 12;

}  // namespace

const AudioFileProperty* ChunkyAudioFile::FindProperty(UInt32 id) {
  static constexpr AudioFileProperty kProperties[] = {
      PropertyInPlace<&ChunkyAudioFile::GetChunkIDList, nullptr, &ChunkyAudioFile::GetChunkIDsSize>(
          kFileProperty_ChunkIDs),
  };
  const AudioFileProperty* property = ::FindProperty(kProperties, id);
  return property ? property : AudioFileObject::FindProperty(id);
}

std::vector<OSType> ChunkyAudioFile::GetChunkIDs() const {
  std::set<OSType> ids;
  for (const ChunkInfo& chunk : mChunks) ids.insert(chunk.id);
  // Applications cannot reach the container as user data. Without one, a chunk with the ID 0 must
  // stay in the set.
  if (mKind.containerID != 0) ids.erase(mKind.containerID);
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

const ChunkInfo* ChunkyAudioFile::GetChunkByID(OSType id, UInt32 index) const {
  const std::optional<size_t> found = mChunks.Find(id, index);
  return found ? &mChunks[*found] : nullptr;
}

size_t ChunkyAudioFile::FindUserChunk(OSType id, UInt32 index) const {
  const std::optional<size_t> found = mChunks.Find(id, index);
  // The container is listed like a chunk but holds the others, so replacing or freeing it as user
  // data would take them along.
  if (!found || IsContainer(id)) Throw(kFileError_InvalidChunk);
  return *found;
}

UInt32 ChunkyAudioFile::CountUserData(UInt32 userDataID) {
  if (IsContainer(userDataID)) Throw(kFileError_InvalidChunk);
  return static_cast<UInt32>(
      std::count_if(mChunks.begin(), mChunks.end(), [&](const ChunkInfo& chunk) { return chunk.id == userDataID; }));
}

UInt32 ChunkyAudioFile::GetUserDataSize(UInt32 userDataID, UInt32 index) {
  return static_cast<UInt32>(std::min<UInt64>(mChunks[FindUserChunk(userDataID, index)].DataSize(), UINT32_MAX));
}

void ChunkyAudioFile::GetUserData(UInt32 userDataID, UInt32 index, UInt32& ioSize, void* outData) {
  // Unlike the other user data calls, this one answers for the container with no bytes instead of
  // an error.
  if (IsContainer(userDataID)) {
    ioSize = 0;
    return;
  }
  const ChunkInfo& chunk = mChunks[FindUserChunk(userDataID, index)];
  if (ioSize == 0) Throw(kFileError_BadPropertySize);
  const size_t size = std::min<UInt64>(ioSize, chunk.DataSize());
  ioSize = static_cast<UInt32>(mDataSource->ReadBytes(chunk.DataOffset(), {static_cast<UInt8*>(outData), size}));
}

void ChunkyAudioFile::SetUserData(UInt32 userDataID, UInt32 index, UInt32 size, const void* data) {
  if (IsContainer(userDataID)) Throw(kFileError_InvalidChunk);
  const ByteSpan bytes(static_cast<const UInt8*>(data), size);
  if (const std::optional<size_t> found = mChunks.Find(userDataID, index)) {
    ReplaceChunk(*found, bytes);
  } else {
    AddUserChunk(userDataID, bytes);
  }
}

void ChunkyAudioFile::RemoveUserData(UInt32 userDataID, UInt32 index) {
  TurnIntoFiller(FindUserChunk(userDataID, index));
}

void ChunkyAudioFile::CheckFilePosition(SInt64 position) {
  // The size of the container must hold it, with a pad byte.
  if (mKind.containerID != 0 && mDataOffset + position + kContainerHeaderSize > UINT32_MAX) {
    Throw(kFileError_TooBig);
  }
}

ChunkyAudioFile::Container ChunkyAudioFile::ReadContainer() {
  const SInt64 start = ID3Size(mDataSource->ReadBlock(0, ID3TagBase::kTagHeaderSize));
  const std::optional<ChunkInfo> chunk = ReadChunkHeader(start);
  // The form type follows the 8 bytes of ID and size. The container is listed under the ID of the
  // kind even if the file has another, which the caller gets back to judge.
  const std::vector<UInt8> formType = mDataSource->ReadBlock(start + ChunkInfo::kHeaderSize, sizeof(OSType));
  if (!chunk || formType.size() < sizeof(OSType)) Throw(kFileError_InvalidFile);
  mChunks.clear();
  mChunks.push_back({mKind.containerID, chunk->size, start});
  return {chunk->id, LoadBig<OSType>(formType.data()), start + kContainerHeaderSize};
}

std::optional<ChunkInfo> ChunkyAudioFile::ReadChunkHeader(SInt64 position) {
  UInt8 bytes[ChunkInfo::kWideHeaderSize];
  const std::span header(bytes, mKind.chunkHeaderSize);
  if (mDataSource->ReadBytes(position, header) < header.size()) return std::nullopt;
  // The stored size leaves out the header and MakeChunk adds it: 16 in the file gives a size of 24
  // with an 8-byte header.
  const UInt64 size = mKind.chunkHeaderSize == ChunkInfo::kWideHeaderSize ? LoadBig<UInt64>(bytes + 4)
                      : mKind.isBigEndian                                 ? LoadBig<UInt32>(bytes + 4)
                                                                          : LoadLittle<UInt32>(bytes + 4);
  return mChunks.MakeChunk(LoadBig<UInt32>(bytes), size, position);
}

bool ChunkyAudioFile::ClaimUnfinishedSoundData(ChunkInfo& sound, SInt64 fileSize) const {
  const ChunkInfo& container = mChunks.front();
  // A new file has a sound chunk without audio, and a container that tells either no size or an
  // end right behind that chunk. The container must already be the first in mChunks.
  const bool isNew =
      sound.size == mKind.soundDataHeaderSize && (container.DataSize() == 0 || sound.End() == container.End());
  if (!isNew || fileSize <= sound.End()) return false;
  sound.size = static_cast<UInt64>(fileSize - sound.offset);
  return true;
}

std::vector<UInt8> ChunkyAudioFile::ReadChunkData(const ChunkInfo& chunk) {
  return mDataSource->ReadBlock(chunk.DataOffset(), chunk.DataSize());
}

SInt64 ChunkyAudioFile::FileEnd(const ChunkList& chunks) {
  const SInt64 size = mDataSource->GetSize();
  return size != DataSource::kUnknownSize ? size : chunks.back().End();
}

// Returns the place for the header of the sound chunk, so that the audio behind it starts on a
// page. With chunks up to 100 and an 8-byte header, 108 is rounded up to 4096 and the header goes
// to 4088.
SInt64 ChunkyAudioFile::AlignSoundData(const ChunkList& chunks, SInt64 earliest, SInt64 headerSize) const {
  SInt64 sizeOfChunks = 0;
  for (const ChunkInfo& chunk : chunks) {
    if (chunk.id == mKind.soundDataID) break;
    if (!chunks.IsFiller(chunk)) sizeOfChunks += static_cast<SInt64>(chunk.size);
  }
  const SInt64 nextPage = (earliest + headerSize + kPage - 1) / kPage * kPage;
  SInt64 offset = std::max(GetAlignedDataOffset(sizeOfChunks), nextPage) - headerSize;
  // An even distance matters more than the page: the audio then starts one byte ahead of it.
  if (StartsLate(offset - earliest)) --offset;
  // The gap must hold at least a filler header. Behind chunks up to 4084 the place would be 4088,
  // and 4 bytes are too few, so it becomes 8184.
  return offset - earliest < mKind.chunkHeaderSize ? offset + kPage : offset;
}

void ChunkyAudioFile::PutSize(ByteWriter& bytes, SInt64 size) const {
  if (mKind.chunkHeaderSize == ChunkInfo::kWideHeaderSize) return bytes.Be64(size);
  if (size < 0 || size > UINT32_MAX) Throw(kFileError_TooBig);
  mKind.isBigEndian ? bytes.Be32(static_cast<UInt32>(size)) : bytes.Le32(static_cast<UInt32>(size));
}

void ChunkyAudioFile::PutHeader(ByteWriter& bytes, const ChunkInfo& chunk) const {
  bytes.Be32(chunk.id);
  PutSize(bytes, chunk.DataSize());
}

void ChunkyAudioFile::WriteChunkHeader(const ChunkInfo& chunk) {
  ByteWriter header;
  PutHeader(header, chunk);
  mDataSource->WriteBytes(chunk.offset, header.Span());
}

void ChunkyAudioFile::WriteContainerSize(ChunkList& chunks, SInt64 fileEnd) {
  if (mKind.containerID == 0) return;
  ChunkInfo& container = chunks.front();
  // The list entry changes after the write, so it keeps the old size if that throws. With the
  // container at 0 and the file ending at 5000, the field says 4992.
  const ChunkInfo updated{container.id, static_cast<UInt64>(fileEnd - container.offset), container.offset};
  WriteChunkHeader(updated);
  container = updated;
}

void ChunkyAudioFile::WriteNewFile(OSType formType, std::span<const NewChunk> chunks) {
  ChunkList list(mKind.fillerID, mKind.chunkHeaderSize);
  list.push_back(list.MakeChunk(mKind.containerID, sizeof formType, 0));
  ByteWriter bytes;
  PutHeader(bytes, list.front());
  bytes.Be32(formType);
  WriteNewChunks(std::move(bytes), std::move(list), chunks);
}

void ChunkyAudioFile::WriteNewFile(ByteSpan fileHeader, std::span<const NewChunk> chunks) {
  ByteWriter bytes;
  bytes.Bytes(fileHeader);
  WriteNewChunks(std::move(bytes), {mKind.fillerID, mKind.chunkHeaderSize}, chunks);
}

// Builds the start of the file in memory, where the number of bytes so far is the offset of the
// next chunk, and writes it in one go. The container gets its true size at the end.
void ChunkyAudioFile::WriteNewChunks(ByteWriter bytes, ChunkList chunks, std::span<const NewChunk> newChunks) {
  const auto begin = [&](OSType id, UInt64 dataSize) {
    chunks.push_back(chunks.MakeChunk(id, dataSize, static_cast<SInt64>(bytes.Size())));
    PutHeader(bytes, chunks.back());
  };
  for (const NewChunk& chunk : newChunks) {
    begin(chunk.id, chunk.data.size());
    bytes.Bytes(chunk.data);
    bytes.Zeros(chunks.back().HasPadByte());
  }
  if (mPageAlignAudioData) {
    const SInt64 fillerEnd = AlignSoundData(chunks, bytes.Size(), mKind.soundDataHeaderSize);
    // Both lines give the same number, since begin adds the header in between: from 44 to 4088 it
    // is 4036 bytes, first as 4088 - 44 - 8, then as 4088 - 52.
    begin(mKind.fillerID, fillerEnd - bytes.Size() - mKind.chunkHeaderSize);
    bytes.Zeros(fillerEnd - bytes.Size());
  }
  begin(mKind.soundDataID, mKind.soundDataHeaderSize - mKind.chunkHeaderSize);
  // Fields between the chunk header and the audio start as zeros. The chunk now has the size by
  // which ClaimUnfinishedSoundData knows a new file.
  bytes.Zeros(mKind.soundDataHeaderSize - mKind.chunkHeaderSize);

  mDataSource->WriteBytes(0, bytes.Span());
  mChunks = std::move(chunks);
  mDataOffset = bytes.Size();
  mIsOptimized = true;
  WriteContainerSize(mChunks, mDataOffset);
}

void ChunkyAudioFile::AddUserChunk(OSType id, ByteSpan data) { StoreChunk(id, data, std::nullopt); }

void ChunkyAudioFile::AddUniqueChunk(OSType id, ByteSpan data) {
  if (const std::optional<size_t> found = mChunks.Find(id)) {
    ReplaceChunk(*found, data);
  } else {
    AddUserChunk(id, data);
  }
}

void ChunkyAudioFile::WriteFormatChunk(OSType id, ByteSpan data) {
  AddUniqueChunk(id, data);
  if (GetChunkByID(id)->offset > mDataOffset) Optimize();
}

void ChunkyAudioFile::GetWholeChunk(OSType id, UInt32& ioSize, void* outData) {
  // ioSize stays 0 if anything below throws.
  const UInt32 room = std::exchange(ioSize, 0);
  UInt32 size = GetUserDataSize(id, 0);
  if (room < size) Throw(kFileError_BadPropertySize);
  // GetUserData throws on a size of 0, but an empty chunk is a valid answer here.
  if (size > 0) GetUserData(id, 0, size, outData);
  ioSize = size;
}

AudioFileValueInfo ChunkyAudioFile::GetLayoutChunkSize(OSType id) {
  // A writable file may still get its layout, so a missing chunk counts as size 0 there. Otherwise
  // GetUserDataSize throws.
  if (CanWrite() && !GetChunkByID(id)) return {0, true};
  const UInt32 size = GetUserDataSize(id, 0);
  if (size < AudioChannelLayoutSize(0)) Throw(kFileError_InvalidChunk);
  return {size, true};
}

void ChunkyAudioFile::GetLayoutChunk(OSType id, UInt32& ioSize, void* outLayout) {
  GetWholeChunk(id, ioSize, outLayout);
  AudioChannelLayout_BtoN(static_cast<AudioChannelLayout*>(outLayout), ioSize);
}

void ChunkyAudioFile::SetLayoutChunk(OSType id, UInt32 size, const void* layout) {
  if (!IsWholeChannelLayout(layout, size)) Throw(kFileError_BadPropertySize);
  const UInt32 channels =
      AudioFormatProperty_NumberOfChannelsForLayout(*static_cast<const AudioChannelLayout*>(layout));
  if (channels != mDataFormat.channelsPerFrame) Throw(kParameterError);
  const auto* bytes = static_cast<const UInt8*>(layout);
  std::vector<UInt8> inFile(bytes, bytes + size);
  AudioChannelLayout_NtoB(reinterpret_cast<AudioChannelLayout*>(inFile.data()), size);
  AddUniqueChunk(id, inFile);
}

void ChunkyAudioFile::ReplaceChunk(size_t index, ByteSpan data) {
  const ChunkInfo chunk = mChunks[index];
  if (chunk.DataSize() != data.size()) return StoreChunk(chunk.id, data, index);
  FileUndo undo(*mDataSource);
  undo.Keep(chunk.DataOffset(), data.size());
  mDataSource->WriteBytes(chunk.DataOffset(), data);
  undo.Commit();
}

void ChunkyAudioFile::StoreChunk(OSType id, ByteSpan data, std::optional<size_t> replaced) {
  // At offset 0 the end is the size with the pad byte: 5 bytes of data need 14 with an 8-byte
  // header.
  const auto need = static_cast<UInt64>(mChunks.MakeChunk(id, data.size(), 0).End());
  // The old chunk goes when the new one is safe on the disk, unless there is room for only one of them.
  if (const std::optional<size_t> room = mChunks.FindRoom(need)) {
    const size_t chunksBefore = mChunks.size();
    UpdateFillers();
    UseFiller(mChunks, *room, id, data);
    // Taking part of a filler adds a list entry and shifts those behind it. With room at 2 and the
    // old chunk at 5, a list grown from 8 to 9 has the old one at 6.
    if (replaced) TurnIntoFiller(*room < *replaced ? *replaced + mChunks.size() - chunksBefore : *replaced);
  } else if (!replaced || !ReplaceInPlace(*replaced, data, need)) {
    AppendChunk(id, data, replaced);
  }
}

bool ChunkyAudioFile::ReplaceInPlace(size_t index, ByteSpan data, UInt64 need) {
  const ChunkInfo old = mChunks[index];
  // Planned in a copy, so mChunks stays as it was if this fails. A 40-byte chunk beside 30 bytes
  // of filler gives 70: a new one of 60 fits, one of 65 does not, as 5 bytes cannot hold a filler
  // header.
  ChunkList chunks = mChunks;
  chunks.Free(index);
  const std::optional<size_t> room = chunks.FindRoom(need);
  if (!room) return false;

  FileUndo undo(*mDataSource);
  for (const ChunkInfo& chunk : mChunks) {
    if (mChunks.IsFiller(chunk)) undo.Keep(chunk.offset, chunk.headerSize);
  }
  undo.Keep(old.offset, old.size);
  // Both flags stay set if a write throws, so that a later UpdateFillers writes the headers again
  // from the unchanged list.
  const bool neededUpdate = std::exchange(mNeedsSizeUpdate, true);
  mHasStaleFillers = true;  // until all went well
  WriteFillerHeaders(chunks);
  UseFiller(chunks, *room, old.id, data);
  undo.Commit();
  mChunks = std::move(chunks);
  mHasStaleFillers = false;
  mNeedsSizeUpdate = neededUpdate;
  return true;
}

void ChunkyAudioFile::TurnIntoFiller(size_t index) {
  // The list changes first and the file follows. If the write fails, the flag stays set and the
  // next UpdateFillers tries again. Only headers are written; the old data stays behind them.
  mChunks.Free(index);
  mHasStaleFillers = true;
  UpdateFillers();
}

void ChunkyAudioFile::UpdateFillers() {
  if (!mHasStaleFillers) return;
  const bool neededUpdate = std::exchange(mNeedsSizeUpdate, true);
  WriteFillerHeaders(mChunks);
  mHasStaleFillers = false;
  mNeedsSizeUpdate = neededUpdate;
}

void ChunkyAudioFile::WriteFillerHeaders(const ChunkList& chunks) {
  for (const ChunkInfo& chunk : chunks) {
    if (chunks.IsFiller(chunk)) WriteChunkHeader(chunk);
  }
}

void ChunkyAudioFile::UseFiller(ChunkList& chunks, size_t filler, OSType id, ByteSpan data) {
  const ChunkInfo room = chunks[filler];
  const ChunkInfo chunk = chunks.MakeChunk(id, data.size(), room.offset);
  // Inside the filler first, its header last: whenever this breaks off, the chunks are whole.
  mDataSource->WriteBytes(chunk.DataOffset(), data);
  if (chunk.HasPadByte()) mDataSource->WriteBytes(chunk.End() - 1, std::array<UInt8, 1>{});
  // Readers do not see this yet: the old filler header spans the whole room until the next write.
  if (chunk.End() < room.End()) WriteChunkHeader(chunks.MakeFiller(chunk.End(), room.End()));
  WriteChunkHeader(chunk);
  chunks.Take(filler, chunk);
}

void ChunkyAudioFile::AppendChunk(OSType id, ByteSpan data, std::optional<size_t> replaced) {
  // The audio data will no longer reach to the end of the file: its chunk must tell its size.
  UpdateChunkSizes();
  const SInt64 end = FileEnd(mChunks);
  const SInt64 start = mChunks.empty() ? end : mChunks.front().offset;
  // One byte is left free when the file ends at an odd distance from its first chunk, since
  // readers look for chunks with 8-byte headers at even ones.
  const ChunkInfo chunk = mChunks.MakeChunk(id, data.size(), end + StartsLate(end - start));
  if (mKind.containerID != 0 && chunk.End() > UINT32_MAX) Throw(kFileError_TooBig);

  FileUndo undo(*mDataSource);
  ChunkList chunks = mChunks;
  if (mKind.containerID != 0) undo.Keep(start, mKind.chunkHeaderSize);
  undo.Extend(chunk.End());
  mDataSource->WriteBytes(chunk.DataOffset(), data);
  WriteChunkHeader(chunk);
  WriteContainerSize(chunks, chunk.End());
  chunks.push_back(chunk);

  // Whoever reads the file goes from chunk to chunk, and would not see it behind what a broken recorder has left.
  const auto isApart = [](const ChunkInfo& left, const ChunkInfo& right) { return left.End() != right.offset; };
  const bool isLost = std::ranges::adjacent_find(chunks, isApart) != chunks.end();
  if ((mKind.optimizesAtOnce || isLost) && chunks.Find(mKind.soundDataID)) {
    if (replaced) {
      // Freed in the plan only: PutAudioLast leaves filler out, so the old chunk goes with the
      // move. All its bytes are kept first, as the move may write over them.
      undo.Keep(chunks[*replaced].offset, chunks[*replaced].size);
      chunks.Free(*replaced);
    }
    PutAudioLast(undo, chunks);
  } else {
    undo.Commit();
    mChunks = std::move(chunks);
    mIsOptimized = false;
    // The old chunk may go now that the new one is committed. Its index still holds, as the new
    // one was added at the end.
    if (replaced) TurnIntoFiller(*replaced);
  }
}

void ChunkyAudioFile::Optimize() {
  UpdateChunkSizes();
  if (!mChunks.Find(mKind.soundDataID)) return;
  FileUndo undo(*mDataSource);
  PutAudioLast(undo, mChunks);
}

// Collects the other chunks in memory, moves the audio, then writes them in front of it in one go.
// The old list may be mChunks itself, so it must not be used once mChunks is replaced.
void ChunkyAudioFile::PutAudioLast(FileUndo& undo, const ChunkList& old) {
  const size_t soundIndex = old.Find(mKind.soundDataID).value();
  ChunkInfo sound = old[soundIndex];
  const SInt64 fileEnd = FileEnd(old);
  // What a broken recorder has left between its audio data and the next chunk may be audio, too, and moves along.
  const SInt64 soundEnd = soundIndex + 1 < old.size() ? old[soundIndex + 1].offset : fileEnd;

  const SInt64 start = old.front().offset;
  ChunkList chunks(mKind.fillerID, mKind.chunkHeaderSize);
  ByteWriter info;
  for (ChunkInfo chunk : old) {
    if (chunk.id == mKind.soundDataID) continue;
    const bool hasNoData = IsContainer(chunk.id) || old.IsFiller(chunk);
    // The data of the container is the other chunks, so only its first 12 bytes are taken. Of
    // filler, the header is kept for the undo and nothing is copied.
    const UInt64 size = IsContainer(chunk.id) ? kContainerHeaderSize : hasNoData ? chunk.headerSize : chunk.size;
    const ByteSpan bytes = undo.Keep(chunk.offset, size);
    if (old.IsFiller(chunk)) continue;
    if (bytes.size() < size) Throw(kFileError_InvalidFile);
    chunk.offset = start + static_cast<SInt64>(info.Size());
    chunks.push_back(chunk);
    info.Bytes(bytes);
    info.Zeros(chunk.HasPadByte() && !hasNoData);
  }
  const SInt64 infoEnd = start + static_cast<SInt64>(info.Size());
  const SInt64 headerSize = mDataOffset - sound.offset;
  const SInt64 newOffset = mPageAlignAudioData ? AlignSoundData(old, infoEnd, headerSize) : infoEnd;
  const SInt64 newEnd = newOffset + (soundEnd - sound.offset);
  if (mKind.containerID != 0 && newEnd > UINT32_MAX) Throw(kFileError_TooBig);
  if (newOffset > infoEnd) {
    chunks.push_back(chunks.MakeFiller(infoEnd, newOffset));
    PutHeader(info, chunks.back());
  }
  if (mKind.containerID != 0) {
    // Written together with the chunks: readers would not look for audio data behind the old end.
    ChunkInfo& container = chunks.front();
    container.size = static_cast<UInt64>(newEnd - start);
    const auto size = static_cast<UInt32>(container.DataSize());
    // The container comes first in info, too, so its size field lies right behind the 4-byte ID.
    mKind.isBigEndian ? info.PatchBe32(sizeof container.id, size) : info.PatchLe32(sizeof container.id, size);
  }

  if (newEnd > fileEnd) undo.Extend(newEnd);
  // The move must come before the write, because the collected chunks can reach into the place
  // where the audio lay. They are in memory already, so the move may run over those behind the
  // audio.
  undo.Move(sound.offset, newOffset, soundEnd - sound.offset);
  mDataSource->WriteBytes(start, info.Span());
  undo.Commit();
  mDataOffset = newOffset + headerSize;
  sound.offset = newOffset;
  chunks.push_back(sound);
  mChunks = std::move(chunks);
  mIsOptimized = true;
  // Copies of chunks that lay behind the audio data must not be found again.
  SetFileSize(newEnd);
}

void ChunkyAudioFile::UpdateChunkSizes() {
  const std::optional<size_t> found = mChunks.Find(mKind.soundDataID);
  if (!found) return;
  mNeedsSizeUpdate = true;  // until all headers are written
  UpdateFillers();
  ChunkInfo& sound = mChunks[*found];
  const bool isLast = *found + 1 == mChunks.size();
  // Fields between header and audio count, too: with the chunk at 4080, an 8-byte header and 1000
  // bytes of audio at 4096, the data size is 1008.
  const ChunkInfo updated = mChunks.MakeChunk(sound.id, mDataOffset - sound.DataOffset() + GetNumBytes(), sound.offset);
  SInt64 fileEnd = FileEnd(mChunks);

  if (updated.size < sound.size) {
    // Shorter audio pulls up what follows. With an old end of 5000, a new one of 4600 and a file
    // of 5200 bytes, 200 bytes move, later offsets drop by 400 and the file ends at 4800.
    const SInt64 oldEnd = isLast ? sound.End() : mChunks[*found + 1].offset;
    const SInt64 rest = std::max<SInt64>(0, fileEnd - oldEnd);
    FileUndo undo(*mDataSource);
    undo.Move(oldEnd, updated.End(), rest);
    undo.Commit();
    for (size_t i = *found + 1; i < mChunks.size(); ++i) mChunks[i].offset -= oldEnd - updated.End();
    fileEnd = updated.End() + rest;
    SetFileSize(fileEnd);
  }
  // The pad byte is written only where it cannot hit the next chunk. Behind the last one it can
  // make the file a byte longer, which the container must count.
  if (updated.HasPadByte() && (isLast || updated.End() <= mChunks[*found + 1].offset)) {
    mDataSource->WriteBytes(updated.End() - 1, std::array<UInt8, 1>{});
    fileEnd = std::max(fileEnd, updated.End());
  }
  sound = updated;
  WriteChunkHeader(sound);
  WriteContainerSize(mChunks, fileEnd);
}
