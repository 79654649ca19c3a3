#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "kernels/BufferChannel.h"
#include "kernels/Zarn.h"
#include "platform/Saturate.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "units/players/AUStretchBase.h"

namespace {

constexpr Float32 kFixedOne = 1 << 24;

constexpr AUParameterRow kRateOnlyParameters[] = {{kStretchParameter_Rate, "rate", kParameterUnit_Rate, 0.5, 2, 1}};

/// Lays windows of the input over each other, half a window apart, and takes each from where it continues the last one
/// best. Any rate will do.
class AUNotQuiteSoSimpleTime : public AUStretchBase {
 public:
  explicit AUNotQuiteSoSimpleTime(AudioComponentInstance instance) : AUStretchBase(instance) {
    UseParameters(kRateOnlyParameters);
  }

  void Initialize() override {
    AUStretchBase::Initialize();
    const HvStreamBasicDescription& format = Output(0).GetStreamFormat();
    const auto frames = [&](Float32 seconds) { return SaturateTo<UInt32>(format.sampleRate * seconds + 0.5); };
    mHop = frames(512 / 44100.0f);
    if (mHop == 0) Throw(kUnitError_FormatNotSupported);
    mReach = frames(256 / 44100.0f);
    mInputFrames = 3 * mHop + 2 * mReach;
    mIsFloat = format.IsFloat();
    mWindow.resize(2 * mHop);
    for (size_t i = 0; i < mWindow.size(); ++i) {
      mWindow[i] = static_cast<Float32>(0.5 * (1 - std::cos(std::numbers::pi * i / mHop)));
    }
    mChannels.assign(format.channelsPerFrame, {});
    Reset(kUnitScope_Global, 0);
  }

  void Reset(UInt32 scope, UInt32 element) override {
    AUStretchBase::Reset(scope, element);
    ClearChannels();
  }

  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override {
    // A rate that is none keeps the last one.
    if (const Float32 rate = Globals().GetParameter(kStretchParameter_Rate); std::isfinite(rate)) mRate = rate;
    BeginOutput(timeStamp, frames, mRate);
    AudioBufferList& output = Output(0).GetBufferList();
    bool isSilent = mSilence == kOutputSilent;
    for (UInt32 done = 0; done < frames;) {
      if (mPlayed == mHop) {
        if (const OSStatus status = DoOneWindow()) return status;
        mPlayed = 0;
        isSilent = isSilent && mSilence == kOutputSilent;
      }
      const UInt32 count = std::min(mHop - mPlayed, frames - done);
      for (UInt32 i = 0; i < mChannels.size(); ++i) Give(&mChannels[i].output[mPlayed], count, output, i, done);
      mPlayed += count;
      done += count;
    }
    if (isSilent) ioActionFlags |= kRenderAction_OutputIsSilence;
    return kNoError;
  }

  QLURLRef CopyIconLocation() override { return CopySystemIconLocation(); }
  Float64 GetLatency() override { return 1280 / 44100.0f; }

 private:
  struct Channel {
    std::vector<Float32> input;         // from which the next window is taken; the oldest first
    std::vector<Float32> continuation;  // how the last window would go on
    std::vector<Float32> output;        // a window long; the first half is finished
  };
  enum Silence { kSound, kFilling, kFlushing, kOutputSilent };

  void ClearChannels() {
    for (Channel& channel : mChannels) {
      channel.input.assign(mInputFrames, 0);
      channel.continuation.assign(mHop, 0);
      channel.output.assign(2 * mHop, 0);
    }
    mIsFirstWindow = true;
    mRemainder = 0;
    mContinuesAt = 0;
    mMissing = 0;
    mPlayed = 0;
    mSilence = kSound;
  }

  void Give(const Float32* samples, UInt32 count, const AudioBufferList& list, UInt32 index, UInt32 frame) const {
    if (mIsFloat) {
      const BufferChannel<Float32> to(list, index);
      for (UInt32 i = 0; i < count; ++i) to.data[(frame + i) * to.stride] = samples[i];
    } else {
      const BufferChannel<SInt32> to(list, index);
      for (UInt32 i = 0; i < count; ++i) to.data[(frame + i) * to.stride] = SaturateTo<SInt32>(samples[i] * kFixedOne);
    }
  }

  /// Lets the input move on to the next window. What cannot be fetched now stays missing until the next call.
  OSStatus FetchInput() {
    while (mMissing > 0) {
      const auto frames = static_cast<UInt32>(std::min<UInt64>(mMissing, mInputFrames));
      const OSStatus status = PullFrames(frames, [&](const AudioBufferList& list, UInt32, UInt32 count) {
        mMissing -= count;
        if (!IsInputSilent()) {
          mSilence = kSound;
        } else if (mSilence == kSound) {
          mSilence = kFilling;
          mSilentFrames = mInputFrames;
        }
        for (UInt32 channel = 0; channel < mChannels.size(); ++channel) Append(list, channel, count);
      });
      if (status != kNoError) return status;
    }
    return kNoError;
  }

  void Append(const AudioBufferList& list, UInt32 channel, UInt32 count) {
    std::vector<Float32>& input = mChannels[channel].input;
    Float32* const to = std::copy(input.begin() + count, input.end(), input.data());
    if (mIsFloat) {
      const BufferChannel<Float32> from(list, channel);
      for (UInt32 i = 0; i < count; ++i) to[i] = from.data[i * from.stride];
    } else {
      const BufferChannel<SInt32> from(list, channel);
      for (UInt32 i = 0; i < count; ++i) to[i] = static_cast<Float32>(from.data[i * from.stride]) / kFixedOne;
    }
  }

  /// How far the next window lies behind the last one in the input.
  UInt32 FindAdvance() {
    // Wild rates must not make one render read the whole source, nor a later one stand still.
    const Float64 most = 64.0 * mInputFrames;
    const Float64 sum = std::clamp(mRemainder + (IsPlain() ? 1 : mRate) * mHop, -most, most);
    const auto advance = SaturateTo<UInt32>(sum);
    mRemainder = sum - advance;
    mContinuesAt -= advance;
    // What the input says of silence counts when its frames have gone through.
    if (mSilence == kFilling && (mSilentFrames -= advance) <= 0) {
      mSilence = kFlushing;
      mSilentFrames = 2 * mHop;
    }
    return advance;
  }

  bool IsPlain() const { return IsBypassed() || mRate == 1; }

  OSStatus DoOneWindow() {
    if (mMissing == 0) mMissing = mIsFirstWindow ? mInputFrames - mReach : FindAdvance();
    if (const OSStatus status = FetchInput()) return status;
    if (std::exchange(mIsFirstWindow, false)) {
      for (Channel& channel : mChannels) {
        for (UInt32 i = 0; i < 2 * mHop; ++i) channel.output[i] = channel.input[i] * (i < mHop ? 1 : mWindow[i]);
      }
      ContinueAt(mHop + mReach);
      return kNoError;
    }

    const UInt32 best = IsPlain() ? 0 : FindContinuation();
    if (mSilence == kFlushing && (mSilentFrames -= mHop) <= 0) mSilence = kOutputSilent;
    for (Channel& channel : mChannels) {
      std::copy(channel.output.begin() + mHop, channel.output.end(), channel.output.begin());
      std::fill(channel.output.begin() + mHop, channel.output.end(), 0);
      for (UInt32 i = 0; i < 2 * mHop; ++i) channel.output[i] += mWindow[i] * channel.input[best + i];
    }
    ContinueAt(mHop + best);
    return kNoError;
  }

  void ContinueAt(UInt32 frame) {
    mContinuesAt = frame;
    for (Channel& channel : mChannels) std::copy_n(channel.input.begin() + frame, mHop, channel.continuation.begin());
  }

  /// The place whose waveform is the most like the continuation; that itself while it can be reached.
  UInt32 FindContinuation() const {
    if (mContinuesAt >= 0 && mContinuesAt < 2 * SInt64{mReach}) return static_cast<UInt32>(mContinuesAt);
    const UInt32 stride = std::max((mReach + 16) >> 5, 1u);
    const Channel& channel = mChannels[0];
    Float32 bestLikeness = -std::numeric_limits<Float32>::infinity();
    UInt32 best = 0;
    for (UInt32 at = 0; at <= 2 * mReach; at += stride) {
      Float32 likeness;
      Zarn_dotpr(&channel.input[at], 1, channel.continuation.data(), 1, &likeness, mHop);
      if (likeness > bestLikeness) {
        bestLikeness = likeness;
        best = at;
      }
    }
    return best;
  }

  UInt32 mHop = 0;    // frames from window to window, half a window
  UInt32 mReach = 0;  // how far from its place a window may be taken, either way
  UInt32 mInputFrames = 0;
  bool mIsFloat = false;
  std::vector<Float32> mWindow;
  std::vector<Channel> mChannels;

  Float64 mRate = 1;
  Float64 mRemainder = 0;  // of an input frame
  SInt64 mContinuesAt = 0;
  UInt64 mMissing = 0;  // input frames that the next window still needs
  bool mIsFirstWindow = true;
  UInt32 mPlayed = 0;  // of the finished half of the output

  Silence mSilence = kSound;
  SInt64 mSilentFrames = 0;  // that have yet to go through the input or the output
};

}  // namespace

extern constexpr BuiltInUnit kOverlapAddTimeUnit{kComponentType_FormatConverterUnit, kUnitSubtype_OverlapAddTime,
                                                 "Quorvel: AUNotQuiteSoSimpleTime",
                                                 APFactory<AUBaseLookup, AUNotQuiteSoSimpleTime>::Factory};
