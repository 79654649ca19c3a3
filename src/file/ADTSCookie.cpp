#include "file/ADTSCookie.h"

#include <algorithm>

std::vector<UInt8> GetCookieOfADTSFrame(const CodecInstance& decoder, ByteSpan frame) {
  if (!decoder) return {};
  // Each answer costs the decoder the frame. With room for most cookies it need not be asked for their size first.
  std::vector<UInt8> cookie(256);
  CodecFrameRequest request{static_cast<UInt32>(frame.size()), frame.data(), 0, nullptr};
  const auto ask = [&](UInt32 room, UInt8* buffer) {
    request.magicCookieSize = room;
    request.magicCookie = buffer;
    UInt32 size = sizeof request;
    return AudioCodecGetProperty(decoder.get(), kCodecProperty_CookieOfADTSFrame, &size, &request) == kNoError;
  };
  if (!ask(static_cast<UInt32>(cookie.size()), cookie.data())) {
    if (!ask(0, nullptr)) return {};
    cookie.resize(request.magicCookieSize);
    if (!ask(request.magicCookieSize, cookie.data())) return {};
  }
  cookie.resize(std::min<size_t>(cookie.size(), request.magicCookieSize));
  return cookie;
}
