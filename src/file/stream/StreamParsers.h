#pragma once

#include <memory>

#include "file/stream/AudioFileStreamObject.h"

/// The parser for a file type that arrives in pieces, or null when there is none.
std::unique_ptr<AudioFileStreamObject> NewStreamParser(AudioFileStreamWrapper& stream, OSType fileType);
