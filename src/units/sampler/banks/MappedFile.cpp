/*
 * Maps a regular file for reading, and unmaps it on destruction.
 */
#include "units/sampler/banks/MappedFile.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include "Sonorix/AudioFile.h"
#include "platform/memory/MemoryGuard.h"
#include "platform/threads/Descriptor.h"

MappedFile::MappedFile(QLURLRef url) {
  char path[PATH_MAX];
  if (!QLURLGetFileSystemPath(url, path, sizeof path)) Throw(kFileError_FileNotFound);
  // O_NONBLOCK keeps open from waiting for the writer of a pipe, which the check below then
  // refuses.
  const Descriptor file(open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  struct stat state;
  if (file.Get() < 0 || fstat(file.Get(), &state) != 0 || !S_ISREG(state.st_mode)) Throw(kFileError_FileNotFound);
  // mmap refuses a length of 0. The empty span tells the destructor that nothing is mapped.
  if (state.st_size == 0) return;
  const auto size = static_cast<size_t>(state.st_size);
  void* address = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file.Get(), 0);
  if (address == MAP_FAILED) Throw(kMemoryFullError);
  GuardMemory(address, size);
  mBytes = {static_cast<const UInt8*>(address), size};
}

MappedFile::~MappedFile() {
  if (mBytes.empty()) return;
  void* address = const_cast<UInt8*>(mBytes.data());
  // Has to come before munmap, after which the address may belong to another mapping.
  UnguardMemory(address);
  munmap(address, mBytes.size());
}
