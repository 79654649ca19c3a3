#include <gtest/gtest.h>
#include <signal.h>

#include <filesystem>
#include <iostream>

#include "Quillon/QLRunLoop.h"
#include "Sonorix/AudioUnit.h"
#include "server/common/SessionCallbacks.h"
#include "server/queues/QueueServerRig.h"
#include "support/EchoEngine.h"
#include "units/io/RIOServer.h"
#include "units/io/RemoteIOProtocol.h"
#include "units/players/FilePlayer.h"
#include "utility/Status.h"

namespace {

constexpr UInt32 kFrames = 4096;  // a cycle whose time-out survives a busy machine

/// An application's I/O unit. It plays a counter in both channels, and sees whether it records one.
class Application {
 public:
  explicit Application(const std::string& sides, OSType subtype = kUnitSubtype_RemoteIO) {
    const AudioComponentDescription unit{kComponentType_OutputUnit, subtype, kComponentManufacturer_Quorvel, 0, 0};
    EXPECT_EQ(AudioComponentInstanceNew(AudioComponentFindNext(nullptr, &unit), &mUnit), 0);
    const auto set = [&](UInt32 property, const auto& value, UInt32 scope, UInt32 element) {
      EXPECT_EQ(AudioUnitSetProperty(mUnit, property, scope, element, &value, sizeof value), 0) << property;
    };
    set(kUnitProperty_SideEnabled, UInt32{sides.find('o') != std::string::npos}, kUnitScope_Output, 0);
    set(kUnitProperty_SideEnabled, UInt32{sides.find('i') != std::string::npos}, kUnitScope_Input, 1);
    set(kUnitProperty_StreamFormat, Int16(), kUnitScope_Input, 0);
    set(kUnitProperty_StreamFormat, Int16(), kUnitScope_Output, 1);
    set(kUnitProperty_RenderCallback, AURenderCallbackRecord{Play, this}, kUnitScope_Input, 0);
    set(kUnitProperty_InputAvailable, AURenderCallbackRecord{Record, this}, kUnitScope_Global, 0);
  }

  ~Application() { AudioComponentInstanceDispose(mUnit); }
  Application(const Application&) = delete;
  Application& operator=(const Application&) = delete;

  operator AudioUnit() const { return mUnit; }

  bool IsRunning() const {
    UInt32 isRunning = 0, size = sizeof isRunning;
    EXPECT_EQ(AudioUnitGetProperty(mUnit, kUnitProperty_IsRunning, kUnitScope_Global, 0, &isRunning, &size), 0);
    return isRunning != 0;
  }

  std::function<void()> onPlay = [] {};
  SInt16 step = 1;                  // of the counter; 0 is silence
  std::atomic<UInt32> played{0};    // frames
  std::atomic<UInt32> recorded{0};  // frames
  std::atomic<UInt32> faults{0};

 private:
  static OSStatus Play(void* client, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames, AudioBufferList* data) {
    auto& self = *static_cast<Application*>(client);
    self.onPlay();
    self.played += frames;
    auto* sample = static_cast<SInt16*>(data->buffers[0].data);
    for (UInt32 i = 0; i < frames; ++i, sample += 2) sample[0] = sample[1] = self.mPlayed += self.step;
    return 0;
  }

  static OSStatus Record(void* client, UInt32* flags, const AudioTimeStamp* time, UInt32 bus, UInt32 frames,
                         AudioBufferList*) {
    auto& self = *static_cast<Application*>(client);
    Samples samples(2 * frames);
    AudioBufferList list{1, {{2, frames * 4, samples.data()}}};
    if (AudioUnitRender(self.mUnit, flags, time, bus, frames, &list) != 0) ++self.faults;
    const auto* heard = static_cast<const SInt16*>(list.buffers[0].data);
    if (self.recorded == 0) self.mNext = heard[0];
    if (self.recorded != 0 && time->sampleTime != self.mNextTime) ++self.faults;
    self.mNextTime = time->sampleTime + frames;
    for (UInt32 i = 0; i < frames; ++i, ++self.mNext) self.faults += heard[2 * i] != self.mNext;
    self.recorded += frames;
    return 0;
  }

  AudioUnit mUnit = nullptr;
  SInt16 mPlayed = 0;
  SInt16 mNext = 0;
  Float64 mNextTime = 0;
};

/// Ends in its units' first cycle after all have started.
PEER(Dying) {
  std::atomic<bool> isComplete = false;
  std::vector<std::unique_ptr<Application>> units;
  for (int i = 0; i < 4; ++i) {
    units.push_back(std::make_unique<Application>("o"));
    units.back()->step = 0;
    units.back()->onPlay = [&] {
      if (isComplete) raise(SIGKILL);
    };
    AudioOutputUnitStart(*units.back());
  }
  isComplete = true;
  pause();
  return 0;
}

/// Does what it is told, and answers with a number.
PEER(Application) {
  Application application(argument);
  std::cout << AudioOutputUnitStart(application) << std::endl;
  for (std::string line; std::getline(std::cin, line);) {
    if (line == "start") std::cout << AudioOutputUnitStart(application) << std::endl;
    if (line == "stop") std::cout << AudioOutputUnitStop(application) << std::endl;
    if (line == "recorded") std::cout << application.recorded << std::endl;
    if (line == "faults") std::cout << application.faults << std::endl;
  }
  return 0;
}

class RemoteIOUnit : public QueueServerRig {
 protected:
  RemoteIOUnit() {
    device.SetBufferFrames(kFrames);
    device.SetInput([](SInt64 sampleTime, AudioBufferList& buffers) {
      auto* sample = static_cast<SInt16*>(buffers.buffers[0].data);
      for (UInt32 i = 0; i < buffers.buffers[0].dataByteSize / 4; ++i, sample += 2) {
        sample[0] = sample[1] = static_cast<SInt16>(sampleTime + i);
      }
    });
  }
  ~RemoteIOUnit() override { device.SetInput(nullptr); }

  /// Some calls wait for the device.
  std::string Hear(Peer& application) {
    return device.StepUntilReturned([&] { return application.Hear(); });
  }
  std::string Ask(Peer& application, const char* question) {
    application.Tell(question);
    return Hear(application);
  }

  static long SharedBlocks() {
    const std::filesystem::directory_iterator blocks("/dev/shm");
    return std::count_if(begin(blocks), end(blocks), [](const auto& entry) {
      unsigned reference = 0;
      char direction;
      const std::string name = entry.path().filename();
      return std::sscanf(name.c_str(), "QuorvelAURemoteIO.%c.%x", &direction, &reference) == 2 &&
             reference >> 12 == static_cast<unsigned>(getpid()) % (1 << 18);
    });
  }

  /// What the device has played, from the first sound on, is the counter.
  void ExpectCounter(size_t frames) {
    const Samples heard = Sound(device.Output<SInt16>());
    ASSERT_GE(heard.size(), frames * 2);
    for (size_t i = 0; i < heard.size(); ++i) {
      ASSERT_EQ(heard[i], static_cast<SInt16>(heard[0] + i / 2)) << "sample " << i << " of " << heard.size();
    }
  }
};

TEST_F(RemoteIOUnit, ApplicationPlaysWithoutAGap) {
  for (const bool isInServer : {false, true}) {
    device.ForgetOutput();
    std::optional<Peer> other;
    std::optional<Application> own;
    if (isInServer) {
      own.emplace("o");
      EXPECT_EQ(device.StepUntilReturned([&] { return AudioOutputUnitStart(*own); }), 0);
    } else {
      other.emplace("Application", "o");
      EXPECT_EQ(Hear(*other), "0");
    }
    device.Step(8);
    ExpectCounter(6 * kFrames);
    if (own) device.StepUntilReturned([&] { return AudioOutputUnitStop(*own); });
  }
}

TEST_F(RemoteIOUnit, ApplicationRecordsWithoutAGap) {
  for (const char* sides : {"i", "io"}) {
    Peer application("Application", sides);
    EXPECT_EQ(Hear(application), "0");
    device.Step(8);
    EXPECT_GE(std::stoul(Ask(application, "recorded")), 6 * kFrames) << sides;
    EXPECT_EQ(Ask(application, "faults"), "0") << sides;
  }
}

TEST_F(RemoteIOUnit, LivesOnWhenApplicationsAreKilledInTheirCallbacks) {
  Peer lasting("Application", "o");
  EXPECT_EQ(Hear(lasting), "0");
  for (int i = 0; i < 10; ++i) {
    Peer dying("Dying");
    EXPECT_EQ(device.StepUntilReturned([&] { return dying.Wait(); }), 128 + SIGKILL);
  }
  EXPECT_TRUE(Eventually([] { return SharedBlocks() == 1; })) << SharedBlocks();
  ExpectCounter(20 * kFrames);
}

TEST_F(RemoteIOUnit, StoppedApplicationsDoNotStopTheOthers) {
  Peer stopped[] = {Peer("Application", "o"), Peer("Application", "o"), Peer("Application", "o")};
  for (Peer& application : stopped) {
    EXPECT_EQ(Hear(application), "0");
    application.Signal(SIGSTOP);
  }
  Peer playing("Application", "o");
  EXPECT_EQ(Hear(playing), "0");
  device.Step(5);
  const auto isPlaying = [&] {
    device.ForgetOutput();
    device.Step();
    return !Sound(device.Output<SInt16>()).empty();
  };
  EXPECT_TRUE(isPlaying());

  device.SetSampleRate(48000);
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
  bool playsOn = false;
  while (!playsOn && std::chrono::steady_clock::now() < end) playsOn = isPlaying();
  EXPECT_TRUE(playsOn);
}

/// Its callback lasts for several cycles. Everybody else is heard in each of them, voices too, and nobody writes into
/// the memory that it reads. What it gives in the end comes too late for any cycle.
TEST_F(RemoteIOUnit, SlowApplicationSilencesNobodyElse) {
  for (const OSType other : {kUnitSubtype_RemoteIO, kUnitSubtype_VoiceIO}) {
    Application slow("io"), playing("o", other);
    slow.step = 0;
    std::atomic<bool> isSlow{false}, isBack{false};
    std::promise<void> release;
    bool hasKeptInput = false;
    slow.onPlay = [&] {
      slow.step = 0;
      if (!isSlow.exchange(false)) return;
      AudioBufferList input{1, {{2, 0, nullptr}}};
      const AudioTimeStamp time{.flags = kAudioTimeStamp_SampleTimeValid};
      EXPECT_EQ(AudioUnitRender(slow, nullptr, &time, 1, kFrames, &input), 0);
      const auto* samples = static_cast<const SInt16*>(input.buffers[0].data);
      const Samples before(samples, samples + 2 * kFrames);
      release.get_future().wait();
      hasKeptInput = std::equal(before.begin(), before.end(), samples);
      slow.step = 16;  // loud, and silent again at the end of the cycle
      isBack = true;
    };
    for (const Application* application : {&slow, &playing}) {
      ASSERT_EQ(device.StepUntilReturned([&] { return AudioOutputUnitStart(*application); }), 0);
    }
    const auto hearsEachCycle = [&](UInt32 cycles) {
      device.ForgetOutput();
      device.Step(cycles);
      const Samples heard = device.Output<SInt16>();
      for (UInt32 i = 0; i < cycles; ++i) {
        const Samples cycle = Part(heard, i * 2 * kFrames, 2 * kFrames);
        if (Sound(cycle).size() < kFrames) return false;
      }
      return true;
    };
    ASSERT_TRUE(Eventually([&] { return hearsEachCycle(2); }));  // the device adapts to a voice
    isSlow = true;
    EXPECT_TRUE(hearsEachCycle(4)) << other;
    release.set_value();
    EXPECT_TRUE(Eventually([&] { return isBack.load(); }));
    EXPECT_TRUE(hasKeptInput);
    EXPECT_TRUE(hearsEachCycle(2));
    if (other == kUnitSubtype_RemoteIO) ExpectCounter(2 * kFrames);
    for (const Application* application : {&slow, &playing}) {
      device.StepUntilReturned([&] { return AudioOutputUnitStop(*application); });
    }
  }
}

/// The host's part, as the server asks it.
struct Host {
  struct Report {
    UInt32 sides, state;
    bool operator==(const Report&) const = default;
  };
  static OSStatus SetPlayState(SInt32 process, const void*, UInt32 sides, UInt32 state) {
    {
      const std::lock_guard lock(sLock);
      sReports.push_back({sides, state});
    }
    while (sThinksAbout == process) usleep(1000);
    return state == sForbidden ? 7 : 0;
  }
  static std::vector<Report> TakeReports() {
    const std::lock_guard lock(sLock);
    return std::exchange(sReports, {});
  }

  Host() { SessionCallbacks::Set({.setClientPlayState = SetPlayState}); }
  ~Host() { SessionCallbacks::Set({}); }

  static inline std::mutex sLock;
  static inline std::vector<Report> sReports;
  static inline std::atomic<UInt32> sForbidden = ~0u;
  static inline std::atomic<SInt32> sThinksAbout = 0;
};

TEST_F(RemoteIOUnit, HostDecidesWhoPlaysAndHearsOfEveryEnd) {
  constexpr UInt32 kOutput = kRemoteIO_Output, kPrimed = kClientPlayState_Primed, kRunning = kClientPlayState_Running,
                   kStopped = kClientPlayState_Stopped;
  using Reports = std::vector<Host::Report>;
  const Host host;
  {
    Peer application("Application", "o");
    EXPECT_EQ(Hear(application), "0");
    EXPECT_EQ(Host::TakeReports(), (Reports{{kOutput, kPrimed}, {kOutput, kRunning}}));
    EXPECT_EQ(Ask(application, "stop"), "0");
    EXPECT_EQ(Host::TakeReports(), (Reports{{kOutput, kStopped}}));

    Host::sForbidden = kRunning;
    EXPECT_EQ(Ask(application, "start"), "7");
    EXPECT_EQ(Host::TakeReports(), (Reports{{kOutput, kRunning}}));
    Host::sForbidden = ~0u;
    EXPECT_EQ(Ask(application, "start"), "0");
    Host::TakeReports();
  }
  const auto hasStopped = [] { return Host::TakeReports() == Reports{{kOutput, kStopped}}; };
  EXPECT_TRUE(device.StepUntilReturned([&] { return Eventually(hasStopped); }));
}

TEST_F(RemoteIOUnit, OneWhoseHostThinksForLongHoldsUpNobodyElse) {
  const Host host;
  for (const bool isKilled : {false, true}) {
    Peer slow("Application", "o"), other("Application", "o");
    for (Peer* application : {&slow, &other}) EXPECT_EQ(Hear(*application), "0");
    EXPECT_EQ(Ask(other, "stop"), "0");
    Host::TakeReports();
    Host::sThinksAbout = slow.ID();
    isKilled ? slow.Signal(SIGKILL) : slow.Tell("stop");
    const auto isAsked = [] { return !Host::TakeReports().empty(); };
    EXPECT_TRUE(device.StepUntilReturned([&] { return Eventually(isAsked); }));
    EXPECT_EQ(Ask(other, "start"), "0") << isKilled;
    Host::sThinksAbout = 0;
    EXPECT_TRUE(isKilled || Hear(slow) == "0");
  }
}

TEST_F(RemoteIOUnit, InterruptionEndsWhatRunsAndOnlyThatGoesOn) {
  Peer running("Application", "o"), stopped("Application", "o");
  EXPECT_EQ(Hear(running), "0");
  EXPECT_EQ(Hear(stopped), "0");
  EXPECT_EQ(Ask(stopped, "stop"), "0");
  const auto interrupt = [&](const Peer& application, SInt32 command) {
    device.SetClock(TestDevice::Clock::kFree);
    SonorixServerHandleInterruption(application.ID(), command, nullptr);
    device.SetClock(TestDevice::Clock::kStepped);
    device.Step(2);
    device.ForgetOutput();
    device.Step(2);
    return !Sound(device.Output<SInt16>()).empty();
  };
  EXPECT_FALSE(interrupt(running, kInterruption_Begin));
  EXPECT_FALSE(interrupt(stopped, kInterruption_End));
  EXPECT_TRUE(interrupt(running, kInterruption_End));
  EXPECT_FALSE(interrupt(running, kInterruption_Mute));
  EXPECT_TRUE(interrupt(running, kInterruption_Unmute));
}

/// The device runs on meanwhile, for longer than players read ahead, and at another sample rate than theirs.
TEST_F(RemoteIOUnit, PlayersGoOnWhereTheyWereStopped) {
  struct Run {
    Float64 start = 0, end = 0;
    bool isSilent = true;
    std::atomic<UInt32> slices{0};

    static OSStatus Listen(void* self, UInt32* flags, const AudioTimeStamp* time, UInt32, UInt32 frames,
                           AudioBufferList*) {
      if (!(*flags & kRenderAction_PostRender)) return 0;
      Run& run = *static_cast<Run*>(self);
      if (run.slices == 0) run.start = time->sampleTime;
      run.end = time->sampleTime + frames;
      run.isSilent = *flags & kRenderAction_OutputIsSilence;
      ++run.slices;
      return 0;
    }
  };
  const auto call = [&](OSStatus (*function)(AudioUnit), AudioUnit unit) {
    EXPECT_EQ(device.StepUntilReturned([&] { return function(unit); }), 0);
  };
  Application other("o");
  other.step = 0;
  call(AudioOutputUnitStart, other);
  const NoiseFile file(30 * 44100);
  for (const Float64 rate : {44100.0, 48000.0}) {
    Run run;
    const Unit player = OpenFilePlayer({file}, 2, rate, 2 * kFrames);
    const Unit output = OpenBuiltInUnit(kComponentType_OutputUnit, kUnitSubtype_RemoteIO);
    const auto format = player.Get<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, kUnitScope_Output);
    ASSERT_EQ(output.Set(kUnitProperty_StreamFormat, format, kUnitScope_Input), 0);
    ASSERT_EQ(output.Set(kUnitProperty_Connection, AudioUnitConnection{player, 0, 0}, kUnitScope_Input), 0);
    ASSERT_EQ(AudioUnitAddRenderNotify(player, Run::Listen, &run), 0);
    ASSERT_EQ(
        player.Set(kUnitProperty_FileRegion,
                   ScheduledAudioFileRegion{.timeStamp = SampleTime(0), .file = file, .framesToPlay = UINT32_MAX}),
        0);
    ASSERT_EQ(player.Set(kUnitProperty_StartTime, SampleTime(-1)), 0);
    ASSERT_EQ(player.Set<UInt32>(kUnitProperty_FramesReadAhead, 0), 0);
    std::optional<Float64> end;
    for (const UInt32 cyclesOfPause : {3, 60, 0}) {
      run.slices = 0;
      call(AudioOutputUnitStart, output);
      EXPECT_TRUE(Eventually([&] { return device.Step() && run.slices >= 2; }));
      call(AudioOutputUnitStop, output);
      EXPECT_EQ(run.start, end.value_or(run.start)) << rate;
      EXPECT_FALSE(run.isSilent) << rate;
      end = run.end;
      device.Step(cyclesOfPause);
    }
  }
  call(AudioOutputUnitStop, other);
}

TEST_F(RemoteIOUnit, CallbackMayStopItsUnitButNotSetItUp) {
  Application application("o");
  const auto start = [&] { return device.StepUntilReturned([&] { return AudioOutputUnitStart(application); }); };
  bool isHeard = false;
  for (int i = 0; i < 100 && !isHeard; ++i) {  // on a busy machine the answer may come too late for its cycle
    std::vector<OSStatus> statuses;
    application.onPlay = [&] {
      const UInt32 bypass = 1;
      statuses = {AudioOutputUnitStart(application),
                  AudioUnitSetProperty(application, kUnitProperty_SideBypass, kUnitScope_Output, 0, &bypass, 4),
                  AudioUnitUninitialize(application), AudioOutputUnitStop(application),
                  AudioOutputUnitStart(application)};
      application.onPlay = [] {};
    };
    const UInt32 played = application.played;
    device.ForgetOutput();
    EXPECT_EQ(start(), 0);
    device.Step(4);
    EXPECT_TRUE(Eventually([&] { return application.played == played + kFrames; }));
    isHeard = !Sound(device.Output<SInt16>()).empty();
    EXPECT_EQ(statuses,
              (std::vector<OSStatus>{0, kUnitError_CannotDoInCurrentContext, kUnitError_CannotDoInCurrentContext, 0,
                                     kUnitError_CannotDoInCurrentContext}));
  }
  EXPECT_TRUE(isHeard);  // the stop did not hold the cycle up
  const UInt32 played = application.played;
  EXPECT_EQ(start(), 0);
  device.Step(4);
  EXPECT_TRUE(Eventually([&] { return application.played > played + kFrames; }));
}

TEST_F(RemoteIOUnit, RunsOnWhenItsCallbackWaitsForWhoStopsIt) {
  Application application("o");
  std::mutex lock;
  application.onPlay = [&] { const std::lock_guard guard(lock); };
  const auto stop = [&] { return device.StepUntilReturned([&] { return AudioOutputUnitStop(application); }); };
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioOutputUnitStart(application); }), 0);
  device.Step(2);
  {
    const std::lock_guard guard(lock);
    EXPECT_EQ(stop(), kUnitError_CannotDoInCurrentContext);
  }
  EXPECT_TRUE(application.IsRunning());
  const UInt32 played = application.played;
  EXPECT_TRUE(Eventually([&] {
    device.ForgetOutput();
    device.Step(2);
    return application.played > played + 2 * kFrames && !Sound(device.Output<SInt16>()).empty();
  }));
  EXPECT_EQ(stop(), 0);
  EXPECT_FALSE(application.IsRunning());
}

TEST_F(RemoteIOUnit, SidesHaveTheirProperties) {
  Application application("io");
  const auto levels = [&](UInt32 scope, UInt32 element) {
    std::vector<AudioQueueLevelMeterState> levels(2);
    UInt32 size = levels.size() * sizeof levels[0];
    EXPECT_EQ(
        AudioUnitGetProperty(application, kUnitProperty_SideLevelsInDecibels, scope, element, levels.data(), &size), 0);
    EXPECT_EQ(size, 16u);
    return levels;
  };
  const auto set = [&](UInt32 property, UInt32 value, UInt32 scope, UInt32 element) {
    return AudioUnitSetProperty(application, property, scope, element, &value, sizeof value);
  };
  EXPECT_EQ(device.StepUntilReturned([&] { return AudioOutputUnitStart(application); }), 0);
  EXPECT_EQ(set(kUnitProperty_SideEnabled, 0, kUnitScope_Input, 1), kUnitError_Initialized);
  EXPECT_EQ(set(kUnitProperty_SideMetering, 1, kUnitScope_Output, 1), kUnitError_InvalidElement);
  EXPECT_EQ(set(kUnitProperty_SideMetering, 1, kUnitScope_Output, 0), 0);
  device.Step(6);
  EXPECT_GT(levels(kUnitScope_Output, 0)[1].average, -10);
  EXPECT_EQ(levels(kUnitScope_Input, 1)[1].average, -120);

  EXPECT_EQ(set(kUnitProperty_SideBypass, 1, kUnitScope_Output, 0), 0);
  const UInt32 played = application.played, recorded = application.recorded;
  device.ForgetOutput();
  device.Step(2);
  EXPECT_EQ(application.played, played);
  EXPECT_EQ(application.recorded, recorded + 2 * kFrames);
  EXPECT_TRUE(Sound(device.Output<SInt16>()).empty());
  device.StepUntilReturned([&] { return AudioOutputUnitStop(application); });
}

/// With every thread that there is.
class RemoteIOThreads : public RemoteIOUnit {};

TEST_F(RemoteIOThreads, UnitChangesWhileItPlays) {
  device.SetBufferFrames(512);
  device.SetClock(TestDevice::Clock::kHost);
  {
    Application application("io");
    const auto set = [&](UInt32 property, const auto& value, UInt32 scope, UInt32 element) {
      return AudioUnitSetProperty(application, property, scope, element, &value, sizeof value);
    };
    for (int i = 0; i < 10; ++i) {
      EXPECT_EQ(AudioOutputUnitStart(application), 0);
      const UInt32 played = application.played;
      EXPECT_EQ(set(kUnitProperty_SideMetering, UInt32{i % 2 == 0}, kUnitScope_Output, 0), 0);
      EXPECT_EQ(set(kUnitProperty_SampleRate, i % 2 ? 22050.0 : 44100.0, kUnitScope_Output, 1), 0);
      device.SetSampleRate(i % 2 ? 48000 : 44100);
      EXPECT_TRUE(Eventually([&] { return application.played > played; }));
      EXPECT_EQ(AudioOutputUnitStop(application), 0);
    }
  }
  device.SetClock(TestDevice::Clock::kStepped);
}

/// Another process asks for a unit that is not its own.
PEER(Stranger) {
  const MessageTarget server = RIOServer::Get().GetServer();
  const auto client = static_cast<UInt32>(std::stoul(argument));
  return -SendRequest<RemoteIO::StopIO>(server, {client});
}

TEST_F(RemoteIOUnit, RequestsNameUnitsOfTheirSenderOnly) {
  XMachReceivePort port;
  port.CreateMachPort();
  const MessageTarget server = RIOServer::Get().GetServer();
  RemoteIO::NewClient::Out unit{};
  ASSERT_EQ(SendRequest<RemoteIO::NewClient>(server, {}, port.GetMachPort(), unit), 0);
  EXPECT_EQ(SendRequest<RemoteIO::StopIO>(server, {unit.client}), 0);
  EXPECT_EQ(Peer("Stranger", std::to_string(unit.client)).Wait(), -kParameterError);
  PlayerQueue queue;
  for (UInt32 other = unit.client + 1; other < unit.client + 20; ++other) {
    EXPECT_EQ(SendRequest<RemoteIO::StopIO>(server, {other}), kParameterError);
  }
  EXPECT_EQ(SendRequest<RemoteIO::DisposeClient>(server, {unit.client}), 0);
  EXPECT_EQ(SendRequest<RemoteIO::StopIO>(server, {unit.client}), kParameterError);
}

/// They would have the server make buffers of gigabytes, or wait for ever.
TEST_F(RemoteIOUnit, FormatsThatLieAreRefused) {
  XMachReceivePort port;
  port.CreateMachPort();
  const MessageTarget server = RIOServer::Get().GetServer();
  RemoteIO::NewClient::Out unit{};
  ASSERT_EQ(SendRequest<RemoteIO::NewClient>(server, {.isVoice = 1}, port.GetMachPort(), unit), 0);
  HvStreamBasicDescription wide = Int16(1), timeless = Int16(1);
  wide.bytesPerFrame = 200'000;
  timeless.sampleRate = std::nan("");
  for (const HvStreamBasicDescription& format : {wide, timeless, Int16(65)}) {
    RemoteIO::Initialize::Out formats;
    EXPECT_EQ(SendRequest<RemoteIO::Initialize>(
                  server, {.client = unit.client, .sides = kRemoteIO_Input, .input = format}, formats),
              kParameterError);
  }
  SendRequest<RemoteIO::DisposeClient>(server, {unit.client});
}

PEER(MediaServer) {
  TestDevice::Default().SetClock(TestDevice::Clock::kHost);
  std::cout << AudioQueueServerInit(nullptr, nullptr) << std::endl;
  pause();
  return 0;
}

TEST(RemoteIOServer, UnitsGoOnWithTheNextServer) {
  const TemporaryFolder folder;
  setenv("SONORIX_RUNTIME_DIR", (folder / "run").c_str(), 1);
  std::optional<Peer> server(std::in_place, "MediaServer");
  ASSERT_EQ(server->Hear(), "0");
  Application old("o"), unused("o");
  EXPECT_EQ(AudioOutputUnitStart(old), 0);
  EXPECT_TRUE(Eventually([&] { return old.played > 0; }));

  // Whoever hears of the end may dispose of the unit.
  auto shortLived = std::make_unique<Application>("o");
  EXPECT_EQ(AudioOutputUnitStart(*shortLived), 0);
  static std::atomic<Application*> sDisposed;
  sDisposed = shortLived.release();
  const AudioUnitPropertyListener dispose = [](void*, AudioUnit, UInt32, UInt32, UInt32) {
    delete sDisposed.exchange(nullptr);
  };
  EXPECT_EQ(AudioUnitAddPropertyListener(*sDisposed, kUnitProperty_IsRunning, dispose, nullptr), 0);
  server.reset();
  EXPECT_TRUE(Eventually([&] { return !sDisposed.load() && !old.IsRunning(); }));
  EXPECT_NE(AudioOutputUnitStart(unused), 0);

  server.emplace("MediaServer");
  ASSERT_EQ(server->Hear(), "0");
  Application young("o");
  for (Application* application : {&young, &old, &unused}) {
    application->played = 0;
    EXPECT_EQ(AudioOutputUnitStart(*application), 0);
    EXPECT_TRUE(Eventually([&] { return application->played > 0; }));
  }
}

TEST_F(RemoteIOUnit, UnitsGoOnWithTheNextServerOfTheirProcess) {
  Application application("o");
  const auto start = [&] { return AudioOutputUnitStart(application); };
  EXPECT_EQ(device.StepUntilReturned(start), 0);
  device.StepUntilReturned([] {
    AudioQueueServerTeardown();
    return AudioQueueServerInit(nullptr, nullptr);
  });
  application.played = 0;
  EXPECT_EQ(device.StepUntilReturned(start), 0);
  device.Step(4);
  EXPECT_GT(application.played, 0u);
}

/// Talking needs no echo-control engine, but hearing the microphone does.
TEST_F(RemoteIOUnit, VoiceIsHeardAndHearsWithAnEngine) {
  const auto start = [&](const Application& application) {
    return device.StepUntilReturned([&] { return AudioOutputUnitStart(application); });
  };
  const auto stop = [&](const Application& application) {
    device.StepUntilReturned([&] { return AudioOutputUnitStop(application); });
  };
  const auto isCounter = [](const Samples& heard) {
    for (size_t i = 0; i < heard.size(); ++i) {
      const auto error = static_cast<SInt16>(heard[i] - heard[0] - SInt32(i / 2));
      if (std::abs(error) > 30) return false;  // noise hides the rounding
    }
    return !heard.empty();
  };
  {
    Application speaker("o", kUnitSubtype_VoiceIO);
    ASSERT_EQ(start(speaker), 0);
    EXPECT_TRUE(Eventually([&] {
      device.ForgetOutput();
      device.Step(4);
      return isCounter(device.Output<SInt16>());
    }));
    stop(speaker);
  }

  EXPECT_EQ(start(Application("io", kUnitSubtype_VoiceIO)), StatusCC("para"));
  const EchoEngine engine;
  Application phone("io", kUnitSubtype_VoiceIO);
  HvStreamBasicDescription microphone = Int16();
  microphone.sampleRate = 0;  // the device's, as it is at first
  EXPECT_EQ(
      AudioUnitSetProperty(phone, kUnitProperty_StreamFormat, kUnitScope_Output, 1, &microphone, sizeof microphone), 0);
  ASSERT_EQ(start(phone), 0);
  EXPECT_TRUE(Eventually([&] {
    phone.recorded = phone.faults = 0;
    device.Step(4);
    return phone.recorded >= 2 * kFrames && phone.faults == 0;
  }));
  stop(phone);
}

/// What the system does to the sound of a process holds for its voice, wherever that is played.
TEST_F(RemoteIOUnit, VoiceIsMutedAndFadedWithItsProcess) {
  const auto interrupt = [&](SInt32 command) {
    device.SetClock(TestDevice::Clock::kFree);
    SonorixServerHandleInterruption(getpid(), command, nullptr);
    device.SetClock(TestDevice::Clock::kStepped);
  };
  const auto isHeard = [&] {
    device.Step(2);
    device.ForgetOutput();
    device.Step(2);
    return !Sound(device.Output<SInt16>()).empty();
  };
  interrupt(kInterruption_Mute);
  Application voice("o", kUnitSubtype_VoiceIO);
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioOutputUnitStart(voice); }), 0);
  const auto changeRoute = [&](Float64 rate) {
    device.SetSampleRate(rate);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // for a change that would be heard
    const UInt32 played = voice.played;
    EXPECT_TRUE(Eventually([&] { return device.Step(), voice.played > played; }));
  };
  EXPECT_FALSE(isHeard());
  changeRoute(48000);
  EXPECT_FALSE(isHeard());
  interrupt(kInterruption_Unmute);
  EXPECT_TRUE(isHeard());
  interrupt(kInterruption_Duck);
  EXPECT_FALSE(isHeard());
  changeRoute(44100);
  EXPECT_FALSE(isHeard());
  interrupt(kInterruption_EndDucking);
  EXPECT_TRUE(isHeard());
  EXPECT_GT(voice.played, 0u);
  device.StepUntilReturned([&] { return AudioOutputUnitStop(voice); });
}

/// A host may serve I/O units without the queues.
PEER(UnitServer) {
  TestDevice::Default().SetClock(TestDevice::Clock::kHost);
  std::cout << AURemoteIOServerInit(QLRunLoopGetMain()) << std::endl;
  QLRunLoopRun(1000);
  return 0;
}

TEST(RemoteIOServer, ServesVoiceUnitsAlone) {
  const TemporaryFolder folder;
  setenv("SONORIX_RUNTIME_DIR", (folder / "run").c_str(), 1);
  Peer server("UnitServer");
  ASSERT_EQ(server.Hear(), "0");
  Application voice("o", kUnitSubtype_VoiceIO);
  EXPECT_EQ(AudioOutputUnitStart(voice), 0);
  EXPECT_TRUE(Eventually([&] { return voice.played > 0; }));
}

}  // namespace
