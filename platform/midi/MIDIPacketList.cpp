/*
 * Builds and walks lists of MIDI packets that lie back to back without padding, which is why
 * fields are copied bytewise and each packet is found from the length of the one before it.
 */
#include "platform/midi/MIDIPacketList.h"

namespace {

constexpr size_t kListHeader = offsetof(MIDIPacketList, packets);
constexpr size_t kPacketHeader = offsetof(MIDIPacket, bytes);

}  // namespace

MIDIPacketView::MIDIPacketView(const MIDIPacket* packet)
    : time(LoadNative<UInt64>(packet)),
      bytes(reinterpret_cast<const UInt8*>(packet) + kPacketHeader,
            LoadNative<UInt16>(reinterpret_cast<const UInt8*>(packet) + offsetof(MIDIPacket, length))) {}

MIDIPacket* MIDIPacketListInit(MIDIPacketList* list) {
  if (!list) return nullptr;
  list->count = 0;
  return list->packets;
}

MIDIPacket* MIDIPacketListAdd(MIDIPacketList* list, size_t listSize, MIDIPacket* current, UInt64 time, size_t length,
                              const UInt8* data) {
  if (!list || !current || (!data && length != 0) || length > UINT16_MAX) return nullptr;
  auto* place = reinterpret_cast<UInt8*>(current);
  // In a list with packets, current is the last one added and the new one goes behind its bytes.
  // In an empty list current is already the place.
  if (list->count != 0) place += kPacketHeader + MIDIPacketView(current).bytes.size();
  const size_t offset = place - reinterpret_cast<UInt8*>(list);
  // The offset is checked before it is subtracted, so the difference cannot wrap. With a list of
  // 100 bytes and an offset of 90, header and data together may take 10.
  if (offset < kListHeader || offset > listSize || kPacketHeader + length > listSize - offset) return nullptr;

  const auto shortLength = static_cast<UInt16>(length);
  std::memcpy(place, &time, sizeof time);
  std::memcpy(place + offsetof(MIDIPacket, length), &shortLength, sizeof shortLength);
  if (length != 0) std::memcpy(place + kPacketHeader, data, length);
  ++list->count;
  return reinterpret_cast<MIDIPacket*>(place);
}

const MIDIPacket* MIDIPacketNext(const MIDIPacket* packet) {
  if (!packet) return nullptr;
  // Points just past this packet's bytes, even after the last one, so the caller has to stop by
  // the list's count.
  return reinterpret_cast<const MIDIPacket*>(std::to_address(MIDIPacketView(packet).bytes.end()));
}
