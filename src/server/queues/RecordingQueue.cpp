#include "server/queues/RecordingQueue.h"

#include <algorithm>

#include "Sonorix/AudioFormat.h"
#include "utility/HvHostTimeBase.h"
#include "utility/XLog.h"

RecordingQueue::RecordingQueue(std::shared_ptr<AudioQueueKeeper> keeper, const AudioStreamBasicDescription& format,
                               UInt32 flags)
    : AudioQueueObject(std::move(keeper), true, format, flags) {
  CompleteFormat();
}

/// Clients may leave out what the encoder decides.
void RecordingQueue::CompleteFormat() {
  UInt32 size = sizeof(AudioStreamBasicDescription);
  if (mDataFormat.IsPCM()) {
    ThrowIfError(AudioFormatGetProperty(kFormatProperty_FormatInfo, 0, nullptr, &size, &mDataFormat));
  }
  const HvStreamBasicDescription source(mDataFormat.sampleRate, HvStreamBasicDescription::kInt16,
                                        mDataFormat.channelsPerFrame, true);
  AudioConverterRef probe = nullptr;
  ThrowIfError(AudioConverterNew(&source, &mDataFormat, &probe));
  size = sizeof mMaximumPacketSize;
  AudioConverterGetProperty(probe, kConverterProperty_MaximumOutputPacketSize, &size, &mMaximumPacketSize);
  AudioStreamBasicDescription completed;
  size = sizeof completed;
  if (AudioConverterGetProperty(probe, kConverterProperty_DestinationFormat, &size, &completed) == kNoError) {
    mDataFormat = completed;
  }
  AudioConverterDispose(probe);
}

void RecordingQueue::PrintFormat(FILE* file) {
  AudioQueueObject::PrintFormat(file);
  std::fprintf(file, "    maximum output packet size: %u\n", mMaximumPacketSize);
}

// States

void RecordingQueue::StartAt(const XAudioTimeStamp& startTime) {
  const UInt64 now = HvHostTimeBase::GetCurrentTime();
  const QueueAction action = PrepareStart();
  if (action == QueueAction::kNothing) return;
  if (action == QueueAction::kStart) {
    const ConverterHold hold(*this);
    const IOHold io(*this);
    mEncoder.Restart();
    mBegins = true;
  }
  // A sample time means something only when the device runs.
  const bool isLater = HasSampleTime(startTime) && !HasHostTime(startTime);
  mStartHostTime = isLater ? kStartNotKnown : HasHostTime(startTime) ? startTime.hostTime : now;

  if (action == QueueAction::kResume) {
    EndPause(startTime, false);
  } else {
    BeginCycles();
    PropertyChanged(kQueueProperty_IsRunning);
  }
  if (!isLater) return;
  const XAudioTimeStamp there = OnDevice(AtSampleTime(startTime.sampleTime), kAudioTimeStamp_HostTimeValid);
  mStartHostTime = there.flags != 0 ? there.hostTime : now;
}

void RecordingQueue::Paused(bool) {
  const ConverterHold hold(*this);
  mEncoder.NotePause(mPausePosition);
}

void RecordingQueue::PrepareResume(bool) {
  const IOHold io(*this);
  mEncoder.Input().SkipGap();
  mBegins = true;
}

void RecordingQueue::ChangeIOFormat() {
  if (mEncoder.IsOpen()) {
    mEncoder.AdaptToIOFormat();
  } else {
    ThrowIfError(Node().RemoveAndReAddIOClient(*this));
  }
}

// Buffers

void RecordingQueue::MeasureBuffer(AQBuffer& buffer) {
  const UInt32 packetBytes = mDataFormat.bytesPerPacket != 0 ? mDataFormat.bytesPerPacket : mMaximumPacketSize;
  const UInt32 packets = packetBytes != 0 ? buffer.capacity / packetBytes : 0;
  if (packets == 0) Throw(kParameterError);
  const auto descriptions = static_cast<UInt32>(buffer.descriptions.size());
  buffer.packetCapacity = descriptions != 0 ? std::min(packets, descriptions) : packets;
  buffer.frameCapacity = mDataFormat.bytesPerFrame != 0 ? buffer.capacity / mDataFormat.bytesPerFrame
                                                        : mDataFormat.framesPerPacket * packets;
}

XAudioTimeStamp RecordingQueue::EnqueueBuffer(AQBuffer& buffer, const Enqueueing& what) {
  if (buffer.enqueueCount > 0) {
    XLog::Log(3, "AudioQueueEnqueueBuffer: invalid attempt to enqueue buffer %u a second time", buffer.id);
    Throw(kParameterError);
  }
  EnqueueCommand({.kind = AQCommand::kBuffer, .buffer = &buffer, .startTime = Sane(what.startTime)}, 0);
  if (mIsStarted) WakeConverter();
  return {.sampleTime = kNoSampleTime};
}

void RecordingQueue::HandBack(AQBuffer& buffer, const XAudioTimeStamp& time, UInt32 packets,
                              std::span<const AudioStreamPacketDescription> descriptions) {
  const UInt32 id = buffer.id;
  const UInt32 byteSize = buffer.byteSize;
  --buffer.enqueueCount;
  if (!mIsDisposing) mKeeper->InputBufferDone(id, byteSize, time, packets, descriptions);
}

// The I/O thread waits for nobody: what comes while somebody else changes the queue is lost.

bool RecordingQueue::EnqueueInput(const XAudioTimeStamp& nodeTime, UInt32 frames, const AudioBufferList& buffers) {
  const RenderGate::Pass pass(mRenderGate);
  if (pass != RenderGate::kOpen || !BeginCycle(nodeTime, frames) || !mEncoder.IsOpen()) return true;
  if (mIsStarted && !mIsPaused) StoreInput(nodeTime, frames, buffers);
  MeterCycle(frames, &buffers);
  if (mEncoder.NeedsStep(mWorkQueue.GetHeadFacts())) WakeConverter();
  return true;
}

void RecordingQueue::StoreInput(const XAudioTimeStamp& nodeTime, UInt32 frames, const AudioBufferList& buffers) {
  const UInt64 start = mStartHostTime;
  UInt32 skipped = start == kStartNotKnown ? frames : 0;
  if (skipped == 0 && HasHostTime(nodeTime) && nodeTime.hostTime < start) {
    const Float64 early = HvHostTimeBase::ToSeconds(start - nodeTime.hostTime) * ioFormat.sampleRate;
    skipped = static_cast<UInt32>(std::min<Float64>(early, frames));
  }
  // Queue time goes on with the first frame that is stored.
  if (mBegins) mClock.SetAnchor(nodeTime.sampleTime + skipped - mPausePosition);
  if (skipped == frames) return;
  mBegins = false;
  if (skipped != 0 && mMeters) mMeters->Reset();
  mEncoder.Input().StoreCycle(buffers, skipped, frames, nodeTime.sampleTime);
}
