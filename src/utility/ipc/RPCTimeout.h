#pragma once

#include <atomic>

#include "Sonorix/SonorixBase.h"

/// Milliseconds that a message to the media server, and its answer, may take; -1, without end, until somebody asks
/// for the value.
inline std::atomic<SInt32> gMediaServerTimeout{-1};

UInt32 GetMediaServerRPCTimeout();

/// Has the host restart a media server that does not answer. The name is that of the operation that waited.
void _ReportRPCTimeout(const char* functionName, SInt32 serverProcessID);

/// Returns the status, which it reports first if the server did not take or answer the message in time.
OSStatus CheckRPCTimeout(OSStatus status, const char* functionName, SInt32 serverProcessID);
