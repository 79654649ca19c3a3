/*
 * Evaluates the small stack program by which a DLS bank limits a part to certain synthesizers.
 * Operations are read one after another, take their operands from the stack and push their result,
 * and the value on top at the end decides. Queries about the synthesizer are all answered with 0.
 */
#include "units/sampler/banks/DlsCondition.h"

#include <limits>
#include <vector>

namespace {

// The numbers count up from 1 as in the file, so the order must stay: kNot is 15 and kConstant 16.
enum Operation : UInt16 {
  kAnd = 1,
  kOr,
  kXor,
  kAdd,
  kSubtract,
  kMultiply,
  kDivide,
  kLogicalAnd,
  kLogicalOr,
  kLess,
  kLessOrEqual,
  kGreater,
  kGreaterOrEqual,
  kEqual,
  kNot,
  kConstant,
  kQuery,
  kQuerySupported,
};

/// Sums and products wrap around.
SInt32 Combine(UInt16 operation, SInt32 a, SInt32 b) {
  // Signed overflow in 32 bits is undefined in C++, while 64 bits hold any sum or product of two
  // such numbers.
  const auto wideA = SInt64{a}, wideB = SInt64{b};
  switch (operation) {
    case kAnd:
      return a & b;
    case kOr:
      return a | b;
    case kXor:
      return a ^ b;
    case kAdd:
      return static_cast<SInt32>(wideA + wideB);
    case kSubtract:
      return static_cast<SInt32>(wideA - wideB);
    case kMultiply:
      return static_cast<SInt32>(wideA * wideB);
    case kDivide:
      // Covers the two divisions that C++ leaves undefined: by zero, and the smallest number by
      // -1, whose result does not fit.
      return b == 0 || (a == std::numeric_limits<SInt32>::min() && b == -1) ? 0 : a / b;
    case kLogicalAnd:
      // True is -1, with all bits set, so the bitwise operations work on truth values too.
      return -(a && b);
    case kLogicalOr:
      return -(a || b);
    case kLess:
      return -(a < b);
    case kLessOrEqual:
      return -(a <= b);
    case kGreater:
      return -(a > b);
    case kGreaterOrEqual:
      return -(a >= b);
    case kEqual:
      return -(a == b);
    default:
      return 0;
  }
}

}  // namespace

bool IsConditionMet(ByteReader expression) {
  std::vector<SInt32> stack;
  const auto pop = [&] {
    // An operation with too few operands gets 0 for the others.
    if (stack.empty()) return 0;
    const SInt32 value = stack.back();
    stack.pop_back();
    return value;
  };
  // Operations take two bytes, so a single byte left at the end is ignored.
  while (expression.Remaining() > 1) {
    const UInt16 operation = expression.Le16();
    if (operation == kConstant) {
      stack.push_back(static_cast<SInt32>(expression.Le32()));
    } else if (operation == kQuery || operation == kQuerySupported) {
      constexpr size_t kQuerySize = 16;
      expression.Skip(kQuerySize);
      stack.push_back(0);  // no query is known here
    } else if (operation == kNot) {
      stack.push_back(-(pop() == 0));
    } else {
      // The value pushed last is the left operand: 2, then 10, then a division gives 10 / 2 = 5.
      const SInt32 a = pop(), b = pop();
      stack.push_back(Combine(operation, a, b));
    }
  }
  // An empty expression leaves nothing on the stack and so counts as not met.
  return pop() != 0;
}
