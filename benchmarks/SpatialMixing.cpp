// 32 mono sounds at 44.1 kHz round a listener: by the 3D mixer unit and by OpenAL Soft, which renders to memory as
// well.

#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <benchmark/benchmark.h>

#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

#include "Sonorix/AudioUnit.h"
#include "units/framework/HvComponent.h"

namespace {

constexpr UInt32 kSounds = 32;
constexpr UInt32 kFrames = 512;
constexpr UInt32 kRate = 44100;

using Sound = std::array<SInt16, kFrames>;

/// A tone that fits into a slice, and is played again and again.
const Sound kTone = [] {
  // Five whole periods fill the 512 frames, so the sample after the last would equal the first and
  // the tone repeats without a click. The pitch is 5 * 44100 / 512, about 431 Hz.
  Sound tone;
  for (UInt32 i = 0; i < kFrames; ++i) {
    tone[i] = static_cast<SInt16>(1000 * std::sin(2 * std::numbers::pi * 5 * i / kFrames));
  }
  return tone;
}();

// Spreads the sounds evenly, 11.25 degrees apart: sound 0 lies at -180, sound 16 at 0 and sound 31
// at 168.75.
Float32 AzimuthOf(UInt32 sound) { return 360.0f * sound / kSounds - 180; }

// The byte size of the buffer decides how much is copied, not the frame count, so it must not
// exceed the 1024 bytes of the tone.
OSStatus Play(void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  std::memcpy(data->buffers[0].data, kTone.data(), data->buffers[0].dataByteSize);
  return 0;
}

/// Moving sounds get a new place in every slice.
void MixerUnit(benchmark::State& state, UInt32 panning, bool soundsMove) {
  AudioUnit unit;
  AudioComponentInstanceNew(
      HvComponent(kComponentType_MixerUnit, kUnitSubtype_3DMixer, kComponentManufacturer_Quorvel).Component(), &unit);
  for (UInt32 bus = 0; bus < kSounds; ++bus) {
    const AURenderCallbackRecord callback{Play, nullptr};
    AudioUnitSetProperty(unit, kUnitProperty_RenderCallback, kUnitScope_Input, bus, &callback, sizeof callback);
    AudioUnitSetProperty(unit, kUnitProperty_PanningAlgorithm, kUnitScope_Input, bus, &panning, sizeof panning);
    // The distance equals the radius in OpenALSoft's place(), so that both mixers get the same
    // scene.
    AudioUnitSetParameter(unit, k3DMixerParameter_Distance, kUnitScope_Input, bus, 2, 0);
    AudioUnitSetParameter(unit, k3DMixerParameter_Azimuth, kUnitScope_Input, bus, AzimuthOf(bus), 0);
  }
  AudioUnitInitialize(unit);
  std::array<SInt32, kFrames> left, right;
  // The list type has room for one buffer; the second follows it in memory and is reached as
  // buffers[1].
  struct {
    AudioBufferList list;
    AudioBuffer second;
  } output;
  AudioTimeStamp time{};
  for (auto _ : state) {
    for (UInt32 bus = 0; soundsMove && bus < kSounds; ++bus) {
      // The time divided by the frames is the number of the slice, so each sound turns by one
      // degree per slice and jumps back after 90. In slice 91, sound 0 is at -180 + 1 = -179.
      const Float32 azimuth = AzimuthOf(bus) + std::fmod(time.sampleTime / kFrames, 90);
      AudioUnitSetParameter(unit, k3DMixerParameter_Azimuth, kUnitScope_Input, bus, azimuth, 0);
    }
    // Filled in anew for each slice, because rendering may change the sizes and pointers in the
    // list.
    output = {{2, {{1, sizeof left, left.data()}}}, {1, sizeof right, right.data()}};
    if (AudioUnitRender(unit, nullptr, &time, 0, kFrames, &output.list)) state.SkipWithError("no sound");
    time.sampleTime += kFrames;
    benchmark::ClobberMemory();
  }
  // An item is one frame of the finished mix, not one of each sound; OpenALSoft counts in the same
  // way.
  state.SetItemsProcessed(state.iterations() * kFrames);
  AudioComponentInstanceDispose(unit);
}
BENCHMARK_CAPTURE(MixerUnit, Steady, kPanningAlgorithm_EqualPower, false);
BENCHMARK_CAPTURE(MixerUnit, Moving, kPanningAlgorithm_EqualPower, true);
BENCHMARK_CAPTURE(MixerUnit, SphericalHead, kPanningAlgorithm_SphericalHead, false);

// Uses a loopback device, which has no hardware or clock behind it and mixes only when the render
// call asks.
void OpenALSoft(benchmark::State& state, bool soundsMove, ALCint headphones) {
  const auto open =
      reinterpret_cast<LPALCLOOPBACKOPENDEVICESOFT>(alcGetProcAddress(nullptr, "alcLoopbackOpenDeviceSOFT"));
  const auto render = reinterpret_cast<LPALCRENDERSAMPLESSOFT>(alcGetProcAddress(nullptr, "alcRenderSamplesSOFT"));
  ALCdevice* device = open(nullptr);
  // Pairs of key and value, ended by a zero. Channels and type must fit the output array below:
  // two floats a frame.
  const ALCint attributes[] = {ALC_FORMAT_CHANNELS_SOFT,
                               ALC_STEREO_SOFT,
                               ALC_FORMAT_TYPE_SOFT,
                               ALC_FLOAT_SOFT,
                               ALC_FREQUENCY,
                               kRate,
                               ALC_HRTF_SOFT,
                               headphones,
                               0};
  ALCcontext* context = alcCreateContext(device, attributes);
  // The al calls below work on the current context, so this has to come first.
  alcMakeContextCurrent(context);
  ALuint buffer, sources[kSounds];
  alGenBuffers(1, &buffer);
  alBufferData(buffer, AL_FORMAT_MONO16, kTone.data(), sizeof kTone, kRate);
  alGenSources(kSounds, sources);
  const auto place = [&](UInt32 sound, double turn) {
    // The listener stands at the origin and looks along negative z by default. Azimuth 0 becomes
    // (0, 0, -2), and 90 becomes (2, 0, 0), on the right.
    const double angle = (AzimuthOf(sound) + turn) * std::numbers::pi / 180;
    alSource3f(sources[sound], AL_POSITION, 2 * std::sin(angle), 0, -2 * std::cos(angle));
  };
  for (UInt32 i = 0; i < kSounds; ++i) {
    alSourcei(sources[i], AL_BUFFER, buffer);
    alSourcei(sources[i], AL_LOOPING, AL_TRUE);
    place(i, 0);
  }
  alSourcePlayv(kSounds, sources);
  // The first error is kept until it is asked for, so one check covers the setup above.
  if (alGetError() != AL_NO_ERROR) state.SkipWithError("no sources");

  std::array<Float32, 2 * kFrames> output;
  double turn = 0;
  for (auto _ : state) {
    turn = std::fmod(turn + 1, 90);
    for (UInt32 i = 0; soundsMove && i < kSounds; ++i) place(i, turn);
    // Counts frames, not floats: 512 of them fill the 1024 floats.
    render(device, output.data(), kFrames);
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kFrames);
  // Sources go first, since a buffer in use by a source can't be deleted. The context must be
  // neither current nor alive when the device closes.
  alDeleteSources(kSounds, sources);
  alDeleteBuffers(1, &buffer);
  alcMakeContextCurrent(nullptr);
  alcDestroyContext(context);
  alcCloseDevice(device);
}
BENCHMARK_CAPTURE(OpenALSoft, Steady, false, ALC_FALSE);
BENCHMARK_CAPTURE(OpenALSoft, Moving, true, ALC_FALSE);
BENCHMARK_CAPTURE(OpenALSoft, Headphones, false, ALC_TRUE);

}  // namespace
