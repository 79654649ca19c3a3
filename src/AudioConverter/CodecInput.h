#pragma once

#include <vector>

#include "Sonorix/AudioCodec.h"
#include "utility/HvBufferList.h"

/// Input on its way into a codec, which may take it in portions. Read in place until Keep copies the rest.
class CodecInput {
 public:
  explicit CodecInput(const HvStreamBasicDescription& format) : mData("", format), mKept("codec input", format) {}

  bool IsEmpty() const { return mPackets == 0; }

  /// Replaces what there was. Every buffer holds as many bytes; the descriptions may be null.
  void Set(const AudioBufferList& data, UInt32 bytes, UInt32 packets, const AudioStreamPacketDescription* descriptions);
  /// Offers the codec everything that is left and says how many packets it took. Input that it refuses is dropped.
  OSStatus AppendTo(AudioCodec codec, UInt32& outPackets);
  /// Tells the codec that nothing follows.
  OSStatus AppendEndTo(AudioCodec codec);
  /// Copies what is left out of memory that is about to go.
  void Keep();
  void Clear() { mPackets = 0; }

 private:
  OSStatus Offer(AudioCodec codec, UInt32& ioBytes, UInt32& ioPackets,
                 const AudioStreamPacketDescription* descriptions);

  HvBufferList mData;  // owns no memory
  HvBufferList mKept;
  bool mIsKept = false;
  UInt32 mPackets = 0;
  std::vector<AudioStreamPacketDescription> mDescriptions;  // of packets that were taken, then of those that are left
};
