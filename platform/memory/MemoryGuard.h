#pragma once

#include <cstddef>

/// Another process can shorten the file behind shared memory; whoever touches the missing part is then killed
/// by SIGBUS. In guarded memory the missing part turns into private pages of zeros instead.
void GuardMemory(void* address, size_t size);
/// Before the memory is unmapped.
void UnguardMemory(void* address);
