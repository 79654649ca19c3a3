#include "file/ID3FileTag.h"

#include <algorithm>

#include "id3/ID3TagBase.h"
#include "utility/Status.h"

SInt64 EndOfID3Tags(DataSource& source) {
  constexpr int kMostTags = 1000;  // more are no music
  SInt64 position = 0;
  for (int i = 0; i < kMostTags; ++i) {
    const std::vector<UInt8> header = source.ReadBlock(position, ID3TagBase::kTagHeaderSize);
    const UInt32 size = header.size() < ID3TagBase::kTagHeaderSize ? 0 : ID3Size(header);
    if (size == 0) break;
    position += size;
  }
  return position;
}

std::unique_ptr<ID3FileTag> ID3FileTag::Open(DataSource& source, SInt64 position) {
  std::unique_ptr<ID3FileTag> tag(new ID3FileTag(source, position));
  return ID3ParserOpen(tag.get(), ReadProc, &tag->mParser) == kNoError ? std::move(tag) : nullptr;
}

OSStatus ID3FileTag::ReadProc(void* self, UInt32 mode, UInt32 offset, UInt32 size, const void** outBytes,
                              UInt32* outCount) {
  auto& tag = *static_cast<ID3FileTag*>(self);
  if (mode != kID3ParserRead_Deliver) return kNoError;
  return CatchStatus(kMemoryFullError, kEndOfDataError, [&] {
    tag.mDelivery = tag.mSource.ReadBlock(tag.mPosition + offset, size);
    *outBytes = tag.mDelivery.data();
    *outCount = static_cast<UInt32>(tag.mDelivery.size());
    return OSStatus{tag.mDelivery.size() == size ? kNoError : kEndOfDataError};
  });
}

UInt32 ID3FileTag::Size() const {
  UInt32 tagSize = 0;
  UInt32 valueSize = sizeof tagSize;
  ThrowIfError(ID3ParserGetProperty(mParser, 0, nullptr, kID3ParserProperty_TagSize, &valueSize, &tagSize));
  return static_cast<UInt32>(std::clamp<SInt64>(mSource.GetSize() - mPosition, 0, tagSize));
}

QLRef ID3FileTag::CopyFrame(UInt32 frameID, UInt32 index) const {
  const ID3FrameSpecifier specifier{frameID, index};
  ID3FrameInfo info;
  UInt32 size = sizeof info;
  if (ID3ParserGetProperty(mParser, sizeof specifier, &specifier, kID3ParserProperty_FrameInfo, &size, &info)) {
    return {};
  }
  QLTypeRef object = nullptr;
  size = sizeof object;
  ID3ParserGetProperty(mParser, sizeof info.offset, &info.offset, kID3ParserProperty_FrameData, &size, &object);
  return QLRef::Adopt(object);
}
