#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>

#include "units/framework/AUEffectBase.h"

/// A value that such an effect shows for each of its cores. The number of the core is added to the ID.
template <class Core>
struct MeterRow {
  AUParameterRow parameter;
  Float32 (Core::*read)() const;
  Float32 atRest;  // while the unit is not initialized
};

/// Base of the effects that turn the level by what they hear: every channel has a core of its own, but two channels
/// share one, so that the stereo image stays. A core has Process(sources, destinations, frames, settings),
/// ProcessSilence and its meters. Its unit has kMeters and a ReadSettings that makes Core::Settings of the parameters.
template <class Unit, class Core>
class LinkedEffect : public AUEffectBase {
 public:
  explicit LinkedEffect(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFloat32) {}

  void Initialize() override {
    AUEffectBase::Initialize();
    const UInt32 channels = Output(0).GetStreamFormat().channelsPerFrame;
    auto cores = std::make_shared<Cores>();
    for (UInt32 i = 0; i < CoresFor(channels); ++i) cores->push_back(std::make_unique<Core>(GetSampleRate()));
    const bool isOtherList = std::exchange(mListedCores, cores->size()) != cores->size();
    mCores.Set(Gate(), std::move(cores));
    if (isOtherList) PropertyChanged(kUnitProperty_ParameterList, kUnitScope_Global, 0);
  }
  void Cleanup() override {
    mCores.Set(Gate(), nullptr);
    AUEffectBase::Cleanup();
  }
  void Reset(UInt32 scope, UInt32 element) override {
    if (const auto cores = mCores.Get()) {
      for (const auto& core : *cores) core->Reset();
    }
    AUEffectBase::Reset(scope, element);
  }

  OSStatus ProcessBufferLists(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output,
                              UInt32 frames) override {
    const Cores* const cores = mCores.ForRender();
    const UInt32 channels = std::min(input.numberBuffers, output.numberBuffers);
    const bool isSilent = IsInputSilent(ioActionFlags, frames);
    if (!isSilent) ioActionFlags &= ~UInt32{kRenderAction_OutputIsSilence};
    const auto settings = static_cast<Unit*>(this)->ReadSettings();
    for (UInt32 i = 0; cores && i < cores->size(); ++i) {
      const UInt32 first = i, second = CoresFor(channels) < channels ? 1 : i;
      if (second >= channels) break;
      const auto source = [&](UInt32 channel) { return static_cast<const Float32*>(input.buffers[channel].data); };
      const auto destination = [&](UInt32 channel) { return static_cast<Float32*>(output.buffers[channel].data); };
      Core& core = *(*cores)[i];
      if (isSilent) {
        core.ProcessSilence();
      } else if (ShouldBypassEffect()) {
        break;
      } else if (first == second) {
        core.template Process<1>({source(first)}, {destination(first)}, frames, settings);
      } else {
        core.template Process<2>({source(0), source(1)}, {destination(0), destination(1)}, frames, settings);
      }
    }
    if (isSilent) FillWithSilence(output);
    return kNoError;
  }

  Float32 GetParameter(UInt32 id, UInt32 scope, UInt32 element) override {
    const auto* meter = scope == kUnitScope_Global ? FindMeter(id) : nullptr;
    if (!meter) return AUEffectBase::GetParameter(id, scope, element);
    if (ShouldBypassEffect()) return 0;
    const auto cores = mCores.Get();
    if (!cores) return meter->atRest;
    const size_t core = cores->size() == 1 ? 0 : id - meter->parameter.id;
    return core < cores->size() ? ((*cores)[core].get()->*meter->read)() : meter->atRest;
  }

  /// The meters are there from the first initialization on.
  std::vector<UInt32> GetParameterList(UInt32 scope) override {
    std::vector<UInt32> ids = AUEffectBase::GetParameterList(scope);
    for (const auto& meter : Unit::kMeters) {
      for (UInt32 i = 0; scope == kUnitScope_Global && i < mListedCores; ++i) ids.push_back(meter.parameter.id + i);
    }
    return ids;
  }
  AudioUnitParameterInfo GetParameterInfo(UInt32 scope, UInt32 id) override {
    const auto* meter = scope == kUnitScope_Global ? FindMeter(id) : nullptr;
    if (!meter) return AUEffectBase::GetParameterInfo(scope, id);
    AudioUnitParameterInfo info = Describe(meter->parameter);
    if (CoresFor(Output(0).GetStreamFormat().channelsPerFrame) > 1) {
      const std::string name =
          std::string(meter->parameter.name) + " (" + std::to_string(id - meter->parameter.id + 1) + ")";
      std::strncpy(info.name, name.c_str(), sizeof info.name - 1);
      info.nameString = NameInUserLanguage(name.c_str());
    }
    return info;
  }

  QLURLRef CopyIconLocation() override { return CopySystemIconLocation(); }
  bool SupportsTail() override { return true; }

 private:
  using Cores = std::vector<std::unique_ptr<Core>>;

  static UInt32 CoresFor(UInt32 channels) { return channels == 2 ? 1 : channels; }

  const MeterRow<Core>* FindMeter(UInt32 id) {
    const UInt32 channels = Output(0).GetStreamFormat().channelsPerFrame;
    for (const auto& meter : Unit::kMeters) {
      if (id >= meter.parameter.id && id - meter.parameter.id < channels) return &meter;
    }
    return nullptr;
  }

  Published<Cores> mCores;
  size_t mListedCores = 0;
};
