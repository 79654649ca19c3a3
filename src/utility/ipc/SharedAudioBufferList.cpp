/*
 * Lays a buffer list out in one block that two processes can map: a 32-byte header, the buffers at
 * a fixed stride, the packet descriptions, then spare bytes. The writer calls PrepareToWrite,
 * fills the list and may lower the header's numbers with SetFilled; the reader maps the token and
 * calls GetABLAndPacketDescs or CopyDataTo. The layout has no pointers, as the block's address can
 * differ between processes; ShowBuffers makes them in mList. Each call that hands out a list
 * rebuilds mList, so an earlier result must not be used after it.
 */
#include "utility/ipc/SharedAudioBufferList.h"

#include <atomic>
#include <cstdio>
#include <cstring>

namespace {

constexpr UInt64 kBufferAlignment = 16;
constexpr UInt64 kPageSize = 4096;
constexpr UInt64 kMostBytes = UInt64{1} << 31;
constexpr UInt32 kMostBuffers = 64;

constexpr UInt64 RoundUp(UInt64 value, UInt64 step) { return (value + step - 1) / step * step; }

// Starts at 1, because Allocate takes serial 0 to mean that no name has been chosen yet.
UInt32 NextSerial() {
  static constinit std::atomic<UInt32> last = 0;
  return ++last;
}

struct BlockName {
  // Both sides derive the same name from the token: creator 4660 and serial 10 give
  // "QuorvelABL.1234.a". The size is left out, so a block that grows keeps its name.
  explicit BlockName(const SharedABLToken& token) {
    std::snprintf(text, sizeof text, "QuorvelABL.%x.%x", static_cast<UInt32>(token.creator), token.serial);
  }
  char text[128];
};

}  // namespace

/// At the start of the block, in the order of this machine.
struct SharedAudioBufferList::Header {
  UInt32 numberBuffers;
  UInt32 channelsPerBuffer;
  UInt32 stride;  // from one buffer to the next
  UInt32 byteSize;
  // Room for descriptions at first, the number filled after SetFilled.
  UInt32 packetCapacity;
  UInt32 reserved[3];
};

UInt64 SharedAudioBufferList::BlockSize(UInt64 buffers, UInt64 bytesPerBuffer, UInt64 packetCapacity,
                                        UInt64 extraBytes) {
  static_assert(sizeof(Header) == 32 && sizeof(AudioStreamPacketDescription) == 16);
  // Two buffers of 1000 bytes with 10 packets take 32 + 2 * 1008 + 160 = 2208 bytes. With at most
  // 64 buffers and 32-bit arguments the 64-bit sum cannot overflow, which is why callers check the
  // number of buffers first.
  return sizeof(Header) + buffers * RoundUp(bytesPerBuffer, kBufferAlignment) +
         packetCapacity * sizeof(AudioStreamPacketDescription) + extraBytes;
}

OSStatus SharedAudioBufferList::Allocate(UInt32 buffers, UInt32 bytesPerBuffer, UInt32 packetCapacity,
                                         UInt32 extraBytes) {
  if (buffers > kMostBuffers) return kParameterError;
  const UInt64 size = BlockSize(buffers, bytesPerBuffer, packetCapacity, extraBytes);
  if (size > kMostBytes) return kParameterError;
  if (size <= Size()) return kNoError;
  if (mIsMapped) return kMemoryFullError;
  if (mToken.serial == 0) mToken = {getpid(), NextSerial(), 0};
  // Init frees the old block even when it fails, so the token must not go on announcing it. A
  // grown block has another size, by which Map on the other side knows that it has to map again.
  mToken.size = 0;
  const int error = Init(true, BlockName(mToken).text, RoundUp(size, kPageSize), mClientUser);
  if (!error) mToken.size = static_cast<UInt32>(Size());
  return error;
}

int SharedAudioBufferList::Map(const SharedABLToken& token) {
  if (token == mToken && Address()) return 0;
  mToken = {};
  const int error = Init(false, BlockName(token).text, token.size);
  mIsMapped = !error;
  if (mIsMapped) mToken = token;
  return error;
}

OSStatus SharedAudioBufferList::PrepareToWrite(const HvStreamBasicDescription& format, UInt32 bytesPerBuffer,
                                               UInt32 packetCapacity, AudioBufferList*& outList,
                                               AudioStreamPacketDescription*& outPacketDescriptions,
                                               UInt32 extraBytes) {
  const UInt32 buffers = format.NumberBuffers();
  if (buffers < 1 || buffers > kMostBuffers) Throw(kParameterError);
  if (const OSStatus status = Allocate(buffers, bytesPerBuffer, packetCapacity, extraBytes)) return status;
  // The list is built from this local copy, not from the block, so the other process cannot affect
  // the pointers handed out here. For 1000 bytes the stride is 1008 and byteSize stays 1000.
  const Header header = {buffers,
                         format.ChannelsPerBuffer(),
                         static_cast<UInt32>(RoundUp(bytesPerBuffer, kBufferAlignment)),
                         bytesPerBuffer,
                         packetCapacity,
                         {}};
  std::memcpy(Address(), &header, sizeof header);
  ShowBuffers(header, outList, outPacketDescriptions);
  return kNoError;
}

// Needs a block that PrepareToWrite has laid out. The stride stays, so the buffers do not move,
// but the extra bytes do: with two buffers at stride 1008, going from 10 packets to 4 moves their
// start from 2208 to 2112. Call GetExtraBytes after this, not before.
void SharedAudioBufferList::SetFilled(UInt32 byteSize, UInt32 packets) {
  auto* header = reinterpret_cast<Header*>(Address());
  header->byteSize = byteSize;
  header->packetCapacity = packets;
}

void SharedAudioBufferList::ShowBuffers(const Header& header, AudioBufferList*& outList,
                                        AudioStreamPacketDescription*& outPacketDescriptions) {
  mList = BufferListStorage(header.numberBuffers, header.channelsPerBuffer);
  UInt8* data = Address() + sizeof header;
  for (AudioBuffer& buffer : Buffers(mList.List())) {
    buffer = {header.channelsPerBuffer, header.byteSize, data};
    data += header.stride;
  }
  outList = &mList.List();
  // After the last buffer, data has reached the descriptions.
  outPacketDescriptions = header.packetCapacity ? reinterpret_cast<AudioStreamPacketDescription*>(data) : nullptr;
}

bool SharedAudioBufferList::GetHeader(Header& header) const {
  if (Size() < sizeof header) return false;
  // The other process can change the block at any time: each number is read once, then checked.
  const auto* words = reinterpret_cast<const volatile UInt32*>(Address());
  header = {words[0], words[1], words[2], words[3], words[4], {}};
  // The number of buffers is checked first to keep BlockSize from overflowing. A stride that is a
  // multiple of 16 is not rounded up again there, so the size checked is the one that ShowBuffers
  // walks through.
  return header.numberBuffers >= 1 && header.numberBuffers <= kMostBuffers && header.byteSize <= header.stride &&
         header.stride % kBufferAlignment == 0 &&
         BlockSize(header.numberBuffers, header.stride, header.packetCapacity) <= Size();
}

OSStatus SharedAudioBufferList::GetABLAndPacketDescs(AudioBufferList*& outList, UInt32& outPacketCapacity,
                                                     AudioStreamPacketDescription*& outPacketDescriptions) {
  Header header;
  if (!GetHeader(header)) return kParameterError;
  ShowBuffers(header, outList, outPacketDescriptions);
  outPacketCapacity = header.packetCapacity;
  return kNoError;
}

std::span<UInt8> SharedAudioBufferList::GetExtraBytes() {
  Header header;
  if (!GetHeader(header)) return {};
  // GetHeader has made sure that this offset is within the block, so subspan gets a valid one; at
  // the very end the span is empty.
  return std::span(Address(), Size()).subspan(BlockSize(header.numberBuffers, header.stride, header.packetCapacity));
}

OSStatus SharedAudioBufferList::CopyDataTo(UInt32 packetCount, AudioBufferList& destination,
                                           UInt32 destinationPacketCapacity,
                                           AudioStreamPacketDescription* destinationPacketDescriptions) {
  AudioBufferList* source;
  UInt32 packetCapacity;
  AudioStreamPacketDescription* packetDescriptions;
  if (const OSStatus status = GetABLAndPacketDescs(source, packetCapacity, packetDescriptions)) return status;
  if (destination.numberBuffers != source->numberBuffers) return StatusCC("bfc?");
  if (destinationPacketDescriptions && (packetCount > destinationPacketCapacity || packetCount > packetCapacity)) {
    return StatusCC("pkc?");
  }
  for (UInt32 i = 0; i < source->numberBuffers; ++i) {
    const AudioBuffer& from = source->buffers[i];
    AudioBuffer& to = destination.buffers[i];
    // On entry dataByteSize is the room in the destination, afterwards the size of the data. When
    // a later buffer is too small, those before it have already been overwritten.
    if (from.dataByteSize > to.dataByteSize) return StatusCC("bfs?");
    to.dataByteSize = from.dataByteSize;
    std::memcpy(to.data, from.data, from.dataByteSize);
  }
  // The check above guarantees packetCount <= packetCapacity, so with at least one packet the
  // source pointer is not null.
  if (destinationPacketDescriptions && packetCount > 0) {
    std::memcpy(destinationPacketDescriptions, packetDescriptions, packetCount * sizeof *packetDescriptions);
  }
  return kNoError;
}
