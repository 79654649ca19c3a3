#pragma once

#include <memory>
#include <span>

#include "AudioConverter/AudioConverter.h"

/// The converter when the media server has to do the work; null when this process does it. Throws a status when the
/// server refuses.
std::unique_ptr<AudioConverter> RemoteConverterCreationCheck(const StreamDescPair& formats,
                                                             std::span<const AudioClassDescription> classes);
