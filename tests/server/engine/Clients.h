#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "server/engine/AQMEDevice.h"
#include "server/engine/HardwareValue.h"
#include "support/RealTime.h"
#include "support/TestDevice.h"
#include "utility/HvBufferList.h"

using PCM = HvStreamBasicDescription;

/// Plays what a function gives for each frame and channel, in its own format.
class Player : public AQIONodeClient {
 public:
  using Signal = std::function<SInt16(SInt64 frame, UInt32 channel)>;

  explicit Player(Signal signal, const PCM& format = PCM(44100, PCM::kInt16, 2, true))
      : AQIONodeClient(0, false), mSignal(std::move(signal)), mFormat(format) {}

  HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription&, bool) override { return mFormat; }
  const HvAudioChannelLayout& GetChannelLayout() const override { return mLayout; }
  UInt32 GetTopologyFlags() const override { return flags; }
  UInt32 DequeueOutput(const XAudioTimeStamp& time, UInt32 frames, AudioBufferList& buffers, bool,
                       SInt64& outSampleTime) override {
    outSampleTime = position;
    lastTime = time.sampleTime;
    if (onCycle) onCycle(frames);
    for (UInt32 i = 0; i < frames; ++i) {
      for (UInt32 channel = 0; channel < ioFormat.channelsPerFrame; ++channel) {
        Write(buffers, i, channel, mSignal(position + i, channel));
      }
    }
    position += frames;
    return result;
  }
  bool EnqueueInput(const XAudioTimeStamp&, UInt32, const AudioBufferList&) override { return false; }
  void HardwareFormatChanged(UInt32, UInt32 changes) override { hardwareChanges |= changes; }
  void SystemDeviceChanged() override { ++systemDeviceChanges; }
  void ApplyParameters(AQIONode* node) override {
    for (const auto& [id, value] : parameters) node->SetParameters(*this, nullptr, 1, &id, &value);
  }

  UInt32 flags = 0;
  std::atomic<SInt64> position{0};
  std::atomic<UInt32> result{0};
  std::atomic<SInt64> lastTime{0};
  std::atomic<UInt32> hardwareChanges{0};
  std::atomic<UInt32> systemDeviceChanges{0};
  std::vector<std::pair<UInt32, Float32>> parameters;
  std::function<void(UInt32 frames)> onCycle;

 private:
  void Write(AudioBufferList& buffers, UInt32 frame, UInt32 channel, SInt16 sample) const {
    const bool isInterleaved = ioFormat.IsInterleaved();
    void* const data = buffers.buffers[isInterleaved ? 0 : channel].data;
    const size_t place = isInterleaved ? size_t{frame} * ioFormat.channelsPerFrame + channel : frame;
    if (ioFormat.IsFloat()) {
      static_cast<Float32*>(data)[place] = sample / 32768.0f;
    } else if (ioFormat.bitsPerChannel == 32) {
      static_cast<SInt32*>(data)[place] = sample * 512;
    } else {
      static_cast<SInt16*>(data)[place] = sample;
    }
  }

  const Signal mSignal;
  const PCM mFormat;
  const HvAudioChannelLayout mLayout;
};

/// Keeps what it hears, in 16 bits.
class Recorder : public AQIONodeClient {
 public:
  explicit Recorder(const PCM& format = PCM(44100, PCM::kInt16, 2, true))
      : AQIONodeClient(0, true), samples(1 << 20), mFormat(format) {}

  HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription&, bool) override { return mFormat; }
  const HvAudioChannelLayout& GetChannelLayout() const override { return mLayout; }
  UInt32 GetTopologyFlags() const override { return flags; }
  UInt32 DequeueOutput(const XAudioTimeStamp&, UInt32, AudioBufferList&, bool, SInt64&) override { return 0; }
  bool EnqueueInput(const XAudioTimeStamp&, UInt32 frames, const AudioBufferList& buffers) override {
    const UInt32 count = frames * ioFormat.channelsPerFrame;
    if (size + count > samples.size()) return false;
    std::memcpy(&samples[size], buffers.buffers[0].data, count * sizeof(SInt16));
    size += count;
    return true;
  }
  void HardwareFormatChanged(UInt32, UInt32) override {}
  void ApplyParameters(AQIONode*) override {}

  UInt32 flags = 0;
  std::vector<SInt16> samples;
  std::atomic<size_t> size{0};

 private:
  const PCM mFormat;
  const HvAudioChannelLayout mLayout;
};

/// A device that moves step by step, with the node on it.
class SteppedNode {
 public:
  explicit SteppedNode(const char* uid = "Test") : device(uid), node(device.ID()) {
    // The engine's part of a cycle lies between its input and the tap.
    device.SetInput([this](SInt64 time, AudioBufferList& buffers) {
      auto* sample = static_cast<SInt16*>(buffers.buffers[0].data);
      for (UInt32 i = 0; i < buffers.buffers[0].dataByteSize / sizeof *sample; ++i) {
        sample[i] = input(time + i / 2, i % 2);
      }
      mRealTime.emplace();
    });
    SetHardwareValue(device.ID(), kDevice_AddOutputTap, mEndOfCycle);
  }
  ~SteppedNode() { SetHardwareValue(device.ID(), kDevice_RemoveOutputTap, mEndOfCycle); }

  OSStatus Start(AQIONodeClient& client, bool wait = false) {
    return device.StepUntilReturned([&] { return node.AddRunningClient(client, wait); });
  }
  void Stop(AQIONodeClient& client, bool awaitCycle = false) {
    device.StepUntilReturned([&] { node.RemoveRunningClient(client, awaitCycle); });
  }
  void Set(AQIONodeClient& client, UInt32 parameter, Float32 value, OSStatus expected = 0) {
    EXPECT_EQ(node.SetParameters(client, nullptr, 1, &parameter, &value), expected);
  }

  TestDevice& others = TestDevice::Default();  // so that nobody looks for a sound card
  Player::Signal input = TestDevice::InputSignal;
  TestDevice device;
  AQMEDevice node;

 private:
  std::optional<RealTime> mRealTime;
  const OutputTap mEndOfCycle{[](AudioDeviceID, const AudioTimeStamp*, const AudioBufferList*, const AudioTimeStamp*,
                                 AudioBufferList*, const AudioTimeStamp*, void* self) {
                                static_cast<SteppedNode*>(self)->mRealTime.reset();
                                return OSStatus{0};
                              },
                              this};
};
