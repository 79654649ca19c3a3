#pragma once

#include <limits>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioFile.h"
#include "file/DataSource.h"

/// An open file that the test closes or forgets.
class OpenFile {
 public:
  OpenFile(OpenFile&& other) : mFile(std::exchange(other.mFile, nullptr)) {}
  OpenFile& operator=(OpenFile&& other) {
    std::swap(mFile, other.mFile);
    return *this;
  }
  ~OpenFile() {
    if (mFile) AudioFileClose(mFile);
  }

  /// These throw the status when there is no such file or when it cannot be made.
  static OpenFile Read(const std::string& path, OSType typeHint = 0);
  static OpenFile Edit(const std::string& path, OSType typeHint = 0);
  static OpenFile Create(const std::string& path, OSType fileType, const AudioStreamBasicDescription& format,
                         UInt32 flags = 0);

  operator AudioFileID() const { return mFile; }
  /// After a failure it is still open.
  OSStatus Close() {
    const OSStatus status = AudioFileClose(mFile);
    if (status == kFileNotOpenError || status == kNoError) mFile = nullptr;
    return status;
  }

  /// Throws the status. For values that are no lists.
  template <class T>
  T Get(UInt32 property) const {
    T value{};
    UInt32 size = sizeof value;
    ThrowIfError(AudioFileGetProperty(mFile, property, &size, &value));
    return value;
  }
  template <class T>
  OSStatus Set(UInt32 property, const T& value) const {
    return AudioFileSetProperty(mFile, property, sizeof value, &value);
  }
  /// The bytes of a list or a record that varies in size.
  std::vector<UInt8> GetBytes(UInt32 property) const;

  /// Packets of constant size.
  OSStatus WritePackets(SInt64 start, UInt32 count, ByteSpan bytes) const {
    return AudioFileWritePackets(mFile, true, static_cast<UInt32>(bytes.size()), nullptr, start, &count, bytes.data());
  }
  /// All packets, one behind the other. The descriptions may be null.
  std::vector<UInt8> ReadPackets(std::vector<AudioStreamPacketDescription>* descriptions = nullptr) const;

 private:
  friend class MemoryFile;
  explicit OpenFile(AudioFileID file) : mFile(file) {}

  AudioFileID mFile;
};

/// A file in memory that the library reaches through callbacks, with failures to order.
class MemoryFile {
 public:
  explicit MemoryFile(std::vector<UInt8> content = {}) : bytes(std::move(content)) {}

  OpenFile Read(OSType typeHint = 0);
  /// Without telling how large it is.
  OpenFile ReadToTheEnd(OSType typeHint = 0);
  OpenFile Edit(OSType typeHint = 0);
  OpenFile Create(OSType fileType, const AudioStreamBasicDescription& format, UInt32 flags = 0);
  /// For file objects without a registered type.
  std::unique_ptr<DataSource> Source() {
    return std::make_unique<Seekable_DataSource>(
        Seekable_DataSource::Callbacks{this, ReadProc, WriteProc, GetSizeProc, SetSizeProc});
  }

  std::vector<UInt8> bytes;
  /// The disk is full at this size: what fits is written.
  size_t capacity = std::numeric_limits<size_t>::max();
  /// The write after that many breaks off, once: in the middle, unless it is a small one.
  SInt64 writesBeforeFailure = std::numeric_limits<SInt64>::max();
  /// No read or write moves more at once.
  UInt32 largestTransfer = std::numeric_limits<UInt32>::max();

 private:
  static OSStatus ReadProc(void* self, SInt64 position, UInt32 count, void* buffer, UInt32* outCount);
  static OSStatus WriteProc(void* self, SInt64 position, UInt32 count, const void* buffer, UInt32* outCount);
  static SInt64 GetSizeProc(void* self);
  static OSStatus SetSizeProc(void* self, SInt64 size);
};

/// While it lives, no file of this process can grow beyond a size: a full disk.
class FullDisk {
 public:
  explicit FullDisk(size_t largestFile);
  ~FullDisk();
  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;
};

/// Asks an open file for everything it can say: all properties, packets in every way, user data. Every buffer is as
/// large as the file told.
void ReadEverything(AudioFileID file);

/// Feeds damaged copies of a good file to its format, through a path and through callbacks, and reads everything of
/// those that open. Fails when that takes long or much memory, or when a copy was changed.
void ReadDamagedCopies(const std::string& goodFile, int count = 400);

/// What a marker list tells of a marker, with the name in UTF-8.
struct Marker {
  SInt32 id;
  Float64 position;
  std::string name;
  bool operator==(const Marker&) const = default;
};
OSStatus SetMarkers(AudioFileID file, const std::vector<Marker>& markers);
std::vector<Marker> GetMarkers(const OpenFile& file);

/// The texts of the info dictionary.
std::map<std::string, std::string> GetInfo(const OpenFile& file);

/// Linear PCM as files keep it.
AudioStreamBasicDescription LinearPCM(Float64 sampleRate, UInt32 channels, UInt32 bits, UInt32 flags);
/// The same for every run; no two stretches are alike.
std::vector<UInt8> NoiseBytes(size_t count);
