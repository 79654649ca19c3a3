#include "file/extended/ExtAudioFileWriter.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "Sonorix/AudioCodec.h"
#include "file/extended/AsyncFrames.h"
#include "file/extended/ExtAudioFileAsyncWriteThread.h"
#include "file/extended/PropertyCalls.h"
#include "file/extended/Stopwatch.h"

namespace {

constexpr Float64 kDefaultSampleRate = 44100;
constexpr OSStatus kNoInputNow = StatusCC("nein");
constexpr OSStatus kHardwareInUse = StatusCC("hwiu");

}  // namespace

ExtAudioFileWriter::ExtAudioFileWriter() = default;

ExtAudioFileWriter::~ExtAudioFileWriter() { Close(); }

void ExtAudioFileWriter::CreateNew(QLURLRef url, OSType fileType, const AudioStreamBasicDescription& format,
                                   UInt32 flags, const AudioChannelLayout* layout) {
  mFileType = fileType;
  mFileFormat = format;
  if (layout) mFileLayout = layout;
  AudioStreamBasicDescription formatInFile = format;
  if (formatInFile.sampleRate == 0) formatInFile.sampleRate = kDefaultSampleRate;
  ThrowIfError(AudioFileCreateWithURL(url, fileType, &formatInFile, flags, &mFile), "create audio file");
  mOwnsFile = true;
  FileFormatChanged();
}

void ExtAudioFileWriter::Wrap(AudioFileID file) {
  mFile = file;
  GetExistingFileInfo();
  FileFormatChanged();
}

OSStatus ExtAudioFileWriter::Close() noexcept {
  OSStatus status = kNoError;
  const auto keepFirst = [&](OSStatus next) { status = status == kNoError ? next : status; };
  if (mAsync) keepFirst(FinishAsyncWrites());
  if (std::exchange(mHasFrames, false)) {
    keepFirst(CatchStatus(kMemoryFullError, -1, [&] { return FlushEncoder(); }));
  }
  keepFirst(CloseFile());
  return status;
}

void ExtAudioFileWriter::RequireNoFramesYet() const {
  if (mHasFrames) throw HvXException("audio file format not yet known", kExtFileError_InvalidOperationOrder);
}

void ExtAudioFileWriter::PrepareConverter() {
  MakeConverter(mClientFormat, mFileFormat, kComponentType_Encoder, {});
  SetConverterChannelLayout(false, mClientLayout);
  SetConverterChannelLayout(true, mFileLayout);
  FileFormatChanged();
}

void ExtAudioFileWriter::UpdateInternals() { ExtAudioFile::UpdateInternals(kConverterProperty_MaximumInputPacketSize); }

void ExtAudioFileWriter::ConverterChanged() {
  if (!mHasFrames) FileFormatChanged();
}

void ExtAudioFileWriter::SetFileChannelLayout(const HvAudioChannelLayout& layout) {
  mFileLayout = layout;
  FileFormatChanged();
}

/// What the encoder makes may differ from what it was asked for.
void ExtAudioFileWriter::TakeFormatFromEncoder() {
  AudioStreamBasicDescription format;
  ThrowIfError(GetConverterProperty(mConverter.get(), kConverterProperty_DestinationFormat, format),
               "get audio converter's output stream description");
  if (format.sampleRate == 0) format.sampleRate = mFileFormat.sampleRate;
  mFileFormat = format;
  if (const auto layout = MakeLayout(GetConverterBytes(mConverter.get(), kConverterProperty_OutputChannelLayout,
                                                       "couldn't get audio converter's output channel layout"))) {
    mFileLayout = *layout;
  }
}

/// Tells the file what it will hold now.
void ExtAudioFileWriter::FileFormatChanged() {
  if (mHasFrames) throw HvXException("new file not prepared", kExtFileError_InvalidOperationOrder);
  const HvStreamBasicDescription before = mFileFormat;
  if (mConverter) TakeFormatFromEncoder();

  if (!mFileFormat.IsEqual(before, false)) {
    if (mFileFormat.sampleRate == 0) mFileFormat.sampleRate = mClientFormat.sampleRate;
    if (mFileFormat.sampleRate == 0) {
      throw HvXException("file's sample rate is 0", kExtFileError_InvalidDataFormat);
    }
    ThrowIfError(
        AudioFileSetProperty(mFile, kFileProperty_DataFormat, sizeof(AudioStreamBasicDescription), &mFileFormat),
        "couldn't update file's data format");
  }
  const UInt32 defer = 1;
  AudioFileSetProperty(mFile, kFileProperty_DeferSizeUpdates, sizeof defer, &defer);

  if (mConverter) {
    CopyEncoderCookieToFile(false);
    ThrowIfError(GetConverterProperty(mConverter.get(), kConverterProperty_MaximumOutputPacketSize, mFileMaxPacketSize),
                 "get audio converter's maximum output packet size");
    AllocateBuffers(true);
  } else {
    InitFileMaxPacketSize();
  }

  if (mFileLayout.NumberChannels() > 2 && IsFilePropertyWritable(mFile, kFileProperty_ChannelLayout)) {
    const OSStatus status =
        AudioFileSetProperty(mFile, kFileProperty_ChannelLayout, mFileLayout.Size(), &mFileLayout.Layout());
    if (status != 0 && HvXException::sWarningHandler) {
      HvXException::sWarningHandler("could not set the file's channel layout", status);
    }
  }
  UpdateInternals();
  mPacketPosition = mFramePosition = 0;
}

void ExtAudioFileWriter::CopyEncoderCookieToFile(bool tolerateMP4) {
  const std::vector<UInt8> cookie =
      GetConverterBytes(mConverter.get(), kConverterProperty_EncoderCookie, "get audio converter's magic cookie");
  if (cookie.empty() || !IsFilePropertyWritable(mFile, kFileProperty_MagicCookie)) return;
  const OSStatus status =
      AudioFileSetProperty(mFile, kFileProperty_MagicCookie, static_cast<UInt32>(cookie.size()), cookie.data());
  const bool isMP4 = mFileType == kFileType_M4A || mFileType == kFileType_MP4;
  if (!(tolerateMP4 && isMP4)) ThrowIfError(status, "set audio file's magic cookie");
}

OSStatus ExtAudioFileWriter::Write(UInt32 frames, const AudioBufferList& data) {
  if (!mAsync) return WriteNow(frames, data);
  const std::lock_guard lock(mAsync->writing);
  WriteWaitingFrames(true);
  return WriteNow(frames, data);
}

OSStatus ExtAudioFileWriter::WriteNow(UInt32 frames, const AudioBufferList& data) {
  if (data.numberBuffers != (mConverter ? mClientFormat.NumberBuffers() : 1)) return kParameterError;
  if (LacksConverter()) return ExtAudioFile::Write(frames, data);
  if (!mIOBuffer) AllocateBuffers(false);
  mHasFrames = true;

  if (!mConverter) {
    const UInt32 wanted = frames;
    ThrowIfError(WriteToFile(data.buffers[0].dataByteSize, nullptr, frames, data.buffers[0].data), "write audio file");
    return frames == wanted ? OSStatus{kNoError} : OSStatus{kFileError_Position};
  }
  mInputConsumed = false;
  mFramesToWrite = frames;
  mDataToWrite = &data;
  const OSStatus status = WritePacketsFromEncoder();
  if (status != kExtFileError_CodecUnavailable_InputNotConsumed) mFramesAhead -= std::min(frames, mFramesAhead);
  return status;
}

OSStatus ExtAudioFileWriter::WriteToFile(UInt32 bytes, const AudioStreamPacketDescription* descriptions,
                                         UInt32& ioPackets, const void* data) {
  const Stopwatch time(TimeInIO());
  const OSStatus status = AudioFileWritePackets(mFile, true, bytes, descriptions, mPacketPosition, &ioPackets, data);
  if (status != 0 && !mConverter) return status;  // the next attempt writes over what did fit
  mPacketPosition += ioPackets;
  mFramePosition += FramesOf(ioPackets, descriptions);
  return status;
}

OSStatus ExtAudioFileWriter::WriteInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                            AudioStreamPacketDescription** outPacketDescriptions, void* self) {
  auto& file = *static_cast<ExtAudioFileWriter*>(self);
  if (outPacketDescriptions) *outPacketDescriptions = nullptr;
  *ioPackets = 0;
  if (file.mFlushing) return kNoError;  // the end of the input: the encoder gives what it holds
  if (file.mFramesToWrite <= file.mFramesAhead) return kNoInputNow;

  const UInt32 frameSize = file.mClientFormat.bytesPerFrame;
  const UInt32 taken = std::exchange(file.mFramesAhead, file.mFramesToWrite);
  *ioPackets = file.mFramesToWrite - taken;
  for (UInt32 i = 0; i < ioData->numberBuffers; ++i) {
    ioData->buffers[i].data = static_cast<UInt8*>(file.mDataToWrite->buffers[i].data) + size_t{taken} * frameSize;
    ioData->buffers[i].dataByteSize = frameSize * *ioPackets;
  }
  file.mInputConsumed = true;
  return kNoError;
}

OSStatus ExtAudioFileWriter::WriteOrKeep(UInt32 bytes, const AudioStreamPacketDescription* descriptions, UInt32 packets,
                                         const UInt8* data) {
  UInt32 written = mKept.packets == 0 ? packets : 0;
  const OSStatus status = written > 0 ? WriteToFile(bytes, descriptions, written, data) : OSStatus{kNoError};
  if (written == packets) return status;
  const SInt64 start = descriptions ? descriptions[written].startOffset : SInt64{written} * mFileFormat.bytesPerPacket;
  for (UInt32 i = written; descriptions && i < packets; ++i) {
    mKept.descriptions.push_back(descriptions[i]);
    mKept.descriptions.back().startOffset += static_cast<SInt64>(mKept.bytes.size()) - start;
  }
  mKept.bytes.insert(mKept.bytes.end(), data + start, data + bytes);
  mKept.packets += packets - written;
  return status == 0 ? OSStatus{kFileError_Position} : status;
}

OSStatus ExtAudioFileWriter::WritePacketsFromEncoder() {
  if (const KeptPackets kept = std::exchange(mKept, {}); kept.packets != 0) {
    const auto* descriptions = kept.descriptions.empty() ? nullptr : kept.descriptions.data();
    ThrowIfError(WriteOrKeep(static_cast<UInt32>(kept.bytes.size()), descriptions, kept.packets, kept.bytes.data()),
                 "write audio file");
  }
  OSStatus written = kNoError;
  while (true) {
    UInt32 packets = mPacketsPerBuffer;
    AudioBufferList output = {1, {{mFileFormat.channelsPerFrame, mIOCapacity, mIOBuffer}}};
    AudioStreamPacketDescription* descriptions = mDescriptions.empty() ? nullptr : mDescriptions.data();
    const OSStatus status =
        AudioConverterFillComplexBuffer(mConverter.get(), WriteInputProc, this, &packets, &output, descriptions);
    if (status != 0 && status != kNoInputNow && status != kHardwareInUse) {
      mFramesAhead = 0;  // what became of them is not known
      throw HvXException("convert audio packets (write)", status);
    }
    if (packets != 0) {
      const OSStatus next =
          WriteOrKeep(output.buffers[0].dataByteSize, descriptions, packets, static_cast<const UInt8*>(mIOBuffer));
      if (written == 0) written = next;
    }
    if (status != 0 || packets == 0) {
      ThrowIfError(written, "write audio file");
      if (status != kHardwareInUse) return kNoError;
      return mInputConsumed ? kExtFileError_CodecUnavailable_InputConsumed
                            : kExtFileError_CodecUnavailable_InputNotConsumed;
    }
  }
}

OSStatus ExtAudioFileWriter::FlushEncoder() {
  if (!mConverter) return kNoError;
  mFlushing = true;
  // On a full disk the file is shorter, but its sound starts where it should.
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] { return WritePacketsFromEncoder(); });
  StorePriming();
  CopyEncoderCookieToFile(true);
  return status;
}

/// Tells the file which of its frames are the recording.
void ExtAudioFileWriter::StorePriming() {
  AudioConverterPrimeInfo prime;
  AudioFilePacketTableInfo info;
  if (mFileFormat.bitsPerChannel != 0 || !IsFilePropertyWritable(mFile, kFileProperty_PacketTableInfo) ||
      GetConverterProperty(mConverter.get(), kConverterProperty_PrimeInfo, prime) != 0 ||
      GetFileProperty(mFile, kFileProperty_PacketTableInfo, info) != 0) {
    return;
  }
  if (mKept.packets != 0) prime.trailingFrames = 0;  // they are in a packet that did not fit
  info.validFrames += info.primingFrames + info.remainderFrames - SInt64{prime.leadingFrames} - prime.trailingFrames;
  if (info.validFrames < 0) return;
  info.primingFrames = static_cast<SInt32>(prime.leadingFrames);
  info.remainderFrames = static_cast<SInt32>(prime.trailingFrames);
  ThrowIfError(AudioFileSetProperty(mFile, kFileProperty_PacketTableInfo, sizeof info, &info),
               "couldn't set packet table info on audio file");
}

// Writing from threads that must not wait

void ExtAudioFileWriter::WriteFramesAsync(UInt32 frames, const AudioBufferList* data) {
  if (!mAsync) {
    const HvStreamBasicDescription format = StoredFormat();
    if (format.bytesPerFrame == 0) {
      throw HvXException("asynchronous writes need a client format", kExtFileError_InvalidDataFormat);
    }
    mHasFrames = true;  // from now on the writer thread uses the file
    mAsync = std::make_unique<AsyncFrames>(format, std::max<UInt32>(1, ioBufferSize / format.bytesPerFrame));
    ExtAudioFileAsyncWriteThread::AddClient(this);
  }
  if (frames != 0) {
    if (data->numberBuffers != StoredFormat().NumberBuffers())
      throw HvXException("wrong number of buffers", kParameterError);
    if (mAsync->Store(frames, *data)) ExtAudioFileAsyncWriteThread::Notify();
  }
  ThrowIfError(mAsync->TakeError(), "");
}

bool ExtAudioFileWriter::PerformAsyncWrites() noexcept {
  const std::lock_guard lock(mAsync->writing);
  return WriteWaitingFrames(false);
}

bool ExtAudioFileWriter::WriteWaitingFrames(bool all) noexcept {
  bool wrote = false;
  const OSStatus error = CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    do {
      UInt32 frames = std::min(mAsync->Waiting(), mAsync->FramesPerWrite());
      if (frames < (all ? 1 : mAsync->FramesPerWrite())) break;
      if (!all) frames = EndOnPage(frames);
      const AudioBufferList& data = mAsync->Fetch(frames);
      wrote = true;
      OSStatus status = WriteNow(frames, data);
      // A codec that is busy elsewhere will be free again. The writer thread does not wait for it here: it has other
      // files.
      for (int tries = 0; status == kExtFileError_CodecUnavailable_InputNotConsumed && tries < 40; ++tries) {
        if (!all) {
          mAsync->PutBack(frames);
          wrote = false;
          return kNoError;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(250));
        status = WriteNow(frames, data);
      }
      if (status != 0 && status != kExtFileError_CodecUnavailable_InputConsumed) return status;
    } while (all);
    return kNoError;
  });
  if (error != kNoError) {
    mAsync->KeepError(error);
    mFramesAhead = 0;  // nobody gives these again
  }
  return wrote;
}

OSStatus ExtAudioFileWriter::FinishAsyncWrites() noexcept {
  ExtAudioFileAsyncWriteThread::RemoveClient(this);
  WriteWaitingFrames(true);
  const OSStatus error = mAsync->TakeError();
  mAsync.reset();
  return error;
}
