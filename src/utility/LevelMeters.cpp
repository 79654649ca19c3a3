/*
 * Meters the channels of a buffer list in place, each with its own PowerMeter, and publishes the
 * displayed average and peak as one atomic value per channel, which Levels copies out. A reset is
 * only a flag: the next Process takes it and applies it before metering, so Reset itself never
 * touches a meter.
 */
#include "utility/LevelMeters.h"

#include <algorithm>

#include "utility/HvBufferList.h"

namespace {

void ProcessChannel(PowerMeter& meter, const HvStreamBasicDescription& format, const void* samples, SInt32 stride,
                    SInt32 frames) {
  switch (format.SampleWordSize()) {
    case 4:
      if (format.IsFloat()) {
        meter.Process(static_cast<const float*>(samples), stride, frames);
      } else {
        meter.Process_Int32(static_cast<const SInt32*>(samples), stride, frames);
      }
      break;
    case 2:
      meter.Process_Int16(static_cast<const SInt16*>(samples), stride, frames);
      break;
    default:
      break;
  }
}

}  // namespace

LevelMeters::LevelMeters(UInt32 channels, Float64 sampleRate) : mMeters(channels), mLevels(channels) {
  for (PowerMeter& meter : mMeters) meter.SetSampleRate(sampleRate);
}

void LevelMeters::Process(const HvStreamBasicDescription& format, UInt32 frames, const AudioBufferList* audio) {
  // Reading and clearing in one step keeps a request that arrives from now on for the next call.
  const bool resets = mResets.exchange(false);
  const bool isInterleaved = format.IsInterleaved();
  // Channels beyond the meters are ignored, and meters beyond the channels keep their levels.
  const UInt32 channels = std::min<UInt32>(mMeters.size(), format.channelsPerFrame);
  for (UInt32 i = 0; i < channels; ++i) {
    PowerMeter& meter = mMeters[i];
    if (resets) meter.Reset();
    if (!audio) {
      meter.ProcessSilence(frames);
    } else if (isInterleaved) {
      // The second channel of interleaved 16-bit stereo starts 2 bytes in and has a stride of 2
      // samples.
      const auto* samples = static_cast<const UInt8*>(audio->buffers[0].data) + i * format.SampleWordSize();
      ProcessChannel(meter, format, samples, format.channelsPerFrame, frames);
    } else {
      ProcessChannel(meter, format, audio->buffers[i].data, 1, frames);
    }
    mLevels[i] = {static_cast<Float32>(meter.DisplayedAverage()), static_cast<Float32>(meter.DisplayedPeak())};
  }
}

std::vector<AudioQueueLevelMeterState> LevelMeters::Levels() const { return {mLevels.begin(), mLevels.end()}; }

void LevelMeters::SetNoSmoothing(bool noSmoothing) {
  for (PowerMeter& meter : mMeters) meter.SetNoSmoothing(noSmoothing);
}
