#include "utility/TFileBSD.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "platform/threads/PerProcess.h"
#include "utility/HvGuard.h"
#include "utility/HvPThread.h"
#include "utility/HvQLPreferences.h"
#include "utility/Status.h"
#include "utility/XLog.h"

namespace {

constexpr OSStatus kLibraryErrors = 100000;  // the C library's numbers follow
constexpr OSType kLogScope = FourCC("tfbd");

void ThrowLast(const char* operation) { throw HvXException(operation, errno + kLibraryErrors); }

void ReadVerbosityOnce() {
  static const bool read = [] {
    if (const auto extra = static_cast<SInt8>(HvQLPreferencesGetAppIntegerValue("tfilebsd_verbose", kHalvaneDomain))) {
      XLog::SetScopeLogThreshold(kLogScope, extra + 6);
    }
    return true;
  }();
  (void)read;
}

/// Reads for all files on one thread, in the order of the requests.
class BackgroundReader {
 public:
  BackgroundReader() : mGuard("TFileBSD async guard") {
    constexpr UInt32 kPriority = 63;
    auto* thread = new HvPThread(&Run, this, kPriority, false, true, nullptr);  // lives as long as the process
    thread->Start();
  }

  struct Request {
    TFileBSD* owner = nullptr;  // null once the request was dropped
    int file = -1;
    SInt64 position = 0;
    SInt32 count = 0;
    void* destination = nullptr;
    std::atomic<SInt32>* outstanding = nullptr;
  };

  /// Never waits: false when another thread holds the queue or it is full.
  bool Add(const Request& request) {
    const HvMutex::Tryer lock(mGuard);
    if (!lock.HasLock() || mCount == mRequests.size()) return false;
    mRequests[(mFirst + mCount++) % mRequests.size()] = request;
    mGuard.Notify();
    return true;
  }

  /// Afterwards nothing is read for the file any more.
  void Forget(const TFileBSD* owner) {
    const HvMutex::Locker lock(mGuard);
    for (size_t i = 0; i < mCount; ++i) {
      Request& request = mRequests[(mFirst + i) % mRequests.size()];
      if (request.owner != owner) continue;
      request.owner = nullptr;
      --*request.outstanding;
    }
    while (mReading == owner) mGuard.Wait();
  }

 private:
  static void* Run(void* self) {
    static_cast<BackgroundReader*>(self)->Serve();
    return nullptr;
  }

  void Serve() {
    const HvMutex::Locker lock(mGuard);
    while (true) {
      while (mCount == 0) mGuard.Wait();
      const Request request = mRequests[mFirst];
      mFirst = (mFirst + 1) % mRequests.size();
      --mCount;
      if (!request.owner) continue;
      mReading = request.owner;
      {
        const HvMutex::Unlocker unlock(mGuard);
        Read(request);
      }
      mReading = nullptr;
      --*request.outstanding;
      mGuard.NotifyAll();
    }
  }

  static void Read(const Request& request) {
    auto* next = static_cast<UInt8*>(request.destination);
    SInt64 position = request.position;
    for (SInt32 left = request.count; left > 0;) {
      const ssize_t count = pread(request.file, next, left, position);
      if (count < 0 && errno == EINTR) continue;
      if (count <= 0) return;
      next += count;
      position += count;
      left -= static_cast<SInt32>(count);
    }
  }

  HvGuard mGuard;
  std::array<Request, 128> mRequests;
  size_t mFirst = 0;
  size_t mCount = 0;
  const TFileBSD* mReading = nullptr;
};

constinit std::atomic<bool> sReaderStarted = false;

BackgroundReader& Reader() { return PerProcess<BackgroundReader>(); }

}  // namespace

TFileBSD::TFileBSD(QLURLRef url) {
  ReadVerbosityOnce();
  char path[1024];
  if (QLURLGetFileSystemPath(url, path, sizeof path)) mPath = path;
}

TFileBSD::~TFileBSD() {
  try {
    Close();
  } catch (const HvXException& exception) {
    XLog::Log(3, "%s: %d", exception.GetOperation(), exception.GetError());
  }
}

void TFileBSD::RequireOpen(const char* failure) const {
  if (!mFile) throw HvXException(failure, kFileNotOpenError);
}

void TFileBSD::Open(SInt32 mode) {
  if (mFile) return;
  if (mode != kRead && mode != kReadWrite) {
    throw HvXException("Open - file open invalid file permission", kParameterError);
  }
  mFile = std::fopen(mPath.c_str(), mode == kRead ? "rbe" : "r+be");
  if (!mFile) ThrowLast("Open::fopen failed");
  mLength = GetLength();
}

void TFileBSD::Close() {
  if (!mFile) return;
  if (sReaderStarted) Reader().Forget(this);
  if (std::fclose(std::exchange(mFile, nullptr)) != 0) ThrowLast("Close::fclose failed");
}

bool TFileBSD::Exists() const {
  struct stat status;
  return mFile || stat(mPath.c_str(), &status) == 0;
}

void TFileBSD::Create() {
  if (mPath.empty() || Exists()) return;
  std::FILE* file = std::fopen(mPath.c_str(), "w+be");
  if (!file) ThrowLast("Create::fopen failed");
  if (std::fclose(file) != 0) ThrowLast("Create::fclose failed");
}

void TFileBSD::DeleteFile() {
  Close();
  unlink(mPath.c_str());
}

void TFileBSD::Clear() {
  const bool wasOpen = IsOpen();
  Open(kReadWrite);
  const bool cleared = std::fflush(mFile) == 0 && ftruncate(fileno(mFile), 0) == 0;
  const int error = errno;
  if (wasOpen) {
    Seek(0);
  } else {
    Close();
  }
  mPosition = 0;
  if (!cleared) throw HvXException("Clear::ftruncate failed", error + kLibraryErrors);
}

UInt32 TFileBSD::Read(void* buffer, UInt32 count) {
  RequireOpen("Read - file not open");
  const auto done = static_cast<UInt32>(std::fread(buffer, 1, count, mFile));
  mPosition += done;
  if (done < count && std::ferror(mFile)) {
    std::clearerr(mFile);
    throw HvXException("Read::fread", 1);
  }
  return done;
}

UInt32 TFileBSD::Write(const void* buffer, UInt32 count) {
  RequireOpen("Write - file not open");
  const auto done = static_cast<UInt32>(std::fwrite(buffer, 1, count, mFile));
  mPosition += done;
  if (done < count) {
    std::clearerr(mFile);
    throw HvXException("Write::fwrite", 1);
  }
  return done;
}

void TFileBSD::Seek(SInt64 position) {
  RequireOpen("Seek - file not open");
  if (fseeko(mFile, position, SEEK_SET) != 0) ThrowLast("Seek::fseeko failed");
  mPosition = position;
}

void TFileBSD::Skip(SInt64 distance) {
  RequireOpen("Skip - file not open");
  if (fseeko(mFile, distance, SEEK_CUR) != 0) ThrowLast("Skip::fseeko failed");
  mPosition += distance;
}

SInt64 TFileBSD::GetLength() const {
  RequireOpen("GetLength - file not open");
  struct stat status;
  // What was written but is still in the library's buffer counts too.
  if (std::fflush(mFile) != 0 || fstat(fileno(mFile), &status) != 0) ThrowLast("GetLength::fstat failed");
  return status.st_size;
}

void TFileBSD::InitializeAsync() {
  Reader();
  sReaderStarted = true;
}

SInt32 TFileBSD::ReadAsync(void* destination, SInt32 count, std::atomic<SInt32>& outstanding) {
  if (!mFile) return kFileNotOpenError;
  count = static_cast<SInt32>(std::min<SInt64>(count, mLength - mPosition));
  if (count <= 0) {
    --outstanding;  // the caller counted this request before
    return 0;
  }
  if (!sReaderStarted) return -1;
  const BackgroundReader::Request request = {this, fileno(mFile), mPosition, count, destination, &outstanding};
  if (!Reader().Add(request)) return -1;
  mPosition += count;
  return 0;
}
