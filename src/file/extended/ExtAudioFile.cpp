#include "file/extended/ExtAudioFile.h"

#include <algorithm>
#include <cmath>

#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioFormat.h"
#include "file/extended/AsyncFrames.h"
#include "file/extended/ExtAudioFileAsyncWriteThread.h"
#include "file/extended/PropertyCalls.h"
#include "platform/Saturate.h"
#include "utility/HvHostTimeBase.h"
#include "utility/HvQLCollections.h"

namespace {

constexpr UInt32 kHardwareCodecName = FourCC("hwrz");  // a converter has this property when its codec is hardware
constexpr UInt32 kConverterInstrumentation = FourCC("$ind");
constexpr UInt32 kConverterInstrumentationSwitch = FourCC("$ins");
constexpr Float64 kDefaultSampleRate = 44100;
/// Frames that every decoder of MPEG layer 3 puts before those that the file tells of.
constexpr UInt32 kLayer3DecoderDelay = 529;

bool UsesHardwareCodec(AudioConverterRef converter) {
  QLStringRef name = nullptr;
  const bool found = GetConverterProperty(converter, kHardwareCodecName, name) == 0;
  QLRelease(name);
  return found;
}

/// A layout from a property's value; none when it is not whole.
std::optional<HvAudioChannelLayout> MakeLayout(const std::vector<UInt8>& bytes) {
  if (!IsWholeChannelLayout(bytes.data(), bytes.size())) return std::nullopt;
  return HvAudioChannelLayout(reinterpret_cast<const AudioChannelLayout*>(bytes.data()));
}

SInt64 Round(Float64 frames) { return SaturateTo<SInt64>(std::floor(frames + 0.5)); }

}  // namespace

void ExtAudioFile::ConverterDisposer::operator()(AudioConverterRef converter) const {
  if (UsesHardwareCodec(converter)) AudioConverterReleaseHardwareCodec(converter);
  AudioConverterDispose(converter);
}

ExtAudioFile::ExtAudioFile() = default;

ExtAudioFile::~ExtAudioFile() { Close(); }

void ExtAudioFile::RequireClosed() const {
  if (mState != State::kClosed) throw HvXException("file already open", kExtFileError_InvalidOperationOrder);
}

void ExtAudioFile::Open(QLURLRef url) {
  RequireClosed();
  ThrowIfError(AudioFileOpenURL(url, kFilePermission_Read, 0, &mFile), "open audio file");
  mOwnsFile = true;
  mState = State::kReading;
  GetExistingFileInfo();
}

void ExtAudioFile::Wrap(AudioFileID file, bool forWriting) {
  RequireClosed();
  mFile = file;
  mOwnsFile = false;
  mState = forWriting ? State::kReadyToWrite : State::kReading;
  GetExistingFileInfo();
  if (forWriting) FileFormatChanged();
}

void ExtAudioFile::CreateNew(QLURLRef url, OSType fileType, const AudioStreamBasicDescription& format, UInt32 flags,
                             const AudioChannelLayout* layout) {
  RequireClosed();
  mFileType = fileType;
  mFileFormat = format;
  if (layout) mFileLayout = layout;
  mState = State::kCreating;
  FileFormatChanged(url, fileType, flags);
}

OSStatus ExtAudioFile::Close() noexcept {
  if (mState == State::kClosed) return kNoError;
  OSStatus status = kNoError;
  const auto keepFirst = [&](OSStatus next) { status = status == kNoError ? next : status; };

  if (mAsync) keepFirst(FinishAsyncWrites());
  if (mState == State::kWriting) keepFirst(CatchStatus(kMemoryFullError, -1, [&] { return FlushEncoder(); }));
  mConverter.reset();
  if (mOwnsFile) keepFirst(AudioFileClose(mFile));
  mFile = nullptr;
  mOwnIOBuffer.reset();
  mIOBuffer = nullptr;
  mIOCapacity = 0;
  mState = State::kClosed;
  return status;
}

// The file's format

/// Chooses the best of the formats in which the file can be decoded here.
bool ExtAudioFile::FindPlayableFormat() {
  const std::vector<UInt8> list = GetFileBytes(mFile, kFileProperty_FormatList, "get audio file's format list");
  UInt32 index, size = sizeof index;
  const OSStatus status = AudioFormatGetProperty(kFormatProperty_FirstPlayableFormat, static_cast<UInt32>(list.size()),
                                                 list.data(), &size, &index);
  if (status != 0 || index >= list.size() / sizeof(AudioFormatListItem)) return false;

  AudioFormatListItem item;
  std::memcpy(&item, list.data() + index * sizeof item, sizeof item);
  mFileFormat = item.format;
  constexpr UInt32 kUnknownLayout = 0xFFFF0000;
  if ((item.channelLayoutTag & kUnknownLayout) != kUnknownLayout) mFileLayout.SetWithTag(item.channelLayoutTag);
  return true;
}

void ExtAudioFile::GetExistingFileInfo() {
  const bool playable = FindPlayableFormat();
  AudioStreamBasicDescription base;
  ThrowIfError(GetFileProperty(mFile, kFileProperty_DataFormat, base), "get audio file's data format");
  if (!playable) {
    mFileFormat = base;
    if (const auto layout =
            MakeLayout(GetFileBytes(mFile, kFileProperty_ChannelLayout, "get audio file's channel layout"))) {
      mFileLayout = *layout;
    }
  }
  const bool ratesDiffer = base.sampleRate != 0 && mFileFormat.sampleRate != 0;
  mDecodedRateFactor = ratesDiffer ? mFileFormat.sampleRate / base.sampleRate : 1;

  if (mState != State::kReading) return;
  mMagicCookie = GetFileBytes(mFile, kFileProperty_MagicCookie, "get audio file's magic cookie");
  InitFileMaxPacketSize();
  UpdateInternals();
}

void ExtAudioFile::InitFileMaxPacketSize() {
  const OSStatus status = GetFileProperty(mFile, kFileProperty_PacketSizeUpperBound, mFileMaxPacketSize);
  if (status != 0) {
    if (!mFileFormat.IsPCM()) throw HvXException("get audio file's maximum packet size", status);
    mFileMaxPacketSize = mFileFormat.bytesPerFrame;
  }
  AllocateBuffers(true);
}

/// What the encoder makes may differ from what it was asked for.
void ExtAudioFile::TakeFormatFromEncoder() {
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

/// Makes the file, or tells it what it will hold now.
void ExtAudioFile::FileFormatChanged(QLURLRef url, OSType fileType, UInt32 flags) {
  if (mState != State::kCreating && mState != State::kReadyToWrite) {
    throw HvXException("new file not prepared", kExtFileError_InvalidOperationOrder);
  }
  const HvStreamBasicDescription before = mFileFormat;
  if (mConverter) TakeFormatFromEncoder();

  if (mState == State::kCreating) {
    AudioStreamBasicDescription format = mFileFormat;
    if (format.sampleRate == 0) format.sampleRate = kDefaultSampleRate;
    ThrowIfError(AudioFileCreateWithURL(url, fileType, &format, flags, &mFile), "create audio file");
    mOwnsFile = true;
    mState = State::kReadyToWrite;
  } else if (!mFileFormat.IsEqual(before, false)) {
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

void ExtAudioFile::CopyEncoderCookieToFile(bool tolerateMP4) {
  mMagicCookie =
      GetConverterBytes(mConverter.get(), kConverterProperty_EncoderCookie, "get audio converter's magic cookie");
  if (mMagicCookie.empty() || !IsFilePropertyWritable(mFile, kFileProperty_MagicCookie)) return;
  const OSStatus status = AudioFileSetProperty(mFile, kFileProperty_MagicCookie,
                                               static_cast<UInt32>(mMagicCookie.size()), mMagicCookie.data());
  const bool isMP4 = mFileType == kFileType_M4A || mFileType == kFileType_MP4;
  if (!(tolerateMP4 && isMP4)) ThrowIfError(status, "set audio file's magic cookie");
}

/// Derives what depends on the converter and the file's format.
void ExtAudioFile::UpdateInternals() {
  mPrimingFrames = 0;
  mValidFrames = 0;
  const bool ratesKnown = mClientFormat.sampleRate != 0 && mFileFormat.sampleRate != 0;
  mClientRateFactor = mConverter && ratesKnown ? mClientFormat.sampleRate / mFileFormat.sampleRate : 1;
  if (!mConverter) {
    mClientMaxPacketSize = mFileMaxPacketSize;
  } else {
    const UInt32 clientSide = mState == State::kReading ? kConverterProperty_MaximumOutputPacketSize
                                                        : kConverterProperty_MaximumInputPacketSize;
    ThrowIfError(GetConverterProperty(mConverter.get(), clientSide, mClientMaxPacketSize),
                 "get audio converter's maximum packet size");
    AudioFilePacketTableInfo info;
    if (mFileFormat.bitsPerChannel == 0 && GetFilePacketTable(info) == 0) {
      mPrimingFrames = static_cast<UInt32>(Round(std::max(info.primingFrames, 0) * mDecodedRateFactor));
      if (mFileFormat.formatID == kFormatID_MP3 && mPrimingOverride < 0) mPrimingFrames += kLayer3DecoderDelay;
      mValidFrames =
          Round(mDecodedRateFactor * mClientRateFactor * static_cast<Float64>(std::max<SInt64>(info.validFrames, 0)));
    }
    EnableProfiling(mProfiling);
  }
  if (mState == State::kReading && mClientFormat.IsPCM()) {
    mFramePosition = -1;
    Seek(0);  // behind the priming frames
  }
}

// The client's format

void ExtAudioFile::SetClientFormat(const HvStreamBasicDescription& format, const HvAudioChannelLayout* layout) {
  if (!format.IsPCM()) throw HvXException("non-PCM client format on audio file", kExtFileError_NonPCMClientFormat);
  if (layout && layout->NumberChannels() != 0 && layout->NumberChannels() != format.channelsPerFrame) {
    throw HvXException("inappropriate channel map", kExtFileError_BadChannelLayout);
  }
  const bool formatChanged = mClientFormat.formatID == 0 || !(mClientFormat == format);
  const bool layoutChanged = layout ? !(*layout == mClientLayout) : mClientLayout.NumberChannels() != 0;
  if (!formatChanged && !layoutChanged && !LacksConverter()) return;
  if (mState == State::kClosed || mState == State::kWriting) {
    throw HvXException("audio file format not yet known", kExtFileError_InvalidOperationOrder);
  }

  if (formatChanged) mConverter.reset();
  mClientFormat = format;
  mClientLayout = layout ? *layout : HvAudioChannelLayout();
  const bool layoutsDiffer = mClientLayout.NumberChannels() != 0 && mFileLayout.NumberChannels() != 0 &&
                             mClientLayout.Tag() != mFileLayout.Tag();
  if (!layoutsDiffer && mClientFormat == mFileFormat) {
    mConverter.reset();
  } else {
    MakeConverter();
  }
  UpdateInternals();
}

void ExtAudioFile::MakeConverter() {
  const bool reading = mState == State::kReading;
  if (!mConverter) {
    const AudioStreamBasicDescription& source = reading ? mFileFormat : mClientFormat;
    const AudioStreamBasicDescription& destination = reading ? mClientFormat : mFileFormat;
    const AudioClassDescription codec = {reading ? kComponentType_Decoder : kComponentType_Encoder,
                                         mFileFormat.formatID, codecManufacturer};
    AudioConverterRef converter = nullptr;
    ThrowIfError(codecManufacturer != 0 ? AudioConverterNewSpecific(&source, &destination, 1, &codec, &converter)
                                        : AudioConverterNew(&source, &destination, &converter),
                 "create audio converter");
    mConverter.reset(converter);
    if (reading && !mMagicCookie.empty()) {
      SetConverterProperty(kConverterProperty_DecoderCookie, static_cast<UInt32>(mMagicCookie.size()),
                           mMagicCookie.data(), mFileFormat.IsPCM());
    }
    if (UsesHardwareCodec(converter)) {
      ThrowIfError(AudioConverterAcquireHardwareCodec(converter), "couldn't acquire hardware");
    }
  }
  SetConverterChannelLayout(false, reading ? mFileLayout : mClientLayout);
  SetConverterChannelLayout(true, reading ? mClientLayout : mFileLayout);
  if (reading) {
    // This class drops the priming frames itself, also after a seek.
    const AudioConverterPrimeInfo none = {};
    AudioConverterSetProperty(mConverter.get(), kConverterProperty_PrimeInfo, sizeof none, &none);
  } else if (mState == State::kReadyToWrite) {
    FileFormatChanged();
  }
}

void ExtAudioFile::SetConverterChannelLayout(bool output, const HvAudioChannelLayout& layout) {
  if (layout.NumberChannels() == 0) return;
  const OSStatus status = AudioConverterSetProperty(
      mConverter.get(), output ? kConverterProperty_OutputChannelLayout : kConverterProperty_InputChannelLayout,
      layout.Size(), &layout.Layout());
  // Mono and stereo need no layout.
  if (status == 0 || status == kConverterError_OperationNotSupported || layout.NumberChannels() < 3) return;
  throw HvXException(
      output ? "couldn't set converter's output channel layout" : "couldn't set converter's input channel layout",
      status);
}

void ExtAudioFile::SetFileChannelLayout(const HvAudioChannelLayout& layout) {
  mFileLayout = layout;
  if (mState != State::kReading) FileFormatChanged();
}

void ExtAudioFile::SetConverterProperty(UInt32 propertyID, UInt32 size, const void* value, bool ignoreErrors) {
  const OSStatus status = AudioConverterSetProperty(mConverter.get(), propertyID, size, value);
  if (!ignoreErrors) ThrowIfError(status, "set audio converter property");
  UpdateInternals();
  if (mState == State::kReadyToWrite) FileFormatChanged();
}

QLArrayRef ExtAudioFile::GetConverterConfig() const {
  QLArrayRef settings = nullptr;
  ThrowIfError(GetConverterProperty(mConverter.get(), kConverterProperty_Settings, settings),
               "get converter property settings");
  return settings;
}

// Buffers

void ExtAudioFile::AllocateBuffers(bool allowUnknownSize) {
  if (mFileMaxPacketSize == 0) {
    if (allowUnknownSize) return;
    throw HvXException("file's maximum packet size is 0", kExtFileError_MaxPacketSizeUnknown);
  }
  // A client's buffer is used while a packet fits.
  const bool isClients = mIOBuffer && !mOwnIOBuffer && mIOCapacity >= mFileMaxPacketSize;
  ioBufferSize = std::max(ioBufferSize, mFileMaxPacketSize);
  if (!isClients && mIOCapacity != ioBufferSize) {
    auto buffer = std::make_unique<UInt8[]>(ioBufferSize);
    mOwnIOBuffer = std::move(buffer);
    mIOBuffer = mOwnIOBuffer.get();
    mIOCapacity = ioBufferSize;
  }
  mPacketsPerBuffer = mIOCapacity / mFileMaxPacketSize;
  const bool needsDescriptions = mFileFormat.bytesPerPacket == 0 || mFileFormat.framesPerPacket == 0;
  mDescriptions.resize(needsDescriptions ? mPacketsPerBuffer : 0);
}

void ExtAudioFile::SetIOBuffer(void* buffer) {
  mOwnIOBuffer.reset();
  mIOBuffer = buffer;
  mIOCapacity = buffer ? ioBufferSize : 0;
  AllocateBuffers(!buffer);
}

// Frames and packets

SInt64 ExtAudioFile::FileDataOffset() {
  if (mDataOffset < 0) {
    ThrowIfError(GetFileProperty(mFile, kFileProperty_DataOffset, mDataOffset), "couldn't get file's data offset");
  }
  return mDataOffset;
}

SInt64 ExtAudioFile::ClientFrames(SInt64 decodedFrames) const {
  return Round(static_cast<Float64>(decodedFrames) * mClientRateFactor);
}

SInt64 ExtAudioFile::FilePosition() const {
  const SInt64 clientFrames = mFramePosition - (mEndPosition - mValidFrames);
  return Round(static_cast<Float64>(clientFrames) / mClientRateFactor);
}

SInt64 ExtAudioFile::GetNumberPackets() const {
  SInt64 packets;
  ThrowIfError(GetFileProperty(mFile, kFileProperty_NumberPackets, packets), "get audio file's packet count");
  return packets;
}

SInt64 ExtAudioFile::GetNumberFrames() const {
  AudioFilePacketTableInfo info;
  if (GetFileProperty(mFile, kFileProperty_PacketTableInfo, info) == 0) {
    return Round(static_cast<Float64>(info.validFrames) * mDecodedRateFactor);
  }
  return GetNumberPackets() * mFileFormat.framesPerPacket - mPrimingFrames;
}

void ExtAudioFile::SetNumberFrames(SInt64 frames) {
  if (mFileFormat.framesPerPacket != 1) {
    throw HvXException("SetNumberFrames only supported for PCM", kExtFileError_InvalidDataFormat);
  }
  ThrowIfError(AudioFileSetProperty(mFile, kFileProperty_NumberPackets, sizeof frames, &frames),
               "Couldn't set number of packets on audio file");
}

OSStatus ExtAudioFile::GetFilePacketTable(AudioFilePacketTableInfo& info) const {
  const OSStatus status = GetFileProperty(mFile, kFileProperty_PacketTableInfo, info);
  if (status != 0) return status;
  const SInt64 total = info.validFrames + info.primingFrames + info.remainderFrames;
  if (mPrimingOverride >= 0) info.primingFrames = mPrimingOverride;
  if (mRemainderOverride >= 0) info.remainderFrames = mRemainderOverride;
  info.validFrames = total - info.primingFrames - info.remainderFrames;
  return kNoError;
}

void ExtAudioFile::SetFilePacketTable(const AudioFilePacketTableInfo& info) {
  mPrimingOverride = info.primingFrames;
  mRemainderOverride = info.remainderFrames;
  if (mState != State::kReading) return;
  const SInt64 position = FilePosition();
  UpdateInternals();
  if (mClientFormat.IsPCM()) Seek(position);
}

void ExtAudioFile::EnableProfiling(bool on) {
  mProfiling = on;
  if (on) mTimeInIO = 0;
  const UInt32 value = on;
  if (mConverter) AudioConverterSetProperty(mConverter.get(), kConverterInstrumentationSwitch, sizeof value, &value);
}

QLDictionaryRef ExtAudioFile::GetInstrumentation() const {
  HvQLDictionary dictionary;
  dictionary.AddUInt32("ms in I/O", static_cast<UInt32>(Round(HvHostTimeBase::ToSeconds(mTimeInIO) * 1000)));
  QLTypeRef converter = nullptr;
  if (mConverter && GetConverterProperty(mConverter.get(), kConverterInstrumentation, converter) == 0) {
    dictionary.AddQLType("converter", QLRef::Adopt(converter));
  }
  return QLRetained(dictionary.Get());
}
