#include <gmock/gmock.h>

#include "Sonorix/AudioCodec.h"
#include "support/Units.h"
#include "units/framework/AUBase.h"
#include "units/framework/HvComponent.h"

namespace {

/// What a plug-in that throws leaves behind.
int gAlive = 0;

struct Fragile : AUBase {
  static inline OSStatus sStatus = 0;
  static inline bool sInPostConstructor = false;

  explicit Fragile(AudioComponentInstance instance) : AUBase(instance, 0, 1) {
    if (sStatus && !sInPostConstructor) throw sStatus;
    ++gAlive;
  }
  ~Fragile() override { --gAlive; }
  void PostConstructor() override {
    if (sStatus && sInPostConstructor) throw sStatus;
  }
};

AudioComponent Register(OSType type, OSType subtype, OSType manufacturer, UInt32 flags = 0,
                        AudioComponentFactory factory = APFactory<AUBaseLookup, Fragile>::Factory) {
  const AudioComponentDescription description{type, subtype, manufacturer, flags, 0};
  const QLStringRef name = QLStringCreateWithUTF8("Fragile");
  const AudioComponent component = AudioComponentRegister(&description, name, 7, factory);
  QLRelease(name);
  return component;
}

TEST(Component, AreFoundInTheOrderOfTheirCodes) {
  constexpr OSType kType = SONORIX_4CC("ordr");
  const AudioComponent b = Register(kType, 2, 1);
  const AudioComponent a = Register(kType, 1, 1);
  const AudioComponent preferred = Register(kType, 1, 9);
  EXPECT_EQ(Register(kType, 1, 9, 0), nullptr) << "registered twice";
  EXPECT_EQ(Register(kType, 5, 5, 0x8000), nullptr) << "for the media server only";

  const AudioComponentDescription any{kType, 0, 0, 0, 0};
  std::vector<AudioComponent> found;
  for (AudioComponent next = nullptr; (next = AudioComponentFindNext(next, &any));) found.push_back(next);
  EXPECT_THAT(found, testing::ElementsAre(preferred, a, b));
  EXPECT_EQ(AudioComponentCount(&any), 3);

  const HvComponent one(kType, 0, 9), another(AudioComponentDescription{kType, 0, 9, 0, 0}, &one);
  EXPECT_EQ(one.Component(), preferred);
  EXPECT_EQ(one.Description().subtype, 1);
  EXPECT_EQ(another.Component(), nullptr);
}

TEST(Component, AnInstanceAnswersForItsComponent) {
  const AudioComponent component = Register(kComponentType_EffectUnit, 1, 1);
  const Unit unit(component);
  EXPECT_EQ(AudioComponentInstanceGetComponent(unit), component);
  AudioComponentDescription description;
  EXPECT_EQ(AudioComponentGetDescription(reinterpret_cast<AudioComponent>(AudioUnit(unit)), &description), 0);
  EXPECT_EQ(description.type, kComponentType_EffectUnit);
  UInt32 version = 0;
  EXPECT_EQ(AudioComponentGetVersion(component, &version), 0);
  EXPECT_EQ(version, 7);
}

TEST(Component, AFailedOpenLeavesNothing) {
  const AudioComponent component = Register(kComponentType_EffectUnit, 2, 1);
  for (const bool late : {false, true}) {
    Fragile::sInPostConstructor = late;
    Fragile::sStatus = kUnitError_FormatNotSupported;
    AudioComponentInstance instance;
    EXPECT_EQ(AudioComponentInstanceNew(component, &instance), kUnitError_FormatNotSupported);
    EXPECT_EQ(instance, nullptr);
    EXPECT_EQ(gAlive, 0);
  }
  Fragile::sStatus = 0;
}

TEST(Component, CallsThatAPlugInDoesNotOffer) {
  AudioComponentInstance instance;
  EXPECT_EQ(AudioComponentInstanceNew(nullptr, &instance), kComponentError_InvalidComponent);
  EXPECT_EQ(AudioComponentInstanceNew(Register(SONORIX_4CC("none"), 1, 1), &instance), -4);

  const Unit unit(Register(kComponentType_EffectUnit, 3, 1));
  EXPECT_EQ(AudioOutputUnitStart(unit), -4);
  EXPECT_EQ(AudioUnitProcess(unit, nullptr, nullptr, 0, nullptr), -4);
  EXPECT_FALSE(AudioComponentInstanceCanDo(unit, 8));
  EXPECT_TRUE(AudioComponentInstanceCanDo(unit, kUnitSelector_RemovePropertyListener));
  EXPECT_EQ(AudioUnitInitialize(nullptr), -50);

  // A codec has no unit calls, and a unit no codec calls.
  static AudioComponentPlugInInterface sCodec{
      [](AudioComponentPlugInInterface*, AudioComponentInstance) -> OSStatus { return 0; },
      [](AudioComponentPlugInInterface*) -> OSStatus { return 0; },
      [](SInt16 selector) -> AudioComponentMethod {
        constexpr auto reset = [](AudioComponentPlugInInterface*) -> OSStatus { return 77; };
        return selector == kCodecSelector_Reset ? reinterpret_cast<AudioComponentMethod>(+reset) : nullptr;
      },
      nullptr};
  const Unit codec(Register(kComponentType_Decoder, 1, 1, 0, [](const AudioComponentDescription*) { return &sCodec; }));
  EXPECT_EQ(AudioCodecReset(codec), 77);
  EXPECT_EQ(AudioCodecUninitialize(codec), -4);
  EXPECT_EQ(AudioCodecReset(nullptr), -50);
  EXPECT_EQ(AudioUnitReset(codec, 0, 0), -4);
  EXPECT_EQ(AudioOutputUnitStart(codec), -4);
  EXPECT_EQ(AudioCodecReset(unit), -4);
}

}  // namespace
