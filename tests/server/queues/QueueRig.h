#pragma once

#include <gtest/gtest.h>

#include <array>
#include <mutex>
#include <thread>

#include "Quillon/QLString.h"
#include "Samples.h"
#include "server/engine/ClientTime.h"
#include "server/engine/DeviceTimeTracker.h"
#include "server/queues/IONodeFinder.h"
#include "server/queues/PlaybackQueue.h"
#include "server/queues/RecordingQueue.h"
#include "utility/HvHostTimeBase.h"

/// A node whose cycles the test runs. It keeps what it hears of its player, and gives its recorder counted samples.
class SteppedNode final : public AQIONode {
 public:
  static constexpr UInt32 kCycleFrames = 512;

  explicit SteppedNode(const HvStreamBasicDescription& format, bool isInput = false)
      : AQIONode(1), mFormat(format), mIsInput(isInput) {
    mDeviceSampleRate = format.sampleRate;
    mTracker.SetSampleRate(format.sampleRate);
  }

  /// One cycle. Silence where the client has no data.
  void Step() {
    const HvMutex::Locker cycle(mCycle);
    AudioTimeStamp time{};
    time.sampleTime = static_cast<Float64>(deviceTime);
    time.hostTime = HostTimeOf(deviceTime);
    time.rateScalar = 1;
    time.flags = kQueueTimeFlags;
    mTracker.AddDeviceTime(time, kCycleFrames);
    if (mRunning) {
      StepClientTime(*mRunning, kCycleFrames);
      mRunning->nodeTime.hostTime = time.hostTime;
      mIsInput ? Feed(*mRunning) : Pull(*mRunning);
      mRunning->wasServiced = true;
    } else {
      nextRecorded += static_cast<SInt32>(kCycleFrames * mFormat.channelsPerFrame);
    }
    deviceTime += kCycleFrames;
  }

  UInt64 HostTimeOf(SInt64 deviceSampleTime) const {
    return mStart + HvHostTimeBase::FromSeconds(static_cast<Float64>(deviceSampleTime) / mDeviceSampleRate);
  }

  std::atomic<SInt64> deviceTime{10000};
  Samples heard;            // by the player, interleaved; from the first cycle in which it was pulled
  UInt32 lastResult = 0;    // of the player
  SInt32 nextRecorded = 0;  // sample value, which goes on while nobody records
  bool mayFreewheel = true;
  OSStatus refusal = kNoError;  // of running clients
  std::array<std::atomic<Float32>, QueueParameters::kCount + 1> parameters{};
  UInt32 bitDepth = 16;

  UInt32 GetRealAudioDeviceID() const override { return 1; }
  QLStringRef CopyAudioDeviceUID() override { return QLStringCreateWithUTF8("stepped"); }
  UInt32 GetDeviceNumberChannels(bool) const override { return mFormat.channelsPerFrame; }
  UInt32 GetBitDepth(bool) const override { return bitDepth; }
  void SetBitDepth(bool, UInt32 bits) override { bitDepth = bits; }
  bool FreewheelingDisabled() override { return !mayFreewheel; }
  bool CanDo(bool input) const override { return input == mIsInput; }

  OSStatus AddIOClient(AQIONodeClient& client) override {
    client.ioFormat = client.GetProposedIOFormat(mFormat, true);
    if (!client.isInput && client.ioFormat.channelsPerFrame != mFormat.channelsPerFrame) return kQueueError_NoDevice;
    client.ioFormat = mFormat;
    client.timestampGenerator.tracker = &mTracker;
    client.timestampGenerator.sampleRate = mFormat.sampleRate;
    client.isAdded = true;
    client.ApplyParameters(this);
    return kNoError;
  }
  void RemoveIOClient(AQIONodeClient& client) override {
    RemoveRunningClient(client, true);
    client.isAdded = false;
  }
  OSStatus AddRunningClient(AQIONodeClient& client, bool wait) override {
    if (refusal != kNoError) return refusal;
    const HvMutex::Locker cycle(mCycle);
    ResetClientTime(client);
    mRunning = &client;
    client.isRunning = true;
    if (wait) Step();
    return kNoError;
  }
  void RemoveRunningClient(AQIONodeClient& client, bool) override {
    const HvMutex::Locker cycle(mCycle);  // afterwards no cycle is at work on the client
    mRunning = nullptr;
    client.isRunning = false;
  }
  bool AwaitIOCycle(bool) override {
    Step();
    return true;
  }
  void StopFreewheeling() override {}
  OSStatus SilenceOutput(int, UInt32) override { return kNoError; }
  void RestartIOFollowingRouteChange() override {}

  OSStatus SetParameters(AQIONodeClient&, const XAudioTimeStamp*, int count, const UInt32* ids,
                         const Float32* values) override {
    for (int i = 0; i < count; ++i) parameters[ids[i]] = values[i];
    return kNoError;
  }
  OSStatus ClearScheduledParameters(AQIONodeClient&) override { return kNoError; }
  OSStatus GetParameters(AQIONodeClient&, int, const UInt32*, Float32*) override { return kUnimplementedError; }
  bool IsOwnerOfAudioObject(UInt32) override { return false; }
  OSStatus SetAudioObjectProperty(UInt32, const AudioObjectPropertyAddress&, UInt32, const void*, UInt32,
                                  const void*) override {
    return kUnimplementedError;
  }
  OSStatus GetAudioObjectProperty(UInt32, const AudioObjectPropertyAddress&, UInt32, const void*, UInt32&,
                                  void*) override {
    return kUnimplementedError;
  }
  OSStatus GetAudioObjectPropertySize(UInt32, const AudioObjectPropertyAddress&, UInt32, const void*,
                                      UInt32&) override {
    return kUnimplementedError;
  }

  OSStatus DeviceGetCurrentTime(AudioTimeStamp& outTime) override {
    outTime = {};
    outTime.sampleTime = static_cast<Float64>(deviceTime - kCycleFrames);
    outTime.hostTime = HostTimeOf(deviceTime - kCycleFrames);
    outTime.flags = kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
    return kNoError;
  }
  OSStatus DeviceTranslateTime(const AudioTimeStamp& time, AudioTimeStamp& ioTime) override {
    if (time.flags & kAudioTimeStamp_SampleTimeValid) {
      ioTime.hostTime = HostTimeOf(static_cast<SInt64>(time.sampleTime));
      ioTime.sampleTime = time.sampleTime;
    } else {
      ioTime.sampleTime = HvHostTimeBase::ToSeconds(time.hostTime - mStart) * mDeviceSampleRate;
    }
    return kNoError;
  }
  OSStatus DeviceGetNearestStartTime(AudioTimeStamp&, UInt32) override { return kNoError; }
  UInt32 GetIOCycleSizeFrames() override { return kCycleFrames; }
  UInt32 GetOutputLatencySamples() override { return kCycleFrames; }

 private:
  void Pull(AQIONodeClient& client) {
    Samples cycle(kCycleFrames * mFormat.channelsPerFrame);
    AudioBufferList list{1, {{mFormat.channelsPerFrame, static_cast<UInt32>(cycle.size() * 2), cycle.data()}}};
    SInt64 position = kNoSampleTime;
    lastResult = client.DequeueOutput(client.nodeTime, kCycleFrames, list, true, position);
    const auto* samples = static_cast<const SInt16*>(list.buffers[0].data);
    if (lastResult & kDequeue_NoData) {
      heard.resize(heard.size() + cycle.size());
    } else {
      heard.insert(heard.end(), samples, samples + cycle.size());
    }
  }

  void Feed(AQIONodeClient& client) {
    Samples cycle(kCycleFrames * mFormat.channelsPerFrame);
    for (SInt16& sample : cycle) sample = static_cast<SInt16>(nextRecorded++);
    const AudioBufferList list{1, {{mFormat.channelsPerFrame, static_cast<UInt32>(cycle.size() * 2), cycle.data()}}};
    client.EnqueueInput(client.nodeTime, kCycleFrames, list);
  }

  const HvStreamBasicDescription mFormat;
  const bool mIsInput;
  const UInt64 mStart = HvHostTimeBase::GetCurrentTime();
  DeviceTimeTracker mTracker;
  HvMutex mCycle;  // held during each cycle
  AQIONodeClient* mRunning = nullptr;
};

/// Keeps one queue as the media server does, and writes down what it tells its client.
class TestKeeper final : public AudioQueueKeeper {
 public:
  struct Recorded {
    UInt32 buffer;
    UInt32 byteSize;
    XAudioTimeStamp start;
    std::vector<AudioStreamPacketDescription> descriptions;
    UInt32 packets;
  };

  SInt32 ClientProcess() const override { return getpid(); }
  uid_t ClientUser() const override { return getuid(); }
  std::shared_ptr<ClientAllowance> ClientMemory() const override { return mMemory; }

  void OutputBufferDone(UInt32 id) override {
    Note([&] { mPlayed.push_back(id); });
  }
  void InputBufferDone(UInt32 id, UInt32 byteSize, const XAudioTimeStamp& start, UInt32 packets,
                       std::span<const AudioStreamPacketDescription> descriptions) override {
    Note([&] { mRecorded.push_back({id, byteSize, start, {descriptions.begin(), descriptions.end()}, packets}); });
  }
  void PropertyChanged(UInt32 id) override {
    Note([&] { mChanges.push_back(id); });
  }
  void Disposed() override { isDisposed = true; }

  bool StopNow(AudioQueueObject& queue) override {
    return TryLocked([&] {
      if (queue.Stop(true) == AudioQueueObject::kStopped) queue.PropertyChanged(kQueueProperty_IsRunning);
    });
  }
  bool DisposeNow(AudioQueueObject& queue) override {
    return TryLocked([&] { queue.Dispose(); });
  }
  void RunLater(Float64, Work work) override {
    Note([&] { later.push_back(std::move(work)); });
  }

  std::vector<UInt32> Played() { return Read(mPlayed); }
  std::vector<Recorded> RecordedBuffers() { return Read(mRecorded); }
  std::vector<UInt32> Changes() { return Read(mChanges); }

  static constexpr UInt64 kMemory = 1 << 30;

  HvMutex lock;
  std::atomic<bool> isDisposed{false};
  std::vector<Work> later;

 private:
  template <class Function>
  bool TryLocked(Function&& function) {
    const HvMutex::Tryer tryer(lock);
    if (tryer.HasLock()) function();
    return tryer.HasLock();
  }
  template <class Function>
  void Note(Function&& function) {
    const std::lock_guard guard(mNotes);
    function();
  }
  template <class T>
  T Read(const T& notes) {
    const std::lock_guard guard(mNotes);
    return notes;
  }

  const std::shared_ptr<ClientAllowance> mMemory = std::make_shared<ClientAllowance>(kMemory);
  std::mutex mNotes;
  std::vector<UInt32> mPlayed;
  std::vector<Recorded> mRecorded;
  std::vector<UInt32> mChanges;
};

constexpr UInt32 kCycle = SteppedNode::kCycleFrames;

/// A queue on a stepped node.
class QueueRig {
 public:
  explicit QueueRig(const HvStreamBasicDescription& format, bool isInput = false,
                    const HvStreamBasicDescription& nodeFormat = Int16())
      : node(std::make_shared<SteppedNode>(nodeFormat, isInput)), keeper(std::make_shared<TestKeeper>()) {
    mDevices = IONodeFinder::Use([this](const IONodeRequest&) { return node; });
    if (isInput) {
      queue = std::make_shared<RecordingQueue>(keeper, format, 0);
    } else {
      queue = std::make_shared<PlaybackQueue>(keeper, format, 0);
    }
    queue->AddPropertyListener(kQueueProperty_IsRunning);
    queue->AddPropertyListener(kQueueProperty_ConverterError);
  }
  ~QueueRig() {
    if (queue) {
      const HvMutex::Locker locker(keeper->lock);
      queue->Dispose();
    }
    IONodeFinder::Use(std::move(mDevices));
  }

  /// As the server calls: with the queue's lock.
  template <class Function>
  auto Call(Function&& function) {
    const HvMutex::Locker locker(keeper->lock);
    return function(*queue);
  }

  UInt32 Enqueue(const void* data, UInt32 size, AudioQueueObject::Enqueueing what = {}) {
    return Call([&](AudioQueueObject& object) {
      AQBuffer& buffer = object.AllocateBuffer(size, 0);
      std::memcpy(buffer.data, data, size);
      what.byteSize = size;
      object.EnqueueBuffer(buffer, what);
      return buffer.id;
    });
  }
  UInt32 Enqueue(const Samples& samples, const AudioQueueObject::Enqueueing& what = {}) {
    return Enqueue(samples.data(), static_cast<UInt32>(samples.size() * 2), what);
  }

  void Start(const XAudioTimeStamp& time = {}) {
    Call([&](AudioQueueObject& object) { object.Start(time); });
  }
  /// Runs cycles; none before the queue has decoded what it can.
  void Step(UInt32 cycles) {
    for (UInt32 i = 0; i < cycles; ++i) {
      Call([](AudioQueueObject& object) { object.Playback().Prime(INT32_MAX); });
      node->Step();
    }
  }

  std::shared_ptr<SteppedNode> node;
  std::shared_ptr<TestKeeper> keeper;
  std::shared_ptr<AudioQueueObject> queue;

 private:
  IONodeFinder::Function mDevices;
};
