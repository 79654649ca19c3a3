#pragma once

#include <optional>

#include "file/AudioFileObject.h"
#include "utility/ByteWriter.h"

/// A chunk: identifier, size, data, and a zero byte where the next chunk would start at an odd position.
struct ChunkInfo {
  static constexpr UInt32 kHeaderSize = 8;

  OSType id;
  UInt64 size;    // with the header, without the pad byte
  SInt64 offset;  // of the header in the file

  UInt64 DataSize() const { return size - kHeaderSize; }
  SInt64 DataOffset() const { return offset + kHeaderSize; }
  /// Where the next chunk starts.
  SInt64 End() const { return offset + static_cast<SInt64>(size + (size & 1)); }
};

/// A file that is a container of chunks, one of which holds the audio data. Applications reach the others as user data.
/// A chunk that goes or no longer fits leaves filler, which later chunks take; one that finds no room goes to the end
/// of the file until everything is put in front of the audio data again.
class ChunkyAudioFile : public AudioFileObject {
 public:
  struct Kind {
    OSType containerID;
    OSType soundDataID;
    UInt32 soundDataHeaderSize;  // from the start of the chunk to the audio data in new files
    bool isBigEndian;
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

  /// None where the file ends.
  std::optional<ChunkInfo> ReadChunkHeader(SInt64 position);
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
  void AddUserChunk(OSType id, ByteSpan data);
  /// In the place of the first such chunk, if there is one.
  void AddUniqueChunk(OSType id, ByteSpan data);
  /// Brings the sizes of the audio chunk and the container in line with the number of bytes, and moves up what follows
  /// audio data that has become shorter.
  void UpdateChunkSizes();

  std::vector<ChunkInfo> mChunks;  // in file order; pointers to them last until the next change

 private:
  using Chunks = std::vector<ChunkInfo>;

  static std::optional<size_t> FindChunk(const Chunks& chunks, OSType id, UInt32 index = 0);
  size_t FindUserChunk(OSType id, UInt32 index) const;
  std::vector<OSType> GetChunkIDs() const;
  AudioFileValueInfo GetChunkIDsSize();
  void GetChunkIDList(UInt32& ioSize, void* outIDs);

  SInt64 FileEnd();
  void PutSize(ByteWriter& bytes, SInt64 size) const;
  void WriteChunkHeader(const ChunkInfo& chunk);
  void WriteContainerSize(SInt64 fileEnd);

  void StoreChunk(OSType id, ByteSpan data, std::optional<size_t> replaced);
  void ReplaceChunk(size_t index, ByteSpan data);
  void AppendChunk(OSType id, ByteSpan data);
  void UseFiller(size_t filler, OSType id, ByteSpan data);
  void TurnIntoFiller(size_t index);
  void TakeFillers(Chunks chunks);

  const Kind mKind;
};
