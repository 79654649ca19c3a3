/*
 * Reads the short NeXT/Sun header once, announces the format and skips to the audio, then reports
 * readiness when the first audio byte is there.
 */
#include "file/stream/NextAudioStream.h"

#include "file/formats/NextAudioFile.h"

bool NextAudioStream::ParseHeader() {
  // A negative offset means that the header is still unread; later calls only wait for audio.
  if (mDataOffset < 0) {
    const UInt8* bytes = Input().Peek(SNDSoundStruct::kSize);
    if (!bytes) return false;
    ByteReader reader(bytes, SNDSoundStruct::kSize, kFileStreamError_InvalidFile);
    const SNDSoundStruct header = SNDSoundStruct::Read(reader);
    if (header.channelCount == 0) Throw(kFileStreamError_InvalidFile);
    mDataFormat = ASBDfromSNDSoundStruct(header);
    mMaximumPacketSize = mDataFormat.bytesPerPacket;
    // Taken before the skip, while the position is still the header's start.
    mDataOffset = Input().Position() + header.dataLocation;
    if (header.dataSize != SNDSoundStruct::kUnknownDataSize && header.dataSize != 0) {
      mNumBytes = header.dataSize;
      mNumPackets = mNumBytes / mDataFormat.bytesPerPacket;
    }
    Announce(kFileProperty_FileType);
    Announce(kFileProperty_DataFormat);
    Announce(kFileProperty_NumberBytes);
    Announce(kFileProperty_DataOffset);
    Input().Skip(header.dataLocation);
  }
  if (!Input().Peek(1)) return false;
  Announce(kFileStreamProperty_ReadyToProducePackets);
  return true;
}
