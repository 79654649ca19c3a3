#pragma once

#include "utility/ipc/MIGSubsystem.h"

/// Every request of the queue protocol with its handler.
extern const MIGSubsystem kAudioQueueProtocol;
