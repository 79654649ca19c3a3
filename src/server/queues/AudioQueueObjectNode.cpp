#include "server/engine/AQIONodeManager.h"
#include "server/engine/MixerChannel.h"
#include "server/queues/AudioQueueObject.h"
#include "server/queues/IONodeFinder.h"
#include "utility/XLog.h"

// How a queue meets its node, and what it does when the node's device changes.

namespace {

constexpr Float64 kUsualSampleRate = 44100;

}  // namespace

const char* AudioQueueObject::UsualDevice() const {
  if (isInput) return AQIONodeSpecifier::kDefaultInput;
  return mFlags & kQueueFlag_SystemOutput ? AQIONodeSpecifier::kSystemOutput : AQIONodeSpecifier::kDefaultOutput;
}

std::shared_ptr<AQIONode> AudioQueueObject::FindNode() {
  return IONodeFinder::Find({.isInput = isInput, .device = mDevice, .passesThrough = PassesThrough()});
}

AQIONode& AudioQueueObject::Connect() {
  if (mNode) return *mNode;
  const ConverterHold hold(*this);
  auto node = FindNode();
  if (!node) Throw(kQueueError_NoDevice);
  Join(std::move(node));
  EnableProcessingFeatures();
  return *mNode;
}

/// Throws when the node refuses the queue.
void AudioQueueObject::Join(std::shared_ptr<AQIONode> node) {
  if (!PassesThrough()) Converter().ChooseCodec();
  ThrowIfError(node->AddIOClient(*this));
  const Float64 dataRate = mDataFormat.sampleRate;
  const Float64 ioRate = ioFormat.sampleRate;
  if (dataRate != 0 && dataRate != ioRate && (ioRate == 0 || PassesThrough())) {
    XLog::Log(3, "AudioQueue content sample rate %g; I/O sample rate %g; internal logic error", dataRate, ioRate);
    node->RemoveIOClient(*this);
    Throw(kQueueError_SampleRateMismatch);
  }
  const IOHold io(*this);
  mNode = std::move(node);
}

void AudioQueueObject::Disconnect() {
  const ConverterHold hold(*this);
  CloseConverter();
  std::shared_ptr<AQIONode> node;
  {
    const IOHold io(*this);
    node = std::move(mNode);
  }
  if (node) node->RemoveIOClient(*this);
}

void AudioQueueObject::CloseConverter() {
  LeaveConverterThread();
  Converter().Close();
}

void AudioQueueObject::SetDevice(std::string device) {
  Disconnect();
  mIsPrimed = false;  // there was nothing to decode: the start will look again
  mDevice = device.empty() ? UsualDevice() : std::move(device);
}

void AudioQueueObject::SetContentLayout(const HvAudioChannelLayout& layout) {
  mContentLayout = layout;
  StopAndTell();
  Disconnect();
}

void AudioQueueObject::EnableProcessingFeatures() {
  if (wantsTimePitch) Node().SetProcessingFeatureEnabled(*this, kProcessor_TimePitch, true);
  if (wantsEqualizer) Node().SetProcessingFeatureEnabled(*this, kProcessor_Equalizer, true);
}

Float64 AudioQueueObject::SampleRate() {
  if (mDataFormat.sampleRate != 0) return mDataFormat.sampleRate;
  const Float64 rate = mNode ? mNode->GetDeviceSampleRate() : 0;
  return rate > 0 ? rate : kUsualSampleRate;
}

const HvStreamBasicDescription& AudioQueueObject::SettleDataFormat() {
  if (mDataFormat.sampleRate == 0) mDataFormat.sampleRate = Connect().GetDeviceSampleRate();
  return mDataFormat;
}

HvStreamBasicDescription AudioQueueObject::GetProposedIOFormat(const HvStreamBasicDescription& deviceFormat, bool) {
  HvStreamBasicDescription data = mDataFormat;
  if (data.sampleRate == 0) data.sampleRate = deviceFormat.sampleRate > 0 ? deviceFormat.sampleRate : kUsualSampleRate;
  return data;
}

void AudioQueueObject::HardwareFormatChanged(UInt32, UInt32 changes) {
  ++mPendingFormatChanges;  // silence until the queue has adapted
  mKeeper->RunLater(0, [changes](AudioQueueObject& queue) { queue.PerformHardwareFormatChanged(changes); });
}

void AudioQueueObject::PerformHardwareFormatChanged(UInt32 changes) {
  struct Done {
    ~Done() { --count; }
    std::atomic<UInt32>& count;
  };
  const Done done{mPendingFormatChanges};

  if (changes & kHardwareChange_SampleRate) PropertyChanged(kQueueProperty_DeviceSampleRate);
  const UInt32 channels = isInput ? kHardwareChange_InputChannels : kHardwareChange_OutputChannels;
  const UInt32 format = isInput ? kHardwareChange_InputFormat : kHardwareChange_OutputFormat;
  if ((changes & (kHardwareChange_SampleRate | channels | format)) && mNode) {
    const ConverterHold hold(*this);
    const IOHold io(*this);
    const OSStatus status = CatchStatus(kMemoryFullError, kConverterError_Unspecified, [this] {
      ChangeIOFormat();
      return kNoError;
    });
    if (status != kNoError) {
      XLog::Log(3, "IO_ChangeIOFormat: error %s", HvX4CCString(status).get());
      CloseConverter();  // it is made anew when it is needed
      SetConverterError(status);
    }
  }
  if (changes & channels) PropertyChanged(kQueueProperty_DeviceChannels);
}

void AudioQueueObject::SystemDeviceChanged() {
  if (mFlags & kQueueFlag_SystemOutput) {
    mKeeper->RunLater(0, [](AudioQueueObject& queue) { queue.FollowSystemDevice(); });
  }
}

void AudioQueueObject::FollowSystemDevice() {
  if (!mNode) return;
  const ConverterHold hold(*this);
  std::shared_ptr<AQIONode> node = IONodeFinder::Find({.isInput = isInput, .device = AQIONodeSpecifier::kSystemOutput});
  if (!node) {
    XLog::Log(3, "AudioQueueObject::FollowSystemDevice: there is no device for system sounds");
    return;
  }
  const bool wasRunning = isRunning;
  const bool isPlaying = ActionOf(QueueCall::kPause, State()) == QueueAction::kPause;
  if (isPlaying) HoldPosition();
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    const IOHold io(*this);
    std::exchange(mNode, nullptr)->RemoveIOClient(*this);
    Join(std::move(node));
    if (Converter().IsOpen()) Converter().AdaptToIOFormat();
    return kNoError;
  });
  if (status != kNoError) {
    Disconnect();
    return;
  }
  EnableProcessingFeatures();
  if (!wasRunning) return;
  const OSStatus running = CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    if (!isPlaying) return Node().AddRunningClient(*this, true);
    EndPause({}, true);  // the other device has a time of its own
    return kNoError;
  });
  if (running != kNoError) {
    XLog::Log(3, "AudioQueueObject::FollowSystemDevice: AddRunningClient failed (%s)", HvX4CCString(running).get());
  }
}
