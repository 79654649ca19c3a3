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

}  // namespace

SoundCardDriver::Card::Card(const AlsaCalls& alsa, const std::string& name, const DeviceSetup* wanted)
    : output(alsa, name, SND_PCM_STREAM_PLAYBACK, wanted ? &wanted->output.streams[0] : nullptr) {
  try {
    // The directions of a device share their sample rate.
    const auto format = wanted ? wanted->input.streams[0] : output.Format();
    input = std::make_unique<SoundCardStream>(alsa, name, SND_PCM_STREAM_CAPTURE, &format);
  } catch (const std::runtime_error&) {
    // It only plays.
  }
}

void SoundCardDriver::Card::Stop() {
  output.Stop();
  if (input) input->Stop();
}

DeviceSetup SoundCardDriver::Card::Setup() const {
  DeviceSetup setup = PlainSetup(output.Format());
  setup.leastCycleFrames = kLeastFrames;
  setup.mostCycleFrames = kMostFrames;
  setup.output.latencyCycles = SoundCardStream::kOutputCycles - 1;
  return setup;
}

SoundCardDriver::SoundCardDriver(const std::string& name, const AlsaCalls& alsa)
    : SoundCardDriver(name, alsa, std::make_unique<Card>(alsa, name, nullptr)) {}

SoundCardDriver::SoundCardDriver(const std::string& name, const AlsaCalls& alsa, std::unique_ptr<Card> card)
    : HostPacedDriver(card->Setup(), Formats::kFixed), mName(name), mAlsa(alsa), mCard(std::move(card)) {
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
  if (mCard) mCard->Stop();
}

void SoundCardDriver::Adapt(const CyclePlan& plan) {
  if (std::exchange(mFrames, plan.frames) != plan.frames && mIsPlaying && mCard) Play();
}

/// Begins anew with as much silence ahead as there is room: a sound server may take it all at once.
void SoundCardDriver::Play() {
  mCard->Stop();
  SoundCardStream& output = mCard->output;
  const UInt32 room = output.SetCycle(mFrames);
  if (room < mFrames || output.Prepare() < 0) return LoseCard();
  for (UInt32 filled = mFrames; filled <= room; filled += mFrames) output.Write(kSilence, mFrames);
  mKeepsTime = output.Available() < room;
  mIsClockNew = true;
  output.Start();
  if (mCard->input) {
    mCard->input->SetCycle(mFrames);
    mCard->input->Prepare();
    mCard->input->Start();
  }
}

void SoundCardDriver::LoseCard() {
  mLostCard = mCard.release();
  dispatch_semaphore_signal(mCardIsLost);
}

void SoundCardDriver::TakeFoundCard() {
  Card* const card = mFoundCard ? mFoundCard.exchange(nullptr) : nullptr;
  if (card) mCard.reset(card);
}

void SoundCardDriver::FindCards() {
  const DeviceSetup setup = FirstSetup();
  while (true) {
    dispatch_semaphore_wait(mCardIsLost);
    if (mIsEnding) return;
    std::fprintf(stderr, "Sonorix: nothing is heard until the sound card %s is back\n", mName.c_str());
    delete mLostCard.exchange(nullptr);
    while (!mFoundCard) {
      if (dispatch_semaphore_wait(mCardIsLost, kSecond)) return;  // only the end comes now
      try {
        mFoundCard = new Card(mAlsa, mName, &setup);
      } catch (const std::runtime_error&) {
        // Not yet.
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
    const SInt64 available = mCard->output.Available();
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
  if (!mCard || !mCard->input) return;
  SoundCardStream& stream = *mCard->input;
  SInt64 available = stream.Available();
  if (available == -EPIPE) {
    stream.Prepare();
    stream.Start();
  }
  // What comes in pieces is heard when some cycles lie ready, and more of them after each gap. Where the input runs
  // faster than the output, what is too old is left out.
  constexpr UInt32 kMostReady = SoundCardStream::kInputCycles / 2;
  if (mIsHearing && available < mFrames) {
    mIsHearing = false;
    mReadyCycles = std::min(mReadyCycles + 1, kMostReady);
  }
  if (available >= SInt64{mReadyCycles} * mFrames) mIsHearing = true;
  if (!mIsHearing) return;
  void* const samples = input.buffers[0].data;
  const UInt32 mostCycles = std::min(mReadyCycles + 4, SoundCardStream::kInputCycles - 1);
  if (available > SInt64{mostCycles} * mFrames) {
    for (; available > SInt64{mReadyCycles} * mFrames; available -= mFrames) stream.Read(samples, mFrames);
  }
  stream.Read(samples, mFrames);
}

void SoundCardDriver::Write(SInt64, const AudioBufferList& output) {
  if (!mCard) return;
  const SInt64 written = mCard->output.Write(output.buffers[0].data, mFrames);
  if (written < 0 && written != -EPIPE && written != -EAGAIN) return LoseCard();
  if (mKeepsTime) return;
  if (written == -EPIPE) return Play();
  if (written > 0) mKeepsTime = mIsClockNew = mCard->output.Available() < mCard->output.Room();
}

void SoundCardDriver::Silence() {
  if (mCard) Play();
}
