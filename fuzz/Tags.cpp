#include "Quillon/Quillon.h"
#include "Sonorix/AudioFormat.h"
#include "id3/TagClient.h"

extern "C" int LLVMFuzzerTestOneInput(const UInt8* data, size_t size) {
  QLDictionaryRef dictionary = nullptr;
  UInt32 dictionarySize = sizeof dictionary;
  if (AudioFormatGetProperty(kFormatProperty_ID3TagDictionary, static_cast<UInt32>(size), data, &dictionarySize,
                             &dictionary) == 0) {
    QLRelease(dictionary);
  }

  TagClient tag({data, size});
  if (tag.OpenStatus() != 0) return 0;
  for (UInt32 i = 0, count = tag.Number(kID3ParserProperty_FrameCount); i < count; ++i) {
    ID3FrameInfo info;
    QLTypeRef object = nullptr;
    if (tag.FindFrame(0, i, info) == 0 &&
        tag.Get(kID3ParserProperty_FrameData, object, &info.offset, sizeof info.offset) == 0) {
      QLRelease(object);
    }
  }
  return 0;
}
