#pragma once

#include <algorithm>
#include <memory>
#include <ranges>
#include <vector>

#include "Sonorix/SonorixBase.h"

struct AudioStreamPacketDescriptionExtended : AudioStreamPacketDescription {
  SInt64 frameOffset;  // the frames of all earlier packets
};

/// Where each packet lies and how large it is, in 2 to 12 bytes a packet for most audio. Packets are added at the
/// end and found in constant time.
class CompressedPacketTable {
 public:
  /// framesPerPacket is 0 for formats whose packets vary in frames.
  explicit CompressedPacketTable(UInt32 framesPerPacket) : mFramesPerPacket(framesPerPacket) {}

  /// Of the packets.
  SInt64 size() const { return mPacketCount; }
  bool empty() const { return mPacketCount == 0; }

  void push_back(const AudioStreamPacketDescriptionExtended& packet);
  /// The same for a packet whose frames follow those of the last one.
  void Append(const AudioStreamPacketDescription& packet) { push_back({packet, FrameCount()}); }
  /// Throws -1 for an index that there is not.
  AudioStreamPacketDescriptionExtended operator[](SInt64 index) const;
  AudioStreamPacketDescriptionExtended back() const { return (*this)[mPacketCount - 1]; }
  /// Of all packets together.
  SInt64 FrameCount() const;
  /// Where the last packet ends; 0 without one.
  SInt64 End() const;

  /// Of the packets from one up to another, how many come before the first that the test refuses.
  template <class Test>
  SInt64 CountWhile(SInt64 from, SInt64 to, Test&& test) const {
    const auto indices = std::views::iota(from, std::max(from, to));
    return std::ranges::partition_point(indices, [&](SInt64 index) { return test((*this)[index]); }) - indices.begin();
  }
  /// The last packet that starts at or before a frame or a byte, or else the first one. There must be packets.
  SInt64 FindFrame(SInt64 frame) const;
  SInt64 FindByte(SInt64 byte) const;

  /// Forgets the packets behind the first ones.
  void Truncate(SInt64 count);

 private:
  /// A group of packets. A full one is packed into records of a position and a size, as wide as its largest values
  /// need. Positions count from the first packet. Packets that lie back to back need no sizes: their position is the
  /// end of the packet. For others it is the start of the next one.
  struct PacketBase {
    std::unique_ptr<UInt8[]> block;
    SInt64 start = 0;
    UInt8 positionWidth = 0;  // 0: whole descriptions
    UInt8 sizeWidth = 0;
  };

  static void Compress(PacketBase& group);

  std::vector<PacketBase> mGroups;
  SInt64 mPacketCount = 0;
  UInt32 mFramesPerPacket;
};
