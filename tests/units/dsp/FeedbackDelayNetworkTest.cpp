#include "units/dsp/FeedbackDelayNetwork.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <numeric>
#include <span>

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::Ge;

TEST(FeedbackDelayNetwork, HasLinesOfPrimeLengths) {
  for (const auto& [number, prime] : {std::pair{0u, 2u},
                                      {2, 2},
                                      {3, 3},
                                      {88, 89},
                                      {89, 89},
                                      {65521, 65521},
                                      {65522, 65537},
                                      {4294967280, 4294967291}}) {
    EXPECT_EQ(NextPrime(number), prime);
  }
  FeedbackDelayNetwork<SInt32> network;
  srandom(5);
  const long random = ::random();
  srandom(5);
  network.SetDelayTime(0.002f, 0.014f, 44100, 0);
  EXPECT_THAT(network.Lengths(),
              ElementsAre(89, 107, 113, 137, 157, 179, 191, 223, 257, 277, 331, 367, 431, 479, 547, 617));
  EXPECT_EQ(::random(), random) << "the application's own numbers";
}

/// The echoes of a click, on both sides.
template <class Sample>
std::array<std::vector<double>, 2> Echoes(FeedbackDelayNetwork<Sample>& network, UInt32 frames) {
  const double one = std::is_integral_v<Sample> ? 0x1p24 : 1;
  std::vector<Sample> input(frames), left(frames), right(frames);
  input[0] = static_cast<Sample>(one);
  network.Clear();
  if constexpr (std::is_integral_v<Sample>) {
    network.ProcessMonoInStereoMixOutAllWet(frames, input.data(), left.data(), right.data());
  } else {
    network.ProcessStereo(frames, input.data(), input.data(), left.data(), right.data());
  }
  const auto scale = [one](const std::vector<Sample>& samples) {
    std::vector<double> scaled(samples.begin(), samples.end());
    for (double& sample : scaled) sample /= one;
    return scaled;
  };
  return {scale(left), scale(right)};
}

double Decibels(std::span<const double> samples) {
  return 10 * std::log10(std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0));
}

template <class Sample>
class Reverberation : public testing::Test {};
using SampleTypes = testing::Types<Float32, SInt32>;
TYPED_TEST_SUITE(Reverberation, SampleTypes);

TYPED_TEST(Reverberation, FallsBy60Decibels) {
  constexpr UInt32 kRate = 32000;
  FeedbackDelayNetwork<TypeParam> network;
  network.SetDelayTime(0.005f, 0.03f, kRate, 7);
  for (const auto& [low, high] : {std::pair{0.8f, 0.8f}, {1.5f, 3.0f}, {0.8f, 0.6f}}) {
    SCOPED_TRACE(testing::Message() << low << " and " << high << " seconds");
    network.SetDecayTime(low, high);
    for (const std::vector<double>& echoes : Echoes(network, kRate)) {
      const UInt32 first = network.Lengths().front();
      EXPECT_THAT(std::vector(echoes.begin(), echoes.begin() + first), Each(0));
      EXPECT_NE(echoes[first], 0);
      // Sums of neighbours keep the lowest frequencies, differences the highest.
      const auto fall = [&](int sign) {
        std::vector<double> part(echoes);
        for (int pass = 0; pass < 16; ++pass) {
          for (size_t i = part.size() - 1; i > 0; --i) part[i] = (part[i] + sign * part[i - 1]) / 2;
        }
        const std::span all(part);
        return Decibels(all.subspan(kRate / 10, kRate / 5)) - Decibels(all.subspan(kRate / 2, kRate / 5));
      };
      EXPECT_NEAR(fall(1), 0.4 * 60 / low, 2);
      EXPECT_NEAR(fall(-1), 0.4 * 60 / std::min(low, high), 4);
    }
  }
}

TYPED_TEST(Reverberation, StaysInsideWhatMakesSense) {
  FeedbackDelayNetwork<TypeParam> network;
  constexpr Float32 kNaN = std::numeric_limits<Float32>::quiet_NaN(), kHuge = 1e30f;
  for (const auto& [minimum, maximum, low, high] :
       {std::array{0.0f, 0.0f, 0.0f, 0.0f}, {kNaN, kHuge, kNaN, kNaN}, {kHuge, -1.0f, kHuge, kHuge}}) {
    network.SetDelayTime(minimum, maximum, 48000, 1);
    network.SetDecayTime(low, high);
    EXPECT_THAT(network.Lengths(), Each(Ge(2u)));
    for (const auto& side : Echoes(network, 60000)) {
      for (const double sample : side) ASSERT_LE(std::abs(sample), 16);
    }
  }
}

}  // namespace
