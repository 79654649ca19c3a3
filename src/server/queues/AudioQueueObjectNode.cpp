#include <algorithm>

#include "Quillon/QLData.h"
#include "server/common/SessionCallbacks.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/MixerChannel.h"
#include "server/queues/AudioQueueObject.h"
#include "utility/XLog.h"

// How a queue meets its node, and what it does when the node's device changes.

namespace {

constexpr Float64 kUsualSampleRate = 44100;

/// The largest value of a field, or 0.
template <class Field>
auto Largest(const std::vector<AudioFormatListItem>& items, Field AudioStreamBasicDescription::*field) {
  Field largest = 0;
  for (const AudioFormatListItem& item : items) {
    const AudioStreamBasicDescription format = item.format;  // the items are packed
    largest = std::max(largest, format.*field);
  }
  return largest;
}

}  // namespace

const char* AudioQueueObject::UsualDevice() const {
  if (isInput) return AQIONodeSpecifier::kDefaultInput;
  return mFlags & kQueueFlag_SystemOutput ? AQIONodeSpecifier::kSystemOutput : AQIONodeSpecifier::kDefaultOutput;
}

IONodeConnection& AudioQueueObject::Connect() {
  if (mConnection) return *mConnection;
  const ConverterHold hold(*this);
  std::shared_ptr<AQIONode> node = mOfflineNode;
  if (!node) {
    IONodeRequest request;
    request.isInput = isInput;
    request.device = mIsOffline ? AQIONodeSpecifier::kOffline : mDevice;
    request.passesThrough = PassesThrough();
    if (mOfflineFormat) {
      request.offlineFormat = &mOfflineFormat->format;
      request.offlineLayout = &mOfflineFormat->layout;
    }
    node = IONodeFinder::Find(request);
  }
  if (!node) Throw(kQueueError_NoDevice);
  auto connection = std::make_unique<IONodeConnection>(*this, std::move(node));
  {
    const IOHold io(*this);
    mConnection = std::move(connection);
  }
  EnableProcessingFeatures();
  return *mConnection;
}

void AudioQueueObject::Disconnect() {
  if (!mConnection) return;
  const ConverterHold hold(*this);
  std::unique_ptr<IONodeConnection> connection;
  {
    const IOHold io(*this);
    connection = std::move(mConnection);
  }
}

void AudioQueueObject::EnableProcessingFeatures() {
  if (mWantsTimePitch) Node().SetProcessingFeatureEnabled(*this, kProcessor_TimePitch, true);
  if (mWantsEqualizer) Node().SetProcessingFeatureEnabled(*this, kProcessor_Equalizer, true);
}

void AudioQueueObject::ChooseCodec(OSType type) {
  mCodecOutputFormats.clear();
  const CodecWishes wishes = {mCodecPolicy, mPreferredManufacturer,
                              SessionCallbacks::PermitsHardwareCodecs(EffectiveProcess())};
  mCodecClass = ::ChooseCodec(type, mDataFormat.formatID, wishes);
  LearnCodecOutputFormats();
}

void AudioQueueObject::LearnCodecOutputFormats() {
  mCodecOutputFormats = GetCodecOutputFormats(mDataFormat, mMagicCookie, mCodecClass);
}

Float64 AudioQueueObject::SampleRate() {
  if (mDataFormat.sampleRate != 0) return mDataFormat.sampleRate;
  const Float64 rate = mConnection ? Node().GetDeviceSampleRate() : 0;
  return rate > 0 ? rate : kUsualSampleRate;
}

void AudioQueueObject::SetDecodedLayout(const HvAudioChannelLayout& layout) {
  if (mDecodedLayout == layout) return;  // a device that changes may be reading it
  mDecodedLayout = layout;
  ChooseIOLayout(ioFormat.channelsPerFrame);
}

void AudioQueueObject::ChooseIOLayout(UInt32 channels) {
  mIOLayout = mDecodedLayout.NumberChannels() == channels ? mDecodedLayout : mContentLayout;
  // The node mixes down without a layout.
  if (channels <= 2 && mDataFormat.channelsPerFrame >= 3) mIOLayout = HvAudioChannelLayout();
}

HvStreamBasicDescription AudioQueueObject::GetProposedIOFormat(const HvStreamBasicDescription& deviceFormat, bool) {
  HvStreamBasicDescription data = mDataFormat;
  if (data.sampleRate == 0) data.sampleRate = deviceFormat.sampleRate > 0 ? deviceFormat.sampleRate : kUsualSampleRate;
  if (isInput) return data;

  const bool isCompanded = data.formatID == kFormatID_ALaw || data.formatID == kFormatID_MuLaw;
  const auto& items = mCodecOutputFormats;
  UInt32 channels = data.channelsPerFrame;
  Float64 rate = data.sampleRate;
  if (!items.empty() && !isCompanded && !data.IsPCM()) {
    if (const UInt32 most = Largest(items, &AudioStreamBasicDescription::channelsPerFrame)) channels = most;
    if (const Float64 highest = Largest(items, &AudioStreamBasicDescription::sampleRate); highest > 0) rate = highest;
  }

  const auto decodesTo = [&](auto&& isSuch) {
    if (data.IsPCM()) return isSuch(data);
    return std::any_of(items.begin(), items.end(), [&](const AudioFormatListItem& item) {
      const HvStreamBasicDescription format = item.format;
      return format.IsPCM() && isSuch(format);
    });
  };
  using Description = HvStreamBasicDescription;
  Description proposed(rate, Description::kInt16, channels, true);
  if (deviceFormat.bitsPerChannel > 16 && !isCompanded) {
    if (decodesTo([](const Description& format) { return format.IsFloat(); })) {
      proposed = Description(rate, Description::kFloat32, channels, false);
    } else if (decodesTo([](const Description& format) { return format.bitsPerChannel > 16; })) {
      proposed = Description(rate, Description::kFixed824, channels, data.channelsPerFrame <= 2);
    }
  }
  ChooseIOLayout(channels);
  return proposed;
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
  if ((changes & (kHardwareChange_SampleRate | channels | format)) && mConnection) {
    const ConverterHold hold(*this);
    const IOHold io(*this);
    if (ConverterConnection* converter = Converter(); converter && isInput) {
      mEncoder.FlushPendingInput(*converter, false);
    }
    CatchStatus(0, 0, [this] {  // which is logged, and makes the converter anew when it is needed
      mConnection->ChangeIOFormat();
      return kNoError;
    });
  }
  if (changes & channels) PropertyChanged(kQueueProperty_DeviceChannels);
}

void AudioQueueObject::SystemDeviceChanged() {
  if (mFlags & kQueueFlag_SystemOutput) {
    mKeeper->RunLater(0, [](AudioQueueObject& queue) { queue.FollowSystemDevice(); });
  }
}

void AudioQueueObject::FollowSystemDevice() {
  if (!mConnection) return;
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
    mConnection->SetIONode(std::move(node));
    if (ConverterConnection* converter = Converter()) converter->AdaptToIOFormat();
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
