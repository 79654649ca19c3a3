#include "server/queues/PlaybackQueue.h"

#include <unistd.h>

#include <algorithm>

#include "platform/Saturate.h"
#include "server/common/MutedProcesses.h"
#include "server/engine/AQIONodeManager.h"
#include "server/queues/IONodeFinder.h"
#include "utility/HvHostTimeBase.h"
#include "utility/XLog.h"

namespace {

constexpr Float64 kUsualPrimeSeconds = 0.25;
constexpr Float64 kPrimeGraceSeconds = 0.5;
constexpr OSStatus kHardwareInUse = SONORIX_4CC("hwiu");
constexpr size_t kMostOfflineCompletions = 0x10000;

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

UInt32 CheckFrames(UInt64 frames) {
  if (frames > INT32_MAX) Throw(kParameterError);
  return static_cast<UInt32>(frames);
}

/// What is left to hear of a buffer.
UInt32 NetFrames(const AQCommand& command) {
  const UInt64 trimmed = UInt64{command.trimAtStart} + command.trimAtEnd;
  return trimmed > command.frames ? command.frames : command.frames - static_cast<UInt32>(trimmed);
}

}  // namespace

// States

bool PlaybackQueue::ScheduleDisposal() {
  if (!mIsStarted || mIsPaused || !mThread) return AudioQueueObject::ScheduleDisposal();
  try {
    mWorkQueue.Add({.kind = AQCommand::kFlush});
    mWorkQueue.Add({.kind = AQCommand::kDispose});
  } catch (...) {  // the client has no memory left for that
    return AudioQueueObject::ScheduleDisposal();
  }
  mIsDisposing = true;
  WakeConverter();
  return false;
}

UInt32 PlaybackQueue::Prime(UInt32 frames) {
  const UInt32 target = mIsOffline    ? INT32_MAX
                        : frames != 0 ? std::min<UInt32>(frames, INT32_MAX)
                                      : static_cast<UInt32>(SampleRate() * kUsualPrimeSeconds);
  try {
    AcquirePlayResources();
    mDecoder.ForgetBlock();  // there may be room by now
    mDecoder.wantedFrames = target;
    mIsPrimed = true;
    const Float64 seconds = std::min(target, mDecoder.decodeAhead.buffer) / SampleRate();
    const UInt64 end = HvHostTimeBase::GetCurrentTime() + HvHostTimeBase::FromSeconds(seconds + kPrimeGraceSeconds);
    for (;;) {
      const bool worked = mIsOffline && RunConverter() == StepResult::kMore;
      const AQCommand::Kind next = mWorkQueue.GetHeadFacts().kind;
      if (mDecoder.FramesDecoded() >= target || mDecoder.IsBlocked()) break;
      // Silence comes behind a flush.
      if (next != AQCommand::kBuffer && next != AQCommand::kSilence && next != AQCommand::kFlush) break;
      if (worked) continue;
      if (HvHostTimeBase::GetCurrentTime() > end) Throw(kQueueError_PrimeTimedOut);
      WakeConverter();
      usleep(1000);
    }
    // Damaged packets between good ones are passed over.
    if (mConverterError != kNoError && mDecoder.FramesDecoded() == 0) Throw(mConverterError);
  } catch (...) {
    const OSStatus status = StatusOfCurrentException(kMemoryFullError, -1);
    if (status != kHardwareInUse || mDecoder.FramesDecoded() != 0) {
      XLog::Log(3, "Prime failed (%s); will stop (%u/%llu frames)", HvX4CCString(status).get(), target,
                static_cast<unsigned long long>(mDecoder.FramesDecoded()));
    }
    mDecoder.wantedFrames = 0;
    StopAndTell();
    throw;
  }
  mDecoder.wantedFrames = 0;
  return static_cast<UInt32>(std::min<UInt64>(mDecoder.FramesDecoded(), UINT32_MAX));
}

void PlaybackQueue::StartAt(const XAudioTimeStamp& startTime) {
  if (!mIsPrimed) Prime(mDecoder.decodeAhead.buffer);
  const QueueAction action = PrepareStart();
  if (action == QueueAction::kResume) EndPause(startTime, false);
  if (action != QueueAction::kStart) return;

  mRunningNotice = kOwed;
  // What comes first later is to be heard when it comes.
  if (!mDecoder.HasBegun()) mExplicitStart.Reset({});
  Node().ResetProcessors(*this);
  ResetProcessMute();
  const bool changesRate = mIsOffline && Node().GetDeviceSampleRate() != SampleRate();
  {
    const IOHold io(*this);
    mDecoder.Player().Disable();
    mDecoder.Player().SetLongestSlip(changesRate ? kOfflineReadAhead : 0);
  }
  BeginCycles();
  const XAudioTimeStamp start = NodeTimeOfStart(startTime);
  const IOHold io(*this);
  mDecoder.Player().Start(start);
}

XAudioTimeStamp PlaybackQueue::NodeTimeOfStart(const XAudioTimeStamp& startTime) const {
  XAudioTimeStamp start = startTime;
  if (!HasSampleTime(start) && !HasHostTime(start)) start.flags = 0;
  // Without a device no cycle has told the node's time yet.
  if (HasSampleTime(start) && !mIsOffline) {
    start.sampleTime = timestampGenerator.DeviceTimeToIONodeTime(start.sampleTime, false);
  }
  return Sane(start);
}

SInt64 PlaybackQueue::FramesHeld() {
  if (!wantsTimePitch) return 0;
  const bool isUsual = bypassesTimePitch || GetParameter(kQueueParameter_PlayRate) == 1;
  if (isUsual || timePitchAlgorithm == kTimePitchAlgorithm_TimeDomain) return timestampGenerator.frameOffset;
  return SaturateTo<SInt64>(SampleRate() * kTimePitchSeconds);  // the other one counts them as no latency
}

SInt64 PlaybackQueue::FramesToRepeat() { return std::min(FramesHeld(), mDecoder.Player().FramesPlayedOfHead()); }

void PlaybackQueue::Paused(bool forInterruption) {
  if (forInterruption) return;
  if (Node().FreewheelingDisabled()) {
    Node().RemoveRunningClient(*this, true);
  } else if (pauseTimeout != 0) {
    mKeeper->RunLater(pauseTimeout / 1000.0, [pause = mPauses](AudioQueueObject& queue) {
      PlaybackQueue& paused = queue.Playback();
      if (paused.mPauses == pause) paused.StopFromPause();
    });
  }
}

void PlaybackQueue::PrepareResume(bool forInterruption) {
  if (!forInterruption) ResetFadeVolume();
  Node().ResetProcessors(*this);
  ResetProcessMute();
}

SInt64 PlaybackQueue::NextResumeTime() { return mClock.LastCycle() + 2 * SInt64{Node().GetIOCycleSizeFrames()}; }

void PlaybackQueue::Resume() { mDecoder.Player().Start(AtSampleTime(mClock.Anchor()), mPausePosition.load()); }

void PlaybackQueue::EnqueueStop() {
  EnqueueSilence(kQueueSilence_Frames | kQueueSilence_EndsTheStream, 0);
  AudioQueueObject::EnqueueStop();
}

AudioQueueObject::StopState PlaybackQueue::StopNow() {
  const StopState state = AudioQueueObject::StopNow();
  mExplicitStart.Reset(AtSampleTime(0));
  return state;
}

void PlaybackQueue::Empty() {
  AudioQueueObject::Empty();
  mExplicitStart.Reset({});
}

void PlaybackQueue::ResetProcessMute() {
  if (!mIsOffline) SetParameterNow(kQueueParameter_ProcessMute, MutedProcesses::Contains(EffectiveProcess()) ? 0 : 1);
}

void PlaybackQueue::ApplyParameters(AQIONode* node) {
  mParameters.ForEachSet([&](UInt32 id, Float32 value) { node->SetParameters(*this, nullptr, 1, &id, &value); });
}

// Buffers

AQCommand PlaybackQueue::MakeBufferCommand(AQBuffer& buffer, const Enqueueing& what) const {
  if (what.byteSize == 0) Throw(kQueueError_EmptyBuffer);
  if (what.byteSize > buffer.capacity || what.descriptionsInBuffer > buffer.descriptions.size()) Throw(kParameterError);

  AQCommand command{.kind = AQCommand::kBuffer, .buffer = &buffer, .startTime = Sane(what.startTime)};
  // The client can change its buffer at any time: descriptions are copied before they are checked.
  const UInt32 packetBytes = mDataFormat.bytesPerPacket;
  if (packetBytes == 0 || mDataFormat.framesPerPacket == 0) {
    const auto described =
        !what.descriptions.empty() ? what.descriptions : buffer.descriptions.first(what.descriptionsInBuffer);
    command.descriptions.assign(described.begin(), described.end());
  }
  UInt64 variableFrames = 0;
  for (const AudioStreamPacketDescription& packet : command.descriptions) {
    if (packet.startOffset < 0 || packet.startOffset > what.byteSize ||
        packet.dataByteSize > what.byteSize - packet.startOffset) {
      Throw(kParameterError);
    }
    variableFrames += packet.variableFramesInPacket;
  }
  command.packets =
      packetBytes != 0 && command.descriptions.empty() ? what.byteSize / packetBytes : command.descriptions.size();
  command.frames = CheckFrames(mDataFormat.framesPerPacket != 0 ? UInt64{mDataFormat.framesPerPacket} * command.packets
                                                                : variableFrames);

  // Negative numbers of frames become more than a buffer can have.
  command.trimAtStart = static_cast<UInt32>(what.trimAtStart);
  command.trimAtEnd = static_cast<UInt32>(what.trimAtEnd);
  command.parameterEvents.memory = {mKeeper->ClientMemory(), what.parameterEvents.size_bytes()};
  for (const AudioQueueParameterEvent& event : what.parameterEvents) {
    command.parameterEvents.values.push_back(
        {event.parameterID, QueueParameters::Check(event.parameterID, event.value)});
  }
  return command;
}

XAudioTimeStamp PlaybackQueue::EnqueueBuffer(AQBuffer& buffer, const Enqueueing& what) {
  if (mOfflineCompletions.size() >= kMostOfflineCompletions) Throw(kMemoryFullError);
  AQCommand command = MakeBufferCommand(buffer, what);
  const UInt32 netFrames = NetFrames(command);
  if (!mIsOffline && mDecoder.FramesDecoded() == 0 && mDecoder.IsOpen()) {
    const ConverterHold hold(*this);
    const IOHold io(*this);
    mDecoder.CheckChangeDecodeFormat();
  }

  NoteStart(command.startTime);
  XAudioTimeStamp actualStart = mExplicitStart.Next(mDataFormat.sampleRate);
  EnqueueCommand(std::move(command), what.byteSize);
  if (mIsPrimed) ConvertSoon();

  if (actualStart.flags == 0 && mIsStarted && !mIsPrimed) {
    // The buffer has been accepted: after a failure it comes back like the others.
    CatchStatus(0, 0, [&] {
      Prime(netFrames);
      return kNoError;
    });
    if (const auto start = mExplicitStart.Next(mDataFormat.sampleRate); HasSampleTime(start)) actualStart = start;
  }
  mExplicitStart.AddFrames(netFrames);
  CompleteTime(actualStart);
  return actualStart;
}

/// What is enqueued next is heard at that time, or behind the rest. When all has been played that is at once, or when
/// the pause ends.
void PlaybackQueue::NoteStart(const XAudioTimeStamp& given) {
  if (HasSampleTime(given) || HasHostTime(given)) {
    mExplicitStart.Set(given);
    return;
  }
  const SInt64 rendered = mDecoder.Player().EndOfLastRender();
  if (!mDecoder.HasBegun() || !mDecoder.HasRunDry() || rendered == kNoSampleTime) return;
  const SInt64 next = std::max<SInt64>(rendered, mPausePosition);
  if (mWorkQueue.IsEmpty()) {
    mExplicitStart.Set(AtSampleTime(next));
  } else {  // a flush, or what comes late
    mExplicitStart.Delay(next);
  }
}

/// Adds the host time to a queue time, or the other way round, while the queue runs.
void PlaybackQueue::CompleteTime(XAudioTimeStamp& time) {
  if (HasSampleTime(time) == HasHostTime(time) || mIsOffline || !mIsStarted || mIsPaused || !mClock.HasAnchor()) return;
  if (HasHostTime(time)) {
    const XAudioTimeStamp there = OnDevice(time, kAudioTimeStamp_SampleTimeValid);
    if (there.flags == 0) return;
    time.sampleTime = timestampGenerator.DeviceTimeToIONodeTime(there.sampleTime, false) - mClock.Anchor();
  } else {
    const XAudioTimeStamp complete = TimeAt(time.sampleTime);
    if (!HasHostTime(complete)) return;
    time.hostTime = complete.hostTime;
  }
  time.flags = kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
}

void PlaybackQueue::EnqueueSilence(UInt32 options, SInt64 value) {
  AQCommand silence{.kind = AQCommand::kSilence};
  silence.endsTheStream = options & kQueueSilence_EndsTheStream;
  if (options & kQueueSilence_Frames) {
    silence.frames = static_cast<UInt32>(std::clamp<SInt64>(value, 0, INT32_MAX));
  } else {
    silence.startTime = Sane(AtSampleTime(value));
  }
  NoteStart({});
  if (HasSampleTime(silence.startTime)) {
    const SInt64 rendered = mIsStarted ? mDecoder.Player().EndOfLastRender() : 0;
    mExplicitStart.Delay(std::max<SInt64>({silence.startTime.sampleTime, rendered, 0}));
  }
  mExplicitStart.AddFrames(silence.frames);
  mWorkQueue.Add({.kind = AQCommand::kFlush});
  mWorkQueue.Add(std::move(silence));
  WakeConverter();
}

void PlaybackQueue::HandBack(AQBuffer& buffer) {
  const UInt32 id = buffer.id;
  --buffer.enqueueCount;  // the client may free it as soon as he knows
  if (mIsDisposing) return;
  if (mIsOffline) {
    mOfflineCompletions.push_back(id);
  } else {
    mKeeper->OutputBufferDone(id);
  }
}

// Decoding

void PlaybackQueue::ConvertSoon() {
  if (mThread && mDecoder.PlaysPCMAsItIs()) {
    // Without anything to decode another thread would cost more than the work.
    StepResult result;
    const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
      do {
        result = RunConverter();
      } while (result == StepResult::kMore);
      return kNoError;
    });
    if (status == kNoError && result == StepResult::kIdle) return;
  }
  WakeConverter();
}

SInt64 PlaybackQueue::TimeOfFirstSlice() {
  SInt64 start = 0;
  if (mIsStarted) {
    const bool isPaused = mIsPaused;  // in this order: the position stands before the queue is paused
    start = std::max<SInt64>(mPausePosition, 0);
    // The time at which the queue starts or goes on may still be to come.
    if (!isPaused && mClock.HasAnchor()) start = std::max(start, NextResumeTime() - mClock.Anchor());
  }
  return mExplicitStart.Settle(start, mIsStarted);
}

// The node

std::shared_ptr<AQIONode> PlaybackQueue::FindNode() {
  if (!mIsOffline) return AudioQueueObject::FindNode();
  if (mOfflineNode) return mOfflineNode;
  return IONodeFinder::Find({.device = AQIONodeSpecifier::kOffline,
                             .passesThrough = PassesThrough(),
                             .offlineFormat = &mOfflineFormat->format,
                             .offlineLayout = &mOfflineFormat->layout});
}

void PlaybackQueue::ChangeIOFormat() {
  bool changed = true;
  if (!mIsOffline) {
    mDecoder.ChooseCodec();
    ThrowIfError(Node().RenegotiateIOFormat(*this, changed));
  }
  if (changed && mDecoder.IsOpen()) mDecoder.AdaptToIOFormat();
}

void PlaybackQueue::SetDecodedLayout(const HvAudioChannelLayout& layout) {
  if (mDecodedLayout == layout) return;  // a device that changes may be reading it
  mDecodedLayout = layout;
  ChooseIOLayout(ioFormat.channelsPerFrame);
}

void PlaybackQueue::ChooseIOLayout(UInt32 channels) {
  mIOLayout = mDecodedLayout.NumberChannels() == channels ? mDecodedLayout : ContentLayout();
  // The node mixes down without a layout.
  if (channels <= 2 && mDataFormat.channelsPerFrame >= 3) mIOLayout = HvAudioChannelLayout();
}

HvStreamBasicDescription PlaybackQueue::GetProposedIOFormat(const HvStreamBasicDescription& deviceFormat,
                                                            bool isValid) {
  const HvStreamBasicDescription data = AudioQueueObject::GetProposedIOFormat(deviceFormat, isValid);
  const bool isCompanded = data.formatID == kFormatID_ALaw || data.formatID == kFormatID_MuLaw;
  const auto& items = mDecoder.OutputFormats();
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

// The I/O thread waits for nobody: while somebody else changes the queue, the queue is silent.

UInt32 PlaybackQueue::DequeueOutput(const XAudioTimeStamp& nodeTime, UInt32 frames, AudioBufferList& buffers,
                                    bool handOverAllowed, SInt64& outSampleTime) {
  const RenderGate::Pass pass(mRenderGate);
  if (pass != RenderGate::kOpen || !BeginCycle(nodeTime, frames) || mIsPaused || !mDecoder.IsOpen()) {
    return kDequeue_NoData;
  }
  ScheduledSlicePlayer& player = mDecoder.Player();
  const UInt32 result = player.Render(nodeTime, frames, buffers, handOverAllowed && !mIsOffline, outSampleTime);
  MeterCycle(frames, result & kDequeue_NoData ? nullptr : &buffers);
  const bool hasNews = player.TakeBufferNotice() || mRunningNotice == kDue;
  if (hasNews || mDecoder.NeedsStep(mWorkQueue.GetHeadFacts().kind)) WakeConverter();
  return result;
}

void PlaybackQueue::StartTimeResolved(SInt64 nodeSampleTime) {
  mClock.SetAnchor(nodeSampleTime);
  RunningNotice owed = kOwed;
  mRunningNotice.compare_exchange_strong(owed, kDue);
}

void PlaybackQueue::SliceBegins(const ScheduledSlice& slice) {
  for (const AudioQueueParameterEvent& event : slice.parameterEvents.values) {
    if (QueueParameters::IsKnown(event.parameterID)) SetParameterNow(event.parameterID, event.value);
  }
}
