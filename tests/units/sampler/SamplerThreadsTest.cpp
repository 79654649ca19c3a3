#include <gtest/gtest.h>

#include "SineBank.h"
#include "Sonorix/AUSampler.h"
#include "platform/runtime/QLRef.h"
#include "support/Player.h"

namespace {

TEST(SamplerThreads, PlaysWhileTheInstrumentChanges) {
  const TemporaryFolder folder;
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(WriteSineBank(folder).c_str(), false));
  const Unit unit = OpenBuiltInUnit(kComponentType_MusicDevice, kUnitSubtype_Sampler);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  const Player player(unit);
  for (int round = 0; round < 20; ++round) {
    const auto play = [&] {
      for (UInt32 key = 60; key < 64; ++key) EXPECT_EQ(MusicDeviceMIDIEvent(unit, 0x90, key, 100, 0), 0);
      player.WaitForRender();
    };
    const auto state = unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo);
    play();
    EXPECT_EQ(unit.Set(kSamplerProperty_Gain, -6.0f, kSamplerScope_Layer), 0);
    EXPECT_EQ(unit.Set(kSamplerProperty_LoopEnabled, 0u, kSamplerScope_LayerItem, kSamplerItem_Zone), 0);
    AUSamplerNewElement added = {};
    EXPECT_EQ(unit.Set(kSamplerProperty_AddEnvelope, added, kSamplerScope_Layer), 0);
    EXPECT_EQ(unit.Set(kSamplerProperty_AddLayer, added, kSamplerScope_Instrument), 0);
    play();
    EXPECT_EQ(unit.Set(kSamplerProperty_Remove, UInt32{kSamplerItem_Envelope}, kSamplerScope_Layer), 0);
    EXPECT_EQ(unit.Set(kSamplerProperty_BankPreset, AUSamplerBankPreset{url, 0x79, 0, 0}), 0);
    play();
    EXPECT_EQ(unit.Set(kSamplerProperty_Remove, 0u, kSamplerScope_Instrument), 0);
    EXPECT_EQ(unit.Set(kUnitProperty_ClassInfo, state), 0);
    QLRelease(state);
    EXPECT_EQ(MusicDeviceMIDIEvent(unit, 0xE0, 0, static_cast<UInt32>(round), 0), 0);
  }
}

}  // namespace
