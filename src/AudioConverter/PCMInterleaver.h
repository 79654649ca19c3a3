#pragma once

#include <memory>

#include "AudioConverter/CBRConverter.h"
#include "kernels/VectorKernels.h"

/// Joins two separate channels into interleaved stereo and converts the samples in the same pass.
class PCMInterleaver : public CBRConverter {
 public:
  PCMInterleaver(const StreamDescPair& formats, VectorKernels::Interleave kernel)
      : CBRConverter(formats), mKernel(kernel) {}

  const char* ConverterName() const override { return "PCMInterleaver"; }

 private:
  void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) override {
    mKernel(input.buffers[0].data, input.buffers[1].data, output.buffers[0].data, frames);
  }

  VectorKernels::Interleave mKernel;
};

/// The way back.
class PCMDeinterleaver : public CBRConverter {
 public:
  PCMDeinterleaver(const StreamDescPair& formats, VectorKernels::Deinterleave kernel)
      : CBRConverter(formats), mKernel(kernel) {}

  const char* ConverterName() const override { return "PCMDeinterleaver"; }

 private:
  void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) override {
    mKernel(input.buffers[0].data, output.buffers[0].data, output.buffers[1].data, frames);
  }

  VectorKernels::Deinterleave mKernel;
};

/// One of the two, when a single pass leads from one stereo format to the other; else null.
std::unique_ptr<CBRConverter> PCMBlitter_CreateConvertingReinterleaver(const StreamDescPair& formats);
