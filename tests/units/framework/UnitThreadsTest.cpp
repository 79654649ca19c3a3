#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "support/Player.h"
#include "support/Units.h"
#include "units/framework/AUEffectBase.h"

namespace {

/// Keeps a history whose memory a reset replaces, as filters with delay lines do. Formats may change at any time.
class Delay : public AUEffectBase {
 public:
  static constexpr AUParameterRow kParameters[] = {{0, "gain", kParameterUnit_LinearGain, 0, 1, 1}};

  explicit Delay(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFloat32) {
    UseParameters(kParameters);
  }
  bool StreamFormatWritable(UInt32, UInt32) override { return true; }

 private:
  struct Kernel : AUKernelBase {
    using AUKernelBase::AUKernelBase;
    void Reset() override { mHistory = std::make_unique<Float32[]>(64); }
    void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32, bool&) override {
      const Float32 gain = GetParameter(0);
      for (UInt32 i = 0; i < frames; ++i) {
        Float32& past = mHistory[i % 64];
        destination[i] = gain * std::exchange(past, source[i]);
      }
    }
    std::unique_ptr<Float32[]> mHistory = std::make_unique<Float32[]>(64);
  };
  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<Kernel>(*this); }
};

OSStatus Fill(void* value, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) {
    std::fill_n(static_cast<Float32*>(buffer.data), frames, *static_cast<Float32*>(value));
  }
  return 0;
}

void Ignore(void*, AudioUnit, UInt32, UInt32, UInt32) {}

TEST(AudioUnitThreads, ChangesMeetRenders) {
  const Unit unit = OpenUnit<Delay>(), upstream = OpenUnit<Delay>();
  Float32 one = 1;
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Fill, &one}, kUnitScope_Input), 0);
  ASSERT_EQ(upstream.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Fill, &one}, kUnitScope_Input), 0);
  ASSERT_EQ(AudioUnitInitialize(upstream), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);

  const Player player(unit);
  for (int i = 0; i < 300; ++i) {
    player.WaitForRender();
    // A callback's data may go as soon as the callback was exchanged or removed.
    const auto value = std::make_unique<Float32>(i);
    ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Fill, value.get()}, kUnitScope_Input), 0);
    ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
    ASSERT_EQ(AudioUnitSetParameter(unit, 0, kUnitScope_Global, 0, 0.5f, 0), 0);
    player.WaitForRender();
    ASSERT_EQ(unit.Set(kUnitProperty_Connection, AudioUnitConnection{upstream, 0, 0}, kUnitScope_Input), 0);
    ASSERT_EQ(AudioUnitReset(upstream, kUnitScope_Global, 0), 0);
    ASSERT_EQ(AudioUnitAddRenderNotify(unit, Fill, value.get()), 0);
    ASSERT_EQ(AudioUnitAddPropertyListener(unit, kUnitProperty_LastRenderError, Ignore, &one), 0);
    ASSERT_EQ(unit.Set(kUnitProperty_SampleRate, i % 2 ? 48000.0 : 44100.0, kUnitScope_Output), 0);
    player.WaitForRender();
    ASSERT_EQ(AudioUnitRemoveRenderNotify(unit, Fill, value.get()), 0);
    ASSERT_EQ(AudioUnitUninitialize(unit), 0);
    ASSERT_EQ(AudioUnitRemovePropertyListenerWithUserData(unit, kUnitProperty_LastRenderError, Ignore, &one), 0);
    ASSERT_EQ(AudioUnitInitialize(unit), 0);
  }
  ASSERT_EQ(unit.Set(kUnitProperty_Connection, AudioUnitConnection{}, kUnitScope_Input), 0);
}

TEST(AudioUnitThreads, AResetIsHeardAsSilence) {
  const Unit unit = OpenUnit<Delay>();
  Float32 one = 1;
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Fill, &one}, kUnitScope_Input), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  std::thread resets([&] {
    for (int i = 0; i < 2000; ++i) AudioUnitReset(unit, kUnitScope_Global, 0);
  });
  // A sample is what the delay holds, 0 after a reset, or silence: never anything else, never an error.
  ChannelSamples samples(2, 64);
  for (int i = 0; i < 5000; ++i) {
    const AudioTimeStamp stamp = SampleTime(i * 64);
    ASSERT_EQ(AudioUnitRender(unit, nullptr, &stamp, 0, 64, &samples.Prepare()), 0);
    for (const Float32 sample : samples[0]) ASSERT_TRUE(sample == 0 || sample == 1);
  }
  resets.join();
}

/// Lets others act when it has pulled its input but not used it yet.
class Interrupted : public AUBase {
 public:
  explicit Interrupted(AudioComponentInstance instance) : AUBase(instance, 1, 1) {
    UseSamples(HvStreamBasicDescription::kFloat32);
  }
  OSStatus Render(UInt32& flags, const AudioTimeStamp& time, UInt32 frames) override {
    if (const OSStatus status = Input(0).PullInput(flags, time, 0, frames)) return status;
    sInterruption();
    Input(0).Buffers().CopyContentsTo(Output(0).GetBufferList());
    return 0;
  }
  static inline std::function<void()> sInterruption;
};

TEST(AudioUnitThreads, BuffersOfAUnitOutliveItsChanges) {
  const Unit unit = OpenUnit<Interrupted>(), upstream = OpenUnit<Delay>();
  Float32 one = 1;
  ASSERT_EQ(upstream.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Fill, &one}, kUnitScope_Input), 0);
  ASSERT_EQ(unit.Set(kUnitProperty_Connection, AudioUnitConnection{upstream, 0, 0}, kUnitScope_Input), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  const auto setChannels = [&](UInt32 channels) {
    const AudioStreamBasicDescription format =
        HvStreamBasicDescription(44100, HvStreamBasicDescription::kFloat32, channels, false);
    for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output}) {
      ASSERT_EQ(upstream.Set(kUnitProperty_StreamFormat, format, scope), 0);
    }
  };
  const std::function<void()> changes[] = {[&] { setChannels(8); },
                                           [&] { ASSERT_EQ(AudioUnitUninitialize(upstream), 0); }};
  for (const auto& change : changes) {
    setChannels(2);
    ASSERT_EQ(AudioUnitInitialize(upstream), 0);
    Interrupted::sInterruption = [&] { std::thread(change).join(); };
    ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
    ASSERT_EQ(AudioUnitReset(upstream, kUnitScope_Global, 0), 0);
    ChannelSamples samples(2, 64);
    const AudioTimeStamp stamp = SampleTime(0);
    ASSERT_EQ(AudioUnitRender(unit, nullptr, &stamp, 0, 64, &samples.Prepare()), 0);
  }
}

TEST(AudioUnitThreads, AUnitStaysWhileItsBuffersAreInUse) {
  const Unit unit = OpenUnit<Interrupted>(), effect = OpenUnit<Delay>();
  std::optional<Unit> source = OpenUnit<Delay>();
  Float32 one = 1;
  ASSERT_EQ(source->Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Fill, &one}, kUnitScope_Input), 0);
  // The effect works in place and hands on what it was lent.
  ASSERT_EQ(effect.Set(kUnitProperty_Connection, AudioUnitConnection{*source, 0, 0}, kUnitScope_Input), 0);
  ASSERT_EQ(unit.Set(kUnitProperty_Connection, AudioUnitConnection{effect, 0, 0}, kUnitScope_Input), 0);
  for (const AudioUnit initialized : {AudioUnit(*source), AudioUnit(effect), AudioUnit(unit)}) {
    ASSERT_EQ(AudioUnitInitialize(initialized), 0);
  }
  std::thread removal;
  Interrupted::sInterruption = [&] {
    removal = std::thread([&] {
      EXPECT_EQ(effect.Set(kUnitProperty_Connection, AudioUnitConnection{}, kUnitScope_Input), 0);
      source.reset();
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  };
  ChannelSamples samples(2, 64);
  const AudioTimeStamp stamp = SampleTime(0);
  EXPECT_EQ(AudioUnitRender(unit, nullptr, &stamp, 0, 64, &samples.Prepare()), 0);
  removal.join();
}

TEST(AudioUnitThreads, ASourceMayWaitForWhoeverTakesAnotherAway) {
  const Unit unit = OpenUnit<Delay>();
  struct {
    std::mutex lock;
    std::atomic<bool> isCalled{false};
  } application;
  constexpr AURenderCallback locking = [](void* client, UInt32*, const AudioTimeStamp*, UInt32, UInt32,
                                          AudioBufferList*) -> OSStatus {
    auto& [lock, isCalled] = *static_cast<decltype(application)*>(client);
    isCalled = true;
    const std::lock_guard guard(lock);
    return 0;
  };
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{locking, &application}, kUnitScope_Input), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  std::unique_lock lock(application.lock);
  const Player player(unit);
  while (!application.isCalled) std::this_thread::yield();
  EXPECT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{}, kUnitScope_Input), 0);
  lock.unlock();
}

/// A unit whose calls are serialized, and a source that asks the unit that it feeds.
class Locked : public Delay {
 public:
  explicit Locked(AudioComponentInstance instance) : Delay(instance) { UseLock(sLock); }

 private:
  static inline HvMutex sLock{"Locked"};
};

OSStatus AskUnit(void* unit, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) {
  Float32 gain;
  return AudioUnitGetParameter(*static_cast<AudioUnit*>(unit), 0, kUnitScope_Global, 0, &gain);
}

TEST(AudioUnitThreads, ASourceMayAskAUnitThatIsBeingReset) {
  const Unit unit = OpenUnit<Locked>();
  AudioUnit handle = unit;
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{AskUnit, &handle}, kUnitScope_Input), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  const Player player(unit);
  for (int i = 0; i < 300; ++i) {
    player.WaitForRender();
    ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
  }
}

}  // namespace
