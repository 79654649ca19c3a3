/*
 * Moves audio between the client's buffers and the file, through the converter if there is one.
 * For reading, Read pulls through Produce, and the converter calls back into ReadPackets for file
 * data; Seek only sets positions and a number of frames that the next Read decodes and drops. For
 * writing, WriteNow lends the client's frames to the encoder, which fetches them through
 * WriteInputProc, and its packets go to the file. Asynchronous frames wait in mAsync and take the
 * same way later, on the writer thread or before a direct write, with mAsync->writing keeping the
 * two apart.
 */
#include <algorithm>
#include <thread>
#include <utility>

#include "file/extended/AsyncFrames.h"
#include "file/extended/ExtAudioFile.h"
#include "file/extended/ExtAudioFileAsyncWriteThread.h"
#include "file/extended/PropertyCalls.h"
#include "platform/threads/HostClock.h"

namespace {

constexpr SInt64 kPageSize = 4096;
constexpr OSStatus kNoInputNow = StatusCC("nein");
constexpr OSStatus kHardwareInUse = StatusCC("hwiu");

/// Adds the time until the end of the scope.
class Stopwatch {
 public:
  // With a null sum the clock is never read.
  explicit Stopwatch(UInt64* sum) : mSum(sum), mStart(sum ? mach_absolute_time() : 0) {}
  ~Stopwatch() {
    if (mSum) *mSum += mach_absolute_time() - mStart;
  }

 private:
  UInt64* const mSum;
  const UInt64 mStart;
};

void SetByteSizes(AudioBufferList& list, UInt32 size) {
  for (AudioBuffer& buffer : Buffers(list)) buffer.dataByteSize = size;
}

}  // namespace

// Reading

/// Fewer packets, so that a large transfer ends where a page of the file does.
UInt32 ExtAudioFile::EndOnPage(UInt32 packets) {
  const SInt64 size = mFileFormat.bytesPerPacket;
  // Packets of varying size can't be placed by arithmetic, and short transfers are left alone:
  // with 65536 for ioBufferSize, those under 49152 bytes.
  if (size == 0 || packets * size < SInt64{ioBufferSize} * 3 / 4) return packets;
  const SInt64 offset = FileDataOffset();
  const SInt64 end = offset + (mPacketPosition + packets) * size;
  // At most about an eighth of the packets is given up for the alignment, and at least one packet
  // remains.
  const SInt64 fewest = 7 * SInt64{packets} > 15 ? 7 * SInt64{packets} / 8 : 1;
  const SInt64 earliest = offset + (mPacketPosition + fewest) * size;
  // Goes back page by page until one starts on a packet boundary. With data at offset 44, 4-byte
  // packets and 16384 wanted from position 0, the end is 65580 and the page 65536, which leaves
  // 16373 packets.
  for (SInt64 page = end - end % kPageSize; page > earliest; page -= kPageSize) {
    if ((page - offset) % size == 0) return static_cast<UInt32>((page - offset) / size - mPacketPosition);
  }
  return packets;
}

OSStatus ExtAudioFile::ReadInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                     AudioStreamPacketDescription** outPacketDescriptions, void* self) {
  return CatchStatus(kMemoryFullError, -1, [&] {
    return static_cast<ExtAudioFile*>(self)->ReadPackets(true, *ioPackets, *ioData, outPacketDescriptions);
  });
}

/// A converter gets whole buffers of ours, whatever it asks for; a client without one gets packets in its own.
OSStatus ExtAudioFile::ReadPackets(bool forConverter, UInt32& ioPackets, AudioBufferList& ioData,
                                   AudioStreamPacketDescription** outPacketDescriptions) {
  AudioBuffer& buffer = ioData.buffers[0];
  void* target = forConverter ? mIOBuffer : buffer.data;
  UInt32 packets = mPacketsPerBuffer;
  if (!forConverter) {
    if (mFileMaxPacketSize == 0) return kExtFileError_MaxPacketSizeUnknown;
    packets = std::min(ioPackets, buffer.dataByteSize / mFileMaxPacketSize);
  }
  // mPacketReadLimit holds for a single call, not for the whole Read: it keeps a short request
  // from filling the entire buffer.
  packets = EndOnPage(std::min(packets, mPacketReadLimit));
  const UInt32 room = forConverter ? mIOCapacity : buffer.dataByteSize;
  // Cleared first, so that each early return reports no data. To the converter, no packets without
  // an error mean the end of the input.
  ioPackets = 0;
  buffer.dataByteSize = 0;
  if (packets == 0) return kNoError;

  // Without a converter the descriptions are for our own counting, as many as we have.
  if (!mDescriptions.empty()) packets = std::min<UInt32>(packets, static_cast<UInt32>(mDescriptions.size()));
  AudioStreamPacketDescription* descriptions = mDescriptions.empty() ? nullptr : mDescriptions.data();
  UInt32 bytes = room;
  {
    const Stopwatch time(mProfiling ? &mTimeInIO : nullptr);
    if (const OSStatus status =
            AudioFileReadPacketData(mFile, true, &bytes, descriptions, mPacketPosition, &packets, target)) {
      return status;
    }
  }
  if (packets == 0) return kNoError;
  if (outPacketDescriptions) *outPacketDescriptions = descriptions;
  buffer.dataByteSize = bytes;
  buffer.data = target;
  // The position moves only after a successful read, so a failed one leaves it where it was.
  mPacketPosition += packets;
  // For a PCM client Read moves the frame position instead, since it counts what comes out of the
  // converter.
  if (!IsClientPCM()) mFramePosition += FramesOf(packets, descriptions);
  ioPackets = packets;
  return kNoError;
}

SInt64 ExtAudioFile::FramesOf(UInt32 packets, const AudioStreamPacketDescription* descriptions) const {
  // With a fixed size it is a product: 3 packets of 1024 are 3072 frames. Otherwise the
  // descriptions are summed up, and without them the result is 0.
  if (mFileFormat.framesPerPacket != 0 || !descriptions) return SInt64{packets} * mFileFormat.framesPerPacket;
  SInt64 frames = 0;
  for (UInt32 i = 0; i < packets; ++i) frames += descriptions[i].variableFramesInPacket;
  return frames;
}

void ExtAudioFile::RequireBuffers(const AudioBufferList& data) const {
  const UInt32 buffers = mConverter ? mClientFormat.NumberBuffers() : 1;
  if (data.numberBuffers != buffers) throw HvXException("wrong number of buffers", kParameterError);
}

/// Fills the client's buffers with up to so many frames, or packets when there is no converter.
UInt32 ExtAudioFile::Produce(UInt32 frames, AudioBufferList& ioData, const char* operation) {
  if (mConverter) {
    // frames goes in as the number wanted and comes back as the number produced.
    ThrowIfError(AudioConverterFillComplexBuffer(mConverter.get(), ReadInputProc, this, &frames, &ioData, nullptr),
                 operation);
  } else {
    ThrowIfError(ReadPackets(false, frames, ioData, nullptr), "read audio file");
  }
  return frames;
}

/// Decodes what lies before the wanted frame, with the client's buffers as scratch. False at the end of the file.
bool ExtAudioFile::SkipFrames(UInt32 capacity, AudioBufferList& ioData) {
  // Goes in steps of the client's buffer: 2500 frames with room for 1024 are dropped as 1024, 1024
  // and 452.
  while (mFramesToSkip > 0) {
    const auto frames = static_cast<UInt32>(std::min<SInt64>(capacity, mFramesToSkip));
    // Rounded up to whole packets: with 1024 frames each, 452 frames need 1 packet and 1025 need
    // 2.
    if (const UInt32 perPacket = mFileFormat.framesPerPacket) mPacketReadLimit = (frames - 1) / perPacket + 1;
    const UInt32 skipped = Produce(frames, ioData, "convert audio packets (pcm read)");
    if (skipped == 0) return false;
    mFramesToSkip -= skipped;
    // Producing has set the sizes to what was filled. They must say how much room there is again
    // before the next step or the real read.
    SetByteSizes(ioData, capacity * mClientMaxPacketSize);
  }
  return true;
}

UInt32 ExtAudioFile::Read(UInt32 frames, AudioBufferList& ioData) {
  if (mState != State::kReading || LacksConverter()) {
    throw HvXException("can't read from this file", kExtFileError_InvalidOperationOrder);
  }
  RequireBuffers(ioData);
  if (mClientMaxPacketSize == 0) {
    throw HvXException("client maximum packet size is 0", kExtFileError_MaxPacketSizeUnknown);
  }
  if (!mIOBuffer) AllocateBuffers(false);

  UInt32 room = ioData.buffers[0].dataByteSize;
  for (const AudioBuffer& buffer : Buffers(ioData)) room = std::min(room, buffer.dataByteSize);
  // The smallest buffer decides: with 4096 and 2048 bytes and 4 bytes per frame, 512 frames fit.
  const UInt32 capacity = room / mClientMaxPacketSize;
  frames = std::min(frames, capacity);
  const auto nothing = [&] {
    SetByteSizes(ioData, 0);
    return 0;
  };
  if (frames == 0) return nothing();

  mPacketReadLimit = UINT32_MAX;
  if (IsClientPCM() && !SkipFrames(capacity, ioData)) return nothing();
  // One packet more than the division gives, since the wanted frames may begin inside a packet:
  // 1500 frames of 1024 per packet allow 2.
  if (const UInt32 perPacket = mFileFormat.framesPerPacket) mPacketReadLimit = frames / perPacket + 1;
  frames = Produce(frames, ioData, "convert audio packets (read)");
  // Here the result counts packets, and ReadPackets has already moved the frame position.
  if (!IsClientPCM()) return frames;

  // The last packet may be longer than the recording.
  const SInt64 position = mFramePosition + frames;
  if (mValidFrames != 0 && position > mEndPosition) {
    // Cuts what lies behind the end: 512 frames that reach position 10200 with the end at 10000
    // lose 200 and keep 312. The minimum keeps the count from going below 0 when the position was
    // past the end before.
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
UInt32 ExtAudioFile::PreRollPackets() const {
  // Linear PCM, recognised by its bits per channel, needs nothing from earlier packets.
  if (!mConverter || mFileFormat.bitsPerChannel != 0) return 0;
  return mFileFormat.formatID == kFormatID_MP3 ? 10 : 1;  // MP3 frames keep parts of their data in earlier ones
}

void ExtAudioFile::Seek(SInt64 frame) {
  // With another rate the position counts the client's frames since the last seek: it is no place in the file.
  if (frame == mFramePosition && mClientRateFactor == 1) return;
  if (mState != State::kReading || frame < 0 || !mClientFormat.IsPCM()) {
    throw HvXException("seek to frame in audio file", kExtFileError_InvalidSeek);
  }
  mPacketPosition = std::max<SInt64>(0, FrameToPacket(frame) - PreRollPackets());
  // The distance from the first decoded frame to the wanted one, in client frames. For MP3 with
  // 1152 frames per packet, frame 23040 is in packet 20 and reading starts at 10, which is frame
  // 11520. At equal rates 11520 frames are dropped, plus the priming frames.
  mFramesToSkip = ClientFrames(frame - (PacketToFrame(mPacketPosition) - mPrimingFrames));
  // The position starts at the file's frame but advances in client frames, so the end is shifted
  // to match. At a rate factor of 2 with 10000 valid client frames, a seek to 1000 puts the end at
  // 9000, which is 8000 client frames further on.
  mEndPosition = frame + mValidFrames - ClientFrames(frame);
  mFramePosition = frame;
  // Otherwise the converter would go on with input and decoder state from the old place.
  if (mConverter) AudioConverterReset(mConverter.get());
}

SInt64 ExtAudioFile::FrameToPacket(SInt64 frame) const {
  if (mFileFormat.framesPerPacket != 0) return frame / mFileFormat.framesPerPacket;
  AudioFileFrameTranslation translation = {frame, 0, 0};
  ThrowIfError(GetFileProperty(mFile, kFileProperty_FrameToPacket, translation),
               "packet <-> frame translation failed for format with variable frames/packet");
  return translation.packet;
}

// Gives the first frame of the packet, priming frames included; Seek takes those off.
SInt64 ExtAudioFile::PacketToFrame(SInt64 packet) const {
  if (mFileFormat.framesPerPacket != 0) return packet * mFileFormat.framesPerPacket;
  AudioFileFrameTranslation translation = {0, packet, 0};
  ThrowIfError(GetFileProperty(mFile, kFileProperty_PacketToFrame, translation),
               "packet <-> frame translation unimplemented for format with variable frames/packet");
  return translation.frame;
}

// Writing

OSStatus ExtAudioFile::Write(UInt32 frames, const AudioBufferList& data) {
  if (!mAsync) return WriteNow(frames, data);
  const std::lock_guard lock(mAsync->writing);
  // Frames stored earlier must reach the file first. An error among them is not returned here but
  // kept for the next asynchronous call or the finish.
  WriteWaitingFrames(true);
  return WriteNow(frames, data);
}

OSStatus ExtAudioFile::WriteNow(UInt32 frames, const AudioBufferList& data) {
  if (data.numberBuffers != (mConverter ? mClientFormat.NumberBuffers() : 1)) return kParameterError;
  if ((mState != State::kReadyToWrite && mState != State::kWriting) || LacksConverter()) {
    throw HvXException("can't write to this file", kExtFileError_InvalidOperationOrder);
  }
  if (!mIOBuffer) AllocateBuffers(false);
  if (mState != State::kWriting) mState = State::kWriting;

  if (!mConverter) {
    const UInt32 wanted = frames;
    ThrowIfError(WriteToFile(data.buffers[0].dataByteSize, nullptr, frames, data.buffers[0].data), "write audio file");
    // A short write without an error status still counts as a failure.
    return frames == wanted ? OSStatus{kNoError} : OSStatus{kFileError_Position};
  }
  mInputConsumed = false;
  mFramesToWrite = frames;
  // Only borrowed: the client's buffers have to stay valid until this call returns.
  mDataToWrite = &data;
  return WritePacketsFromEncoder();
}

OSStatus ExtAudioFile::WriteToFile(UInt32 bytes, const AudioStreamPacketDescription* descriptions, UInt32& ioPackets,
                                   const void* data) {
  const Stopwatch time(mProfiling ? &mTimeInIO : nullptr);
  const OSStatus status = AudioFileWritePackets(mFile, true, bytes, descriptions, mPacketPosition, &ioPackets, data);
  if (status != 0) return status;
  mPacketPosition += ioPackets;
  mFramePosition += FramesOf(ioPackets, descriptions);
  return kNoError;
}

OSStatus ExtAudioFile::WriteInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                      AudioStreamPacketDescription** outPacketDescriptions, void* self) {
  auto& file = *static_cast<ExtAudioFile*>(self);
  if (outPacketDescriptions) *outPacketDescriptions = nullptr;
  *ioPackets = 0;
  if (file.mFlushing) return kNoError;  // the end of the input: the encoder gives what it holds
  // This status says that input is missing for now, not that it has ended. An encoder of
  // 1024-frame packets that got 1500 frames can keep the other 476 for the next write.
  if (file.mFramesToWrite == 0) return kNoInputNow;

  for (UInt32 i = 0; i < ioData->numberBuffers; ++i) {
    // Hands over pointers without copying. WriteNow has checked that the client's list has as many
    // buffers as the format needs.
    ioData->buffers[i].data = file.mDataToWrite->buffers[i].data;
    ioData->buffers[i].dataByteSize = file.mClientFormat.bytesPerFrame * file.mFramesToWrite;
  }
  *ioPackets = std::exchange(file.mFramesToWrite, 0);
  // Lets the caller tell, when the codec turns out to be busy, whether the same frames must be
  // given again.
  file.mInputConsumed = true;
  return kNoError;
}

OSStatus ExtAudioFile::WritePacketsFromEncoder() {
  while (true) {
    // Set anew for each round, because the converter and the file both overwrite it with what they
    // did.
    UInt32 packets = mPacketsPerBuffer;
    AudioBufferList output = {1, {{mFileFormat.channelsPerFrame, mIOCapacity, mIOBuffer}}};
    AudioStreamPacketDescription* descriptions = mDescriptions.empty() ? nullptr : mDescriptions.data();
    const OSStatus status =
        AudioConverterFillComplexBuffer(mConverter.get(), WriteInputProc, this, &packets, &output, descriptions);
    if (status != 0 && status != kNoInputNow && status != kHardwareInUse) {
      throw HvXException("convert audio packets (write)", status);
    }
    // Packets can come together with one of the tolerated statuses, so they are written before the
    // status is looked at.
    if (packets != 0) {
      const UInt32 wanted = packets;
      OSStatus written = WriteToFile(output.buffers[0].dataByteSize, descriptions, packets, mIOBuffer);
      if (written == 0 && packets < wanted) written = kFileError_Position;
      if (written != 0) {
        AudioConverterReset(mConverter.get());
        throw HvXException("write audio file", written);
      }
    }
    if (status == kHardwareInUse) {
      return mInputConsumed ? kExtFileError_CodecUnavailable_InputConsumed
                            : kExtFileError_CodecUnavailable_InputNotConsumed;
    }
    // A normal write ends with the status for missing input; a flush ends when the encoder has no
    // more packets.
    if (status != 0 || packets == 0) return kNoError;
  }
}

OSStatus ExtAudioFile::FlushEncoder() {
  if (!mConverter) return kNoError;
  mFlushing = true;
  const OSStatus status = WritePacketsFromEncoder();
  mFlushing = false;
  // Has to follow the flush: how many trailing frames pad the last packet is settled only once the
  // encoder has finished.
  StorePriming();
  CopyEncoderCookieToFile(true);
  return status;
}

/// Tells the file which of its frames are the recording.
void ExtAudioFile::StorePriming() {
  AudioConverterPrimeInfo prime;
  AudioFilePacketTableInfo info;
  if (mFileFormat.bitsPerChannel != 0 || !IsFilePropertyWritable(mFile, kFileProperty_PacketTableInfo) ||
      GetConverterProperty(mConverter.get(), kConverterProperty_PrimeInfo, prime) != 0 ||
      GetFileProperty(mFile, kFileProperty_PacketTableInfo, info) != 0) {
    return;
  }
  // The total stays the same and only its division changes. With 10240 valid frames and no others
  // before, 2112 leading and 128 trailing frames leave 8000 valid.
  info.validFrames += info.primingFrames + info.remainderFrames - SInt64{prime.leadingFrames} - prime.trailingFrames;
  info.primingFrames = static_cast<SInt32>(prime.leadingFrames);
  info.remainderFrames = static_cast<SInt32>(prime.trailingFrames);
  ThrowIfError(AudioFileSetProperty(mFile, kFileProperty_PacketTableInfo, sizeof info, &info),
               "couldn't set packet table info on audio file");
}

// Writing from threads that must not wait

void ExtAudioFile::WriteFramesAsync(UInt32 frames, const AudioBufferList* data) {
  if (!mAsync) {
    if (mState != State::kReadyToWrite && mState != State::kWriting) {
      throw HvXException("can't write to this file", kExtFileError_InvalidOperationOrder);
    }
    const HvStreamBasicDescription format = StoredFormat();
    if (format.bytesPerFrame == 0) {
      throw HvXException("asynchronous writes need a client format", kExtFileError_InvalidDataFormat);
    }
    mState = State::kWriting;  // from now on the writer thread uses the file
    // 65536 bytes at 4 bytes per frame make 16384 frames; the maximum avoids 0 when one frame is
    // larger than the buffer size.
    mAsync = std::make_unique<AsyncFrames>(format, std::max<UInt32>(1, ioBufferSize / format.bytesPerFrame));
    // Last, because the writer thread may call PerformAsyncWrites at once, and that needs mAsync.
    ExtAudioFileAsyncWriteThread::AddClient(this);
  }
  if (frames != 0) {
    if (data->numberBuffers != StoredFormat().NumberBuffers())
      throw HvXException("wrong number of buffers", kParameterError);
    if (mAsync->Store(frames, *data)) ExtAudioFileAsyncWriteThread::Notify();
  }
  // The error may come from frames stored by an earlier call, since writing happens later on
  // another thread.
  ThrowIfError(mAsync->TakeError(), "");
}

// True makes the writer thread go round again instead of sleeping.
bool ExtAudioFile::PerformAsyncWrites() noexcept {
  const std::lock_guard lock(mAsync->writing);
  return WriteWaitingFrames(false);
}

bool ExtAudioFile::WriteWaitingFrames(bool all) noexcept {
  bool wrote = false;
  const OSStatus error = CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    do {
      UInt32 frames = std::min(mAsync->Waiting(), mAsync->FramesPerWrite());
      // The writer thread waits for a full portion, while a complete flush takes even a single
      // frame. With portions of 4096 and 5000 frames waiting, the thread leaves 904 for later.
      if (frames < (all ? 1 : mAsync->FramesPerWrite())) break;
      if (!all) frames = EndOnPage(frames);
      const AudioBufferList& data = mAsync->Fetch(frames);
      wrote = true;
      OSStatus status = WriteNow(frames, data);
      // A codec that is busy elsewhere will be free again. The writer thread does not wait for it here: it has other
      // files.
      for (int tries = 0; status == kExtFileError_CodecUnavailable_InputNotConsumed && tries < 40; ++tries) {
        if (!all) {
          // The frames stay first in line. Reporting that nothing was written lets the thread
          // sleep until the next wake-up instead of spinning on the busy codec.
          mAsync->PutBack(frames);
          wrote = false;
          return kNoError;
        }
        // Up to 40 tries of 250 ms, so about 10 seconds before the status counts as an error.
        std::this_thread::sleep_for(std::chrono::milliseconds(250));
        status = WriteNow(frames, data);
      }
      // When the input was consumed the encoder already has these frames, and giving them again
      // would double them.
      if (status != 0 && status != kExtFileError_CodecUnavailable_InputConsumed) return status;
    } while (all);
    return kNoError;
  });
  if (error != kNoError) mAsync->KeepError(error);
  return wrote;
}

OSStatus ExtAudioFile::FinishAsyncWrites() noexcept {
  // Must come first: it waits for a pass in progress, and afterwards this thread alone uses
  // mAsync, so the rest needs no lock.
  ExtAudioFileAsyncWriteThread::RemoveClient(this);
  WriteWaitingFrames(true);
  const OSStatus error = mAsync->TakeError();
  mAsync.reset();
  return error;
}
