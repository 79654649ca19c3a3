#include "server/queues/ConverterConnection.h"

#include <algorithm>

#include "Quillon/QLData.h"
#include "format/FormatLists.h"
#include "server/common/SessionCallbacks.h"
#include "server/engine/AQAC3IONode.h"
#include "server/queues/AQAudioCodec.h"
#include "server/queues/AQAudioConverter.h"
#include "server/queues/AudioQueueObject.h"
#include "utility/HvQLCollections.h"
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

ConverterConnection::ConverterConnection(AudioQueueObject& queue) : mQueue(queue) { Build(); }

ConverterConnection::~ConverterConnection() {
  if (thread) thread->RemoveQueue(mQueue);
  if (!mPlayer) return;
  mPlayer->ClearSchedule();
  mQueue.TakeBackPlayed(*this);
}

void ConverterConnection::Build() {
  mFormat = mQueue.ioFormat;
  mPlaysPCMAsItIs = false;
  mCodec.reset();
  if (mQueue.isInput) {
    BuildEncoder();
  } else if (mQueue.mDataFormat.IsPCM()) {
    mFormat = mQueue.mDataFormat;
    mPlaysPCMAsItIs = true;
  } else if (!PassesAC3Through() || !BuildPacker()) {
    BuildDecoder();
  }
  if (mCodec) ConfigureCodec();
  mNodeBitDepth = mQueue.Node().GetBitDepth(mQueue.isInput);
  AdaptToFormats();
}

void ConverterConnection::BuildEncoder() {
  mQueue.ChooseCodec(kComponentType_Encoder);
  AudioConverterRef converter = nullptr;
  const OSStatus status = mQueue.mDataFormat.IsPCM() ? AudioConverterNew(&mFormat, &mQueue.mDataFormat, &converter)
                                                     : AudioConverterNewSpecific(&mFormat, &mQueue.mDataFormat, 1,
                                                                                 &mQueue.mCodecClass, &converter);
  if (status != kNoError) {
    XLog::Log(3, "AudioConverterNew returned %s", HvX4CCString(status).get());
    Throw(status);
  }
  mCodec = std::make_unique<AQAudioConverter>(converter);
}

bool ConverterConnection::PassesAC3Through() const {
  const UInt32 formatID = mQueue.mDataFormat.formatID;
  return mQueue.PassesThrough() &&
         (formatID == kFormatID_AC3 || formatID == SONORIX_4CC("pac3") || formatID == SONORIX_4CC("zac3"));
}

bool ConverterConnection::BuildPacker() {
  const HvStreamBasicDescription& ioFormat = mQueue.ioFormat;
  const bool isCoded = ioFormat.formatID == kFormatID_CodedAC3;
  if ((!isCoded && !TreatCAC3AsPCM()) || mQueue.mDataFormat.sampleRate != ioFormat.sampleRate) {
    Throw(kQueueError_BadPassThroughFormat);
  }
  if (TreatCAC3AsPCM()) return false;
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    mQueue.ChooseCodec(kComponentType_Codec);
    mCodec = std::make_unique<AQAudioCodec>(kAC3PacketFrames, mQueue.mDataFormat, ioFormat, mQueue.mCodecClass);
    return kNoError;
  });
  if (status != kNoError) return false;
  mFormat = HvStreamBasicDescription(ioFormat.sampleRate, HvStreamBasicDescription::kInt16, 2, true);
  return true;
}

void ConverterConnection::BuildDecoder() {
  mQueue.ChooseCodec(kComponentType_Decoder);
  AudioClassDescription& codecClass = mQueue.mCodecClass;
  const HvStreamBasicDescription& dataFormat = mQueue.mDataFormat;
  AudioConverterRef converter = nullptr;
  for (;;) {
    const OSStatus status = AudioConverterNewSpecific(&dataFormat, &mFormat, 1, &codecClass, &converter);
    if (status == kNoError) break;
    // Hardware often does stereo only.
    if (dataFormat.channelsPerFrame < 3 || mQueue.mCodecPolicy == kQueueCodecPolicy_HardwareOnly ||
        codecClass.manufacturer != kComponentManufacturer_Hardware) {
      XLog::Log(3, "AudioConverterNew returned %s", HvX4CCString(status).get());
      Throw(status);
    }
    codecClass.manufacturer = kComponentManufacturer_Quorvel;
    mQueue.LearnCodecOutputFormats();
  }
  mCodec = std::make_unique<AQAudioConverter>(converter);
  if (PassesAC3Through()) ThrowIfError(mCodec->Set(kCodecRequest_DigitalPassThrough, UInt32{1}));

  const HvAudioChannelLayout& layout = mQueue.mContentLayout;
  if (dataFormat.channelsPerFrame >= 3 && mFormat.channelsPerFrame <= 2 && layout.NumberChannels() != 0) {
    const OSStatus status = mCodec->SetProperty(kConverterProperty_InputChannelLayout, layout.Size(), &layout.Layout());
    if (status != kNoError) XLog::Log(4, "Failed to set downmix channel layout: %s", HvX4CCString(status).get());
  }
  mCodec->Set(kConverterProperty_PrimeInfo, AudioConverterPrimeInfo{});
}

void ConverterConnection::ConfigureCodec() {
  ApplyMagicCookie();
  if (mQueue.sampleRateConverterAlgorithm != 0) {
    mCodec->Set(kQueueProperty_SampleRateConverter, mQueue.sampleRateConverterAlgorithm);
  }
  if (mQueue.sampleRateConverterQuality >= 0) {
    mCodec->Set(kConverterProperty_SampleRateQuality, mQueue.sampleRateConverterQuality);
  }
  LearnHardwareName();
  if (!mQueue.isInput) LearnDecodedLayout();
}

void ConverterConnection::ApplyMagicCookie() {
  if (!mCodec || !mQueue.mMagicCookie) return;
  const UInt32 property = mQueue.isInput ? kConverterProperty_EncoderCookie : kConverterProperty_DecoderCookie;
  const OSStatus status = mCodec->SetProperty(property, static_cast<UInt32>(QLDataGetLength(mQueue.mMagicCookie)),
                                              QLDataGetBytePtr(mQueue.mMagicCookie));
  if (status != kNoError && AudioFormatProperty_FormatIsEncrypted(mQueue.mDataFormat.formatID)) Throw(status);
  mCodec->Set(kConverterProperty_PrimeInfo, AudioConverterPrimeInfo{});
}

void ConverterConnection::LearnHardwareName() {
  mHardwareName.clear();
  QLStringRef name = nullptr;
  UInt32 size = sizeof name;
  if (mCodec->GetProperty(kCodecRequest_HardwareName, &size, &name) != kNoError || !name) return;
  mHardwareName = HvQLString::GetText(QLRef::Adopt(name), kQLEncoding_UTF8);
}

/// The order of the decoder's channels is seldom the file's.
void ConverterConnection::LearnDecodedLayout() {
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

void ConverterConnection::AdaptToFormats() {
  const HvStreamBasicDescription& ioFormat = mQueue.ioFormat;
  if (mQueue.isInput) {
    mInput = std::make_unique<InputRingBuffer>(ioFormat);
    return;
  }
  if (!mPlayer) mPlayer = std::make_unique<ScheduledSlicePlayer>(mQueue);
  mPlayer->SetFormat(ioFormat.IsPCM() ? ioFormat : mFormat);

  if (mAllocators.empty() || !Slices().Format().IsEqual(mFormat, false)) {
    auto allocator = std::make_unique<ScheduledSliceAllocator>(
        mFormat, mPlaysPCMAsItIs ? 0 : mQueue.mDecodeBufferFrames, mQueue.mKeeper->ClientMemory());
    mAllocators.push_back(std::move(allocator));
    RemoveUnusedAllocators();
  }
  for (const auto& allocator : mAllocators) {
    if (HasSameSamples(allocator->Format(), mPlayer->Format())) {
      allocator->SetConversion(ScheduledSliceAllocator::kNone);
      continue;
    }
    HvStreamBasicDescription to = mPlayer->Format();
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

void ConverterConnection::AdaptToIOFormat() {
  if (mQueue.isInput) {
    Build();
  } else {
    AdaptToFormats();
  }
}

void ConverterConnection::CheckChangeDecodeFormat() {
  if (!mCodec || PassesAC3Through() || mNodeBitDepth == mQueue.Node().GetBitDepth(mQueue.isInput)) return;
  const auto& ioFormat = static_cast<const AudioStreamBasicDescription&>(mQueue.ioFormat);
  if (mCodec->Set(kConverterProperty_DestinationFormat, ioFormat) != kNoError) return;
  mFormat = ioFormat;
  mNodeBitDepth = mQueue.Node().GetBitDepth(mQueue.isInput);
  AdaptToFormats();
  mCodec->Reset();
}

void ConverterConnection::ClearOutput() {
  if (mInput) mInput->Restart();
  if (mPlayer) mPlayer->ClearSchedule();
}

void ConverterConnection::FreeSlice(ScheduledSlice& slice) {
  slice.allocator.FreeSlice(slice);
  RemoveUnusedAllocators();
}

void ConverterConnection::RemoveUnusedAllocators() {
  if (mAllocators.size() == 1) return;
  const auto isUnused = [this](const auto& one) { return one != mAllocators.back() && !one->IsInUse(); };
  std::erase_if(mAllocators, isUnused);
}

void ConverterConnection::AcquireHardwareCodec() {
  if (mHardwareName.empty() || mHasHardware) return;
  if (!SessionCallbacks::PermitsHardwareCodecs(mQueue.ownerProcessID)) {
    XLog::Log(3, "AudioQueue: session does not permit hardware codecs");
    Throw(kQueueError_HardwareCodecRefused);
  }
  if (const OSStatus status = mCodec->AcquireHardwareCodec(); status != kNoError) {
    XLog::Log(3, "AcquireHardwareCodec: failed (%s)", HvX4CCString(status).get());
    Throw(status);
  }
  mHasHardware = true;
}

void ConverterConnection::ReleaseHardwareCodec() {
  if (!mHasHardware) return;
  mCodec->ReleaseHardwareCodec();
  mHasHardware = false;
}

void ConverterConnection::PowerDown() {
  if (!mHardwareName.empty()) mCodec->Set(kCodecRequest_Power, UInt32{0});
}

bool ConverterConnection::NeedToConvert(WorkQueue::HeadFacts head, UInt32 refillThreshold) const {
  constexpr UInt32 kUsualInputFrames = 8192;
  constexpr UInt32 kMostInputFrames = 16384;
  switch (head.kind) {
    case AQCommand::kNull:
      return false;
    case AQCommand::kBuffer:
    case AQCommand::kSilence:
    case AQCommand::kFlush:
      if (mPlayer) return mPlayer->FramesAhead() <= refillThreshold;
      return mInput && mInput->FramesWaiting() >=
                           std::min(head.frameCapacity ? head.frameCapacity : kUsualInputFrames, kMostInputFrames);
    case AQCommand::kSetCookie:
    case AQCommand::kSetCodecPropertyData:
      return true;
    default:
      return !mPlayer || mPlayer->HasRunDry();
  }
}
