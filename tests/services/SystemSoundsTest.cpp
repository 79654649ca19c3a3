#include <filesystem>
#include <iostream>

#include "Quillon/QLURL.h"
#include "Sonorix/AudioServices.h"
#include "Sonorix/AudioSession.h"
#include "platform/runtime/QLRef.h"
#include "services/BuiltInSounds.h"
#include "services/MediaServerProcess.h"
#include "services/SoundFile.h"
#include "services/SystemSoundProtocol.h"

namespace {

void Count(SystemSoundID, void* count) { ++*static_cast<int*>(count); }

SystemSoundID Create(const std::string& path) {
  SystemSoundID sound = 0;
  EXPECT_EQ(AudioServicesCreateSystemSoundIDWithPath(path.data(), path.size(), &sound), 0);
  return sound;
}

class SystemSounds : public MediaServerProcess {
 protected:
  /// Small, and yet the server has much to convert.
  std::string MakeSlowSound() {
    constexpr UInt32 kFrames = 8000 * 29;
    const auto format = LinearPCM(8000, 1, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed);
    OpenFile file = OpenFile::Create(folder / "slow.wav", kFileType_WAVE, format);
    EXPECT_EQ(file.WritePackets(0, kFrames, NoiseBytes(kFrames * 2)), 0);
    EXPECT_EQ(file.Close(), 0);
    return folder / "slow.wav";
  }
};

TEST_F(SystemSounds, AreHeardAndTellOfTheirEnd) {
  const Samples samples = MakeSound(folder / "own.wav", 3000);
  const SystemSoundID sound = Create(folder / "own.wav");
  int ends = 0;
  ASSERT_EQ(AudioServicesAddSystemSoundCompletion(sound, nullptr, nullptr, Count, &ends), 0);
  EXPECT_EQ(AudioServicesAddSystemSoundCompletion(sound, nullptr, nullptr, Count, &ends),
            kSystemSoundError_Unspecified);
  for (int plays = 1; plays <= 2; ++plays) {
    AudioServicesPlaySystemSound(sound);
    EXPECT_TRUE(RunUntil([&] { return ends == plays; }));
    EXPECT_TRUE(RunUntil([&] { return CountInOutput(samples) == plays; }));
  }

  AudioServicesStartSystemSound(sound);
  EXPECT_TRUE(RunUntil([&] { return CountInOutput(samples) >= 5; }));
  EXPECT_EQ(ends, 2);
  AudioServicesStopSystemSound(sound, false);
  EXPECT_TRUE(RunUntil([&] { return ends == 3; }));

  EXPECT_EQ(AudioServicesDisposeSystemSoundID(sound), 0);
  EXPECT_EQ(AudioServicesDisposeSystemSoundID(sound), kSystemSoundError_Unspecified);
}

TEST_F(SystemSounds, GlideOutWhenTheyAreStopped) {
  constexpr SInt16 kLevel = 10000;
  constexpr UInt32 kFrames = 5000;
  const auto format = LinearPCM(44100, 2, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed);
  OpenFile file = OpenFile::Create(folder / "level.wav", kFileType_WAVE, format);
  const Samples level(2 * kFrames, kLevel);
  const auto* const bytes = reinterpret_cast<const UInt8*>(level.data());
  EXPECT_EQ(file.WritePackets(0, kFrames, {bytes, bytes + 4 * kFrames}), 0);
  EXPECT_EQ(file.Close(), 0);

  const SystemSoundID sound = Create(folder / "level.wav");
  AudioServicesStartSystemSound(sound);
  EXPECT_TRUE(RunUntil([&] { return CountInOutput(level) >= 2; }));
  AudioServicesStopSystemSound(sound, true);
  const auto isOver = [&] { return Output().back() == 0; };
  ASSERT_TRUE(RunUntil(isOver));
  const Samples heard = Output();
  const auto end = std::find(heard.rbegin(), heard.rend(), kLevel).base();
  int highest = 0;
  for (auto sample = end; sample < heard.end(); ++sample) highest = std::max(highest, sample[-2] - sample[0]);
  EXPECT_LE(highest, kLevel / 100);
}

/// A loop ends behind its pass, and tells of it; other sounds are heard to their ends.
TEST_F(SystemSounds, EndWhenTheyAreDisposedOf) {
  const Samples repeated = MakeSound(folder / "repeated.wav", 3000);
  const Samples once = MakeSound(folder / "once.wav", 20'000);
  const SystemSoundID loop = Create(folder / "repeated.wav");
  int ends = 0;
  ASSERT_EQ(AudioServicesAddSystemSoundCompletion(loop, nullptr, nullptr, Count, &ends), 0);
  AudioServicesStartSystemSound(loop);
  EXPECT_TRUE(RunUntil([&] { return CountInOutput(repeated) >= 3; }));
  EXPECT_EQ(AudioServicesDisposeSystemSoundID(loop), 0);
  EXPECT_TRUE(RunUntil([&] { return ends == 1; }));

  const SystemSoundID sound = Create(folder / "once.wav");
  AudioServicesPlaySystemSound(sound);
  EXPECT_EQ(AudioServicesDisposeSystemSoundID(sound), 0);
  const int passes = CountInOutput(repeated);
  EXPECT_TRUE(RunUntil([&] { return CountInOutput(once) == 1; }));
  EXPECT_LE(CountInOutput(repeated), passes + 1);  // the file may be behind the message
  EXPECT_EQ(ends, 1);
}

/// What is asked for before a sound is ready counts, in its order.
TEST_F(SystemSounds, ObeyBeforeTheyAreReady) {
  MakeSound(folder / "own.wav", 3000);
  const SystemSoundID slow = Create(MakeSlowSound());
  int ends = 0, slowEnds = 0;
  ASSERT_EQ(AudioServicesAddSystemSoundCompletion(slow, nullptr, nullptr, Count, &slowEnds), 0);
  AudioServicesPlaySystemSound(slow);
  AudioServicesStopSystemSound(slow, true);

  const SystemSoundID sound = Create(folder / "own.wav"), loop = Create(folder / "own.wav");
  ASSERT_EQ(AudioServicesAddSystemSoundCompletion(sound, nullptr, nullptr, Count, &ends), 0);
  ASSERT_EQ(AudioServicesAddSystemSoundCompletion(loop, nullptr, nullptr, Count, &ends), 0);
  AudioServicesPlaySystemSound(sound);
  AudioServicesStartSystemSound(loop);
  EXPECT_EQ(AudioServicesDisposeSystemSoundID(loop), 0);
  EXPECT_TRUE(RunUntil([&] { return ends == 2; }));
  EXPECT_TRUE(RunUntil([&] { return slowEnds == 1; }));
}

TEST_F(SystemSounds, RefuseWhatIsTooLongOrNoSound) {
  constexpr UInt32 kLongest = 30 * 44100;
  MakeSound(folder / "longest.wav", kLongest);
  MakeSound(folder / "longer.wav", kLongest + 44100);
  WriteWholeFile(folder / "text.wav", std::vector<UInt8>(500, 'x'));
  MakeSound(folder / "large.wav", 1);
  std::filesystem::resize_file(folder / "large.wav", kLargestSystemSound + 1);
  const SystemSoundID first = Create(folder / "longest.wav");
  for (const char* name : {"longer.wav", "large.wav", "text.wav", "missing.wav"}) {
    const std::string path = folder / name;
    SystemSoundID sound = 0;
    EXPECT_EQ(AudioServicesCreateSystemSoundIDWithPath(path.data(), path.size(), &sound), kSystemSoundError_Unspecified)
        << name;
  }
  EXPECT_EQ(Create(folder / "longest.wav"), first + 5);  // numbers are not used again
}

TEST_F(SystemSounds, KeepPlayingWhenThereAreMoreThanTheServerHolds) {
  const Samples samples = MakeSound(folder / "own.wav", 500);
  const SystemSoundID first = Create(folder / "own.wav");
  for (int i = 0; i < 300; ++i) Create(folder / "own.wav");
  int ends = 0;
  ASSERT_EQ(AudioServicesAddSystemSoundCompletion(first, nullptr, nullptr, Count, &ends), 0);
  AudioServicesPlaySystemSound(first);
  EXPECT_TRUE(RunUntil([&] { return ends == 1; }));
  EXPECT_TRUE(RunUntil([&] { return CountInOutput(samples) == 1; }));
}

TEST_F(SystemSounds, SurviveTheServer) {
  const Samples samples = MakeSound(folder / "own.wav", 3000);
  MakeSound(folder / "long.wav", 10 * 44100);
  const SystemSoundID sound = Create(folder / "own.wav"), longSound = Create(folder / "long.wav");
  int ends = 0, longEnds = 0;
  AudioServicesAddSystemSoundCompletion(sound, nullptr, nullptr, Count, &ends);
  AudioServicesAddSystemSoundCompletion(longSound, nullptr, nullptr, Count, &longEnds);
  AudioServicesPlaySystemSound(longSound);
  server->Kill();
  EXPECT_TRUE(RunUntil([&] { return longEnds == 1; }));

  StartServer();
  AudioServicesPlaySystemSound(sound);
  EXPECT_TRUE(RunUntil([&] { return ends == 1; }));
  EXPECT_TRUE(RunUntil([&] { return CountInOutput(samples) == 1; }));
  EXPECT_EQ(longEnds, 1);
}

/// Plays a sound again and again until it is told to end.
PEER(Player) {
  const SystemSoundID sound = Create(argument);
  int ends = 0;
  AudioServicesAddSystemSoundCompletion(sound, nullptr, nullptr, Count, &ends);
  std::cout << "ready" << std::endl;
  for (std::string line; std::getline(std::cin, line) && line != "end";) {
    const int expected = ends + std::stoi(line);
    for (int plays = ends; plays < expected; ++plays) AudioServicesPlaySystemSound(sound);
    while (ends < expected) QLRunLoopRunInMode(nullptr, 0.05, false);
    std::cout << ends << std::endl;
  }
  return 0;
}

TEST_F(SystemSounds, OfAStoppedApplicationDelayNobody) {
  MakeSound(folder / "own.wav", 2000);
  Peer other("Player", folder / "own.wav");
  EXPECT_EQ(other.Hear(), "ready");
  other.Tell("1");
  EXPECT_EQ(other.Hear(), "1");
  other.Tell("1");
  usleep(10'000);
  other.Signal(SIGSTOP);

  const SystemSoundID sound = Create(folder / "own.wav");
  int ends = 0;
  AudioServicesAddSystemSoundCompletion(sound, nullptr, nullptr, Count, &ends);
  AudioServicesPlaySystemSound(sound);
  EXPECT_TRUE(RunUntil([&] { return ends == 1; }, 3));

  other.Signal(SIGCONT);
  EXPECT_EQ(other.Hear(), "2");
}

/// Sends many sounds that take long to decode, and plays a short one behind them. Tells when asked whether it has
/// ended.
PEER(Hoarder) {
  for (int i = 0; i < 100; ++i) Create(argument + "/slow.wav");
  const SystemSoundID sound = Create(argument + "/own.wav");
  int ends = 0;
  AudioServicesAddSystemSoundCompletion(sound, nullptr, nullptr, Count, &ends);
  AudioServicesPlaySystemSound(sound);
  std::cout << "asked" << std::endl;
  for (std::string line; std::getline(std::cin, line);) {
    do {
      QLRunLoopRunInMode(nullptr, 0.05, false);
    } while (line == "wait" && ends == 0);
    std::cout << ends << std::endl;
  }
  return 0;
}

TEST_F(SystemSounds, OfOthersDelayNobody) {
  MakeSound(folder / "own.wav", 2000);
  MakeSlowSound();
  Peer other("Hoarder", folder / "");
  EXPECT_EQ(other.Hear(), "asked");

  Float64 rate = 0;
  UInt32 size = sizeof rate;
  EXPECT_EQ(AudioSessionInitialize(nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(AudioSessionGetProperty(kSessionProperty_SampleRate, &size, &rate), 0);
  const SystemSoundID sound = Create(folder / "own.wav");
  int ends = 0;
  AudioServicesAddSystemSoundCompletion(sound, nullptr, nullptr, Count, &ends);
  AudioServicesPlaySystemSound(sound);
  EXPECT_TRUE(RunUntil([&] { return ends == 1; }));
  other.Tell("now");
  EXPECT_EQ(other.Hear(), "0");
  other.Tell("wait");
  EXPECT_EQ(other.Hear(), "1");
}

/// Plays a sound that may go on without this process, or not.
PEER(ShortLived) {
  const SystemSoundID sound = Create(argument);
  std::string line;
  std::getline(std::cin, line);
  const UInt32 mayGoOn = line == "1";
  AudioServicesSetProperty(kSystemSoundProperty_CompleteIfAppDies, sizeof sound, &sound, sizeof mayGoOn, &mayGoOn);
  AudioServicesPlaySystemSound(sound);
  std::cout << "playing" << std::endl;
  pause();
  return 0;
}

TEST_F(SystemSounds, EndWithTheirApplicationUnlessTheyMayGoOn) {
  const Samples samples = MakeSound(folder / "own.wav", 44100);
  for (const int mayGoOn : {0, 1}) {
    Peer application("ShortLived", folder / "own.wav");
    application.Tell(std::to_string(mayGoOn));
    EXPECT_EQ(application.Hear(), "playing");
    usleep(300'000);
    application.Kill();
    sleep(2);
    EXPECT_EQ(CountInOutput(samples), mayGoOn);
  }
}

/// The server sees an application's end by the death of its port.
TEST_F(SystemSounds, AreNotKeptForAnApplicationWhoseEndNobodySees) {
  mach_port_t directory = kNoPort, sounds = kNoPort;
  ASSERT_EQ(bootstrap_look_up(MediaServerIPC::kServerName, &directory), 0);
  ASSERT_EQ(SendRequest<MediaServerIPC::FindSubServer>(directory, {MediaServerIPC::kSubServer_SystemSounds}, sounds),
            0);
  SystemSoundIPC::AudioSessionCreateForPID::Out out{};
  EXPECT_EQ(SendRequest<SystemSoundIPC::AudioSessionCreateForPID>(sounds, {0}, sounds, out), kParameterError);
  for (const mach_port_t port : {directory, sounds}) mach_port_mod_refs(port, PortRight::kSend, -1);
}

/// What comes with the system can be played, and every sound has a name of its own machine.
TEST(BuiltInSounds, AreAllThere) {
  int sounds = 0;
  std::string path;
  for (SystemSoundID id = 0; id <= kLastBuiltInSound; ++id) {
    if (!GetFileNameForThisAction(id, path) || path.empty()) continue;
    EXPECT_NO_THROW(SoundFile(ReadWholeFile(path))) << path;
    ++sounds;
  }
  EXPECT_GT(sounds, 100);
  EXPECT_NO_THROW(SoundFile(ReadWholeFile(AlertSoundPath())));
  EXPECT_TRUE(GetFileNameForThisAction(1336, path) && path.ends_with("/New/tone-17.hvf")) << path;
  EXPECT_TRUE(GetFileNameForThisAction(1011, path) && path.empty());
  for (const SystemSoundID unknown : {1018, 1316, 2000, 4096}) EXPECT_FALSE(GetFileNameForThisAction(unknown, path));
}

}  // namespace
