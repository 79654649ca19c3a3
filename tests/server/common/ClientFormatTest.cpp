/*
 * Checks which stream formats CheckClientFormat lets through and which it refuses with the status
 * given in its rules. The table takes four good formats, changes each a little and names the rules
 * that apply. Open rules permit a zero in a field that the client may leave to others, but they do
 * not lift the limits for other values.
 */
#include "server/common/ClientFormat.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using Format = HvStreamBasicDescription;

constexpr OSStatus kRefusal = 1234;

OSStatus Check(const Format& format, ClientFormatRules rules) {
  // A status of the test's own shows that the refusal comes from the rules that were passed in.
  rules.refusal = kRefusal;
  return CatchStatus(-1, -1, [&] {
    CheckClientFormat(format, rules);
    return kNoError;
  });
}

/// Good formats, and what makes them bad ones.
TEST(ClientFormat, CostsNoMoreThanSoundDoes) {
  constexpr ClientFormatRules kStrict{}, kAnyRate{.rateMayBeOpen = true}, kAnyChannels{.channelsMayBeOpen = true},
      kAnySamples{.samplesMayBeOpen = true};
  const Format stereo(44100, Format::kInt16, 2, true);
  // Has 64 channels, the most that the table sees accepted; 65 are refused further down.
  const Format apart(192000, Format::kFloat32, 64, false);
  // Samples of 24 bits in 4 bytes each, hence 8 bytes for a frame of two channels.
  const Format padded(48000, kFormatID_LinearPCM, 8, 1, 8, 2, 24, 4);
  // Zero sizes are right for coded packets, whose length varies.
  const Format packets(44100, kFormatID_AAC, 0, 1024, 0, 2, 0, 0);
  // Limits are tested from both sides: a rate of 2,999,999 passes and 3,000,000 does not, even
  // where the rate may be open. Sizes must also fit together: 5 bytes for two channels leave 2.5
  // for a sample, and 24 bits do not fit into the 2 bytes that a stereo sample has.
  const struct {
    const char* name;
    Format format;
    void (*change)(Format&);
    ClientFormatRules rules;
    bool isGood;
  } kCases[] = {
      {"samples", stereo, [](Format&) {}, kStrict, true},
      {"channels apart", apart, [](Format&) {}, kStrict, true},
      {"padded samples", padded, [](Format&) {}, kStrict, true},
      {"packets", packets, [](Format&) {}, kStrict, true},
      {"the fastest", stereo, [](Format& format) { format.sampleRate = 2'999'999; }, kStrict, true},
      {"too fast", stereo, [](Format& format) { format.sampleRate = 3'000'000; }, kAnyRate, false},
      {"no rate at all", packets, [](Format& format) { format.sampleRate = 0; }, kStrict, false},
      {"the device's rate", packets, [](Format& format) { format.sampleRate = 0; }, kAnyRate, true},
      {"next to no rate", packets, [](Format& format) { format.sampleRate = 1e-9; }, kAnyRate, false},
      {"no number", packets, [](Format& format) { format.sampleRate = NAN; }, kAnyRate, false},
      {"too many channels", packets, [](Format& format) { format.channelsPerFrame = 65; }, kAnyChannels, false},
      {"no channels", packets, [](Format& format) { format.channelsPerFrame = 0; }, kStrict, false},
      {"the codec's channels", packets, [](Format& format) { format.channelsPerFrame = 0; }, kAnyChannels, true},
      {"samples of no channel", stereo, [](Format& format) { format.channelsPerFrame = 0; }, kAnyChannels, false},
      {"endless packets", packets, [](Format& format) { format.framesPerPacket = 1 << 30; }, kStrict, false},
      {"huge packets", packets, [](Format& format) { format.bytesPerPacket = 1 << 30; }, kStrict, false},
      {"huge frames", packets, [](Format& format) { format.bytesPerFrame = 1 << 20; }, kStrict, false},
      {"huge samples", stereo, [](Format& format) { format.bytesPerFrame = format.bytesPerPacket = 1 << 20; },
       kAnySamples, false},
      {"samples too small", stereo, [](Format& format) { format.bitsPerChannel = 24; }, kStrict, false},
      {"half a sample", stereo, [](Format& format) { format.bytesPerFrame = format.bytesPerPacket = 5; }, kStrict,
       false},
      {"packets of samples", stereo, [](Format& format) { format.framesPerPacket = 2; }, kStrict, false},
      {"no size", stereo, [](Format& format) { format.bytesPerFrame = format.bytesPerPacket = 0; }, kStrict, false},
      {"the recorder's size", stereo, [](Format& format) { format.bytesPerFrame = format.bytesPerPacket = 0; },
       kAnySamples, true},
  };
  for (const auto& [name, good, change, rules, isGood] : kCases) {
    // Changes go into a copy, as the cases share their good formats.
    Format format = good;
    change(format);
    EXPECT_EQ(Check(format, rules), isGood ? kNoError : kRefusal) << name;
  }
}

}  // namespace
