/*
 * Checks the noise that the converter adds when float samples become 16-bit integers. Convert
 * sends a constant level through a new converter with the algorithm on, so whatever varies in the
 * result comes from the dither. The tests then judge its mean, its correlation from frame to
 * frame, its spread and its behaviour at the limits; the last one covers the properties alone.
 */
#include <algorithm>
#include <cstring>
#include <numeric>

#include "Converter.h"
#include "utility/MediaServer.h"

namespace {

constexpr UInt32 kAlgorithm = 3;

/// Only the media server may dither.
class Dither : public testing::Test {
 protected:
  Dither() { gMediaServerProcessID = 1; }
  // The variable is global and would otherwise stay 1 for later tests in the same process.
  ~Dither() override { gMediaServerProcessID = -1; }

  // The size sent is that of Value, which is why callers write UInt32{8} and not a bare number.
  template <class Value>
  static OSStatus Set(AudioConverterRef converter, UInt32 propertyID, Value value) {
    return AudioConverterSetProperty(converter, propertyID, sizeof value, &value);
  }

  /// Frames of one value in both channels of a 16-bit output.
  static std::vector<SInt16> Convert(Float32 steps, UInt32 frames) {
    const Format source(44100, Format::kFloat32, 2, false);
    const Format destination(44100, Format::kInt16, 2, true);
    Converter converter(source, destination);
    EXPECT_EQ(Set(converter, kConverterProperty_DitherAlgorithm, kAlgorithm), 0);
    // One 16-bit step is 1/32768 in float, so 0.25 steps is a quarter of the smallest change the
    // output can show.
    const std::vector<Float32> samples(frames, steps / 32768);
    Audio input(source, frames);
    for (Bytes& run : input.runs) std::memcpy(run.data(), samples.data(), run.size());
    Converter::Input reader = Reader(input);
    Audio output(destination);
    EXPECT_EQ(converter.Fill(reader, frames, output), 0);
    std::vector<SInt16> result(output.runs[0].size() / 2);
    std::memcpy(result.data(), output.runs[0].data(), output.runs[0].size());
    return result;
  }
};

TEST_F(Dither, KeepsWhatIsSmallerThanAStepUnderHighNoise) {
  constexpr UInt32 kFrames = 4096 * 16;
  for (const Float32 steps : {0.0f, 0.25f, -100.4f}) {
    const std::vector<SInt16> output = Convert(steps, kFrames);
    ASSERT_EQ(output.size(), 2 * kFrames);
    const Float64 mean = std::accumulate(output.begin(), output.end(), 0.0) / output.size();
    // Plain rounding would turn 0.25 into 0 and -100.4 into -100 throughout. The mean comes this
    // close only if the noise carries the fraction.
    EXPECT_NEAR(mean, steps, 0.01);

    Float64 power = 0, neighbours = 0;
    // The channels alternate, so i - 2 is the same channel one frame earlier, and the loop starts
    // at 2. A ratio near -1 means that the error tends to change sign from frame to frame, which
    // puts the noise at high frequencies.
    for (size_t i = 2; i < output.size(); ++i) {
      power += (output[i] - mean) * (output[i] - mean);
      neighbours += (output[i] - mean) * (output[i - 2] - mean);
    }
    EXPECT_LT(neighbours / power, -0.8);
    const auto [lowest, highest] = std::minmax_element(output.begin(), output.end());
    EXPECT_LE(*highest - *lowest, 9);
  }
}

TEST_F(Dither, NeverWrapsAtFullScale) {
  // 4e6 steps are about 122 times full scale. 5000 stereo frames give 10000 samples, and the count
  // wants all of them on the limit, so the noise must not pull any back from it either.
  for (const auto& [steps, expected] : {std::pair{4e6f, 32767}, {1e9f, 32767}, {-4e6f, -32768}, {-1e9f, -32768}}) {
    const std::vector<SInt16> output = Convert(steps, 5000);
    EXPECT_EQ(std::count(output.begin(), output.end(), expected), 10000) << steps;
  }
}

TEST_F(Dither, ReportsItsBitDepthAndRefusesFewerBits) {
  Converter converter({44100, Format::kFloat32, 2, true}, {44100, Format::kInt16, 2, true});
  EXPECT_EQ(Set(converter, kConverterProperty_DitherAlgorithm, kAlgorithm), 0);
  EXPECT_EQ(Set(converter, kConverterProperty_DitherBitDepth, UInt32{25}), kConverterError_BadBitDepth);
  EXPECT_EQ(Set(converter, kConverterProperty_DitherBitDepth, UInt32{8}), 0);
  UInt32 bits;
  UInt32 size = sizeof bits;
  EXPECT_EQ(AudioConverterGetProperty(converter, kConverterProperty_DitherBitDepth, &size, &bits), 0);
  EXPECT_EQ(bits, 8u);
  EXPECT_EQ(Set(converter, kConverterProperty_DitherAlgorithm, UInt32{2}), kConverterError_OperationNotSupported);

  // With 8-bit output the converter refuses the same algorithm that the 16-bit output above
  // accepted.
  Converter toBytes({44100, Format::kInt16, 2, true},
                    {44100, kFormatID_LinearPCM, 2, 1, 2, 2, 8, kStreamFormat_Packed});
  EXPECT_EQ(Set(toBytes, kConverterProperty_DitherAlgorithm, kAlgorithm), kConverterError_OperationNotSupported);
}

}  // namespace
