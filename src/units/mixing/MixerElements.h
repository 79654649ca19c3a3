#pragma once

#include "units/framework/AUBase.h"
#include "units/mixing/MixMatrix.h"
#include "units/mixing/MixerMeters.h"

/// What the inputs and the output of the mixer have in common. From the layouts on both sides follows how an input is
/// mixed.
template <class Element>
class MixerElement : public Element {
 public:
  using Samples = HvStreamBasicDescription::CommonPCMFormat;

  explicit MixerElement(AUBase& mixer);

  Samples GetSamples() const { return mSamples; }
  MixerMeters& Meters() { return mMeters; }
  void SetUpMeters();

  /// For any thread.
  HvAudioChannelLayout GetLayout() const { return *mLayout.Get(this->mUnit.Gate()); }

  /// With the same number of channels the layout and the matrix stay as they are.
  void SetStreamFormat(const HvStreamBasicDescription& format) override;
  std::vector<UInt32> GetChannelLayoutTags() const override { return {kChannelLayoutTag_UseDescriptions}; }
  HvAudioChannelLayout GetAudioChannelLayout(bool& outWritable) const override;
  void SetAudioChannelLayout(const AudioChannelLayout& layout) override;

 protected:
  /// Now the number of channels or the layout is another one.
  virtual void MixAnew() = 0;

 private:
  void UseUsualLayout();

  MixerMeters mMeters;
  std::atomic<Samples> mSamples;
  Published<HvAudioChannelLayout> mLayout;
};

class AUMultiChannelMixerInputElement : public MixerElement<AUInputElement> {
 public:
  explicit AUMultiChannelMixerInputElement(AUBase& mixer);

  RenderGate& Gate() override { return mGate; }

  std::vector<UInt32> GetParameterList() const override;

  /// For any thread.
  std::shared_ptr<const MixMatrix> GetMixMap() const { return mMixMap.Get(mUnit.Gate()); }
  void SetMixMap(HvMixMap map);
  /// Matches the numbers of channels. Each then goes to the output channel of its own number.
  void AllocMixMap();
  void MixAnew() override;
  /// On any thread.
  void Pan(Float32 position);
  /// Where it was panned last.
  Float32 Position() const { return mPosition; }

  /// For renders: the levels as they are, a row for each channel. They glide to those of the matrix times a gain.
  std::span<Float32> Levels() { return mLevels; }
  /// Takes them there at once.
  void CopyToDezippered(Float32 gain);

 private:
  void MixByLayouts();

  RenderGate mGate;
  Published<MixMatrix> mMixMap;
  std::vector<Float32> mLevels;
  std::atomic<Float32> mPosition{0};
};

class AUMultiChannelMixerOutputElement : public MixerElement<AUOutputElement> {
 public:
  using MixerElement::MixerElement;

 private:
  void MixAnew() override;
};
