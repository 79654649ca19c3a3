#include <numeric>

#include "QueueServerRig.h"
#include "Sonorix/AQOfflineMixer.h"
#include "support/ToyCodec.h"

namespace {

AudioTimeStamp At(Float64 sampleTime) {
  AudioTimeStamp time{};
  time.sampleTime = sampleTime;
  time.flags = kAudioTimeStamp_SampleTimeValid;
  return time;
}

/// Everything that a mixer gives, in 16-bit stereo, with so many frames asked for at a time.
Samples MixToTheEnd(AQOfflineMixerRef mixer, UInt32 frames = 1000) {
  Samples heard;
  UInt8 isAtEnd = false;
  for (int i = 0; i < 1000 && !isAtEnd; ++i) {
    Samples part(2 * frames);
    AudioBufferList list{1, {{2, static_cast<UInt32>(part.size() * 2), part.data()}}};
    UInt32 packets = 0;
    EXPECT_EQ(AQOfflineMixerRender(mixer, frames, &packets, &list, nullptr, &isAtEnd), 0);
    heard.insert(heard.end(), part.begin(), part.begin() + 2 * packets);
  }
  EXPECT_TRUE(isAtEnd);
  return heard;
}

TEST_F(QueueServerRig, RendersAQueueWithoutADevice) {
  PlayerQueue queue;
  const Samples samples = Noise(2 * 5000);
  const AudioStreamBasicDescription format = Int16();
  ASSERT_EQ(AudioQueueSetOfflineRenderFormat(queue.ref, &format, nullptr), 0);
  std::vector<AudioQueueBufferRef> buffers;
  for (size_t at = 0; at < samples.size(); at += 2000) buffers.push_back(queue.Enqueue(Part(samples, at, 2000)));
  ASSERT_EQ(AudioQueueStart(queue.ref, nullptr), 0);

  AudioQueueBufferRef output = nullptr;
  ASSERT_EQ(AudioQueueAllocateBuffer(queue.ref, 4 * 2048, &output), 0);
  Samples heard;
  const auto render = [&](int parts) {
    for (int i = 0; i < parts; ++i) {
      const AudioTimeStamp time = At(heard.size() / 2);
      ASSERT_EQ(AudioQueueOfflineRender(queue.ref, &time, output, 2048), 0);
      EXPECT_EQ(output->byteSize, 4u * 2048);
      const auto* rendered = static_cast<const SInt16*>(output->data);
      heard.insert(heard.end(), rendered, rendered + output->byteSize / 2);
    }
  };
  render(3);
  EXPECT_EQ(Part(heard, 0, samples.size()), samples);
  const size_t end = heard.size();
  buffers.push_back(queue.Enqueue(Part(samples, 0, 3000)));  // after silence
  render(2);
  EXPECT_EQ(Part(heard, end, 3000), Part(samples, 0, 3000));
  EXPECT_EQ(queue.Returned(), buffers);
  const AudioTimeStamp time = At(0);
  EXPECT_EQ(AudioQueueOfflineRender(queue.ref, &time, output, 2049), kParameterError);

  // And on the device again.
  ASSERT_EQ(AudioQueueSetOfflineRenderFormat(queue.ref, nullptr, nullptr), 0);
  EXPECT_EQ(AudioQueueOfflineRender(queue.ref, &time, output, 100), kQueueError_WrongRenderMode);
  queue.Enqueue(samples);
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(queue.ref, nullptr); }), 0);
  device.Step(15);
  EXPECT_EQ(Part(Sound(device.Output<SInt16>()), 0, samples.size()), samples);
}

TEST_F(QueueServerRig, RendersOnAfterAnInterruption) {
  PlayerQueue queue;
  const Samples samples = Noise(2 * 10000);
  const AudioStreamBasicDescription format = Int16();
  ASSERT_EQ(AudioQueueSetOfflineRenderFormat(queue.ref, &format, nullptr), 0);
  queue.Enqueue(samples);
  ASSERT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
  AudioQueueBufferRef output = nullptr;
  ASSERT_EQ(AudioQueueAllocateBuffer(queue.ref, 4 * 12000, &output), 0);
  AudioTimeStamp time = At(0);
  ASSERT_EQ(AudioQueueOfflineRender(queue.ref, &time, output, 2000), 0);
  for (const SInt32 command : {kInterruption_Begin, kInterruption_End}) {
    SonorixServerHandleInterruption(getpid(), command, nullptr);
  }
  time = At(2000);
  ASSERT_EQ(AudioQueueOfflineRender(queue.ref, &time, output, 12000), 0);
  const auto* const rendered = static_cast<const SInt16*>(output->data);
  const Samples sound = Sound({rendered, rendered + output->byteSize / 2});
  const Samples end = Part(samples, 2 * 5000, 2 * 5000);  // it glides in first
  EXPECT_NE(std::search(sound.begin(), sound.end(), end.begin(), end.end()), sound.end());
}

TEST_F(QueueServerRig, MixesQueuesWithoutADevice) {
  constexpr SInt64 kSecondStart = 10000;
  PlayerQueue first, second;
  const Samples one = Noise(2 * 20000, 1), other = Noise(2 * 15000, 2);
  const AudioStreamBasicDescription format = Int16();
  first.Enqueue(one);  // and is connected later
  AQOfflineMixerRef mixer = nullptr;
  ASSERT_EQ(AQOfflineMixerNew(&format, nullptr, 0, &mixer), 0);
  for (PlayerQueue* queue : {&first, &second}) {
    ASSERT_EQ(AQOfflineMixerConnectAudioQueue(mixer, queue->ref), 0);
    EXPECT_EQ(AQOfflineMixerConnectAudioQueue(mixer, queue->ref), kParameterError);
  }
  second.Enqueue(other);
  const AudioTimeStamp now = At(0), later = At(kSecondStart);
  ASSERT_EQ(AudioQueueStart(first.ref, &now), 0);
  ASSERT_EQ(AudioQueueStart(second.ref, &later), 0);
  for (PlayerQueue* queue : {&first, &second}) ASSERT_EQ(AudioQueueStop(queue->ref, false), 0);

  const Samples heard = MixToTheEnd(mixer);
  Samples expected(2 * (kSecondStart + 15000));
  for (size_t i = 0; i < expected.size(); ++i) {
    const size_t late = i - 2 * kSecondStart;
    const int sum = (i < one.size() ? one[i] : 0) + (late < other.size() ? other[late] : 0);
    expected[i] = static_cast<SInt16>(std::clamp(sum, -32768, 32767));
  }
  EXPECT_EQ(heard, expected);
  EXPECT_EQ(first.Returned().size(), 1u);
  EXPECT_EQ(second.Returned().size(), 1u);
  EXPECT_EQ(AQOfflineMixerDispose(mixer), 0);

  // The queues are free for their device.
  first.Enqueue(one);
  ASSERT_EQ(device.StepUntilReturned([&] { return AudioQueueStart(first.ref, nullptr); }), 0);
  device.Step(2);
  EXPECT_FALSE(Sound(device.Output<SInt16>()).empty());
}

TEST_F(QueueServerRig, StopsARenderAtTheLastFrame) {
  for (const Float64 rate : {44100, 48000, 22050}) {
    PlayerQueue queue;
    AudioStreamBasicDescription format = Int16();
    format.sampleRate = rate;
    ASSERT_EQ(AudioQueueSetOfflineRenderFormat(queue.ref, &format, nullptr), 0);
    queue.Enqueue(Samples(2 * 1300, 1000));
    ASSERT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
    ASSERT_EQ(AudioQueueStop(queue.ref, false), 0);
    AudioQueueBufferRef output = nullptr;
    ASSERT_EQ(AudioQueueAllocateBuffer(queue.ref, 4 * 512, &output), 0);
    UInt32 frames = 0;
    do {
      const AudioTimeStamp time = At(frames);
      ASSERT_EQ(AudioQueueOfflineRender(queue.ref, &time, output, 512), 0);
      frames += output->byteSize / 4;
    } while (output->byteSize == output->capacity);
    EXPECT_NEAR(frames, 1300 * rate / 44100, rate == 44100 ? 0 : 2) << rate;
    EXPECT_EQ(queue.Returned().size(), 1u);
    EXPECT_EQ(queue.Get<UInt32>(kQueueProperty_IsRunning), 0u);
  }
}

TEST_F(QueueServerRig, MixesQueuesToTheirLastFrames) {
  for (const Float64 rate : {44100, 48000, 22050}) {
    PlayerQueue longest, shorter, slow;
    AudioStreamBasicDescription format = Int16();
    format.sampleRate = rate;
    AQOfflineMixerRef mixer = nullptr;
    ASSERT_EQ(AQOfflineMixerNew(&format, nullptr, 0, &mixer), 0);
    for (PlayerQueue* queue : {&longest, &shorter, &slow}) {
      ASSERT_EQ(AQOfflineMixerConnectAudioQueue(mixer, queue->ref), 0);
    }
    const auto end = [](const PlayerQueue& queue) {
      EXPECT_EQ(AudioQueueEnqueueSilence(queue.ref, kQueueSilence_Frames | kQueueSilence_EndsTheStream, 0), 0);
    };
    longest.Enqueue(Samples(2 * 21000, 1000));
    shorter.Enqueue(Samples(2 * 7000, 2000));
    for (const PlayerQueue* queue : {&longest, &shorter}) end(*queue);
    slow.then = [&](AudioQueueBufferRef buffer) {  // has one buffer only
      slow.Returned().size() < 3 ? AudioQueueEnqueueBuffer(slow.ref, buffer, 0, nullptr) : (end(slow), 0);
    };
    slow.Enqueue(Samples(2 * 3000, 4000));
    for (const PlayerQueue* queue : {&longest, &shorter, &slow}) ASSERT_EQ(AudioQueueStart(queue->ref, nullptr), 0);

    const Samples heard = MixToTheEnd(mixer);
    EXPECT_NEAR(heard.size() / 2, 21000 * rate / 44100, rate == 44100 ? 0 : 2);
    const auto levelAt = [&](size_t frame) { return heard[2 * static_cast<size_t>(frame * rate / 44100)]; };
    EXPECT_NEAR(levelAt(6900), 7000, 2);
    EXPECT_NEAR(levelAt(8900), 5000, 2);
    EXPECT_NEAR(levelAt(20900), 1000, 2);
    EXPECT_EQ(longest.Returned().size(), 1u);
    EXPECT_EQ(shorter.Returned().size(), 1u);
    EXPECT_EQ(slow.Returned().size(), 3u);
    EXPECT_EQ(AQOfflineMixerDispose(mixer), 0);
  }
}

/// At the speed that was set before, and without a gap.
TEST_F(QueueServerRig, MixesAQueueWithItsTimePitch) {
  constexpr UInt32 kBuffers = 4, kRefills = 20, kBufferFrames = 4410;
  struct Case {
    UInt32 algorithm;
    Float32 rate;
    UInt32 isBypassed = 0;
  };
  for (const Case& one : {Case{kTimePitchAlgorithm_TimeDomain, 0.75}, Case{kTimePitchAlgorithm_LowQuality, 0.5},
                          Case{kTimePitchAlgorithm_LowQuality, 2}, Case{kTimePitchAlgorithm_TimeDomain, 2, 1}}) {
    SCOPED_TRACE(testing::Message() << one.rate << (one.isBypassed ? ", bypassed" : ""));
    PlayerQueue queue;
    for (const auto& [property, value] : {std::pair{kQueueProperty_EnableTimePitch, 1u},
                                          {kQueueProperty_TimePitchAlgorithm, one.algorithm},
                                          {kQueueProperty_TimePitchBypass, one.isBypassed}}) {
      ASSERT_EQ(AudioQueueSetProperty(queue.ref, property, &value, sizeof value), 0);
    }
    ASSERT_EQ(AudioQueueSetParameter(queue.ref, kQueueParameter_PlayRate, one.rate), 0);
    const AudioStreamBasicDescription format = Int16();
    AQOfflineMixerRef mixer = nullptr;
    ASSERT_EQ(AQOfflineMixerNew(&format, nullptr, 0, &mixer), 0);
    ASSERT_EQ(AQOfflineMixerConnectAudioQueue(mixer, queue.ref), 0);
    queue.then = [&](AudioQueueBufferRef buffer) {
      const size_t returned = queue.Returned().size();
      if (returned <= kRefills) AudioQueueEnqueueBuffer(queue.ref, buffer, 0, nullptr);
      if (returned == kRefills) AudioQueueStop(queue.ref, false);
    };
    for (UInt32 i = 0; i < kBuffers; ++i) queue.Enqueue(Samples(2 * kBufferFrames, 8000));
    ASSERT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
    const Samples heard = MixToTheEnd(mixer, 2 * kBuffers * kBufferFrames);  // more than there is at a time
    const double expected = 2 * (kBuffers + kRefills) * kBufferFrames / (one.isBypassed ? 1 : one.rate);
    EXPECT_NEAR(heard.size(), expected, 0.05 * expected);
    const auto isLoud = [](SInt16 sample) { return sample > 7000; };
    const auto first = std::ranges::find_if(heard, isLoud);
    const auto end = std::find_if(heard.rbegin(), heard.rend(), isLoud).base();
    EXPECT_NEAR(end - first, expected, 0.03 * expected);
    EXPECT_TRUE(std::all_of(first, end - 2 * kBufferFrames, isLoud));  // the very end fades
    EXPECT_EQ(AQOfflineMixerDispose(mixer), 0);
  }
}

/// The encoder gives some packets only when nothing more comes.
TEST_F(QueueServerRig, EndsAMixAfterTheEncodersLastPacket) {
  ToyCodec::Prepare();
  constexpr UInt32 kFrames = 1000;
  constexpr UInt32 kPackets = (ToyCodec::kLeadingFrames + kFrames - 1) / ToyCodec::kPacketFrames + 1;
  const AudioStreamBasicDescription format = ToyCodec::Format(44100, 2);
  for (const UInt32 atOnce : {1, 3, 200}) {
    PlayerQueue queue;
    AQOfflineMixerRef mixer = nullptr;
    ASSERT_EQ(AQOfflineMixerNew(&format, nullptr, 0, &mixer), 0);
    ASSERT_EQ(AQOfflineMixerConnectAudioQueue(mixer, queue.ref), 0);
    queue.Enqueue(Noise(2 * kFrames));
    ASSERT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
    ASSERT_EQ(AudioQueueStop(queue.ref, false), 0);
    UInt32 count = 0;
    UInt8 isAtEnd = false;
    for (int i = 0; i < 200 && !isAtEnd; ++i) {
      std::vector<UInt8> data(1000);  // has no room for 200
      std::vector<AudioStreamPacketDescription> descriptions(atOnce);
      AudioBufferList list{1, {{2, static_cast<UInt32>(data.size()), data.data()}}};
      UInt32 packets = 0;
      ASSERT_EQ(AQOfflineMixerRender(mixer, atOnce, &packets, &list, descriptions.data(), &isAtEnd), 0);
      count += packets;
    }
    EXPECT_TRUE(isAtEnd);
    EXPECT_EQ(count, kPackets);
    EXPECT_EQ(AQOfflineMixerDispose(mixer), 0);
  }
}

/// The buffers that were played before come back with the next render.
TEST_F(QueueServerRig, LosesNoBufferWhenARenderFails) {
  ToyCodec::Prepare();
  ToyCodec::sWishes.failure = kCodecError_BadData;
  PlayerQueue first, damaged(ToyCodec::Format(44100, 2));
  const AudioStreamBasicDescription format = Int16();
  AQOfflineMixerRef mixer = nullptr;
  ASSERT_EQ(AQOfflineMixerNew(&format, nullptr, 0, &mixer), 0);
  for (PlayerQueue* queue : {&first, &damaged}) ASSERT_EQ(AQOfflineMixerConnectAudioQueue(mixer, queue->ref), 0);
  for (int i = 0; i < 3; ++i) first.Enqueue(Noise(2 * 500));
  AudioQueueBufferRef buffer = nullptr;
  ASSERT_EQ(AudioQueueAllocateBuffer(damaged.ref, 100, &buffer), 0);
  buffer->byteSize = 100;
  const AudioStreamPacketDescription packet = {0, 0, 100};
  ASSERT_EQ(AudioQueueEnqueueBuffer(damaged.ref, buffer, 1, &packet), 0);
  const AudioTimeStamp now = At(0), later = At(1024);
  ASSERT_EQ(AudioQueueStart(first.ref, &now), 0);
  ASSERT_EQ(AudioQueueStart(damaged.ref, &later), 0);

  Samples part(2 * 1400);
  AudioBufferList list{1, {{2, static_cast<UInt32>(part.size() * 2), part.data()}}};
  EXPECT_NE(AQOfflineMixerRender(mixer, 1400, nullptr, &list, nullptr, nullptr), 0);
  EXPECT_TRUE(first.Returned().empty());
  list.buffers[0].dataByteSize = 4 * 100;
  EXPECT_EQ(AQOfflineMixerRender(mixer, 100, nullptr, &list, nullptr, nullptr), 0);
  EXPECT_EQ(first.Returned().size(), 2u);
  EXPECT_EQ(AQOfflineMixerDispose(mixer), 0);
}

}  // namespace
