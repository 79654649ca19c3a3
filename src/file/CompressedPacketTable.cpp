#include "file/CompressedPacketTable.h"

#include <algorithm>
#include <span>

#include "platform/ByteOrder.h"
#include "utility/Status.h"

namespace {

using Packet = AudioStreamPacketDescriptionExtended;

constexpr SInt64 kGroupSize = 32;

Packet* PacketsIn(UInt8* block) { return reinterpret_cast<Packet*>(block); }

UInt8 WidthOf(UInt64 largest) { return largest <= UINT16_MAX ? 2 : largest <= UINT32_MAX ? 4 : 8; }

UInt64 Load(const UInt8* bytes, UInt8 width) {
  return width == 2 ? LoadLittle<UInt16>(bytes) : width == 4 ? LoadLittle<UInt32>(bytes) : LoadLittle<UInt64>(bytes);
}

void Store(UInt8* bytes, UInt8 width, UInt64 value) {
  UInt8 all[sizeof value];
  StoreLittle<UInt64>(all, value);
  std::copy_n(all, width, bytes);
}

}  // namespace

void CompressedPacketTable::push_back(const AudioStreamPacketDescriptionExtended& packet) {
  const SInt64 slot = mPacketCount % kGroupSize;
  if (slot == 0) mGroups.push_back({std::make_unique<UInt8[]>(kGroupSize * sizeof packet)});
  PacketsIn(mGroups.back().block.get())[slot] = packet;
  ++mPacketCount;
  if (slot == kGroupSize - 1) Compress(mGroups.back());
}

void CompressedPacketTable::Compress(PacketBase& group) {
  const std::span packets(PacketsIn(group.block.get()), kGroupSize);
  if (std::ranges::any_of(packets, [](const Packet& packet) { return packet.variableFramesInPacket != 0; })) return;

  const SInt64 start = packets[0].startOffset;
  const auto endOf = [&](const Packet& packet) { return packet.startOffset - start + packet.dataByteSize; };
  bool backToBack = true;
  bool ascending = true;
  for (size_t i = 1; i < packets.size(); ++i) {
    backToBack &= packets[i].startOffset - start == endOf(packets[i - 1]);
    ascending &= packets[i].startOffset >= packets[i - 1].startOffset;
  }
  const auto positionAfter = [&](size_t i) -> SInt64 {
    if (backToBack) return endOf(packets[i]);
    return i + 1 < packets.size() ? packets[i + 1].startOffset - start : 0;
  };
  // Of ascending positions the last is the largest.
  const UInt8 positionWidth = ascending ? WidthOf(positionAfter(packets.size() - (backToBack ? 1 : 2))) : 8;
  const UInt8 sizeWidth = backToBack ? 0 : WidthOf(std::ranges::max(packets, {}, &Packet::dataByteSize).dataByteSize);

  auto block = std::make_unique<UInt8[]>(kGroupSize * (positionWidth + sizeWidth));
  UInt8* record = block.get();
  for (size_t i = 0; i < packets.size(); ++i) {
    Store(record, positionWidth, positionAfter(i));
    Store(record + positionWidth, sizeWidth, packets[i].dataByteSize);
    record += positionWidth + sizeWidth;
  }
  group = {std::move(block), start, positionWidth, sizeWidth};
}

AudioStreamPacketDescriptionExtended CompressedPacketTable::operator[](SInt64 index) const {
  if (index < 0 || index >= mPacketCount) Throw(-1);
  const PacketBase& group = mGroups[index / kGroupSize];
  const SInt64 slot = index % kGroupSize;
  if (group.positionWidth == 0) return PacketsIn(group.block.get())[slot];

  const int width = group.positionWidth + group.sizeWidth;
  const UInt8* record = group.block.get() + slot * width;
  const UInt64 start = slot == 0 ? 0 : Load(record - width, group.positionWidth);
  const UInt64 size = group.sizeWidth != 0 ? Load(record + group.positionWidth, group.sizeWidth)
                                           : Load(record, group.positionWidth) - start;
  Packet packet;
  packet.startOffset = group.start + static_cast<SInt64>(start);
  packet.variableFramesInPacket = 0;
  packet.dataByteSize = static_cast<UInt32>(size);
  packet.frameOffset = index * mFramesPerPacket;
  return packet;
}

SInt64 CompressedPacketTable::FrameCount() const {
  if (empty()) return 0;
  const Packet last = back();
  return last.frameOffset + (mFramesPerPacket != 0 ? mFramesPerPacket : last.variableFramesInPacket);
}

SInt64 CompressedPacketTable::End() const {
  if (empty()) return 0;
  const Packet last = back();
  return last.startOffset + last.dataByteSize;
}

SInt64 CompressedPacketTable::FindFrame(SInt64 frame) const {
  return CountWhile(1, size(), [&](const Packet& packet) { return packet.frameOffset <= frame; });
}

SInt64 CompressedPacketTable::FindByte(SInt64 byte) const {
  return CountWhile(1, size(), [&](const Packet& packet) { return packet.startOffset <= byte; });
}

void CompressedPacketTable::Truncate(SInt64 count) {
  if (count >= mPacketCount) return;
  const SInt64 wholeGroups = std::max<SInt64>(0, count) / kGroupSize;
  std::vector<Packet> rest;
  for (SInt64 i = wholeGroups * kGroupSize; i < count; ++i) rest.push_back((*this)[i]);
  mGroups.resize(wholeGroups);
  mPacketCount = wholeGroups * kGroupSize;
  for (const Packet& packet : rest) push_back(packet);
}
