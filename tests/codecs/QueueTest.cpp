#include <gtest/gtest.h>

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <numeric>

#include "codecs/Media.h"
#include "support/Files.h"

namespace {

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

std::vector<SInt16> SamplesOf(const Bytes& bytes) {
  std::vector<SInt16> samples(bytes.size() / 2);
  std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
  return samples;
}

/// What a converter makes of all packets.
std::vector<SInt16> Decoded(const Media& media, const AudioStreamBasicDescription& pcm) {
  AudioConverterRef converter = NewDecoder(media, pcm);
  const AudioConverterPrimeInfo none = {0, 0};
  EXPECT_EQ(AudioConverterSetProperty(converter, kConverterProperty_PrimeInfo, sizeof none, &none), 0);
  const std::vector<SInt16> samples = SamplesOf(Decode(converter, media, pcm).runs[0]);
  AudioConverterDispose(converter);
  return samples;
}

/// Without a device queues are mixed in samples of more bits, and rounded afterwards.
void ExpectNear(const std::vector<SInt16>& heard, const std::vector<SInt16>& expected) {
  ASSERT_GE(heard.size(), expected.size());
  const auto isNear = [](int one, int other) { return std::abs(one - other) <= 1; };
  EXPECT_TRUE(std::equal(expected.begin(), expected.end(), heard.begin(), isNear));
}

/// Everything is enqueued, and the queue stops behind it.
struct Queue {
  explicit Queue(const Media& media) {
    EXPECT_EQ(AudioQueueNewOutput(&media.format, Played, this, nullptr, nullptr, 0, &ref), 0);
    if (!media.cookie.empty()) {
      EXPECT_EQ(AudioQueueSetProperty(ref, kQueueProperty_MagicCookie, media.cookie.data(), media.cookie.size()), 0);
    }
  }
  ~Queue() { EXPECT_EQ(AudioQueueDispose(ref, true), 0); }

  void Play(const Media& media) {
    for (size_t at = 0; at < media.packets.size(); at += 30, ++enqueued) {
      Enqueue(ref, &media.packets[at], std::min<size_t>(30, media.packets.size() - at));
    }
    ASSERT_EQ(AudioQueueStart(ref, nullptr), 0);
    ASSERT_EQ(AudioQueueStop(ref, false), 0);
  }
  bool IsRunning() const {
    UInt32 isRunning = 0, size = sizeof isRunning;
    EXPECT_EQ(AudioQueueGetProperty(ref, kQueueProperty_IsRunning, &isRunning, &size), 0);
    return isRunning;
  }
  /// So many samples or a few more, without a device.
  std::vector<SInt16> Render(size_t count, UInt32 channels) const {
    AudioQueueBufferRef output = nullptr;
    EXPECT_EQ(AudioQueueAllocateBuffer(ref, 2 * channels * 4096, &output), 0);
    std::vector<SInt16> heard;
    AudioTimeStamp time{};
    time.flags = kAudioTimeStamp_SampleTimeValid;
    while (heard.size() < count) {
      EXPECT_EQ(AudioQueueOfflineRender(ref, &time, output, 4096), 0);
      if (output->byteSize == 0) break;
      const auto* samples = static_cast<const SInt16*>(output->data);
      heard.insert(heard.end(), samples, samples + output->byteSize / 2);
      time.sampleTime += output->byteSize / 2 / channels;
    }
    return heard;
  }
  static void Played(void* self, AudioQueueRef, AudioQueueBufferRef) { ++static_cast<Queue*>(self)->returned; }

  AudioQueueRef ref = nullptr;
  int enqueued = 0;
  std::atomic<int> returned = 0;
};

class QueueOfMedia : public testing::Test {
 protected:
  QueueOfMedia() {
    static const TemporaryFolder folder;  // a process keeps its device
    sound = folder / "played.wav";
    setenv("SONORIX_RUNTIME_DIR", (folder / "run").c_str(), 1);
    setenv("SONORIX_DEVICE", ("file:" + sound).c_str(), 1);
    EXPECT_EQ(AudioQueueServerInit(nullptr, nullptr), 0);
  }

  std::string sound;
};

class QueueOfFiles : public QueueOfMedia, public testing::WithParamInterface<std::pair<const char*, const char*>> {
 protected:
  const Media media = MakeMedia(GetParam().first, GetParam().second, 40000);
  const AudioStreamBasicDescription pcm = LinearPCM(44100, 2, 16, false, true);
  const std::vector<SInt16> decoded = Decoded(media, pcm);
};

TEST_P(QueueOfFiles, PlaysWhatTheConverterDecodes) {
  {
    Queue queue(media);
    queue.Play(media);
    for (int i = 0; i < 1000 && queue.IsRunning(); ++i) usleep(10'000);
    EXPECT_EQ(queue.returned, queue.enqueued);
  }
  AudioQueueServerTeardown();
  const std::vector<SInt16> played = SamplesOf(ReadWholeFile(sound));
  EXPECT_NE(std::search(played.begin(), played.end(), decoded.begin(), decoded.end()), played.end());
}

TEST_P(QueueOfFiles, RendersWhatTheConverterDecodes) {
  {
    Queue queue(media);
    ASSERT_EQ(AudioQueueSetOfflineRenderFormat(queue.ref, &pcm, nullptr), 0);
    queue.Play(media);
    ExpectNear(queue.Render(decoded.size(), 2), decoded);
    EXPECT_EQ(queue.returned, queue.enqueued);
  }
  AudioQueueServerTeardown();
}

INSTANTIATE_TEST_SUITE_P(, QueueOfFiles,
                         testing::Values(std::pair{"aac ", "sound.m4a"}, std::pair{".mp3", "sound.mp3"}),
                         [](const auto& file) { return file.index == 0 ? "AAC" : "MP3"; });

/// Before its first packet nobody but the application knows the speakers of an AC-3 stream.
TEST_F(QueueOfMedia, PlaysSurroundSoundFromItsPlaces) {
  const Media media = MakeMedia("ac-3", "sound.ac3", 40000, 48000, 4,
                                "ffmpeg -v error -i in.wav -af 'pan=quad(side)|c0=c0|c1=c1|c2=c2|c3=c3' sound.ac3");
  const AudioStreamBasicDescription pcm = LinearPCM(48000, 4, 16, false, true);
  const AudioChannelLayout layout = {.layoutTag = 0x840004};  // L R Ls Rs
  {
    Queue queue(media);
    ASSERT_EQ(AudioQueueSetProperty(queue.ref, kQueueProperty_ChannelLayout, &layout, sizeof layout), 0);
    ASSERT_EQ(AudioQueueSetOfflineRenderFormat(queue.ref, &pcm, &layout), 0);
    queue.Play(media);
    const std::vector<SInt16> decoded = Decoded(media, pcm);
    ExpectNear(queue.Render(decoded.size(), 4), decoded);
  }
  AudioQueueServerTeardown();
}

}  // namespace
