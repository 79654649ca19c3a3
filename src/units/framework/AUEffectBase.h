#pragma once

#include <memory>
#include <vector>

#include "units/framework/AUBase.h"

class AUKernelBase;

/// Base of the effects: one input bus, one output bus and, in the usual case, a kernel for each channel that does
/// the work. The base pulls the input, bypasses, and calls the kernels for the kind of samples in use.
class AUEffectBase : public AUBase {
 public:
  /// Most effects work on Float32 samples; kFixed824 is the format of units that do not say otherwise.
  explicit AUEffectBase(AudioComponentInstance instance,
                        HvStreamBasicDescription::CommonPCMFormat samples = HvStreamBasicDescription::kFixed824,
                        bool processInPlace = true);
  ~AUEffectBase() override;

  void Initialize() override;
  void Cleanup() override;
  void Reset(UInt32 scope, UInt32 element) override;

  OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) override;
  OSStatus ProcessBufferLists(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output,
                              UInt32 frames) override;

  Float64 GetSampleRate() { return Output(0).GetStreamFormat().sampleRate; }
  /// Renders heed it. AudioUnitProcess does not: there it is up to the kernels.
  virtual bool ShouldBypassEffect() const { return mBypass; }

 protected:
  virtual std::unique_ptr<AUKernelBase> NewKernel() { return nullptr; }
  virtual void SetBypassEffect(bool bypass) { mBypass = bypass; }
  bool RendersInSlices() const override { return true; }

  /// One kernel then works on all channels: it is given each buffer whole, with the number of channels as the stride.
  void UseOnlyOneKernel(bool onlyOne = true) { mOnlyOneKernel = onlyOne; }
  const std::vector<std::unique_ptr<AUKernelBase>>& Kernels() const { return mKernels; }
  bool IsInputSilent(UInt32 actionFlags, UInt32 frames);

 private:
  void CheckFormats();
  void MaintainKernels();
  OSStatus ProcessSlices(UInt32& ioActionFlags, const AudioBufferList& input, const AudioBufferList& output,
                         UInt32 frames);
  template <class Sample>
  void ProcessBufferListsT(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output, UInt32 frames);

  UInt32 GetBypass() const { return ShouldBypassEffect(); }
  void SetBypass(UInt32 bypass);
  UInt32 GetInPlace() const { return mProcessInPlace; }
  void SetInPlace(UInt32 inPlace) { mProcessInPlace = inPlace != 0; }

  // Set while the unit is initialized.
  AUInputElement* mMainInput = nullptr;
  AUOutputElement* mMainOutput = nullptr;
  std::vector<std::unique_ptr<AUKernelBase>> mKernels;
  std::atomic<bool> mBypass{false};
  bool mProcessInPlace;
  bool mOnlyOneKernel = false;
  HvStreamBasicDescription::CommonPCMFormat mCommonFormat = HvStreamBasicDescription::kOther;
  UInt32 mBytesPerFrame = 0;
  UInt32 mChannelsPerBuffer = 0;
  SInt64 mTailFramesLeft = 0;  // of silent input that still may sound
  bool mRestartTail = true;
  BufferListStorage mInputSlice, mOutputSlice;
};

/// Processes the samples of one channel.
class AUKernelBase {
 public:
  explicit AUKernelBase(AUEffectBase& unit) : mUnit(unit) {}
  virtual ~AUKernelBase() = default;
  AUKernelBase(const AUKernelBase&) = delete;
  AUKernelBase& operator=(const AUKernelBase&) = delete;

  virtual void Reset() {}

  /// The samples lie stride apart; source and destination may be the same. A kernel has the overloads for the
  /// samples that its unit accepts. It clears ioSilence, which tells of silent input, when its output is not silent.
  virtual void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32 stride, bool& ioSilence);
  virtual void Process(const SInt32* source, SInt32* destination, UInt32 frames, UInt32 stride, bool& ioSilence);
  virtual void Process(const SInt16* source, SInt16* destination, UInt32 frames, UInt32 stride, bool& ioSilence);

  UInt32 GetChannelNumber() const { return mChannel; }
  void SetChannelNumber(UInt32 channel) { mChannel = channel; }

 protected:
  Float64 GetSampleRate() { return mUnit.GetSampleRate(); }
  Float32 GetParameter(UInt32 id) { return mUnit.Globals().GetParameter(id); }
  /// Whether any parameter of the unit changed since the last call; true the first time.
  bool ParametersChanged() {
    const UInt32 changes = mUnit.ParameterChanges();
    return std::exchange(mSeenChanges, changes) != changes;
  }

  AUEffectBase& mUnit;

 private:
  UInt32 mChannel = 0;
  UInt32 mSeenChanges = ~UInt32{0};
};
