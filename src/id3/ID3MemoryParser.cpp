/*
 * Serves a tag that is already in memory to the callback-driven ID3 parser, which holds this
 * object's address as client data from the constructor until the destructor closes it.
 */
#include "id3/ID3MemoryParser.h"

ID3MemoryParser::ID3MemoryParser(ByteSpan tag) : mTag(tag) {
  if (ID3ParserOpen(this, ReadProc, &mParser) != kNoError) mParser = nullptr;
}

ID3MemoryParser::~ID3MemoryParser() {
  if (mParser) ID3ParserClose(mParser);
}

OSStatus ID3MemoryParser::ReadProc(void* self, UInt32 mode, UInt32 offset, UInt32 size, const void** outBytes,
                                   UInt32* outCount) {
  constexpr OSStatus kPastTheEnd = -24;
  if (mode != kID3ParserRead_Deliver) return kNoError;
  const ByteSpan tag = static_cast<const ID3MemoryParser*>(self)->mTag;
  // Added in 64 bits, so that an offset near the top of the range cannot wrap around and pass.
  if (UInt64{offset} + size > tag.size()) return kPastTheEnd;
  *outBytes = tag.data() + offset;
  *outCount = static_cast<UInt32>(tag.size() - offset);
  return kNoError;
}

bool ID3MemoryParser::Get(UInt32 propertyID, UInt32 specifierSize, const void* specifier, UInt32 size,
                          void* value) const {
  return mParser && ID3ParserGetProperty(mParser, specifierSize, specifier, propertyID, &size, value) == kNoError;
}
