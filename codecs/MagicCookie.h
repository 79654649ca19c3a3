#pragma once

#include "Codec.h"

// Magic cookies are bytes from outside. Functions throw '!dat' for those that make no sense.

/// What is the same for all streams of a format, as far as the description leaves it open.
void CompleteFormat(const CodecRow& row, HvStreamBasicDescription& ioFormat);

/// Completes a compressed format, with the stream's cookie if there is one, and gives libavcodec's form of the cookie.
Bytes ReadCookie(const CodecRow& row, ByteSpan cookie, HvStreamBasicDescription& ioFormat);
/// The other way round, for the stream that an encoder writes.
Bytes WriteCookie(const CodecRow& row, const AVCodecContext& encoder);

/// The ways to decode a stream, the best first: with all its extensions, and without.
std::vector<AudioFormatListItem> ListFormats(const CodecRow& row, ByteSpan cookie, HvStreamBasicDescription format);

/// The cookie of an AAC stream from its first ADTS frame. It is decoded to see the extensions that no header tells.
Bytes MakeCookieOfADTSFrame(const CodecRow& row, ByteSpan frame);
