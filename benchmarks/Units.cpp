// What the framework adds to the work of a unit: 64 stereo frames through units that hardly do anything, beside the
// same work done by plain function calls.

#include <benchmark/benchmark.h>

#include <array>
#include <cstring>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/AUGraph.h"
#include "units/framework/AUEffectBase.h"
#include "units/framework/AUMethods.h"

namespace {

constexpr UInt32 kFrames = 64;
constexpr UInt32 kChainLength = 16;

// Kept out of line so that the direct calls remain real calls and the compiler can't fuse a chain
// of them into one loop. Source and destination may be the same array, since each sample depends
// only on the one at its own index.
[[gnu::noinline]] void Halve(const Float32* source, Float32* destination, UInt32 frames) {
  for (UInt32 i = 0; i < frames; ++i) destination[i] = 0.5f * source[i];
}

// Leaves everything but the arithmetic to the base class, which gets its kernels from NewKernel.
// The work is thus the same Halve that DirectCalls uses, and any difference in time comes from the
// way there.
class Halver : public AUEffectBase {
 public:
  explicit Halver(AudioComponentInstance instance) : AUEffectBase(instance, HvStreamBasicDescription::kFloat32) {}

 private:
  struct Kernel : AUKernelBase {
    using AUKernelBase::AUKernelBase;
    void Process(const Float32* source, Float32* destination, UInt32 frames, UInt32, bool&) override {
      Halve(source, destination, frames);
    }
  };
  std::unique_ptr<AUKernelBase> NewKernel() override { return std::make_unique<Kernel>(*this); }
};

// Two channels in separate buffers of 64 floats, 256 bytes each, with a list that points at them.
struct Stereo {
  Float32 samples[2][kFrames] = {};
  BufferListStorage storage{2};

  // To be called before each render, which may leave other pointers or sizes in the list. The list
  // points into this object, which must therefore stay alive and in place while it is used.
  AudioBufferList& Prepare() {
    for (UInt32 i = 0; i < 2; ++i) storage[i] = {1, sizeof samples[i], samples[i]};
    return storage.List();
  }
};

// Copies a full 64 frames whatever count is asked for, so each buffer needs room for 256 bytes.
OSStatus Source(void* clientData, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  auto& source = *static_cast<Stereo*>(clientData);
  for (UInt32 i = 0; i < 2; ++i) std::memcpy(data->buffers[i].data, source.samples[i], sizeof source.samples[i]);
  return 0;
}

constexpr AudioComponentDescription kHalver{kComponentType_EffectUnit, 1, 1, 0, 0};
// Registered while statics are set up, before main, so that Chain can use the component and the
// graph can find it by its description.
const AudioComponent kHalverComponent =
    AudioComponentRegister(&kHalver, QLStringCreateWithUTF8("Halver"), 1, APFactory<AUBaseLookup, Halver>::Factory);

/// Units in a row, each fed by the one before.
class Chain {
 public:
  // Builds from the source onward: the unit before is already initialized when the next one is
  // connected to it. Rendering runs the other way, from the last unit back to the callback.
  Chain(UInt32 length, Stereo& source) : mUnits(length) {
    for (UInt32 i = 0; i < length; ++i) {
      AudioComponentInstanceNew(kHalverComponent, &mUnits[i]);
      if (i > 0) {
        const AudioUnitConnection connection{mUnits[i - 1], 0, 0};
        AudioUnitSetProperty(mUnits[i], kUnitProperty_Connection, kUnitScope_Input, 0, &connection, sizeof connection);
      } else {
        const AURenderCallbackRecord callback{Source, &source};
        AudioUnitSetProperty(mUnits[i], kUnitProperty_RenderCallback, kUnitScope_Input, 0, &callback, sizeof callback);
      }
      AudioUnitInitialize(mUnits[i]);
    }
  }
  ~Chain() {
    // From the end, so that no unit loses its source while it still exists.
    for (size_t i = mUnits.size(); i-- > 0;) AudioComponentInstanceDispose(mUnits[i]);
  }
  AudioUnit Last() const { return mUnits.back(); }

 private:
  std::vector<AudioUnit> mUnits;
};

// Moves the time on by a slice in each pass, because units may take a repeated time for a slice
// they have already rendered.
void Render(benchmark::State& state, AudioUnit unit) {
  Stereo output;
  AudioTimeStamp time{};
  for (auto _ : state) {
    UInt32 flags = 0;
    if (AudioUnitRender(unit, &flags, &time, 0, kFrames, &output.Prepare())) state.SkipWithError("no sound");
    time.sampleTime += kFrames;
  }
}

void RenderChain(benchmark::State& state) {
  // Declared before the chain and so destroyed after it, as the first unit keeps pointing at it.
  // Its samples stay zero, so repeated halving never yields slow denormal numbers.
  Stereo source;
  const Chain chain(state.range(0), source);
  Render(state, chain.Last());
}
// Two lengths separate the fixed cost from that of a unit: the difference in time divided by 15 is
// the price of one more.
BENCHMARK(RenderChain)->Arg(1)->Arg(kChainLength);

/// The same chain as a running graph, through the generic output unit.
void RenderGraph(benchmark::State& state) {
  Stereo source;
  AUGraph graph;
  NewAUGraph(&graph);
  const AudioComponentDescription output{kComponentType_OutputUnit, SONORIX_4CC("genr"), kComponentManufacturer_Quorvel,
                                         0, 0};
  AUNode outputNode, previous = 0;
  AudioUnit unit;
  AUGraphAddNode(graph, &output, &outputNode);
  // Opening creates the units, so the output unit can be asked for only afterwards.
  AUGraphOpen(graph);
  AUGraphNodeInfo(graph, outputNode, nullptr, &unit);
  // Two separate float channels, to match the buffers of Stereo.
  const AudioStreamBasicDescription format =
      HvStreamBasicDescription(44100, HvStreamBasicDescription::kFloat32, 2, false);
  AudioUnitSetProperty(unit, kUnitProperty_StreamFormat, kUnitScope_Output, 0, &format, sizeof format);
  // The first node reads from the callback and each later one from the node before; the last is
  // joined to the output after the loop.
  for (int i = 0; i < state.range(0); ++i) {
    AUNode node;
    AUGraphAddNode(graph, &kHalver, &node);
    const AURenderCallbackRecord callback{Source, &source};
    if (i == 0) {
      AUGraphSetNodeInputCallback(graph, node, 0, &callback);
    } else {
      AUGraphConnectNodeInput(graph, previous, 0, node, 0);
    }
    previous = node;
  }
  AUGraphConnectNodeInput(graph, previous, 0, outputNode, 0);
  AUGraphInitialize(graph);
  AUGraphStart(graph);
  // The generic output unit has no device to drive it, so these calls pull the audio through the
  // graph.
  Render(state, unit);
  DisposeAUGraph(graph);
}
BENCHMARK(RenderGraph)->Arg(1)->Arg(kChainLength);

// The floor for the other two: one copy from the source, then Halve in place for each channel, 32
// calls for a length of 16.
void DirectCalls(benchmark::State& state) {
  Stereo source, output;
  AudioTimeStamp time{};
  for (auto _ : state) {
    UInt32 flags = 0;
    AudioBufferList& data = output.Prepare();
    Source(&source, &flags, &time, 0, kFrames, &data);
    for (int i = 0; i < state.range(0); ++i) {
      for (AudioBuffer& buffer : Buffers(data)) {
        Halve(static_cast<Float32*>(buffer.data), static_cast<Float32*>(buffer.data), kFrames);
      }
    }
    benchmark::ClobberMemory();
  }
}
BENCHMARK(DirectCalls)->Arg(1)->Arg(kChainLength);

/// The way to a method and back, without any work behind it.
void GetParameterCall(benchmark::State& state) {
  Stereo source;
  const Chain chain(1, source);
  // No pointer for the value is passed; only the returned status is used, to keep the call from
  // being optimized away.
  for (auto _ : state) benchmark::DoNotOptimize(AudioUnitGetParameter(chain.Last(), 0, 0, 0, nullptr));
}
BENCHMARK(GetParameterCall);

}  // namespace
