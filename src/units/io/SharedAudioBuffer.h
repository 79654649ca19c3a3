#pragma once

#include "units/io/CompressedInput.h"
#include "utility/HvBufferList.h"
#include "utility/ipc/SharableMemoryBlock.h"

/// The sound of one direction on its way between the media server and an application's I/O unit, a cycle at a time.
/// Both sides know how it lies from the format alone. The server creates the memory and never believes what it finds in
/// it: the application can write there at any time.
class SharedAudioBuffer {
 public:
  static constexpr UInt32 kMostFrames = 4096;

  /// At the start of compressed input. Descriptions, metadata and packets follow.
  struct CompressedCycle {
    UInt32 maximumPackets;
    UInt32 maximumPacketSize;
    UInt32 sequence;  // grows with every cycle
    UInt32 packets;
    UInt32 metadataSize;
    UInt32 dataSize;
  };

  /// For the server: new memory, all zeros, that a client of that user may map. Throws.
  void Create(bool isInput, UInt32 client, const HvStreamBasicDescription& format,
              const AQIOCompressedInputParams& limits, uid_t user);
  /// For the application. Throws when the memory does not fit the format.
  void Map(bool isInput, UInt32 client, const HvStreamBasicDescription& format,
           const AQIOCompressedInputParams& limits);
  void Free() { mBlock.Free(); }
  /// For the server: silence.
  void Clear();

  bool IsThere() const { return mBlock.Address() != nullptr; }
  const HvStreamBasicDescription& Format() const { return mFormat; }
  const AQIOCompressedInputParams& Limits() const { return mLimits; }
  bool IsCompressed() const { return mFormat.bytesPerFrame == 0; }

  /// The buffers of so many frames, kMostFrames at most; of compressed input always the room for packets.
  AudioBufferList& GetBufferList(UInt32 frames);

  // Of compressed input.
  CompressedCycle& Cycle() { return *reinterpret_cast<CompressedCycle*>(mBlock.Address()); }
  AudioStreamPacketDescription* PacketDescriptions() {
    return reinterpret_cast<AudioStreamPacketDescription*>(mBlock.Address() + sizeof(CompressedCycle));
  }

  /// What comes beside the sound: its size, and room for Limits().metadataSize bytes. Null when there is none.
  UInt32* MetadataSize();
  UInt8* Metadata();

 private:
  void InitAudio(bool create, bool isInput, UInt32 client, const HvStreamBasicDescription& format,
                 const AQIOCompressedInputParams& limits, uid_t user);
  size_t MetadataOffset() const;

  SharableMemoryBlock mBlock;
  HvStreamBasicDescription mFormat;
  AQIOCompressedInputParams mLimits;
  BufferListStorage mList;
};
