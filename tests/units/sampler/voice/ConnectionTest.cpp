/*
 * Checks the value that a connection makes of its control source, which can be inverted, made
 * bipolar and bent by a curve before it is scaled. An optional control and the factors given to
 * Modulate multiply the result. Get follows later changes of the source and the control.
 */
#include "units/sampler/voice/Connection.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(ConnectionTest, CurvesBendTheValue) {
  // This is 40 / 96 * log10(2). The convex curve mirrors the concave one: 1 - concave(1 - value).
  constexpr Float32 kHalf = 0.12543f;  // of the concave curve
  // Bipolar comes before the curve: 0.25 becomes 2 * 0.25 - 1 = -0.5, whose magnitude is bent
  // while the sign stays.
  const struct {
    Connection::Shape shape;
    Float32 value, result;
  } cases[] = {
      {{.scale = 10}, 0.25f, 2.5f},
      {{.scale = 10, .isInverse = true}, 0.25f, 7.5f},
      {{.scale = 10, .isBipolar = true}, 0.25f, -5},
      {{.scale = 1, .curve = Connection::kConcave}, 0.5f, kHalf},
      {{.scale = 1, .curve = Connection::kConcave}, 1, 1},
      {{.scale = -96, .curve = Connection::kConcave, .isInverse = true}, 0, -96},
      {{.scale = 1, .curve = Connection::kConcave, .isBipolar = true}, 0.25f, -kHalf},
      {{.scale = 1, .curve = Connection::kConvex}, 0.5f, 1 - kHalf},
      {{.scale = 1, .curve = Connection::kConvex}, 0, 0},
      {{.scale = 1, .curve = Connection::kSwitch}, 0.49f, 0},
      {{.scale = 1, .curve = Connection::kSwitch}, 0.5f, 1},
      // Out of range.
      {{.scale = 1, .curve = Connection::kConcave}, 2, 1},
      {{.scale = 1, .curve = Connection::kConvex}, -1, 0},
  };
  for (const auto& [shape, value, result] : cases) {
    const ControlSource source{value};
    EXPECT_NEAR(Connection(source, nullptr, shape, 0).Get(), result, 1e-4)
        << "curve " << int{shape.curve} << " at " << value;
  }
}

TEST(ConnectionTest, ControlsAndOtherConnectionsScaleIt) {
  ControlSource source{1}, control{0.5f};
  Connection connection(source, &control, {.scale = 8}, 0);
  EXPECT_EQ(connection.Get(), 4);
  control = 0.25f;
  EXPECT_EQ(connection.Get(), 2);
  connection.Modulate(0.5f);
  connection.Modulate(0.5f);
  EXPECT_EQ(connection.Get(), 0.5f);
  source = 0.5f;
  // The factors of 0.5 counted for the previous Get only, so this is 0.5 * 0.25 * 8 = 1.
  EXPECT_EQ(connection.Get(), 1);
}

}  // namespace
