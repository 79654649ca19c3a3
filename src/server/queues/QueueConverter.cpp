#include "server/queues/QueueConverter.h"

#include <algorithm>
#include <cstring>

#include "Quillon/QLData.h"
#include "format/FormatLists.h"
#include "server/common/SessionCallbacks.h"
#include "server/queues/AudioQueueObject.h"
#include "utility/HvQLCollections.h"
#include "utility/XLog.h"

namespace {

constexpr Float64 kDecodeBufferSeconds = 1.5;
constexpr Float64 kMostSecondsAtOnce = 0.2;  // decoded in one step

}  // namespace

QueueConverter::QueueConverter(AudioQueueObject& queue, OSType codecType, UInt32 cookieProperty)
    : cookieProperty(cookieProperty), mQueue(queue), mCodecType(codecType) {
  QueueConverter::SetDecodeBufferFrames(static_cast<UInt32>(queue.SampleRate() * kDecodeBufferSeconds));
}

void QueueConverter::Open() {
  if (mIsOpen) return;
  try {
    Build();
  } catch (...) {
    Close();
    throw;
  }
  const AudioQueueObject::IOHold io(mQueue);
  mIsOpen = true;
}

void QueueConverter::Close() {
  {
    const AudioQueueObject::IOHold io(mQueue);
    mIsOpen = false;
  }
  mCodec.reset();
  mHardwareName.clear();
  mHasHardware = false;
}

void QueueConverter::ChooseCodec(OSType type) {
  mCodecOutputFormats.clear();
  const CodecWishes wishes = {codecPolicy, preferredManufacturer,
                              SessionCallbacks::PermitsHardwareCodecs(mQueue.EffectiveProcess())};
  mCodecClass = ::ChooseCodec(type, mQueue.DataFormat().formatID, wishes);
  LearnCodecOutputFormats();
}

void QueueConverter::LearnCodecOutputFormats() {
  mCodecOutputFormats = GetCodecOutputFormats(mQueue.DataFormat(), mMagicCookie, mCodecClass);
}

void QueueConverter::ConfigureCodec() {
  if (mMagicCookie) {
    const OSStatus status = SetCodecData(AQCommand::kSetCookie, mMagicCookie);
    if (status != kNoError && AudioFormatProperty_FormatIsEncrypted(mQueue.DataFormat().formatID)) Throw(status);
  }
  if (mQueue.sampleRateConverterAlgorithm != 0) {
    mCodec->Set(kQueueProperty_SampleRateConverter, mQueue.sampleRateConverterAlgorithm);
  }
  if (mQueue.sampleRateConverterQuality >= 0) {
    mCodec->Set(kConverterProperty_SampleRateQuality, mQueue.sampleRateConverterQuality);
  }
  QLStringRef name = nullptr;
  UInt32 size = sizeof name;
  const bool hasHardware = mCodec->GetProperty(kCodecRequest_HardwareName, &size, &name) == kNoError && name;
  mHardwareName = hasHardware ? HvQLString::GetText(QLRef::Adopt(name), kQLEncoding_UTF8) : "";
}

void QueueConverter::Flush() {
  if (mCodec) mCodec->Reset();
}

void QueueConverter::DeriveDecodeAhead() {
  const UInt32 third = decodeAhead.buffer / 3;
  if (!mIsOpen || HasHardwareToItself()) {
    decodeAhead.mostAtOnce = decodeAhead.refillThreshold = third;
  } else {
    // Little at a time, so that the queues of a thread do not wait for each other.
    decodeAhead.mostAtOnce = std::min(static_cast<UInt32>(mQueue.SampleRate() * kMostSecondsAtOnce), third);
    decodeAhead.refillThreshold = decodeAhead.buffer - decodeAhead.mostAtOnce;
  }
  decodeAhead.isDerived = true;
}

void QueueConverter::SetDecodeBufferFrames(UInt32 frames) {
  decodeAhead.buffer = frames;
  DeriveDecodeAhead();
}

void QueueConverter::SetMagicCookie(QLRef cookie) {
  mCookieMemory = {mQueue.Keeper().ClientMemory(), QLDataGetLength(cookie)};
  mMagicCookie = std::move(cookie);
}

OSStatus QueueConverter::SetCodecData(AQCommand::Kind kind, QLDataRef data) {
  if (!mCodec) return kNoError;
  const UInt8* bytes = QLDataGetBytePtr(data);
  auto size = static_cast<UInt32>(QLDataGetLength(data));
  UInt32 property = cookieProperty;
  if (kind == AQCommand::kSetCodecPropertyData) {
    if (size < sizeof property) return kParameterError;
    std::memcpy(&property, bytes, sizeof property);
    bytes += sizeof property;
    size -= sizeof property;
  }
  const OSStatus status = mCodec->SetProperty(property, size, bytes);
  mCodec->Set(kConverterProperty_PrimeInfo, AudioConverterPrimeInfo{});
  return status;
}

void QueueConverter::AcquireHardwareCodec() {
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

bool QueueConverter::ReleaseHardwareCodec() {
  if (!mHasHardware) return false;
  mCodec->ReleaseHardwareCodec();
  mHasHardware = false;
  return true;
}

void QueueConverter::PowerDown() {
  if (!mHardwareName.empty()) mCodec->Set(kCodecRequest_Power, UInt32{0});
}

void QueueConverter::AbandonDecoding() {
  if (mCodec) mCodec->Set(kCodecRequest_AbandonDecoding, UInt32{1});
}
