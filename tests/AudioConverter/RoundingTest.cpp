/*
 * Fixes the exact integer that each conversion gives at halves, at full scale, beyond it, and for
 * NaN and infinity. The rules differ by route: native 16-bit output rounds halves to even,
 * byte-swapped output has a rule of its own, 32-bit output cuts towards zero, and integers made
 * shorter round halves up. Every case goes through ExpectEverywhere, which repeats one value over
 * runs of several lengths, so samples at the end of a run must come out like those at its start.
 */
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "Converter.h"
#include "platform/ByteOrder.h"

namespace {

constexpr Float32 kNaN = std::numeric_limits<Float32>::quiet_NaN();
// A NaN with other bits set must also become 0, so a test for one bit pattern would not do.
constexpr Float32 kNaNWithPayload = std::bit_cast<Float32>(0x7FC01234);
constexpr Float32 kInfinity = std::numeric_limits<Float32>::infinity();

Format Integer(UInt32 channels, bool interleaved, UInt32 bytes, UInt32 flags) {
  const UInt32 frame = bytes * (interleaved ? channels : 1);
  return {
      44100,
      kFormatID_LinearPCM,
      frame,
      1,
      frame,
      channels,
      8 * bytes,
      flags | kStreamFormat_Packed | kStreamFormat_SignedInteger | (interleaved ? 0 : kStreamFormat_NonInterleaved)};
}

/// Converts a run of one value and expects one result everywhere, whatever the run's length and place in the buffer.
template <class To, class From>
void ExpectEverywhere(const Format& source, const Format& destination, From value, To expected) {
  // Loops that work in blocks of samples leave a remainder at lengths such as 1, 7 and 33, and
  // those samples must follow the same rule.
  for (const UInt32 frames : {1, 7, 16, 33, 100}) {
    Audio input(source, frames);
    for (Bytes& run : input.runs) {
      for (size_t i = 0; i < run.size(); i += sizeof value) std::memcpy(&run[i], &value, sizeof value);
    }
    Converter converter(source, destination);
    Converter::Input reader = Reader(input);
    Audio output(destination);
    // An ASSERT leaves this function only, and the caller goes on with its next case.
    ASSERT_EQ(converter.Fill(reader, frames, output), 0);
    for (const Bytes& run : output.runs) {
      for (size_t i = 0; i < run.size(); i += sizeof(To)) {
        To result;
        std::memcpy(&result, &run[i], sizeof result);
        // Results are brought to native order first, so expected values are written the same way
        // for both byte orders.
        if (destination.IsBigEndian()) result = ByteSwap(result);
        ASSERT_EQ(result, expected) << value << " at byte " << i << " of " << frames << " frames";
      }
    }
  }
}

TEST(Rounding, FloatsBecomeTheNearestInteger) {
  struct Case {
    // The input in units of one 16-bit step, 1/32768.
    Float32 steps;
    SInt16 native;   // halves to the even integer
    SInt16 swapped;  // halves away from zero, but for the first one below it
  };
  // For example, 2.5 steps become 2 in native order and 3 when swapped, while -0.5 becomes 0 in
  // both. 32767.75 would round to 32768 and is held at 32767.
  constexpr Case kCases[] = {
      {0.5f, 0, 1},
      {1.5f, 2, 2},
      {2.5f, 2, 3},
      {-0.5f, 0, 0},
      {-1.5f, -2, -2},
      {-2.5f, -2, -3},
      {-2.6f, -3, -3},
      {32767, 32767, 32767},
      {32767.75f, 32767, 32767},
      {-32768, -32768, -32768},
      {1e9f, 32767, 32767},
      {-1e9f, -32768, -32768},
      {kInfinity, 32767, 32767},
      {-kInfinity, -32768, -32768},
      {kNaN, 0, 0},
      {kNaNWithPayload, 0, 0},
  };
  for (const Case& test : kCases) {
    // Dividing by a power of two is exact, so a half stays a half.
    const Float32 value = test.steps / 32768;
    for (const bool interleaved : {true, false}) {
      const Format floats(44100, Format::kFloat32, 2, interleaved);
      ExpectEverywhere(floats, Integer(2, true, 2, 0), value, test.native);
      ExpectEverywhere(floats, Integer(2, true, 2, kStreamFormat_BigEndian), value, test.swapped);
    }
  }
}

TEST(Rounding, FloatsBecomeLongIntegersTowardZero) {
  const Format floats(44100, Format::kFloat32, 2, true);
  const Format fixed824(44100, Format::kFixed824, 2, true);
  const Format split824(44100, Format::kFixed824, 2, false);
  // One step of 8.24 is 2^-24, so 0x1.8p-24 is one and a half steps and is cut to 1, on the
  // negative side to -1. 200 is beyond the 128 that the format can hold and stops at its end.
  const std::pair<Float32, SInt32> kCases[] = {{1, 1 << 24},      {-1, -(1 << 24)},  {0x1.8p-24f, 1},
                                               {-0x1.8p-24f, -1}, {200, 0x7FFFFFFF}, {-200, -0x7FFFFFFF - 1},
                                               {kNaN, 0}};
  for (const auto& [value, expected] : kCases) {
    ExpectEverywhere(floats, fixed824, value, expected);
    ExpectEverywhere(floats, split824, value, expected);
  }
  // 1.0 would be 2^31, one more than a signed 32-bit integer holds, while -1.0 fits exactly.
  ExpectEverywhere(floats, Integer(2, true, 4, 0), 1.0f, 0x7FFFFFFF);
  ExpectEverywhere(floats, Integer(2, true, 4, 0), -1.0f, -0x7FFFFFFF - 1);
}

TEST(Rounding, LongIntegersLoseTheirLowestBits) {
  const Format fixed824(44100, Format::kFixed824, 2, true);
  const Format int32 = Integer(2, true, 4, 0);
  const Format int16 = Integer(2, true, 2, 0);
  // A 16-bit step is 512 units of 8.24, so 256 is a half. Halves go up: 256 becomes 1 and -256
  // becomes 0, but -257 becomes -1.
  const std::pair<SInt32, SInt16> kFrom824[] = {
      {255, 0}, {256, 1}, {-256, 0}, {-257, -1}, {1 << 24, 32767}, {-(1 << 24), -32768}, {1 << 26, 32767}};
  for (const auto& [value, expected] : kFrom824) ExpectEverywhere(fixed824, int16, value, expected);
  // Here a 16-bit step is 65536 units and the half is 0x8000, which again goes up on both sides of
  // zero.
  const std::pair<SInt32, SInt16> kFrom32[] = {
      {0x7FFFFFFF, 32767}, {0x8000, 1}, {0x7FFF, 0}, {-0x8000, 0}, {-0x7FFFFFFF - 1, -32768}};
  for (const auto& [value, expected] : kFrom32) ExpectEverywhere(int32, int16, value, expected);
  // Above full scale there is room in the one, but not in the other. The lowest bits stay empty.
  ExpectEverywhere(fixed824, int32, SInt32{1 << 24}, 0x7FFFFF80);
  // 8.24 moves up by 7 bits to fill 32. The highest result is therefore 0xFFFFFF << 7, or
  // 0x7FFFFF80, while the lower end is reached exactly.
  ExpectEverywhere(fixed824, int32, SInt32{-(3 << 24)}, -0x7FFFFFFF - 1);
}

}  // namespace
