/*
 * Replaces the global operator new with one that counts, then fills outputs of five formats from
 * one 16-bit stereo source. The count is noted after the first fill of each converter and must not
 * have moved after the last one, so buffers for larger requests have to exist by then.
 */
#include <atomic>
#include <cstdlib>
#include <new>

#include "Converter.h"

namespace {
std::atomic<size_t> gAllocations;
}

// Not inlined: g++ would take the calls of malloc and free for a mismatch.
[[gnu::noinline]] void* operator new(size_t size) {
  ++gAllocations;
  // malloc may answer null for a size of zero, which would be taken here for exhausted memory, so
  // at least one byte is asked for.
  if (void* memory = std::malloc(size != 0 ? size : 1)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace {

TEST(ConverterMemory, IsTakenBeforeTheSecondCall) {
  const Format int16(44100, Format::kInt16, 2, true);
  const Format splitFloat(44100, Format::kFloat32, 2, false);
  const Format low20(44100, kFormatID_LinearPCM, 4, 1, 4, 2, 20,
                     kStreamFormat_SignedInteger | kStreamFormat_NonInterleaved);
  const Format muLaw(44100, kFormatID_MuLaw, 2, 1, 2, 2, 8, 0);
  // Offers the same 1000 frames at each call, whatever was asked for, so the input never ends.
  const auto giveBlock = [](AudioConverterRef, UInt32* ioPackets, AudioBufferList* data, AudioStreamPacketDescription**,
                            void* block) {
    *ioPackets = 1000;
    Show(*static_cast<Audio*>(block), 0, *ioPackets, *data);
    return OSStatus{0};
  };
  const Format otherRate(48000, Format::kFloat32, 2, false);
  for (const Format& destination : {int16, splitFloat, low20, muLaw, otherRate}) {
    Converter converter(int16, destination);
    Audio input(int16, 1000);
    Audio output(destination, 4096);
    BufferListStorage list(destination);
    size_t afterFirst = 0;
    // The first 64 sets the mark. 4096 frames need more than one block of 1000, so the input is
    // called repeatedly within one fill.
    for (const UInt32 frames : {64, 64, 512, 4096, 1}) {
      UInt32 packets = frames;
      Show(output, 0, frames, list.List());
      EXPECT_EQ(AudioConverterFillComplexBuffer(converter, giveBlock, &input, &packets, &list.List(), nullptr), 0);
      EXPECT_EQ(packets, frames);
      // The vectors above have allocated already, so the count is not zero here and the mark is
      // set only once.
      if (afterFirst == 0) afterFirst = gAllocations;
    }
    EXPECT_EQ(gAllocations, afterFirst);
  }
}

}  // namespace
