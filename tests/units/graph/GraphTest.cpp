#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <thread>

#include "Sonorix/AUGraph.h"
#include "Sonorix/HvShow.h"
#include "support/Player.h"
#include "support/RealTime.h"
#include "support/Units.h"
#include "units/framework/AUBase.h"
#include "units/graph/AUGraphRetain.h"

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

/// Adds up what its inputs bring.
class Mixer : public AUBase {
 public:
  static constexpr UInt32 kInputs = 4;

  explicit Mixer(AudioComponentInstance instance) : AUBase(instance, kInputs, 1) {
    UseSamples(HvStreamBasicDescription::kFloat32);
    ++sAlive;
  }
  ~Mixer() override { --sAlive; }
  static inline std::atomic<int> sAlive{0};

  OSStatus Render(UInt32& flags, const AudioTimeStamp& time, UInt32 frames) override {
    AudioBufferList& output = Output(0).GetBufferList();
    FillWithSilence(output);
    for (UInt32 bus = 0; bus < Inputs().GetNumberOfElements(); ++bus) {
      if (!Input(bus).HasSource() || Input(bus).PullInput(flags, time, bus, frames) != 0) continue;
      const AudioBufferList& input = Input(bus).GetBufferList();
      for (UInt32 channel = 0; channel < output.numberBuffers; ++channel) {
        for (UInt32 i = 0; i < frames; ++i) {
          static_cast<Float32*>(output.buffers[channel].data)[i] +=
              static_cast<const Float32*>(input.buffers[channel].data)[i];
        }
      }
    }
    return 0;
  }
};

OSStatus Constant(void* value, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) {
    std::fill_n(static_cast<Float32*>(buffer.data), frames, *static_cast<const Float32*>(value));
  }
  return 0;
}

template <class Class>
AudioComponentDescription MixerDescription() {
  AudioComponentDescription description;
  AudioComponentGetDescription(TestComponent<Class>(kComponentType_MixerUnit), &description);
  return description;
}
const AudioComponentDescription kMixer = MixerDescription<Mixer>();
/// Whoever renders it is its device.
const AudioComponentDescription kOutput{kComponentType_OutputUnit, SONORIX_4CC("genr"), kComponentManufacturer_Quorvel,
                                        0, 0};

/// A graph with a mixer that plays through an output unit.
class GraphTest : public testing::Test {
 protected:
  GraphTest() {
    EXPECT_EQ(NewAUGraph(&mGraph), 0);
    mOutput = Add(kOutput);
    mMixer = Add(kMixer);
    EXPECT_EQ(AUGraphConnectNodeInput(mGraph, mMixer, 0, mOutput, 0), 0);
  }
  ~GraphTest() override { EXPECT_EQ(DisposeAUGraph(mGraph), 0); }

  AUNode Add(const AudioComponentDescription& description) {
    AUNode node = 0;
    EXPECT_EQ(AUGraphAddNode(mGraph, &description, &node), 0);
    return node;
  }
  void Play() {
    ASSERT_EQ(AUGraphOpen(mGraph), 0);
    const AudioStreamBasicDescription format =
        HvStreamBasicDescription(44100, HvStreamBasicDescription::kFloat32, 2, false);
    ASSERT_EQ(
        AudioUnitSetProperty(UnitOf(mOutput), kUnitProperty_StreamFormat, kUnitScope_Output, 0, &format, sizeof format),
        0);
    ASSERT_EQ(AUGraphInitialize(mGraph), 0);
    ASSERT_EQ(AUGraphStart(mGraph), 0);
  }
  OSStatus Feed(AUNode node, UInt32 input, const Float32& value) {
    const AURenderCallbackRecord callback{Constant, const_cast<Float32*>(&value)};
    return AUGraphSetNodeInputCallback(mGraph, node, input, &callback);
  }
  AudioUnit UnitOf(AUNode node) {
    AudioUnit unit = nullptr;
    EXPECT_EQ(AUGraphNodeInfo(mGraph, node, nullptr, &unit), 0);
    return unit;
  }
  /// One cycle, as the device would ask for it.
  std::vector<Float32> Render(OSStatus status = 0) {
    ChannelSamples samples(2, 16);
    const AudioUnit output = UnitOf(mOutput);
    const AudioTimeStamp time = SampleTime(mTime += 16);
    EXPECT_EQ(AudioUnitRender(output, nullptr, &time, 0, 16, &samples.Prepare()), status);
    return std::move(samples[1]);
  }
  void ExpectUpdate(OSStatus status, bool isUpdated) {
    UInt8 updated = 2;
    EXPECT_EQ(AUGraphUpdate(mGraph, &updated), status);
    EXPECT_EQ(updated, isUpdated);
  }
  UInt32 CountWires() {
    UInt32 count = 0;
    EXPECT_EQ(AUGraphGetNumberOfInteractions(mGraph, &count), 0);
    return count;
  }

  AUGraph mGraph = nullptr;
  AUNode mOutput, mMixer;
  Float64 mTime = 0;
  const Float32 mOne = 1, mTwo = 2, mFour = 4;
};

TEST_F(GraphTest, RefusesWhatCannotBeWired) {
  ASSERT_EQ(Feed(mMixer, 1, mOne), 0);
  const AUNode other = Add(kMixer);
  const struct {
    const char* what;
    std::function<OSStatus()> call;
    OSStatus status;
  } cases[] = {
      {"second output unit",
       [&] {
         AUNode node;
         return AUGraphAddNode(mGraph, &kOutput, &node);
       },
       -10862},
      {"type without units",
       [&] {
         const AudioComponentDescription description{SONORIX_4CC("aunt"), 1, 1, 0, 0};
         AUNode node;
         return AUGraphAddNode(mGraph, &description, &node);
       },
       -10864},
      {"no manufacturer",
       [&] {
         const AudioComponentDescription description{kMixer.type, kMixer.subtype, 0, 0, 0};
         AUNode node;
         return AUGraphAddNode(mGraph, &description, &node);
       },
       -50},
      {"input connected", [&] { return AUGraphConnectNodeInput(mGraph, other, 0, mOutput, 0); }, -10861},
      {"output connected", [&] { return AUGraphConnectNodeInput(mGraph, mMixer, 0, other, 0); }, -10861},
      {"input fed by a callback", [&] { return AUGraphConnectNodeInput(mGraph, other, 0, mMixer, 1); }, -10861},
      {"no source", [&] { return AUGraphConnectNodeInput(mGraph, -1, 0, mMixer, 2); }, -10860},
      {"callback for a connected input", [&] { return Feed(mOutput, 0, mOne); }, -10861},
      {"free input", [&] { return AUGraphDisconnectNodeInput(mGraph, mMixer, 3); }, -10860},
      {"node out of range",
       [&] {
         AUNode node;
         return AUGraphGetIndNode(mGraph, 3, &node);
       },
       -10860},
      {"unknown node", [&] { return AUGraphNodeInfo(mGraph, 77, nullptr, nullptr); }, -50},
      {"removing an unknown node", [&] { return AUGraphRemoveNode(mGraph, 77); }, -50},
      {"no graph", [&] { return AUGraphOpen(nullptr); }, -50},
      {"starting too early", [&] { return AUGraphStart(mGraph); }, -10863},
  };
  for (const auto& test : cases) EXPECT_EQ(test.call(), test.status) << test.what;

  // A connection may name a node that only comes later, but it must be there in the end.
  EXPECT_EQ(AUGraphConnectNodeInput(mGraph, 77, 0, other, 0), 0);
  EXPECT_EQ(AUGraphOpen(mGraph), 0);
  EXPECT_EQ(AUGraphInitialize(mGraph), -10860);
}

TEST_F(GraphTest, TellsItsNodesAndInteractions) {
  ASSERT_EQ(Feed(mMixer, 1, mOne), 0);
  const AUNode other = Add(kMixer);
  ASSERT_EQ(AUGraphConnectNodeInput(mGraph, other, 0, mMixer, 0), 0);

  AUNodeInteraction all[4] = {};
  UInt32 count = 4;
  ASSERT_EQ(AUGraphGetNodeInteractions(mGraph, mMixer, &count, all), 0);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(all[0].interaction.connection.destinationNode, mOutput);
  EXPECT_EQ(all[1].interaction.connection.sourceNode, other);
  EXPECT_EQ(all[2].interactionType, kNodeInteraction_InputCallback);
  EXPECT_EQ(all[2].interaction.inputCallback.callback.clientData, &mOne);
  count = 1;
  EXPECT_EQ(AUGraphGetNodeInteractions(mGraph, mMixer, &count, all), 0);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(AUGraphCountNodeInteractions(mGraph, other, &count), 0);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(AUGraphGetInteractionInfo(mGraph, 3, all), -50);

  // Removing a node takes its wires along.
  ASSERT_EQ(AUGraphRemoveNode(mGraph, mMixer), 0);
  EXPECT_EQ(CountWires(), 0);
  AUNode node;
  ASSERT_EQ(AUGraphGetIndNode(mGraph, 1, &node), 0);
  EXPECT_EQ(node, other);

  UInt32 length;
  const std::unique_ptr<char, decltype(&std::free)> text(HvCopyObjectDescription(mGraph, &length), &std::free);
  EXPECT_THAT(text.get(), HasSubstr("node 3: 'aumx'"));
}

TEST_F(GraphTest, ChangesWaitForUpdateAndCycle) {
  ASSERT_EQ(Feed(mMixer, 0, mOne), 0);
  Play();
  EXPECT_THAT(Render(), Each(1));

  ASSERT_EQ(Feed(mMixer, 1, mTwo), 0);
  ASSERT_EQ(Feed(mMixer, 1, mFour), 0);  // in use by then
  ASSERT_EQ(Feed(mMixer, 2, mFour), 0);
  EXPECT_THAT(Render(), Each(1));
  ExpectUpdate(0, false);
  EXPECT_THAT(Render(), Each(3));
  // The failure is told once, and what came after it waits for another update.
  ExpectUpdate(kGraphError_InvalidConnection, false);
  EXPECT_THAT(Render(), Each(7));
  ExpectUpdate(0, true);

  // The output unit stays, with all its wires.
  ASSERT_EQ(AUGraphRemoveNode(mGraph, mOutput), 0);
  ExpectUpdate(0, false);
  EXPECT_THAT(Render(), Each(7));
  ExpectUpdate(kUnitError_CannotDoInCurrentContext, true);
  ASSERT_EQ(AUGraphRemoveNode(mGraph, mMixer), 0);
  ExpectUpdate(0, false);
  Render(kUnitError_NoConnection);
  EXPECT_EQ(AUGraphRemoveNode(mGraph, mOutput), kGraphError_OutputNode);

  for (int i = 0; i < 511; ++i) ASSERT_EQ(AUGraphClearConnections(mGraph), 0);
  EXPECT_EQ(AUGraphClearConnections(mGraph), kUnitError_CannotDoInCurrentContext);
  ASSERT_EQ(AUGraphStop(mGraph), 0);
  EXPECT_EQ(AUGraphUpdate(mGraph, nullptr), 0);
  ExpectUpdate(0, true);
}

TEST_F(GraphTest, StartsAreCountedAndStatesFollow) {
  Play();
  ASSERT_EQ(AudioOutputUnitStop(UnitOf(mOutput)), 0);  // as it does by itself when the media server ends
  ASSERT_EQ(AUGraphStart(mGraph), 0);
  UInt32 outputRuns = 0, size = sizeof outputRuns;
  ASSERT_EQ(AudioUnitGetProperty(UnitOf(mOutput), kUnitProperty_IsRunning, kUnitScope_Global, 0, &outputRuns, &size),
            0);
  EXPECT_EQ(outputRuns, 1);
  ASSERT_EQ(AUGraphStop(mGraph), 0);
  UInt8 is = false;
  ASSERT_EQ(AUGraphIsRunning(mGraph, &is), 0);
  EXPECT_TRUE(is);
  for (int i = 0; i < 3; ++i) ASSERT_EQ(AUGraphStop(mGraph), 0);
  ASSERT_EQ(AUGraphIsRunning(mGraph, &is), 0);
  EXPECT_FALSE(is);

  // A closed graph stays initialized, but cannot be uninitialized.
  ASSERT_EQ(AUGraphStart(mGraph), 0);
  ASSERT_EQ(AUGraphClose(mGraph), 0);
  EXPECT_EQ(UnitOf(mMixer), nullptr);
  ASSERT_EQ(AUGraphIsInitialized(mGraph, &is), 0);
  EXPECT_TRUE(is);
  EXPECT_EQ(AUGraphUninitialize(mGraph), kGraphError_NodeNotOpen);
  ASSERT_EQ(Feed(mMixer, 0, mOne), 0);
  Play();
  EXPECT_THAT(Render(), Each(1));

  AUGraphRetain(mGraph);
  EXPECT_EQ(DisposeAUGraph(mGraph), kUnitError_CannotDoInCurrentContext);
  AUGraphRelease(mGraph);
}

/// Notes the flags of each call and then does something.
struct Notification {
  AUGraph graph;
  std::function<OSStatus()> act = [] { return 0; };
  std::vector<UInt32> flags{};

  static OSStatus Call(void* self, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) {
    auto& notification = *static_cast<Notification*>(self);
    notification.flags.push_back(*flags);
    return notification.act();
  }
  OSStatus Add() { return AUGraphAddRenderNotify(graph, Call, this); }
};

TEST_F(GraphTest, NotificationsMayChangeTheGraphAndThemselves) {
  Play();
  Notification steady{mGraph}, failing{mGraph, [] { return -1; }};
  Notification clearing{mGraph, [&] { return AUGraphRemoveRenderNotify(mGraph, nullptr, nullptr); }};
  for (int i = 0; i < 2; ++i) ASSERT_EQ(steady.Add(), 0);
  ASSERT_EQ(failing.Add(), 0);
  Render();
  EXPECT_THAT(steady.flags, ElementsAre(kRenderAction_PreRender, kRenderAction_PostRender));
  EXPECT_THAT(failing.flags, ElementsAre(kRenderAction_PreRender));

  // The latest comes first, and the others are gone then.
  ASSERT_EQ(clearing.Add(), 0);
  Render();
  EXPECT_EQ(clearing.flags.size(), 1);
  EXPECT_EQ(steady.flags.size(), 2);

  Notification wiring{mGraph, [&] {
                        Feed(mMixer, 0, mTwo);
                        return AUGraphRemoveRenderNotify(mGraph, Notification::Call, &wiring);
                      }};
  ASSERT_EQ(wiring.Add(), 0);
  EXPECT_THAT(Render(), Each(2));

  Float32 load;
  ASSERT_EQ(AUGraphGetMaxCPULoad(mGraph, &load), 0);
  EXPECT_GT(load, 0);
  ASSERT_EQ(AUGraphGetMaxCPULoad(mGraph, &load), 0);
  EXPECT_EQ(load, 0);
}

TEST_F(GraphTest, CyclesNeitherAllocateNorLock) {
  ASSERT_EQ(Feed(mMixer, 0, mOne), 0);
  Play();
  Notification notification{mGraph};
  notification.flags.reserve(100);
  ASSERT_EQ(notification.Add(), 0);
  Render();
  const AudioUnit output = UnitOf(mOutput);
  ChannelSamples samples(2, 16);
  for (int i = 0; i < 20; ++i) {
    const AudioTimeStamp time = SampleTime(1000 + i * 16);
    const RealTime realTime;
    ASSERT_EQ(AudioUnitRender(output, nullptr, &time, 0, 16, &samples.Prepare()), 0);
  }
}

TEST_F(GraphTest, UnitsGoAlsoWhenOneThreadDoesItAll) {
  Play();
  for (int i = 0; i < 10; ++i) {
    Render();
    ASSERT_EQ(AUGraphRemoveNode(mGraph, Add(kMixer)), 0);
  }
  EXPECT_LE(Mixer::sAlive, 3);
}

TEST_F(GraphTest, StaysWhileOneOfItsOwnCallbacksRuns) {
  struct Ending {
    AUGraph graph;
    OSStatus close = 1, dispose = 1;

    static OSStatus Fill(void* self, UInt32* flags, const AudioTimeStamp* time, UInt32 bus, UInt32 frames,
                         AudioBufferList* data) {
      auto& [graph, close, dispose] = *static_cast<Ending*>(self);
      close = AUGraphClose(graph);
      dispose = DisposeAUGraph(graph);
      Float32 three = 3;
      return Constant(&three, flags, time, bus, frames, data);
    }
  } ending{mGraph};
  const AURenderCallbackRecord callback{Ending::Fill, &ending};
  ASSERT_EQ(AUGraphSetNodeInputCallback(mGraph, mMixer, 0, &callback), 0);
  Play();
  for (int i = 0; i < 2; ++i) EXPECT_THAT(Render(), Each(3));
  EXPECT_EQ(ending.close, kUnitError_CannotDoInCurrentContext);
  EXPECT_EQ(ending.dispose, kUnitError_CannotDoInCurrentContext);
  UInt8 isRunning = false;
  EXPECT_EQ(AUGraphIsRunning(mGraph, &isRunning), 0);
  EXPECT_TRUE(isRunning);
}

/// A source that removes the node that it feeds, as soon as this cycle is over.
struct Leaving {
  AUGraph graph;
  AUNode node;

  static OSStatus Fill(void* self, UInt32* flags, const AudioTimeStamp* time, UInt32 bus, UInt32 frames,
                       AudioBufferList* data) {
    const auto& [graph, node] = *static_cast<Leaving*>(self);
    EXPECT_EQ(AUGraphRemoveNode(graph, node), 0);
    UInt8 isUpdated;
    EXPECT_EQ(AUGraphUpdate(graph, &isUpdated), 0);
    Float32 three = 3;
    return Constant(&three, flags, time, bus, frames, data);
  }
};

TEST_F(GraphTest, BuffersOfARemovedUnitLastUntilTheNextCycle) {
  Leaving leaving{mGraph, mMixer};
  const AURenderCallbackRecord callback{Leaving::Fill, &leaving};
  ASSERT_EQ(AUGraphSetNodeInputCallback(mGraph, mMixer, 0, &callback), 0);
  Play();
  const SInt32 swapped[] = {1, 0};  // so that the output unit hands on the mixer's buffers
  const AudioUnit output = UnitOf(mOutput);
  ASSERT_EQ(AudioUnitSetProperty(output, kUnitProperty_ChannelMap, kUnitScope_Output, 0, swapped, sizeof swapped), 0);
  BufferListStorage list(2);
  for (UInt32 i = 0; i < 2; ++i) list[i].dataByteSize = 16 * sizeof(Float32);
  const AudioTimeStamp time = SampleTime(0);
  ASSERT_EQ(AudioUnitRender(output, nullptr, &time, 0, 16, &list.List()), 0);
  std::thread([&] { EXPECT_EQ(CountWires(), 0); }).join();
  EXPECT_THAT(std::span(static_cast<const Float32*>(list[1].data), 16), Each(3));
}

/// Takes its time to be made.
class Slow : public Mixer {
 public:
  explicit Slow(AudioComponentInstance instance) : Mixer(instance) {
    sIsInConstructor = true;
    while (sIsInConstructor) std::this_thread::yield();
  }
  static inline std::atomic<bool> sIsInConstructor{false};
};

TEST_F(GraphTest, TheRenderThreadDoesNotWait) {
  Play();
  Notification stopping{mGraph, [&] {
                          EXPECT_EQ(AUGraphStop(mGraph), kUnitError_CannotDoInCurrentContext);
                          UInt8 isRunning = false;
                          EXPECT_EQ(AUGraphIsRunning(mGraph, &isRunning), 0);
                          EXPECT_TRUE(isRunning);
                          return 0;
                        }};
  ASSERT_EQ(stopping.Add(), 0);
  const AudioUnit output = UnitOf(mOutput);
  std::thread adding([&] { Add(MixerDescription<Slow>()); });
  while (!Slow::sIsInConstructor) std::this_thread::yield();
  ChannelSamples samples(2, 16);
  const AudioTimeStamp time = SampleTime(0);
  EXPECT_EQ(AudioUnitRender(output, nullptr, &time, 0, 16, &samples.Prepare()), 0);
  EXPECT_EQ(stopping.flags.size(), 2);
  Slow::sIsInConstructor = false;
  adding.join();
}

class GraphThreads : public GraphTest {};

/// Keeps whoever asks it, as a unit does that loads an instrument.
class Busy : public Mixer {
 public:
  static constexpr UInt32 kQuestion = 70000;

  explicit Busy(AudioComponentInstance instance) : Mixer(instance) { UseLock(sLock); }
  PropertyInfo GetPropertyInfo(UInt32, UInt32, UInt32) override { return Wait(), PropertyInfo{}; }
  Float32 GetParameter(UInt32, UInt32, UInt32) override { return Wait(), 0; }

  static void Wait() {
    sIsBusy = true;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);  // should a cycle wait for this
    while (sIsBusy && std::chrono::steady_clock::now() < end) std::this_thread::yield();
    sIsBusy = false;
  }
  static inline std::atomic<bool> sIsBusy{false};

 private:
  static inline HvMutex sLock{"Busy"};
};

TEST_F(GraphThreads, EditsWaitForBusyUnitsAndCyclesDoNot) {
  const AUNode busy = Add(MixerDescription<Busy>()), next = Add(kMixer);
  ASSERT_EQ(Feed(mMixer, 0, mOne), 0);
  Play();
  const AudioUnit unit = UnitOf(busy);
  const std::function<void()> questions[] = {
      [&] { AudioUnitGetPropertyInfo(unit, Busy::kQuestion, kUnitScope_Global, 0, nullptr, nullptr); },
      [&] {
        Float32 value;
        AudioUnitGetParameter(unit, 0, kUnitScope_Global, 0, &value);
      }};
  const struct {
    const char* what;
    std::function<OSStatus()> edit;
    UInt32 wires;
  } cases[] = {
      {"source", [&] { return AUGraphConnectNodeInput(mGraph, busy, 0, mMixer, 1); }, 3},
      {"callback", [&] { return Feed(busy, 0, mTwo); }, 4},
      {"destination", [&] { return AUGraphConnectNodeInput(mGraph, next, 0, busy, 1); }, 5},
      {"disconnect", [&] { return AUGraphDisconnectNodeInput(mGraph, busy, 0); }, 4},
      {"neighbour removed", [&] { return AUGraphRemoveNode(mGraph, next); }, 3},
      {"all connections", [&] { return AUGraphClearConnections(mGraph); }, 0},
  };
  UInt32 wires = CountWires();
  for (const auto& test : cases) {
    for (const auto& ask : questions) {
      const bool isLast = &ask == &questions[1];
      SCOPED_TRACE(test.what);
      if (!isLast) {
        ASSERT_EQ(test.edit(), 0);
      }
      std::thread asking(ask);
      while (!Busy::sIsBusy) std::this_thread::yield();
      ExpectUpdate(0, false);
      Render();
      EXPECT_TRUE(Busy::sIsBusy) << "the cycle has waited";
      EXPECT_EQ(CountWires(), wires);
      ExpectUpdate(0, false);
      Busy::sIsBusy = false;
      asking.join();
      if (!isLast) continue;
      Render(test.wires == 0 ? OSStatus{kUnitError_NoConnection} : 0);
      ExpectUpdate(0, true);
      EXPECT_EQ(CountWires(), wires = test.wires);
    }
  }
}

TEST_F(GraphThreads, ClosingWaitsForTheLastCycle) {
  ASSERT_EQ(AUGraphRemoveNode(mGraph, mOutput), 0);
  mOutput = Add(kOutput);  // behind the mixer that it pulls
  ASSERT_EQ(AUGraphConnectNodeInput(mGraph, mMixer, 0, mOutput, 0), 0);
  ASSERT_EQ(Feed(mMixer, 0, mOne), 0);
  Play();
  std::atomic<bool> isInCycle{false};
  Notification slow{mGraph, [&] {
                      isInCycle = true;
                      std::this_thread::sleep_for(std::chrono::milliseconds(50));
                      return 0;
                    }};
  ASSERT_EQ(slow.Add(), 0);
  std::thread device([&] { EXPECT_THAT(Render(), Each(1)); });
  while (!isInCycle) std::this_thread::yield();
  EXPECT_EQ(AUGraphClose(mGraph), 0);
  device.join();
}

TEST_F(GraphThreads, SourcesMayAskAGraphThatIsBeingTakenDown) {
  constexpr AURenderCallback ask = [](void* graph, UInt32*, const AudioTimeStamp*, UInt32, UInt32,
                                      AudioBufferList*) -> OSStatus {
    UInt32 count;
    const OSStatus status = AUGraphGetNodeCount(*static_cast<AUGraph*>(graph), &count);
    EXPECT_TRUE(status == 0 || status == kUnitError_CannotDoInCurrentContext) << status;
    return 0;
  };
  const AURenderCallbackRecord source{ask, &mGraph};
  ASSERT_EQ(AUGraphSetNodeInputCallback(mGraph, mMixer, 0, &source), 0);
  Play();
  const Player device(UnitOf(mOutput));
  for (int i = 0; i < 300; ++i) {
    device.WaitForRender();
    ASSERT_EQ(AUGraphUninitialize(mGraph), 0);
    ASSERT_EQ(AUGraphInitialize(mGraph), 0);
    ASSERT_EQ(AUGraphStart(mGraph), 0);
  }
}

/// Has the application do something when it ends, on this thread and on another one that it waits for.
class Ending : public Mixer {
 public:
  using Mixer::Mixer;
  void Cleanup() override {
    const auto act = std::exchange(sWhenItEnds, nullptr);
    if (!act) return;
    act();
    std::atomic<bool> isOver{false};
    std::thread other([&] { act(), isOver = true; });
    while (!isOver) LetOthersCall();
    other.join();
  }
  static inline std::function<void()> sWhenItEnds;
};

TEST_F(GraphThreads, UnitsThatEndMayCallTheGraph) {
  const std::function<OSStatus(AUNode)> ends[] = {[&](AUNode node) { return AUGraphRemoveNode(mGraph, node); },
                                                  [&](AUNode) { return AUGraphUninitialize(mGraph); },
                                                  [&](AUNode) { return AUGraphClose(mGraph); }};
  for (const auto& end : ends) {
    const AUNode node = Add(MixerDescription<Ending>());
    ASSERT_EQ(Feed(node, 0, mOne), 0);
    ASSERT_EQ(AUGraphOpen(mGraph), 0);
    ASSERT_EQ(AUGraphInitialize(mGraph), 0);
    Ending::sWhenItEnds = [&] {
      AUGraphRemoveNode(mGraph, node);
      EXPECT_EQ(CountWires(), 1);
      if (&end == ends) {
        EXPECT_EQ(AUGraphClose(mGraph), kUnitError_CannotDoInCurrentContext);
      } else {
        AUGraphStart(mGraph);
      }
    };
    EXPECT_EQ(end(node), 0);
    EXPECT_FALSE(Ending::sWhenItEnds);
    UInt8 isRunning = false;
    EXPECT_EQ(AUGraphIsRunning(mGraph, &isRunning), 0);
    EXPECT_FALSE(isRunning);
    EXPECT_LE(Mixer::sAlive, 1);
  }
}

TEST_F(GraphTest, PlaysAgainWhenAUnitCouldNotEnd) {
  const AUNode node = Add(MixerDescription<Ending>());
  ASSERT_EQ(Feed(node, 0, mOne), 0);
  ASSERT_EQ(AUGraphConnectNodeInput(mGraph, node, 0, mMixer, 0), 0);
  Play();
  Ending::sWhenItEnds = [] { Throw(kUnitError_CannotDoInCurrentContext); };
  EXPECT_EQ(AUGraphUninitialize(mGraph), kUnitError_CannotDoInCurrentContext);
  ASSERT_EQ(AUGraphStart(mGraph), 0);
  EXPECT_THAT(Render(), Each(1));
}

/// And others, who end the same units meanwhile, for them.
TEST_F(GraphThreads, CompletionsMayWaitForOthers) {
  const AUNode player =
      Add({kComponentType_GeneratorUnit, kUnitSubtype_ScheduledSoundPlayer, kComponentManufacturer_Quorvel, 0, 0});
  ASSERT_EQ(AUGraphConnectNodeInput(mGraph, player, 0, mMixer, 0), 0);
  Play();
  std::thread other;
  std::function<void()> act = [&] {
    UInt32 count;
    std::thread([&] { EXPECT_EQ(AUGraphGetNodeCount(mGraph, &count), 0); }).join();
    other = std::thread([&] { EXPECT_EQ(AUGraphUninitialize(mGraph), 0); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(Feed(mMixer, 1, mOne), 0);
  };
  ScheduledAudioSlice slice{};
  slice.completion = [](void* act, ScheduledAudioSlice*) { (*static_cast<std::function<void()>*>(act))(); };
  slice.completionClientData = &act;
  ASSERT_EQ(
      AudioUnitSetProperty(UnitOf(player), kUnitProperty_ScheduledSlice, kUnitScope_Global, 0, &slice, sizeof slice),
      0);
  EXPECT_EQ(AUGraphUninitialize(mGraph), 0);
  other.join();
  EXPECT_EQ(slice.flags, kScheduledSlice_Complete);
  const UInt32 frames = 512;  // which no initialized unit takes
  EXPECT_EQ(AudioUnitSetProperty(UnitOf(mMixer), kUnitProperty_MaximumFramesPerSlice, kUnitScope_Global, 0, &frames,
                                 sizeof frames),
            0);
}

TEST_F(GraphThreads, ListenersMayWaitForOthersAndDisposeOfTheGraph) {
  constexpr AudioUnitPropertyListener listener = [](void* data, AudioUnit, UInt32, UInt32, UInt32) {
    auto& graph = *static_cast<AUGraph*>(data);
    UInt32 count = 0;
    std::thread([&] { EXPECT_EQ(AUGraphGetNodeCount(graph, &count), 0); }).join();
    EXPECT_EQ(count, 2);
    EXPECT_EQ(DisposeAUGraph(graph), 0);
    EXPECT_EQ(NewAUGraph(&graph), 0);
  };
  Play();
  ASSERT_EQ(AudioUnitAddPropertyListener(UnitOf(mOutput), kUnitProperty_IsRunning, listener, &mGraph), 0);
  EXPECT_EQ(AUGraphStop(mGraph), 0);
  EXPECT_EQ(Mixer::sAlive, 0);
}

/// Their completions, for which an application may wait, come by then.
TEST_F(GraphThreads, AnUpdateWaitsUntilRemovedUnitsAreGone) {
  const AUNode other = Add(kMixer);
  ASSERT_EQ(Feed(mMixer, 0, mOne), 0);
  ASSERT_EQ(Feed(other, 0, mOne), 0);
  ASSERT_EQ(AUGraphConnectNodeInput(mGraph, other, 0, mMixer, 1), 0);
  Play();
  std::atomic<bool> isOver{false};
  std::thread device([&] {
    while (!isOver) {
      Render();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  });
  EXPECT_EQ(AUGraphRemoveNode(mGraph, other), 0);
  EXPECT_EQ(AUGraphUpdate(mGraph, nullptr), 0);
  EXPECT_EQ(Mixer::sAlive, 1);
  isOver = true;
  device.join();
}

/// Also while another thread is ending them.
TEST_F(GraphThreads, AnUpdateWaitsForUnitsThatAreEnding) {
  const AUNode node = Add(MixerDescription<Ending>());
  ASSERT_EQ(Feed(node, 0, mOne), 0);
  ASSERT_EQ(AUGraphOpen(mGraph), 0);
  ASSERT_EQ(AUGraphInitialize(mGraph), 0);
  std::atomic<bool> isEnding{false};
  Ending::sWhenItEnds = [&] {
    isEnding = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  };
  std::thread other([&] { EXPECT_EQ(AUGraphRemoveNode(mGraph, node), 0); });
  while (!isEnding) std::this_thread::yield();
  EXPECT_EQ(AUGraphUpdate(mGraph, nullptr), 0);
  EXPECT_EQ(Mixer::sAlive, 1);
  other.join();
}

TEST_F(GraphThreads, EveryFailureIsTold) {
  ASSERT_EQ(Feed(mMixer, 0, mOne), 0);
  Play();
  const Player device(UnitOf(mOutput));
  for (int i = 0; i < 500; ++i) {
    ASSERT_EQ(Feed(mMixer, 0, mTwo), 0);
    ASSERT_EQ(AUGraphUpdate(mGraph, nullptr), kGraphError_InvalidConnection) << i;
  }
}

TEST_F(GraphThreads, RemovedNotificationsAreNotCalled) {
  Play();
  const Player device(UnitOf(mOutput));
  for (int i = 0; i < 100; ++i) {
    std::atomic<bool> isCalled{false}, isRemoved{false};
    Notification notification{mGraph, [&] {
                                isCalled = true;
                                std::this_thread::sleep_for(std::chrono::microseconds(50));
                                EXPECT_FALSE(isRemoved);
                                return 0;
                              }};
    ASSERT_EQ(notification.Add(), 0);
    while (!isCalled) std::this_thread::yield();
    ASSERT_EQ(AUGraphRemoveRenderNotify(mGraph, Notification::Call, &notification), 0);
    isRemoved = true;
  }
}

TEST_F(GraphThreads, EditsMeetCycles) {
  ASSERT_EQ(Feed(mMixer, 0, mOne), 0);
  Play();
  const AudioUnit output = UnitOf(mOutput);
  std::atomic<bool> stop{false};
  std::thread device([&] {
    BufferListStorage list(2);
    for (Float64 time = 0; !stop; time += 64) {
      // Without buffers of its own the device reads those of the units.
      for (UInt32 i = 0; i < 2; ++i) list[i] = {1, 64 * sizeof(Float32), nullptr};
      const AudioTimeStamp stamp = SampleTime(time);
      const OSStatus status = AudioUnitRender(output, nullptr, &stamp, 0, 64, &list.List());
      if (status == kUnitError_CannotDoInCurrentContext) continue;  // it is just being started
      ASSERT_EQ(status, 0);
      const auto* samples = static_cast<const Float32*>(list[1].data);
      ASSERT_TRUE(std::all_of(samples, samples + 64, [&](Float32 sample) { return sample == samples[0]; }));
      ASSERT_TRUE(samples[0] == 1 || samples[0] == 5 || samples[0] == 0) << samples[0];
    }
  });

  for (int i = 0; i < 1000; ++i) {
    const AUNode other = Add(kMixer);
    ASSERT_EQ(Feed(other, 3, mFour), 0);
    ASSERT_EQ(AUGraphConnectNodeInput(mGraph, other, 0, mMixer, 1), 0);
    if (i % 4 != 0) {
      UInt8 isUpdated;
      ASSERT_EQ(AUGraphUpdate(mGraph, &isUpdated), 0);
    }
    if (i % 2 == 0) {
      ASSERT_EQ(AUGraphDisconnectNodeInput(mGraph, mMixer, 1), 0);
    }
    ASSERT_EQ(AUGraphRemoveNode(mGraph, other), 0);
    ASSERT_EQ(AUGraphUpdate(mGraph, nullptr), 0);
    if (i % 100 == 0) {
      ASSERT_EQ(AUGraphStop(mGraph), 0);
      ASSERT_EQ(AUGraphStart(mGraph), 0);
    }
  }
  stop = true;
  device.join();
  UInt32 nodes;
  ASSERT_EQ(AUGraphGetNodeCount(mGraph, &nodes), 0);
  EXPECT_EQ(nodes, 2);
}

}  // namespace
