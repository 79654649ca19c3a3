#include "server/engine/IOStream.h"

#include <algorithm>
#include <array>

#include "server/engine/EngineLog.h"
#include "server/engine/HardwareValue.h"
#include "utility/HvFormatter.h"

namespace {

/// A buffer list on the stack of the I/O thread.
class StackBufferList {
 public:
  explicit StackBufferList(std::span<const AudioBuffer> buffers) {
    List().numberBuffers = static_cast<UInt32>(buffers.size());
    std::copy(buffers.begin(), buffers.end(), List().buffers);
  }
  AudioBufferList& List() { return *reinterpret_cast<AudioBufferList*>(mBytes); }

 private:
  alignas(AudioBufferList) std::byte mBytes[AudioBufferListSize(kMostStreamBuffers)];
};

}  // namespace

void AQMEIO_HAL::IOStream::FetchFormat() {
  constexpr UInt32 kNonMixable = 0x40;
  mFormat = {};
  GetHardwareValue(mID, kStream_Format, static_cast<AudioStreamBasicDescription&>(mFormat));
  if (mFormat.IsPCM()) mFormat.formatFlags &= ~kNonMixable;
  UInt32 isHighQuality = 0;
  GetHardwareValue(mID, kStream_IsHighQuality, isHighQuality);
  mIsHighQuality = isHighQuality != 0;

  Float64 rate = 0;
  GetHardwareValue(mUnit.GetAudioDeviceID(), kDevice_SampleRate, rate);
  if (mFormat.channelsPerFrame != 0 && rate != 0 && rate != mFormat.sampleRate) {
    LogEngine(4, "%s stream format's sample rate is %g, inconsistent with device rate of %g (will use device rate)",
              mIsInput ? "input" : "output", mFormat.sampleRate, rate);
    mFormat.sampleRate = rate;
  }
}

OSStatus AQMEIO_HAL::IOStream::NewConverter(const HvStreamBasicDescription& source,
                                            const HvStreamBasicDescription& destination, Converter& outConverter) {
  AudioConverterRef converter = nullptr;
  const OSStatus status = AudioConverterNew(&source, &destination, &converter);
  outConverter.reset(status == kNoError ? converter : nullptr);
  return status;
}

OSStatus AQMEIO_HAL::IOStream::SetClientFormat(const HvStreamBasicDescription& format) {
  mClientFormat = format;
  return AdaptFormats();
}

OSStatus AQMEIO_HAL::IOStream::AdaptFormats() {
  constexpr UInt32 kDither = 3;
  constexpr Float64 kLeastDitheredRate = 44100;
  mIsConnected = false;
  mConverter.reset();
  mDitheringConverter.reset();
  mClientMemory.reset();
  if (mFormat.NumberBuffers() > kMostStreamBuffers || mFormat.sampleRate != mClientFormat.sampleRate) return kNoError;
  if (mFormat.IsEqual(mClientFormat, false)) {
    mIsConnected = true;
    return kNoError;
  }

  const HvStreamBasicDescription& source = mIsInput ? mFormat : mClientFormat;
  const HvStreamBasicDescription& destination = mIsInput ? mClientFormat : mFormat;
  if (const OSStatus status = NewConverter(source, destination, mConverter)) return status;

  std::array<Float64, 2> range{0, kMostCycleFrames};
  GetHardwareValue(mUnit.GetAudioDeviceID(), kDevice_BufferFramesRange, range);
  const auto frames = static_cast<UInt32>(std::clamp(range[1], 1.0, Float64{kMostCycleFrames}));
  mClientMemory = std::make_unique<HvBufferList>("", mClientFormat);
  mClientMemory->AllocateBuffers(frames * mClientFormat.bytesPerFrame);
  mClientBuffers = BufferListStorage(mClientFormat);

  if (mFormat.sampleRate >= kLeastDitheredRate && source.bitsPerChannel > destination.bitsPerChannel) {
    Converter* dithering = &mConverter;
    if (!mIsInput) {
      dithering = &mDitheringConverter;
      NewConverter(source, destination, mDitheringConverter);
    }
    if (*dithering && (!mIsInput || mIsHighQuality)) {
      AudioConverterSetProperty(dithering->get(), kConverterProperty_DitherAlgorithm, sizeof kDither, &kDither);
    }
  }
  mIsConnected = true;
  return kNoError;
}

bool AQMEIO_HAL::IOStream::Fits(std::span<const AudioBuffer> buffers) const {
  return buffers.size() <= kMostStreamBuffers && buffers[0].data &&
         (!mFormat.IsInterleaved() || buffers[0].numberChannels == mFormat.channelsPerFrame);
}

UInt32 AQMEIO_HAL::IOStream::FramesOf(const AudioBuffer& buffer) const {
  // Coded frames fill a whole cycle.
  if (mFormat.bytesPerFrame == 0) {
    return mFormat.bytesPerPacket ? buffer.dataByteSize / mFormat.bytesPerPacket * mFormat.framesPerPacket : 0;
  }
  return buffer.dataByteSize / mFormat.bytesPerFrame;
}

AudioBufferList* AQMEIO_HAL::IOStream::PrepareClientBuffers(UInt32 frames) {
  const UInt64 size = UInt64{frames} * mClientFormat.bytesPerFrame;
  if (size > mClientMemory->Capacity()) return nullptr;
  AudioBufferList& memory = mClientMemory->GetBufferList();
  for (UInt32 i = 0; i < memory.numberBuffers; ++i) {
    mClientBuffers[i] = memory.buffers[i];
    mClientBuffers[i].dataByteSize = static_cast<UInt32>(size);
  }
  return &mClientBuffers.List();
}

void AQMEIO_HAL::IOStream::PerformInput(AQMEIOClient& to, std::span<const AudioBuffer> buffers,
                                        const AudioTimeStamp& time) {
  StackBufferList list(buffers);
  const UInt32 frames = FramesOf(buffers[0]);
  if (!mConverter) {
    to.IO_PerformInput(frames, list.List(), time);
  } else if (AudioBufferList* converted = PrepareClientBuffers(frames)) {
    if (AudioConverterConvertComplexBuffer(mConverter.get(), frames, &list.List(), converted) == kNoError) {
      to.IO_PerformInput(frames, *converted, time);
    }
  }
}

void AQMEIO_HAL::IOStream::PerformOutput(AQMEIOClient& from, std::span<AudioBuffer> buffers,
                                         const AudioTimeStamp& time) {
  StackBufferList list(buffers);
  const UInt32 frames = FramesOf(buffers[0]);
  UInt32 result = AQMEIOClient::kOutput_Nothing;
  if (!mConverter) {
    result = from.IO_PerformOutput(frames, list.List(), time);
  } else if (AudioBufferList* rendered = PrepareClientBuffers(frames)) {
    result = from.IO_PerformOutput(frames, *rendered, time);
    if (result & AQMEIOClient::kOutput_HasData) {
      const bool dithers = result & AQMEIOClient::kOutput_Dither && mDitheringConverter;
      const Converter& converter = dithers ? mDitheringConverter : mConverter;
      if (AudioConverterConvertComplexBuffer(converter.get(), frames, rendered, &list.List()) != kNoError) result = 0;
    }
  }
  if (!(result & AQMEIOClient::kOutput_HasData)) {
    for (AudioBuffer& buffer : buffers) buffer.dataByteSize = 0;
  }
}

void AQMEIO_HAL::IOStream::DebugPrint(FILE* file, UInt32 index) const {
  char clientText[32] = "";
  if (const AQMEIOClient* connected = client) {
    std::snprintf(clientText, sizeof clientText, "client %p", static_cast<const void*>(connected));
  }
  std::fprintf(file, "  %-6s stream %d 0x%x %17s : %s%s\n", mIsInput ? "input" : "output", static_cast<int>(index), mID,
               clientText, HvFormatter(mFormat).get(), mIsHighQuality ? " *** high-quality ***" : "");
  if (mConverter) {
    WriteLinesIndented(file, HvFormatter::InitHvShowable(mConverter.get(), "AudioConverterRef"),
                       "                          ");
  }
}
