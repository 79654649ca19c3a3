#include "units/sampler/voice/VoicePool.h"

VoicePool::VoicePool(const MIDIControlDelegate& controls, const ParameterMapManager& parameterMaps, Float64 sampleRate)
    : mControls(controls),
      mParameterMaps(parameterMaps),
      mUnitParameters{},
      mSampleRate(static_cast<Float32>(sampleRate)),
      mStreams(new SampleStreams),
      mVoices(new VoiceZone[kZones]) {
  LPFilter::Prepare();
  SampleLoops::Get();
  for (UInt32 i = kZones; i-- > 0;) mFree.push_back(&mVoices[i]);
}

VoiceZone* VoicePool::Start(ZoneState& zone, const VoiceStart& start) {
  if (mFree.empty() || !mFree.back()->Start(zone, *this, start)) return nullptr;
  VoiceZone* const voice = mFree.back();
  mFree.pop_back();
  return voice;
}

void VoicePool::End(VoiceZone& voice) {
  voice.End();
  mFree.push_back(&voice);
}

const ControlSource* VoicePool::GetControlSource(UInt32 id, UInt8 key) const {
  if (const ControlSource* source = mControls.GetControlSource(id, key)) return source;
  if (const UInt32 place = id - kSamplerParameter_Gain; place < kUnitParameters) return &mUnitParameters[place];
  return mParameterMaps.GetControlSource(id);
}
