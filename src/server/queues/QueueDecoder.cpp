#include "server/queues/QueueDecoder.h"

#include <algorithm>

#include "server/engine/AQAC3IONode.h"
#include "server/queues/AQAudioCodec.h"
#include "server/queues/AQAudioConverter.h"
#include "server/queues/PlaybackQueue.h"
#include "utility/XLog.h"

namespace {

/// What makes samples different that have the same number of bits.
constexpr UInt32 kSampleFlags = kStreamFormat_Float | kStreamFormat_BigEndian | kStreamFormat_SignedInteger |
                                kStreamFormat_NonInterleaved | kStreamFormat_FractionMask;

constexpr UInt32 kAC3PacketFrames = 1536;

bool HasSameSamples(const HvStreamBasicDescription& one, const HvStreamBasicDescription& other) {
  return one.channelsPerFrame == other.channelsPerFrame && one.bitsPerChannel == other.bitsPerChannel &&
         one.bytesPerFrame == other.bytesPerFrame && ((one.formatFlags ^ other.formatFlags) & kSampleFlags) == 0;
}

}  // namespace

QueueDecoder::QueueDecoder(PlaybackQueue& queue)
    : QueueConverter(queue, kComponentType_Decoder, kConverterProperty_DecoderCookie), mQueue(queue), mPlayer(queue) {}

// The codec and its formats

void QueueDecoder::Build() {
  mFormat = mQueue.ioFormat;
  mPlaysPCMAsItIs = mQueue.DataFormat().IsPCM();
  if (mPlaysPCMAsItIs) {
    mFormat = mQueue.DataFormat();
  } else {
    if (!PassesAC3Through() || !BuildPacker()) BuildDecoder();
    ConfigureCodec();
    LearnDecodedLayout();
  }
  mNodeBitDepth = mQueue.Node().GetBitDepth(false);
  AdaptToIOFormat();
}

bool QueueDecoder::PassesAC3Through() const {
  const UInt32 formatID = mQueue.DataFormat().formatID;
  return mQueue.PassesThrough() &&
         (formatID == kFormatID_AC3 || formatID == SONORIX_4CC("pac3") || formatID == SONORIX_4CC("zac3"));
}

bool QueueDecoder::BuildPacker() {
  const HvStreamBasicDescription& dataFormat = mQueue.DataFormat();
  const HvStreamBasicDescription& ioFormat = mQueue.ioFormat;
  const bool isCoded = ioFormat.formatID == kFormatID_CodedAC3;
  if ((!isCoded && !TreatCAC3AsPCM()) || dataFormat.sampleRate != ioFormat.sampleRate) {
    Throw(kQueueError_BadPassThroughFormat);
  }
  if (TreatCAC3AsPCM()) return false;
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    ChooseCodec(kComponentType_Codec);
    mCodec = std::make_unique<AQAudioCodec>(kAC3PacketFrames, dataFormat, ioFormat, mCodecClass);
    return kNoError;
  });
  if (status != kNoError) return false;
  mFormat = HvStreamBasicDescription(ioFormat.sampleRate, HvStreamBasicDescription::kInt16, 2, true);
  return true;
}

void QueueDecoder::BuildDecoder() {
  ChooseCodec(kComponentType_Decoder);
  const HvStreamBasicDescription& dataFormat = mQueue.DataFormat();
  AudioConverterRef converter = nullptr;
  for (;;) {
    const OSStatus status = AudioConverterNewSpecific(&dataFormat, &mFormat, 1, &mCodecClass, &converter);
    if (status == kNoError) break;
    // Hardware often does stereo only.
    if (dataFormat.channelsPerFrame < 3 || codecPolicy == kQueueCodecPolicy_HardwareOnly ||
        mCodecClass.manufacturer != kComponentManufacturer_Hardware) {
      XLog::Log(3, "AudioConverterNew returned %s", HvX4CCString(status).get());
      Throw(status);
    }
    mCodecClass.manufacturer = kComponentManufacturer_Quorvel;
    LearnCodecOutputFormats();
  }
  mCodec = std::make_unique<AQAudioConverter>(converter);
  if (PassesAC3Through()) ThrowIfError(mCodec->Set(kCodecRequest_DigitalPassThrough, UInt32{1}));

  const HvAudioChannelLayout& layout = mQueue.ContentLayout();
  if (dataFormat.channelsPerFrame >= 3 && layout.NumberChannels() != 0) {
    const OSStatus status = mCodec->SetProperty(kConverterProperty_InputChannelLayout, layout.Size(), &layout.Layout());
    if (status != kNoError) XLog::Log(4, "Failed to set the decoder's channel layout: %s", HvX4CCString(status).get());
  }
  mCodec->Set(kConverterProperty_PrimeInfo, AudioConverterPrimeInfo{});
}

/// The order of the decoder's channels is seldom the file's.
void QueueDecoder::LearnDecodedLayout() {
  HvAudioChannelLayout layout;
  UInt32 size = 0;
  if (mCodec->GetPropertyInfo(kConverterProperty_OutputChannelLayout, &size, nullptr) == kNoError) {
    std::vector<UInt32> words(size / sizeof(UInt32) + 1);
    const bool isKnown = mCodec->GetProperty(kConverterProperty_OutputChannelLayout, &size, words.data()) == kNoError &&
                         IsWholeChannelLayout(words.data(), size);
    // Some decoders only know how many there are.
    const bool isOrdered = (words[0] & 0xFFFF0000) != kChannelLayoutTag_DiscreteInOrder;
    if (isKnown && isOrdered) layout = reinterpret_cast<const AudioChannelLayout*>(words.data());
  }
  mQueue.SetDecodedLayout(layout);
}

void QueueDecoder::AdaptToIOFormat() {
  const HvStreamBasicDescription& ioFormat = mQueue.ioFormat;
  mPlayer.SetFormat(ioFormat.IsPCM() ? ioFormat : mFormat);

  if (mAllocators.empty() || !Slices().Format().IsEqual(mFormat, false)) {
    auto allocator = std::make_unique<ScheduledSliceAllocator>(mFormat, mPlaysPCMAsItIs ? 0 : decodeAhead.buffer,
                                                               mQueue.Keeper().ClientMemory());
    mAllocators.push_back(std::move(allocator));
    RemoveUnusedAllocators();
  }
  for (const auto& allocator : mAllocators) {
    if (HasSameSamples(allocator->Format(), mPlayer.Format())) {
      allocator->SetConversion(ScheduledSliceAllocator::kNone);
      continue;
    }
    HvStreamBasicDescription to = mPlayer.Format();
    to.sampleRate = allocator->Format().sampleRate;  // rates are the node's business
    AudioConverterRef converter = nullptr;
    const OSStatus status = AudioConverterNew(&allocator->Format(), &to, &converter);
    if (status == kNoError) {
      allocator->SetConversion(ScheduledSliceAllocator::kConverted, converter);
    } else {
      XLog::Log(3, "AudioConverterNew returned %s", HvX4CCString(status).get());
      allocator->SetConversion(ScheduledSliceAllocator::kImpossible);
      mQueue.SetConverterError(status);
    }
  }
}

void QueueDecoder::CheckChangeDecodeFormat() {
  if (!mCodec || PassesAC3Through()) return;
  const UInt32 bitDepth = mQueue.Node().GetBitDepth(false);
  if (mNodeBitDepth == bitDepth) return;
  const auto& ioFormat = static_cast<const AudioStreamBasicDescription&>(mQueue.ioFormat);
  if (mCodec->Set(kConverterProperty_DestinationFormat, ioFormat) != kNoError) return;
  mFormat = ioFormat;
  mNodeBitDepth = bitDepth;
  AdaptToIOFormat();
  mCodec->Reset();
}

void QueueDecoder::Close() {
  QueueConverter::Close();
  mPlayer.ClearSchedule();
  mPlayer.Disable();
  TakeBackPlayed();
  mAllocators.clear();
}

void QueueDecoder::SetDecodeBufferFrames(UInt32 frames) {
  if (!mAllocators.empty() && Slices().DecodedAudio()) {
    TakeBackPlayed();
    Slices().SetDecodeBufferSizeFrames(frames);
  }
  QueueConverter::SetDecodeBufferFrames(frames);
}

// Decoding

void QueueDecoder::Clear() {
  {
    const AudioQueueObject::IOHold io(mQueue);
    mPlayer.ClearSchedule();
  }
  TakeBackPlayed();
  mFramesDecoded = 0;
  mHasBegun = false;
  mIsBlocked = false;
  mFailures = 0;
}

void QueueDecoder::Flush() {
  QueueConverter::Flush();
  mTrimQueue.Clear();
  mFramesSinceFlush = 0;
  mHasLatchedTime = false;
}

void QueueDecoder::TakeBackPlayed() {
  for (ScheduledSlice* slice = mPlayer.TakePlayed(); slice;) {
    ScheduledSlice* next = slice->next;
    AQBuffer* buffer = slice->buffer;
    FreeSlice(*slice);
    if (buffer) mQueue.HandBack(*buffer);
    slice = next;
  }
}

void QueueDecoder::FreeSlice(ScheduledSlice& slice) {
  slice.allocator.FreeSlice(slice);
  RemoveUnusedAllocators();
}

void QueueDecoder::RemoveUnusedAllocators() {
  if (mAllocators.size() == 1) return;
  const auto isUnused = [this](const auto& one) { return one != mAllocators.back() && !one->IsInUse(); };
  std::erase_if(mAllocators, isUnused);
}

SInt64 QueueDecoder::FramesOnTheirWay(SInt64 deviceLatency) {
  const SInt64 rendered = mPlayer.EndOfLastRender();
  if (rendered == kNoSampleTime) return 0;
  // Time-pitch reads ahead by less than twice what it holds.
  return std::max<SInt64>(0, mPlayer.LastWrittenPosition() + 2 * mQueue.FramesHeld() + deviceLatency - rendered);
}

bool QueueDecoder::HasPlayedOut() {
  if (mQueue.IsOffline()) return mPlayer.FramesToRender() <= 0 && FramesOnTheirWay() == 0;
  if (!mPlayer.HasRunDry()) return false;
  const Float64 deviceRate = mQueue.Node().GetDeviceSampleRate();
  const Float64 ratio = deviceRate > 0 ? mQueue.SampleRate() / deviceRate : 1;
  return FramesOnTheirWay(static_cast<SInt64>(mQueue.Node().GetOutputLatencySamples() * ratio)) == 0;
}

bool QueueDecoder::NeedsStep(AQCommand::Kind next) const {
  switch (next) {
    case AQCommand::kNull:
      return false;
    case AQCommand::kBuffer:
    case AQCommand::kSilence:
    case AQCommand::kFlush:
      return mPlayer.FramesAhead() <= decodeAhead.refillThreshold;
    case AQCommand::kStop:
    case AQCommand::kDispose:
      return mPlayer.HasRunDry();
    default:
      return true;
  }
}

std::optional<StepResult> QueueDecoder::Convert(AQCommand& command) {
  if (!mPlaysPCMAsItIs && command.kind != AQCommand::kSilence) {
    return ConvertWithCodec(command);
  }
  if (command.kind == AQCommand::kFlush) return std::nullopt;

  ScheduledSlice& slice = Slices().AllocSlice();
  if (command.kind == AQCommand::kSilence) {
    for (AudioBuffer& buffer : Buffers(slice.audio.List())) buffer = {buffer.numberChannels, 0, nullptr};
    slice.frames = command.frames;
  } else {
    ShowPCM(command, slice);
    if (slice.frames == 0) {
      FreeSlice(slice);
      return Finish(command, false);
    }
    slice.buffer = command.buffer;
  }
  slice.time = TimeOfNextSlice(command.startTime);
  if (command.endsTheStream) mPlayer.EndStream();
  Schedule(command, slice);
  return Finish(command, slice.buffer != nullptr);
}

void QueueDecoder::ShowPCM(const AQCommand& command, ScheduledSlice& slice) {
  const AQBuffer& buffer = *command.buffer;
  const HvStreamBasicDescription& format = slice.allocator.Format();
  slice.audio[0] = {format.channelsPerFrame, command.frames * format.bytesPerFrame, buffer.data};
  mTrimQueue.Add(command.frames, command.trimAtStart, command.trimAtEnd);
  UInt32 cutInFront = 0;
  slice.frames = mTrimQueue.Trim(slice.audio.List(), command.frames, format.bytesPerFrame, cutInFront);
}

std::optional<StepResult> QueueDecoder::ConvertWithCodec(AQCommand& command) {
  AudioRingAllocator::Range room = Slices().DecodedAudio()->FindRoom(mCodec->minimumOutputFrames);
  if (room.frames == 0) {
    mIsBlocked = true;
    if (command.kind != AQCommand::kFlush) PowerDown();
    return StepResult::kIdle;
  }
  if (LacksHardware()) {
    mQueue.SetConverterError(kQueueError_HardwareCodecRefused);
    return Rest(command);
  }
  room.frames = std::min<UInt32>(room.frames, decodeAhead.mostAtOnce);
  if (const UInt32 most = wantedFrames) room.frames = std::min(room.frames, most);
  room.frames = std::max(room.frames, mQueue.ioFormat.framesPerPacket);  // for which there is room

  ScheduledSlice& slice = Slices().AllocSlice();
  const bool isFinished = Decode(command, room, slice);
  const bool isScheduled = slice.frames != 0;
  if (isScheduled) {
    slice.time = TimeOfNextSlice(mFramesSinceFlush == 0 && mHasLatchedTime ? mLatchedTime : XAudioTimeStamp{});
    Slices().DecodedAudio()->Take(slice.memory);
    Schedule(command, slice);
  } else {
    slice.memory = {};
    FreeSlice(slice);
  }
  if (isFinished) return Finish(command, false);
  // After a failure the codec goes on behind the damaged packet.
  return isScheduled || mFailures != 0 ? StepResult::kMore : Rest(command);
}

/// Nothing comes for now.
std::optional<StepResult> QueueDecoder::Rest(const AQCommand& command) {
  if (command.kind == AQCommand::kFlush) return std::nullopt;
  PowerDown();
  return StepResult::kIdle;
}

StepResult QueueDecoder::Finish(const AQCommand& command, bool isPlaying) {
  AQBuffer* buffer = command.buffer;
  mQueue.Commands().RemoveHead();
  if (buffer && !isPlaying) mQueue.HandBack(*buffer);
  return StepResult::kMore;
}

bool QueueDecoder::Decode(AQCommand& command, AudioRingAllocator::Range room, ScheduledSlice& slice) {
  const HvStreamBasicDescription& format = slice.allocator.Format();
  const UInt32 packetFrames = std::max<UInt32>(mQueue.ioFormat.framesPerPacket, 1);
  for (UInt32 i = 0; i < format.NumberBuffers(); ++i) {
    slice.audio[i] = {format.ChannelsPerBuffer(), room.frames * format.bytesPerFrame,
                      Slices().DecodedAudio()->Address(i, room.start)};
  }
  UInt32 packets = room.frames / packetFrames;
  mCommand = &command;
  OSStatus status = mCodec->FillComplexBuffer(DecoderInputProc, this, &packets, &slice.audio.List(), nullptr);
  mCommand = nullptr;

  const UInt32 frames = packets * packetFrames;
  UInt32 cutInFront = 0;
  slice.frames = mTrimQueue.Trim(slice.audio.List(), frames, format.bytesPerFrame, cutInFront);
  slice.memory = {room.start + cutInFront, slice.frames};
  if (status == kNoError || status == kNoInputNow) {
    mFailures = 0;
    return status == kNoInputNow;
  }
  mQueue.SetConverterError(status);
  // Each packet may fail, but a codec that fails without an end does not get over it.
  mFailures = frames != 0 ? 1 : mFailures + 1;
  if (mFailures <= command.packets) return false;
  mFailures = 0;
  return command.kind == AQCommand::kBuffer;
}

OSStatus QueueDecoder::DecoderInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                        AudioStreamPacketDescription** outDescriptions, void* self) {
  QueueDecoder& decoder = *static_cast<QueueDecoder*>(self);
  AQCommand& command = *decoder.mCommand;
  *ioPackets = 0;
  if (command.kind != AQCommand::kBuffer) return kNoError;  // a flush: the codec gives what it holds back
  if (command.isTaken || command.packets == 0) return kNoInputNow;

  command.isTaken = true;
  if (!decoder.mHasLatchedTime) {
    decoder.mLatchedTime = command.startTime;
    decoder.mHasLatchedTime = true;
  }
  // Coded packets cannot be cut.
  if (decoder.mQueue.ioFormat.IsPCM()) {
    decoder.mTrimQueue.Add(command.frames, command.trimAtStart, command.trimAtEnd);
  }
  AQBuffer& buffer = *command.buffer;
  ioData->buffers[0] = {decoder.mQueue.DataFormat().channelsPerFrame, buffer.byteSize, buffer.data};
  if (outDescriptions) *outDescriptions = command.descriptions.empty() ? nullptr : command.descriptions.data();
  *ioPackets = command.packets;
  return kNoError;
}

XAudioTimeStamp QueueDecoder::TimeOfNextSlice(const XAudioTimeStamp& given) {
  if (HasSampleTime(given) || HasHostTime(given)) return given;
  return mHasBegun ? XAudioTimeStamp{} : AtSampleTime(mQueue.TimeOfFirstSlice());
}

void QueueDecoder::Schedule(AQCommand& command, ScheduledSlice& slice) {
  std::swap(slice.parameterEvents, command.parameterEvents);
  mFramesDecoded += slice.frames;
  mHasBegun = true;
  mFramesSinceFlush += slice.frames;
  mIsBlocked = false;
  mPlayer.ScheduleSlice(slice);
}
