#pragma once

#include <vector>

#include "format/FormatInformation.h"
#include "utility/ByteReader.h"

/// The magic cookie of a stream that has this frame. Only the decoder knows what it looks like: without one, and when
/// it cannot tell, the cookie is empty.
std::vector<UInt8> GetCookieOfADTSFrame(const CodecInstance& decoder, ByteSpan frame);
