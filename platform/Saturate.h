#pragma once

#include <cmath>
#include <limits>
#include <type_traits>

/// A floating-point value as an integer: truncated toward zero, held at the ends of the range, and 0 for
/// not-a-number. Plain casts are undefined out of range.
template <class Integer, class Real>
constexpr Integer SaturateTo(Real value) {
  static_assert(std::is_integral_v<Integer> && std::is_floating_point_v<Real>);
  constexpr auto kLowest = std::numeric_limits<Integer>::min();
  constexpr auto kHighest = std::numeric_limits<Integer>::max();
  // The upper bound may round up to a power of two, which is already out of range: hence >=.
  if (value >= static_cast<Real>(kHighest)) return kHighest;
  if (value <= static_cast<Real>(kLowest)) return kLowest;
  return value == value ? static_cast<Integer>(value) : Integer{0};
}

/// An integer held at the ends of a narrower type's range.
template <class Narrow, class Wide>
constexpr Narrow ClipTo(Wide value) {
  static_assert(std::is_integral_v<Narrow> && std::is_integral_v<Wide> && std::is_signed_v<Wide>);
  constexpr auto kLowest = std::numeric_limits<Narrow>::min();
  constexpr auto kHighest = std::numeric_limits<Narrow>::max();
  return value < static_cast<Wide>(kLowest)    ? kLowest
         : value > static_cast<Wide>(kHighest) ? kHighest
                                               : static_cast<Narrow>(value);
}
