#include <iostream>

#include "Sonorix/AudioConverter.h"
#include "Sonorix/AudioUnit.h"
#include "server/queues/QueueServerRig.h"
#include "support/EchoEngine.h"
#include "support/ToyCodec.h"

namespace {

constexpr Float64 kRate = 16000;

/// An application that has its microphone's sound encoded, and looks into the packets for a counter.
class Talker {
 public:
  Talker() {
    constexpr AudioComponentDescription kUnit{kComponentType_OutputUnit, kUnitSubtype_VoiceIO,
                                              kComponentManufacturer_Quorvel, 0, 0};
    EXPECT_EQ(AudioComponentInstanceNew(AudioComponentFindNext(nullptr, &kUnit), &mUnit), 0);
    const auto set = [&](UInt32 property, const auto& value, UInt32 scope, UInt32 element) {
      EXPECT_EQ(AudioUnitSetProperty(mUnit, property, scope, element, &value, sizeof value), 0) << property;
    };
    set(kUnitProperty_SideEnabled, UInt32{0}, kUnitScope_Output, 0);
    set(kUnitProperty_SideEnabled, UInt32{1}, kUnitScope_Input, 1);
    set(kUnitProperty_StreamFormat, ToyCodec::Format(kRate, 1), kUnitScope_Output, 1);
    set(kUnitProperty_InputAvailable, AURenderCallbackRecord{Record, this}, kUnitScope_Global, 0);
  }
  ~Talker() { AudioComponentInstanceDispose(mUnit); }
  Talker(const Talker&) = delete;
  Talker& operator=(const Talker&) = delete;

  operator AudioUnit() const { return mUnit; }
  UInt32 Get(UInt32 property) const {
    UInt32 value = 0, size = sizeof value;
    EXPECT_EQ(AudioUnitGetProperty(mUnit, property, kUnitScope_Global, 0, &value, &size), 0) << property;
    return value;
  }

  std::atomic<UInt32> recorded{0};  // packets
  std::atomic<UInt32> faults{0};

 private:
  static OSStatus Record(void* client, UInt32* flags, const AudioTimeStamp* time, UInt32 bus, UInt32 packets,
                         AudioBufferList*) {
    auto& self = *static_cast<Talker*>(client);
    std::vector<AudioStreamPacketDescription> descriptions(packets + 1);
    const auto fetch = [&](UInt32 count, AudioBufferList& list) {
      return AudioUnitComplexRender(self.mUnit, flags, time, bus, count, &count, descriptions.data(), &list, nullptr,
                                    nullptr);
    };
    AudioBufferList list{1, {{1, 0, nullptr}}};
    self.faults += fetch(packets + 1, list) != kGenericError_Parameter;
    if (fetch(packets, list) != 0) return ++self.faults, 0;
    for (UInt32 i = 0; i < packets; ++i) {
      const auto* packet = static_cast<const UInt8*>(list.buffers[0].data) + descriptions[i].startOffset;
      SInt16 samples[ToyCodec::kPacketFrames];
      std::memcpy(samples, packet + 1 + packet[0], sizeof samples);
      // The encoder starts with silence.
      if (self.recorded++ > 0 && self.mNext != 0) self.faults += samples[0] != self.mNext;
      self.mNext = static_cast<SInt16>(samples[ToyCodec::kPacketFrames - 1] + 1);
    }
    return 0;
  }

  AudioUnit mUnit = nullptr;
  SInt16 mNext = 0;
};

PEER(Talker) {
  Talker talker;
  std::cout << AudioOutputUnitStart(talker) << std::endl;
  for (std::string line; std::getline(std::cin, line);) {
    if (line == "recorded") std::cout << talker.recorded << std::endl;
    if (line == "faults") std::cout << talker.faults << std::endl;
    if (line == "packet size") {
      std::cout << (talker.Get(kUnitProperty_VoiceMaximumPacketSize) ==
                    talker.Get(kConverterProperty_MaximumOutputPacketSize))
                << std::endl;
    }
  }
  return 0;
}

class VoiceIOUnit : public QueueServerRig {};

TEST_F(VoiceIOUnit, BringsThePacketsOfEachCycle) {
  ToyCodec::Prepare();
  const EchoEngine engine;
  device.SetSampleRate(kRate);
  device.SetBufferFrames(1024);
  device.SetInput([](SInt64 sampleTime, AudioBufferList& buffers) {
    auto* sample = static_cast<SInt16*>(buffers.buffers[0].data);
    for (UInt32 i = 0; i < buffers.buffers[0].dataByteSize / 4; ++i, sample += 2) {
      sample[0] = sample[1] = static_cast<SInt16>(sampleTime + i);
    }
  });
  Peer talker("Talker");
  const auto ask = [&](const char* question) {
    talker.Tell(question);
    return device.StepUntilReturned([&] { return talker.Hear(); });
  };
  EXPECT_EQ(device.StepUntilReturned([&] { return talker.Hear(); }), "0");
  device.Step(20);
  EXPECT_GT(std::stoul(ask("recorded")), 15u * 1024 / ToyCodec::kPacketFrames);
  EXPECT_EQ(ask("faults"), "0");
  EXPECT_EQ(ask("packet size"), "1");
  device.SetInput(nullptr);
}

}  // namespace
