#include <gtest/gtest.h>
#include <signal.h>

#include <filesystem>
#include <iostream>

#include "Sonorix/AudioUnit.h"
#include "queue/service/core/SessionCallbacks.h"
#include "queue/service/server/QueueServerRig.h"
#include "units/io/RIOServer.h"
#include "units/io/RemoteIOProtocol.h"
#include "utility/Status.h"

namespace {

constexpr UInt32 kFrames = 4096;  // a cycle whose time-out survives a busy machine

/// An application's I/O unit. It plays a counter in both channels, and sees whether it records one.
class Application {
 public:
  explicit Application(const std::string& sides) {
    constexpr AudioComponentDescription kUnit{kComponentType_OutputUnit, kUnitSubtype_RemoteIO,
                                              kComponentManufacturer_Quorvel, 0, 0};
    EXPECT_EQ(AudioComponentInstanceNew(AudioComponentFindNext(nullptr, &kUnit), &mUnit), 0);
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

  std::function<void()> onPlay = [] {};
  std::atomic<UInt32> recorded{0};  // frames
  std::atomic<UInt32> faults{0};

 private:
  static OSStatus Play(void* client, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames, AudioBufferList* data) {
    auto& self = *static_cast<Application*>(client);
    self.onPlay();
    auto* sample = static_cast<SInt16*>(data->buffers[0].data);
    for (UInt32 i = 0; i < frames; ++i, sample += 2) sample[0] = sample[1] = ++self.mPlayed;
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

class RemoteIO : public QueueServerRig {
 protected:
  RemoteIO() {
    device.SetBufferFrames(kFrames);
    device.SetInput([](SInt64 sampleTime, AudioBufferList& buffers) {
      auto* sample = static_cast<SInt16*>(buffers.buffers[0].data);
      for (UInt32 i = 0; i < buffers.buffers[0].dataByteSize / 4; ++i, sample += 2) {
        sample[0] = sample[1] = static_cast<SInt16>(sampleTime + i);
      }
    });
  }
  ~RemoteIO() override { device.SetInput(nullptr); }

  /// Some calls wait for the device.
  std::string Hear(Peer& application) {
    return device.StepUntilReturned([&] { return application.Hear(); });
  }
  std::string Ask(Peer& application, const char* question) {
    application.Tell(question);
    return Hear(application);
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

TEST_F(RemoteIO, ApplicationPlaysWithoutAGap) {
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

TEST_F(RemoteIO, ApplicationRecordsWithoutAGap) {
  for (const char* sides : {"i", "io"}) {
    Peer application("Application", sides);
    EXPECT_EQ(Hear(application), "0");
    device.Step(8);
    EXPECT_GE(std::stoul(Ask(application, "recorded")), 6 * kFrames) << sides;
    EXPECT_EQ(Ask(application, "faults"), "0") << sides;
  }
}

}  // namespace
