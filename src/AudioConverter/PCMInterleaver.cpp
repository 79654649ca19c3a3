/*
 * Chooses a converter that goes between interleaved and separate stereo and changes the sample
 * format in the same pass. The format pair is looked up in a table, and the kernel found there
 * goes to a PCMInterleaver or PCMDeinterleaver. Null means that no single pass fits.
 */
#include "AudioConverter/PCMInterleaver.h"

namespace {

using Common = HvStreamBasicDescription::CommonPCMFormat;

// Holds pointers to members, so the table can be constexpr while the kernels are read from
// VectorKernels::Get() at run time. Null marks a direction without a kernel.
struct Row {
  Common from;
  Common to;
  VectorKernels::Interleave VectorKernels::*interleave;
  VectorKernels::Deinterleave VectorKernels::*deinterleave;
};
constexpr Row kRows[] = {
    {Common::kInt16, Common::kFixed824, nullptr, &VectorKernels::int16ToSplitInt824},
    {Common::kInt16, Common::kFloat32, nullptr, &VectorKernels::int16ToSplitFloat32},
    {Common::kFixed824, Common::kFloat32, nullptr, &VectorKernels::int824ToSplitFloat32},
    {Common::kFixed824, Common::kInt16, &VectorKernels::splitInt824ToInt16, nullptr},
    {Common::kFloat32, Common::kInt16, &VectorKernels::splitFloat32ToInt16, nullptr},
    {Common::kFloat32, Common::kFixed824, &VectorKernels::splitFloat32ToInt824, nullptr},
};

}  // namespace

std::unique_ptr<CBRConverter> PCMBlitter_CreateConvertingReinterleaver(const StreamDescPair& formats) {
  Common from;
  Common to;
  const HvStreamBasicDescription& source = formats.source;
  const HvStreamBasicDescription& destination = formats.destination;
  if (source.channelsPerFrame != 2 || destination.channelsPerFrame != 2 ||
      source.IsInterleaved() == destination.IsInterleaved() || !source.IdentifyCommonPCMFormat(from) ||
      !destination.IdentifyCommonPCMFormat(to)) {
    return nullptr;
  }
  const VectorKernels& kernels = VectorKernels::Get();
  for (const Row& row : kRows) {
    if (row.from != from || row.to != to) continue;
    // Int16 to Float32, for example, has only a deinterleaving kernel, so an interleaved
    // destination ends in null.
    if (destination.IsInterleaved() && row.interleave) {
      return std::make_unique<PCMInterleaver>(formats, kernels.*row.interleave);
    }
    if (!destination.IsInterleaved() && row.deinterleave) {
      return std::make_unique<PCMDeinterleaver>(formats, kernels.*row.deinterleave);
    }
  }
  return nullptr;
}
