#pragma once

#include <limits>
#include <memory>
#include <vector>

#include "Sonorix/AudioFile.h"
#include "utility/ByteReader.h"

/// The bytes of a file, whatever keeps them. Positions count from the start of the file. For one thread at a time.
/// Whoever turns useCache off will not need the same bytes again soon.
class DataSource {
 public:
  /// The size of a source that cannot tell it.
  static constexpr SInt64 kUnknownSize = std::numeric_limits<SInt64>::max();

  DataSource() = default;
  virtual ~DataSource() = default;
  DataSource(const DataSource&) = delete;
  DataSource& operator=(const DataSource&) = delete;

  virtual bool CanRead() const = 0;
  virtual bool CanWrite() const = 0;
  virtual bool CanSetSize() const { return CanWrite(); }
  virtual SInt64 GetSize() = 0;
  /// Whether the file is that long. One that does not know its size is asked for the last of these bytes.
  bool Reaches(SInt64 end);
  /// Cuts the file or extends it with zeros.
  virtual void SetSize(SInt64 size) = 0;

  /// Just past the last byte that was read or written.
  SInt64 GetPos() const { return mPosition; }

  /// Says how many bytes there were: fewer than asked for only where the file ends.
  size_t ReadBytes(SInt64 position, std::span<UInt8> buffer, bool useCache = true);
  /// As ReadBytes, but GetPos() stays: for a look at the file between reads.
  size_t PeekBytes(SInt64 position, std::span<UInt8> buffer);
  /// As PeekBytes, into memory of its own. A size that the file does not have costs nothing.
  std::vector<UInt8> ReadBlock(SInt64 position, UInt64 size);
  /// Writes everything or throws. GetPos() then tells how far it came.
  void WriteBytes(SInt64 position, ByteSpan bytes, bool useCache = true);

 protected:
  friend class Cached_DataSource;

  /// One attempt; 0 at the end of the file.
  virtual size_t Read(SInt64 position, std::span<UInt8> buffer, bool useCache) = 0;
  /// One attempt; 0 when nothing more can be written.
  virtual size_t Write(SInt64 position, ByteSpan bytes, bool useCache) = 0;

 private:
  SInt64 mPosition = 0;
};

/// A file of the system. Owns the descriptor.
class UnixFile_DataSource : public DataSource {
 public:
  UnixFile_DataSource(int descriptor, UInt8 permissions) : mDescriptor(descriptor), mPermissions(permissions) {}
  ~UnixFile_DataSource() override;

  bool CanRead() const override { return mPermissions & kFilePermission_Read; }
  bool CanWrite() const override { return mPermissions & kFilePermission_Write; }
  SInt64 GetSize() override;
  void SetSize(SInt64 size) override;

 private:
  size_t Read(SInt64 position, std::span<UInt8> buffer, bool useCache) override;
  size_t Write(SInt64 position, ByteSpan bytes, bool useCache) override;
  void TellCaching(bool useCache);

  int mDescriptor;
  UInt8 mPermissions;
  bool mUsesCache = true;  // as the system was last told
};

/// An application's storage, behind its callbacks. Any of them may be missing.
class Seekable_DataSource : public DataSource {
 public:
  struct Callbacks {
    void* clientData;
    AudioFileReadCallback read;
    AudioFileWriteCallback write;
    AudioFileGetSizeCallback getSize;
    AudioFileSetSizeCallback setSize;
  };

  explicit Seekable_DataSource(const Callbacks& callbacks) : mCallbacks(callbacks) {}

  bool CanRead() const override { return mCallbacks.read; }
  bool CanWrite() const override { return mCallbacks.write; }
  bool CanSetSize() const override { return mCallbacks.setSize; }
  SInt64 GetSize() override;
  void SetSize(SInt64 size) override;

 private:
  size_t Read(SInt64 position, std::span<UInt8> buffer, bool useCache) override;
  size_t Write(SInt64 position, ByteSpan bytes, bool useCache) override;

  Callbacks mCallbacks;
};

/// Bytes in memory that stand for a stretch of a file. Only for reading; the bytes stay the caller's.
class Buffer_DataSource : public DataSource {
 public:
  explicit Buffer_DataSource(ByteSpan bytes, SInt64 start = 0) : mBytes(bytes), mStart(start) {}

  bool CanRead() const override { return true; }
  bool CanWrite() const override { return false; }
  SInt64 GetSize() override { return mStart + static_cast<SInt64>(mBytes.size()); }
  void SetSize(SInt64 size) override;

 private:
  size_t Read(SInt64 position, std::span<UInt8> buffer, bool useCache) override;
  size_t Write(SInt64 position, ByteSpan bytes, bool useCache) override;

  ByteSpan mBytes;
  SInt64 mStart;
};

/// Stands in front of another source and keeps the start of the file and the stretch that was read last, so that
/// many small reads become few large ones.
class Cached_DataSource : public DataSource {
 public:
  explicit Cached_DataSource(std::unique_ptr<DataSource> source);

  bool CanRead() const override { return mSource->CanRead(); }
  bool CanWrite() const override { return mSource->CanWrite(); }
  bool CanSetSize() const override { return mSource->CanSetSize(); }
  SInt64 GetSize() override { return mSource->GetSize(); }
  void SetSize(SInt64 size) override;

 private:
  /// A stretch of the file in memory.
  struct Window {
    size_t capacity;
    SInt64 start = 0;
    size_t count = 0;  // valid bytes
    std::vector<UInt8> bytes = {};

    SInt64 End() const { return start + static_cast<SInt64>(count); }
    /// Reads as much as it can hold when reading goes on behind the last stretch, else little more than is needed.
    void Fill(DataSource& source, SInt64 position, size_t needed);
    size_t CopyFrom(SInt64 position, std::span<UInt8> buffer) const;
    void Update(SInt64 position, ByteSpan written);
    void CutAt(SInt64 size);
  };

  size_t Read(SInt64 position, std::span<UInt8> buffer, bool useCache) override;
  size_t Write(SInt64 position, ByteSpan bytes, bool useCache) override;

  std::unique_ptr<DataSource> mSource;
  Window mHeader{4096};
  Window mBody{32768, 4096};  // goes on where the header ends
};
