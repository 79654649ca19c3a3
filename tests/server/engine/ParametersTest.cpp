#include <unistd.h>

#include <cmath>
#include <limits>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioQueue.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/Clients.h"
#include "support/Files.h"
#include "utility/HvQLPreferences.h"

namespace {

constexpr SInt16 kLevel = 10000;
constexpr int kSettled = 12;  // cycles after which no volume moves any more

SInt16 Constant(SInt64, UInt32) { return kLevel; }

/// A steady sound, so that every change of volume can be read off.
class Parameters : public testing::Test {
 protected:
  Parameters() {
    stage.node.AddIOClient(player);
    EXPECT_EQ(stage.Start(player), 0);
    stage.device.Step(kSettled);
  }
  ~Parameters() override { Remove(player); }
  void Remove(Player& client) {
    stage.Stop(client);
    stage.node.RemoveIOClient(client);
  }

  /// The last frame after some cycles, as parts of the full sound.
  std::pair<double, double> Heard(int cycles = kSettled) {
    stage.device.Step(cycles);
    const auto output = stage.device.Output<SInt16>();
    return {output[output.size() - 2] / double{kLevel}, output[output.size() - 1] / double{kLevel}};
  }

  SteppedNode stage;
  Player player{Constant};
};

TEST_F(Parameters, VolumesAreMultipliedAndRamped) {
  stage.Set(player, kQueueParameter_Volume, 0.5f);
  stage.Set(player, kQueueParameter_FadeVolume, 0.5f);
  EXPECT_NEAR(Heard().first, 0.25, 0.001);

  // The ramp takes a second: 86 cycles.
  stage.Set(player, kQueueParameter_FadeVolume, 1);
  stage.Set(player, kQueueParameter_VolumeRampTime, 1);
  stage.Set(player, kQueueParameter_Volume, 0);
  EXPECT_NEAR(Heard(43).first, 0.25, 0.02);
  EXPECT_NEAR(Heard(60).first, 0, 0.001);

  // One that begins before another has ended starts from where that one would have ended.
  stage.Set(player, kQueueParameter_Volume, 1);
  EXPECT_NEAR(Heard(20).first, 0.23, 0.03);
  stage.Set(player, kQueueParameter_Volume, 0.8f);
  EXPECT_NEAR(Heard(kSettled).first, 0.97, 0.02);
}

TEST_F(Parameters, ChangesOfStoppedPlayersHoldFromTheirFirstFrame) {
  stage.Set(player, kQueueParameter_Pan, -1);
  stage.Stop(player, true);
  stage.Set(player, kQueueParameter_Volume, 0.25f);
  stage.device.ForgetOutput();
  ASSERT_EQ(stage.Start(player), 0);
  for (const SInt16 sample : stage.device.Output<SInt16>()) {
    ASSERT_TRUE(sample == 0 || sample == kLevel / 4) << sample;
  }
  const auto [left, right] = Heard();
  EXPECT_NEAR(left, 0.25, 0.001);
  EXPECT_NEAR(right, 0, 0.001);
}

/// Time goes back for a player of a higher sample rate than the device's: after a pause it begins at the device's time.
TEST_F(Parameters, RampsEndWhereTheyShouldAfterAPause) {
  Player fast(Constant, PCM(96000, PCM::kInt16, 2, true));
  stage.node.AddIOClient(fast);
  ASSERT_EQ(stage.Start(fast), 0);
  stage.device.Step(500);
  stage.Set(fast, kQueueParameter_VolumeRampTime, 1);
  stage.Set(fast, kQueueParameter_Volume, 0);
  EXPECT_NEAR(Heard(43).first, 1.5, 0.05);
  stage.Stop(fast);
  ASSERT_EQ(stage.Start(fast), 0);
  EXPECT_NEAR(Heard(150).first, 1, 0.001);
  Remove(fast);
}

TEST_F(Parameters, NobodyInheritsThoseOfAFormerPlayer) {
  Remove(player);
  for (const UInt32 channels : {1, 2}) {
    const PCM format(44100, PCM::kInt16, channels, true);
    Player former(Constant, format), next(Constant, format);
    stage.node.AddIOClient(former);
    ASSERT_EQ(stage.Start(former), 0);
    stage.Set(former, kQueueParameter_Pan, -1);
    stage.Set(former, kQueueParameter_Volume, 0.5f);
    EXPECT_NEAR(Heard().second, 0, 0.001);
    Remove(former);
    stage.node.AddIOClient(next);
    ASSERT_EQ(stage.Start(next), 0);
    EXPECT_EQ(Heard(2), std::pair(1.0, 1.0)) << channels;
    EXPECT_EQ(Heard(), std::pair(1.0, 1.0)) << channels;
    Remove(next);
  }
}

TEST_F(Parameters, BadValuesAreRefusedOrHeldInRange) {
  constexpr Float32 kBad[] = {std::numeric_limits<Float32>::quiet_NaN(), std::numeric_limits<Float32>::infinity()};
  for (UInt32 id = 1; id <= 14; ++id) {
    for (const Float32 value : kBad) stage.Set(player, id, value, kGenericError_Parameter);
  }
  stage.Set(player, 0, 1, kQueueError_UnknownParameter);
  stage.Set(player, 15, 1, kQueueError_UnknownParameter);
  stage.Set(player, kQueueParameter_PlayRate, 2, kQueueError_NoProcessor);

  stage.Set(player, kQueueParameter_VolumeRampTime, -1);
  stage.Set(player, kQueueParameter_Volume, 0.5f);
  EXPECT_NEAR(Heard().first, 0.5, 0.001);
}

TEST_F(Parameters, OthersStepBackForAPlayerThatDucks) {
  Player speaker([](SInt64, UInt32) { return SInt16{0}; });
  stage.node.AddIOClient(speaker);
  stage.Set(speaker, kQueueParameter_Ducking, 0.5f);
  EXPECT_NEAR(Heard().first, 1, 0.001);
  ASSERT_EQ(stage.Start(speaker), 0);
  EXPECT_NEAR(Heard().first, 0.5, 0.001);
  stage.Set(speaker, kQueueParameter_Ducking, 0.75f);
  EXPECT_NEAR(Heard().first, 0.25, 0.001);
  stage.Set(speaker, kQueueParameter_Ducking, 3);
  EXPECT_NEAR(Heard().first, 0, 0.001);
  stage.Stop(speaker);
  EXPECT_NEAR(Heard().first, 1, 0.001);
  stage.node.RemoveIOClient(speaker);
}

/// Scheduled changes come in the cycle in which their time lies; of those for one time the last one counts.
TEST_F(Parameters, ScheduledChanges) {
  const auto schedule = [&](SInt64 sampleTime, std::vector<UInt32> ids, std::vector<Float32> values) {
    const XAudioTimeStamp when{sampleTime, 0, 1, kAudioTimeStamp_SampleTimeValid};
    return stage.node.SetParameters(player, &when, static_cast<int>(ids.size()), ids.data(), values.data());
  };
  const SInt64 now = player.position;
  constexpr SInt64 kCycle = 512;
  EXPECT_EQ(schedule(now + 20 * kCycle, {kQueueParameter_Volume}, {0.9f}), 0);
  EXPECT_EQ(schedule(now + 20 * kCycle, {kQueueParameter_Volume, 999, kQueueParameter_Volume}, {0.1f, 5, 0.5f}), 0);
  EXPECT_EQ(schedule(now + 50 * kCycle, {kQueueParameter_Volume}, {0.25f}), 0);
  EXPECT_EQ(schedule(now + 50 * kCycle, {kQueueParameter_Volume}, {NAN}), kGenericError_Parameter);
  EXPECT_NEAR(Heard(20).first, 1, 0.001);
  EXPECT_NEAR(Heard().first, 0.5, 0.001);

  EXPECT_EQ(stage.node.ClearScheduledParameters(player), 0);
  EXPECT_NEAR(Heard(40).first, 0.5, 0.001);

  AudioTimeStamp clock{};
  ASSERT_EQ(stage.node.DeviceGetCurrentTime(clock), 0);
  const XAudioTimeStamp soon{0, clock.hostTime, 1, kAudioTimeStamp_HostTimeValid};
  const UInt32 volume = kQueueParameter_Volume;
  const Float32 full = 1;
  EXPECT_EQ(stage.node.SetParameters(player, &soon, 1, &volume, &full), 0);
  EXPECT_NEAR(Heard().first, 1, 0.001);
}

/// A wave that is cut clicks. Alone, a player is heard past the mixers, which have to take it over for each glide.
TEST_F(Parameters, NothingCutsTheWave) {
  struct Case {
    const char* name;
    std::function<void()> change;
    double level;  // afterwards
  };
  const auto volumeAt = [&](SInt64 time, Float32 value) {
    const XAudioTimeStamp when{time, 0, 1, kAudioTimeStamp_SampleTimeValid};
    const UInt32 volume = kQueueParameter_Volume;
    stage.node.SetParameters(player, &when, 1, &volume, &value);
  };
  const Case cases[] = {
      {"scheduled volume", [&] { volumeAt(player.position + 1000, 0.5f); }, 0.5},
      {"and back", [&] { volumeAt(player.position + 1000, 1); }, 1},
      {"fade out and in",
       [&] {
         stage.node.SetSilent(player, true);
         stage.device.StepUntilReturned([&] { stage.node.AwaitSilence(player); });
         EXPECT_NEAR(Heard(1).first, 0, 0.01);
         stage.node.SetSilent(player, false);
       },
       1},
      {"stop", [&] { stage.Stop(player, true); }, 0},
  };
  Player other([](SInt64, UInt32) { return SInt16{0}; });
  stage.node.AddIOClient(other);
  for (const UInt32 cycle : {512, 32}) {
    stage.device.SetBufferFrames(cycle);
    for (const bool isAlone : {true, false}) {
      stage.Start(player);
      if (!isAlone) stage.Start(other);
      for (const Case& one : cases) {
        SCOPED_TRACE(std::string(one.name) + (isAlone ? ", alone, " : ", ") + std::to_string(cycle));
        stage.device.Step(10000 / cycle);
        stage.device.ForgetOutput();
        one.change();
        EXPECT_NEAR(Heard(6000 / cycle).first, one.level, 0.001);
        const auto output = stage.device.Output<SInt16>();
        int highest = 0;
        for (size_t i = 2; i < output.size(); ++i) highest = std::max(highest, std::abs(output[i] - output[i - 2]));
        EXPECT_LE(highest, kLevel / 100);
      }
      stage.Stop(other);
    }
  }
  stage.node.RemoveIOClient(other);
}

/// Where applications are slow, a cycle lasts so long that most stops come in the midst of one.
TEST_F(Parameters, FadesOutFromTheMidstOfACycle) {
  stage.device.SetBufferFrames(32);
  stage.device.Step(kSettled);
  std::atomic<bool> isInCycle = false, isSilent = false;
  player.onCycle = [&](UInt32) {
    isInCycle = true;
    while (!isSilent && AQMEIOUnit::CountWaitingThreads() == 0) usleep(100);
  };
  stage.device.StepUntilReturned([&] {
    while (!isInCycle) usleep(100);
    stage.node.SetSilent(player, true);
    stage.node.AwaitSilence(player);
    isSilent = true;
  });
  player.onCycle = nullptr;
  EXPECT_NEAR(Heard(1).first, 0, 0.01);
}

TEST_F(Parameters, WaitingChangesAreLimited) {
  const UInt32 volume = kQueueParameter_Volume;
  const auto schedule = [&](SInt64 time) {
    const XAudioTimeStamp when{time, 0, 1, kAudioTimeStamp_SampleTimeValid};
    const Float32 value = 1;
    return stage.node.SetParameters(player, &when, 1, &volume, &value);
  };
  const SInt64 far = player.position + 1'000'000;
  for (int i = 0; i < 1024; ++i) ASSERT_EQ(schedule(far + i), 0);
  EXPECT_EQ(schedule(far), kGenericError_MemoryFull);
  stage.node.ClearScheduledParameters(player);
  stage.device.Step();
  EXPECT_EQ(schedule(far), 0);
}

/// However many there were, and though the player stands still.
TEST_F(Parameters, ClearedChangesAreForgottenAtOnce) {
  const UInt32 volume = kQueueParameter_Volume;
  const auto schedule = [&](SInt64 time, Float32 value) {
    const XAudioTimeStamp when{time, 0, 1, kAudioTimeStamp_SampleTimeValid};
    return stage.node.SetParameters(player, &when, 1, &volume, &value);
  };
  stage.Stop(player);
  for (int i = 0; i < 1024; ++i) ASSERT_EQ(schedule(player.position + i, 0.5f), 0);
  stage.node.ClearScheduledParameters(player);
  EXPECT_EQ(schedule(player.position + 10'000, 0.25f), 0);
  ASSERT_EQ(stage.Start(player), 0);
  EXPECT_NEAR(Heard(5).first, 1, 0.001);
  EXPECT_NEAR(Heard(40).first, 0.25, 0.001);
}

/// Presets, ducking and the pan need the device's lock, which the I/O thread does not take.
TEST_F(Parameters, ScheduledChangesThatTakeALock) {
  const UInt32 ids[] = {kQueueParameter_EqualizerPreset, kQueueParameter_Ducking, kQueueParameter_Pan};
  const Float32 values[] = {3, 0.5f, -1};
  const XAudioTimeStamp when{player.position, 0, 1, kAudioTimeStamp_SampleTimeValid};
  ASSERT_EQ(stage.node.SetParameters(player, &when, 3, ids, values), 0);
  double right = 1;
  for (int i = 0; i < 1000 && right > 0.01; ++i) right = Heard(1).second;
  EXPECT_LT(right, 0.01);
}

/// A player may change its volume while it gives its frames, even when somebody who holds the device's lock waits for
/// a cycle.
TEST_F(Parameters, ChangesFromWithinACycle) {
  OSStatus status = -1;
  player.onCycle = [&](UInt32) {
    const UInt32 id = kQueueParameter_Volume;
    const Float32 value = 0.5f;
    status = stage.node.SetParameters(player, nullptr, 1, &id, &value);
  };
  EXPECT_TRUE(stage.device.StepUntilReturned([&] { return stage.node.AwaitIOCycle(false); }));
  EXPECT_EQ(status, 0);
  EXPECT_NEAR(Heard().first, 0.5, 0.001);
  player.onCycle = nullptr;
}

TEST_F(Parameters, StereoBalance) {
  const TemporaryFolder folder;
  setenv("SONORIX_CONFIG_DIR", folder.Path().c_str(), 1);
  const auto set = [&](const char* key, QLTypeRef value) {
    const QLRef owner = QLRef::Adopt(value);
    QLPreferencesSetValue(HvQLKey(key), owner, HvQLKey(kHalvaneDomain));
    stage.node.BalanceChanged();
  };
  const auto balance = [&](Float64 value) {
    set("MasterStereoBalance", QLNumberCreate(kQLNumber_Float64, &value));
    return Heard();
  };
  const double half = std::sqrt(0.5);
  struct Case {
    Float64 balance;
    double left, right;
  };
  for (const Case& one : {Case{0.5, half, 1}, {-1, 1, 0}, {7, 0, 1}, {NAN, 1, 1}, {0, 1, 1}}) {
    const auto [left, right] = balance(one.balance);
    EXPECT_NEAR(left, one.left, 2.0 / kLevel) << one.balance;
    EXPECT_NEAR(right, one.right, 2.0 / kLevel) << one.balance;
  }
  balance(0.5);
  set("InvertStereoChannels", QLRetain(QLBooleanGet(true)));
  EXPECT_NEAR(Heard().first, 1, 2.0 / kLevel);
  EXPECT_NEAR(Heard().second, half, 2.0 / kLevel);
  set("InvertStereoChannels", nullptr);
  set("MasterStereoBalance", nullptr);
  unsetenv("SONORIX_CONFIG_DIR");
}

}  // namespace
