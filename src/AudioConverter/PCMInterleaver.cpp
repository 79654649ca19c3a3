#include "AudioConverter/PCMInterleaver.h"

namespace {

using Common = HvStreamBasicDescription::CommonPCMFormat;

struct Row {
  Common from;
  Common to;
  StereoInterleaveKernel StereoKernels::*interleave;
  StereoDeinterleaveKernel StereoKernels::*deinterleave;
};
constexpr Row kRows[] = {
    {Common::kInt16, Common::kFixed824, nullptr, &StereoKernels::deinterleaveInt16ToInt824},
    {Common::kInt16, Common::kFloat32, nullptr, &StereoKernels::deinterleaveInt16ToFloat32},
    {Common::kFixed824, Common::kFloat32, nullptr, &StereoKernels::deinterleaveInt824ToFloat32},
    {Common::kFixed824, Common::kInt16, &StereoKernels::interleaveInt824ToInt16, nullptr},
    {Common::kFloat32, Common::kInt16, &StereoKernels::interleaveFloat32ToInt16, nullptr},
    {Common::kFloat32, Common::kFixed824, &StereoKernels::interleaveFloat32ToInt824, nullptr},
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
  const StereoKernels& kernels = StereoKernels::Get();
  for (const Row& row : kRows) {
    if (row.from != from || row.to != to) continue;
    if (destination.IsInterleaved() && row.interleave) {
      return std::make_unique<PCMInterleaver>(formats, kernels.*row.interleave);
    }
    if (!destination.IsInterleaved() && row.deinterleave) {
      return std::make_unique<PCMDeinterleaver>(formats, kernels.*row.deinterleave);
    }
  }
  return nullptr;
}
