/*
 * Builds the four rows of integer conversions that start from 8-bit and 16-bit layouts once per
 * Highway target, and FromNarrow returns those for the running processor.
 */
#include "kernels/PCMIntegers.h"

#undef HWY_TARGET_INCLUDE
#define HWY_TARGET_INCLUDE "kernels/PCMIntegersFromNarrow.cpp"
#include <hwy/foreach_target.h>

#include "kernels/PCMLoops-inl.h"

HWY_BEFORE_NAMESPACE();
namespace HWY_NAMESPACE {
namespace {

PCMIntegers::Rows MakeRows() { return RowsFrom<PCMUInt8, PCMSInt8, PCMSInt16Native, PCMSInt16Swap>(); }

}  // namespace
}  // namespace HWY_NAMESPACE
HWY_AFTER_NAMESPACE();

#if HWY_ONCE

namespace {
HWY_EXPORT(MakeRows);
}

PCMIntegers::Rows PCMIntegers::FromNarrow() { return HWY_DYNAMIC_DISPATCH(MakeRows)(); }

#endif
