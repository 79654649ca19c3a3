// A component as somebody outside writes it: against the public headers and the shared library alone.

#include <Quillon/Quillon.h>
#include <Sonorix/Sonorix.h>
#include <gtest/gtest.h>

#include <vector>

namespace {

/// A generator that plays the value of its only parameter.
struct Tone {
  AudioComponentPlugInInterface interface;
  Float32 level;
};

OSStatus Open(AudioComponentPlugInInterface* self, AudioComponentInstance) {
  reinterpret_cast<Tone*>(self)->level = 0.25f;
  return 0;
}

OSStatus Close(AudioComponentPlugInInterface* self) {
  delete reinterpret_cast<Tone*>(self);
  return 0;
}

OSStatus SetParameter(AudioComponentPlugInInterface* self, UInt32, UInt32, UInt32, Float32 value, UInt32) {
  reinterpret_cast<Tone*>(self)->level = value;
  return 0;
}

OSStatus Render(AudioComponentPlugInInterface* self, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames,
                AudioBufferList* data) {
  for (UInt32 i = 0; i < data->numberBuffers; ++i) {
    for (UInt32 frame = 0; frame < frames; ++frame) {
      static_cast<Float32*>(data->buffers[i].data)[frame] = reinterpret_cast<Tone*>(self)->level;
    }
  }
  return 0;
}

AudioComponentMethod Lookup(SInt16 selector) {
  switch (selector) {
    case kUnitSelector_SetParameter:
      return reinterpret_cast<AudioComponentMethod>(SetParameter);
    case kUnitSelector_Render:
      return reinterpret_cast<AudioComponentMethod>(Render);
    default:
      return nullptr;
  }
}

AudioComponentPlugInInterface* NewTone(const AudioComponentDescription*) {
  return &(new Tone{{Open, Close, Lookup, nullptr}, 0})->interface;
}

TEST(PlugIn, IsRegisteredFoundAndPlayed) {
  const AudioComponentDescription description{kComponentType_GeneratorUnit, SONORIX_4CC("tone"), SONORIX_4CC("mine"), 0,
                                              0};
  const QLStringRef name = QLStringCreateWithUTF8("Tone");
  const AudioComponent component = AudioComponentRegister(&description, name, 1, NewTone);
  QLRelease(name);
  ASSERT_NE(component, nullptr);
  ASSERT_EQ(AudioComponentFindNext(nullptr, &description), component);

  AudioUnit unit;
  ASSERT_EQ(AudioComponentInstanceNew(component, &unit), 0);
  ASSERT_EQ(AudioUnitSetParameter(unit, 0, kUnitScope_Global, 0, 0.5f, 0), 0);
  std::vector<Float32> samples(64);
  AudioBufferList list{1, {{1, static_cast<UInt32>(samples.size() * sizeof(Float32)), samples.data()}}};
  const AudioTimeStamp time{};
  ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 64, &list), 0);
  EXPECT_EQ(samples, std::vector<Float32>(64, 0.5f));
  EXPECT_EQ(AudioUnitInitialize(unit), -4);
  EXPECT_EQ(AudioComponentInstanceDispose(unit), 0);
}

}  // namespace
