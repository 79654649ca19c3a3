#pragma once

#include "utility/ipc/MIGSubsystem.h"

/// What the media server tells this process of its sounds and of its session.
extern const MIGSubsystem& kSystemSoundListener;
