#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

#include "platform/threads/Thread.h"
#include "support/Units.h"
#include "units/framework/AUBase.h"

using testing::Each;
using testing::ElementsAre;

namespace {

constexpr UInt32 kFrames = 64;

/// Passes its input on. Its formats may change at any time, and a test may act in the middle of a reset.
class Relay : public AUBase {
 public:
  static constexpr UInt32 kMap = 70000, kLevel = 70001;

  explicit Relay(AudioComponentInstance instance) : AUBase(instance, 1, 1) {
    static constexpr AUPropertyRow kProperties[] = {
        AUProperty<&Relay::GetMap, &Relay::SetMap>(kMap),
        AUProperty<&Relay::GetLevel, &Relay::SetLevel>(kLevel, kGlobalScope, true),
    };
    UseProperties(kProperties);
    UseSamples(HvStreamBasicDescription::kFloat32);
  }
  static inline std::function<void()> sDuringReset;
  static inline std::function<void()> sDuringRead;

  bool StreamFormatWritable(UInt32, UInt32) override { return true; }
  void CanSetMaxFrames() override {}
  void Reset(UInt32 scope, UInt32 element) override {
    if (sDuringReset) std::exchange(sDuringReset, nullptr)();
    AUBase::Reset(scope, element);
  }
  OSStatus Render(UInt32& flags, const AudioTimeStamp& time, UInt32 frames) override {
    if (const OSStatus status = Input(0).PullInput(flags, time, 0, frames)) return status;
    Input(0).Buffers().CopyContentsTo(Output(0).GetBufferList());
    return 0;
  }
  OSStatus ProcessBufferLists(UInt32&, const AudioBufferList&, AudioBufferList&, UInt32) override { return 0; }
  OSStatus ComplexRender(UInt32&, const AudioTimeStamp&, UInt32, UInt32 packets, UInt32* outPackets,
                         AudioStreamPacketDescription*, AudioBufferList&, void*, UInt32*) override {
    *outPackets = packets;
    return 0;
  }

 private:
  const std::vector<SInt32>& GetMap() {
    if (sDuringRead) std::exchange(sDuringRead, nullptr)();
    return mMap;
  }
  void SetMap(std::span<const SInt32> map) { mMap = {map.begin(), map.end()}; }
  UInt32 GetLevel() { return mLevel; }
  void SetLevel(UInt32 level) { mLevel = level; }

  std::vector<SInt32> mMap{1};
  std::atomic<UInt32> mLevel{0};
};

OSStatus Ones(void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) std::fill_n(static_cast<Float32*>(buffer.data), frames, 1);
  return 0;
}

/// Waits for a lock of the application's.
OSStatus Lock(void* lock, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) {
  const std::lock_guard guard(*static_cast<std::mutex*>(lock));
  return 0;
}

template <class Lookup = AUBaseLookup>
Unit OpenRelay(AURenderCallback source, void* clientData = nullptr) {
  Unit unit = OpenUnit<Relay, Lookup>();
  EXPECT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{source, clientData}, kUnitScope_Input), 0);
  EXPECT_EQ(AudioUnitInitialize(unit), 0);
  return unit;
}

OSStatus Render(AudioUnit unit, Float64 time, AudioBufferList& data, UInt32* flags = nullptr) {
  const AudioTimeStamp stamp = SampleTime(time);
  return AudioUnitRender(unit, flags, &stamp, 0, kFrames, &data);
}

TEST(UnitTurnsThreads, OfflineRendersWaitForChanges) {
  const Unit unit = OpenRelay(Ones);
  std::atomic<bool> isDone{false};
  std::atomic<int> changes{0};
  std::thread editor([&] {
    for (; !isDone; ++changes) {
      EXPECT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
      EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_MaximumFramesPerSlice, 512 + changes % 9), 0);
      EXPECT_EQ(unit.Set(kUnitProperty_SampleRate, 44100.0 + changes % 9, kUnitScope_Output), 0);
    }
  });
  ChannelSamples samples(2, kFrames);
  for (int i = 0; i < 5000 || changes < 100; ++i) {
    EXPECT_EQ(Render(unit, i * kFrames, samples.Prepare()), 0);
    EXPECT_EQ(samples[1][0], 1) << i;
  }
  isDone = true;
  editor.join();
}

TEST(UnitTurnsThreads, RealTimeRendersOfAPausedUnitAreSilent) {
  const Unit unit = OpenRelay<AUBaseProcessLookup>(Ones), codec = OpenRelay<AUComplexOutputLookup>(Ones);
  ChannelSamples own(2, 512, 5), processed(2, 512, 5);
  BufferListStorage lent(2);
  const auto render = [&] {
    UInt32 flags = 0;
    EXPECT_EQ(Render(unit, 0, own.Prepare(), &flags), 0);
    EXPECT_EQ(flags, kRenderAction_OutputIsSilence);
    for (const Float32 sample : std::span(own[1]).first(kFrames)) EXPECT_EQ(sample, 0);
    EXPECT_EQ(own[1][kFrames], 5);
    EXPECT_EQ(Render(unit, kFrames, lent.List()), 0);

    const AudioTimeStamp time = SampleTime(0);
    AudioBufferList& list = processed.Prepare();
    EXPECT_EQ(AudioUnitProcess(unit, nullptr, &time, kFrames, &list), 0);
    EXPECT_EQ(list.buffers[1].dataByteSize, kFrames * sizeof(Float32));
  };
  Relay::sDuringReset = [&] {
    std::thread([&] {
      SetThreadPolicy(CurrentThread(), {.timeConstraint = true});
      render();
    }).join();
    render();  // on the thread that has paused it
  };
  ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
  // What was lent stays.
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_MaximumFramesPerSlice, 100000), 0);
  EXPECT_EQ(lent[1].dataByteSize, kFrames * sizeof(Float32));
  EXPECT_THAT(std::span(static_cast<const Float32*>(lent[1].data), kFrames), Each(0));

  // Zeros would be no packets.
  const auto renderPackets = [&](UInt32& packets) {
    const AudioTimeStamp time = SampleTime(0);
    return AudioUnitComplexRender(codec, nullptr, &time, 0, 3, &packets, nullptr, &own.Prepare(), nullptr, nullptr);
  };
  UInt32 packets = 7;
  Relay::sDuringReset = [&] { EXPECT_EQ(renderPackets(packets), kUnitError_CannotDoInCurrentContext); };
  ASSERT_EQ(AudioUnitReset(codec, kUnitScope_Global, 0), 0);
  EXPECT_EQ(packets, 0);
  EXPECT_EQ(renderPackets(packets), 0);
  EXPECT_EQ(packets, 3);
}

TEST(UnitTurnsThreads, ChangesGiveUpWhenTheRenderWaitsForTheirCaller) {
  std::mutex application;
  std::optional<Unit> unit = OpenRelay(Lock, &application);
  std::unique_lock lock(application);
  std::atomic<bool> isRendering{false};
  std::thread device([&, handle = AudioUnit(*unit)] {
    ChannelSamples samples(2, kFrames);
    isRendering = true;
    EXPECT_EQ(Render(handle, 0, samples.Prepare()), 0);
  });
  while (!isRendering) std::this_thread::yield();
  std::this_thread::sleep_for(std::chrono::milliseconds(10));

  EXPECT_EQ(AudioUnitReset(*unit, kUnitScope_Global, 0), kUnitError_CannotDoInCurrentContext);
  EXPECT_EQ(AudioUnitUninitialize(*unit), kUnitError_CannotDoInCurrentContext);
  EXPECT_EQ(unit->Set<UInt32>(kUnitProperty_MaximumFramesPerSlice, 99), kUnitError_CannotDoInCurrentContext);
  EXPECT_EQ(unit->Get<UInt32>(kUnitProperty_MaximumFramesPerSlice), 1156);

  // The unit's memory is in use as long as the render lasts.
  std::thread disposal([&] { unit.reset(); });
  std::this_thread::sleep_for(std::chrono::milliseconds(700));
  lock.unlock();
  device.join();
  disposal.join();
}

TEST(UnitTurnsThreads, SetsInsideTheRenderKeepAwayFromReaders) {
  struct Caller {
    AudioUnit unit = nullptr;
    OSStatus map = 1, level = 1, read = 1;

    static OSStatus Call(void* self, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) {
      auto& [unit, map, level, read] = *static_cast<Caller*>(self);
      const SInt32 longer[] = {2, 3};
      map = AudioUnitSetProperty(unit, Relay::kMap, kUnitScope_Global, 0, longer, sizeof longer);
      const UInt32 four = 4;
      level = AudioUnitSetProperty(unit, Relay::kLevel, kUnitScope_Global, 0, &four, sizeof four);
      read = AudioUnitGetPropertyInfo(unit, Relay::kLevel, kUnitScope_Global, 0, nullptr, nullptr);
      return 0;
    }
  } caller;
  const Unit unit = OpenRelay(Caller::Call, &caller);
  caller.unit = unit;
  std::vector<UInt32> heard;
  constexpr AudioUnitPropertyListener listener = [](void* client, AudioUnit changed, UInt32 id, UInt32, UInt32) {
    // Another thread gets the unit's turn meanwhile.
    std::thread([=] {
      EXPECT_EQ(AudioUnitGetPropertyInfo(changed, Relay::kLevel, kUnitScope_Global, 0, nullptr, nullptr), 0);
    }).join();
    static_cast<std::vector<UInt32>*>(client)->push_back(id);
  };
  ChannelSamples samples(2, kFrames);
  Relay::sDuringRead = [&] { std::thread([&] { EXPECT_EQ(Render(unit, 0, samples.Prepare()), 0); }).join(); };
  EXPECT_EQ(unit.Get<SInt32>(Relay::kMap), 1);
  EXPECT_EQ(caller.map, kUnitError_CannotDoInCurrentContext);
  EXPECT_EQ(caller.level, 0);
  EXPECT_EQ(caller.read, 0);

  ASSERT_EQ(AudioUnitAddPropertyListener(unit, Relay::kMap, listener, &heard), 0);
  EXPECT_EQ(Render(unit, kFrames, samples.Prepare()), 0);
  EXPECT_EQ(caller.map, 0);
  EXPECT_EQ(unit.Get<SInt32>(Relay::kMap), 2);
  EXPECT_THAT(heard, ElementsAre(Relay::kMap));
}

TEST(UnitTurnsThreads, RendersReadNamesThatOthersChange) {
  constexpr AURenderCallback read = [](void* unit, UInt32*, const AudioTimeStamp*, UInt32, UInt32,
                                       AudioBufferList*) -> OSStatus {
    const Unit& asked = *static_cast<const Unit*>(unit);
    const QLRef name = QLRef::Adopt(asked.Get<QLStringRef>(kUnitProperty_ElementName, kUnitScope_Input));
    const QLRef preset = QLRef::Adopt(asked.Get<AUPreset>(kUnitProperty_PresentPreset).presetName);
    EXPECT_EQ(QLStringGetLength(name), 5);
    EXPECT_GE(QLStringGetLength(preset), 5);
    return 0;
  };
  std::optional<Unit> unit = OpenUnit<Relay>();
  const auto rename = [&](int number) {
    const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8(std::to_string(10000 + number).c_str()));
    const QLStringRef string = name;
    EXPECT_EQ(unit->Set(kUnitProperty_ElementName, string, kUnitScope_Input), 0);
    EXPECT_EQ(unit->Set(kUnitProperty_PresentPreset, AUPreset{-1, string}), 0);
  };
  rename(0);
  ASSERT_EQ(unit->Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{read, &*unit}, kUnitScope_Input), 0);
  ASSERT_EQ(AudioUnitInitialize(*unit), 0);
  std::atomic<bool> isDone{false};
  std::thread device([&] {
    ChannelSamples samples(2, kFrames);
    for (int i = 0; i < 20000; ++i) EXPECT_EQ(Render(*unit, i * kFrames, samples.Prepare()), 0);
    isDone = true;
  });
  for (int i = 0; !isDone; ++i) rename(i % 90000);
  device.join();
}

TEST(UnitTurnsThreads, RemovedListenersAreNotCalled) {
  const Unit unit = OpenRelay(Ones);
  std::atomic<bool> isDone{false};
  std::thread editor([&] {
    for (int i = 0; !isDone; ++i) EXPECT_EQ(unit.Set(kUnitProperty_SampleRate, 44100.0 + i % 9, kUnitScope_Output), 0);
  });
  constexpr AudioUnitPropertyListener listener = [](void* client, AudioUnit, UInt32, UInt32, UInt32) {
    auto& calls = *static_cast<std::atomic<int>*>(client);
    ++calls;
    std::this_thread::sleep_for(std::chrono::microseconds(20));
    EXPECT_GT(calls, 0) << "called after the removal";
  };
  for (int i = 0; i < 300; ++i) {
    const auto calls = std::make_unique<std::atomic<int>>(0);
    ASSERT_EQ(AudioUnitAddPropertyListener(unit, kUnitProperty_StreamFormat, listener, calls.get()), 0);
    while (*calls == 0) std::this_thread::yield();
    ASSERT_EQ(AudioUnitRemovePropertyListenerWithUserData(unit, kUnitProperty_StreamFormat, listener, calls.get()), 0);
    *calls = -1000;
  }
  isDone = true;
  editor.join();

  // A listener may want a lock that the caller holds.
  std::mutex application;
  std::unique_lock lock(application);
  constexpr AudioUnitPropertyListener locking = [](void* client, AudioUnit, UInt32, UInt32, UInt32) {
    const std::lock_guard guard(*static_cast<std::mutex*>(client));
  };
  ASSERT_EQ(AudioUnitAddPropertyListener(unit, kUnitProperty_MaximumFramesPerSlice, locking, &application), 0);
  std::thread setter([&] { EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_MaximumFramesPerSlice, 99), 0); });
  while (unit.Get<UInt32>(kUnitProperty_MaximumFramesPerSlice) != 99) std::this_thread::yield();
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  const auto remove = [&] {
    return AudioUnitRemovePropertyListenerWithUserData(unit, kUnitProperty_MaximumFramesPerSlice, locking,
                                                       &application);
  };
  EXPECT_EQ(remove(), kUnitError_CannotDoInCurrentContext);
  lock.unlock();
  EXPECT_EQ(remove(), 0);
  setter.join();
}

TEST(UnitTurnsThreads, ListenersMayWaitForOtherCallers) {
  const Unit unit = OpenRelay(Ones);
  struct Heard {
    const Unit& unit;
    std::vector<UInt32> rates{};
  } heard{unit};
  constexpr AudioUnitPropertyListener listener = [](void* client, AudioUnit, UInt32, UInt32 scope, UInt32) {
    auto& [unit, rates] = *static_cast<Heard*>(client);
    std::thread([&] { rates.push_back(unit.Get<Float64>(kUnitProperty_SampleRate, scope)); }).join();
  };
  ASSERT_EQ(AudioUnitAddPropertyListener(unit, kUnitProperty_StreamFormat, listener, &heard), 0);
  ASSERT_EQ(unit.Set(kUnitProperty_SampleRate, 48000.0, kUnitScope_Output), 0);
  ASSERT_EQ(unit.Set(kUnitProperty_SampleRate, 32000.0, kUnitScope_Input), 0);
  EXPECT_THAT(heard.rates, ElementsAre(48000, 32000));
}

TEST(UnitTurnsThreads, ListenersMayDisposeOfTheUnit) {
  const Unit source = OpenRelay(Ones);
  ASSERT_EQ(source.Set(kUnitProperty_SampleRate, 48000.0, kUnitScope_Output), 0);
  std::optional<Unit> unit = OpenUnit<Relay>();
  constexpr AudioUnitPropertyListener dispose = [](void* owner, AudioUnit, UInt32, UInt32, UInt32) {
    static_cast<std::optional<Unit>*>(owner)->reset();
  };
  constexpr AudioUnitPropertyListener late = [](void*, AudioUnit, UInt32, UInt32, UInt32) { ADD_FAILURE(); };
  ASSERT_EQ(AudioUnitAddPropertyListener(*unit, kUnitProperty_StreamFormat, dispose, &unit), 0);
  ASSERT_EQ(AudioUnitAddPropertyListener(*unit, kUnitProperty_Connection, late, nullptr), 0);
  // Changes the format and then the connection.
  EXPECT_EQ(unit->Set(kUnitProperty_Connection, AudioUnitConnection{source, 0, 0}, kUnitScope_Input), 0);
  EXPECT_FALSE(unit);
}

}  // namespace
