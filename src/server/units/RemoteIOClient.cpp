#include "server/units/RemoteIOClient.h"

#include <algorithm>
#include <cstring>

#include "Sonorix/AudioQueue.h"
#include "platform/threads/HostClock.h"
#include "server/common/MutedProcesses.h"
#include "server/common/SessionCallbacks.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/HvListenerProxy.h"
#include "server/engine/VirtualAudioDevices.h"
#include "utility/FrameQueue.h"
#include "utility/XLog.h"

using namespace RemoteIO;
using RemoteIOCallbacks::IOFormatsChanged;

namespace {

constexpr EProcessorID kProcessor_Voice = FourCC("codc");

void SetParameter(AQIONode& node, AQIONodeClient& client, UInt32 id, Float32 value) {
  node.SetParameters(client, nullptr, 1, &id, &value);
}

/// Until when the cycle in progress waits for applications. They have most of it, all at the same time.
UInt64 EndOfWait(AQIONode& node) {
  constexpr Float64 kShare = 0.85;
  return node.GetIOCycleStart() + NanosecondsOf(kShare * node.GetIOCycleSizeFrames() / node.GetDeviceSampleRate());
}

}  // namespace

// A side

class RemoteIOClient::IONodeClient final : public AQIONodeClient {
 public:
  IONodeClient(RemoteIOClient& owner, bool isInput)
      : AQIONodeClient(static_cast<UInt32>(owner.GetProcessID()), isInput), mOwner(owner) {
    preparesOutput = !isInput;
  }

  /// Does nothing when there is no such device.
  void Connect(const HvStreamBasicDescription& format, UInt32 device) {
    mWish = format;
    AQIONodeManager& manager = AQIONodeManager::Instance();
    mNode = manager.FindAQIONode(isInput, device);
    if (!mNode) return;
    ThrowIfError(mNode->AddIOClient(*this));
    Fade(mFadeVolume, 0);
    CreateBuffer();
  }
  void Disconnect() {
    if (!mNode) return;
    mNode->RemoveIOClient(*this);
    AQIONodeManager::Instance().ReleaseAQIONode(std::exchange(mNode, nullptr));
  }
  /// Once the device has changed and while nothing runs. The side has lost its place when it fails.
  void Reconnect() {
    if (!mNode) return;
    OSStatus status = mNode->RemoveAndReAddIOClient(*this);
    if (status == kNoError) {
      status = CatchStatus(kMemoryFullError, -1, [&] {
        CreateBuffer();
        return kNoError;
      });
    }
    Fade(mFadeVolume, 0);
    if (status == kNoError) return;
    XLog::Log(3, "Error %s reconnecting RemoteIOClient", HvX4CCString(status).get());
    mNode->RemoveIOClient(*this);
  }

  void Start() {
    if (!isAdded) return;
    buffer.Clear();
    mWaiting.Clear();
    sequence = 0;
    ThrowIfError(mNode->AddRunningClient(*this, false));
  }
  void Stop() {
    // The mixer glides to silence, but not for somebody who has gone.
    if (mNode) mNode->RemoveRunningClient(*this, !mOwner.mHasEnded);
  }

  /// It stays like that wherever the side finds a place.
  void Fade(Float32 volume, Float32 seconds) {
    if (isInput || !mNode) return;
    mFadeVolume = volume;
    SetParameter(*mNode, *this, kQueueParameter_FadeRampTime, seconds);
    SetParameter(*mNode, *this, kQueueParameter_FadeVolume, volume);
  }

  /// Null when there is no device.
  AQIONode* Node() const { return mNode; }
  const HvStreamBasicDescription& Wish() const { return mWish; }

  SharedAudioBuffer buffer;
  std::atomic<bool> isBypassed{false};
  std::atomic<UInt32> sequence{0};  // of compressed input

 private:
  void CreateBuffer() {
    buffer.Create(isInput, mOwner.SerialNumber(), ioFormat, compressedInput, mOwner.GetUserID());
    mHasOwnRate = !isInput && ioFormat.sampleRate != mNode->GetDeviceSampleRate();
    if (mHasOwnRate) mWaiting.Allocate(ioFormat, 2 * SharedAudioBuffer::kMostFrames);
  }

  HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription& device, bool) override {
    if (!mOwner.mIsVoice) {
      const UInt32 channels = std::max(device.channelsPerFrame, mWish.channelsPerFrame);
      return {device.sampleRate, HvStreamBasicDescription::kInt16, channels, true};
    }
    HvStreamBasicDescription format = mWish;
    if (!(format.sampleRate > 0)) format.sampleRate = device.sampleRate;
    if (isInput) return format;
    return {format.sampleRate, HvStreamBasicDescription::kFloat32, 1, true};
  }
  const HvAudioChannelLayout& GetChannelLayout() const override { return mLayout; }
  UInt32 GetTopologyFlags() const override { return mOwner.mIsVoice ? UInt32{kTopology_VoiceProcessing} : 0; }
  void HardwareFormatChanged(UInt32, UInt32 changes) override {
    // The output's notice tells of both.
    if (changes != 0 && !(isInput && mOwner.mOutput->Node())) mOwner.HardwareFormatChanged();
  }
  void ApplyParameters(AQIONode* node) override {
    if (isInput) return;
    SetParameter(*node, *this, kQueueParameter_ProcessMute, MutedProcesses::Contains(mOwner.GetProcessID()) ? 0 : 1);
  }
  char* AQIONodeClientDescription(char* text, UInt32 size) const override {
    std::snprintf(text, size, "<RemoteIOClient@%p %s%s>", static_cast<const void*>(this), isInput ? "input" : "output",
                  mOwner.mIsVoice ? " voice" : "");
    return text;
  }

  // On the I/O thread.

  void PrepareOutput(const XAudioTimeStamp& time, UInt32 frames) override {
    // In the first cycle the application may still be starting.
    frames = std::min(frames, SharedAudioBuffer::kMostFrames);
    mPreparedFrames = wasServiced && mOwner.Ask(&time, frames) ? frames : 0;
  }
  UInt32 DequeueOutput(const XAudioTimeStamp&, UInt32 frames, AudioBufferList& buffers, bool handOverAllowed,
                       SInt64&) override {
    const UInt32 prepared = std::exchange(mPreparedFrames, 0);
    const bool hasSound = prepared != 0 && mOwner.AwaitSound() && !isBypassed;
    if (mHasOwnRate) {
      // Whoever converts the sound takes more or less than a cycle's frames, at once or in parts.
      if (hasSound) mWaiting.Append(buffer.GetBufferList(prepared), prepared);
      mWaiting.Take(buffers, frames);
      return 0;
    }
    if (!hasSound) return kDequeue_NoData;
    const AudioBufferList& given = buffer.GetBufferList(prepared);
    const UInt32 count = std::min(buffers.numberBuffers, given.numberBuffers);
    if (handOverAllowed && frames == prepared) {
      std::copy_n(given.buffers, count, buffers.buffers);
      return 0;
    }
    for (UInt32 i = 0; i < count; ++i) {
      const AudioBuffer& to = buffers.buffers[i];
      const UInt32 size = std::min(to.dataByteSize, given.buffers[i].dataByteSize);
      std::memcpy(to.data, given.buffers[i].data, size);
      std::memset(static_cast<UInt8*>(to.data) + size, 0, to.dataByteSize - size);
    }
    return 0;
  }
  bool EnqueueInput(const XAudioTimeStamp& time, UInt32 frames, const AudioBufferList& buffers) override {
    if (!mOwner.HasAnswered()) return true;
    // Between a change of the device and the unit's answer the memory has another format.
    if (!mOwner.mIsFormatPending && !isBypassed && buffer.Format().IsEqual(ioFormat, false)) {
      const AudioBufferList& taken = buffer.GetBufferList(frames);
      for (UInt32 i = 0; i < std::min(buffers.numberBuffers, taken.numberBuffers); ++i) {
        const AudioBuffer& from = buffers.buffers[i];
        std::memcpy(taken.buffers[i].data, from.data, std::min(from.dataByteSize, taken.buffers[i].dataByteSize));
      }
    }
    mOwner.PerformInput(time, std::min(frames, SharedAudioBuffer::kMostFrames));
    return true;
  }
  OSStatus PrepareEnqueueInput(UInt32*& outPacketCount, UInt32*& outDataSize, UInt32*& outMetadataSize,
                               AudioBufferList*& outBuffers, AudioStreamPacketDescription*& outDescriptions,
                               void*& outMetadata) override {
    if (!buffer.IsThere() || !buffer.IsCompressed()) return kParameterError;
    if (!mOwner.HasAnswered()) return kReceive_TimedOut;
    SharedAudioBuffer::CompressedCycle& cycle = buffer.Cycle();
    std::atomic_ref(cycle.sequence).store(++sequence);
    outPacketCount = &cycle.packets;
    outDataSize = &cycle.dataSize;
    outMetadataSize = &cycle.metadataSize;
    outBuffers = &buffer.GetBufferList(0);
    outDescriptions = buffer.PacketDescriptions();
    outMetadata = buffer.Metadata();
    return kNoError;
  }
  OSStatus PrepareEnqueueMetadata(UInt32*& outSize, void*& outMetadata) override {
    if (!mOwner.mIsVoice || !buffer.IsThere()) return kParameterError;
    if (!mOwner.HasAnswered()) return kReceive_TimedOut;
    outSize = buffer.MetadataSize();
    outMetadata = buffer.Metadata();
    return kNoError;
  }
  void EnqueueCompressedInput(const XAudioTimeStamp& time, int packets) override {
    mOwner.PerformInput(time, static_cast<UInt32>(std::max(packets, 0)));
  }

  RemoteIOClient& mOwner;
  HvStreamBasicDescription mWish;
  AQIONode* mNode = nullptr;
  Float32 mFadeVolume = 1;
  const HvAudioChannelLayout mLayout;
  bool mHasOwnRate = false;  // not the device's
  // The I/O thread's own.
  UInt32 mPreparedFrames = 0;  // that this cycle will give
  FrameQueue mWaiting;         // for whoever converts them
};

class RemoteIOClient::VoiceClient final : public AQMERouteMonitor {
 public:
  VoiceClient(RemoteIOClient& owner, AQIONode& node)
      : AQMERouteMonitor(*node.GetListenerProxy(), node.GetRealAudioDeviceID()), mOwner(owner) {
    const HvMutex::Locker lock(mProxy.Mutex());
    GetCurrentPorts();
  }

  void ActivePortsChanged() override { mOwner.ApplyVoiceParameters(Suppression()); }

 private:
  RemoteIOClient& mOwner;
};

// The record

RemoteIOClient::RemoteIOClient(mach_port_t callbackPort, const MessageSender& sender, UInt32 token, bool isVoice)
    : Client(callbackPort, sender),
      mToken(token),
      mIsVoice(isVoice),
      mPlayState(kClientPlayState_Stopped),
      mInput(std::make_unique<IONodeClient>(*this, true)),
      mOutput(std::make_unique<IONodeClient>(*this, false)) {}

RemoteIOClient::~RemoteIOClient() = default;

void RemoteIOClient::ConnectToDevice(UInt32 sides, const HvStreamBasicDescription& output,
                                     const HvStreamBasicDescription& input) {
  DisconnectFromDevice();
  mSides = sides;
  const UInt32 device = (sides & kRemoteIO_Output) != 0 ? kPseudoDevice_DefaultOutput : kPseudoDevice_DefaultInput;
  try {
    if (sides & kRemoteIO_Output) mOutput->Connect(output, device);
    if (sides & kRemoteIO_Input) mInput->Connect(input, device);
    AQIONode* const node = mInput->Node() ? mInput->Node() : mOutput->Node();
    if (!node) Throw(kUnitError_InvalidPropertyValue);
    if (mIsVoice) mVoiceClient = std::make_unique<VoiceClient>(*this, *node);
  } catch (...) {
    const OSStatus status = StatusOfCurrentException(kMemoryFullError, -1);
    XLog::Log(3, "Error %s initializing RemoteIOClient", HvX4CCString(status).get());
    DisconnectFromDevice();
    Throw(status);
  }
  mIsFormatPending = false;
}

void RemoteIOClient::DisconnectFromDevice() {
  mVoiceClient.reset();
  mInput->Disconnect();
  mOutput->Disconnect();
}

bool RemoteIOClient::NeedsToReconnect() const {
  return (mSides & kRemoteIO_Output && !mOutput->isAdded) || (mSides & kRemoteIO_Input && !mInput->isAdded);
}

IOFormats RemoteIOClient::GetIOFormats() const {
  IOFormats formats{};
  if (mOutput->Node()) formats.output = mOutput->ioFormat;
  if (mInput->Node()) formats.input = mInput->ioFormat;
  if (mInput->Node()) formats.compressedInput = mInput->compressedInput;
  return formats;
}

void RemoteIOClient::Start(mach_port_t ioPort) {
  Stop();
  mIOPort = PortReference(ioPort);
  mOutput->Fade(1, 0);
  Run();
}

void RemoteIOClient::Run() {
  mIsSuspended = false;
  mInputFrames = 0;
  try {
    if (mIsVoice && !mVoiceClient) {
      ConnectToDevice(mSides, mOutput->Wish(), mInput->Wish());
      AnnounceFormats(++mFormatSerial);
    }
    mOutput->Start();
    mInput->Start();
  } catch (...) {
    Stop();
    throw;
  }
}

void RemoteIOClient::Halt() {
  mOutput->Stop();
  mInput->Stop();
}

void RemoteIOClient::Stop() {
  mStopsSoon = false;
  Halt();
  mIsSuspended = false;
  mIOPort = {};
}

void RemoteIOClient::StopSoon() {
  mStopsSoon = true;
  dispatch_async(HvListenerProxy::GetSerialHighPriorityQueue(), [client = shared_from_this()] {
    const HvMutex::Locker lock(client->mMutex);
    if (client->mStopsSoon) client->Stop();  // else it has been started again
  });
}

void RemoteIOClient::End() {
  mHasEnded = true;
  Stop();
  DisconnectFromDevice();
  mOutput->buffer.Free();
  mInput->buffer.Free();
}

OSStatus RemoteIOClient::ReportState(UInt32 state) {
  const bool isStop = state == kClientPlayState_Stopped;
  if (GetProcessID() == getpid() || (isStop && mPlayState == state)) return kNoError;
  const OSStatus status = SessionCallbacks::SetClientPlayState(GetProcessID(), this, mSides, state);
  if (status == kNoError || isStop) mPlayState = state;
  return isStop ? OSStatus{kNoError} : status;
}

// Interruptions

bool RemoteIOClient::Suspend() {
  if (mIOPort == kNoPort || mIsSuspended) return false;
  Halt();
  if (mIsVoice) DisconnectFromDevice();
  mIsSuspended = true;
  return true;
}

void RemoteIOClient::Resume() {
  if (mIsSuspended) Run();
}

bool RemoteIOClient::Fade(Float32 volume, Float32 seconds) {
  if (!mOutput->isRunning) return false;
  mOutput->Fade(volume, seconds);
  return true;
}

void RemoteIOClient::SetMuted(bool mute) {
  if (AQIONode* const node = mOutput->Node()) SetParameter(*node, *mOutput, kQueueParameter_ProcessMute, mute ? 0 : 1);
}

// Changes of the device

/// The device's lock is held, which others take after this record's.
void RemoteIOClient::HardwareFormatChanged() {
  mIsFormatPending = true;
  dispatch_async(HvListenerProxy::GetSerialHighPriorityQueue(), [weak = weak_from_this(), serial = ++mFormatSerial] {
    const auto client = weak.lock();
    if (!client) return;
    const HvMutex::Locker lock(client->mMutex);
    if (client->mHasEnded) return;
    if (client->mHoldsFormatNotices) {
      client->mHeldSerial = serial;
    } else {
      client->AdaptToHardwareFormat(serial);
    }
  });
}

void RemoteIOClient::HoldFormatNotices(bool hold) {
  mHoldsFormatNotices = hold;
  if (const UInt32 serial = hold ? 0 : std::exchange(mHeldSerial, 0)) AdaptToHardwareFormat(serial);
}

void RemoteIOClient::AdaptToHardwareFormat(UInt32 serial) {
  const bool wasRunning[] = {mOutput->isRunning, mInput->isRunning};
  Halt();
  mIsFormatPending = true;
  mOutput->Reconnect();
  mInput->Reconnect();
  if (mVoiceClient) mVoiceClient->ActivePortsChanged();
  AnnounceFormats(serial);
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    if (wasRunning[0]) mOutput->Start();
    if (wasRunning[1]) mInput->Start();
    return kNoError;
  });
  if (status != kNoError) XLog::Log(3, "Error %s restarting RemoteIOClient", HvX4CCString(status).get());
}

/// A unit that has stopped to read hears of the change when it acknowledges an older one.
void RemoteIOClient::AnnounceFormats(UInt32 serial) {
  mIsFormatPending = true;
  const IOFormatsChanged::In notice = {mToken, serial, GetIOFormats()};
  mIsNoticeLost = SendCallback<IOFormatsChanged>(GetPort(), notice) != kNoError;
}

void RemoteIOClient::FormatChangeAcknowledged(UInt32 serial) {
  if (serial == mFormatSerial) {
    mIsFormatPending = false;
  } else if (mIsNoticeLost) {
    AnnounceFormats(mFormatSerial);
  }
}

// Controls

void RemoteIOClient::SetBypass(bool isInput, bool bypass) { (isInput ? mInput : mOutput)->isBypassed = bypass; }

void RemoteIOClient::SetVoiceParameter(UInt32 id, Float32 value) {
  if (!mIsVoice) return;
  if (id == kVoiceParameter_DuckOthers) {
    mVoiceParameters.ducksOthers = value != 0;
    if (mVoiceClient) mVoiceClient->ActivePortsChanged();
  } else if (mVoiceParameters.Keep(id, value) && mInput->Node()) {
    SetParameter(*mInput->Node(), *mInput, id, value);
  }
}

Float32 RemoteIOClient::GetVoiceParameter(UInt32 id) const {
  Float32 value = 0;
  if (mIsVoice && id == kVoiceParameter_GainControl && mInput->Node()) {
    mInput->Node()->GetParameters(*mInput, 1, &id, &value);
  }
  return value;
}

void RemoteIOClient::ApplyVoiceParameters(Float32 suppression) {
  if (AQIONode* const node = mOutput->Node()) {
    SetParameter(*node, *mOutput, kQueueParameter_Ducking, mVoiceParameters.ducksOthers ? suppression : 0);
  }
  if (AQIONode* const node = mInput->Node()) mVoiceParameters.ApplyTo(*node, *mInput);
}

OSStatus RemoteIOClient::AccessProcessorProperty(UInt32 id, bool set, UInt32& ioSize, void* ioData) {
  if (!mInput->Node()) Throw(kUnitError_NoConnection);
  return mInput->Node()->AccessProcessorProperty(*mInput, kProcessor_Voice, id, set, ioSize, ioData);
}

void RemoteIOClient::ChangeVADChannelCount(UInt32 channels) {
  constexpr UInt32 kChannels[] = {0x10000, 0x10001};
  if (channels > std::size(kChannels)) Throw(kParameterError);
  if (!mOutput->Node()) return;
  mOutput->Node()->SetAudioObjectProperty(0,
                                          {kDevice_EnabledInputChannels, kHardwareScope_Input, kHardwareElement_Whole},
                                          0, nullptr, channels * sizeof kChannels[0], kChannels);
}

// Cycles

void RemoteIOClient::PerformInput(const XAudioTimeStamp& time, UInt32 frames) {
  mInputTime = time;
  mInputFrames = frames;
  if (!mOutput->isRunning) Ask(nullptr, 0);  // else the output's call takes it along
}

bool RemoteIOClient::HasAnswered() {
  RemoteIOCallbacks::PerformIO::Out late;
  return !mCycle.IsPending() || mCycle.End(mCycleEnd, late) != kReceive_TimedOut;
}

bool RemoteIOClient::Ask(const XAudioTimeStamp* outputTime, UInt32 outputFrames) {
  const UInt32 inputFrames = std::exchange(mInputFrames, 0);
  if (!HasAnswered() || mIsFormatPending) return false;
  const RemoteIOCallbacks::PerformIO::In in = {.token = mToken,
                                               .inputFrames = inputFrames,
                                               .outputFrames = outputFrames,
                                               .inputTime = inputFrames != 0 ? mInputTime : ToXAudioTimeStamp(nullptr),
                                               .outputTime = outputTime ? *outputTime : ToXAudioTimeStamp(nullptr),
                                               .inputSequence = mInput->sequence};
  mCycleEnd = EndOfWait(*(outputTime ? mOutput : mInput)->Node());
  return mCycle.Begin(mIOPort, in) == kNoError;
}

bool RemoteIOClient::AwaitSound() {
  RemoteIOCallbacks::PerformIO::Out answer{};
  return mCycle.End(mCycleEnd, answer) == kNoError && answer.isSilent == 0;
}
