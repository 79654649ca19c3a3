/*
 * Adds sounds of differing sample types into one output, gliding each level towards its target.
 * Begin notes the output's buffers and clears the written flags, Add brings a sound into samples
 * that a MixLoop takes and mixes it, and Finish settles the sum and silences what is left. The
 * written flags link these steps: they tell whether a channel already holds sound to add to, and
 * in the end which channels need silence. Many sounds for a 16-bit output go through mSum, unless
 * the last one can be mixed with it straight into the output.
 */
#include "units/mixing/MixDown.h"

#include <algorithm>

#include "kernels/BufferChannel.h"
#include "kernels/VectorKernels.h"

using enum HvStreamBasicDescription::CommonPCMFormat;

// Must come before Begin, and again for a larger maximumFrames, since mConverted and mSum have
// room for no more.
void MixDown::Allocate(const HvStreamBasicDescription& output, Samples samples, UInt32 maximumFrames) {
  mSamples = samples;
  mChannels = output.channelsPerFrame;
  mDezipper = MCDezipper(output.sampleRate);
  mOutput = BufferListStorage(output);
  mIsWritten = std::make_unique<bool[]>(mChannels);
  if (samples == kInt16) {
    const HvStreamBasicDescription sum(output.sampleRate, kFixed824, mChannels, true);
    mSum = HvBufferList("", sum);
    mSum.AllocateBuffers(sum.bytesPerFrame * maximumFrames);
  }
  for (auto& channel : mConverted) channel.resize(maximumFrames);
}

void MixDown::Begin(const AudioBufferList& output, bool hasManySounds, UInt32 frames) {
  mFrames = frames;
  // Only the data pointers are taken, so the output needs at least as many buffers as the format
  // given to Allocate.
  for (UInt32 i = 0; i < mOutput.List().numberBuffers; ++i) mOutput[i].data = output.buffers[i].data;
  std::fill_n(mIsWritten.get(), mChannels, false);
  mUsesSum = hasManySounds && mSamples == kInt16;
  mSumIsFinished = false;
}

/// Shows up to two channels of a sound, as floats for a float output and as integers for others.
const AudioBufferList& MixDown::Take(const Sound& sound, UInt32 firstChannel, UInt32 channels, UInt32 frames) {
  const VectorKernels& kernels = VectorKernels::Get();
  const bool mustConvert = (sound.samples == kFloat32) != (mSamples == kFloat32);
  const bool isInterleaved = sound.isInterleaved && channels > 1;
  AudioBufferList& list = mSource.List();
  if (isInterleaved && !mustConvert) {
    list.numberBuffers = 1;
    list.buffers[0] = {channels, 0, sound.data.buffers[0].data};
    return list;
  }

  list.numberBuffers = channels;
  for (UInt32 i = 0; i < channels; ++i) {
    list.buffers[i] = {1, 0, mustConvert ? mConverted[i].data() : sound.data.buffers[firstChannel + i].data};
  }
  if (isInterleaved) {
    const auto split = sound.samples == kInt16 ? kernels.int16ToSplitFloat32 : kernels.int824ToSplitFloat32;
    split(sound.data.buffers[0].data, list.buffers[0].data, list.buffers[1].data, frames);
  } else if (mustConvert) {
    // For example, 16384 in 16 bits becomes 0.5, and 0.5 becomes 8388608 with 24 bits of fraction.
    const auto [convert, scale] = sound.samples == kInt16      ? std::pair(kernels.int16ToFloat32, 0x1p-15f)
                                  : sound.samples == kFixed824 ? std::pair(kernels.int32ToFloat32, 0x1p-24f)
                                                               : std::pair(kernels.float32ToInt32, 0x1p24f);
    for (UInt32 i = 0; i < channels; ++i) {
      convert(sound.data.buffers[firstChannel + i].data, list.buffers[i].data, scale, frames);
    }
  }
  return list;
}

void MixDown::Add(const Sound& sound, UInt32 frames, bool isLast) {
  // A short sound would leave the end of a channel unset if it were the first one there. So
  // unwritten channels are silenced over all mFrames and marked as written, and the sound is added
  // onto that. Nor may it finish the sum, as that pass would cover its own frames only.
  if (frames < mFrames) {
    isLast = false;
    SilenceRest(Destination(), DestinationSamples());
    std::fill_n(mIsWritten.get(), mChannels, true);
  }
  const Samples samples = mSamples == kFloat32 ? kFloat32 : sound.samples == kInt16 ? kInt16 : kFixed824;
  const MixMatrix& matrix = sound.matrix;
  const auto levelAt = [&](UInt32 input, UInt32 output) {
    // Rows are inputs: with 2 outputs, input 1 to output 0 has index 2.
    const size_t index = size_t{input} * mChannels + output;
    return MixLoop::Level{sound.levels[index], matrix.Target(index, sound.gain), mDezipper};
  };

  const UInt32 channels = matrix.Inputs();
  // AddStereo goes by one written flag for both sides, so the two must agree.
  if (mChannels == 2 && channels <= 2 && mIsWritten[0] == mIsWritten[1]) {
    // Often both sides have the same level, and nothing crosses over.
    MixLoop::Level left = levelAt(0, 0), right = levelAt(channels - 1, 1);
    const auto isSilent = [](const MixLoop::Level& level) { return level.current == 0 && level.target == 0; };
    const bool isStraight = channels == 1 || (isSilent(levelAt(0, 1)) && isSilent(levelAt(1, 0)));
    if (isStraight && left.current == right.current && left.target == right.target) {
      AddStereo(Take(sound, 0, channels, frames), samples, left, frames, isLast);
      // These are the straight levels: indices 0 and 1 for a mono sound, 0 and 3 for a stereo one,
      // whose crossing levels 1 and 2 are 0 already.
      sound.levels.front() = sound.levels.back() = left.current;
      return;
    }
  }

  const MixLoop& loop = MixLoop::Get(samples, DestinationSamples());
  for (UInt32 first = 0; first < channels; first += 2) {
    const UInt32 count = std::min(channels - first, UInt32{2});
    // The source lives in mSource and mConverted, which the next Take overwrites, so a pair goes
    // to all outputs before the next is taken.
    const AudioBufferList& source = Take(sound, first, count, frames);
    for (UInt32 i = 0; i < count; ++i) {
      for (UInt32 output = 0; output < mChannels; ++output) {
        MixLoop::Level level = levelAt(first + i, output);
        loop.channel(frames, source, i, Destination(), output, level, mIsWritten[output]);
        sound.levels[(first + i) * mChannels + output] = level.current;
      }
    }
  }
}

void MixDown::AddStereo(const AudioBufferList& source, Samples samples, MixLoop::Level& level, UInt32 frames,
                        bool isLast) {
  if (!mUsesSum || !isLast) {
    MixLoop::Get(samples, DestinationSamples()).stereo(frames, source, Destination(), level, mIsWritten[0]);
    mIsWritten[1] = mIsWritten[0];
    return;
  }
  const MixLoop& loop = MixLoop::Get(samples, kInt16);
  // The sum and the last sound reach the output in one pass. If the loop gives false, the sum is
  // left to FinishSum.
  if (mIsWritten[0]) {
    mSumIsFinished = loop.stereoOntoSum(frames, source, mSum.GetBufferList(), mOutput.List(), level);
  } else {
    // Nothing has been summed yet, so the sound can skip mSum.
    loop.stereo(frames, source, mOutput.List(), level, mSumIsFinished);
    mIsWritten[0] = mIsWritten[1] = mSumIsFinished;
  }
}

bool MixDown::Finish() {
  if (mUsesSum && !mSumIsFinished) FinishSum();
  SilenceRest(mOutput.List(), mSamples);
  return std::any_of(mIsWritten.get(), mIsWritten.get() + mChannels, [](bool isWritten) { return isWritten; });
}

void MixDown::FinishSum() {
  const MixLoop& loop = MixLoop::Get(kFixed824, kInt16);
  const AudioBufferList& sum = mSum.GetBufferList();
  // Current and target are both 1, so no level moves while the sum becomes 16-bit.
  MixLoop::Level unity{1, 1, mDezipper};
  bool isWritten = false;
  if (mChannels == 2 && mIsWritten[0] && mIsWritten[1]) {
    return loop.stereo(mFrames, sum, mOutput.List(), unity, isWritten);
  }
  for (UInt32 channel = 0; channel < mChannels; ++channel) {
    isWritten = false;
    // Channels without sound are passed over here, and Finish silences them afterwards.
    if (mIsWritten[channel]) loop.channel(mFrames, sum, channel, mOutput.List(), channel, unity, isWritten);
  }
}

void MixDown::SilenceRest(const AudioBufferList& list, Samples samples) {
  for (UInt32 channel = 0; channel < mChannels; ++channel) {
    if (mIsWritten[channel]) continue;
    if (samples == kInt16) {
      FillChannel<SInt16>(mFrames, {list, channel}, 0);
    } else {
      FillChannel<SInt32>(mFrames, {list, channel}, 0);  // or floats
    }
  }
}
