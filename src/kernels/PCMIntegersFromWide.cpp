/*
 * Builds the four rows of integer conversions that start from 24-bit and 32-bit layouts once per
 * Highway target, and FromWide returns those for the running processor.
 */
#include "kernels/PCMIntegers.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "kernels/PCMIntegersFromWide.cpp"
#include <hwy/foreach_target.h>

#include "kernels/PCMLoops-inl.h"

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

PCMIntegers::Rows MakeRows() { return RowsFrom<PCMSInt24Native, PCMSInt24Swap, PCMSInt32Native, PCMSInt32Swap>(); }

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
HWY_EXPORT(MakeRows);
}

PCMIntegers::Rows PCMIntegers::FromWide() { return HWY_DYNAMIC_DISPATCH(MakeRows)(); }

#endif
