/*
 * Does saturating arithmetic on 16-bit numbers with 15 bits after the point, and resamples such
 * signals with tables of filter rows. Sums and products of arrays hand a rule for one index to
 * Run. The resamplers choose steps and stride for Resample, which does one channel at a time. Only
 * the phase is handed back through ioPhase, so the caller must move the history on before the next
 * call.
 */
#include "kernels/Q15Kernels.h"

#include "platform/InPlaceLoop.h"
#include "platform/Saturate.h"

namespace {

// Only -32768 times -32768 needs the clip: it gives 32768, which is held at 32767. The shift
// rounds down, so -1 times 1 is -1.
SInt16 Product(SInt16 a, SInt16 b) { return ClipTo<SInt16>(SInt32{a} * b >> 15); }

template <class Operation>
void Run(SInt16* result, UInt32 count, Operation operation) {
  // Each element is computed before it is written, so an input read at the same index may be the
  // result array itself.
  IN_PLACE_LOOP
  for (size_t i = 0; i < count; ++i) result[i] = operation(i);
}

// One input sample is divided into phases parts, each with its own table row. The fraction counts
// such parts and must not exceed phases, since Resample carries at most once per output.
struct Steps {
  UInt32 phases;
  UInt32 integer;
  UInt32 fraction;
};

/// One output channel. The samples that a row is for lie a number of samples apart.
template <UInt32 kChannels>
void Resample(const SInt16* history, const SInt16* table, UInt32 taps, SInt16* output, UInt32 count,
              UInt32 outputStride, const Steps& steps, UInt32& ioPhase) {
  UInt32 phase = ioPhase;
  for (UInt32 i = 0; i < count; ++i) {
    const SInt16* row = table + size_t{phase} * taps;
    SInt32 sum = 0;
    // The sum has 32 bits. It can't overflow while the absolute coefficients of a row add up to
    // less than 65536.
    for (UInt32 tap = 0; tap < taps; ++tap) sum += history[tap * kChannels] * row[tap];
    output[size_t{i} * outputStride] = ClipTo<SInt16>(sum >> 15);

    phase += steps.fraction;
    // With 3 phases and a fraction of 2, the phases run 0, 2, 1 and back to 0, and the history
    // moves on by 0, 1 and 1: three outputs for two inputs.
    const UInt32 carry = phase >= steps.phases ? 1 : 0;
    phase -= carry * steps.phases;
    history += size_t{steps.integer + carry} * kChannels;
  }
  ioPhase = phase;
}

}  // namespace

void VADD_Q15_ARM(const SInt16* a, const SInt16* b, SInt16* result, UInt32 count) {
  Run(result, count, [=](size_t i) { return ClipTo<SInt16>(a[i] + b[i]); });
}
void VSUB_Q15_ARM(const SInt16* a, const SInt16* b, SInt16* result, UInt32 count) {
  Run(result, count, [=](size_t i) { return ClipTo<SInt16>(a[i] - b[i]); });
}
void VMUL_Q15_ARM(const SInt16* a, const SInt16* b, SInt16* result, UInt32 count) {
  Run(result, count, [=](size_t i) { return Product(a[i], b[i]); });
}
void VMULR_Q15_ARM(const SInt16* a, const SInt16* b, SInt16* result, UInt32 count) {
  // Here b points at the partner of a[0] and is read backwards: a count of 4 reads b[0] down to
  // b[-3].
  Run(result, count, [=](size_t i) { return Product(a[i], b[-static_cast<ptrdiff_t>(i)]); });
}
void VMA_Q15_ARM(const SInt16* a, const SInt16* b, const SInt16* c, SInt16* result, UInt32 count) {
  // The product is clipped before c is added: -32768 times -32768 with c at -1 gives 32766, not
  // 32767.
  Run(result, count, [=](size_t i) { return ClipTo<SInt16>(Product(a[i], b[i]) + c[i]); });
}
void VSMUL_Q15_ARM(const SInt16* a, SInt16 scalar, SInt16* result, UInt32 count) {
  Run(result, count, [=](size_t i) { return Product(a[i], scalar); });
}

void SVESQ_Q15_ARM(const SInt16* a, UInt32 count, SInt32* result, SInt32 shift) {
  // Whole blocks go in pairs, what is left goes singly.
  const UInt32 paired = count - count % 12;
  SInt64 sum = 0;
  // The shift must be at least 1. Pairs are added before shifting and so keep bits that single
  // squares lose: with shift 2, two ones give 1 here but 0 in the loop below. Changing the block
  // size would change results.
  for (UInt32 i = 0; i < paired; i += 2) sum += (SInt64{a[i]} * a[i] + SInt64{a[i + 1]} * a[i + 1]) >> (shift - 1);
  for (UInt32 i = paired; i < count; ++i) sum += SInt64{a[i]} * a[i] >> (shift - 1);
  *result = ClipTo<SInt32>(sum);
}

void MonoStereoInterleaveAccumulate_Q15_ARM(const SInt16* mono, SInt16* stereo, SInt32 frames) {
  for (SInt32 i = 0; i < frames; ++i) {
    stereo[2 * i] = ClipTo<SInt16>(stereo[2 * i] + mono[i]);
    stereo[2 * i + 1] = ClipTo<SInt16>(stereo[2 * i + 1] + mono[i]);
  }
}

void Mono8CoefsUpsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                 UInt32 outputStride, UInt32 phases, UInt32 step, UInt32* ioPhase) {
  Resample<1>(history, table, 8, output, count, outputStride, {phases, 0, step}, *ioPhase);
}

void Mono8CoefsIntUpsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                    UInt32 outputStride, UInt32 phases, UInt32* ioPhase) {
  // A step of 1 visits every row in turn, so each input sample yields as many outputs as there are
  // phases.
  Resample<1>(history, table, 8, output, count, outputStride, {phases, 0, 1}, *ioPhase);
}

void MonoNCoefsUpsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                 UInt32 outputStride, UInt32 phases, UInt32 step, UInt32 taps, UInt32* ioPhase) {
  Resample<1>(history, table, taps, output, count, outputStride, {phases, 0, step}, *ioPhase);
}

void Stereo8CoefsUpsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                   UInt32 phases, UInt32 step, UInt32* ioPhase) {
  // Both channels must start from the same phase, so the left one runs on a copy and only the
  // right one updates the caller's.
  UInt32 leftPhase = *ioPhase;
  Resample<2>(history, table, 8, output, count, 2, {phases, 0, step}, leftPhase);
  Resample<2>(history + 1, table, 8, output + 1, count, 2, {phases, 0, step}, *ioPhase);
}

void Mono8CoefsDownsampler_Q15_ARM(const SInt16* history, const SInt16* table, SInt16* output, UInt32 count,
                                   UInt32 phases, UInt32 integerStep, UInt32 fractionalStep, UInt32* ioPhase) {
  // With 2 phases, an integer step of 1 and a fractional step of 1, the history moves by 1 and 2
  // in turn, or 1.5 samples per output.
  Resample<1>(history, table, 8, output, count, 1, {phases, integerStep, fractionalStep}, *ioPhase);
}
