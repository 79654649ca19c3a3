#pragma once

#include <memory>

#include "file/stream/AudioFileStreamObject.h"

/// In place of a file type: the stream starts with a tag, and what kind of file it is shows behind it.
constexpr OSType kID3TagInFront = FourCC("ID3 ");

/// The parser for a file type that arrives in pieces, or null when there is none.
std::unique_ptr<AudioFileStreamObject> NewStreamParser(AudioFileStreamWrapper& stream, OSType fileType);
