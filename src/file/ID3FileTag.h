#pragma once

#include <memory>

#include "file/DataSource.h"
#include "id3/ID3Objects.h"

/// Where the tags at the start of a file end. There may be several.
SInt64 EndOfID3Tags(DataSource& source);

/// The ID3 tag that lies somewhere in a file. Reads of it what is asked for.
class ID3FileTag {
 public:
  /// Null when there is none.
  static std::unique_ptr<ID3FileTag> Open(DataSource& source, SInt64 position);
  ~ID3FileTag() { ID3ParserClose(mParser); }
  ID3FileTag(const ID3FileTag&) = delete;
  ID3FileTag& operator=(const ID3FileTag&) = delete;

  ID3ParserID Parser() const { return mParser; }
  /// As far as the file has it.
  UInt32 Size() const;
  /// The whole tag.
  std::vector<UInt8> Read() const { return mSource.ReadBlock(mPosition, Size()); }
  /// What the index-th frame with an ID says; null when there is none.
  QLRef CopyFrame(UInt32 frameID, UInt32 index = 0) const;

 private:
  ID3FileTag(DataSource& source, SInt64 position) : mSource(source), mPosition(position) {}
  static OSStatus ReadProc(void* self, UInt32 mode, UInt32 offset, UInt32 size, const void** outBytes,
                           UInt32* outCount);

  DataSource& mSource;
  SInt64 mPosition;
  std::vector<UInt8> mDelivery;
  ID3ParserID mParser = nullptr;
};
