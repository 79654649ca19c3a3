#include "kernels/Zarn.h"

#include "platform/InPlaceLoop.h"

namespace {

/// Without gaps between the samples the compiler makes vectors of them.
template <class Operation>
void Run(const Float32* a, ptrdiff_t strideA, const Float32* b, ptrdiff_t strideB, Float32* result,
         ptrdiff_t strideResult, size_t count, Operation operation) {
  if (strideA == 1 && strideB == 1 && strideResult == 1) {
    IN_PLACE_LOOP
    for (size_t i = 0; i < count; ++i) result[i] = operation(a[i], b[i]);
  } else {
    for (; count != 0; --count, a += strideA, b += strideB, result += strideResult) *result = operation(*a, *b);
  }
}

template <class Value>
Float32 Sum(size_t count, Value value) {
  // Sums that do not wait for one another.
  constexpr size_t kSums = 16;
  Float32 sums[kSums] = {};
  size_t i = 0;
  for (; i + kSums <= count; i += kSums) {
    for (size_t j = 0; j < kSums; ++j) sums[j] += value(i + j);
  }
  Float32 sum = 0;
  for (; i < count; ++i) sum += value(i);
  for (const Float32 each : sums) sum += each;
  return sum;
}

}  // namespace

void Zarn_vadd(const Float32* a, ptrdiff_t strideA, const Float32* b, ptrdiff_t strideB, Float32* result,
               ptrdiff_t strideResult, size_t count) {
  Run(a, strideA, b, strideB, result, strideResult, count, [](Float32 x, Float32 y) { return x + y; });
}

void Zarn_vsmul(const Float32* a, ptrdiff_t strideA, const Float32* scalar, Float32* result, ptrdiff_t strideResult,
                size_t count) {
  Run(a, strideA, a, strideA, result, strideResult, count, [s = *scalar](Float32 x, Float32) { return x * s; });
}

void Zarn_vsma(const Float32* a, ptrdiff_t strideA, const Float32* scalar, const Float32* b, ptrdiff_t strideB,
               Float32* result, ptrdiff_t strideResult, size_t count) {
  Run(a, strideA, b, strideB, result, strideResult, count, [s = *scalar](Float32 x, Float32 y) { return x * s + y; });
}

void Zarn_vasm(const Float32* a, ptrdiff_t strideA, const Float32* b, ptrdiff_t strideB, const Float32* scalar,
               Float32* result, ptrdiff_t strideResult, size_t count) {
  Run(a, strideA, b, strideB, result, strideResult, count, [s = *scalar](Float32 x, Float32 y) { return (x + y) * s; });
}

void Zarn_dotpr(const Float32* a, ptrdiff_t strideA, const Float32* b, ptrdiff_t strideB, Float32* result,
                size_t count) {
  const bool isDense = strideA == 1 && strideB == 1;
  *result = isDense ? Sum(count, [=](size_t i) { return a[i] * b[i]; })
                    : Sum(count, [=](size_t i) { return a[i * strideA] * b[i * strideB]; });
}

void Zarn_sve(const Float32* a, ptrdiff_t strideA, Float32* result, size_t count) {
  *result =
      strideA == 1 ? Sum(count, [=](size_t i) { return a[i]; }) : Sum(count, [=](size_t i) { return a[i * strideA]; });
}
