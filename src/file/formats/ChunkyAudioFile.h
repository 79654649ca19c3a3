#pragma once

#include <optional>

#include "file/AudioFileObject.h"
#include "utility/ByteWriter.h"

/// A chunk: identifier, size, data, and a zero byte where the next chunk would start at an odd position. Wide chunks
/// have 64-bit sizes and start anywhere.
struct ChunkInfo {
  static constexpr UInt32 kHeaderSize = 8;
  static constexpr UInt32 kWideHeaderSize = 12;

  OSType id;
  UInt64 size;    // with the header, without the pad byte
  SInt64 offset;  // of the header in the file
  UInt32 headerSize = kHeaderSize;

  UInt64 DataSize() const { return size - headerSize; }
  SInt64 DataOffset() const { return offset + headerSize; }
  bool HasPadByte() const { return headerSize == kHeaderSize && size & 1; }
  /// Where the next chunk starts.
  SInt64 End() const { return offset + static_cast<SInt64>(size + HasPadByte()); }
};

/// A file of chunks, one of which holds the audio data and another may contain them all. Applications reach the others
/// as user data. A chunk that goes or no longer fits leaves filler, which later chunks take; one that finds no room
/// goes to the end of the file until everything is put in front of the audio data again.
class ChunkyAudioFile : public AudioFileObject {
 public:
  struct Kind {
    OSType containerID;  // 0: the chunks follow a file header
    OSType soundDataID;
    UInt32 soundDataHeaderSize;  // from the start of the chunk to the audio data in new files
    bool isBigEndian;
    OSType fillerID = FourCC("FLLR");
    UInt32 chunkHeaderSize = ChunkInfo::kHeaderSize;
    bool optimizesAtOnce = true;  // when a chunk had to go behind the audio data
  };

  const AudioFileProperty* FindProperty(UInt32 id) override;

  UInt32 CountUserData(UInt32 userDataID) override;
  UInt32 GetUserDataSize(UInt32 userDataID, UInt32 index) override;
  void GetUserData(UInt32 userDataID, UInt32 index, UInt32& ioSize, void* outData) override;
  void SetUserData(UInt32 userDataID, UInt32 index, UInt32 size, const void* data) override;
  void RemoveUserData(UInt32 userDataID, UInt32 index) override;

 protected:
  ChunkyAudioFile(OSType fileType, const Kind& kind) : AudioFileObject(fileType), mKind(kind) {}

  void CheckFilePosition(SInt64 position) override;
  void Optimize() override;

  // For reading a file: formats go from chunk to chunk and list them in mChunks, the container first.

  struct Container {
    OSType id;
    OSType formType;
    SInt64 firstChunk;  // its position
  };
  /// Lists the container, whatever its ID. It may lie behind a tag.
  Container ReadContainer();
  /// None where the file ends.
  std::optional<ChunkInfo> ReadChunkHeader(SInt64 position);
  /// Whether the file has all of a chunk, also when it does not tell its size.
  bool IsThere(const ChunkInfo& chunk) { return mDataSource->Reaches(chunk.offset + static_cast<SInt64>(chunk.size)); }
  /// When a recorder was interrupted before it ever wrote the sizes of a new file, the rest of the file is audio data.
  /// Says whether that is so, and gives it to the chunk.
  bool ClaimUnfinishedSoundData(ChunkInfo& sound, SInt64 fileSize) const;
  /// Null when there are not so many of them.
  const ChunkInfo* GetChunkByID(OSType id, UInt32 index = 0) const;
  /// As much as there is.
  std::vector<UInt8> ReadChunkData(const ChunkInfo& chunk);

  // For writing.

  struct NewChunk {
    OSType id;
    ByteSpan data;
  };
  /// Writes the container with these chunks and an empty one for the audio data.
  void WriteNewFile(OSType formType, std::span<const NewChunk> chunks);
  /// The same without a container.
  void WriteNewFile(ByteSpan fileHeader, std::span<const NewChunk> chunks);
  void AddUserChunk(OSType id, ByteSpan data);
  /// In the place of the first such chunk, if there is one.
  void AddUniqueChunk(OSType id, ByteSpan data);
  /// The same for a chunk that readers must know before they come to the audio data.
  void WriteFormatChunk(OSType id, ByteSpan data);
  /// Brings the sizes of the audio chunk and the container in line with the number of bytes, and moves up what follows
  /// audio data that has become shorter.
  void UpdateChunkSizes();

  // For properties that have a chunk of their own. Without it these answer 'chk?'.

  void GetWholeChunk(OSType id, UInt32& ioSize, void* outData);
  /// Layouts are big-endian in the file.
  AudioFileValueInfo GetLayoutChunkSize(OSType id);
  void GetLayoutChunk(OSType id, UInt32& ioSize, void* outLayout);
  void SetLayoutChunk(OSType id, UInt32 size, const void* layout);

  std::vector<ChunkInfo> mChunks;  // in file order; pointers to them last until the next change
  /// Where page-aligned audio data starts in a new or optimized file, unless there are too many chunks before it.
  SInt64 mAlignedDataOffset = 4096;

 private:
  using Chunks = std::vector<ChunkInfo>;

  static std::optional<size_t> FindChunk(const Chunks& chunks, OSType id, UInt32 index = 0);
  size_t FindUserChunk(OSType id, UInt32 index) const;
  std::vector<OSType> GetChunkIDs() const;
  AudioFileValueInfo GetChunkIDsSize();
  void GetChunkIDList(UInt32& ioSize, void* outIDs);

  bool IsContainer(OSType id) const { return id == mKind.containerID && mKind.containerID != 0; }
  ChunkInfo MakeChunk(OSType id, UInt64 dataSize, SInt64 offset) const {
    return {id, mKind.chunkHeaderSize + dataSize, offset, mKind.chunkHeaderSize};
  }
  /// The same range of the file as filler.
  ChunkInfo MakeFiller(SInt64 start, SInt64 end) const {
    return {mKind.fillerID, static_cast<UInt64>(end - start), start, mKind.chunkHeaderSize};
  }
  /// Whether a chunk so far behind another would start at a place where readers look only for a pad byte.
  bool StartsLate(SInt64 distance) const { return mKind.chunkHeaderSize == ChunkInfo::kHeaderSize && distance % 2; }
  Chunks JoinFillers(const Chunks& chunks) const;
  std::optional<size_t> FindRoom(const Chunks& chunks, UInt64 need) const;
  SInt64 AlignSoundData(SInt64 earliest, SInt64 headerSize) const;

  void WriteNewChunks(ByteWriter bytes, Chunks chunks, std::span<const NewChunk> newChunks);
  void PutHeader(ByteWriter& bytes, const ChunkInfo& chunk) const;
  SInt64 FileEnd();
  void PutSize(ByteWriter& bytes, SInt64 size) const;
  void WriteChunkHeader(const ChunkInfo& chunk);
  void WriteContainerSize(SInt64 fileEnd);

  void StoreChunk(OSType id, ByteSpan data, std::optional<size_t> replaced);
  void ReplaceChunk(size_t index, ByteSpan data);
  /// Writes over a chunk and the filler around it. False when there is no room for that.
  bool ReplaceInPlace(size_t index, ByteSpan data, UInt64 need);
  void AppendChunk(OSType id, ByteSpan data);
  /// After a failure: as far as the disk still lets it.
  void CutFile(SInt64 end);
  /// Moves the last chunk before the audio data, and drops the one that it replaces. When it throws, that one is still
  /// there and the last one is gone.
  void OptimizeWithLastChunk(std::optional<size_t> replaced);
  void UseFiller(size_t filler, OSType id, ByteSpan data);
  void TurnIntoFiller(size_t index);
  void TakeFillers(Chunks chunks);
  void WriteFillers();
  /// All chunks but the audio data and filler, as they will lie at the start of the file.
  ByteWriter CopyInfoChunks(Chunks& outChunks);
  /// Writes the chunks over whatever is in their places now. The bytes are the copies, one behind the other.
  void RestoreChunks(const Chunks& copies, ByteSpan bytes);

  const Kind mKind;
  bool mHasStaleFillers = false;  // their headers in the file are not those in the list
};
