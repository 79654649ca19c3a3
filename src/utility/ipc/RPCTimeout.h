#pragma once

#include "utility/MediaServer.h"

/// gMediaServerTimeout, which gets its usual value here if nobody has set it.
UInt32 GetMediaServerRPCTimeout();

/// Has the host restart a media server that does not answer. The name is that of the operation that waited.
void _ReportRPCTimeout(const char* functionName, SInt32 serverProcessID);

/// Returns the status, which it reports first if the server did not take or answer the message in time.
OSStatus CheckRPCTimeout(OSStatus status, const char* functionName, SInt32 serverProcessID);
