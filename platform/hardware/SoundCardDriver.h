#pragma once

#include <thread>

#include "platform/dispatch/Semaphore.h"
#include "platform/hardware/HostPacedDriver.h"
#include "platform/hardware/SoundCardInput.h"

/// Plays on a sound card, and hears its input while somebody records. While the card is gone it keeps time by the
/// host's clock.
class SoundCardDriver final : public HostPacedDriver {
 public:
  /// Throws std::runtime_error when there is no such card to play on. Where it has no input, the input is silent.
  explicit SoundCardDriver(const std::string& name, const AlsaCalls& alsa = AlsaCalls::Load());
  ~SoundCardDriver() override;

  void Begin(DeviceClock& clock, SInt64& position) override;
  void Adapt(const CyclePlan& plan) override;
  Waited Wait(const CyclePlan& plan, DeviceClock& clock, SInt64& position) override;
  void Read(SInt64 position, AudioBufferList& input) override;
  void Write(SInt64 position, const AudioBufferList& output) override;
  void Silence() override;
  void End() override;

 private:
  SoundCardDriver(const std::string& name, const AlsaCalls& alsa, std::unique_ptr<SoundCardStream> card);

  void Play();
  void LoseCard();
  void TakeFoundCard();
  void FindCards();

  const std::string mName;
  const AlsaCalls& mAlsa;

  // The device's thread's own.
  std::unique_ptr<SoundCardStream> mCard;  // null while it is gone
  UInt32 mFrames = 0;                      // of a cycle
  bool mKeepsTime = true;                  // the card takes samples at the pace at which it plays them
  bool mIsClockNew = false;                // it has started and its clock has not been read since
  bool mIsPlaying = false;
  bool mIsRecorded = false;

  SoundCardInput mInput;

  // Another thread closes a card that is gone and opens it when it is back: both may take long.
  std::atomic<SoundCardStream*> mLostCard{nullptr};
  std::atomic<SoundCardStream*> mFoundCard{nullptr};
  std::atomic<bool> mIsEnding{false};
  const dispatch_semaphore_t mCardIsLost = dispatch_semaphore_create(0);
  std::thread mFinder;
};
