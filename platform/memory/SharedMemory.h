#pragma once

#include <sys/types.h>

#include <cstddef>
#include <span>

/// Memory that processes share under a name. The functions return 0 or an error number.

/// New memory, all zeros, in the place of what a dead process has left under the name. The user of the client
/// that will open it may do so. Whatever others do to the block, this process can go on using the memory.
int CreateSharedMemory(const char* name, size_t size, uid_t user, std::span<std::byte>& outMemory);
/// Memory that this user or root has created with exactly that size.
int OpenSharedMemory(const char* name, size_t size, std::span<std::byte>& outMemory);
/// The creator also takes the name away.
void CloseSharedMemory(std::span<std::byte> memory, const char* createdName);

/// Frees the blocks of audio servers that died without doing so. For the start of a server.
void RemoveAbandonedSharedMemory();
