#pragma once

#include <utility>

#include "units/sampler/voice/ControlSource.h"

/// Lets a source move something in a voice. It works anew only when its source has changed.
class Connection {
 public:
  enum Curve : UInt8 { kLinear, kConcave, kConvex, kSwitch };
  struct Shape {
    Float32 scale = 0;  // in the unit of what it moves
    Curve curve = kLinear;
    bool isInverse = false;
    bool isBipolar = false;  // from -1 to 1, not from 0
  };

  /// What the connection gives, and what a second source, if there is one, leaves of it.
  Connection(const ControlSource& source, const ControlSource* control, const Shape& shape, UInt16 input)
      : mSource(&source), mControl(control), mShape(shape), mInput(input), mCurved(Transform(source)), mLast(source) {}

  /// What it moves, as a number of the voice's.
  UInt16 Input() const { return mInput; }
  void SetInput(UInt16 input) { mInput = input; }

  Float32 Get() {
    const Float32 value = mSource->load(std::memory_order_relaxed);
    if (value != mLast) {
      mLast = value;
      mCurved = Transform(value);
    }
    Float32 result = mShape.scale * mCurved;
    if (mControl) result *= mControl->load(std::memory_order_relaxed);
    if (mModulation != 1) result *= std::exchange(mModulation, 1.0f);
    return result;
  }
  /// For a connection that moves this one: holds for the next value.
  void Modulate(Float32 factor) { mModulation *= factor; }

 private:
  Float32 Transform(Float32 value) const;

  const ControlSource* mSource;
  const ControlSource* mControl;
  Shape mShape;
  UInt16 mInput;
  Float32 mCurved;
  Float32 mLast;
  Float32 mModulation = 1;
};
