#include <algorithm>
#include <cmath>
#include <memory>

#include "AudioConverter/resampler/Resampler2.h"
#include "units/framework/AUBase.h"
#include "units/framework/AUMethods.h"
#include "units/framework/AUTimestampGenerator.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/HvHostTimeBase.h"

namespace {

constexpr Float64 kLowestRate = 1 / 32.0;
constexpr Float64 kHighestRate = 32;
constexpr Float64 kHighestRatio = 32768;  // of the resampler

constexpr UInt32 kFlags = kParameterFlags_ReadWrite | kParameterFlag_GlobalMeta | kParameterFlag_HighResolution;
constexpr AUParameterRow kVarispeedParameters[] = {
    {kVarispeedParameter_PlaybackRate, "playback rate", kParameterUnit_Rate, 0.25, 4, 1,
     kFlags | kParameterFlag_DisplayLogarithmic},
    {kVarispeedParameter_PlaybackPitch, "playback pitch", kParameterUnit_Cents, -2400, 2400, 0, kFlags},
};

/// The resamplers of one quality, and their hold on the filters that they share with all others.
class VarispeedResamplers {
 public:
  VarispeedResamplers(UInt32 count, SInt32 quality) : mQuality(quality) {
    for (UInt32 i = 0; i < count; ++i) {
      mResamplers.push_back(std::make_unique<Resampler2>(1, 1, FourCC("norm"), quality, kConverterPrimeMethod_None, 0));
    }
    Resampler2::InitializeVarispeedMode(mQuality);
  }
  ~VarispeedResamplers() { Resampler2::ShutdownVarispeedMode(mQuality); }
  VarispeedResamplers(const VarispeedResamplers&) = delete;
  VarispeedResamplers& operator=(const VarispeedResamplers&) = delete;

  std::span<const std::unique_ptr<Resampler2>> All() const { return mResamplers; }
  Resampler2& First() const { return *mResamplers[0]; }

 private:
  const SInt32 mQuality;
  std::vector<std::unique_ptr<Resampler2>> mResamplers;
};

/// Plays faster or slower like a tape machine. The two sides may have different sample rates.
class AUVarispeed : public AUBase {
 public:
  explicit AUVarispeed(AudioComponentInstance instance) : AUBase(instance, 1, 1) {
    static constexpr AUPropertyRow kProperties[] = {
        AUProperty<&AUVarispeed::GetBypass, &AUVarispeed::SetBypass>(kUnitProperty_Bypass, kGlobalScope, true),
        AUProperty<&AUVarispeed::GetRenderQuality, &AUVarispeed::SetRenderQuality>(kUnitProperty_RenderQuality),
    };
    UseSamples(HvStreamBasicDescription::kFloat32);
    UseParameters(kVarispeedParameters);
    UseProperties(kProperties);
  }

  void Initialize() override {
    const HvStreamBasicDescription& input = Input(0).GetStreamFormat();
    const HvStreamBasicDescription& output = Output(0).GetStreamFormat();
    if (input.channelsPerFrame != output.channelsPerFrame || !IsSampleRate(input.sampleRate) ||
        !IsSampleRate(output.sampleRate)) {
      Throw(kUnitError_FormatNotSupported);
    }
    mRatio = input.sampleRate / output.sampleRate;
    // A single output frame may take more input than a slice.
    const Float64 most = std::max<Float64>(GetMaxFramesPerSlice(), std::min(kHighestRate * mRatio, kHighestRatio));
    mInput.assign(input.channelsPerFrame, std::vector<Float32>(static_cast<size_t>(most) + 2));
    CreateResamplers();
    mTimestamps.Reset();
  }

  void Cleanup() override {
    mResamplers.reset();
    mInput.clear();
  }

  void Reset(UInt32 scope, UInt32 element) override {
    AUBase::Reset(scope, element);
    if (mResamplers) {
      for (const auto& resampler : mResamplers->All()) resampler->Reset();
    }
    mTimestamps.Reset();
  }

  OSStatus Render(UInt32&, const AudioTimeStamp& timeStamp, UInt32 frames) override {
    const bool isBypassed = mBypass != 0;
    const Float64 rate = isBypassed ? 1 : PlaybackRate();
    const Float64 ratio = rate * mRatio;
    const auto chunk = static_cast<UInt32>(std::clamp<Float64>(GetMaxFramesPerSlice() / ratio, 1, UINT32_MAX));
    mTimestamps.AddOutputTime(timeStamp, frames, 1 / rate);
    for (UInt32 done = 0; done < frames;) {
      const UInt32 count = std::min(chunk, frames - done);
      for (const auto& resampler : mResamplers->All()) {
        resampler->SetVarispeedRate(ratio);
        resampler->SetBypass(isBypassed);
      }
      const UInt32 sourceFrames = mResamplers->First().GetNumberOfSourceFrames(count);
      if (const OSStatus status = FetchInput(sourceFrames, timeStamp, done, ratio)) return status;
      Resample(done, count);
      done += count;
    }
    return kNoError;
  }

  void SetParameter(UInt32 id, UInt32 scope, UInt32, Float32 value, UInt32) override {
    if (scope != kUnitScope_Global) Throw(kUnitError_InvalidScope);
    if (std::isnan(value)) Throw(kUnitError_InvalidPropertyValue);
    SetRamp(Globals(), id, value, value);
  }

  /// The rate and the pitch are two ways to say the same.
  void SetRamp(AUElement& element, UInt32 id, Float32 value, Float32 endValue) override {
    AUBase::SetRamp(element, id, value, endValue);
    if (&element != &Globals()) return;
    const bool isRate = id == kVarispeedParameter_PlaybackRate;
    const auto convert = [isRate](Float64 number) {
      return static_cast<Float32>(isRate ? 1200 * std::log2(std::max(number, 0.0)) : std::exp2(number / 1200));
    };
    AUBase::SetRamp(element, isRate ? kVarispeedParameter_PlaybackPitch : kVarispeedParameter_PlaybackRate,
                    convert(value), convert(endValue));
  }

  Float64 GetLatency() override {
    if (!mResamplers) return 0;
    return InputSeconds(mResamplers->First().GetPrimeInfo().leadingFrames) / (mBypass ? 1 : PlaybackRate());
  }
  Float64 GetTailTime() override {
    if (!mResamplers) return 0;
    const AudioConverterPrimeInfo prime = mResamplers->First().GetPrimeInfo();
    return InputSeconds(prime.leadingFrames + prime.trailingFrames) / PlaybackRate();
  }
  QLURLRef CopyIconLocation() override { return CopySystemIconLocation(); }
  bool SupportsTail() override { return true; }

  std::span<const AUChannelInfo> SupportedNumChannels() override {
    static constexpr AUChannelInfo kAnyButTheSame[] = {{-1, -1}};
    return kAnyButTheSame;
  }

 private:
  UInt32 GetBypass() const { return mBypass; }
  void SetBypass(UInt32 bypass) { mBypass = bypass; }

  UInt32 GetRenderQuality() const { return mQuality; }
  void SetRenderQuality(UInt32 quality) {
    if (quality > kSampleRateQuality_Highest) Throw(kGenericError_Parameter);
    if (quality == mQuality) return;
    mQuality = quality;
    if (mResamplers) CreateResamplers();
  }

  Float64 PlaybackRate() {
    return std::clamp<Float64>(Globals().GetParameter(kVarispeedParameter_PlaybackRate), kLowestRate, kHighestRate);
  }
  Float64 InputSeconds(UInt32 frames) { return frames / Input(0).GetStreamFormat().sampleRate; }

  /// One does both channels of stereo; otherwise each channel has its own.
  void CreateResamplers() {
    const size_t channels = mInput.size();
    auto resamplers = std::make_unique<VarispeedResamplers>(channels == 2 ? 1 : channels, mQuality);
    for (const auto& resampler : resamplers->All()) {
      if (channels == 2) {
        resampler->SetInputProc(GiveStereo, this);
      } else {
        resampler->SetInputProc(GiveChannel, this);
      }
    }
    mResamplers = std::move(resamplers);
  }

  /// Gathers what the next output frames need, in pieces that the source can give.
  OSStatus FetchInput(UInt32 frames, const AudioTimeStamp& outputTime, UInt32 outputFrame, Float64 ratio) {
    const Float64 scalar = outputTime.flags & kAudioTimeStamp_RateScalarValid ? outputTime.rateScalar : 1;
    const Float64 secondsPerFrame = scalar / Output(0).GetStreamFormat().sampleRate;
    for (UInt32 done = 0; done < frames;) {
      const UInt32 piece = std::min(frames - done, GetMaxFramesPerSlice());
      AudioTimeStamp time = mTimestamps.GenerateInputTime(piece);
      time.hostTime += HvHostTimeBase::FromSeconds((outputFrame + done / ratio) * secondsPerFrame);
      UInt32 flags = 0;
      if (const OSStatus status = Input(0).PullWholeInput(flags, time, piece)) return status;
      const AudioBufferList& list = Input(0).GetBufferList();
      for (UInt32 i = 0; i < mInput.size(); ++i) {
        std::copy_n(static_cast<const Float32*>(list.buffers[i].data), piece, &mInput[i][done]);
      }
      done += piece;
    }
    return kNoError;
  }

  void Resample(UInt32 frame, UInt32 count) {
    const AudioBufferList& list = Output(0).GetBufferList();
    const auto output = [&](UInt32 channel) { return static_cast<Float32*>(list.buffers[channel].data) + frame; };
    mInputRead = 0;
    if (mInput.size() == 2) return mResamplers->First().Process2(output(0), output(1), count, 1);
    for (mChannel = 0; mChannel < mInput.size(); ++mChannel) {
      mInputRead = 0;
      mResamplers->All()[mChannel]->Process(output(mChannel), count, 1);
    }
  }

  static void GiveChannel(Float32* destination, UInt32 frames, void* client) {
    auto& self = *static_cast<AUVarispeed*>(client);
    std::copy_n(&self.mInput[self.mChannel][self.mInputRead], frames, destination);
    self.mInputRead += frames;
  }
  static void GiveStereo(Float32* left, Float32* right, UInt32 frames, void* client) {
    auto& self = *static_cast<AUVarispeed*>(client);
    std::copy_n(&self.mInput[0][self.mInputRead], frames, left);
    std::copy_n(&self.mInput[1][self.mInputRead], frames, right);
    self.mInputRead += frames;
  }

  std::atomic<UInt32> mBypass{0};
  UInt32 mQuality = kSampleRateQuality_Highest;
  std::unique_ptr<VarispeedResamplers> mResamplers;  // while initialized
  AUTimestampGenerator mTimestamps{false};
  Float64 mRatio = 1;  // of the sample rates

  std::vector<std::vector<Float32>> mInput;  // of each channel, for the output frames in work
  UInt32 mInputRead = 0;
  UInt32 mChannel = 0;
};

}  // namespace

extern constexpr BuiltInUnit kVarispeedUnit{kComponentType_FormatConverterUnit, kUnitSubtype_Varispeed,
                                            "Quorvel: AUVarispeed", APFactory<AUBaseLookup, AUVarispeed>::Factory};
