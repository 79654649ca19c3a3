#pragma once

#include <atomic>
#include <cstdio>
#include <string>

#include "Quillon/QLURL.h"
#include "utility/TStream.h"

/// A stream on a file. Failures are thrown as HvXException; the stream stays usable.
class TFileBSD final : public TStream {
 public:
  enum Mode : SInt32 { kRead = 0, kReadWrite = 1 };

  /// The file is not opened. A null URL names none.
  explicit TFileBSD(QLURLRef url);
  ~TFileBSD() override;
  TFileBSD(const TFileBSD&) = delete;
  TFileBSD& operator=(const TFileBSD&) = delete;

  void Open(SInt32 mode);
  void Close();
  bool IsOpen() const { return mFile != nullptr; }
  bool Exists() const;
  /// Makes an empty file where there is none.
  void Create();
  void DeleteFile();
  /// Empties the file.
  void Clear();

  UInt32 Read(void* buffer, UInt32 count) override;
  UInt32 Write(const void* buffer, UInt32 count) override;
  void Seek(SInt64 position) override;
  SInt64 GetPosition() const override { return mPosition; }
  void Skip(SInt64 distance) override;
  SInt64 GetLength() const override;

  /// Starts the thread that reads for all files of the process.
  static void InitializeAsync();
  void SeekAsync(SInt64 position) { mPosition = position; }
  /// Reads in the background from the position on and lowers the caller's count of requests when done. 0 when
  /// the request was taken, or there was nothing to read; -1 when the reader is busy: ask again later.
  SInt32 ReadAsync(void* destination, SInt32 count, std::atomic<SInt32>& outstanding);

 private:
  void RequireOpen(const char* failure) const;

  std::string mPath;
  std::FILE* mFile = nullptr;
  SInt64 mPosition = 0;
  SInt64 mLength = 0;  // when it was opened
};
