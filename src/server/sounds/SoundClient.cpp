#include "server/sounds/SoundClient.h"

namespace {

constexpr size_t kMostSounds = 256;
constexpr size_t kMostBytes = 64 << 20;

}  // namespace

SoundClient::Sound* SoundClient::FindSound(UInt32 id) {
  const auto found = mSounds.find(id);
  if (found == mSounds.end() || found->second.isDisposed) return nullptr;
  found->second.lastUse = ++mUses;
  return &found->second;
}

size_t SoundClient::ByteSize() const {
  size_t size = 0;
  for (const auto& [id, sound] : mSounds) size += sound.data ? sound.data->ByteSize() : 0;
  return size;
}

void SoundClient::SetSound(UInt32 id, std::shared_ptr<const LoadedSound> data) {
  Sound& added = mSounds[id];
  added.data = std::move(data);
  added.isDisposed = false;
  added.lastUse = ++mUses;
  MakeRoom();
}

void SoundClient::MakeRoom() {
  while (mSounds.size() > kMostSounds || ByteSize() > kMostBytes) {
    auto oldest = mSounds.end();
    for (auto sound = mSounds.begin(); sound != mSounds.end(); ++sound) {
      const bool isPlaying = sound->second.data.use_count() > 1;
      if (isPlaying || sound->second.lastUse == mUses) continue;
      if (oldest == mSounds.end() || sound->second.lastUse < oldest->second.lastUse) oldest = sound;
    }
    if (oldest == mSounds.end()) return;
    mSounds.erase(oldest);
  }
}

void SoundClient::DisposeSound(UInt32 id, bool isLoopPlaying) {
  const auto found = mSounds.find(id);
  if (found == mSounds.end()) return;
  found->second.isDisposed = true;
  if (!isLoopPlaying) mSounds.erase(found);
}

void SoundClient::Complete(UInt32 id, bool wasLoop) {
  const auto found = mSounds.find(id);
  if (found == mSounds.end() || found->second.completionPort == kNoPort) return;
  if (found->second.isDisposed && !wasLoop) return;
  found->second.owesCompletion = true;
  SendCompletion(*found);
}

bool SoundClient::SendCompletion(Sounds::value_type& entry) {
  auto& [id, sound] = entry;
  if (!sound.owesCompletion) return true;
  using SystemSoundCallbacks::SystemSoundActionCompletedMessage;
  sound.owesCompletion = SendCallback<SystemSoundActionCompletedMessage>(sound.completionPort, {id}) == kSend_TimedOut;
  if (sound.isDisposed && !sound.owesCompletion) sound.completionPort = {};
  return !sound.owesCompletion;
}

bool SoundClient::SendOwed() {
  bool isAllSent = session.SendOwed();
  for (auto& sound : mSounds) isAllSent &= SendCompletion(sound);
  std::erase_if(mSounds,
                [](const auto& sound) { return sound.second.isDisposed && sound.second.completionPort == kNoPort; });
  return isAllSent;
}

void SoundClient::PrintObject(FILE* file) {
  std::fprintf(file, "<SoundClient@%p> process %d\n", static_cast<void*>(this), GetProcessID());
  for (const auto& [id, sound] : mSounds) {
    std::fprintf(file, "  sound %u: %zu bytes, isui %u, act! %u\n", id, sound.data ? sound.data->ByteSize() : 0,
                 sound.isUISound, sound.activeValue);
  }
}
