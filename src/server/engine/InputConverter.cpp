#include "server/engine/InputConverter.h"

#include <algorithm>
#include <utility>

#include "platform/Saturate.h"

namespace engine {

namespace {

constexpr UInt32 kInputSpareFrames = 16;
constexpr OSStatus kNoMoreThisCycle = 1;
constexpr UInt32 kRateAlgorithmProperty = FourCC("srca");

}  // namespace

InputConverter::InputConverter(const HvStreamBasicDescription& from, const HvStreamBasicDescription& to,
                               const RateConversion& conversion, UInt32 maximumFrames)
    : mCapacity(SaturateTo<UInt32>(maximumFrames * to.sampleRate / from.sampleRate) + kInputSpareFrames),
      mOutput("", to) {
  mOutput.AllocateBuffers(mCapacity * to.bytesPerFrame);
  ThrowIfError(AudioConverterNew(&from, &to, &mConverter));
  // Where the rates are equal there is no quality to set.
  const auto set = [&](UInt32 property, auto value) {
    AudioConverterSetProperty(mConverter, property, sizeof value, &value);
  };
  if (conversion.algorithm != 0) set(kRateAlgorithmProperty, conversion.algorithm);
  set(kConverterProperty_SampleRateQuality,
      conversion.quality >= 0 ? conversion.quality : SInt32{kSampleRateQuality_Highest});
}

const AudioBufferList* InputConverter::Convert(const AudioBufferList& input, UInt32& ioFrames) {
  AudioBufferList& output = mOutput.GetBufferList();
  for (AudioBuffer& buffer : Buffers(output)) buffer.dataByteSize = mOutput.Capacity();
  const UInt32 frames = std::exchange(ioFrames, mCapacity);
  return ConvertInto(output, ioFrames, nullptr, input, frames) == kNoError ? &output : nullptr;
}

OSStatus InputConverter::ConvertInto(AudioBufferList& output, UInt32& ioPackets,
                                     AudioStreamPacketDescription* outDescriptions, const AudioBufferList& input,
                                     UInt32 frames) {
  mInput = &input;
  mInputFrames = frames;
  const OSStatus status =
      AudioConverterFillComplexBuffer(mConverter, InputProc, this, &ioPackets, &output, outDescriptions);
  return status == kNoMoreThisCycle ? OSStatus{kNoError} : status;
}

OSStatus InputConverter::InputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                   AudioStreamPacketDescription**, void* client) {
  auto& self = *static_cast<InputConverter*>(client);
  const AudioBufferList* const input = std::exchange(self.mInput, nullptr);
  *ioPackets = 0;
  if (!input) return kNoMoreThisCycle;
  std::copy_n(input->buffers, std::min(ioData->numberBuffers, input->numberBuffers), ioData->buffers);
  *ioPackets = self.mInputFrames;
  return kNoError;
}

}  // namespace engine
