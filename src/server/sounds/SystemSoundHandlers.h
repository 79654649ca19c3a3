#pragma once

#include "utility/ipc/MIGSubsystem.h"

extern const MIGSubsystem& kSubServerDirectory;
extern const MIGSubsystem& kSystemSoundProtocol;
/// What renderers tell the server.
extern const MIGSubsystem& kSoundEndProtocol;
