#include "platform/hardware/SoundCardDriver.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>
#include <utility>

#include "platform/threads/StartThread.h"

namespace {

constexpr UInt64 kSecond = 1'000'000'000;

/// Sound servers tell in steps what they have played.
constexpr UInt64 kShortestSleep = 500'000;

/// All cards have room for some cycles of this length.
constexpr UInt32 kMostFrames = 1024;
constexpr UInt32 kLeastFrames = 64;

constexpr Float32 kSilence[2 * kMostFrames] = {};

/// How much of the distance between the card's clock and our idea of it is believed in each cycle: its answers jump.
constexpr SInt64 kClockSmoothing = 16;

void SleepFor(UInt64 nanoseconds) {
  const timespec duration = TimespecOfHostTime(nanoseconds);
  clock_nanosleep(CLOCK_MONOTONIC, 0, &duration, nullptr);
}

DeviceSetup SetupOf(const SoundCardStream& card) {
  DeviceSetup setup = PlainSetup(card.Format());
  setup.leastCycleFrames = kLeastFrames;
  setup.mostCycleFrames = kMostFrames;
  setup.output.latencyCycles = SoundCardStream::kOutputCycles - 1;
  return setup;
}

}  // namespace

SoundCardDriver::SoundCardDriver(const std::string& name, const AlsaCalls& alsa)
    : SoundCardDriver(name, alsa, std::make_unique<SoundCardStream>(alsa, name, SND_PCM_STREAM_PLAYBACK, nullptr)) {}

SoundCardDriver::SoundCardDriver(const std::string& name, const AlsaCalls& alsa, std::unique_ptr<SoundCardStream> card)
    : HostPacedDriver(SetupOf(*card), Formats::kFixed),
      mName(name),
      mAlsa(alsa),
      mCard(std::move(card)),
      mInput(alsa, name, mCard->Format()) {
  mFinder = StartThread("sound card finder", [this] { FindCards(); });
}

SoundCardDriver::~SoundCardDriver() {
  mIsEnding = true;
  dispatch_semaphore_signal(mCardIsLost);
  mFinder.join();
  delete mLostCard.load();
  delete mFoundCard.load();
}

void SoundCardDriver::Begin(DeviceClock& clock, SInt64& position) {
  HostPacedDriver::Begin(clock, position);
  mIsPlaying = true;
  TakeFoundCard();
  if (mCard) Play();
}

void SoundCardDriver::End() {
  mIsPlaying = false;
  mInput.Open(0);
  if (mCard) mCard->Stop();
}

void SoundCardDriver::Adapt(const CyclePlan& plan) {
  mIsRecorded = plan.isRecorded;
  if (std::exchange(mFrames, plan.frames) != plan.frames && mIsPlaying && mCard) Play();
}

/// Begins anew with as much silence ahead as there is room: a sound server may take it all at once.
void SoundCardDriver::Play() {
  mCard->Stop();
  const UInt32 room = mCard->SetCycle(mFrames);
  if (room < mFrames || mCard->Prepare() < 0) return LoseCard();
  for (UInt32 filled = mFrames; filled <= room; filled += mFrames) mCard->Write(kSilence, mFrames);
  const SInt64 available = mCard->Available();
  if (available < 0) return LoseCard();  // the sound server behind it has ended
  mKeepsTime = available < room;
  mIsClockNew = true;
  mCard->Start();
}

void SoundCardDriver::LoseCard() {
  mLostCard = mCard.release();
  dispatch_semaphore_signal(mCardIsLost);
}

void SoundCardDriver::TakeFoundCard() {
  SoundCardStream* const card = mFoundCard ? mFoundCard.exchange(nullptr) : nullptr;
  if (card) mCard.reset(card);
}

void SoundCardDriver::FindCards() {
  const AudioStreamBasicDescription format = FirstSetup().output.streams[0];
  while (true) {
    dispatch_semaphore_wait(mCardIsLost);
    if (mIsEnding) return;
    delete mLostCard.exchange(nullptr);
    for (UInt64 pause = kSecond / 10;; pause = kSecond) {
      if (dispatch_semaphore_wait(mCardIsLost, pause)) return;  // only the end comes now
      try {
        mFoundCard = new SoundCardStream(mAlsa, mName, SND_PCM_STREAM_PLAYBACK, &format);
        break;
      } catch (const std::runtime_error&) {
        if (pause == kSecond) continue;
        std::fprintf(stderr, "Sonorix: nothing is heard until the sound card %s is back\n", mName.c_str());
      }
    }
  }
}

DeviceDriver::Waited SoundCardDriver::Wait(const CyclePlan& plan, DeviceClock& clock, SInt64& position) {
  if (!mCard) {
    TakeFoundCard();
    if (mCard) Play();
  }
  const UInt64 cycle = NanosecondsOf(mFrames / plan.sampleRate);
  UInt64 deadline = HostTimeAfter(cycle + kMostDelay);
  Waited result = Waited::kEnough;
  while (mCard && mKeepsTime) {
    const SInt64 available = mCard->Available();
    const UInt64 now = mach_absolute_time();
    const bool hasRunDry = available == -EPIPE;
    if (hasRunDry && result == Waited::kEnough) {
      position = std::max<SInt64>(position, std::llround(clock.SampleTime(now)));
      result = Waited::kTooLong;
      Play();
      deadline = HostTimeAfter(cycle + kMostDelay);
      continue;
    }
    if (hasRunDry || now > deadline) {
      mKeepsTime = false;  // it plays nothing, and time goes on without it
      break;
    }
    if (available < 0) {
      LoseCard();
      break;
    }
    if (available >= mFrames) {
      // What the card has played since it was full is what it could have heard of this cycle and later ones.
      const auto sampleTime = static_cast<Float64>(position + available);
      const UInt64 expected = clock.HostTime(sampleTime);
      const auto error = static_cast<SInt64>(now - expected);
      const SInt64 correction = std::exchange(mIsClockNew, false) ? error : error / kClockSmoothing;
      clock.Set(sampleTime, expected + static_cast<UInt64>(correction), plan.sampleRate);
      return result;
    }
    SleepFor(std::max(kShortestSleep, NanosecondsOf(static_cast<Float64>(mFrames - available) / plan.sampleRate)));
  }
  const Waited waited = HostPacedDriver::Wait(plan, clock, position);
  return result == Waited::kEnough ? waited : result;
}

void SoundCardDriver::Read(SInt64, AudioBufferList& input) {
  mInput.Open(mIsRecorded ? mFrames : 0);
  mInput.Read(input.buffers[0].data);
}

void SoundCardDriver::Write(SInt64, const AudioBufferList& output) {
  if (!mCard) return;
  const SInt64 written = mCard->Write(output.buffers[0].data, mFrames);
  if (written < 0 && written != -EPIPE && written != -EAGAIN) return LoseCard();
  if (mKeepsTime) return;
  if (written == -EPIPE) return Play();
  if (written > 0) mKeepsTime = mIsClockNew = mCard->Available() < mCard->Room();
}

void SoundCardDriver::Silence() {
  if (mCard) Play();
}
