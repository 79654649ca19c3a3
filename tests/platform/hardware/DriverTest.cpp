#include "platform/hardware/DefaultDriver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>
#include <thread>

#include "platform/hardware/HardwareSystem.h"
#include "platform/hardware/SoundCardDriver.h"
#include "support/Files.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

const auto kRealTime = testing::AllOf(testing::Gt(0.6), testing::Lt(1.05));

/// Plays a ramp on a device, a count of frames on all channels, and remembers what it hears.
class Ramp {
 public:
  explicit Ramp(std::unique_ptr<DeviceDriver> driver)
      : mDevice(HardwareSystem::Get().AddDevice("Driver", std::move(driver))) {
    EXPECT_EQ(AudioDeviceCreateIOProcID(mDevice->ID(), Call, this, &mID), 0);
  }
  ~Ramp() { HardwareSystem::Get().RemoveDevice(mDevice->ID()); }

  void PlayFor(std::chrono::milliseconds time) {
    PlayWhile([time] { std::this_thread::sleep_for(time); });
  }
  void PlayWhile(const std::function<void()>& body) {
    const UInt64 start = mach_absolute_time();
    ASSERT_EQ(AudioDeviceStart(mDevice->ID(), mID), 0);
    body();
    ASSERT_EQ(AudioDeviceStop(mDevice->ID(), mID), 0);
    mSeconds += static_cast<Float64>(mach_absolute_time() - start) / 1e9;
  }
  void Record(UInt32 isRecorded) {
    const AudioObjectPropertyAddress address{kDevice_IsRecorded, kHardwareScope_Input, kHardwareElement_Whole};
    EXPECT_EQ(AudioObjectSetPropertyData(mDevice->ID(), &address, 0, nullptr, sizeof isRecorded, &isRecorded), 0);
  }
  /// How fast it played: 1 is the pace of the host's clock. A busy machine holds a device up now and then.
  Float64 Pace() const { return mFrames / Setup().sampleRate / mSeconds; }

  DeviceSetup Setup() const { return mDevice->Setup(); }
  UInt32 Frames() const { return mFrames; }
  const std::vector<Float64>& SampleTimes() const { return mSampleTimes; }
  const std::vector<SInt16>& Heard() const { return mHeard; }

 private:
  static OSStatus Call(AudioDeviceID, const AudioTimeStamp* now, const AudioBufferList* input, const AudioTimeStamp*,
                       AudioBufferList* output, const AudioTimeStamp*, void* clientData) {
    auto& self = *static_cast<Ramp*>(clientData);
    self.mSampleTimes.push_back(now->sampleTime);
    const AudioBuffer& heard = input->buffers[0];
    const auto* samples = static_cast<const SInt16*>(heard.data);
    self.mHeard.insert(self.mHeard.end(), samples, samples + heard.dataByteSize / sizeof(SInt16));
    AudioBuffer& buffer = output->buffers[0];
    const auto format = self.mDevice->Setup().output.streams[0];
    for (UInt32 i = 0; i < buffer.dataByteSize / format.bytesPerFrame; ++i, ++self.mFrames) {
      for (UInt32 channel = 0; channel < buffer.numberChannels; ++channel) {
        const UInt32 sample = i * buffer.numberChannels + channel;
        if (format.formatFlags & kStreamFormat_Float) {
          static_cast<Float32*>(buffer.data)[sample] = static_cast<Float32>(self.mFrames);
        } else {
          static_cast<SInt16*>(buffer.data)[sample] = static_cast<SInt16>(self.mFrames);
        }
      }
    }
    return 0;
  }

  const std::shared_ptr<HardwareDevice> mDevice;
  DeviceProcedureID mID = 0;
  UInt32 mFrames = 0;
  Float64 mSeconds = 0;
  std::vector<Float64> mSampleTimes;
  std::vector<SInt16> mHeard;
};

/// A driver for a setting of SONORIX_DEVICE, and what it said.
std::unique_ptr<DeviceDriver> MakeFor(const std::string& setting, std::string& said) {
  setenv("SONORIX_DEVICE", setting.c_str(), 1);
  testing::internal::CaptureStderr();
  auto driver = MakeDefaultDriver();
  said = testing::internal::GetCapturedStderr();
  unsetenv("SONORIX_DEVICE");
  return driver;
}

TEST(DefaultDriver, SettingsNameDevicesAndFailuresAreToldInOneLine) {
  const TemporaryFolder folder;
  const std::string file = folder / "out.wav";
  RunTool("sox -n -r 1000 '" + folder / "slow.wav" + "' trim 0 1");
  const struct {
    std::string setting;
    const char* said;
  } cases[] = {
      {"null", ""},
      {"file:" + file, ""},
      {"file:" + folder / "one\\, two.wav", ""},
      {"alsa:null", ""},
      {"file:" + folder / "none/out.wav", "No such file"},
      {"file:" + file + "," + folder / "none.wav", "No such file"},
      {"file:" + file + "," + file, "read and written"},
      {"file:" + file + "," + folder / "slow.wav", "no device has the format"},
      {"alsa:none", "alsa:none"},
      {"radio", "radio"},
  };
  for (const auto& [setting, expected] : cases) {
    std::string said;
    ASSERT_TRUE(MakeFor(setting, said)) << setting;
    EXPECT_THAT(said, HasSubstr(expected)) << setting;
    EXPECT_EQ(std::ranges::count(said, '\n'), *expected ? 1 : 0) << said;
  }
  EXPECT_TRUE(std::filesystem::exists(folder / "one, two.wav"));
}

TEST(NullDriverThreads, KeepsTimeAndHearsNothing) {
  std::string said;
  Ramp ramp(MakeFor("null", said));
  ramp.PlayFor(500ms);
  EXPECT_THAT(ramp.Pace(), kRealTime);
  EXPECT_THAT(ramp.Heard(), testing::Each(0));
}

std::vector<SInt16> SamplesOf(const std::string& path) {
  const std::string bytes = RunTool("sox '" + path + "' -t s16 -");
  const auto* samples = reinterpret_cast<const SInt16*>(bytes.data());
  return {samples, samples + bytes.size() / sizeof(SInt16)};
}

bool IsRamp(const std::vector<SInt16>& samples, UInt32 channels) {
  for (size_t i = 0; i < samples.size(); ++i) {
    if (samples[i] != static_cast<SInt16>(i / channels)) return false;
  }
  return true;
}

TEST(FileDriverThreads, FileHoldsWhatWasPlayedAndGrowsOnlyWhilePlaying) {
  const TemporaryFolder folder;
  std::string said;
  Ramp ramp(MakeFor("file:" + folder / "out.wav", said));
  EXPECT_EQ(std::filesystem::file_size(folder / "out.wav"), 44u);
  ramp.PlayFor(300ms);
  std::this_thread::sleep_for(100ms);
  ramp.PlayFor(200ms);
  const auto samples = SamplesOf(folder / "out.wav");
  EXPECT_EQ(samples.size(), 2 * ramp.Frames());
  EXPECT_THAT(ramp.Pace(), kRealTime);
  EXPECT_TRUE(IsRamp(samples, 2));
}

TEST(FileDriver, HearsAFileAndHasItsFormat) {
  const TemporaryFolder folder;
  const struct {
    const char* options;
    UInt32 channels, bits;
    bool isFloat;
  } formats[] = {
      {"-b 16 -c 1", 1, 16, false}, {"-b 24 -c 2", 2, 24, false}, {"-e floating-point -b 32 -c 6", 6, 32, true}};
  for (const auto& [options, channels, bits, isFloat] : formats) {
    SCOPED_TRACE(options);
    const std::string input = folder / "in.wav";
    RunTool(std::string("sox -n -r 32000 ") + options + " '" + input + "' synth 0.1 sine 440");
    std::string said;
    Ramp ramp(MakeFor("file:" + folder / "out.wav," + input, said));
    ASSERT_EQ(said, "");
    const auto wanted = PCMStreamFormat(32000, channels, bits, isFloat);
    EXPECT_TRUE(AreSameStreams(ramp.Setup().input.streams, {wanted}));
    const auto played = PCMStreamFormat(32000, std::max(channels, 2u), bits, isFloat);
    EXPECT_TRUE(AreSameStreams(ramp.Setup().output.streams, {played}));
    if (bits != 16) continue;
    ramp.PlayFor(200ms);
    auto expected = SamplesOf(input);
    ASSERT_EQ(expected.size(), 3200u);
    expected.resize(ramp.Heard().size());  // then silence
    EXPECT_EQ(ramp.Heard(), expected);
    EXPECT_TRUE(IsRamp(SamplesOf(folder / "out.wav"), 2));
  }
}

TEST(FileDriver, FileIsWholeAfterAKill) {
  const TemporaryFolder folder;
  const pid_t child = fork();
  if (child == 0) {
    std::string said;
    Ramp ramp(MakeFor("file:" + folder / "out.wav", said));
    ramp.PlayFor(1min);
    _exit(1);
  }
  std::this_thread::sleep_for(500ms);
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  const auto samples = SamplesOf(folder / "out.wav");
  EXPECT_GT(samples.size(), 10000u);
  EXPECT_TRUE(IsRamp(samples, 2));
}

/// A card of 48,000 Hz and 16 bits that goes by the host's clock and can be pulled out. It hears the number of each
/// frame, in pieces.
struct FakeCard {
  static constexpr SInt64 kRoom = 1536;
  static constexpr SInt64 kPiece = 384;

  struct Direction {
    bool isOpen = false;
    bool isRunning = false;
    UInt64 startTime = 0;
    SInt64 moved = 0;  // to or from the card since the start
    int error = 0;     // for ever

    SInt64 Passed() const {
      return isRunning ? static_cast<SInt64>((mach_absolute_time() - startTime) * 48 / 1'000'000) : 0;
    }
  };

  std::mutex mutex;
  bool isThere = true;
  int runsDry = 0;  // so often
  int opened = 0;
  Direction output;
  Direction input;
  std::vector<SInt16> played;

  Direction& For(snd_pcm_t* pcm) { return pcm == reinterpret_cast<snd_pcm_t*>(&output) ? output : input; }

  SInt64 Available(const Direction& direction) {
    if (direction.error) return direction.error;
    if (direction.isRunning && &direction == &output && runsDry > 0) return --runsDry, -EPIPE;
    const SInt64 passed = direction.Passed();
    const SInt64 available =
        &direction == &output ? kRoom - direction.moved + passed : passed / kPiece * kPiece - direction.moved;
    return available > kRoom ? -EPIPE : available;
  }

  void GoAway(int error) {
    isThere = false;
    output.error = input.error = error;
  }
};
FakeCard* sCard;

template <class Body>
auto WithCard(Body body) {
  const std::lock_guard lock(sCard->mutex);
  return body(*sCard);
}

int OpenFake(snd_pcm_t** pcm, const char*, snd_pcm_stream_t direction, int) {
  if (direction == SND_PCM_STREAM_CAPTURE) std::this_thread::sleep_for(100ms);  // a sound server may take so long
  return WithCard([&](FakeCard& card) {
    if (!card.isThere) return -ENODEV;
    const bool isOutput = direction == SND_PCM_STREAM_PLAYBACK;
    card.opened += isOutput;
    FakeCard::Direction& opened = isOutput ? card.output : card.input;
    opened = {.isOpen = true};
    *pcm = reinterpret_cast<snd_pcm_t*>(&opened);
    return 0;
  });
}

int SetParametersOfFake(snd_pcm_t*, snd_pcm_format_t format, snd_pcm_access_t, unsigned, unsigned rate, int, unsigned) {
  return format == SND_PCM_FORMAT_S16 && rate == 48000 ? 0 : -EINVAL;
}

int GetParametersOfFake(snd_pcm_t*, snd_pcm_uframes_t* room, snd_pcm_uframes_t* period) {
  *room = FakeCard::kRoom;
  *period = FakeCard::kRoom / 4;
  return 0;
}

template <bool isRunning>
int MoveFake(snd_pcm_t* pcm) {
  return WithCard([&](FakeCard& card) {
    FakeCard::Direction& direction = card.For(pcm);
    direction = {direction.isOpen, isRunning, mach_absolute_time(), isRunning ? direction.moved : 0, direction.error};
    return direction.error == -ENODEV ? -ENODEV : 0;
  });
}

snd_pcm_sframes_t ReadFake(snd_pcm_t* pcm, void* data, snd_pcm_uframes_t frames) {
  return WithCard([&](FakeCard& card) -> snd_pcm_sframes_t {
    FakeCard::Direction& input = card.For(pcm);
    const SInt64 available = std::min(card.Available(input), static_cast<SInt64>(frames));
    auto* samples = static_cast<SInt16*>(data);
    for (SInt64 i = 0; i < 2 * available; ++i) samples[i] = static_cast<SInt16>(input.moved + i / 2);
    input.moved += std::max<SInt64>(available, 0);
    return available == 0 ? -EAGAIN : static_cast<snd_pcm_sframes_t>(available);
  });
}

snd_pcm_sframes_t WriteFake(snd_pcm_t* pcm, const void* data, snd_pcm_uframes_t frames) {
  return WithCard([&](FakeCard& card) -> snd_pcm_sframes_t {
    FakeCard::Direction& output = card.For(pcm);
    const SInt64 available = card.Available(output);
    if (available < static_cast<SInt64>(frames)) return available < 0 ? available : -EAGAIN;
    const auto* samples = static_cast<const SInt16*>(data);
    for (size_t i = 0; i < frames; ++i) card.played.push_back(samples[2 * i]);
    output.moved += static_cast<SInt64>(frames);
    return static_cast<snd_pcm_sframes_t>(frames);
  });
}

snd_pcm_sframes_t AvailableOfFake(snd_pcm_t* pcm) {
  return WithCard([&](FakeCard& card) { return card.Available(card.For(pcm)); });
}

const AlsaCalls kFakeAlsa = {
    .open = OpenFake,
    .close = [](snd_pcm_t* pcm) { return WithCard([&](FakeCard& card) { return card.For(pcm).isOpen = false, 0; }); },
    .setParameters = SetParametersOfFake,
    .getParameters = GetParametersOfFake,
    .makeSoftwareParameters = [](snd_pcm_sw_params_t**) { return -ENOMEM; },
    .freeSoftwareParameters = nullptr,
    .getSoftwareParameters = nullptr,
    .setStartThreshold = nullptr,
    .setSoftwareParameters = nullptr,
    .prepare = MoveFake<false>,
    .start = MoveFake<true>,
    .drop = MoveFake<false>,
    .available = AvailableOfFake,
    .read = ReadFake,
    .write = WriteFake,
    .describeError = [](int) { return "no card"; },
};

bool Comes(const std::function<bool(FakeCard&)>& condition) {
  for (int i = 0; i < 5000; ++i) {
    if (WithCard(condition)) return true;
    std::this_thread::sleep_for(1ms);
  }
  return false;
}

TEST(SoundCardDriverThreads, PlaysWithoutGapsAndHearsOnlyWhileSomebodyRecords) {
  FakeCard card;
  sCard = &card;
  Ramp ramp(std::make_unique<SoundCardDriver>("fake", kFakeAlsa));
  ASSERT_TRUE(AreSameStreams(ramp.Setup().output.streams, {PCMStreamFormat(48000, 2, 16)}));
  ramp.PlayWhile([&] {
    EXPECT_TRUE(Comes([](FakeCard& its) { return its.output.moved > 10000; }));
    EXPECT_FALSE(WithCard([](FakeCard& its) { return its.input.isOpen; })) << "nobody records";
    ramp.Record(1);
    EXPECT_TRUE(Comes([](FakeCard& its) { return its.input.moved > 10000; })) << "the input is not heard";
    ramp.Record(0);
    EXPECT_TRUE(Comes([](FakeCard& its) { return !its.input.isOpen; })) << "the input is still open";
  });
  EXPECT_THAT(ramp.Pace(), kRealTime);
  ASSERT_EQ(card.played.size(), ramp.Frames() + FakeCard::kRoom) << "all of it, after the silence ahead";
  EXPECT_TRUE(IsRamp({card.played.begin() + FakeCard::kRoom, card.played.end()}, 1));
  const auto second = std::ranges::find(ramp.Heard(), 1);
  const auto end = std::ranges::find(second, ramp.Heard().end(), 0);
  ASSERT_GT(end - second, 10000);
  EXPECT_TRUE(IsRamp({second - 2, end}, 2));
  EXPECT_EQ(card.input.moved % FakeCard::kPiece, 0)
      << "a sound server's library waits for ever when its server ends now";
}

TEST(SoundCardDriverThreads, GoesOnAfterUnderrunsAndWhileTheCardIsGone) {
  // What is left of a card that was pulled out, and of one whose sound server has ended.
  for (const int error : {-ENODEV, -EPIPE}) {
    SCOPED_TRACE(error);
    FakeCard card;
    sCard = &card;
    Ramp ramp(std::make_unique<SoundCardDriver>("fake", kFakeAlsa));
    ramp.Record(1);
    testing::internal::CaptureStderr();
    std::thread hand([&] {
      std::this_thread::sleep_for(200ms);
      WithCard([](FakeCard& its) { return its.runsDry = 2; });  // also when it has just begun anew, on a busy machine
      std::this_thread::sleep_for(200ms);
      WithCard([&](FakeCard& its) { return its.GoAway(error); });
      std::this_thread::sleep_for(500ms);
      WithCard([](FakeCard& its) { return its.isThere = true; });
    });
    ramp.PlayFor(2200ms);
    hand.join();
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("fake"));
    EXPECT_EQ(card.opened, 2);
    EXPECT_EQ(card.played.back(), static_cast<SInt16>(ramp.Frames() - 1)) << "nothing is heard after the return";
    EXPECT_NE(ramp.Heard().back(), 0) << "nothing is recorded after the return";

    const auto& times = ramp.SampleTimes();
    EXPECT_THAT(ramp.Pace(), kRealTime);
    const auto jump = std::ranges::adjacent_find(times, [](Float64 last, Float64 next) { return next != last + 512; });
    ASSERT_NE(jump, times.end()) << "the lost time does not show";
    EXPECT_GT(jump[1], jump[0] + 512);
  }
}

TEST(SoundCardDriverThreads, CardWithoutAClockIsPlayedAtTheHostsPace) {
  const TemporaryFolder folder;
  const std::string configuration =
      "pcm.recorder { type asym capture.pcm { type null } playback.pcm { type file slave.pcm { type null } "
      "format raw file '" +
      folder / "out.raw" + "' } }";
  WriteWholeFile(folder / "asoundrc",
                 ByteSpan(reinterpret_cast<const UInt8*>(configuration.data()), configuration.size()));
  setenv("ALSA_CONFIG_PATH", ("/usr/share/alsa/alsa.conf:" + folder / "asoundrc").c_str(), 1);
  std::string said;
  {
    Ramp ramp(MakeFor("alsa:recorder", said));
    ASSERT_EQ(said, "");
    ramp.Record(1);
    ramp.PlayFor(500ms);
    EXPECT_THAT(ramp.Pace(), kRealTime);
    EXPECT_THAT(ramp.Heard(), testing::Each(0));
    const auto bytes = ReadWholeFile(folder / "out.raw");
    EXPECT_EQ(bytes.size(), (ramp.Frames() + 1536) * 8);
  }
}

}  // namespace
