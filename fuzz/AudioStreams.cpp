#include "Quillon/Quillon.h"
#include "file/stream/StreamClient.h"

extern "C" int LLVMFuzzerTestOneInput(const UInt8* data, size_t size) {
  const ByteSpan bytes(data, size);
  StreamClient client(0, {kFileProperty_SourceBitDepth, kFileProperty_Lyrics, kFileStreamProperty_PrivateData});
  client.onProperty = [&](UInt32 property) {
    if (property == kFileProperty_Lyrics) QLRelease(client.Get<QLStringRef>(property));
  };
  for (const ByteSpan piece : CutForClient(bytes, 3)) client.Feed(piece);
  client.Flush();
  SInt64 offset;
  if (AudioFileStreamSeek(client.Stream(), 3, &offset, nullptr) == 0) client.Feed(bytes);
  return 0;
}
