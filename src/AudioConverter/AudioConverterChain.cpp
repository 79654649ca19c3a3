#include "AudioConverter/AudioConverterChain.h"

#include <algorithm>
#include <utility>

#include "AudioConverter/ConverterFactory.h"
#include "utility/HvHostTimeBase.h"

AudioConverterChain::AudioConverterChain(const StreamDescPair& formats, ConverterFactory& factory)
    : AudioConverter(formats), mFactory(factory), mInput(GetRef(), formats.source, mInInputProc) {}

AudioConverterChain::~AudioConverterChain() = default;

void AudioConverterChain::PrintObject(FILE* file) {
  const auto printLayout = [file](const char* text, const HvAudioChannelLayout& layout) {
    if (layout.NumberChannels() != 0) std::fprintf(file, "  %s 0x%x\n", text, layout.Tag());
  };
  std::fprintf(file, "AudioConverter %p (%p):\n", static_cast<void*>(GetRef()), static_cast<void*>(this));
  printLayout("Input layout tag: ", mLayouts.input);
  for (const auto& step : mSteps) step->PrintConverter(file, "  ");
  printLayout("Output layout tag:", mLayouts.output);
}

void AudioConverterChain::AddStep(std::unique_ptr<BufferedAudioConverter> step) {
  step->Link(*this, mSteps.empty() ? nullptr : mSteps.back().get());
  mSteps.push_back(std::move(step));
}

void AudioConverterChain::AddCodec(std::unique_ptr<CodecStep> step) {
  mCodec = step.get();
  AddStep(std::move(step));
}

void AudioConverterChain::SetSourceFormat(const HvStreamBasicDescription& format) {
  mFormats.source = format;
  mInput.SetFormat(format);
}

ChannelLayoutPair AudioConverterChain::GetPCMChainLayouts() {
  ChannelLayoutPair layouts = mLayouts;
  if (mCodec && mCodec->IsDecoding()) ThrowIfError(mCodec->GetOutputLayout(layouts.input));
  if (mCodec && mCodec->IsEncoding()) ThrowIfError(mCodec->GetInputLayout(layouts.output));
  return layouts;
}

void AudioConverterChain::Build() {
  mMustRebuild = false;
  for (const auto& step : mSteps) step->GetChainBuildSettings(mSettings);
  const Steps replaced = std::exchange(mSteps, {});
  mCodec = nullptr;
  try {
    mFactory.BuildConverterChain(mFormats, mSettings, *this);
    if (mCodec) ThrowIfError(mCodec->PostBuild());
  } catch (...) {
    mSteps.clear();
    mCodec = nullptr;
    mSettings.codec.reset();
    throw;
  }
  mSettings.codec.reset();
  mKeepsFrames = !mCodec && std::all_of(mSteps.begin(), mSteps.end(), [](const auto& step) {
    return step->Source().sampleRate == step->Destination().sampleRate;
  });
}

OSStatus AudioConverterChain::Reset() {
  if (InInputProc()) return kNoError;
  for (const auto& step : mSteps) {
    if (const OSStatus status = step->Reset(); status != kNoError) return status;
  }
  mInput.Reset();
  mEndOfStream = false;
  return kNoError;
}

void AudioConverterChain::SetInputProc(AudioConverterInputProc inputProc, void* clientData) {
  mInput.SetInputProc(inputProc, clientData);
}

OSStatus AudioConverterChain::Render(UInt32& ioPackets, AudioBufferList& ioOutput,
                                     AudioStreamPacketDescription* outDescriptions) {
  UInt32 packets = std::exchange(ioPackets, 0);
  if (mSteps.empty()) return kConverterError_OperationNotSupported;

  BufferedAudioConverter& last = *mSteps.back();
  if (const UInt32 packetBytes = last.Destination().bytesPerPacket; packetBytes != 0) {
    for (const AudioBuffer& buffer : Buffers(ioOutput))
      packets = PacketsThatFit(packets, packetBytes, buffer.dataByteSize);
  }
  if (packets == 0) return kConverterError_InvalidOutputSize;

  mInput.SetBudget(mKeepsFrames ? packets : 0);
  const UInt64 start = mInstrumented ? HvHostTimeBase::GetCurrentTime() : 0;
  try {
    const OSStatus status = last.FillBuffer(packets, ioOutput, outDescriptions);
    ioPackets = packets;
    mInput.KeepRest();
    if (mInstrumented) mRenderStatistics.AddSample(HvHostTimeBase::GetCurrentTime() - start);
    return status;
  } catch (...) {
    mInput.Reset();  // it may still point into the caller's memory
    throw;
  }
}

OSStatus AudioConverterChain::FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                                         AudioStreamPacketDescription* outDescriptions) {
  OSStatus status = kNoError;
  if (mEndOfStream) {
    ioPackets = 0;
  } else {
    status = Render(ioPackets, ioOutput, outDescriptions);
    mEndOfStream = status == kNoError && ioPackets == 0;
    mOutputPackets += ioPackets;
  }
  if (ioPackets == 0) {
    for (AudioBuffer& buffer : Buffers(ioOutput)) buffer.dataByteSize = 0;
  }
  return status;
}

OSStatus AudioConverterChain::ConvertBuffer(UInt32 inputSize, const void* input, UInt32& ioOutputSize, void* output) {
  const UInt32 outputSize = std::exchange(ioOutputSize, 0);
  if (outputSize == 0) return kConverterError_InvalidOutputSize;
  for (const HvStreamBasicDescription* format : {&mFormats.source, &mFormats.destination}) {
    if (format->bytesPerPacket == 0 || format->bytesPerFrame == 0 || format->NumberBuffers() != 1) {
      return kConverterError_OperationNotSupported;
    }
  }

  const AudioBufferList block{1, {{mFormats.source.channelsPerFrame, inputSize, const_cast<void*>(input)}}};
  AudioBufferList result{1, {{mFormats.destination.channelsPerFrame, outputSize, output}}};
  ThrowIfError(mInput.SetBlock(block, false));
  UInt32 packets = outputSize / mFormats.destination.bytesPerPacket;
  const OSStatus status = Render(packets, result, nullptr);
  ioOutputSize = packets * mFormats.destination.bytesPerPacket;
  const bool inputIsLeft = mInput.BytesLeft() != 0 || inputSize % mFormats.source.bytesPerPacket != 0;
  mInput.Reset();
  return inputIsLeft ? kConverterError_InvalidInputSize : status;
}

OSStatus AudioConverterChain::ConvertComplexBuffer(UInt32 frames, const AudioBufferList& input,
                                                   AudioBufferList& output) {
  if (UInt64{frames} * mFormats.source.bytesPerPacket != input.buffers[0].dataByteSize) {
    return kConverterError_InvalidInputSize;
  }
  ThrowIfError(mInput.SetBlock(input, true));
  UInt32 produced = frames;
  const OSStatus status = FillBuffer(produced, output, nullptr);
  mInput.Reset();
  if (status == kNoError && produced != frames) return kConverterError_InvalidInputSize;
  return status;
}

void AudioConverterChain::EnableInstrumentation(bool on) {
  mInstrumented = on;
  if (on) {
    mRenderStatistics.Reset();
    mInput.ResetPacketCount();
    mOutputPackets = 0;
  }
  for (const auto& step : mSteps) step->EnableInstrumentation(on);
}

QLRef AudioConverterChain::CopyInstrumentationData() const {
  HvQLArray data;
  if (mInstrumented) {
    ProfileUtilities::AddKeyValueToArray(data, "packets in", mInput.PacketCount());
    ProfileUtilities::AddKeyValueToArray(data, "packets out", mOutputPackets);
    mRenderStatistics.FetchStats(data, "us in converter", 1'000'000);
    for (const auto& step : mSteps) {
      HvQLDictionary entry;
      if (entry.AddQLType(step->ConverterName(), QLRef::Adopt(step->GetInstrumentationData()))) {
        data.AppendDictionary(entry.Get());
      }
    }
  }
  return QLRef::Retain(data.Get());
}

OSStatus AudioConverterChain::AcquireOrReleaseHardware(bool acquire) {
  return mCodec ? mCodec->AcquireOrReleaseHardware(acquire) : kUnimplementedError;
}
