/*
 * Checks the levels that come out when a converter mixes channels down or up, or leaves them where
 * they are. Mix fills nine equal frames, converts them with the downmix property on, and returns
 * the last output frame, one value for each channel. The tests compare that frame with the levels
 * they expect.
 */
#include <gmock/gmock.h>

#include <cstring>

#include "Converter.h"

namespace {

using testing::ElementsAre;
using testing::FloatNear;

constexpr UInt32 kBitmap51 = 0x3F;  // left, right, centre, low effects, left and right surround

/// What one frame becomes when channels are mixed. An input layout of 0 is not set.
std::vector<Float32> Mix(const std::vector<Float32>& frame, UInt32 outputs, bool interleaved,
                         AudioChannelLayout layout = {}) {
  const Format source(44100, Format::kFloat32, static_cast<UInt32>(frame.size()), interleaved);
  // The output has the other arrangement than the input, so the mixing is tested together with the
  // change from interleaved to split or back.
  const Format destination(44100, Format::kFloat32, outputs, !interleaved);
  Converter converter(source, destination);
  const UInt32 on = 1;
  EXPECT_EQ(AudioConverterSetProperty(converter, kConverterProperty_Downmix, sizeof on, &on), 0);
  if (layout.layoutTag != 0) {
    EXPECT_EQ(AudioConverterSetProperty(converter, kConverterProperty_InputChannelLayout, sizeof layout, &layout), 0);
  }

  constexpr UInt32 kFrames = 9;
  Audio input(source, kFrames);
  for (UInt32 i = 0; i < kFrames * frame.size(); ++i) {
    // Split input holds its channels one after another: with nine frames, i = 10 is frame 1 of
    // channel 1.
    const UInt32 channel = interleaved ? i % frame.size() : i / kFrames;
    Bytes& run = input.runs[interleaved ? 0 : channel];
    std::memcpy(&run[(interleaved ? i : i % kFrames) * sizeof(Float32)], &frame[channel], sizeof(Float32));
  }
  Converter::Input reader = Reader(input);
  Audio output(destination);
  EXPECT_EQ(converter.Fill(reader, kFrames, output), 0);

  std::vector<Float32> last(outputs);
  for (UInt32 channel = 0; channel < outputs; ++channel) {
    const Bytes& run = output.runs[destination.IsInterleaved() ? 0 : channel];
    // Where this channel's last sample ends. Two interleaved channels make a run of 72 bytes;
    // channel 0 ends at 68, so its sample is read at 64.
    const size_t end =
        destination.IsInterleaved() ? run.size() - (outputs - channel - 1) * sizeof(Float32) : run.size();
    std::memcpy(&last[channel], &run[end - sizeof(Float32)], sizeof(Float32));
  }
  return last;
}

TEST(ChannelMixer, KeepsTheLoudestOutputWithinFullScale) {
  for (const bool interleaved : {true, false}) {
    EXPECT_THAT(Mix({0.5f}, 2, interleaved), ElementsAre(0.5f, 0.5f));
    // Two inputs weigh half each: 0.5 + 0.25 = 0.75.
    EXPECT_THAT(Mix({1, 0.5f}, 1, false), ElementsAre(FloatNear(0.75f, 1e-6f)));

    const AudioChannelLayout surround{kChannelLayoutTag_UseBitmap, kBitmap51};
    EXPECT_THAT(Mix({1, 1, 1, 1, 1, 1}, 2, interleaved, surround),
                ElementsAre(FloatNear(1, 1e-6f), FloatNear(1, 1e-6f)));
    // A left input alone must be heard on the left and leave nothing at all on the right.
    const std::vector<Float32> left = Mix({1, 0, 0, 0, 0, 0}, 2, interleaved, surround);
    EXPECT_GT(left[0], 0.3f);
    EXPECT_EQ(left[1], 0);
  }
}

TEST(ChannelMixer, LeavesChannelsInPlaceWhereNoRuleMixesThem) {
  const AudioChannelLayout discrete{kChannelLayoutTag_DiscreteInOrder | 4};
  EXPECT_THAT(Mix({0.1f, 0.2f, 0.3f, 0.4f}, 2, true, discrete), ElementsAre(0.1f, 0.2f));
}

}  // namespace
