#include <algorithm>

#include "Quillon/QLData.h"
#include "server/queues/AudioQueueObject.h"

// What the converter thread does for a queue.

namespace {

/// A codec's stream cannot go on.
constexpr OSStatus kCodecError_Fatal = SONORIX_4CC("fatd");

}  // namespace

void AudioQueueObject::WakeConverter() {
  WantStep();
  const ConverterConnection* converter = Converter();
  if (converter && converter->thread) converter->thread->Wake();
}

void AudioQueueObject::ConvertSoon() {
  const ConverterConnection* converter = Converter();
  if (converter && converter->thread && converter->PlaysPCMAsItIs()) {
    // Without anything to decode another thread would cost more than the work.
    StepResult result;
    const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
      do {
        result = RunConverter(0);
      } while (result == StepResult::kMore);
      return kNoError;
    });
    if (status == kNoError && result == StepResult::kIdle) return;
  }
  WakeConverter();
}

void AudioQueueObject::EndConverterHold() {
  mConverterResetMutex.Unlock();
  if (mMissedStep.exchange(false)) WakeConverter();
}

AudioQueueObject::StepResult AudioQueueObject::RunConverter(UInt32 maxFrames) {
  mMissedStep = true;  // unless this step is made, whoever holds the mutex wakes the thread afterwards
  struct Step {
    explicit Step(AudioQueueObject& queue) : queue(queue), hasMutex(queue.mConverterResetMutex.Try(tookIt)) {}
    ~Step() {
      if (tookIt) queue.EndConverterHold();
    }
    AudioQueueObject& queue;
    bool tookIt = false;
    const bool hasMutex;
  } const step(*this);
  if (!step.hasMutex) return StepResult::kIdle;
  mMissedStep = false;

  ConverterConnection* converter = Converter();
  if (!converter) return StepResult::kIdle;
  RunningNotice due = kDue;
  if (mRunningNotice.compare_exchange_strong(due, kNotOwed)) PropertyChanged(kQueueProperty_IsRunning);
  TakeBackPlayed(*converter);
  if (mConverterError == kCodecError_Fatal) {
    return mKeeper->StopNow(*this) ? StepResult::kIdle : StepResult::kTryAgainSoon;
  }
  return CarryOutCommands(*converter, mPrimeRequest != 0 ? mPrimeRequest.load() : maxFrames);
}

AudioQueueObject::StepResult AudioQueueObject::CarryOutCommands(ConverterConnection& converter, UInt32 maxFrames) {
  while (AQCommand* command = mWorkQueue.Head()) {
    switch (command->kind) {
      case AQCommand::kBuffer:
      case AQCommand::kSilence:
        if (isInput) return mEncoder.Convert(converter, *command) ? StepResult::kMore : StepResult::kIdle;
        return DecodeStep(converter, *command, maxFrames);
      case AQCommand::kFlush:
        if (!isInput) {
          const auto result = mDecoder.Convert(converter, *command, maxFrames);
          if (result == QueueDecoder::kScheduled) return StepResult::kMore;
          if (result == QueueDecoder::kNoRoom) return StepResult::kIdle;
        }
        mWorkQueue.RemoveHead();
        PerformFlush();
        break;
      case AQCommand::kSetCookie:
      case AQCommand::kSetCodecPropertyData:
        ApplyCodecData(command->kind, command->data);
        mWorkQueue.RemoveHead();
        break;
      case AQCommand::kStop:
      case AQCommand::kDispose: {
        if (!HasPlayedOut(converter)) return StepResult::kIdle;
        // Both take everything out of the queue. Until somebody else has let go of its lock the command stays.
        const bool isDone = mIsDisposing ? mKeeper->DisposeNow(*this) : mKeeper->StopNow(*this);
        return isDone ? StepResult::kIdle : StepResult::kTryAgainSoon;
      }
      case AQCommand::kNull:
        mWorkQueue.RemoveHead();
        break;
    }
  }
  return StepResult::kIdle;
}

AudioQueueObject::StepResult AudioQueueObject::DecodeStep(ConverterConnection& converter, AQCommand& command,
                                                          UInt32 maxFrames) {
  switch (mDecoder.Convert(converter, command, maxFrames)) {
    case QueueDecoder::kScheduled:
    case QueueDecoder::kFinished:
      return StepResult::kMore;
    default:
      converter.PowerDown();
      return StepResult::kIdle;
  }
}

bool AudioQueueObject::HasPlayedOut(ConverterConnection& converter) {
  ScheduledSlicePlayer* player = converter.Player();
  if (!player) return true;
  const SInt64 rendered = player->EndOfLastRender();
  if (mIsOffline) return player->CurrentEndOfTimeline() <= (rendered == kNoSampleTime ? 0 : rendered);
  if (!player->HasRunDry()) return false;
  if (rendered == kNoSampleTime) return true;
  const Float64 deviceRate = Node().GetDeviceSampleRate();
  const Float64 ratio = deviceRate > 0 ? SampleRate() / deviceRate : 1;
  return rendered >= player->LastWrittenPosition() + static_cast<SInt64>(Node().GetOutputLatencySamples() * ratio);
}

void AudioQueueObject::PerformFlush() {
  const ConverterHold hold(*this);
  if (ConverterConnection* converter = Converter(); converter && converter->Codec()) converter->Codec()->Reset();
  mDecoder.Flush();
  PropertyChanged(kQueueProperty_FlushDone);
}

void AudioQueueObject::SetCodecData(AQCommand::Kind kind, QLRef data, QLRef object) {
  if (kind == AQCommand::kSetCookie) {
    mCookieMemory = {mKeeper->ClientMemory(), QLDataGetLength(data)};
    mMagicCookie = data;
    if (!mConnection) return;  // the codec will get it when it is made
  }
  const ConverterHold hold(*this);
  Connect().GetConverter();
  if (mWorkQueue.IsEmpty()) {
    ApplyCodecData(kind, data);
    return;
  }
  AQCommand command{.kind = kind};
  command.data = std::move(data);
  command.object = std::move(object);
  mWorkQueue.Add(std::move(command));
}

void AudioQueueObject::ApplyCodecData(AQCommand::Kind kind, QLDataRef data) {
  AQConverterOrCodec* codec = Converter()->Codec();
  if (!codec) return;
  const UInt8* bytes = QLDataGetBytePtr(data);
  auto size = static_cast<UInt32>(QLDataGetLength(data));
  UInt32 property = isInput ? kConverterProperty_EncoderCookie : kConverterProperty_DecoderCookie;
  if (kind == AQCommand::kSetCodecPropertyData) {
    if (size < sizeof property) return;
    std::memcpy(&property, bytes, sizeof property);
    bytes += sizeof property;
    size -= sizeof property;
  }
  codec->SetProperty(property, size, bytes);
  codec->Set(kConverterProperty_PrimeInfo, AudioConverterPrimeInfo{});
}

SInt64 AudioQueueObject::TimeOfFirstSlice() {
  const std::lock_guard lock(mExplicitStartLock);
  SInt64 start = 0;
  if (mIsStarted && HasSampleTime(mExplicitStart)) {
    start = mExplicitStart.sampleTime;
  } else if (mIsStarted && mClock.HasAnchor()) {
    start = mClock.LastCycle() - mClock.Anchor() + 2 * SInt64{Node().GetIOCycleSizeFrames()};
  }
  mExplicitStart = AtSampleTime(start);
  return start;
}

void AudioQueueObject::SetConverterError(OSStatus error) {
  OSStatus none = kNoError;
  if (mConverterError.compare_exchange_strong(none, error)) PropertyChanged(kQueueProperty_ConverterError);
}
