#include <algorithm>
#include <future>
#include <thread>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioQueue.h"
#include "Sonorix/MixerEngine.h"
#include "platform/ports/Notify.h"
#include "server/engine/AQAC3IONode.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/Brinkwater.h"
#include "server/engine/Clients.h"
#include "server/engine/voice/VoiceProcessorManager.h"
#include "support/EchoEngine.h"
#include "support/Files.h"
#include "utility/HvQLPreferences.h"

namespace {

using Clock = std::chrono::steady_clock;

template <class Condition>
bool Eventually(Condition&& condition) {
  const auto end = Clock::now() + std::chrono::seconds(5);
  while (!condition() && Clock::now() < end) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return condition();
}

SInt16 Silence(SInt64, UInt32) { return 0; }

/// With the process's default device in the test's hands.
class Nodes : public testing::Test {
 protected:
  Nodes() { device.Reset(); }

  static UInt32 Resolve(const char* name) {
    const QLRef string = QLRef::Adopt(QLStringCreateWithUTF8(name));
    return AQIONodeSpecifier(string).ResolveToAudioDeviceID();
  }

  TestDevice& device = TestDevice::Default();
  AQIONodeManager& manager = AQIONodeManager::Instance();
};

TEST_F(Nodes, AreSharedByDevice) {
  EXPECT_EQ(Resolve("AQDefaultOutput"), 0xFFFFFFFF);
  EXPECT_EQ(Resolve("AQDefaultInput"), 0xFFFFFFFE);
  EXPECT_EQ(Resolve("AQSystemOutput"), 0xFFFFFFFD);
  EXPECT_EQ(Resolve("AQOfflineRender"), 0xFFFFFFF8);
  EXPECT_EQ(Resolve("No such device"), 0u);
  EXPECT_EQ(Resolve(""), 0u);

  AQIONode* const output = manager.FindAQIONode(false, Resolve("AQDefaultOutput"));
  ASSERT_TRUE(output);
  // There is one hardware behind all these names, and no device for system sounds.
  for (const char* name : {"AQDefaultInput", "AQSystemOutput", kDefaultDeviceUID}) {
    EXPECT_EQ(manager.FindAQIONode(true, Resolve(name)), output) << name;
    manager.ReleaseAQIONode(output);
  }
  manager.ReleaseAQIONode(output);
  EXPECT_EQ(output->GetRealAudioDeviceID(), device.ID());  // still there

  const TestDevice other("Other");
  AQIONode* const second = manager.FindAQIONode(false, Resolve("Other"));
  ASSERT_TRUE(second);
  EXPECT_NE(second, output);
  EXPECT_EQ(manager.FindAQIONode(false, other.ID()), second);
  manager.ReleaseAQIONode(second);
  manager.ReleaseAQIONode(second);
  EXPECT_EQ(manager.FindAQIONode(false, 0), nullptr);
  EXPECT_EQ(manager.FindAQIONode(false, 4711), nullptr);
}

/// Whoever waits for a device that does not run keeps nobody from the others.
TEST_F(Nodes, OneThatWaitsHoldsUpNoOthers) {
  TestDevice stuck("Stuck"), other("Other");
  AQIONode* const node = manager.FindAQIONode(false, stuck.ID());
  Player player(Silence);
  ASSERT_EQ(node->AddIOClient(player), 0);
  auto start = std::async(std::launch::async, [&] { return node->AddRunningClient(player, true); });
  ASSERT_TRUE(Eventually([&] { return stuck.IsRunning(); }));
  auto toAll = std::async(std::launch::async, [&] { manager.BalanceChanged(); });
  std::this_thread::sleep_for(std::chrono::milliseconds(100));

  AQIONode* const second = manager.FindAQIONode(false, other.ID());
  EXPECT_TRUE(second);
  const AudioObjectPropertyAddress frames{kDevice_BufferFrames, kHardwareScope_Global, kHardwareElement_Whole};
  const UInt32 wanted = 1024;
  EXPECT_EQ(AQMESetAudioObjectPropertyData(other.ID(), &frames, 0, nullptr, sizeof wanted, &wanted), 0);
  EXPECT_EQ(start.wait_for(std::chrono::seconds(0)), std::future_status::timeout);

  while (start.wait_for(std::chrono::milliseconds(2)) != std::future_status::ready) stuck.Step();
  EXPECT_EQ(start.get(), 0);
  toAll.get();
  stuck.StepUntilReturned([&] { node->RemoveIOClient(player); });
  stuck.StepUntilReturned([&] { manager.ReleaseAQIONode(node); });
  manager.ReleaseAQIONode(second);
}

TEST_F(Nodes, TheHostChangesTheHardwareThroughThem) {
  const auto change = [](UInt32 object, UInt32 selector, auto value) {
    const AudioObjectPropertyAddress address = {selector, kMixerEngineScope_Global, 0};
    return AQMESetAudioObjectPropertyData(object, &address, 0, nullptr, sizeof value, &value);
  };
  const auto set = [&](UInt32 value) {
    return change(kMixerEngineDevice_DefaultOutput, kMixerEngineProperty_BufferFrames, value);
  };
  const auto get = [&] {
    UInt32 value = 0;
    GetHardwareValue(device.ID(), kDevice_BufferFrames, value);
    return value;
  };
  EXPECT_EQ(set(1024), 0);
  EXPECT_EQ(get(), 1024u);
  AQIONodeManager::BlockExternalDeviceControl(true);
  EXPECT_EQ(set(256), 0);
  EXPECT_EQ(get(), 1024u);
  AQIONodeManager::BlockExternalDeviceControl(false);
  EXPECT_EQ(change(kMixerEngineDevice_DefaultOutput, kMixerEngineProperty_SampleRate, 48000.0), 0);
  Float64 rate = 0;
  GetHardwareValue(device.ID(), kDevice_SampleRate, rate);
  EXPECT_EQ(rate, 48000);
  EXPECT_EQ(change(kMixerEngineDevice_SystemOutput, kMixerEngineProperty_SampleRate, 48000.0),
            kHardwareError_UnknownObject);
  EXPECT_EQ(AQMESetAudioObjectPropertyData(device.ID(), nullptr, 0, nullptr, 0, nullptr), kGenericError_Parameter);
}

/// From the announcement of a route change until the host's word no device is started.
TEST_F(Nodes, WaitForTheEndOfARouteChange) {
  AQIONode* const node = manager.FindAQIONode(false, kPseudoDevice_DefaultOutput);
  Player player(Silence);
  ASSERT_EQ(node->AddIOClient(player), 0);
  device.ChangeRoute(0, {kPort_Headphones});
  auto start = std::async(std::launch::async, [&] { return node->AddRunningClient(player, true); });
  std::this_thread::sleep_for(std::chrono::milliseconds(3200));  // longer than any device takes to start
  EXPECT_FALSE(device.IsRunning());
  device.StepUntilReturned([&] {
    AQMERestartIOFollowingRouteChange();
    EXPECT_EQ(start.get(), 0);
  });
  EXPECT_TRUE(device.IsRunning());
  EXPECT_TRUE(Eventually([&] { return device.Step() && player.position > 0; }));
  device.StepUntilReturned([&] { node->RemoveIOClient(player); });
  AQMEStopFreewheeling();
  EXPECT_FALSE(device.IsRunning());
  manager.ReleaseAQIONode(node);
}

TEST_F(Nodes, BalanceNoticesReachThem) {
  const TemporaryFolder folder;
  setenv("SONORIX_CONFIG_DIR", folder.Path().c_str(), 1);
  AQIONode* const node = manager.FindAQIONode(false, kPseudoDevice_DefaultOutput);
  Player player([](SInt64, UInt32) { return SInt16{1000}; });
  node->AddIOClient(player);
  ASSERT_EQ(device.StepUntilReturned([&] { return node->AddRunningClient(player, true); }), 0);
  const Float64 right = 1;
  const QLRef value = QLRef::Adopt(QLNumberCreate(kQLNumber_Float64, &right));
  QLPreferencesSetValue(HvQLKey("MasterStereoBalance"), value, HvQLKey(kHalvaneDomain));
  notify_post("quorvel.halvane.aqmeBalance");
  EXPECT_TRUE(Eventually([&] {
    device.Step();
    const auto output = device.Output<SInt16>();
    return output[output.size() - 2] == 0 && output.back() == 1000;
  }));
  device.StepUntilReturned([&] { node->RemoveIOClient(player); });
  QLPreferencesSetValue(HvQLKey("MasterStereoBalance"), nullptr, HvQLKey(kHalvaneDomain));
  node->BalanceChanged();
  AQMEStopFreewheeling();
  manager.ReleaseAQIONode(node);
  unsetenv("SONORIX_CONFIG_DIR");
}

/// A device for system sounds has players move to it. In the same hardware it runs along with the default one.
TEST_F(Nodes, FollowTheDeviceForSystemSounds) {
  AQIONode* const node = manager.FindAQIONode(false, kPseudoDevice_DefaultOutput);
  Player beeps(Silence), music(Silence);
  beeps.flags = kTopology_FollowsSystemDevice;
  node->AddIOClient(beeps);
  node->AddIOClient(music);
  {
    TestDevice system(kSystemSoundsDeviceUID, TestDevice::Clock::kHost);
    ASSERT_TRUE(Eventually([&] { return beeps.systemDeviceChanges > 0; }));
    EXPECT_EQ(music.systemDeviceChanges, 0u);
    AQIONode* const systemNode = manager.FindAQIONode(false, kPseudoDevice_SystemOutput);
    EXPECT_NE(systemNode, node);
    EXPECT_EQ(systemNode->GetRealAudioDeviceID(), system.ID());
    manager.ReleaseAQIONode(systemNode);

    EXPECT_EQ(device.StepUntilReturned([&] { return node->AddRunningClient(music, true); }), 0);
    EXPECT_TRUE(Eventually([&] { return system.IsRunning(); }));  // it may only just have been found
    device.StepUntilReturned([&] { node->RemoveRunningClient(music, true); });
    AQMEStopFreewheeling();
    EXPECT_FALSE(system.IsRunning());
    beeps.systemDeviceChanges = 0;
  }
  EXPECT_TRUE(Eventually([&] {
    AQIONode* const found = manager.FindAQIONode(false, kPseudoDevice_SystemOutput);
    manager.ReleaseAQIONode(found);
    return found == node;
  }));
  for (Player* player : {&beeps, &music}) node->RemoveIOClient(*player);
  manager.ReleaseAQIONode(node);
}

/// Coded sound reaches a digital output byte for byte, while others play on the same device.
TEST_F(Nodes, PassCodedPacketsOn) {
  TestDevice device("Digital");
  const AudioStreamBasicDescription plain = TestDevice::PCMFormat(48000);
  device.SetStreams({plain, TestDevice::CodedFormat()}, {plain});
  device.SetBufferFrames(1536);
  AQAC3IONode node(device.ID());
  Player packets([](SInt64 frame, UInt32 channel) { return static_cast<SInt16>(frame * 31 + channel); });
  ASSERT_EQ(node.AddIOClient(packets), 0);
  EXPECT_EQ(packets.ioFormat.formatID, TreatCAC3AsPCM() ? kFormatID_LinearPCM : kFormatID_CodedAC3);
  ASSERT_EQ(device.StepUntilReturned([&] { return node.AddRunningClient(packets, true); }), 0);
  device.Step(20);  // silent ones among them, until the node knows the device
  device.ForgetOutput();
  const SInt64 first = packets.position;
  device.Step(4);
  const auto output = device.Output<SInt16>(1);
  ASSERT_EQ(output.size(), 4u * 3072);
  for (size_t i = 0; i < output.size(); ++i) {
    ASSERT_EQ(output[i], static_cast<SInt16>((first + i / 2) * 31 + i % 2)) << i;
  }
  node.RemoveIOClient(packets);
  EXPECT_FALSE(device.IsRunning());
}

/// With and without the device's voice processing for the microphone.
TEST_F(Nodes, TheBridgeJoinsTheSecondStreamInCalls) {
  const TemporaryFolder folder;
  setenv("SONORIX_CONFIG_DIR", folder.Path().c_str(), 1);
  setenv("SONORIX_HARDWARE_MODEL", "w58b", 1);
  VoiceProcessorManager::Register();
  const EchoEngine engine;
  const AudioStreamBasicDescription format = TestDevice::PCMFormat(8000, 1);
  device.SetStreams({format, format}, {format, format});
  device.SetInput([](SInt64, AudioBufferList& buffers) {
    for (UInt32 i = 0; i < buffers.numberBuffers; ++i) {
      auto* samples = static_cast<SInt16*>(buffers.buffers[i].data);
      std::fill_n(samples, buffers.buffers[i].dataByteSize / 2, static_cast<SInt16>(1000 * (i + 1)));
    }
  });
  const auto hears = [&](SInt16 first, SInt16 second) {
    device.ForgetOutput();
    device.Step(2);
    const std::vector<SInt16> outputs[] = {device.Output<SInt16>(0), device.Output<SInt16>(1)};
    return std::ranges::count(outputs[0], first) > 0 && std::ranges::count(outputs[1], second) > 0;
  };
  for (const SInt32 voiceProcessing : {0, 1}) {
    const QLRef value = QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &voiceProcessing));
    QLPreferencesSetValue(HvQLKey("brinkwater_usevp"), value, HvQLKey(kHalvaneDomain));
    Brinkwater::Init();
    device.ChangeRoute(kRouteCategory_VoiceCall, {kPort_Speaker});
    std::thread restart([] { AQMERestartIOFollowingRouteChange(); });
    EXPECT_TRUE(Eventually([&] { return hears(2000, 1000); })) << voiceProcessing;
    restart.join();

    device.ChangeRoute(kRouteCategory_VoiceCall, {kPort_Receiver});
    EXPECT_TRUE(Eventually([&] { return hears(0, 0); })) << voiceProcessing;
    AQMERestartIOFollowingRouteChange();
    EXPECT_TRUE(Eventually([&] {
      AQMEStopFreewheeling();
      return !device.IsRunning();
    }));
  }
  VoicePath::sFactory = nullptr;
  unsetenv("SONORIX_HARDWARE_MODEL");
  unsetenv("SONORIX_CONFIG_DIR");
}

}  // namespace
