/*
 * Measures the power of each channel of a bus and publishes the results for other threads. SetUp
 * fixes the number of channels, Process runs each through its own PowerMeter, and Get reads what
 * was stored last. Readers touch only the atomic levels, not the power meters.
 */
#include "units/mixing/MixerMeters.h"

#include "kernels/BufferChannel.h"

void MixerMeters::SetUp(UInt32 channels, Float64 sampleRate) {
  while (mMeters.Count() < channels) mMeters.Append(std::make_unique<Meter>());
  // Set only after the meters exist, so a reader who goes by NumberChannels finds each of them.
  // With fewer channels, spare meters stay in the list.
  mChannels = channels;
  for (UInt32 channel = 0; channel < channels; ++channel) mMeters[channel]->power.SetSampleRate(sampleRate);
  Reset();
}

void MixerMeters::Reset() {
  for (UInt32 channel = 0; channel < mChannels; ++channel) {
    mMeters[channel]->power.Reset();
    mMeters[channel]->levels = Levels{};
  }
}

void MixerMeters::Process(const AudioBufferList& list, const HvStreamBasicDescription& format, Samples samples,
                          UInt32 frames) {
  // The pointer only carries the sample type and is never read.
  const auto run = [&]<class Sample>(auto process, Sample*) {
    for (UInt32 channel = 0; channel < mChannels; ++channel) {
      const BufferChannel<const Sample> source(list, format, channel);
      Meter& meter = *mMeters[channel];
      (meter.power.*process)(source.data, static_cast<SInt32>(source.stride), static_cast<SInt32>(frames));
      // Stored as one atomic value, so a reader gets an average and a peak of the same call.
      meter.levels = {static_cast<Float32>(meter.power.DisplayedAverage()),
                      static_cast<Float32>(meter.power.DisplayedPeak())};
    }
  };
  switch (samples) {
    case HvStreamBasicDescription::kFloat32:
      return run(&PowerMeter::Process, static_cast<Float32*>(nullptr));
    case HvStreamBasicDescription::kInt16:
      return run(&PowerMeter::Process_Int16, static_cast<SInt16*>(nullptr));
    default:
      return run(&PowerMeter::Process_Int32, static_cast<SInt32*>(nullptr));
  }
}
