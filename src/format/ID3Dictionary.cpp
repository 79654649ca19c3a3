#include "format/ID3Dictionary.h"

#include "Sonorix/AudioFormat.h"
#include "id3/ID3MemoryParser.h"
#include "utility/HvQLCollections.h"

namespace {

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
  const ID3MemoryParser parser(tag);
  UInt32 count = 0, version = 0;
  if (!parser.Get(kID3ParserProperty_FrameCount, count)) Throw(kFormatError_Unspecified);
  parser.Get(kID3ParserProperty_TagVersion, version);

  HvQLDictionary frames;
  for (UInt32 i = 0; i < count; ++i) {
    ID3FrameInfo info;
    QLTypeRef data = nullptr;
    if (parser.Get(kID3ParserProperty_FrameInfo, info, ID3FrameSpecifier{0, i}) &&
        parser.Get(kID3ParserProperty_FrameData, data, info.offset)) {
      AddFrame(frames, FrameKey(info.frameID, version), QLRef::Adopt(data));
    }
  }
  if (frames.Size() == 0) Throw(kFormatError_Unspecified);
  return QLRef::Retain(frames.Get());
}
