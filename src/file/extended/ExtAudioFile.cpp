#include "file/extended/ExtAudioFile.h"

#include <algorithm>
#include <cmath>

#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioFormat.h"
#include "file/AudioFileObjectHandle.h"
#include "file/extended/PropertyCalls.h"
#include "platform/Saturate.h"
#include "utility/HvHostTimeBase.h"
#include "utility/HvQLCollections.h"

namespace {

constexpr SInt64 kPageSize = 4096;
constexpr UInt32 kHardwareCodecName = FourCC("hwrz");  // a converter has this property when its codec is hardware
constexpr UInt32 kConverterInstrumentation = FourCC("$ind");
constexpr UInt32 kConverterInstrumentationSwitch = FourCC("$ins");
/// Frames that every decoder of MPEG layer 3 puts before those that the file tells of.
constexpr UInt32 kLayer3DecoderDelay = 529;

/// Whether the layout says more than how many channels there are.
bool NamesSpeakers(UInt32 layoutTag) { return layoutTag >> 16 != kChannelLayoutTag_Unknown >> 16; }

bool UsesHardwareCodec(AudioConverterRef converter) {
  QLStringRef name = nullptr;
  const bool found = GetConverterProperty(converter, kHardwareCodecName, name) == 0;
  QLRelease(name);
  return found;
}

}  // namespace

void ExtAudioFile::ConverterDisposer::operator()(AudioConverterRef converter) const {
  if (UsesHardwareCodec(converter)) AudioConverterReleaseHardwareCodec(converter);
  AudioConverterDispose(converter);
}

OSStatus ExtAudioFile::CloseFile() noexcept {
  mConverter.reset();
  const AudioFileID file = std::exchange(mFile, nullptr);
  if (!file || !mOwnsFile) return kNoError;
  const OSStatus status = AudioFileClose(file);
  // A file that could not be finished stays open for another attempt. Here nobody can make one.
  if (status != kNoError) CatchStatus(0, 0, [&] { return AudioFileLocker(file).DeleteHandle(), kNoError; });
  return status;
}

UInt32 ExtAudioFile::Read(UInt32, AudioBufferList&) {
  throw HvXException("can't read from this file", kExtFileError_InvalidOperationOrder);
}

OSStatus ExtAudioFile::Write(UInt32, const AudioBufferList&) {
  throw HvXException("can't write to this file", kExtFileError_InvalidOperationOrder);
}

void ExtAudioFile::WriteFramesAsync(UInt32, const AudioBufferList*) {
  throw HvXException("can't write to this file", kExtFileError_InvalidOperationOrder);
}

void ExtAudioFile::Seek(SInt64 frame) {
  // With another rate the position counts the client's frames since the last seek: it is no place in the file.
  if (frame != mFramePosition || mClientRateFactor != 1) SeekTo(frame);
}

void ExtAudioFile::SeekTo(SInt64) { throw HvXException("seek to frame in audio file", kExtFileError_InvalidSeek); }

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
  if (NamesSpeakers(item.channelLayoutTag)) mFileLayout.SetWithTag(item.channelLayoutTag);
  return true;
}

void ExtAudioFile::GetExistingFileInfo() {
  const bool playable = FindPlayableFormat();
  AudioStreamBasicDescription base;
  ThrowIfError(GetFileProperty(mFile, kFileProperty_DataFormat, base), "get audio file's data format");
  if (!playable) mFileFormat = base;
  if (mFileLayout.NumberChannels() == 0) {  // the list has only tags, and a bitmap is more than its tag
    const auto layout = MakeLayout(GetFileBytes(mFile, kFileProperty_ChannelLayout, "get audio file's channel layout"));
    if (layout && NamesSpeakers(layout->Tag()) && layout->NumberChannels() == mFileFormat.channelsPerFrame) {
      mFileLayout = *layout;
    }
  }
  const bool ratesDiffer = base.sampleRate != 0 && mFileFormat.sampleRate != 0;
  mDecodedRateFactor = ratesDiffer ? mFileFormat.sampleRate / base.sampleRate : 1;
}

void ExtAudioFile::InitFileMaxPacketSize() {
  const OSStatus status = GetFileProperty(mFile, kFileProperty_PacketSizeUpperBound, mFileMaxPacketSize);
  if (status != 0) {
    if (!mFileFormat.IsPCM()) throw HvXException("get audio file's maximum packet size", status);
    mFileMaxPacketSize = mFileFormat.bytesPerFrame;
  }
  AllocateBuffers(true);
}

void ExtAudioFile::UpdateInternals(UInt32 clientSideOfConverter) {
  mPrimingFrames = 0;
  mValidFrames = 0;
  const bool ratesKnown = mClientFormat.sampleRate != 0 && mFileFormat.sampleRate != 0;
  mClientRateFactor = mConverter && ratesKnown ? mClientFormat.sampleRate / mFileFormat.sampleRate : 1;
  if (!mConverter) {
    mClientMaxPacketSize = mFileMaxPacketSize;
  } else {
    ThrowIfError(GetConverterProperty(mConverter.get(), clientSideOfConverter, mClientMaxPacketSize),
                 "get audio converter's maximum packet size");
    AudioFilePacketTableInfo info;
    if (mFileFormat.bitsPerChannel == 0 && GetFilePacketTable(info) == 0) {
      mPrimingFrames = static_cast<UInt32>(RoundFrames(std::max(info.primingFrames, 0) * mDecodedRateFactor));
      if (mFileFormat.formatID == kFormatID_MP3 && mPrimingOverride < 0) mPrimingFrames += kLayer3DecoderDelay;
      mValidFrames = RoundFrames(mDecodedRateFactor * mClientRateFactor *
                                 static_cast<Float64>(std::max<SInt64>(info.validFrames, 0)));
    }
    EnableProfiling(mProfiling);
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
  RequireNoFramesYet();

  if (formatChanged) mConverter.reset();
  mClientFormat = format;
  mClientLayout = layout ? *layout : HvAudioChannelLayout();
  const bool layoutsDiffer = mClientLayout.NumberChannels() != 0 && mFileLayout.NumberChannels() != 0 &&
                             mClientLayout.Tag() != mFileLayout.Tag();
  if (!layoutsDiffer && mClientFormat == mFileFormat) {
    mConverter.reset();
  } else {
    PrepareConverter();
  }
  UpdateInternals();
}

void ExtAudioFile::MakeConverter(const AudioStreamBasicDescription& source,
                                 const AudioStreamBasicDescription& destination, OSType codecType,
                                 const std::vector<UInt8>& decoderCookie) {
  if (mConverter) return;
  const AudioClassDescription codec = {codecType, mFileFormat.formatID, codecManufacturer};
  AudioConverterRef converter = nullptr;
  ThrowIfError(codecManufacturer != 0 ? AudioConverterNewSpecific(&source, &destination, 1, &codec, &converter)
                                      : AudioConverterNew(&source, &destination, &converter),
               "create audio converter");
  mConverter.reset(converter);
  if (!decoderCookie.empty()) {
    SetConverterProperty(kConverterProperty_DecoderCookie, static_cast<UInt32>(decoderCookie.size()),
                         decoderCookie.data(), mFileFormat.IsPCM());
  }
  // Without a change of the sample rate there is no quality to set.
  constexpr UInt32 kQuality = kSampleRateQuality_Highest;
  AudioConverterSetProperty(converter, kConverterProperty_SampleRateQuality, sizeof kQuality, &kQuality);
  if (UsesHardwareCodec(converter)) {
    ThrowIfError(AudioConverterAcquireHardwareCodec(converter), "couldn't acquire hardware");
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

void ExtAudioFile::SetConverterProperty(UInt32 propertyID, UInt32 size, const void* value, bool ignoreErrors) {
  const OSStatus status = AudioConverterSetProperty(mConverter.get(), propertyID, size, value);
  if (!ignoreErrors) ThrowIfError(status, "set audio converter property");
  UpdateInternals();
  ConverterChanged();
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

/// Fewer packets, so that a large transfer ends where a page of the file does.
UInt32 ExtAudioFile::EndOnPage(UInt32 packets) {
  const SInt64 size = mFileFormat.bytesPerPacket;
  if (size == 0 || packets * size < SInt64{ioBufferSize} * 3 / 4) return packets;
  const SInt64 offset = FileDataOffset();
  const SInt64 end = offset + (mPacketPosition + packets) * size;
  const SInt64 fewest = 7 * SInt64{packets} > 15 ? 7 * SInt64{packets} / 8 : 1;
  const SInt64 earliest = offset + (mPacketPosition + fewest) * size;
  for (SInt64 page = end - end % kPageSize; page > earliest; page -= kPageSize) {
    if ((page - offset) % size == 0) return static_cast<UInt32>((page - offset) / size - mPacketPosition);
  }
  return packets;
}

SInt64 ExtAudioFile::FramesOf(UInt32 packets, const AudioStreamPacketDescription* descriptions) const {
  if (mFileFormat.framesPerPacket != 0 || !descriptions) return SInt64{packets} * mFileFormat.framesPerPacket;
  SInt64 frames = 0;
  for (UInt32 i = 0; i < packets; ++i) frames += descriptions[i].variableFramesInPacket;
  return frames;
}

void ExtAudioFile::RequireBuffers(const AudioBufferList& data) const {
  const UInt32 buffers = mConverter ? mClientFormat.NumberBuffers() : 1;
  if (data.numberBuffers != buffers) throw HvXException("wrong number of buffers", kParameterError);
}

SInt64 ExtAudioFile::GetNumberPackets() const {
  SInt64 packets;
  ThrowIfError(GetFileProperty(mFile, kFileProperty_NumberPackets, packets), "get audio file's packet count");
  return packets;
}

SInt64 ExtAudioFile::GetNumberFrames() const {
  AudioFilePacketTableInfo info;
  if (GetFileProperty(mFile, kFileProperty_PacketTableInfo, info) == 0) {
    return RoundFrames(static_cast<Float64>(info.validFrames) * mDecodedRateFactor);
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
}

void ExtAudioFile::EnableProfiling(bool on) {
  mProfiling = on;
  if (on) mTimeInIO = 0;
  const UInt32 value = on;
  if (mConverter) AudioConverterSetProperty(mConverter.get(), kConverterInstrumentationSwitch, sizeof value, &value);
}

QLDictionaryRef ExtAudioFile::GetInstrumentation() const {
  HvQLDictionary dictionary;
  dictionary.AddUInt32("ms in I/O", static_cast<UInt32>(RoundFrames(HvHostTimeBase::ToSeconds(mTimeInIO) * 1000)));
  QLTypeRef converter = nullptr;
  if (mConverter && GetConverterProperty(mConverter.get(), kConverterInstrumentation, converter) == 0) {
    dictionary.AddQLType("converter", QLRef::Adopt(converter));
  }
  return QLRetained(dictionary.Get());
}
