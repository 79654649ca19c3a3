#include "AudioConverter/resampler/SincKernel.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <numbers>
#include <tuple>
#include <utility>

#include "AudioConverter/resampler/ResamplerInitLocker.h"
#include "platform/threads/PerProcess.h"

namespace {

/// The longer the filter, the more of the bandwidth it keeps and the less it lets through beyond.
struct Design {
  UInt32 longest;
  Float64 attenuation;
  Float64 rollOff;
};
constexpr Design kDesigns[] = {
    {16, -80, 0.9},     {32, -90, 0.9},      {64, -100, 0.9},
    {96, -110, 0.9},    {128, -120, 0.91},   {256, -144, 0.948},
    {512, -160, 0.974}, {1024, -160, 0.985}, {UINT32_MAX, -160, 0.9927},
};

const Design& DesignFor(UInt32 length) {
  return *std::find_if(std::begin(kDesigns), std::end(kDesigns),
                       [length](const Design& design) { return length <= design.longest; });
}

/// The modified Bessel function of order 0, by the polynomials 9.8.1 and 9.8.2 of Abramowitz and Stegun.
Float64 BesselI0(Float64 x) {
  const auto polynomial = [](Float64 t, std::initializer_list<Float64> fromHighest) {
    Float64 sum = 0;
    for (const Float64 coefficient : fromHighest) sum = sum * t + coefficient;
    return sum;
  };
  if (x < 3.75) {
    const Float64 t = x / 3.75;
    return polynomial(t * t, {0.0045813, 0.0360768, 0.2659732, 1.2067492, 3.0899424, 3.5156229, 1});
  }
  return std::exp(x) / std::sqrt(x) *
         polynomial(3.75 / x, {0.00392377, -0.01647633, 0.02635537, -0.02057706, 0.00916281, -0.00157565, 0.00225319,
                               0.01328592, 0.39894228});
}

std::vector<Float32> KaiserWindow(UInt32 points, Float64 attenuation) {
  const Float64 beta = 0.1102 * (-attenuation - 8.7);
  const Float64 middle = std::max(1u, (points - 1) / 2);
  std::vector<Float32> window(points + 1);
  for (UInt32 i = 0; i < points; ++i) {
    const Float64 distance = (i - middle) / middle;
    window[i + 1] =
        static_cast<Float32>(BesselI0(beta * std::sqrt(std::max(0.0, 1 - distance * distance))) / BesselI0(beta));
  }
  return window;
}

}  // namespace

const std::vector<Float32>& GetKaiser(UInt32 points, Float64 attenuation) {
  struct WindowsMutex : std::mutex {};
  static auto& windows = *new std::map<std::pair<UInt32, Float64>, const std::vector<Float32>>;
  const std::lock_guard lock(PerProcess<WindowsMutex>());
  const auto found = windows.find({points, attenuation});
  if (found != windows.end()) return found->second;
  return windows.try_emplace({points, attenuation}, KaiserWindow(points, attenuation)).first->second;
}

SincKernel::SincKernel(Float64 cutoff, UInt32 length, UInt32 phases)
    : mLength(length), mPhases(phases), mRows(size_t{2 * phases} * length) {
  const UInt32 points = length * phases;
  const Design& design = DesignFor(length);
  const std::vector<Float32>& window = GetKaiser(points - 1, design.attenuation);
  const Float64 bandwidth = std::min(cutoff, 1.0) * design.rollOff;

  std::vector<Float32> prototype(points + 1);
  const Float64 step = std::numbers::pi / phases * bandwidth;
  for (UInt32 i = 1; i < points; ++i) {
    const Float64 x = (static_cast<Float64>(i) - points / 2) * step;
    prototype[i] = static_cast<Float32>(x == 0 ? bandwidth : window[i] * bandwidth * std::sin(x) / x);
  }
  Float32* row = mRows.data();
  for (UInt32 phase = 0; phase < phases; ++phase, row += 2 * length) {
    for (UInt32 tap = 0; tap < length; ++tap) {
      const Float32* point = &prototype[phases - phase + tap * phases];
      row[tap] = point[0];
      row[length + tap] = point[-1] - point[0];
    }
  }
}

std::shared_ptr<const SincKernel> SincKernel::Reference(Float64 cutoff, UInt32 length, UInt32 phases) {
  static auto& kernels = *new std::map<std::tuple<Float64, UInt32, UInt32>, std::weak_ptr<const SincKernel>>;
  const ResamplerInitLocker lock;
  std::weak_ptr<const SincKernel>& known = kernels[{cutoff, length, phases}];
  std::shared_ptr<const SincKernel> kernel = known.lock();
  if (!kernel) {
    std::erase_if(kernels, [&](const auto& entry) { return &entry.second != &known && entry.second.expired(); });
    kernel = std::make_shared<SincKernel>(cutoff, length, phases);
    known = kernel;
  }
  return kernel;
}
