#pragma once

#include "utility/HvBufferList.h"
#include "utility/ipc/SharableMemoryBlock.h"

/// Tells another process where a buffer list lies.
struct SharedABLToken {
  SInt32 creator;  // process id
  UInt32 serial;
  UInt32 size;  // 0 while there is no block

  bool operator==(const SharedABLToken&) const = default;
};
static_assert(sizeof(SharedABLToken) == 12);

/// An audio buffer list with packet descriptions in one block of memory. One side creates the block, either may fill
/// it, the other one reads it afterwards.
class SharedAudioBufferList : public SharableMemoryBlock {
 public:
  /// The client's user may map what is created.
  explicit SharedAudioBufferList(uid_t clientUser = geteuid()) : mClientUser(clientUser) {}

  /// The bytes that such a list takes, with room behind it. Blocks are rounded up to whole pages.
  static UInt64 BlockSize(UInt64 buffers, UInt64 bytesPerBuffer, UInt64 packetCapacity, UInt64 extraBytes = 0);

  /// Makes room, keeping a block that is large enough. -50 for more than 2 GiB, -108 when a smaller block is mapped:
  /// only its creator can replace it.
  OSStatus Allocate(UInt32 buffers, UInt32 bytesPerBuffer, UInt32 packetCapacity, UInt32 extraBytes = 0);
  const SharedABLToken& GetToken() const { return mToken; }
  /// Maps another process's block, if it is not the one that is mapped. 0 or an error number.
  int Map(const SharedABLToken& token);

  /// Lays the block out for a format and hands out the list to fill. Throws -50 for a format with more buffers than
  /// 64, or none. The descriptions are null when there is no room wanted for any.
  OSStatus PrepareToWrite(const HvStreamBasicDescription& format, UInt32 bytesPerBuffer, UInt32 packetCapacity,
                          AudioBufferList*& outList, AudioStreamPacketDescription*& outPacketDescriptions,
                          UInt32 extraBytes = 0);
  /// After a list was filled with less than there is room for: the bytes of each buffer and the packet descriptions.
  void SetFilled(UInt32 byteSize, UInt32 packets);
  /// The list as the block's header has it; -50 when the header makes no sense.
  OSStatus GetABLAndPacketDescs(AudioBufferList*& outList, UInt32& outPacketCapacity,
                                AudioStreamPacketDescription*& outPacketDescriptions);
  /// The room behind the list and its filled packet descriptions, for either side; none when the header makes no sense.
  std::span<UInt8> GetExtraBytes();
  /// Copies buffers, whose sizes are then those of the data, and so many packet descriptions, if they are wanted.
  /// 'bfc?', 'bfs?', 'pkc?': another number of buffers, too much data for one, too many packets.
  OSStatus CopyDataTo(UInt32 packetCount, AudioBufferList& destination, UInt32 destinationPacketCapacity,
                      AudioStreamPacketDescription* destinationPacketDescriptions);

 private:
  struct Header;

  /// Reads the header once. False when it leaves the block.
  bool GetHeader(Header& header) const;
  void ShowBuffers(const Header& header, AudioBufferList*& outList,
                   AudioStreamPacketDescription*& outPacketDescriptions);

  const uid_t mClientUser;
  SharedABLToken mToken{};
  bool mIsMapped = false;  // another's block
  BufferListStorage mList{0};
};

using AQMixerSharedBufferList = SharedAudioBufferList;
