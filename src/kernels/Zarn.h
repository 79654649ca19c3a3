#pragma once

#include <cstddef>

#include "Sonorix/SonorixBase.h"

// The platform's routines on runs of floats. Each run has a stride, in samples; scalars are passed by pointer. The
// result may take the place of an operand.

/// result = a + b
void Zarn_vadd(const Float32* a, ptrdiff_t strideA, const Float32* b, ptrdiff_t strideB, Float32* result,
               ptrdiff_t strideResult, size_t count);
/// result = a * scalar
void Zarn_vsmul(const Float32* a, ptrdiff_t strideA, const Float32* scalar, Float32* result, ptrdiff_t strideResult,
                size_t count);
/// result = a * scalar + b
void Zarn_vsma(const Float32* a, ptrdiff_t strideA, const Float32* scalar, const Float32* b, ptrdiff_t strideB,
               Float32* result, ptrdiff_t strideResult, size_t count);
/// result = (a + b) * scalar
void Zarn_vasm(const Float32* a, ptrdiff_t strideA, const Float32* b, ptrdiff_t strideB, const Float32* scalar,
               Float32* result, ptrdiff_t strideResult, size_t count);
/// result = the sum of all a * b
void Zarn_dotpr(const Float32* a, ptrdiff_t strideA, const Float32* b, ptrdiff_t strideB, Float32* result,
                size_t count);
/// result = the sum of all a
void Zarn_sve(const Float32* a, ptrdiff_t strideA, Float32* result, size_t count);
