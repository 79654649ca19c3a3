#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <thread>

#include "Samples.h"
#include "Sonorix/AudioQueue.h"
#include "Sonorix/AudioQueueServer.h"
#include "support/Files.h"
#include "support/Peer.h"
#include "support/TestDevice.h"
#include "utility/HvStreamBasicDescription.h"

inline Samples Part(const Samples& samples, size_t start, size_t count) {
  EXPECT_LE(start + count, samples.size());
  return {samples.begin() + start, samples.begin() + start + count};
}

/// From the first sound on.
inline Samples Sound(const Samples& heard) {
  const auto first = std::find_if(heard.begin(), heard.end(), [](SInt16 sample) { return sample != 0; });
  return {first, heard.end()};
}

/// The media server in this process, with a device that the test steps. Other processes find it.
class QueueServerRig : public testing::Test {
 protected:
  QueueServerRig() {
    setenv("SONORIX_RUNTIME_DIR", (mFolder / "run").c_str(), 1);
    device.Reset();
    EXPECT_EQ(AudioQueueServerInit(nullptr, nullptr), 0);
  }
  ~QueueServerRig() override {
    device.StepUntilReturned([] {
      AudioQueueServerTeardown();
      return 0;
    });
  }

  TestDevice& device = TestDevice::Default();

 private:
  const TemporaryFolder mFolder;
};

/// An application's playback queue.
class PlayerQueue {
 public:
  explicit PlayerQueue(const AudioStreamBasicDescription& format = Int16()) {
    EXPECT_EQ(AudioQueueNewOutput(&format, Played, this, nullptr, nullptr, 0, &ref), 0);
  }
  ~PlayerQueue() { AudioQueueDispose(ref, true); }

  AudioQueueBufferRef Enqueue(const Samples& samples) {
    AudioQueueBufferRef buffer = nullptr;
    EXPECT_EQ(AudioQueueAllocateBuffer(ref, samples.size() * 2, &buffer), 0);
    std::copy(samples.begin(), samples.end(), static_cast<SInt16*>(buffer->data));
    buffer->byteSize = buffer->capacity;
    EXPECT_EQ(AudioQueueEnqueueBuffer(ref, buffer, 0, nullptr), 0);
    return buffer;
  }
  std::vector<AudioQueueBufferRef> Returned() {
    const std::lock_guard lock(mLock);
    return mReturned;
  }
  template <class Value>
  Value Get(UInt32 property) {
    Value value{};
    UInt32 size = sizeof value;
    EXPECT_EQ(AudioQueueGetProperty(ref, property, &value, &size), 0);
    return value;
  }

  AudioQueueRef ref = nullptr;
  /// Called for each buffer that comes back.
  std::function<void(AudioQueueBufferRef)> then = [](AudioQueueBufferRef) {};

 private:
  static void Played(void* self, AudioQueueRef, AudioQueueBufferRef buffer) {
    auto& queue = *static_cast<PlayerQueue*>(self);
    {
      const std::lock_guard lock(queue.mLock);
      queue.mReturned.push_back(buffer);
    }
    queue.then(buffer);
  }

  std::mutex mLock;
  std::vector<AudioQueueBufferRef> mReturned;
};
