#include "format/ID3Dictionary.h"

#include <memory>

#include "Sonorix/AudioFormat.h"
#include "Sonorix/ID3Parser.h"
#include "utility/HvQLCollections.h"

namespace {

/// Serves the parser from memory.
OSStatus ID3CallbackProc(void* clientData, UInt32 mode, UInt32 offset, UInt32 size, const void** outBytes,
                         UInt32* outCount) {
  constexpr OSStatus kPastTheEnd = -24;
  if (mode != kID3ParserRead_Deliver) return kNoError;
  const ByteSpan& tag = *static_cast<const ByteSpan*>(clientData);
  if (UInt64{offset} + size > tag.size()) return kPastTheEnd;
  *outBytes = tag.data() + offset;
  *outCount = static_cast<UInt32>(tag.size() - offset);
  return kNoError;
}

template <class Value>
bool Get(ID3ParserID parser, UInt32 propertyID, Value& value) {
  UInt32 size = sizeof value;
  return ID3ParserGetProperty(parser, 0, nullptr, propertyID, &size, &value) == kNoError;
}

template <class Value, class Specifier>
bool Get(ID3ParserID parser, UInt32 propertyID, Value& value, const Specifier& specifier) {
  UInt32 size = sizeof value;
  return ID3ParserGetProperty(parser, sizeof specifier, &specifier, propertyID, &size, &value) == kNoError;
}

/// The characters of a frame ID: three in version 2.2, four in others.
QLRef FrameKey(UInt32 frameID, UInt32 tagVersion) {
  UInt8 characters[4];
  StoreBig<UInt32>(characters, frameID);
  const size_t unused = tagVersion == 2 ? 1 : 0;
  return QLRef::Adopt(QLStringCreateWithBytes(characters + unused, sizeof characters - unused, kQLEncoding_Latin1));
}

void AddFrame(HvQLDictionary& frames, const QLRef& key, const QLRef& data) {
  if (QLGetTypeID(data) != kQLType_Dictionary) {
    frames.AddQLType(key, data);
    return;
  }
  QLStringRef identifier = nullptr;
  if (!HvDictionary(data).GetString("identifier", identifier)) return;
  QLDictionaryRef known = nullptr;
  if (!frames.GetDictionary(key, known)) {
    const HvQLDictionary first;
    known = first.Get();
    frames.AddDictionary(key, known);
  }
  HvQLDictionary(known, false, true).AddDictionary(identifier, data);
}

}  // namespace

QLRef AudioFormatProperty_ID3TagToDictionary(ByteSpan tag) {
  ID3ParserID opened = nullptr;
  if (ID3ParserOpen(&tag, ID3CallbackProc, &opened) != kNoError) throw OSStatus{kFormatError_Unspecified};
  const std::unique_ptr<std::remove_pointer_t<ID3ParserID>, OSStatus (*)(ID3ParserID)> parser(opened, ID3ParserClose);

  UInt32 count = 0, version = 0;
  if (!Get(opened, kID3ParserProperty_FrameCount, count)) throw OSStatus{kFormatError_Unspecified};
  Get(opened, kID3ParserProperty_TagVersion, version);

  HvQLDictionary frames;
  for (UInt32 i = 0; i < count; ++i) {
    ID3FrameInfo info;
    QLTypeRef data = nullptr;
    if (Get(opened, kID3ParserProperty_FrameInfo, info, ID3FrameSpecifier{0, i}) &&
        Get(opened, kID3ParserProperty_FrameData, data, info.offset)) {
      AddFrame(frames, FrameKey(info.frameID, version), QLRef::Adopt(data));
    }
  }
  if (frames.Size() == 0) throw OSStatus{kFormatError_Unspecified};
  return QLRef::Retain(frames.Get());
}
