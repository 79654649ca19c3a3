#pragma once

#include <memory>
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
  UInt32 FramesPerPacket() const { return mFramesPerPacket; }

  void push_back(const AudioStreamPacketDescriptionExtended& packet);
  /// Throws -1 for an index that there is not.
  AudioStreamPacketDescriptionExtended operator[](SInt64 index) const;
  AudioStreamPacketDescriptionExtended back() const { return (*this)[mPacketCount - 1]; }
  /// Forgets the packets behind the first ones.
  void Truncate(SInt64 count);

 private:
  static constexpr SInt64 kGroupSize = 32;
  using Group = AudioStreamPacketDescriptionExtended[kGroupSize];

  /// How a group of packets is packed. Positions count from the first packet of the group.
  enum class Encoding : UInt8 {
    kEnds16,         // back to back: UInt16 ends
    kStartsSizes16,  // UInt16 next start, UInt16 size
    kEnds32,
    kStarts32Sizes16,
    kEnds64,
    kStarts64Sizes32,
    kPlain  // whole descriptions
  };
  struct PacketBase {
    SInt64 base;
    Encoding encoding;
    std::unique_ptr<UInt8[]> block;
  };

  static void Compress(PacketBase& base);

  std::vector<PacketBase> mGroups;
  SInt64 mPacketCount = 0;
  UInt32 mFramesPerPacket;
};
