#pragma once

#include "Sonorix/SonorixBase.h"

// Arithmetic on 16-bit fixed-point numbers with 15 bits of fraction: 32768 would be 1. Results are held at the ends of
// the range. A result may take the place of an operand.

/// result = a + b
void VADD_Q15_ARM(const SInt16* a, const SInt16* b, SInt16* result, UInt32 count);
/// result = a - b
void VSUB_Q15_ARM(const SInt16* a, const SInt16* b, SInt16* result, UInt32 count);
/// result = a * b
void VMUL_Q15_ARM(const SInt16* a, const SInt16* b, SInt16* result, UInt32 count);
/// The same with b read backwards, from the number that it points at.
void VMULR_Q15_ARM(const SInt16* a, const SInt16* b, SInt16* result, UInt32 count);
/// result = a * b + c
void VMA_Q15_ARM(const SInt16* a, const SInt16* b, const SInt16* c, SInt16* result, UInt32 count);
/// result = a * scalar
void VSMUL_Q15_ARM(const SInt16* a, SInt16 scalar, SInt16* result, UInt32 count);
/// The sum of the squares as integers, each pair shifted down by one less than the shift, which is at least 1.
void SVESQ_Q15_ARM(const SInt16* a, UInt32 count, SInt32* result, SInt32 shift);

/// Adds a mono signal to both channels of interleaved stereo. Nothing for a count below 1.
void MonoStereoInterleaveAccumulate_Q15_ARM(const SInt16* mono, SInt16* stereo, SInt32 frames);

// Changes of sample rate. The table has a row of taps for each phase, the places of an output frame between two input
// frames. A stream starts at the row that the phase says, and leaves there where it goes on. The step counts in phases
// and is less than one input frame.

void Mono8CoefsUpsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                 UInt32 outputStride, UInt32 phases, UInt32 step, UInt32* ioPhase);
/// From row to row.
void Mono8CoefsIntUpsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                    UInt32 outputStride, UInt32 phases, UInt32* ioPhase);
/// The taps are a multiple of 4.
void MonoNCoefsUpsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                 UInt32 outputStride, UInt32 phases, UInt32 step, UInt32 taps, UInt32* ioPhase);
/// Interleaved stereo on both sides.
void Stereo8CoefsUpsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                   UInt32 phases, UInt32 step, UInt32* ioPhase);
/// Whole input frames go to the step before the rest of it.
void Mono8CoefsDownsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                   UInt32 phases, UInt32 integerStep, UInt32 fractionalStep, UInt32* ioPhase);
