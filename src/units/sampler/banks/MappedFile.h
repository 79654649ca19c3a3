#pragma once

#include "Quillon/QLURL.h"
#include "utility/ByteReader.h"

/// The bytes of a whole file, which are read when they are first touched. They turn into zeros where somebody
/// shortens the file later.
class MappedFile {
 public:
  explicit MappedFile(QLURLRef url);
  ~MappedFile();
  MappedFile(const MappedFile&) = delete;
  MappedFile& operator=(const MappedFile&) = delete;

  ByteSpan Bytes() const { return mBytes; }

 private:
  ByteSpan mBytes;
};
