/*
 * Instantiates LoopOf for SInt16 sources with SInt16 and SInt32 targets once per Highway target,
 * and Find returns the pair that was built for the running processor.
 */
#include "kernels/MixLoopsFromInt16.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "kernels/MixLoopsFromInt16.cpp"
#include <hwy/foreach_target.h>

#include "kernels/MixLoops-inl.h"

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

MixLoopsFromInt16 MakeLoops() { return {LoopOf<SInt16, SInt16>(), LoopOf<SInt16, SInt32>()}; }

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
HWY_EXPORT(MakeLoops);
}

MixLoopsFromInt16 MixLoopsFromInt16::Find() { return HWY_DYNAMIC_DISPATCH(MakeLoops)(); }

#endif
