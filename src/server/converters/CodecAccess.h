#pragma once

#include "utility/ipc/MIGSubsystem.h"

/// Whether a client of the media server may use a codec there. The type is that of the component: a decoder or an
/// encoder. The flags are those of a new queue and count for the server's own process only. 'perm' without the
/// permission that the codec needs, -1 for a codec that no client may use.
OSStatus ValidateCodecAccess(const MessageSender& sender, OSType type, UInt32 formatID, UInt32 flags);
