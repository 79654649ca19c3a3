#pragma once

#include "file/AudioFileObject.h"
#include "file/FileUndo.h"
#include "file/formats/ChunkList.h"
#include "utility/ByteWriter.h"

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
  ChunkyAudioFile(OSType fileType, const Kind& kind)
      : AudioFileObject(fileType), mChunks(kind.fillerID, kind.chunkHeaderSize), mKind(kind) {}

  void CheckFilePosition(SInt64 position) override;
  void Optimize() override;
  /// Where page-aligned audio data starts behind chunks of that size, unless they reach farther.
  virtual SInt64 GetAlignedDataOffset(SInt64 /*sizeOfChunks*/) const { return 4096; }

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

  ChunkList mChunks;  // pointers to them last until the next change

 private:
  size_t FindUserChunk(OSType id, UInt32 index) const;
  std::vector<OSType> GetChunkIDs() const;
  AudioFileValueInfo GetChunkIDsSize();
  void GetChunkIDList(UInt32& ioSize, void* outIDs);

  bool IsContainer(OSType id) const { return id == mKind.containerID && mKind.containerID != 0; }
  /// Whether a chunk so far behind another would start at a place where readers look only for a pad byte.
  bool StartsLate(SInt64 distance) const { return mKind.chunkHeaderSize == ChunkInfo::kHeaderSize && distance % 2; }
  SInt64 AlignSoundData(const ChunkList& chunks, SInt64 earliest, SInt64 headerSize) const;
  SInt64 FileEnd(const ChunkList& chunks);

  void WriteNewChunks(ByteWriter bytes, ChunkList chunks, std::span<const NewChunk> newChunks);
  void PutHeader(ByteWriter& bytes, const ChunkInfo& chunk) const;
  void PutSize(ByteWriter& bytes, SInt64 size) const;
  void WriteChunkHeader(const ChunkInfo& chunk);
  void WriteContainerSize(ChunkList& chunks, SInt64 fileEnd);
  void WriteFillerHeaders(const ChunkList& chunks);
  /// Brings those in the file in line with the list.
  void UpdateFillers();

  void StoreChunk(OSType id, ByteSpan data, std::optional<size_t> replaced);
  void ReplaceChunk(size_t index, ByteSpan data);
  /// Writes over a chunk and the filler around it. False when there is no room for that.
  bool ReplaceInPlace(size_t index, ByteSpan data, UInt64 need);
  void UseFiller(ChunkList& chunks, size_t filler, OSType id, ByteSpan data);
  /// At the end of the file, or from there in front of the audio data.
  void AppendChunk(OSType id, ByteSpan data, std::optional<size_t> replaced);
  void TurnIntoFiller(size_t index);
  /// Puts the audio data behind all other chunks and drops the filler between them. Tells the undo when it is done.
  void PutAudioLast(FileUndo& undo, const ChunkList& chunks);

  const Kind mKind;
  bool mHasStaleFillers = false;  // their headers in the file are not those in the list
};
