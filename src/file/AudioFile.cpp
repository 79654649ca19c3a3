#include "Sonorix/AudioFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "Quillon/Quillon.h"
#include "file/AudioFileFormatRegistry.h"
#include "file/AudioFileObjectHandle.h"
#include "file/ID3FileTag.h"

namespace {

constexpr size_t kPathSize = 1024;
constexpr size_t kDetectionSize = 8192;

template <class Body>
OSStatus FamilyCall(Body&& body) {
  return CatchStatus(kMemoryFullError, kFileError_Unspecified, [&] {
    body();
    return OSStatus{kNoError};
  });
}

/// Runs a call on an open file, alone.
template <class Body>
OSStatus LockedCall(AudioFileID ref, Body&& body) {
  return CatchStatus(kFileError_Unspecified, kFileError_Unspecified, [&] {
    AudioFileLocker locker(ref);
    body(locker.File());
    return OSStatus{kNoError};
  });
}

/// The bytes that tell what the file is.
std::vector<UInt8> ReadStart(DataSource& source) { return source.ReadBlock(EndOfID3Tags(source), kDetectionSize); }

std::string PathOf(QLURLRef url) {
  char path[kPathSize];
  if (!QLURLGetFileSystemPath(url, path, sizeof path)) Throw(kFileError_FileNotFound);
  return path;
}

std::string ExtensionOf(QLURLRef url) {
  const QLRef extension = QLRef::Adopt(QLURLCopyPathExtension(url));
  char text[kPathSize];
  return QLStringGetCString(extension, text, sizeof text, kQLEncoding_UTF8) ? text : "";
}

/// An object for a file that exists, or for a new one.
template <auto kMake>
std::unique_ptr<AudioFileObject> NewFileObject(const AudioFileFormat* format) {
  if (!format) Throw(kFileError_UnsupportedFileType);
  return (format->*kMake)(format->fileType);
}

AudioFileID HandOut(std::unique_ptr<AudioFileObject> file) {
  return std::make_unique<AudioFileObjectHandle>(std::move(file)).release()->GetRef();
}

/// One channel has nothing to interleave with.
AudioStreamBasicDescription WithoutIdleFlags(AudioStreamBasicDescription format) {
  if (format.formatID == kFormatID_LinearPCM && format.channelsPerFrame == 1) {
    format.formatFlags &= ~kStreamFormat_NonInterleaved;
  }
  return format;
}

}  // namespace

OSStatus AudioFileOpenURL(QLURLRef url, SInt8 permissions, OSType typeHint, AudioFileID* outFile) {
  if (!url || !outFile) return kParameterError;
  return FamilyCall([&] {
    const int access = permissions == kFilePermission_ReadWrite ? O_RDWR
                       : permissions == kFilePermission_Write   ? O_WRONLY
                                                                : O_RDONLY;
    // Without waiting for the other end, should it be a pipe.
    const int descriptor = open(PathOf(url).c_str(), access | O_CLOEXEC | O_NONBLOCK);
    if (descriptor < 0) Throw(kFileError_FileNotFound);
    auto source = std::make_unique<UnixFile_DataSource>(descriptor, static_cast<UInt8>(permissions));
    struct stat state;
    if (fstat(descriptor, &state) != 0 || !S_ISREG(state.st_mode)) Throw(kFileError_UnsupportedFileType);
    if (source->GetSize() == 0) Throw(kFileError_InvalidFile);

    std::vector<UInt8> data;
    const OSStatus status = FamilyCall([&] { data = ReadStart(*source); });
    // One that was opened only for writing, perhaps.
    if (status != kNoError) Throw(kFileError_Unspecified);
    std::unique_ptr<AudioFileObject> file = NewFileObject<&AudioFileFormat::open>(
        AudioFileFormatRegistry::GetFormatForFile(ExtensionOf(url), typeHint, data));
    *outFile = nullptr;
    file->DoOpen(std::make_unique<Cached_DataSource>(std::move(source)), static_cast<UInt8>(permissions));
    const AudioStreamBasicDescription& format = file->DataFormat();
    if (format.formatID == kFormatID_LinearPCM && file->GetNumPackets() > file->GetNumBytes() / format.bytesPerPacket) {
      Throw(kFileError_InvalidFile);
    }
    *outFile = HandOut(std::move(file));
  });
}

OSStatus AudioFileOpenWithCallbacks(void* clientData, AudioFileReadCallback readProc, AudioFileWriteCallback writeProc,
                                    AudioFileGetSizeCallback getSizeProc, AudioFileSetSizeCallback setSizeProc,
                                    OSType typeHint, AudioFileID* outFile) {
  if (!outFile) return kParameterError;
  return FamilyCall([&] {
    auto source = std::make_unique<Seekable_DataSource>(
        Seekable_DataSource::Callbacks{clientData, readProc, writeProc, getSizeProc, setSizeProc});
    const std::vector<UInt8> data = ReadStart(*source);
    const AudioFileFormat* format = AudioFileFormatRegistry::GetFormatForData(data);
    if (!format) format = AudioFileFormatRegistry::GetFormatForFile({}, typeHint, data);
    std::unique_ptr<AudioFileObject> file = NewFileObject<&AudioFileFormat::open>(format);
    *outFile = nullptr;
    file->DoOpen(std::move(source), writeProc || setSizeProc ? kFilePermission_ReadWrite : kFilePermission_Read);
    *outFile = HandOut(std::move(file));
  });
}

OSStatus AudioFileCreateWithURL(QLURLRef url, OSType fileType, const AudioStreamBasicDescription* format, UInt32 flags,
                                AudioFileID* outFile) {
  if (!url || !format || !outFile) return kParameterError;
  return FamilyCall([&] {
    std::unique_ptr<AudioFileObject> file =
        NewFileObject<&AudioFileFormat::create>(AudioFileFormatRegistry::Get(fileType));
    const AudioStreamBasicDescription description = WithoutIdleFlags(*format);
    const std::string path = PathOf(url);
    const bool exists = access(path.c_str(), F_OK) == 0;
    if (exists && !(flags & kNewFile_EraseExisting)) Throw(kFileError_FileExists);

    *outFile = nullptr;
    file->CheckDataFormat(description);
    const int descriptor = open(path.c_str(), O_RDWR | O_CLOEXEC | (exists ? 0 : O_CREAT | O_EXCL), 0644);
    if (descriptor < 0) Throw(errno == ENOENT || errno == ENOTDIR ? kFileError_FileNotFound : kFileError_Permissions);
    auto source = std::make_unique<UnixFile_DataSource>(descriptor, kFilePermission_ReadWrite);
    try {
      file->DoInitialize(std::make_unique<Cached_DataSource>(std::move(source)), description, flags);
    } catch (...) {
      // Else the next attempt would find a file that nobody made.
      if (!exists) unlink(path.c_str());
      throw;
    }
    *outFile = HandOut(std::move(file));
  });
}

OSStatus AudioFileInitializeWithCallbacks(void* clientData, AudioFileReadCallback readProc,
                                          AudioFileWriteCallback writeProc, AudioFileGetSizeCallback getSizeProc,
                                          AudioFileSetSizeCallback setSizeProc, OSType fileType,
                                          const AudioStreamBasicDescription* format, UInt32 flags,
                                          AudioFileID* outFile) {
  if (!format || !outFile) return kParameterError;
  return FamilyCall([&] {
    std::unique_ptr<AudioFileObject> file =
        NewFileObject<&AudioFileFormat::create>(AudioFileFormatRegistry::Get(fileType));
    *outFile = nullptr;
    file->DoInitialize(std::make_unique<Seekable_DataSource>(
                           Seekable_DataSource::Callbacks{clientData, readProc, writeProc, getSizeProc, setSizeProc}),
                       WithoutIdleFlags(*format), flags);
    *outFile = HandOut(std::move(file));
  });
}

OSStatus AudioFileClose(AudioFileID ref) {
  return CatchStatus(kFileError_Unspecified, kFileError_Unspecified, [&] {
    AudioFileLocker locker(ref);
    locker.WillDie();
    const OSStatus status = FamilyCall([&] { locker.File().DoClose(); });
    // A file that could not be finished stays open, as long as there is something left to finish.
    if (status == kNoError || !locker.File().IsOpen()) locker.DeleteHandle();
    return status;
  });
}

OSStatus AudioFileOptimize(AudioFileID ref) {
  return LockedCall(ref, [](AudioFileObject& file) { file.DoOptimize(); });
}

OSStatus AudioFileReadBytes(AudioFileID ref, UInt8 useCache, SInt64 startByte, UInt32* ioNumberBytes, void* outBuffer) {
  return LockedCall(ref, [&](AudioFileObject& file) {
    if (!ioNumberBytes) Throw(kParameterError);
    const UInt32 wanted = std::exchange(*ioNumberBytes, 0);
    *ioNumberBytes = file.ReadBytes(useCache, startByte, wanted, outBuffer);
    if (*ioNumberBytes < wanted) Throw(kFileError_EndOfFile);
  });
}

OSStatus AudioFileWriteBytes(AudioFileID ref, UInt8 useCache, SInt64 startByte, UInt32* ioNumberBytes,
                             const void* buffer) {
  if (startByte < 0 || !ioNumberBytes || !buffer || *ioNumberBytes == 0) return kParameterError;
  return LockedCall(ref, [&](AudioFileObject& file) {
    if (file.DataFormat().bytesPerPacket == 0) Throw(kFileError_UnsupportedOperation);
    file.WriteBytes(useCache, startByte, *ioNumberBytes, buffer);
  });
}

OSStatus AudioFileReadPackets(AudioFileID ref, UInt8 useCache, UInt32* outNumberBytes,
                              AudioStreamPacketDescription* outPacketDescriptions, SInt64 startPacket,
                              UInt32* ioNumberPackets, void* outBuffer) {
  if (!ioNumberPackets || *ioNumberPackets == 0 || startPacket < 0) return kParameterError;
  return LockedCall(ref, [&](AudioFileObject& file) {
    UInt32 bytes = 0;
    file.ReadPackets(useCache, bytes, outPacketDescriptions, startPacket, *ioNumberPackets, outBuffer);
    if (outNumberBytes) *outNumberBytes = bytes;
  });
}

OSStatus AudioFileReadPacketData(AudioFileID ref, UInt8 useCache, UInt32* ioNumberBytes,
                                 AudioStreamPacketDescription* outPacketDescriptions, SInt64 startPacket,
                                 UInt32* ioNumberPackets, void* outBuffer) {
  if (!ioNumberBytes || *ioNumberBytes == 0 || !ioNumberPackets || *ioNumberPackets == 0 || startPacket < 0) {
    return kParameterError;
  }
  return LockedCall(ref, [&](AudioFileObject& file) {
    file.ReadPacketData(useCache, *ioNumberBytes, outPacketDescriptions, startPacket, *ioNumberPackets, outBuffer);
  });
}

OSStatus AudioFileWritePackets(AudioFileID ref, UInt8 useCache, UInt32 numberBytes,
                               const AudioStreamPacketDescription* packetDescriptions, SInt64 startPacket,
                               UInt32* ioNumberPackets, const void* buffer) {
  if (!ioNumberPackets) return kParameterError;
  const UInt32 packets = std::exchange(*ioNumberPackets, 0);
  return LockedCall(ref, [&](AudioFileObject& file) {
    if (!file.CanWrite()) Throw(kFileError_Permissions);
    *ioNumberPackets = packets;
    file.WritePackets(useCache, numberBytes, packetDescriptions, startPacket, *ioNumberPackets, buffer);
  });
}

OSStatus AudioFileGetPropertyInfo(AudioFileID ref, UInt32 propertyID, UInt32* outSize, UInt32* outWritable) {
  if (!ref) return kParameterError;
  AudioFileValueInfo info{};
  const OSStatus status = LockedCall(ref, [&](AudioFileObject& file) { info = file.GetPropertyInfo(propertyID); });
  if (outSize) *outSize = info.size;
  if (outWritable) *outWritable = info.writable;
  return status;
}

OSStatus AudioFileGetProperty(AudioFileID ref, UInt32 propertyID, UInt32* ioSize, void* outValue) {
  if (!ref || !ioSize || !outValue) return kParameterError;
  return LockedCall(ref, [&](AudioFileObject& file) { file.GetProperty(propertyID, *ioSize, outValue); });
}

OSStatus AudioFileSetProperty(AudioFileID ref, UInt32 propertyID, UInt32 size, const void* value) {
  if (!ref || (!value && size > 0)) return kParameterError;
  return LockedCall(ref, [&](AudioFileObject& file) { file.SetProperty(propertyID, size, value); });
}

OSStatus AudioFileCountUserData(AudioFileID ref, UInt32 userDataID, UInt32* outCount) {
  if (!outCount) return kParameterError;
  *outCount = 0;
  return LockedCall(ref, [&](AudioFileObject& file) { *outCount = file.CountUserData(userDataID); });
}

OSStatus AudioFileGetUserDataSize(AudioFileID ref, UInt32 userDataID, UInt32 index, UInt32* outSize) {
  if (!outSize) return kParameterError;
  *outSize = 0;
  return LockedCall(ref, [&](AudioFileObject& file) { *outSize = file.GetUserDataSize(userDataID, index); });
}

OSStatus AudioFileGetUserData(AudioFileID ref, UInt32 userDataID, UInt32 index, UInt32* ioSize, void* outData) {
  if (!ioSize) return kFileError_BadPropertySize;
  if (!outData) return kParameterError;
  return LockedCall(ref, [&](AudioFileObject& file) { file.GetUserData(userDataID, index, *ioSize, outData); });
}

OSStatus AudioFileSetUserData(AudioFileID ref, UInt32 userDataID, UInt32 index, UInt32 size, const void* data) {
  if (!data && size > 0) return kParameterError;
  return LockedCall(ref, [&](AudioFileObject& file) {
    if (!file.CanWrite()) Throw(kFileError_Permissions);
    file.SetUserData(userDataID, index, size, data);
  });
}

OSStatus AudioFileRemoveUserData(AudioFileID ref, UInt32 userDataID, UInt32 index) {
  return LockedCall(ref, [&](AudioFileObject& file) {
    if (!file.CanWrite()) Throw(kFileError_Permissions);
    file.RemoveUserData(userDataID, index);
  });
}
