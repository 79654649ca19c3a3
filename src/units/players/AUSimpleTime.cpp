#include <algorithm>
#include <array>
#include <bit>

#include "kernels/BufferChannel.h"
#include "platform/Saturate.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "units/players/AUStretchBase.h"

namespace {

constexpr Float64 kSegmentSeconds = 0.0625;

/// What becomes of one piece of input. The first fade of a pair writes over the last output, the second is added.
enum Step : UInt8 {
  kCopy = 0,
  kFadeIn = 1,
  kFadeOut = 2,
  kFade = 3,
  kNextInput = 4,  // then the piece is used up
  kEmit = 8        // then a piece of output is ready
};

/// Whole pieces, and between some of them a crossfade that leaves out a piece or repeats one.
struct Speed {
  const char* name;
  Float32 below;  // parameter values up to here
  Float32 rate;
  SInt32 direction;  // 1 is faster
  UInt32 steps;
  std::array<UInt8, 6> pattern;
};
constexpr UInt8 kWhole = kCopy | kNextInput | kEmit;
constexpr Speed kSpeeds[] = {
    {"Very Slow", 0.583333f, 0.5f, -1, 3, {kCopy | kEmit, kFadeIn | kNextInput, kFadeOut | kEmit}},
    {"Slower", 0.733333f, 0.666667f, -1, 4, {kWhole, kCopy | kEmit, kFadeIn | kNextInput, kFadeOut | kEmit}},
    {"Slow", 0.9f, 0.8f, -1, 6, {kWhole, kWhole, kWhole, kCopy | kEmit, kFadeIn | kNextInput, kFadeOut | kEmit}},
    {"Normal", 1.125f, 1, 0, 1, {kWhole}},
    {"Fast", 1.375f, 1.25f, 1, 5, {kWhole, kWhole, kWhole, kFadeOut | kNextInput, kFadeIn | kNextInput | kEmit}},
    {"Faster", 1.75f, 1.5f, 1, 3, {kWhole, kFadeOut | kNextInput, kFadeIn | kNextInput | kEmit}},
    {"Very Fast", 0, 2, 1, 2, {kFadeOut | kNextInput, kFadeIn | kNextInput | kEmit}},
};
constexpr UInt32 kNormal = 3;
constexpr auto kSpeedNames = [] {
  std::array<const char*, std::size(kSpeeds)> names;
  for (size_t i = 0; i < names.size(); ++i) names[i] = kSpeeds[i].name;
  return names;
}();

UInt32 SpeedOf(Float32 rate) {
  UInt32 speed = 0;
  while (speed + 1 < std::size(kSpeeds) && !(rate < kSpeeds[speed].below)) ++speed;
  return speed;
}

constexpr AUParameterRow kSimpleTimeParameters[] = {{.id = kStretchParameter_Rate,
                                                     .name = "rate",
                                                     .unit = kParameterUnit_Rate,
                                                     .minimum = 0.5f,
                                                     .maximum = 2,
                                                     .defaultValue = 1,
                                                     .valueNames = kSpeedNames}};

/// Samples of either kind, as the words that they are in memory.
using Words = std::vector<SInt32>;

void FadeFloat(const Words& source, Words& destination, UInt32 frames, bool fadesIn, bool adds) {
  const Float32 step = (fadesIn ? 1.0f : -1.0f) / static_cast<Float32>(frames);
  Float32 gain = fadesIn ? 0 : 1;
  for (UInt32 i = 0; i < frames; ++i, gain += step) {
    const Float32 before = adds ? std::bit_cast<Float32>(destination[i]) : 0;
    destination[i] = std::bit_cast<SInt32>(before + std::bit_cast<Float32>(source[i]) * gain);
  }
}

/// The two gains of a crossfade add up to one in every frame.
void FadeFixed(const Words& source, Words& destination, UInt32 frames, bool fadesIn, bool adds) {
  const SInt64 one = SInt64{1} << 32;
  const SInt64 step = fadesIn ? one / frames : -(one / frames);
  SInt64 gain = fadesIn ? 0 : one;
  for (UInt32 i = 0; i < frames; ++i, gain += step) {
    const auto faded = static_cast<UInt32>(source[i] * (gain >> 16) >> 16);
    destination[i] = static_cast<SInt32>(faded + (adds ? static_cast<UInt32>(destination[i]) : 0));
  }
}

/// Plays at one of seven speeds, with little work.
class AUSimpleTime : public AUStretchBase {
 public:
  explicit AUSimpleTime(AudioComponentInstance instance) : AUStretchBase(instance) {
    UseParameters(kSimpleTimeParameters);
  }

  void Initialize() override {
    AUStretchBase::Initialize();
    const HvStreamBasicDescription& format = Output(0).GetStreamFormat();
    mSegmentFrames = SaturateTo<UInt32>(kSegmentSeconds * format.sampleRate);
    if (mSegmentFrames < 2) Throw(kUnitError_FormatNotSupported);
    mChannels = format.channelsPerFrame;
    mFade = format.IsFloat() ? FadeFloat : FadeFixed;
    for (UInt32 i = 0; i < mChannels; ++i) {
      mInput[i].resize(mSegmentFrames);
      mOutput[i].resize(mSegmentFrames);
    }
    Reset(kUnitScope_Global, 0);
  }

  void Reset(UInt32 scope, UInt32 element) override {
    AUStretchBase::Reset(scope, element);
    mReady = mNextStep = 0;
    mNeedsInput = true;
  }

  /// The nearest speed is taken.
  void SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) override {
    if (scope == kUnitScope_Global && id == kStretchParameter_Rate) value = kSpeeds[SpeedOf(value)].rate;
    AUStretchBase::SetParameter(id, scope, element, value, bufferOffset);
  }

  OSStatus Render(UInt32&, const AudioTimeStamp& timeStamp, UInt32 frames) override {
    BeginOutput(timeStamp, frames, CurrentSpeed().rate);
    AudioBufferList& output = Output(0).GetBufferList();
    for (UInt32 done = 0; done < frames;) {
      if (mReady > 0) {
        const UInt32 count = std::min(mReady, frames - done);
        for (UInt32 i = 0; i < mChannels; ++i) {
          CopyChannel<SInt32>(count, {mOutput[i].data() + PieceFrames() - mReady, 1}, ChannelAt(output, i, done));
        }
        mReady -= count;
        done += count;
        continue;
      }
      if (mNextStep == 0 && WantsNewSpeed()) {
        if (!mNeedsInput) {
          PlayPiece();
          continue;
        }
        TakeNewSpeed();
      }
      if (mSpeed == kNormal) {
        return PullFrames(frames - done, [&](const AudioBufferList& input, UInt32 before, UInt32 count) {
          for (UInt32 i = 0; i < mChannels; ++i) {
            CopyChannel<SInt32>(count, ChannelAt(input, i, 0), ChannelAt(output, i, done + before));
          }
        });
      }
      if (const OSStatus status = MakePiece()) return status;
    }
    return kNoError;
  }

 private:
  static BufferChannel<SInt32> ChannelAt(const AudioBufferList& list, UInt32 channel, UInt32 frame) {
    BufferChannel<SInt32> at(list, channel);
    at.data += frame * at.stride;
    return at;
  }

  const Speed& CurrentSpeed() const { return kSpeeds[mIsBypassed ? kNormal : mSpeed]; }
  UInt32 PieceFrames() const { return kSpeeds[mSpeed].direction > 0 ? mSegmentFrames / 2 : mSegmentFrames; }

  bool WantsNewSpeed() {
    return SpeedOf(Globals().GetParameter(kStretchParameter_Rate)) != mSpeed || IsBypassed() != mIsBypassed;
  }

  /// Slow patterns end with the beginning of a piece that the next one would play.
  void PlayPiece() {
    mReady = PieceFrames();
    for (UInt32 i = 0; i < mChannels; ++i) std::copy_n(mInput[i].begin(), mReady, mOutput[i].begin());
    mNeedsInput = true;
  }

  /// Between two patterns only, where no fade is under way.
  void TakeNewSpeed() {
    mSpeed = SpeedOf(Globals().GetParameter(kStretchParameter_Rate));
    mIsBypassed = IsBypassed();
  }

  OSStatus MakePiece() {
    const UInt32 frames = PieceFrames();
    if (mNeedsInput) {
      const OSStatus status = PullFrames(frames, [&](const AudioBufferList& input, UInt32 before, UInt32 count) {
        for (UInt32 i = 0; i < mChannels; ++i) {
          CopyChannel<SInt32>(count, ChannelAt(input, i, 0), {mInput[i].data() + before, 1});
        }
      });
      if (status != kNoError) return status;
      mNeedsInput = false;
    }

    const Speed& speed = CurrentSpeed();
    const UInt8 step = speed.pattern[mNextStep];
    mNextStep = (mNextStep + 1) % speed.steps;
    const bool fadesIn = (step & kFade) == kFadeIn;
    for (UInt32 i = 0; i < mChannels; ++i) {
      if ((step & kFade) == kCopy) {
        std::copy_n(mInput[i].begin(), frames, mOutput[i].begin());
      } else {
        mFade(mInput[i], mOutput[i], frames, fadesIn, fadesIn == (speed.direction > 0));
      }
    }
    if (step & kNextInput) mNeedsInput = true;
    if (step & kEmit) mReady = frames;
    return kNoError;
  }

  UInt32 mSegmentFrames = 0;
  UInt32 mChannels = 0;
  decltype(&FadeFloat) mFade = nullptr;
  Words mInput[2], mOutput[2];  // a piece of each channel

  UInt32 mSpeed = kNormal;
  bool mIsBypassed = false;
  UInt32 mNextStep = 0;
  bool mNeedsInput = true;
  UInt32 mReady = 0;  // frames of the output that were not yet played
};

}  // namespace

extern constexpr BuiltInUnit kSimpleTimeUnit{kComponentType_FormatConverterUnit, kUnitSubtype_SimpleTime,
                                             "Quorvel: AUSimpleTime", APFactory<AUBaseLookup, AUSimpleTime>::Factory};
