#include "server/sounds/SoundPlays.h"

#include <algorithm>

#include "server/sounds/Hv_UISoundClientBase.h"

namespace {

/// Of one process at the same time; one more ends the oldest.
constexpr std::ptrdiff_t kMostPlays = 16;

}  // namespace

class SoundPlays::Play {
 public:
  Play(UInt32 number, mach_port_t endPort, std::shared_ptr<SoundClient> client, std::shared_ptr<const LoadedSound> data,
       const Request& request)
      : number(number),
        client(std::move(client)),
        request(request),
        mSound(std::move(data)),
        mRepeats(request.repeats),
        mEndMessage{
            {kMessage_OneWay, sizeof mEndMessage, endPort, kNoPort, 0, SoundEnded::kIdentifier}, NDR_record, {number}} {
  }
  ~Play() {
    StopNow();
    UISoundDisposeRenderer(mRenderer);
  }
  Play(const Play&) = delete;
  Play& operator=(const Play&) = delete;

  bool IsDue() const { return !mRenderer && mSound->IsReady(); }
  /// False when the sound cannot be played.
  bool Start() {
    const DecodedSound* const data = mSound->Decoded();
    if (!data || data->samples.empty()) return false;
    mRenderer = UISoundNewRenderer(nullptr, &mEndMessage, sizeof mEndMessage, &data->format, data->samples.data(),
                                   static_cast<UInt32>(data->ByteSize()), 0, nullptr, nullptr, 0);
    UInt8 isBusy = true;
    if (mRenderer) UISoundStartPlaying(mRenderer, mRepeats, 1, request.behavior, &isBusy);
    return !isBusy;
  }
  /// False when it has nothing to fade.
  bool FadeOut() { return UISoundFadeOut(mRenderer); }
  void EndLoop() {
    mRepeats = false;
    UISoundStopPlaying(mRenderer, false);
  }

  const UInt32 number;
  const std::shared_ptr<SoundClient> client;
  const Request request;

 private:
  void StopNow() {
    UISoundStopPlaying(mRenderer, true);
    UISoundPlayFinished(mRenderer);
  }

  struct EndMessage {
    MessageHeader header;
    NDRRecord format;
    SoundEnded::In fields;
  };

  const std::shared_ptr<const LoadedSound> mSound;
  bool mRepeats;
  const EndMessage mEndMessage;
  UISoundRendererRef mRenderer = nullptr;  // none until the sound is ready
};

SoundPlays::SoundPlays(mach_port_t endPort) : mEndPort(endPort) {}
SoundPlays::~SoundPlays() = default;

/// Each play that ends is told of, however it ends: the client counts them. What is heard glides out first.
template <class Condition>
void SoundPlays::EndWhere(Condition&& isMeant) {
  for (auto play = mPlays.begin(); play != mPlays.end();) {
    const auto next = std::next(play);
    if (isMeant(*play)) {
      const auto client = play->client;
      const Request request = play->request;
      if (play->FadeOut()) {
        mFadingOut.splice(mFadingOut.end(), mPlays, play);
        if (mFadingOut.size() > kMostPlays) mFadingOut.pop_front();
      } else {
        mPlays.erase(play);
      }
      client->Complete(request.sound, request.repeats);
    }
    play = next;
  }
}

void SoundPlays::Start(const std::shared_ptr<SoundClient>& client, const std::shared_ptr<const LoadedSound>& data,
                       const Request& request) {
  const auto isOfClient = [&](const Play& play) { return play.client == client; };
  // A repeated sound sounds once, however often it is started.
  EndWhere([&](const Play& play) {
    return isOfClient(play) && play.request.repeats && play.request.sound == request.sound;
  });
  if (std::ranges::count_if(mPlays, isOfClient) >= kMostPlays) {
    EndWhere(
        [&, isFirst = true](const Play& play) mutable { return isOfClient(play) && std::exchange(isFirst, false); });
  }
  if (!data) return client->Complete(request.sound, request.repeats);
  mPlays.emplace_back(++mLastNumber, mEndPort, client, data, request);
  StartWaiting();
}

void SoundPlays::StartWaiting() {
  EndWhere([](Play& play) { return play.IsDue() && !play.Start(); });
}

bool SoundPlays::IsLoopPlaying(const SoundClient& client, UInt32 sound) const {
  return std::ranges::any_of(mPlays, [&](const Play& play) {
    return play.client.get() == &client && play.request.sound == sound && play.request.repeats;
  });
}

void SoundPlays::Stop(const SoundClient& client, UInt32 sound, bool now) {
  const auto isMeant = [&](const Play& play) { return play.client.get() == &client && play.request.sound == sound; };
  if (now) return EndWhere(isMeant);
  for (Play& play : mPlays) {
    if (isMeant(play)) play.EndLoop();
  }
}

void SoundPlays::StopAll(SInt32 process) {
  EndWhere([process](const Play& play) { return play.client->GetProcessID() == process; });
}

void SoundPlays::ClientDied(const SoundClient& client) {
  EndWhere([&](const Play& play) { return play.client.get() == &client && !play.request.completesIfAppDies; });
  for (Play& play : mPlays) {
    if (play.client.get() == &client) play.EndLoop();
  }
}

void SoundPlays::Ended(UInt32 number) {
  const auto isMeant = [number](const Play& play) { return play.number == number; };
  mFadingOut.remove_if(isMeant);
  EndWhere(isMeant);
}
