#include "file/extended/ExtAudioFileReader.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Sonorix/AudioCodec.h"
#include "file/extended/PropertyCalls.h"
#include "file/extended/Stopwatch.h"
#include "platform/Saturate.h"

namespace {

void SetByteSizes(AudioBufferList& list, UInt32 size) {
  for (AudioBuffer& buffer : Buffers(list)) buffer.dataByteSize = size;
}

}  // namespace

void ExtAudioFileReader::Open(QLURLRef url) {
  AudioFileID file;
  ThrowIfError(AudioFileOpenURL(url, kFilePermission_Read, 0, &file), "open audio file");
  mOwnsFile = true;
  Wrap(file);
}

void ExtAudioFileReader::Wrap(AudioFileID file) {
  mFile = file;
  GetExistingFileInfo();
  mMagicCookie = GetFileBytes(mFile, kFileProperty_MagicCookie, "get audio file's magic cookie");
  InitFileMaxPacketSize();
  UpdateInternals();
}

void ExtAudioFileReader::PrepareConverter() {
  MakeConverter(mFileFormat, mClientFormat, kComponentType_Decoder, mMagicCookie);
  SetConverterChannelLayout(false, mFileLayout);
  SetConverterChannelLayout(true, mClientLayout);
  // This class drops the priming frames itself, also after a seek.
  const AudioConverterPrimeInfo none = {};
  AudioConverterSetProperty(mConverter.get(), kConverterProperty_PrimeInfo, sizeof none, &none);
}

void ExtAudioFileReader::UpdateInternals() {
  ExtAudioFile::UpdateInternals(kConverterProperty_MaximumOutputPacketSize);
  if (mClientFormat.IsPCM()) SeekTo(0);  // behind the priming frames
}

void ExtAudioFileReader::SetFilePacketTable(const AudioFilePacketTableInfo& info) {
  ExtAudioFile::SetFilePacketTable(info);
  const SInt64 position = FilePosition();
  UpdateInternals();
  if (mClientFormat.IsPCM()) Seek(position);
}

SInt64 ExtAudioFileReader::ClientFrames(SInt64 decodedFrames) const {
  return RoundFrames(static_cast<Float64>(decodedFrames) * mClientRateFactor);
}

SInt64 ExtAudioFileReader::FilePosition() const {
  const SInt64 clientFrames = mFramePosition - (mEndPosition - mValidFrames);
  return RoundFrames(static_cast<Float64>(clientFrames) / mClientRateFactor);
}

OSStatus ExtAudioFileReader::ReadInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                           AudioStreamPacketDescription** outPacketDescriptions, void* self) {
  return CatchStatus(kMemoryFullError, -1, [&] {
    return static_cast<ExtAudioFileReader*>(self)->ReadPackets(true, *ioPackets, *ioData, outPacketDescriptions);
  });
}

/// A converter gets whole buffers of ours, whatever it asks for; a client without one gets packets in its own.
OSStatus ExtAudioFileReader::ReadPackets(bool forConverter, UInt32& ioPackets, AudioBufferList& ioData,
                                         AudioStreamPacketDescription** outPacketDescriptions) {
  AudioBuffer& buffer = ioData.buffers[0];
  void* target = forConverter ? mIOBuffer : buffer.data;
  UInt32 packets = mPacketsPerBuffer;
  if (!forConverter) {
    if (mFileMaxPacketSize == 0) return kExtFileError_MaxPacketSizeUnknown;
    packets = std::min(ioPackets, buffer.dataByteSize / mFileMaxPacketSize);
  }
  packets = EndOnPage(std::min(packets, mPacketReadLimit));
  const UInt32 room = forConverter ? mIOCapacity : buffer.dataByteSize;
  ioPackets = 0;
  buffer.dataByteSize = 0;
  if (packets == 0) return kNoError;

  // Without a converter the descriptions are for our own counting, as many as we have.
  if (!mDescriptions.empty()) packets = std::min<UInt32>(packets, static_cast<UInt32>(mDescriptions.size()));
  AudioStreamPacketDescription* descriptions = mDescriptions.empty() ? nullptr : mDescriptions.data();
  UInt32 bytes = room;
  {
    const Stopwatch time(TimeInIO());
    if (const OSStatus status =
            AudioFileReadPacketData(mFile, true, &bytes, descriptions, mPacketPosition, &packets, target)) {
      return status;
    }
  }
  if (packets == 0) return kNoError;
  if (outPacketDescriptions) *outPacketDescriptions = descriptions;
  buffer.dataByteSize = bytes;
  buffer.data = target;
  mPacketPosition += packets;
  if (!IsClientPCM()) mFramePosition += FramesOf(packets, descriptions);
  ioPackets = packets;
  return kNoError;
}

/// Fills the client's buffers with up to so many frames, or packets when there is no converter.
UInt32 ExtAudioFileReader::Produce(UInt32 frames, AudioBufferList& ioData, const char* operation) {
  if (mConverter) {
    ThrowIfError(AudioConverterFillComplexBuffer(mConverter.get(), ReadInputProc, this, &frames, &ioData, nullptr),
                 operation);
  } else {
    ThrowIfError(ReadPackets(false, frames, ioData, nullptr), "read audio file");
  }
  return frames;
}

/// Decodes what lies before the wanted frame, with the client's buffers as scratch. False at the end of the file.
bool ExtAudioFileReader::SkipFrames(UInt32 capacity, AudioBufferList& ioData) {
  while (mFramesToSkip > 0) {
    const auto frames = static_cast<UInt32>(std::min<SInt64>(capacity, mFramesToSkip));
    if (const UInt32 perPacket = mFileFormat.framesPerPacket) mPacketReadLimit = (frames - 1) / perPacket + 1;
    const UInt32 skipped = Produce(frames, ioData, "convert audio packets (pcm read)");
    if (skipped == 0) return false;
    mFramesToSkip -= skipped;
    SetByteSizes(ioData, capacity * mClientMaxPacketSize);
  }
  return true;
}

UInt32 ExtAudioFileReader::Read(UInt32 frames, AudioBufferList& ioData) {
  if (LacksConverter()) return ExtAudioFile::Read(frames, ioData);
  RequireBuffers(ioData);
  const auto nothing = [&] {
    SetByteSizes(ioData, 0);
    return 0;
  };
  if (mFileMaxPacketSize == 0 && GetNumberFrames() <= 0) return nothing();  // a recording that was stopped at once
  if (mClientMaxPacketSize == 0) {
    throw HvXException("client maximum packet size is 0", kExtFileError_MaxPacketSizeUnknown);
  }
  if (!mIOBuffer) AllocateBuffers(false);

  UInt32 room = ioData.buffers[0].dataByteSize;
  for (const AudioBuffer& buffer : Buffers(ioData)) room = std::min(room, buffer.dataByteSize);
  const UInt32 capacity = room / mClientMaxPacketSize;
  frames = std::min(frames, capacity);
  if (frames == 0) return nothing();

  mPacketReadLimit = UINT32_MAX;
  if (IsClientPCM() && !SkipFrames(capacity, ioData)) return nothing();
  if (const UInt32 perPacket = mFileFormat.framesPerPacket) mPacketReadLimit = frames / perPacket + 1;
  frames = Produce(frames, ioData, "convert audio packets (read)");
  if (!IsClientPCM()) return frames;

  // The last packet may be longer than the recording.
  const SInt64 position = mFramePosition + frames;
  if (mValidFrames != 0 && position > mEndPosition) {
    const auto extra = static_cast<UInt32>(std::min<SInt64>(frames, position - mEndPosition));
    for (AudioBuffer& buffer : Buffers(ioData)) buffer.dataByteSize -= mClientFormat.bytesPerFrame * extra;
    frames -= extra;
    mFramePosition = mEndPosition;
  } else {
    mFramePosition = position;
  }
  return frames;
}

/// Packets that a decoder needs before the wanted one to give the same as without the seek.
UInt32 ExtAudioFileReader::PreRollPackets() const {
  if (!mConverter || mFileFormat.bitsPerChannel != 0) return 0;
  return mFileFormat.formatID == kFormatID_MP3 ? 10 : 1;  // MP3 frames keep parts of their data in earlier ones
}

void ExtAudioFileReader::SeekTo(SInt64 frame) {
  if (frame < 0 || !mClientFormat.IsPCM()) ExtAudioFile::SeekTo(frame);
  mPacketPosition = std::max<SInt64>(0, FrameToPacket(frame) - PreRollPackets());
  mFramesToSkip = ClientFrames(frame - (PacketToFrame(mPacketPosition) - mPrimingFrames));
  mEndPosition = frame + mValidFrames - ClientFrames(frame);
  mFramePosition = frame;
  if (mConverter) AudioConverterReset(mConverter.get());
}

SInt64 ExtAudioFileReader::FrameToPacket(SInt64 frame) const {
  if (mFileFormat.framesPerPacket != 0) return frame / mFileFormat.framesPerPacket;
  AudioFileFrameTranslation translation = {frame, 0, 0};
  ThrowIfError(GetFileProperty(mFile, kFileProperty_FrameToPacket, translation),
               "packet <-> frame translation failed for format with variable frames/packet");
  return translation.packet;
}

SInt64 ExtAudioFileReader::PacketToFrame(SInt64 packet) const {
  if (mFileFormat.framesPerPacket != 0) return packet * mFileFormat.framesPerPacket;
  AudioFileFrameTranslation translation = {0, packet, 0};
  ThrowIfError(GetFileProperty(mFile, kFileProperty_PacketToFrame, translation),
               "packet <-> frame translation unimplemented for format with variable frames/packet");
  return translation.frame;
}
