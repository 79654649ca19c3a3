#include "platform/hardware/SoundCardInput.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "platform/threads/StartThread.h"

namespace {

constexpr UInt64 kPause = 200'000'000;  // before an input that does not open, or gives nothing, is tried again

/// Some cycles of it have to lie ready before it is heard, as it comes in pieces, and more of them after each gap.
constexpr UInt32 kMostReadyCycles = SoundCardStream::kInputCycles / 2;
constexpr UInt32 kSpareCycles = 4;  // on top of them, before some are left out

constexpr UInt32 kLost = ~0u;  // as the length of a cycle

}  // namespace

SoundCardInput::SoundCardInput(const AlsaCalls& alsa, std::string name, const AudioStreamBasicDescription& format)
    : mAlsa(alsa), mName(std::move(name)), mFormat(format) {
  mThread = StartThread("sound card input", [this] { Run(); });
}

SoundCardInput::~SoundCardInput() {
  mIsEnding = true;
  dispatch_semaphore_signal(mIsToChange);
  mThread.join();
}

void SoundCardInput::Open(UInt32 frames) {
  if (mWantedFrames.exchange(frames) != frames) dispatch_semaphore_signal(mIsToChange);
}

void SoundCardInput::Run() {
  while (!mIsEnding) {
    const UInt32 frames = mWantedFrames;
    if (frames != mOpenFrames) {
      Replace(nullptr, 0);  // first: some cards can be opened only once
      if (auto stream = frames ? OpenStream(frames) : nullptr) Replace(std::move(stream), frames);
    }
    if (frames == 0) {
      dispatch_semaphore_wait(mIsToChange);
    } else {
      dispatch_semaphore_wait(mIsToChange, kPause);
    }
  }
}

/// Null when the card has no input, or none now.
std::unique_ptr<SoundCardStream> SoundCardInput::OpenStream(UInt32 frames) const {
  try {
    auto stream = std::make_unique<SoundCardStream>(mAlsa, mName, SND_PCM_STREAM_CAPTURE, &mFormat, frames);
    return stream->Start() >= 0 ? std::move(stream) : nullptr;
  } catch (const std::runtime_error&) {
    return nullptr;
  }
}

/// The former stream is closed without the lock.
void SoundCardInput::Replace(std::unique_ptr<SoundCardStream> stream, UInt32 frames) {
  std::vector<std::byte> heard;
  const size_t mostReady = size_t{kMostReadyCycles + kSpareCycles} * frames;
  if (stream) heard.reserve((mostReady + stream->Room()) * mFormat.bytesPerFrame);
  const std::lock_guard lock(mMutex);
  std::swap(mStream, stream);
  std::swap(mHeard, heard);
  mIsHearing = false;
  mOpenFrames = frames;
}

void SoundCardInput::Read(void* samples) {
  const std::unique_lock lock(mMutex, std::try_to_lock);
  const UInt32 frames = lock ? mOpenFrames.load() : 0;
  if (frames == 0 || frames != mWantedFrames) return;

  // All that lies ready is taken at once: when a sound server ends while one of its pieces is read in part, its library
  // waits for the rest to be read, for ever and with a lock.
  const size_t known = mHeard.size();
  mHeard.resize(known + size_t{mStream->Room()} * mFormat.bytesPerFrame);
  const SInt64 taken = mStream->Read(&mHeard[known], mStream->Room());
  mHeard.resize(known + static_cast<size_t>(std::max<SInt64>(taken, 0)) * mFormat.bytesPerFrame);
  if (taken < 0 && taken != -EAGAIN) {
    mOpenFrames = kLost;
    if (mIsHearing) dispatch_semaphore_signal(mIsToChange);  // it may only have run over
  }

  const size_t cycle = size_t{frames} * mFormat.bytesPerFrame;
  if (mIsHearing && mHeard.size() < cycle) {
    mIsHearing = false;
    mReadyCycles = std::min(mReadyCycles + 1, kMostReadyCycles);
  }
  if (mHeard.size() >= mReadyCycles * cycle) mIsHearing = true;
  if (!mIsHearing) return;
  // After lost time, and where the input runs faster than the output, what is too old is left out.
  size_t end = cycle;
  if (mHeard.size() > (mReadyCycles + kSpareCycles) * cycle) end = mHeard.size() - (mReadyCycles - 1) * cycle;
  std::memcpy(samples, &mHeard[end - cycle], cycle);
  mHeard.erase(mHeard.begin(), mHeard.begin() + static_cast<SInt64>(end));
}
