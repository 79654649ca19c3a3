#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>

#include "codecs/Media.h"

namespace {

struct Queue {
  static void Played(void* self, AudioQueueRef, AudioQueueBufferRef) { ++static_cast<Queue*>(self)->returned; }
  AudioQueueRef ref = nullptr;
  int returned = 0;
};

/// Some packets one behind the other.
void Enqueue(AudioQueueRef queue, const Bytes* packets, size_t count) {
  const size_t size = std::accumulate(packets, packets + count, size_t{0},
                                      [](size_t sum, const Bytes& packet) { return sum + packet.size(); });
  AudioQueueBufferRef buffer = nullptr;
  ASSERT_EQ(AudioQueueAllocateBufferWithPacketDescriptions(queue, size, count, &buffer), 0);
  buffer->byteSize = 0;
  for (size_t i = 0; i < count; ++i) {
    std::copy(packets[i].begin(), packets[i].end(), static_cast<UInt8*>(buffer->data) + buffer->byteSize);
    buffer->packetDescriptions[i] = {buffer->byteSize, 0, static_cast<UInt32>(packets[i].size())};
    buffer->byteSize += packets[i].size();
  }
  ASSERT_EQ(AudioQueueEnqueueBuffer(queue, buffer, count, buffer->packetDescriptions), 0);
}

TEST(QueueOfFiles, PlaysWhatTheConverterDecodes) {
  ASSERT_EQ(AudioQueueServerInit(nullptr, nullptr), 0);
  struct Case {
    const char* formatID;
    const char* file;
  };
  for (const Case& one : {Case{"aac ", "sound.m4a"}, Case{".mp3", "sound.mp3"}}) {
    SCOPED_TRACE(one.formatID);
    const Media media = MakeMedia(one.formatID, one.file, 100000);
    const AudioStreamBasicDescription pcm = LinearPCM(44100, 2, 16, false, true);
    AudioConverterRef converter = NewDecoder(media, pcm);
    const AudioConverterPrimeInfo none = {0, 0};
    EXPECT_EQ(AudioConverterSetProperty(converter, kConverterProperty_PrimeInfo, sizeof none, &none), 0);
    const Bytes decoded = Decode(converter, media, pcm).runs[0];
    AudioConverterDispose(converter);
    std::vector<SInt16> expected(decoded.size() / 2);
    std::memcpy(expected.data(), decoded.data(), decoded.size());

    Queue queue;
    ASSERT_EQ(AudioQueueNewOutput(&media.format, Queue::Played, &queue, nullptr, nullptr, 0, &queue.ref), 0);
    if (!media.cookie.empty()) {
      EXPECT_EQ(AudioQueueSetProperty(queue.ref, kQueueProperty_MagicCookie, media.cookie.data(), media.cookie.size()),
                0);
    }
    ASSERT_EQ(AudioQueueSetOfflineRenderFormat(queue.ref, &pcm, nullptr), 0);
    int buffers = 0;
    for (size_t at = 0; at < media.packets.size(); at += 30, ++buffers) {
      Enqueue(queue.ref, &media.packets[at], std::min<size_t>(30, media.packets.size() - at));
    }
    ASSERT_EQ(AudioQueueStart(queue.ref, nullptr), 0);
    ASSERT_EQ(AudioQueueStop(queue.ref, false), 0);

    AudioQueueBufferRef output = nullptr;
    ASSERT_EQ(AudioQueueAllocateBuffer(queue.ref, 4 * 4096, &output), 0);
    std::vector<SInt16> heard;
    AudioTimeStamp time{};
    time.flags = kAudioTimeStamp_SampleTimeValid;
    while (heard.size() < expected.size()) {
      ASSERT_EQ(AudioQueueOfflineRender(queue.ref, &time, output, 4096), 0);
      ASSERT_NE(output->byteSize, 0u) << heard.size();
      const auto* samples = static_cast<const SInt16*>(output->data);
      heard.insert(heard.end(), samples, samples + output->byteSize / 2);
      time.sampleTime += output->byteSize / 4;
    }
    heard.resize(expected.size());
    // Without a device queues are mixed in samples of more bits, and rounded afterwards.
    const auto isNear = [](int one, int other) { return std::abs(one - other) <= 1; };
    EXPECT_TRUE(std::equal(heard.begin(), heard.end(), expected.begin(), isNear));
    EXPECT_EQ(queue.returned, buffers);
    EXPECT_EQ(AudioQueueDispose(queue.ref, true), 0);
  }
  AudioQueueServerTeardown();
}

}  // namespace
