#include "Sonorix/UISound.h"

#include <memory>

#include "platform/ports/Port.h"
#include "server/sounds/Hv_UISoundClient.h"

namespace {

std::unique_ptr<Hv_UISoundClientBase> NewPlayer(const void* endMessage, UInt32 endMessageSize,
                                                const AudioStreamBasicDescription* format, const UISoundData& sound) {
  if (format) return std::make_unique<Hv_UISoundClient>(sound);
  const bool isSilent = !endMessage && endMessageSize == 0 && sound.bytes.empty();
  return isSilent ? std::make_unique<Hv_UISoundClientBase>(0, 2) : nullptr;
}

/// The reference is the player itself.
Hv_UISoundClientBase* PlayerOf(UISoundRendererRef renderer) {
  return reinterpret_cast<Hv_UISoundClientBase*>(renderer);
}

template <class Call>
void CallPlayer(UISoundRendererRef renderer, Call&& call) {
  if (!renderer) return;
  CatchStatus(0, 0, [&] {
    call(*PlayerOf(renderer));
    return kNoError;
  });
}

}  // namespace

UISoundDeviceRef UISoundNewDevice(void) { return reinterpret_cast<UISoundDeviceRef>(new UInt32(0)); }

void UISoundDisposeDevice(UISoundDeviceRef device) { delete reinterpret_cast<UInt32*>(device); }

UISoundRendererRef UISoundNewRenderer(UISoundDeviceRef, const void* endMessage, UInt32 endMessageSize,
                                      const AudioStreamBasicDescription* format, const void* data, UInt32 dataSize,
                                      UInt32 numberPackets, const AudioStreamPacketDescription* packetDescriptions,
                                      const void* magicCookie, UInt32 magicCookieSize) {
  if ((!data && dataSize != 0) || (!magicCookie && magicCookieSize != 0)) return nullptr;
  const auto* header = static_cast<const MessageHeader*>(endMessage);
  if (header && (endMessageSize < sizeof *header || header->size > endMessageSize)) return nullptr;
  UISoundRendererRef renderer = nullptr;
  CatchStatus(0, 0, [&] {
    const UISoundData sound = {.format = format ? *format : AudioStreamBasicDescription{},
                               .bytes = {static_cast<const UInt8*>(data), dataSize},
                               .numberPackets = numberPackets,
                               .packetDescriptions = packetDescriptions,
                               .magicCookie = {static_cast<const UInt8*>(magicCookie), magicCookieSize},
                               .endMessage = endMessage};
    auto player = NewPlayer(endMessage, endMessageSize, format, sound);
    if (!player) return kNoError;
    player->JoinNode();
    renderer = reinterpret_cast<UISoundRendererRef>(player.release());
    return kNoError;
  });
  return renderer;
}

void UISoundDisposeRenderer(UISoundRendererRef renderer) { delete PlayerOf(renderer); }

void UISoundStartPlaying(UISoundRendererRef renderer, UInt8 loop, Float32 volume, UInt32 flags, UInt8* outBusy) {
  bool isBusy = false;
  CallPlayer(renderer, [&](auto& player) { player.StartPlaying(loop != 0, volume, flags, isBusy); });
  if (outBusy) *outBusy = isBusy;
}

void UISoundStopPlaying(UISoundRendererRef renderer, UInt8 now) {
  CallPlayer(renderer, [&](auto& player) { player.StopPlaying(now != 0); });
}

void UISoundPlayFinished(UISoundRendererRef renderer) {
  CallPlayer(renderer, [](auto& player) { player.PlayFinished(); });
}

bool UISoundFadeOut(UISoundRendererRef renderer) {
  bool isHeard = false;
  CallPlayer(renderer, [&](auto& player) { isHeard = player.FadeOut(); });
  return isHeard;
}
