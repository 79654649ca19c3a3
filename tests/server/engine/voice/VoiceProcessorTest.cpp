#include "server/engine/voice/VoiceProcessorManager.h"

#include <thread>

#include "Sonorix/AudioQueue.h"
#include "server/engine/Clients.h"
#include "support/EchoEngine.h"
#include "support/Sine.h"
#include "support/ToyCodec.h"
#include "units/io/VoiceParameter.h"

namespace {

constexpr OSStatus kNoEngine = StatusCC("para");

/// A device whose clients may ask for voice processing.
class VoiceNode : public SteppedNode {
 public:
  VoiceNode() { VoiceProcessorManager::Register(); }
};

/// Where the recorder's samples from that place on come from in the device's second channel: W58's microphone.
SInt64 FindInput(const Recorder& recorder, size_t place) {
  const auto matches = [&](SInt64 frame) {
    for (size_t i = 0; i < 8; ++i) {
      if (recorder.samples[place + i] != TestDevice::InputSignal(frame + SInt64(i), 1)) return false;
    }
    return true;
  };
  SInt64 frame = 0;
  while (!matches(frame)) {
    if (++frame > 1'000'000) throw std::runtime_error("no such input");
  }
  return frame;
}

TEST(VoiceUplink, IsTheMicrophoneAndOneBlockLaterWithoutTheEngine) {
  VoiceNode stage;
  const EchoEngine engine;
  stage.device.SetSampleRate(16000);
  stage.device.SetBufferFrames(960);
  Recorder phone(PCM(16000, PCM::kInt16, 1, true));
  phone.flags = kTopology_VoiceProcessing;
  ASSERT_EQ(stage.node.AddIOClient(phone), 0);
  ASSERT_EQ(stage.Start(phone), 0);
  stage.device.Step(10);

  const auto record = [&] {
    const size_t start = phone.size;
    stage.device.Step(4);
    EXPECT_EQ(phone.size - start, 4u * 960);
    return start;
  };
  const size_t plain = record();
  const SInt64 origin = FindInput(phone, plain) - SInt64(plain);
  for (size_t i = plain; i < phone.size; ++i) {
    ASSERT_EQ(phone.samples[i], TestDevice::InputSignal(origin + SInt64(i), 1)) << i;
  }
  stage.Set(phone, kVoiceParameter_Bypass, 1);
  const size_t late = record();
  for (size_t i = late; i < phone.size; ++i) {
    ASSERT_EQ(phone.samples[i], TestDevice::InputSignal(origin + SInt64(i) - 240, 1)) << i;
  }
  stage.Set(phone, kVoiceParameter_MuteOutput, 1);
  const size_t muted = record();
  EXPECT_EQ(std::count(&phone.samples[muted], &phone.samples[phone.size], 0), 4 * 960);

  Recorder second;
  second.flags = kTopology_VoiceProcessing;
  EXPECT_EQ(stage.node.AddIOClient(second), -66635);
  stage.Stop(phone);
  stage.node.RemoveIOClient(phone);
}

/// Takes the packets of a cycle and looks into them.
class PacketRecorder : public Recorder {
 public:
  PacketRecorder() : Recorder(ToyCodec::Format(16000, 1)) { flags = kTopology_VoiceProcessing; }

  OSStatus PrepareEnqueueInput(UInt32*& outPacketCount, UInt32*& outDataSize, UInt32*& outMetadataSize,
                               AudioBufferList*& outBuffers, AudioStreamPacketDescription*& outDescriptions,
                               void*&) override {
    mDescriptions.resize(compressedInput.packets);
    mData.resize(compressedInput.packets * compressedInput.packetSize);
    mList = {1, {{1, static_cast<UInt32>(mData.size()), mData.data()}}};
    outPacketCount = &mPacketCount;
    outDataSize = outMetadataSize = &mSize;
    outBuffers = &mList;
    outDescriptions = mDescriptions.data();
    return 0;
  }
  void EnqueueCompressedInput(const XAudioTimeStamp&, int packets) override {
    for (int i = 0; i < packets; ++i) {
      const UInt8* const packet = &mData[mDescriptions[i].startOffset];
      std::memcpy(&samples[size], packet + 1 + packet[0], ToyCodec::kPacketFrames * sizeof(SInt16));
      size += ToyCodec::kPacketFrames;
    }
  }

 private:
  UInt32 mPacketCount = 0, mSize = 0;
  std::vector<AudioStreamPacketDescription> mDescriptions;
  std::vector<UInt8> mData;
  AudioBufferList mList{};
};

/// Encoders may take memory in a cycle, so nothing watches it here.
TEST(VoiceUplink, ComesInPacketsForWhoeverWantsThem) {
  ToyCodec::Prepare();
  VoiceProcessorManager::Register();
  TestDevice::Default();  // so that nobody looks for a sound card
  TestDevice device("Packets");
  device.SetSampleRate(16000);  // before the node is there, which adapts to changes on a thread of its own
  AQMEDevice node(device.ID());
  const EchoEngine engine;
  PacketRecorder phone;
  ASSERT_EQ(node.AddIOClient(phone), 0);
  ASSERT_EQ(device.StepUntilReturned([&] { return node.AddRunningClient(phone, false); }), 0);
  device.Step(20);
  ASSERT_GT(phone.size, 15 * 512u);
  const SInt64 origin = FindInput(phone, 2000) - 2000;
  for (size_t i = 2000; i < phone.size; ++i) {
    ASSERT_EQ(phone.samples[i], TestDevice::InputSignal(origin + SInt64(i), 1)) << i;
  }
  device.StepUntilReturned([&] { node.RemoveRunningClient(phone, false); });
  node.RemoveIOClient(phone);
}

/// The device's samples, sample rate and cycles change under a recorder at another rate.
TEST(VoiceUplink, FollowsTheDevice) {
  constexpr double kFrequency = 500;
  VoiceNode stage;
  const EchoEngine engine;
  Float64 rate = 44100;
  const auto sample = [&](SInt64 frame) { return 0.5 * std::sin(2 * std::numbers::pi * kFrequency * frame / rate); };
  stage.input = [&](SInt64 frame, UInt32) { return static_cast<SInt16>(std::lround(32768 * sample(frame))); };
  Recorder phone(PCM(8000, PCM::kInt16, 1, true));
  phone.flags = kTopology_VoiceProcessing;
  ASSERT_EQ(stage.node.AddIOClient(phone), 0);
  const auto isClean = [&] {
    phone.size = 0;
    stage.device.Step(100);
    const std::vector<double> heard(&phone.samples[0], &phone.samples[phone.size]);
    return heard.size() > 8000 && SignalToNoise(heard, kFrequency / 8000) > 40;
  };
  const auto expectClean = [&] {
    ASSERT_EQ(stage.Start(phone), 0);
    stage.device.Step(20);
    int tries = 100;  // the node adapts to the device on a thread of its own
    while (!isClean() && --tries > 0) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_GT(tries, 0) << rate;
    stage.Stop(phone);
  };
  expectClean();
  stage.device.SetSampleRate(rate = 48000);
  stage.device.SetBufferFrames(1024);
  expectClean();

  const PCM floats(rate, PCM::kFloat32, 1, true);
  stage.device.SetStreams({floats}, {floats});
  stage.device.SetInput([&](SInt64 time, AudioBufferList& buffers) {
    auto* samples = static_cast<Float32*>(buffers.buffers[0].data);
    for (UInt32 i = 0; i < buffers.buffers[0].dataByteSize / sizeof *samples; ++i) {
      samples[i] = static_cast<Float32>(sample(time + i));
    }
  });
  expectClean();
  stage.node.RemoveIOClient(phone);
}

TEST(VoiceUplink, NeedsAnEngine) {
  VoiceNode stage;
  Recorder phone;
  phone.flags = kTopology_VoiceProcessing;
  EXPECT_EQ(stage.node.AddIOClient(phone), kNoEngine);
  const EchoEngine engine;
  EXPECT_EQ(stage.node.AddIOClient(phone), 0);
  stage.node.RemoveIOClient(phone);
}

TEST(VoiceDownlink, IsHeardOverTheRestOfTheSound) {
  VoiceNode stage;
  Player voice([](SInt64, UInt32) { return SInt16{8000}; }), music([](SInt64, UInt32) { return SInt16{16000}; });
  voice.flags = kTopology_VoiceProcessing;
  ASSERT_EQ(stage.node.AddIOClient(voice), 0);
  const auto expectLevel = [&](double level) {
    stage.device.Step(20);
    stage.device.ForgetOutput();
    stage.device.Step(2);
    for (const SInt16 sample : stage.device.Output<SInt16>()) ASSERT_NEAR(sample, level, 2);
  };
  ASSERT_EQ(stage.Start(voice), 0);
  expectLevel(8000);
  ASSERT_EQ(stage.node.AddIOClient(music), 0);
  ASSERT_EQ(stage.Start(music), 0);
  expectLevel(8000 + 0.177828 * 16000);
  stage.Stop(voice);
  expectLevel(16000);
  stage.Stop(music);
  for (Player* player : {&voice, &music}) stage.node.RemoveIOClient(*player);
}

/// Whatever a call does, neither its voice nor the music beside it makes a step.
TEST(VoiceDownlink, ComesAndGoesWithoutAClick) {
  const auto tone = [](double frequency, Float64 rate) {
    return [=](SInt64 frame, UInt32) {
      return static_cast<SInt16>(std::lround(12000 * std::sin(2 * std::numbers::pi * frequency * frame / rate)));
    };
  };
  for (const Float64 rate : {44100, 48000}) {  // of the music
    VoiceNode stage;
    Player music(tone(200, rate), PCM(rate, PCM::kInt16, 2, true)), voice(tone(300, 44100));
    voice.flags = kTopology_VoiceProcessing;
    voice.preparesOutput = rate == 48000;  // as applications do, which have no sound in their first cycle
    voice.onCycle = [&](UInt32) {
      voice.result = voice.preparesOutput && !voice.wasServiced ? UInt32{kDequeue_NoData} : 0;
    };
    ASSERT_EQ(stage.node.AddIOClient(music), 0);
    ASSERT_EQ(stage.Start(music), 0);
    stage.device.Step(20);

    constexpr int kMusic = 12000, kBehind = 2134, kCall = kMusic + kBehind, kBoth = 22000;
    const struct {
      const char* name;
      std::function<void()> change;
      int least, most;  // of the loudest sample, once it has glided there
    } kSteps[] = {
        {"added", [&] { stage.node.AddIOClient(voice); }, kMusic - 50, kMusic + 50},
        {"started", [&] { stage.Start(voice); }, kCall - 1000, kCall},
        {"muted", [&] { stage.Set(voice, kQueueParameter_ProcessMute, 0); }, kBehind - 20, kBehind + 20},
        {"heard", [&] { stage.Set(voice, kQueueParameter_ProcessMute, 1); }, kCall - 1000, kCall},
        {"beside", [&] { stage.Set(voice, kQueueParameter_Ducking, 0); }, kBoth - 3000, kBoth + 2000},
        {"in front", [&] { stage.Set(voice, kQueueParameter_Ducking, 0.75f); }, kCall - 1000, kCall},
        {"faded", [&] { stage.Set(voice, kQueueParameter_FadeVolume, 0); }, kBehind - 20, kBehind + 20},
        {"on its way back",
         [&] { stage.Set(voice, kQueueParameter_FadeRampTime, 0.5f), stage.Set(voice, kQueueParameter_FadeVolume, 1); },
         kBehind + 2000, kBehind + 4500},
        {"stopped", [&] { stage.Stop(voice, true); }, kMusic - 50, kMusic + 50},
        {"started anew", [&] { stage.Start(voice); }, kCall - 1000, kCall},
        {"stopped and removed", [&] { stage.Stop(voice, true), stage.node.RemoveIOClient(voice); }, kMusic - 50,
         kMusic + 50},
    };
    for (const auto& step : kSteps) {
      SCOPED_TRACE(std::string(step.name) + " at " + std::to_string(rate));
      stage.device.ForgetOutput();
      stage.device.Step();
      step.change();
      stage.device.Step(15);
      const auto output = stage.device.Output<SInt16>();
      int sharpest = 0;
      for (size_t i = 4; i < output.size(); ++i) {
        sharpest = std::max(sharpest, std::abs(output[i] - 2 * output[i - 2] + output[i - 4]));
      }
      EXPECT_LT(sharpest, 60);
      const int loudest = *std::max_element(output.end() - 8000, output.end());
      EXPECT_GE(loudest, step.least);
      EXPECT_LE(loudest, step.most);
    }
    stage.Stop(music);
    stage.node.RemoveIOClient(music);
  }
}

TEST(VoiceProcessor, ChoosesItsBlocksByTheDevicesCycles) {
  struct Case {
    Float64 sampleRate, deviceRate;
    UInt32 cycleFrames, blockFrames;
  };
  for (const auto& [sampleRate, deviceRate, cycleFrames, blockFrames] :
       {Case{8000, 44100, 512, 64}, Case{16000, 16000, 1024, 256}, Case{16000, 16000, 960, 240},
        Case{16000, 16000, 256, 256}, Case{16000, 16000, 160, 480}, Case{24000, 48000, 960, 480},
        Case{48000, 48000, 1024, 512}, Case{48000, 48000, 960, 480}, Case{48000, 48000, 1280, 640}}) {
    EXPECT_EQ(VoiceProcessor::BlockFrames(sampleRate, deviceRate, cycleFrames), blockFrames)
        << sampleRate << ", " << cycleFrames;
  }
}

/// Whatever changes around a call, its cycles go on.
TEST(VoiceThreads, SettingsAndRoutesChangeInCycles) {
  VoiceNode stage;
  const EchoEngine engine;
  Recorder phone(PCM(8000, PCM::kInt16, 1, true));
  Player voice([](SInt64 frame, UInt32) { return static_cast<SInt16>(frame); });
  phone.flags = voice.flags = kTopology_VoiceProcessing;
  ASSERT_EQ(stage.node.AddIOClient(voice), 0);
  ASSERT_EQ(stage.node.AddIOClient(phone), 0);
  ASSERT_EQ(stage.Start(phone), 0);
  ASSERT_EQ(stage.Start(voice), 0);
  stage.device.SetClock(TestDevice::Clock::kHost);
  for (UInt32 i = 0; i < 60; ++i) {
    stage.Set(phone, i % 2 ? kVoiceParameter_Bypass : kVoiceParameter_MuteOutput, i % 4 < 2);
    if (i % 5 == 0) stage.device.SetPorts({i % 2 ? kPort_Receiver : kPort_Speaker}, {kPort_Microphone});
    if (i % 7 == 0) stage.device.SetBufferFrames(i % 2 ? 512 : 960);
    if (i % 11 == 0) stage.node.RemoveAndReAddIOClient(phone);
    stage.node.AddRunningClient(phone, true);
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  const size_t before = phone.size;
  const SInt64 played = voice.position;
  stage.device.SetClock(TestDevice::Clock::kStepped);
  stage.device.Step(10);
  EXPECT_GT(phone.size, before);
  EXPECT_GT(voice.position, played);
  for (AQIONodeClient* client : {static_cast<AQIONodeClient*>(&phone), static_cast<AQIONodeClient*>(&voice)}) {
    stage.device.StepUntilReturned([&] { stage.node.RemoveRunningClient(*client, false); });
    stage.node.RemoveIOClient(*client);
  }
}

}  // namespace
