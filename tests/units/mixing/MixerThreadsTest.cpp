/*
 * Changes mixers on one thread while another renders them, to see that neither disturbs the other.
 * A Listener renders in a loop and checks the status and, where a range is given, the samples. The
 * tests meanwhile change sources, formats, levels and rooms, and call Wait so that the changes are
 * rendered before the next ones come. The procedures named Fill give constant sound, which makes a
 * wrong format or level show as a value out of range.
 */
#include <algorithm>
#include <atomic>
#include <optional>
#include <thread>

#include "Mixer.h"
#include "Sonorix/AudioFormat.h"

namespace {

using enum HvStreamBasicDescription::CommonPCMFormat;

constexpr UInt32 kRenderedFrames = 64;

/// Fills whatever it is asked for with one value.
template <class Sample, int kPart>  // of full scale, in hundredths
OSStatus Fill(void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) {
  // Full scale is 1 for floats, 2^15 for 16-bit samples and 2^24 for the 8.24 fixed format.
  // Fill<SInt16, 50> thus writes 50 * 32768 / 100 = 16384.
  constexpr double kScale = std::is_same_v<Sample, Float32> ? 1 : std::is_same_v<Sample, SInt16> ? 0x1p15 : 0x1p24;
  for (AudioBuffer& buffer : Buffers(*data)) {
    std::fill_n(static_cast<Sample*>(buffer.data), buffer.dataByteSize / sizeof(Sample),
                static_cast<Sample>(kPart * kScale / 100));
  }
  return 0;
}

struct Range {
  double lowest, highest;
};

/// Renders until the end of its life. Floats must lie in the range.
class Listener {
 public:
  explicit Listener(AudioUnit unit, std::optional<Range> range = {})
      : mThread([=, this] {
          ChannelSamples samples(2, kRenderedFrames);
          for (Float64 time = 0; !mStop; time += kRenderedFrames) {
            const AudioTimeStamp stamp = SampleTime(time);
            const OSStatus status = AudioUnitRender(unit, nullptr, &stamp, 0, kRenderedFrames, &samples.Prepare());
            // Looks at the first channel only. The result counts only if there is a range.
            const auto [low, high] = std::ranges::minmax(samples[0]);
            const bool isRight = status == 0 && (!range || (low >= range->lowest && high <= range->highest));
            EXPECT_TRUE(isRight) << status << ", from " << low << " to " << high;
            // Ends the loop at the first fault, which keeps the log short and lets Wait return.
            if (!isRight) mStop = true;
            ++mRenders;
          }
        }) {}
  // The thread uses the unit and this object, so both must exist until it has been joined.
  ~Listener() {
    mStop = true;
    mThread.join();
  }
  /// Returns when what was changed before is heard.
  void Wait() const {
    // One more render is not enough, for it may have begun before the change. The second begins
    // after it: from a count of 7, Wait returns at 9.
    for (const int before = mRenders; mRenders < before + 2 && !mStop;) std::this_thread::yield();
  }

 private:
  std::atomic<bool> mStop{false};
  std::atomic<int> mRenders{0};
  // Declared last, because the thread starts at once and reads the two members above.
  std::thread mThread;
};

TEST(MixerThreads, AnInputChangesWhileAnotherPlaysOn) {
  const Mixer mixer(Format(48000, kFloat32, 2, false));
  const Unit& unit = mixer.unit;
  const auto setFormat = [&](const Format& format, UInt32 bus) {
    ASSERT_EQ(unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, format, kUnitScope_Input, bus), 0);
  };
  const auto play = [&](AURenderCallback procedure, UInt32 bus) {
    ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{procedure, nullptr}, kUnitScope_Input, bus),
              0);
  };
  const Mixer upstream(Format(48000, kInt16, 1, true));
  ASSERT_EQ(upstream.unit.Set<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, Format(48000, kInt16, 1, true),
                                                           kUnitScope_Input),
            0);
  ASSERT_EQ(upstream.unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Fill<SInt16, 50>, nullptr},
                              kUnitScope_Input),
            0);
  ASSERT_EQ(AudioUnitInitialize(upstream.unit), 0);

  setFormat({48000, kFloat32, 2, false}, 0);
  play(Fill<Float32, 25>, 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  // Bus 0 alone gives 0.25, and the changing bus adds at most 0.5. Declared after the mixers, the
  // listener stops before they are closed.
  const Listener listener(unit, Range{0.2499, 0.7501});
  const struct {
    Format format;
    AURenderCallback procedure;
  } sounds[] = {{{48000, kFloat32, 1, false}, Fill<Float32, 50>},
                {{48000, kInt16, 2, true}, Fill<SInt16, 50>},
                {{48000, kFixed824, 2, false}, Fill<SInt32, 50>},
                {{44100, kInt16, 2, false}, Fill<SInt16, 50>}};
  for (int i = 0; i < 200; ++i) {
    const auto& [format, procedure] = sounds[i % 4];
    // Formats repeat after 4 rounds and buses after 50, so bus 1 gets mono floats in round 0 and
    // stereo fixed point in round 50.
    const UInt32 bus = 1 + i % 50;
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_ElementCount, bus + 1, kUnitScope_Input), 0);
    // The source goes before the format changes, or a procedure for one sample type might fill
    // buffers of another.
    play(nullptr, bus);
    setFormat(format, bus);
    play(procedure, bus);
    ASSERT_EQ(AudioUnitSetParameter(unit, kMixerParameter_Pan, kUnitScope_Input, bus, -0.5f, 0), 0);
    // The levels of a column add up to 1, so mono and stereo sounds both reach 0.5 on the left.
    ASSERT_EQ(mixer.SetMatrix(bus, std::vector<Float32>(2 * format.channelsPerFrame, 1.0f / format.channelsPerFrame)),
              0);
    listener.Wait();
    // From one format to another while the source stays, as when a unit is connected.
    ASSERT_EQ(unit.Set(kUnitProperty_Connection, AudioUnitConnection{upstream.unit, 0, bus}, kUnitScope_Input), 0);
    listener.Wait();
    play(nullptr, bus);
    listener.Wait();
  }
}

TEST(MixerThreads, SoundsMoveAndRoomsChangeWhileTheyPlay) {
  const Mixer mixer(Format(44100, kFixed824, 2, false), kUnitSubtype_3DMixer);
  const Unit& unit = mixer.unit;
  // Fill goes by the size of the buffers in bytes, so it stays within them whatever format the
  // input has.
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Fill<SInt16, 50>, nullptr}, kUnitScope_Input),
            0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  // Without a range only the status is checked, since the output is fixed point and not float.
  const Listener listener(unit);
  // The settings turn with periods of 3, 14, 4 and 2, so 100 rounds hold a whole cycle of 84.
  for (UInt32 i = 0; i < 100; ++i) {
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_HasReverb, i % 3 != 0), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_ReverbRoom, i % 14), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_PanningAlgorithm, i / 2 % 2, kUnitScope_Input), 0);
    ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_DistanceModel, i % 4, kUnitScope_Input), 0);
    ASSERT_EQ(unit.Set(kUnitProperty_DistanceParameters, AUDistanceParameters{1, 100, 20}, kUnitScope_Input), 0);
    ASSERT_EQ(AudioUnitSetParameter(unit, k3DMixerParameter_Azimuth, kUnitScope_Input, 0, i, 0), 0);
    ASSERT_EQ(AudioUnitSetParameter(unit, k3DMixerParameter_Occlusion, kUnitScope_Input, 0, -10.0f * (i % 3), 0), 0);
    // Odd rounds set stereo at 44100 and even ones mono at 22050, so rate and channels change
    // every time.
    ASSERT_EQ(unit.Set<AudioStreamBasicDescription>(
                  kUnitProperty_StreamFormat, Format(i % 2 ? 44100 : 22050, kInt16, 1 + i % 2, true), kUnitScope_Input),
              0);
    listener.Wait();
  }
}

}  // namespace
