#pragma once

#include "utility/ipc/MIGSubsystem.h"

/// Answers the requests of RemoteIOProtocol.h.
extern const MIGSubsystem kRemoteIOProtocol;
