/*
 * Converts between 16-bit linear samples and the one-byte codes of A-law and mu-law. Decoding
 * looks each code up in a table built at compile time, while encoding computes each code from its
 * sample. The factory puts one such step into the chain and leaves rate, channels and the
 * application's sample format to linear-PCM steps. Those come before an encoder and behind a
 * decoder, so that they work on linear samples.
 */
#include "AudioConverter/NonlinearPCMConverter.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <memory>

#include "AudioConverter/AudioConverterChain.h"
#include "AudioConverter/PCMConverterFactory.h"
#include "Sonorix/AudioComponent.h"

namespace {

// A set top bit means a positive sample. Segments from 1 up have a hidden leading bit, and half a
// step is added to land in the middle of the interval: 0xFA turns into 0xAF, so segment 2 and step
// 240 give (240 + 264) << 1 = 1008.
constexpr SInt16 DecodeALaw(UInt8 code) {
  const int bits = code ^ 0x55;
  const int segment = bits >> 4 & 7;
  const int step = (bits & 15) * 16;
  const int magnitude = segment == 0 ? step + 8 : (step + 264) << (segment - 1);
  return static_cast<SInt16>(bits & 0x80 ? magnitude : -magnitude);
}

constexpr SInt16 DecodeMuLaw(UInt8 code) {
  const int bits = code ^ 0xFF;
  // The bias of 132 comes off after the shift, so that code 0xFF gives exactly 0. Code 0xCE has
  // the bits 0x31 and gives ((8 + 132) << 3) - 132 = 988.
  const int magnitude = (((bits & 15) * 8 + 132) << (bits >> 4 & 7)) - 132;
  return static_cast<SInt16>(bits & 0x80 ? -magnitude : magnitude);
}

template <SInt16 (*kDecode)(UInt8)>
constexpr auto kDecoded = [] {
  std::array<SInt16, 256> table{};
  for (int code = 0; code < 256; ++code) table[code] = kDecode(static_cast<UInt8>(code));
  return table;
}();

/// Negative samples are coded by their magnitude, not one below it as in the reference coder.
constexpr UInt8 EncodeALaw(SInt16 sample) {
  // The magnitude 32768 would need segment 8, which three bits cannot hold, so this sample shares
  // the code of -32767.
  if (sample == -32768) return 0x2A;
  const int magnitude = sample < 0 ? -sample : sample;
  const int sign = sample < 0 ? 0x80 : 0;
  const int segment = std::max(static_cast<int>(std::bit_width(static_cast<UInt32>(magnitude))) - 8, 0);
  const int step = magnitude >> (segment == 0 ? 4 : segment + 3) & 15;
  return static_cast<UInt8>((segment << 4 | sign | step) ^ 0xD5);
}

constexpr UInt8 EncodeMuLaw(SInt16 sample) {
  const int sign = sample < 0 ? 0x80 : 0;
  // Clipping at 32767 keeps the exponent at 7 or less, and the bias keeps it from falling below 0.
  // A sample of 1000 becomes 1132, with exponent 3 and step 1, hence the code 0xCE.
  const int biased = std::min(std::abs(int{sample}) + 132, 32767);
  const int exponent = std::bit_width(static_cast<UInt32>(biased)) - 8;
  const int code = ~(sign | exponent << 4 | (biased >> (exponent + 3) & 15)) & 0xFF;
  return static_cast<UInt8>(code == 0 ? 2 : code);  // some lines take eight zero bits for a fault
}

template <SInt16 (*kDecode)(UInt8)>
void Decode(const void* source, void* destination, UInt32 samples) {
  const auto* codes = static_cast<const UInt8*>(source);
  std::transform(codes, codes + samples, static_cast<SInt16*>(destination),
                 [](UInt8 code) { return kDecoded<kDecode>[code]; });
}

template <UInt8 (*kEncode)(SInt16)>
void Encode(const void* source, void* destination, UInt32 samples) {
  const auto* values = static_cast<const SInt16*>(source);
  std::transform(values, values + samples, static_cast<UInt8*>(destination), kEncode);
}

/// A format of the same rate and channels with one packed word a sample.
HvStreamBasicDescription WithSamples(const HvStreamBasicDescription& format, UInt32 formatID, UInt32 flags,
                                     UInt32 sampleBytes) {
  HvStreamBasicDescription result = format;
  result.formatID = formatID;
  result.formatFlags = flags;
  result.framesPerPacket = 1;
  result.bytesPerFrame = result.bytesPerPacket = sampleBytes * format.channelsPerFrame;
  result.bitsPerChannel = 8 * sampleBytes;
  return result;
}

}  // namespace

void NonlinearPCMConverter::ConvertBufferList(UInt32 frames, const AudioBufferList& input,
                                              const AudioBufferList& output) {
  // A single buffer holds all channels, because WithSamples counts every channel into the frame.
  mKernel(input.buffers[0].data, output.buffers[0].data, frames * Source().channelsPerFrame);
}

NonlinearPCMConverterFactory::NonlinearPCMConverterFactory(UInt32 inputFormatID, UInt32 outputFormatID)
    : ConverterFactory(inputFormatID, outputFormatID,
                       inputFormatID == kFormatID_LinearPCM
                           ? AudioClassDescription{FourCC("nlen"), outputFormatID, kComponentManufacturer_Quorvel}
                           : AudioClassDescription{FourCC("nlde"), inputFormatID, kComponentManufacturer_Quorvel}) {}

void NonlinearPCMConverterFactory::BuildConverterChain(const StreamDescPair& formats, ChainBuildSettings& settings,
                                                       AudioConverterChain& chain) {
  HvStreamBasicDescription destination = formats.destination;
  if (destination.sampleRate == 0) destination.sampleRate = formats.source.sampleRate;
  const bool encodes = InputFormatID() == kFormatID_LinearPCM;
  // Both sides of the coding step take rate and channels from the coded format. From 48000 Hz
  // stereo to 8000 Hz mono mu-law, the PCM steps therefore deliver 8000 Hz mono before the encoder
  // runs.
  const HvStreamBasicDescription& coded = encodes ? destination : formats.source;
  const HvStreamBasicDescription bytes = WithSamples(coded, coded.formatID, coded.formatFlags, sizeof(UInt8));
  const HvStreamBasicDescription samples =
      WithSamples(coded, kFormatID_LinearPCM, kStreamFormat_SignedInteger | kStreamFormat_Packed, sizeof(SInt16));
  const bool isALaw = coded.formatID == kFormatID_ALaw;

  if (encodes) {
    AddPCMSteps({formats.source, samples}, settings, chain);
    chain.AddStep(std::make_unique<NonlinearPCMConverter>(StreamDescPair{samples, bytes},
                                                          isALaw ? &Encode<EncodeALaw> : &Encode<EncodeMuLaw>));
    chain.SetDestinationFormat(bytes);
  } else {
    chain.AddStep(std::make_unique<NonlinearPCMConverter>(StreamDescPair{bytes, samples},
                                                          isALaw ? &Decode<DecodeALaw> : &Decode<DecodeMuLaw>));
    AddPCMSteps({samples, destination}, settings, chain);
    chain.SetSourceFormat(bytes);
  }
}
