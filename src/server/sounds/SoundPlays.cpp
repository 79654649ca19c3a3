#include "server/sounds/SoundPlays.h"

#include <algorithm>

namespace {

/// Of one process at the same time; one more ends the oldest.
constexpr std::ptrdiff_t kMostPlays = 16;

}  // namespace

class SoundPlays::Play {
 public:
  Play(UInt32 number, mach_port_t endPort, std::shared_ptr<SoundClient> client,
       std::shared_ptr<const DecodedSound> data, const Request& request)
      : number(number),
        client(std::move(client)),
        request(request),
        mData(std::move(data)),
        mEndMessage{
            {kMessage_OneWay, sizeof mEndMessage, endPort, kNoPort, 0, SoundEnded::kIdentifier}, NDR_record, {number}},
        mRenderer(UISoundNewRenderer(nullptr, &mEndMessage, sizeof mEndMessage, &mData->format, mData->samples.data(),
                                     static_cast<UInt32>(mData->ByteSize()), 0, nullptr, nullptr, 0)) {}
  ~Play() {
    StopNow();
    UISoundDisposeRenderer(mRenderer);
  }
  Play(const Play&) = delete;
  Play& operator=(const Play&) = delete;

  bool Start() {
    UInt8 isBusy = true;
    UISoundStartPlaying(mRenderer, request.repeats, 1, request.behavior, &isBusy);
    return !isBusy;
  }
  void EndLoop() { UISoundStopPlaying(mRenderer, false); }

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

  const std::shared_ptr<const DecodedSound> mData;
  const EndMessage mEndMessage;
  const UISoundRendererRef mRenderer;  // null when the sound cannot be played
};

SoundPlays::SoundPlays(mach_port_t endPort) : mEndPort(endPort) {}
SoundPlays::~SoundPlays() = default;

/// Each play that ends is told of, however it ends: the client counts them.
template <class Condition>
void SoundPlays::EndWhere(Condition&& isMeant) {
  for (auto play = mPlays.begin(); play != mPlays.end();) {
    const auto next = std::next(play);
    if (isMeant(*play)) {
      const auto client = play->client;
      const UInt32 sound = play->request.sound;
      mPlays.erase(play);
      client->Complete(sound);
    }
    play = next;
  }
}

void SoundPlays::Start(const std::shared_ptr<SoundClient>& client, const std::shared_ptr<const DecodedSound>& data,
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
  if (data && !data->samples.empty()) {
    Play& play = mPlays.emplace_back(++mLastNumber, mEndPort, client, data, request);
    if (play.Start()) return;
    mPlays.pop_back();
  }
  client->Complete(request.sound);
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
  EndWhere([number](const Play& play) { return play.number == number; });
}
