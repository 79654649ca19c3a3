#pragma once

#include <vector>

#include "utility/ByteReader.h"

// How the one track of a new MPEG-4 file is described.

/// Whether a magic cookie has the form that the format's description is made from.
bool IsMP4MagicCookie(UInt32 formatID, ByteSpan magicCookie);

/// 'mp4a' for all formats that have no type of their own.
UInt32 MP4SampleEntryType(UInt32 formatID);

/// The entry for the 'stsd' box. The cookie must have the right form. For the
/// depth see file/SourceBitDepth.h.
std::vector<UInt8> MakeMP4SampleEntry(const AudioStreamBasicDescription& format, ByteSpan magicCookie,
                                      SInt32 sourceBitDepth);
