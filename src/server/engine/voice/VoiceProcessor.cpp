#include "server/engine/voice/VoiceProcessor.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "platform/Saturate.h"
#include "platform/hardware/AudioHardware.h"

namespace {

using PCM = HvStreamBasicDescription;

constexpr OSStatus kNoEngine = StatusCC("para");
constexpr OSStatus kNoSampleRate = StatusCC("ncfs");
constexpr OSStatus kFormatNotSupported = StatusCC("!fmt");

constexpr UInt32 kSpareFrames = 64;  // that a converter may give at once, beyond its cycle's
constexpr engine::InputConverter::RateConversion kBestConversion{FourCC("norm"), 127};

/// By value: the rates of stream descriptions need not lie where references may point.
Float64 LowerOf(Float64 one, Float64 other) { return std::min(one, other); }

const VoiceProcessor::Formats& Checked(const VoiceProcessor::Formats& formats) {
  for (const PCM& format : {formats.microphone, formats.loudspeaker}) {
    PCM::CommonPCMFormat samples = PCM::kOther;
    if (!format.IdentifyCommonPCMFormat(samples) || samples == PCM::kOther || format.channelsPerFrame > 2) {
      Throw(kFormatNotSupported);
    }
    if (!(format.sampleRate > 0)) Throw(kNoSampleRate);
  }
  if (!(formats.output.sampleRate > 0) || formats.cycleFrames == 0) Throw(kNoSampleRate);
  return formats;
}

}  // namespace

UInt32 VoiceProcessor::BlockFrames(Float64 sampleRate, Float64 deviceRate, UInt32 cycleFrames) {
  const bool isWideband = sampleRate > 24000;
  const UInt32 usual = isWideband ? 512 : 256;
  if (sampleRate < 11025) return 64;
  if (sampleRate != deviceRate) {
    if (isWideband) return usual;
    // Cycles whose converted length is a whole number of blocks.
    static constexpr struct {
      Float64 sampleRate, deviceRate;
      UInt32 cycleFrames, blockFrames;
    } kFitting[] = {{24000, 48000, 960, 480},  {22050, 44100, 960, 240}, {24000, 44100, 888, 480},
                    {22050, 48000, 1050, 480}, {24000, 44100, 480, 480}, {24000, 44100, 960, 480},
                    {22050, 48000, 480, 480},  {22050, 48000, 960, 480}};
    for (const auto& fitting : kFitting) {
      if (fitting.sampleRate == sampleRate && fitting.deviceRate == deviceRate && fitting.cycleFrames == cycleFrames) {
        return fitting.blockFrames;
      }
    }
    return usual;
  }
  const UInt32 second = isWideband ? 640 : 320;
  if (cycleFrames < 480) return 480 % cycleFrames == 0 ? 480 : second % cycleFrames == 0 ? second : usual;
  return cycleFrames % 480 == 0 ? (isWideband ? 480 : 240) : cycleFrames % second == 0 ? second : usual;
}

// Queues and signals

void VoiceProcessor::Queue::Append(const SInt16* samples, UInt32 count) {
  count = std::min<UInt32>(count, mSamples.size() - mCount);
  std::copy_n(samples, count, &mSamples[mCount]);
  mCount += count;
}

void VoiceProcessor::Queue::Drop(UInt32 count) {
  std::copy(&mSamples[count], &mSamples[mCount], mSamples.data());
  mCount -= count;
}

VoiceProcessor::Signal::Signal(const PCM& format, UInt32 channel, Float64 sampleRate, UInt32 capacity)
    : picker(format, Speech(format.sampleRate), {}, kMostCycleFrames), queue(capacity) {
  const SInt32 map[] = {static_cast<SInt32>(std::min(channel, format.channelsPerFrame - 1))};
  ThrowIfError(AudioConverterSetProperty(picker.Converter(), kConverterProperty_ChannelMap, sizeof map, map));
  if (sampleRate == format.sampleRate) return;
  rateConverter.emplace(Speech(format.sampleRate), Speech(sampleRate), kBestConversion, kMostCycleFrames);
}

void VoiceProcessor::Signal::Append(const AudioBufferList& picked, UInt32 frames) {
  const AudioBufferList* const list = rateConverter ? rateConverter->Convert(picked, frames) : &picked;
  if (list) queue.Append(static_cast<const SInt16*>(list->buffers[0].data), frames);
}

// The processor

VoiceProcessor::VoiceProcessor(const Formats& formats, const VoiceDefaults& defaults, UInt32 referenceAge,
                               const VoiceSettings& settings)
    : mSettings(settings),
      mReferenceAge(referenceAge),
      mReferenceFormat(Checked(formats).loudspeaker),
      mSampleRate(LowerOf(formats.microphone.sampleRate, formats.output.sampleRate)),
      mBlockFrames(BlockFrames(mSampleRate, formats.microphone.sampleRate, formats.cycleFrames)),
      mMicrophone(formats.microphone, defaults.microphoneChannel, mSampleRate,
                  mBlockFrames + kMostCycleFrames + kSpareFrames),
      mReference(formats.loudspeaker, 0, mSampleRate, mBlockFrames + kMostCycleFrames + kSpareFrames),
      mHeardReference(kMostCycleFrames),
      mLastMicrophoneBlock(mBlockFrames),
      mOutput(mBlockFrames + kMostCycleFrames + kSpareFrames),
      mOutputList{1, {{1, 0, mOutput.data()}}},
      mEngine(VipEchoController::CreateInstance(1)) {
  const PCM format = Speech(mSampleRate);
  if (!mEngine || mEngine->Initialize(mBlockFrames, format, format, {}) != kNoError) Throw(kNoEngine);
  mEngine->SetLinearSuppressionLevel(defaults.suppression);
  mPlayed.Allocate(1, sizeof(SInt16), referenceAge + 4 * kMostCycleFrames);
  if (!formats.output.IsEqual(format, false)) {
    mOutputConverter.emplace(format, formats.output, kBestConversion, static_cast<UInt32>(mOutput.size()));
  }
}

void VoiceProcessor::AppendReferenceSignal(const AudioBufferList& buffers, SInt64 sampleTime) {
  // The device may have changed already.
  if (buffers.numberBuffers < mReferenceFormat.NumberBuffers()) return;
  const UInt32 frames = std::min(buffers.buffers[0].dataByteSize / mReferenceFormat.bytesPerFrame, kMostCycleFrames);
  if (const AudioBufferList* const picked = mReference.Pick(buffers, frames))
    mPlayed.Store(*picked, frames, sampleTime);
}

/// Nothing was played before the first frame that is known. False when the wanted ones are still to come.
bool VoiceProcessor::FetchReference(SInt64 sampleTime, UInt32 frames) {
  SInt64 start = 0, end = 0;
  mPlayed.GetTimeBounds(start, end);
  if (start == end || end < sampleTime + frames) return false;
  const auto silent = static_cast<UInt32>(std::clamp<SInt64>(start - sampleTime, 0, frames));
  std::fill_n(mHeardReference.data(), silent, SInt16{0});
  if (silent == frames) return true;
  const UInt32 rest = frames - silent;
  AudioBufferList list{1, {{1, static_cast<UInt32>(rest * sizeof(SInt16)), &mHeardReference[silent]}}};
  return mPlayed.Fetch(list, rest, sampleTime + silent) == kRingBuffer_OK;
}

const AudioBufferList* VoiceProcessor::Process(const AudioBufferList& buffers, SInt64 sampleTime, UInt32& ioFrames) {
  const UInt32 frames = std::exchange(ioFrames, 0);
  // Sound whose reference is missing is lost: it would only make the next one late.
  if (frames > kMostCycleFrames || !FetchReference(sampleTime - mReferenceAge, frames)) return nullptr;
  const AudioBufferList* const picked = mMicrophone.Pick(buffers, frames);
  if (!picked) return nullptr;
  mMicrophone.Append(*picked, frames);
  mReference.Append({1, {{1, static_cast<UInt32>(frames * sizeof(SInt16)), mHeardReference.data()}}}, frames);

  const UInt32 ready = std::min(mMicrophone.queue.Count(), mReference.queue.Count());
  UInt32 done = 0;
  for (; done + mBlockFrames <= ready; done += mBlockFrames) {
    ProcessBlock(mReference.queue.Samples() + done, mMicrophone.queue.Samples() + done, &mOutput[done]);
  }
  if (done == 0) return nullptr;
  mMicrophone.queue.Drop(done);
  mReference.queue.Drop(done);
  ioFrames = done;
  mOutputList.buffers[0].dataByteSize = static_cast<UInt32>(done * sizeof(SInt16));
  return mOutputConverter ? mOutputConverter->Convert(mOutputList, ioFrames) : &mOutputList;
}

void VoiceProcessor::ProcessBlock(const SInt16* reference, const SInt16* microphone, SInt16* output) {
  if (mSettings.bypassesEngine) {
    std::copy_n(microphone, mBlockFrames, output);
  } else {
    mEngine->Process(reference, microphone, output);
    // The microphone's own sound comes a block late.
    if (mSettings.sendsMicrophone) std::copy_n(mLastMicrophoneBlock.data(), mBlockFrames, output);
    std::copy_n(microphone, mBlockFrames, mLastMicrophoneBlock.data());
  }
  if (mSettings.mutesOutput) std::fill_n(output, mBlockFrames, SInt16{0});
}
