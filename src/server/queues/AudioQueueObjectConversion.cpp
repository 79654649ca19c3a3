#include "server/queues/AudioQueueObject.h"

// What the converter thread does for a queue.

namespace {

/// A codec's stream cannot go on.
constexpr OSStatus kCodecError_Fatal = SONORIX_4CC("fatd");

}  // namespace

void AudioQueueObject::WakeConverter() {
  WantStep();
  if (mThread) mThread->Wake();
}

void AudioQueueObject::EndConverterHold() {
  mConverterResetMutex.Unlock();
  if (mMissedStep.exchange(false)) WakeConverter();
}

StepResult AudioQueueObject::RunConverter() {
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

  if (!Converter().IsOpen()) return StepResult::kIdle;
  RunningNotice due = kDue;
  if (mRunningNotice.compare_exchange_strong(due, kNotOwed)) PropertyChanged(kQueueProperty_IsRunning);
  Converter().TakeBackPlayed();
  if (mConverterError == kCodecError_Fatal) {
    return mKeeper->StopNow(*this) ? StepResult::kIdle : StepResult::kTryAgainSoon;
  }
  return CarryOutCommands();
}

StepResult AudioQueueObject::CarryOutCommands() {
  while (AQCommand* command = mWorkQueue.Head()) {
    switch (command->kind) {
      case AQCommand::kBuffer:
      case AQCommand::kSilence:
      case AQCommand::kFlush:
        if (const auto result = Converter().Convert(*command)) return *result;
        mWorkQueue.RemoveHead();
        PerformFlush();
        break;
      case AQCommand::kSetCookie:
      case AQCommand::kSetCodecPropertyData:
        Converter().SetCodecData(command->kind, command->data);
        mWorkQueue.RemoveHead();
        break;
      case AQCommand::kStop:
      case AQCommand::kDispose: {
        if (!Converter().HasPlayedOut()) return StepResult::kIdle;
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

void AudioQueueObject::ScheduleFlush() {
  mWorkQueue.Add({.kind = AQCommand::kFlush});
  if (isInput || mIsPrimed) WakeConverter();
}

void AudioQueueObject::PerformFlush() {
  const ConverterHold hold(*this);
  Converter().Flush();
  PropertyChanged(kQueueProperty_FlushDone);
}

void AudioQueueObject::SetCodecData(AQCommand::Kind kind, QLRef data, QLRef object) {
  if (kind == AQCommand::kSetCookie) {
    Converter().SetMagicCookie(data);
    if (!mNode) return;  // the codec will get it when it is made
  }
  const ConverterHold hold(*this);
  Connect();
  Converter().Open();
  if (mWorkQueue.IsEmpty()) {
    Converter().SetCodecData(kind, data);
    return;
  }
  AQCommand command{.kind = kind};
  command.data = std::move(data);
  command.object = std::move(object);
  mWorkQueue.Add(std::move(command));
}
