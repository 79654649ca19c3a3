/*
 * Wraps AC-3 packets for a digital output, turning each into a burst of 6144 bytes, which lasts as
 * long as its 1536 frames would in 16-bit stereo. The registered factory makes a packer, whose
 * Lookup maps selectors to free functions that pass the calls on to the object. Data goes through
 * a single slot: Append fills it and Produce empties it, so a caller has to alternate between the
 * two. An append without packets marks the end of the input, and Restart clears both slot and
 * mark.
 */
#include "AC3Packer.h"

#include <Quillon/Quillon.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>
#include <vector>

#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioConverter.h"
#include "utility/Status.h"

namespace {

constexpr UInt32 kPacketFrames = 1536;
constexpr UInt32 kBurstBytes = kPacketFrames * 4;  // the time of a packet in 16-bit stereo
constexpr UInt32 kPreambleWords = 4;

using Interface = AudioComponentPlugInInterface;

/// Puts each packet into a burst, as receivers find it among samples: a preamble, the packet in native 16-bit words,
/// and zeros for the rest of its time.
class AC3Packer final : public Interface {
 public:
  AC3Packer() : Interface{Open, Close, Lookup, nullptr} {}

  OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* ioValue) const;
  OSStatus Append(const UInt8* data, UInt32& ioSize, UInt32& ioPackets,
                  const AudioStreamPacketDescription* descriptions);
  UInt32 Produce(UInt8* out, UInt32& ioSize, UInt32& ioPackets);
  void Restart() {
    mPacket.reset();
    mInputEnded = false;
  }

 private:
  static OSStatus Open(Interface*, AudioComponentInstance) { return kNoError; }
  // The object was made with new by the factory and ends here; the pointer is dead after this
  // call.
  static OSStatus Close(Interface* self) {
    delete static_cast<AC3Packer*>(self);
    return kNoError;
  }
  static AudioComponentMethod Lookup(SInt16 selector);

  std::optional<std::vector<UInt8>> mPacket;  // not yet produced
  // Looked at only when no packet waits, so the last packet still comes out before the end is
  // reported.
  bool mInputEnded = false;
};

// Without a value pointer it reports only the size. Both properties yield the same single format
// and differ in the sample rate.
OSStatus AC3Packer::GetProperty(UInt32 propertyID, UInt32& ioSize, void* ioValue) const {
  if (propertyID != kCodecProperty_OutputFormats && propertyID != kCodecProperty_OutputFormatsForInput) {
    return kCodecError_UnknownProperty;
  }
  AudioStreamBasicDescription format{};
  // Comes before any access to the value, which for OutputFormatsForInput is first read and then
  // overwritten.
  if (ioValue && ioSize < sizeof format) return kCodecError_SmallBuffer;
  ioSize = sizeof format;
  if (!ioValue) return kNoError;
  // Of the input format only the rate survives: 48000 in gives 48000 out. For plain OutputFormats
  // it stays 0, as no input is known.
  if (propertyID == kCodecProperty_OutputFormatsForInput) std::memcpy(&format, ioValue, sizeof format);
  format = {format.sampleRate,
            kFormatID_CodedAC3,
            kStreamFormat_SignedInteger | kStreamFormat_Packed,
            kBurstBytes,
            kPacketFrames,
            0,
            2,
            16,
            0};
  std::memcpy(ioValue, &format, sizeof format);
  return kNoError;
}

/// Takes one packet at a time.
OSStatus AC3Packer::Append(const UInt8* data, UInt32& ioSize, UInt32& ioPackets,
                           const AudioStreamPacketDescription* descriptions) {
  // Both counts are cleared at once, so each early return reports that nothing was taken.
  const UInt32 size = std::exchange(ioSize, 0);
  const UInt32 packets = std::exchange(ioPackets, 0);
  mInputEnded = packets == 0;
  // A full slot is no error: the counts of zero tell the caller to offer the packet again after a
  // Produce.
  if (packets == 0 || mPacket) return kNoError;
  if (!descriptions) return kCodecError_BadData;
  const AudioStreamPacketDescription& packet = descriptions[0];
  // The offset is checked first, so the subtraction can't go below zero. With 1000 bytes and an
  // offset of 900, a packet of 200 fails, as only 100 are left.
  if (packet.startOffset < 0 || packet.startOffset > size || packet.dataByteSize > size - packet.startOffset) {
    return kCodecError_BadData;
  }
  const UInt8* start = data + packet.startOffset;
  // A copy, so the packet doesn't depend on the caller's memory between the calls.
  mPacket.emplace(start, start + packet.dataByteSize);
  // Bytes before the packet count as taken too: offset 4 and 1792 bytes make 1796.
  ioSize = static_cast<UInt32>(packet.startOffset) + packet.dataByteSize;
  ioPackets = 1;
  return kNoError;
}

UInt32 AC3Packer::Produce(UInt8* out, UInt32& ioSize, UInt32& ioPackets) {
  // Must be read before the next line clears the counts, which carry the room in and the result
  // out.
  const bool hasRoom = ioSize >= kBurstBytes && ioPackets != 0;
  ioSize = ioPackets = 0;
  if (!mPacket) return mInputEnded ? kCodecProduced_EndOfStream : kCodecProduced_NeedsInput;
  // The packet stays in the slot, so a call with enough room still gets it.
  if (!hasRoom) return kCodecProduced_MorePending;
  // Empties the slot before the check, so a bad packet is dropped and doesn't block those after
  // it.
  const std::vector<UInt8> packet = *std::exchange(mPacket, std::nullopt);
  // More than 6 bytes make packet[5] readable, an even size gives whole words, and 6136 bytes are
  // what the preamble leaves free. The two bytes at the front are the AC-3 sync word.
  const bool isWhole = packet.size() > 6 && packet.size() % 2 == 0 &&
                       packet.size() <= kBurstBytes - kPreambleWords * 2 && packet[0] == 0x0B && packet[1] == 0x77;
  if (!isWhole) return kCodecProduced_Failure;

  const UInt16 mode = packet[5] & 7;  // of the bit stream: the kind of service
  // Two sync words, the type of the data (1 for AC-3, with the mode from bit 8 up), and the length
  // in bits. A packet of 1792 bytes with mode 2 gives 0x0201 and 14336. The largest, 6136 bytes,
  // gives 49088, which still fits into 16 bits.
  const UInt16 preamble[kPreambleWords] = {0xF872, 0x4E1F, static_cast<UInt16>(mode << 8 | 1),
                                           static_cast<UInt16>(packet.size() * 8)};
  std::memcpy(out, preamble, sizeof preamble);
  UInt8* end = out + sizeof preamble;
  for (size_t i = 0; i < packet.size(); i += 2) {
    // The packet has its high byte first, while samples are in native order: 0B 77 becomes the
    // word 0x0B77, stored as 77 0B on a little-endian machine.
    const auto word = static_cast<UInt16>(packet[i] << 8 | packet[i + 1]);
    std::memcpy(end, &word, sizeof word);
    end += sizeof word;
  }
  // Overwrites whatever the buffer held: after a packet of 1792 bytes, 4344 zeros follow.
  std::fill(end, out + kBurstBytes, 0);
  ioSize = kBurstBytes;
  ioPackets = 1;
  return kCodecProduced_Success;
}

// The calls as the framework makes them.

AC3Packer& Of(Interface* self) { return *static_cast<AC3Packer*>(self); }

// The null value makes this a pure size query. An unknown property leaves the size at 0.
OSStatus GetPropertyInfo(Interface* self, UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  UInt32 size = 0;
  const OSStatus status = Of(self).GetProperty(propertyID, size, nullptr);
  if (outSize) *outSize = size;
  if (outWritable) *outWritable = false;
  return status;
}

OSStatus GetProperty(Interface* self, UInt32 propertyID, UInt32* ioSize, void* ioValue) {
  // A null value is refused here, since the method would take it for a size query and report
  // success without a format.
  return ioSize && ioValue ? Of(self).GetProperty(propertyID, *ioSize, ioValue) : OSStatus{kParameterError};
}

/// It has one output format, whose rate is that of the packets.
OSStatus SetProperty(Interface*, UInt32 propertyID, UInt32, const void*) {
  return propertyID == kCodecProperty_CurrentOutputFormat ? kNoError : OSStatus{kCodecError_UnknownProperty};
}

OSStatus Initialize(Interface* self, const AudioStreamBasicDescription*, const AudioStreamBasicDescription*,
                    const void*, UInt32) {
  Of(self).Restart();
  return kNoError;
}

OSStatus Restart(Interface* self) {
  Of(self).Restart();
  return kNoError;
}

OSStatus AppendInputData(Interface* self, const void* data, UInt32* ioSize, UInt32* ioPackets,
                         const AudioStreamPacketDescription* descriptions) {
  // Copying the packet may run out of memory, and the exception must become a status before it
  // reaches the caller.
  return CatchStatus(kMemoryFullError, kCodecError_Unspecified, [&] {
    return Of(self).Append(static_cast<const UInt8*>(data), *ioSize, *ioPackets, descriptions);
  });
}

OSStatus ProduceOutputPackets(Interface* self, void* outData, UInt32* ioSize, UInt32* ioPackets,
                              AudioStreamPacketDescription*, UInt32* outStatus) {
  *outStatus = Of(self).Produce(static_cast<UInt8*>(outData), *ioSize, *ioPackets);
  // The outcome of Produce, even a failure, travels in outStatus; the call itself always succeeds.
  return kNoError;
}

AudioComponentMethod AC3Packer::Lookup(SInt16 selector) {
  // The type of the function is lost here, so each one must have exactly the parameters that
  // callers use for its selector.
  const auto method = [](auto* function) { return reinterpret_cast<AudioComponentMethod>(function); };
  switch (selector) {
    case kCodecSelector_GetPropertyInfo:
      return method(GetPropertyInfo);
    case kCodecSelector_GetProperty:
      // Inside the class the bare name would mean the member; the colons pick the free function.
      // The same goes for Restart.
      return method(::GetProperty);
    case kCodecSelector_SetProperty:
      return method(SetProperty);
    case kCodecSelector_Initialize:
      return method(Initialize);
    case kCodecSelector_Uninitialize:
    case kCodecSelector_Reset:
      // Nothing is set up beyond the slot and the end mark, so both selectors only need to clear
      // these.
      return method(::Restart);
    case kCodecSelector_AppendInputData:
      return method(AppendInputData);
    case kCodecSelector_ProduceOutputPackets:
      return method(ProduceOutputPackets);
    default:
      return nullptr;
  }
}

}  // namespace

void RegisterAC3Packer() {
  constexpr AudioComponentDescription kDescription = {kComponentType_Codec, kFormatID_AC3,
                                                      kComponentManufacturer_Quorvel, 0, 0};
  const QLStringRef name = QLStringCreateWithUTF8("AC-3 for digital outputs");
  AudioComponentRegister(&kDescription, name, 0x10000,
                         [](const AudioComponentDescription*) -> Interface* { return new AC3Packer; });
  // Gives up the reference that the create call returned.
  QLRelease(name);
}
