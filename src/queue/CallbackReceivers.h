#pragma once

#include "utility/ipc/MIGSubsystem.h"

/// What the server tells this process: to fetch the news of a queue, and that a queue has ended.
extern const MIGSubsystem& kAudioQueueCallbacks;
