/*
 * Wraps a mixer unit so that tests can feed its inputs from sounds in memory and pull out the mix
 * a few frames at a time. Play sets the format of a bus and hands the unit a pointer to the sound,
 * Initialize makes the unit ready, and Render then asks for the next frames. During a render the
 * unit calls Copy, which finds its place in the sound from the time stamp alone, so mTime is the
 * one position that the buses share.
 */
#pragma once

#include <cstring>
#include <memory>
#include <vector>

#include "support/RealTime.h"
#include "support/Sound.h"
#include "support/Units.h"

using Format = HvStreamBasicDescription;

/// A mixer unit whose inputs play sounds, each from its first frame at time 0, and again after its end.
class Mixer {
 public:
  // EXPECT stands here because the ASSERT macros return from the function, which a constructor
  // does not allow.
  explicit Mixer(const Format& output, OSType subtype = kUnitSubtype_MultiChannelMixer)
      : unit(OpenBuiltInUnit(kComponentType_MixerUnit, subtype)) {
    EXPECT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, output, kUnitScope_Output), 0);
  }

  void Initialize() { ASSERT_EQ(AudioUnitInitialize(unit), 0); }

  void Play(UInt32 bus, Sound& sound) {
    ASSERT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, sound.Format(), kUnitScope_Input, bus),
              0);
    // The unit gets the address of the sound, so the sound must live as long as this bus is
    // rendered.
    ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Copy, &sound}, kUnitScope_Input, bus), 0);
  }
  void SetGain(UInt32 bus, Float32 gain) { SetParameter(kMixerParameter_Gain, gain, bus); }
  void SetParameter(UInt32 id, Float32 value, UInt32 bus, UInt32 scope = kUnitScope_Input) {
    ASSERT_EQ(AudioUnitSetParameter(unit, id, scope, bus, value, 0), 0);
  }
  // The size is asked for first, since it depends on the channels of both sides. A row of levels
  // belongs to an input channel, a column to an output channel.
  std::vector<Float32> Matrix(UInt32 bus) const {
    UInt32 size = 0;
    EXPECT_EQ(AudioUnitGetPropertyInfo(unit, kUnitProperty_MixMatrix, kUnitScope_Input, bus, &size, nullptr), 0);
    std::vector<Float32> levels(size / sizeof(Float32));
    EXPECT_EQ(AudioUnitGetProperty(unit, kUnitProperty_MixMatrix, kUnitScope_Input, bus, levels.data(), &size), 0);
    return levels;
  }
  OSStatus SetMatrix(UInt32 bus, const std::vector<Float32>& levels) const {
    return AudioUnitSetProperty(unit, kUnitProperty_MixMatrix, kUnitScope_Input, bus, levels.data(),
                                levels.size() * sizeof(Float32));
  }

  /// The next frames. Returns the action flags.
  UInt32 Render(Sound& output, UInt32 frames) {
    const AudioTimeStamp stamp = SampleTime(mTime);
    mTime += frames;
    UInt32 flags = 0;
    AudioBufferList& list = output.List();
    const RealTime realTime;
    EXPECT_EQ(AudioUnitRender(unit, &flags, &stamp, 0, frames, &list), 0);
    return flags;
  }

  /// Lets all sounds begin again.
  void Rewind() {
    ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
    mTime = 0;
  }

  const Unit unit;

 private:
  static OSStatus Copy(void* source, UInt32*, const AudioTimeStamp* time, UInt32, UInt32 frames,
                       AudioBufferList* data) {
    EXPECT_GT(frames, 0u);
    auto& sound = *static_cast<Sound*>(source);
    const UInt32 frameSize = sound.Format().bytesPerFrame;
    for (UInt32 i = 0; i < data->numberBuffers; ++i) {
      const auto* from = static_cast<const UInt8*>(sound.List().buffers[i].data);
      auto* to = static_cast<UInt8*>(data->buffers[i].data);
      for (UInt32 frame = 0; frame < frames; ++frame) {
        // The remainder makes the sound go round: with 100 frames in it, time 250 and frame 60
        // give 310 and so place 10.
        const size_t place = (static_cast<size_t>(time->sampleTime) + frame) % sound.Frames();
        std::memcpy(to + frame * frameSize, from + place * frameSize, frameSize);
      }
    }
    return 0;
  }

  Float64 mTime = 0;
};
