#include "units/io/AUConverterInputElement.h"

#include <algorithm>
#include <cstring>

namespace {

template <class T>
OSStatus GetProperty(AudioConverterRef converter, UInt32 property, T& ioValue) {
  UInt32 size = sizeof ioValue;
  return AudioConverterGetProperty(converter, property, &size, &ioValue);
}

template <class T>
OSStatus SetProperty(AudioConverterRef converter, UInt32 property, const T& value) {
  return AudioConverterSetProperty(converter, property, sizeof value, &value);
}

bool HasChannelTwice(std::vector<SInt32> map) {
  std::ranges::sort(map);
  const auto first = std::ranges::upper_bound(map, -1);
  return std::adjacent_find(first, map.end()) != map.end();
}

}  // namespace

bool AUConverterInputElement::MapIsIdentity() const {
  for (size_t i = 0; i < mChannelMap.size(); ++i) {
    if (mChannelMap[i] != static_cast<SInt32>(i)) return false;
  }
  return true;
}

AUConverterInputElement::Way AUConverterInputElement::FindWay(const HvStreamBasicDescription& output) const {
  const HvStreamBasicDescription& input = GetStreamFormat();
  if (mChannelMap.empty() && input == output) return kPassThrough;
  const bool haveSameSamples = input.formatID == output.formatID && input.formatFlags == output.formatFlags &&
                               input.sampleRate == output.sampleRate && input.bytesPerPacket == output.bytesPerPacket &&
                               input.framesPerPacket == output.framesPerPacket &&
                               input.bytesPerFrame == output.bytesPerFrame &&
                               input.bitsPerChannel == output.bitsPerChannel;
  const bool isIdentity = MapIsIdentity();
  if (!haveSameSamples || (input.IsInterleaved() && !isIdentity) || HasChannelTwice(mChannelMap)) return kConvert;
  return isIdentity && input.channelsPerFrame == output.channelsPerFrame ? kPassThrough : kRearrange;
}

void AUConverterInputElement::SetupConversion(const HvStreamBasicDescription& output, UInt32 quality) {
  CloseConversion();
  if (!mChannelMap.empty() && mChannelMap.size() < output.channelsPerFrame) {
    mChannelMap.resize(output.channelsPerFrame, -1);
  }
  const Way way = FindWay(output);
  if (way == kConvert) {
    mConverter.Create(GetStreamFormat(), output);
    // Converters that do not change the sample rate know nothing of these.
    const AudioConverterRef converter = mConverter.Converter();
    SetProperty(converter, kConverterProperty_SampleRateQuality, quality);
    SetProperty(converter, kConverterProperty_PrimeMethod, UInt32{kConverterPrimeMethod_None});
    if (!MapIsIdentity()) MapConverter(output);
    AudioConverterPrimeInfo primeInfo{};
    GetProperty(converter, kConverterProperty_PrimeInfo, primeInfo);
    mPrimeInfo = primeInfo;
  }
  mWay = way;
}

void AUConverterInputElement::MapConverter(const HvStreamBasicDescription& output) {
  std::vector<SInt32> map(mChannelMap.begin(), mChannelMap.begin() + output.channelsPerFrame);
  const auto inputChannels = static_cast<SInt32>(GetStreamFormat().channelsPerFrame);
  std::ranges::replace_if(
      map, [&](SInt32 channel) { return channel >= inputChannels; }, -1);
  ThrowIfError(AudioConverterSetProperty(mConverter.Converter(), kConverterProperty_ChannelMap,
                                         static_cast<UInt32>(map.size() * sizeof(SInt32)), map.data()));
}

void AUConverterInputElement::CloseConversion() {
  mWay = kClosed;
  mConverter.Dispose();
  mPrimeInfo = AudioConverterPrimeInfo{};
}

OSStatus AUConverterInputElement::RenderTo(AUOutputElement& output, UInt32& ioActionFlags,
                                           const AudioTimeStamp& timeStamp, UInt32 frames) {
  if (std::exchange(mIsRendering, true)) return kUnitError_NoConnection;  // the bus is its own source
  const OSStatus status =
      CatchStatus(kMemoryFullError, -1, [&] { return RenderMyWay(output, ioActionFlags, timeStamp, frames); });
  mIsRendering = false;
  return status;
}

OSStatus AUConverterInputElement::RenderMyWay(AUOutputElement& output, UInt32& ioActionFlags,
                                              const AudioTimeStamp& timeStamp, UInt32 frames) {
  AudioBufferList& outputList = output.GetBufferList();
  switch (mWay) {
    case kClosed:
      return kUnitError_NoConnection;

    case kConvert: {
      bool isSilent;
      const OSStatus status = mConverter.PullAndConvertInput(timeStamp, frames, outputList, isSilent);
      ioActionFlags &= ~UInt32{kRenderAction_OutputIsSilence};
      if (isSilent || status != kNoError) ioActionFlags |= kRenderAction_OutputIsSilence;
      return status;
    }

    case kPassThrough: {
      Buffers().AdoptBufferList(outputList);
      AudioBufferList& list = GetBufferList();
      const OSStatus status = RenderSource(ioActionFlags, timeStamp, mBus, frames, list);
      // The source may have put its own buffers there, or none.
      if (std::ranges::all_of(::Buffers(list), [](const AudioBuffer& buffer) { return buffer.data != nullptr; })) {
        output.Buffers().AdoptBufferList(list);
      } else {
        FillWithSilence(outputList);
        ioActionFlags |= kRenderAction_OutputIsSilence;
      }
      return status;
    }

    case kRearrange: {
      const OSStatus status = PullInput(ioActionFlags, timeStamp, mBus, frames);
      if (status == kNoError) Rearrange(outputList);
      return status;
    }
  }
  return -1;
}

void AUConverterInputElement::Rearrange(AudioBufferList& output) {
  const AudioBufferList& input = GetBufferList();
  for (UInt32 i = 0; i < output.numberBuffers; ++i) {
    const UInt32 channel = mChannelMap.empty() ? i : static_cast<UInt32>(mChannelMap[i]);
    if (channel < input.numberBuffers) {
      output.buffers[i] = input.buffers[channel];
    } else {
      std::memset(output.buffers[i].data, 0, output.buffers[i].dataByteSize);
    }
  }
}

UInt32 AUConverterInputElement::MaximumFrames(UInt32 frames, const HvStreamBasicDescription& output) const {
  if (mWay != kConvert) return frames;
  const HvStreamBasicDescription& from = mIsInputDriven ? GetStreamFormat() : output;
  const HvStreamBasicDescription& to = mIsInputDriven ? output : GetStreamFormat();
  const UInt64 size = UInt64{from.bytesPerFrame} * frames;
  if (size == 0 || size > UINT32_MAX || to.bytesPerFrame == 0) return frames;
  auto bytes = static_cast<UInt32>(size);
  const UInt32 question =
      mIsInputDriven ? kConverterProperty_OutputSizeForInputSize : kConverterProperty_InputSizeForOutputSize;
  if (GetProperty(mConverter.Converter(), question, bytes) != kNoError) return frames;
  return std::max(frames, static_cast<UInt32>((UInt64{bytes} + to.bytesPerFrame - 1) / to.bytesPerFrame));
}
