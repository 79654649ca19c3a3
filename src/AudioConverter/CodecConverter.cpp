/*
 * Runs an audio codec as a step of a converter chain, decoding or encoding. FillBuffer makes sure
 * that the codec is initialized and its formats are known, then loops in the decoder's or
 * encoder's variant. Each turn of RunCodec feeds the codec if it needs input and collects output
 * in the target, which points at the staging buffer or, for large decoder requests, straight at
 * the caller's memory. Staged output that doesn't fit waits for the next call. What the codec last
 * reported, the end of the input and the drained state last from call to call until Reset.
 */
#include "AudioConverter/CodecConverter.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "AudioConverter/AudioConverterChain.h"

namespace {

// Fruitless turns in a row that RunCodec tolerates: the fourth gives kCodecError_Refused, and a
// turn that works sets the count back to zero.
constexpr UInt32 kMostFailures = 3;

/// What the description of a packet holds until the codec writes it.
constexpr AudioStreamPacketDescription kUnwritten = {0xFFFFFFFF, 0, 0xFFFFFFFF};

// The frame count is left out of the test, because its initial 0 is also a valid value for packets
// of constant duration.
bool IsUnwritten(const AudioStreamPacketDescription& packet) {
  return packet.startOffset == kUnwritten.startOffset && packet.dataByteSize == kUnwritten.dataByteSize;
}

}  // namespace

CodecConverter::CodecConverter(const StreamDescPair& formats, ChainBuildSettings& settings)
    : CodecStep(formats),
      mCodec(std::move(settings.codec)),
      mPrimeInfo(settings.primeInfo),
      mFramesToSkip(settings.framesToSkip),
      mInput(formats.source),
      mTarget(formats.destination),
      mStaging("staging", formats.destination) {
  // Initializing here makes a missing or unwilling codec fail the construction, not the first
  // conversion.
  CheckInitialize();
}

CodecConverter::~CodecConverter() {
  // GetChainBuildSettings may have moved the codec out, so there may be none left to uninitialize.
  if (mCodec) AudioCodecUninitialize(mCodec.get());
}

void CodecConverter::Link(AudioConverterChain& chain, BufferedAudioConverter* previous) {
  CodecStep::Link(chain, previous);
  // Only the coded side is passed on, with the format that LearnFormats read back from the codec.
  IsDecoding() ? chain.SetSourceFormat(Source()) : chain.SetDestinationFormat(Destination());
}

// Can be called before any use of the codec: if it is initialized and its formats are known,
// nothing changes. Otherwise the codec starts with the cookie, and since no formats are passed,
// LearnFormats asks which ones it uses.
void CodecConverter::CheckInitialize(ByteSpan cookie) {
  if (!mCodec) Throw(kConverterError_OperationNotSupported);
  if (Ask<UInt32>(kCodecProperty_IsInitialized) == 0) {
    mFormatsAreKnown = false;
    ThrowIfError(
        AudioCodecInitialize(mCodec.get(), nullptr, nullptr, cookie.data(), static_cast<UInt32>(cookie.size())));
  }
  if (!mFormatsAreKnown) LearnFormats();
}

void CodecConverter::CheckUninitialize() {
  if (Ask<UInt32>(kCodecProperty_IsInitialized) != 0) ThrowIfError(AudioCodecUninitialize(mCodec.get()));
}

// Rebuilds everything that depends on the codec's formats. Staged output and unread input are
// dropped on the way, because their buffers are replaced.
void CodecConverter::LearnFormats() {
  mFormats.source = Ask<AudioStreamBasicDescription>(kCodecProperty_CurrentInputFormat);
  mFormats.destination = Ask<AudioStreamBasicDescription>(kCodecProperty_CurrentOutputFormat);
  const HvStreamBasicDescription& samples = IsDecoding() ? Destination() : Source();
  if (!samples.IsPCM() || samples.bytesPerFrame == 0) Throw(kConverterError_FormatNotSupported);

  mTakesAllInput = Ask<UInt32>(kCodecProperty_TakesAllInput, 0) != 0;
  mInputBufferSize = Ask<UInt32>(kCodecProperty_InputBufferSize);
  mMaximumPacketSize = AskMaximumPacketSize();
  mPacketFrames = Ask<UInt32>(kCodecProperty_PacketFrames);
  // DecoderFillBuffer divides by this number.
  if (mPacketFrames == 0) Throw(kConverterError_Unspecified);
  mMinimumPackets = std::max(Ask<UInt32>(kCodecProperty_MinimumOutputPackets, 1), 1u);

  // Bytes for the smallest output the codec makes in one go, for each buffer of the list. A
  // decoder with 1024 frames per packet, 8 bytes per frame and at least 2 packets needs 16384. The
  // 64-bit arithmetic lets the limit be checked before the size is narrowed.
  const UInt64 packetSize = IsDecoding() ? UInt64{mPacketFrames} * samples.bytesPerFrame : mMaximumPacketSize;
  const UInt64 size = packetSize * mMinimumPackets;
  if (size == 0 || size > INT32_MAX) Throw(kConverterError_Unspecified);
  mStagingSize = static_cast<UInt32>(size);
  mStaging = HvBufferList("staging", Destination());
  mStaging.AllocateBuffers(mStagingSize);
  mTarget = BufferListStorage(Destination());
  mStagedFrames = 0;
  mStagedPackets.clear();
  mNextStagedPacket = 0;
  mInput = CodecInput(Source());
  // Set last, so that after a throw above the next CheckInitialize learns the formats again.
  mFormatsAreKnown = true;
}

UInt32 CodecConverter::AskMaximumPacketSize() {
  const HvStreamBasicDescription& coded = IsDecoding() ? Source() : Destination();
  if (CodecSupportsProperty(kCodecProperty_MaximumPacketSizeFor)) {
    const std::vector<UInt8> cookie = AskMagicCookie();
    AudioFormatInfo info = {coded, cookie.data(), static_cast<UInt32>(cookie.size())};
    UInt32 size = sizeof info;
    if (AudioCodecGetProperty(mCodec.get(), kCodecProperty_MaximumPacketSizeFor, &size, &info) == kNoError) {
      UInt32 maximum;
      // Question and answer share one piece of memory: the codec writes the size over the start of
      // info.
      std::memcpy(&maximum, &info, sizeof maximum);
      return maximum;
    }
  }
  return Ask<UInt32>(kCodecProperty_MaximumPacketSize, coded.bytesPerPacket);
}

std::vector<UInt8> CodecConverter::AskMagicCookie() {
  UInt32 size = 0;
  if (AudioCodecGetPropertyInfo(mCodec.get(), kCodecProperty_MagicCookie, &size, nullptr) != kNoError) return {};
  std::vector<UInt8> cookie(size);
  if (size == 0 || AudioCodecGetProperty(mCodec.get(), kCodecProperty_MagicCookie, &size, cookie.data()) != kNoError) {
    return {};
  }
  // The second call may report fewer bytes than the first announced; the minimum keeps the vector
  // from growing.
  cookie.resize(std::min<size_t>(size, cookie.size()));
  return cookie;
}

OSStatus CodecConverter::Reset() {
  mStagedFrames = 0;
  mStagedPackets.clear();
  mNextStagedPacket = 0;
  mInput.Clear();
  // The stream starts over, so its leading frames have to be skipped again.
  mFramesToSkip = mPrimeInfo ? mPrimeInfo->leadingFrames : 0;
  mInputEnded = mDrained = false;
  // A kCodecProduced_MorePending left from before would make the next RunCodec skip the input.
  mProduced = 0;
  return AudioCodecReset(mCodec.get());
}

void CodecConverter::GetChainBuildSettings(ChainBuildSettings& settings) {
  settings.primeInfo = mPrimeInfo;
  settings.framesToSkip = mFramesToSkip;
  // The codec is handed over uninitialized, so that the constructor that receives it initializes
  // it anew. This object can't convert afterwards.
  AudioCodecUninitialize(mCodec.get());
  settings.codec = std::move(mCodec);
}

OSStatus CodecConverter::PostBuild() {
  return CatchStatus(kConverterError_Unspecified, kConverterError_Unspecified, [this] {
    CheckInitialize();
    return kNoError;
  });
}

OSStatus CodecConverter::AcquireOrReleaseHardware(bool acquire) {
  CheckInitialize();
  return acquire ? AudioCodecAcquireHardware(mCodec.get()) : AudioCodecReleaseHardware(mCodec.get());
}

/// Asks the caller or the step before for input that the given packets of output need, and for more if the codec
/// likes to have it.
OSStatus CodecConverter::GetCodecInput(UInt32 packets) {
  // The minimum keeps the unsigned difference from wrapping if the codec reports more used than
  // its buffer size.
  const UInt32 room = mInputBufferSize - std::min(Ask<UInt32>(kCodecProperty_UsedInputBufferSize), mInputBufferSize);
  const UInt32 constantSize = Source().bytesPerPacket;
  const UInt32 packetSize = IsDecoding() ? mMaximumPacketSize : constantSize;
  // Input is counted in coded packets when decoding and in frames when encoding. For 2 packets of
  // 1024 frames an encoder needs 2048; if only 4096 bytes are free at 4 bytes per frame, 1024 are
  // asked for.
  const UInt64 needed = IsDecoding() ? packets : UInt64{packets} * mPacketFrames;
  const UInt32 fitting = packetSize != 0 ? room / packetSize : 1;
  // At least one, since a request for nothing would bring nothing and pass for the end of the
  // input.
  UInt32 count = std::max(mTakesAllInput ? fitting : static_cast<UInt32>(std::min<UInt64>(needed, fitting)), 1u);

  OSStatus status;
  if (constantSize != 0) {
    const AudioBufferList* data;
    status = GetInput(count, data);
    if (count != 0) mInput.Set(*data, count * constantSize, count, nullptr);
  } else {
    AudioBufferList data{1, {{Source().channelsPerFrame, 0, nullptr}}};
    const AudioStreamPacketDescription* descriptions;
    status = Chain().Input().CallInputProcForPackets(count, data, descriptions);
    // Packets of varying size can't be told apart without descriptions.
    if (count != 0 && !descriptions) return kConverterError_NoPacketDescriptions;
    if (count != 0) mInput.Set(data, data.buffers[0].dataByteSize, count, descriptions);
  }
  // Only success without data means the end. After an error the input stays open, and a later call
  // asks again.
  mInputEnded = status == kNoError && count == 0;
  return status;
}

/// In: packets of output that are wanted. Out: packets of input that the codec took, also when the status is an error.
OSStatus CodecConverter::FeedCodec(UInt32& ioPackets) {
  // From here on an early return reports that nothing was taken.
  const UInt32 wanted = std::exchange(ioPackets, 0);
  OSStatus inputStatus = kNoError;
  if (mInput.IsEmpty() && !mInputEnded) inputStatus = GetCodecInput(wanted);
  if (mInput.IsEmpty()) return inputStatus;
  const OSStatus status = mInput.AppendTo(mCodec.get(), ioPackets);
  // An error of the input takes precedence, but the data that came along has already been offered
  // to the codec.
  return inputStatus != kNoError ? inputStatus : status;
}

/// Lets the codec write to the next bytes of the list, behind the offset.
void CodecConverter::ShowTarget(const AudioBufferList& list, UInt32 offset, UInt32 bytes) {
  // All buffers move by the same offset, because each holds the same frames for its own channels.
  for (UInt32 i = 0; i < mTarget.List().numberBuffers; ++i) {
    mTarget[i] = {list.buffers[i].numberChannels, bytes, static_cast<UInt8*>(list.buffers[i].data) + offset};
  }
}

OSStatus CodecConverter::ProduceOutput(UInt32& ioPackets, AudioStreamPacketDescription* outDescriptions) {
  AudioBufferList& target = mTarget.List();
  // Cleared first, so that a call that fails early leaves no older state behind.
  mProduced = 0;
  if (target.numberBuffers > 1) {
    return AudioCodecProduceOutputBufferList(mCodec.get(), &target, &ioPackets, outDescriptions, &mProduced);
  }
  AudioBuffer& buffer = target.buffers[0];
  return AudioCodecProduceOutputPackets(mCodec.get(), buffer.data, &buffer.dataByteSize, &ioPackets, outDescriptions,
                                        &mProduced);
}

/// One turn: input, unless the codec has enough, and output into the target. Its byte sizes and the packet count say
/// what came, also when the status is an error.
OSStatus CodecConverter::RunCodec(UInt32& ioPackets, AudioStreamPacketDescription* outDescriptions) {
  AudioBufferList& target = mTarget.List();
  // Producing output replaces the byte sizes with what was written, so the room is kept for
  // another try.
  const UInt32 room = target.buffers[0].dataByteSize;
  const UInt32 wanted = ioPackets;
  const auto setSizes = [&target](UInt32 bytes) {
    for (AudioBuffer& buffer : Buffers(target)) buffer.dataByteSize = bytes;
  };
  const auto giveNothing = [&](OSStatus status) {
    setSizes(0);
    ioPackets = 0;
    return status;
  };

  UInt32 taken = 0;
  OSStatus inputStatus = kNoError;
  // A codec with output still pending is emptied before it gets more input.
  if (mProduced != kCodecProduced_MorePending) {
    taken = wanted;
    inputStatus = FeedCodec(taken);
    // If the codec took something in spite of the error, its output is still collected and the
    // error returned along with it.
    if (inputStatus != kNoError && taken == 0) return giveNothing(inputStatus);
  }

  OSStatus status = ProduceOutput(ioPackets, outDescriptions);
  const auto isDry = [&] {
    return status == kNoError && target.buffers[0].dataByteSize == 0 && mProduced == kCodecProduced_NeedsInput &&
           mInputEnded && mInput.IsEmpty();
  };
  // The end of the input lets the codec give what it held back. An encoder may need to hear it twice.
  for (int ends = IsDecoding() ? 1 : 2; ends > 0 && isDry(); --ends) {
    status = mInput.AppendEndTo(mCodec.get());
    if (status != kNoError) return giveNothing(status);
    // The dry call before has set sizes and count to what it produced, so both are restored.
    setSizes(room);
    ioPackets = wanted;
    status = ProduceOutput(ioPackets, outDescriptions);
    // If the end brought output, the codec may hold more, and the next turn asks again.
    mDrained = target.buffers[0].dataByteSize == 0;
  }
  if (mProduced == kCodecProduced_EndOfStream) mDrained = true;

  const bool failed = mProduced == kCodecProduced_Failure && !mDrained;
  // A decoder that reports a failure goes on to the count below, whatever the status. Other errors
  // end the turn here, and only an encoder's kCodecError_SmallBuffer leaves the sizes and count as
  // they are.
  if (status != kNoError && (IsEncoding() || !failed)) {
    return status == kCodecError_SmallBuffer && IsEncoding() ? status : giveNothing(status);
  }
  // A decoder may stumble over a packet and go on with the next; an encoder's failure is final.
  // Turns that neither take nor give anything count as well, or the loops in the fill methods
  // could run forever.
  if (failed || (taken == 0 && target.buffers[0].dataByteSize == 0 && !mDrained)) {
    const bool isOver = ++mFailures > kMostFailures || (failed && IsEncoding());
    return giveNothing(isOver ? OSStatus{kCodecError_Refused} : inputStatus);
  }
  mFailures = 0;
  return inputStatus;
}

OSStatus CodecConverter::FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                                    AudioStreamPacketDescription* outDescriptions) {
  // Zero until a fill method returns, so that an exception reports no output.
  const UInt32 wanted = std::exchange(ioPackets, 0);
  OSStatus status = kNoError;
  try {
    CheckInitialize();
    // ShowTarget and TakeStagedFrames index the caller's buffers by the destination's count.
    if (ioOutput.numberBuffers != Destination().NumberBuffers()) return kParameterError;
    // The status comes back by reference, so that output made before an error is still reported.
    ioPackets = IsDecoding() ? DecoderFillBuffer(wanted, ioOutput, status)
                             : EncoderFillBuffer(wanted, ioOutput.buffers[0], outDescriptions, status);
    if (IsFirstStep()) mInput.Keep();
  } catch (...) {
    mInput.Clear();  // it may still point into the caller's memory
    return StatusOfCurrentException(kMemoryFullError, kConverterError_Unspecified);
  }
  return status;
}

// Copies up to the given frames behind the byte offset in each output buffer and returns how many
// there were. The rest stays staged, with mStagedOffset moved past what was taken.
UInt32 CodecConverter::TakeStagedFrames(UInt32 frames, const AudioBufferList& output, UInt32 offset) {
  frames = std::min(frames, mStagedFrames);
  const UInt32 bytes = frames * Destination().bytesPerFrame;
  const AudioBufferList& staged = mStaging.GetBufferList();
  for (UInt32 i = 0; frames != 0 && i < staged.numberBuffers; ++i) {
    std::memcpy(static_cast<UInt8*>(output.buffers[i].data) + offset,
                static_cast<const UInt8*>(staged.buffers[i].data) + mStagedOffset, bytes);
  }
  mStagedOffset += bytes;
  mStagedFrames -= frames;
  return frames;
}

UInt32 CodecConverter::DecoderFillBuffer(UInt32 frames, AudioBufferList& ioOutput, OSStatus& outStatus) {
  const UInt32 frameBytes = Destination().bytesPerFrame;
  const UInt32 stagingFrames = mPacketFrames * mMinimumPackets;
  // Staged frames are older and go first. The loop runs only once they are used up, so it can
  // overwrite the staging buffer.
  UInt32 done = TakeStagedFrames(frames, ioOutput, 0);
  while (done < frames && !mDrained && outStatus == kNoError) {
    const UInt32 left = frames - done;
    // Straight output needs room for the codec's minimum and no frames to skip. Of 2500 frames
    // wanted at 1024 per packet and a minimum of 1, two packets go directly to the caller; the
    // third is staged, gives 452 frames and keeps 572 for the next call.
    const bool isDirect = mFramesToSkip == 0 && left >= stagingFrames;
    UInt32 packets = isDirect ? left / mPacketFrames : mMinimumPackets;
    isDirect ? ShowTarget(ioOutput, done * frameBytes, left * frameBytes)
             : ShowTarget(mStaging.GetBufferList(), 0, mStagingSize);
    outStatus = RunCodec(packets, nullptr);
    const UInt32 produced = mTarget[0].dataByteSize / frameBytes;
    if (isDirect) {
      done += produced;
    } else {
      // Skipping can span several turns: of 2112 frames, turns of 1024 drop 1024, 1024 and 64, and
      // the third leaves 960 staged behind an offset of 64 frames.
      const UInt32 skipped = std::min(produced, mFramesToSkip);
      mFramesToSkip -= skipped;
      mStagedOffset = skipped * frameBytes;
      mStagedFrames = produced - skipped;
      done += TakeStagedFrames(left, ioOutput, done * frameBytes);
    }
  }
  for (AudioBuffer& buffer : Buffers(ioOutput)) {
    buffer.numberChannels = Destination().ChannelsPerBuffer();
    buffer.dataByteSize = done * frameBytes;
  }
  return done;
}

UInt32 CodecConverter::EncoderFillBuffer(UInt32 packets, AudioBuffer& ioOutput,
                                         AudioStreamPacketDescription* outDescriptions, OSStatus& outStatus) {
  // The byte size now counts what has been written. It never passes room, so the subtraction below
  // can't wrap.
  const UInt32 room = std::exchange(ioOutput.dataByteSize, 0);
  UInt32 done = 0;
  while (true) {
    for (; done < packets && mNextStagedPacket < mStagedPackets.size(); ++mNextStagedPacket, ++done) {
      const AudioStreamPacketDescription& packet = mStagedPackets[mNextStagedPacket];
      if (packet.dataByteSize > room - ioOutput.dataByteSize) {
        // A packet is never split. It stays staged for a larger buffer, and it is an error only if
        // the caller would get nothing at all.
        if (done == 0) outStatus = kConverterError_InvalidOutputSize;
        return done;
      }
      std::memcpy(static_cast<UInt8*>(ioOutput.data) + ioOutput.dataByteSize,
                  static_cast<const UInt8*>(mStaging.GetBufferList().buffers[0].data) + packet.startOffset,
                  packet.dataByteSize);
      if (outDescriptions) {
        // The offset is that in the caller's buffer, not the one in the staging buffer.
        outDescriptions[done] = {ioOutput.dataByteSize, packet.variableFramesInPacket, packet.dataByteSize};
      }
      ioOutput.dataByteSize += packet.dataByteSize;
    }
    // Checked after the copying, so that packets from the codec's last turn still go out once it
    // is drained.
    if (done == packets || mDrained || outStatus != kNoError) return done;

    UInt32 produced = mMinimumPackets;
    // The marks show afterwards which descriptions the codec left out.
    mStagedPackets.assign(produced, kUnwritten);
    mNextStagedPacket = 0;
    ShowTarget(mStaging.GetBufferList(), 0, mStagingSize);
    outStatus = RunCodec(produced, mStagedPackets.data());
    mStagedPackets.resize(std::min(produced, mMinimumPackets));
    // A codec whose packets all have one size need not describe them.
    const UInt32 bytes = std::min(mTarget[0].dataByteSize, mStagingSize);
    UInt32 offset = 0;
    for (AudioStreamPacketDescription& packet : mStagedPackets) {
      // With 1200 bytes in 3 undescribed packets each gets 400, at offsets 0, 400 and 800. The
      // division is reached only if there are packets, so produced isn't zero.
      if (IsUnwritten(packet)) packet.dataByteSize = bytes / produced;
      packet.startOffset = offset;
      // Packets are taken to lie back to back, and none may reach beyond the bytes that were
      // produced.
      packet.dataByteSize = std::min(packet.dataByteSize, bytes - offset);
      offset += packet.dataByteSize;
    }
  }
}
