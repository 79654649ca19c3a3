#include "support/Player.h"

namespace {

OSStatus Half(void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) std::fill_n(static_cast<Float32*>(buffer.data), frames, 0.5f);
  return 0;
}

/// Each of these begins the filters anew, which a render may be using.
TEST(LyrraEQThreads, BeginsAnewWhileItPlays) {
  const Unit unit = OpenBuiltInUnit(kComponentType_EffectUnit, kUnitSubtype_LyrraEQ);
  const HvStreamBasicDescription format(44100, HvStreamBasicDescription::kFloat32, 2, false);
  for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
    ASSERT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, scope), 0);
  }
  unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Half, nullptr}, kUnitScope_Input);
  ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{2, nullptr}), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  const Player player(unit);
  for (int i = 0; i < 50; ++i) {
    player.WaitForRender();
    ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{23, nullptr}), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 1), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_Bypass, 0), 0);
  }
}

}  // namespace
