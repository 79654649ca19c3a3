#include "server/queues/QueueProperties.h"

#include <algorithm>
#include <cmath>

#include "Quillon/QLData.h"
#include "Quillon/QLString.h"
#include "Sonorix/AudioConverter.h"
#include "platform/hardware/AudioHardware.h"
#include "queue/protocol/QueuePropertyValues.h"
#include "server/common/SessionCallbacks.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/MixerChannel.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"
#include "utility/ipc/QueuePropertyMarshallers.h"

namespace {

/// A codec's property whose value is an object of this process.
constexpr UInt32 kCodecProperty_ObjectReference = SONORIX_4CC("cpec");
constexpr UInt32 kTimePitchProperty_Bypass = 21;

constexpr Float64 kMostDecodeBufferSeconds = 60;
constexpr UInt32 kLeastFramesAtOnce = 512;

template <class T>
ByteSpan BytesOf(const T& value) {
  return {reinterpret_cast<const UInt8*>(&value), sizeof value};
}
template <class T>
ByteSpan BytesOf(const std::vector<T>& values) {
  return {reinterpret_cast<const UInt8*>(values.data()), values.size() * sizeof(T)};
}

template <class T>
constexpr UInt32 kSizeOf = sizeof(T);
template <>
constexpr UInt32 kSizeOf<QLRef> = sizeof(QLTypeRef);
template <class T>
constexpr UInt32 kSizeOf<std::vector<T>> = 0;

/// Of lists with an item for each channel.
template <class T>
constexpr UInt32 kSizePerChannelOf = 0;
template <>
constexpr UInt32 kSizePerChannelOf<std::vector<AudioQueueLevelMeterState>> = sizeof(AudioQueueLevelMeterState);

Float32 InDecibels(Float32 level) { return level > 0.000001f ? 20 * std::log10(level) : -120; }

}  // namespace

struct QueueProperties::Row {
  UInt32 id;
  UInt32 size;  // 0 when it varies
  QLRef (*get)(QueueProperties&, UInt32) = nullptr;
  void (*set)(QueueProperties&, UInt32, ByteSpan) = nullptr;
  UInt32 sizePerChannel = 0;

  template <auto Getter>
  static constexpr Row Read(UInt32 id) {
    using Value = decltype((std::declval<QueueProperties>().*Getter)());
    return {id, kSizeOf<Value>, GetAs<Getter>, nullptr, kSizePerChannelOf<Value>};
  }
  template <auto Getter, auto Setter>
  static constexpr Row ReadWrite(UInt32 id) {
    Row row = Read<Getter>(id);
    row.set = SetAs<Setter>;
    return row;
  }
  template <auto Setter>
  static constexpr Row Write(UInt32 id) {
    return {id, kSizeOf<decltype(TypeOf(Setter))>, nullptr, SetAs<Setter>};
  }
};

template <auto Getter>
QLRef QueueProperties::GetAs(QueueProperties& self, UInt32 propertyID) {
  const auto value = (self.*Getter)();
  if constexpr (std::is_same_v<decltype(value), const QLRef>) {
    return AQSerializeProperty(propertyID, BytesOf(value.Get()));
  } else {
    return AQSerializeProperty(propertyID, BytesOf(value));
  }
}

template <auto Setter>
void QueueProperties::SetAs(QueueProperties& self, UInt32 propertyID, ByteSpan data) {
  using Value = decltype(TypeOf(Setter));
  if constexpr (std::is_same_v<Value, QLRef>) {
    QLTypeRef object = nullptr;
    UInt32 size = sizeof object;
    AQDeserializeProperty(propertyID, data, &object, size);
    (self.*Setter)(QLRef::Adopt(object));
  } else if constexpr (std::is_same_v<Value, std::vector<UInt8>>) {
    Value value(data.size());
    auto size = static_cast<UInt32>(value.size());
    AQDeserializeProperty(propertyID, data, value.data(), size);
    value.resize(size);
    (self.*Setter)(std::move(value));
  } else {
    Value value{};
    UInt32 size = sizeof value;
    AQDeserializeProperty(propertyID, data, &value, size);
    if (size != sizeof value) Throw(kQueueError_BadPropertyValue);
    (self.*Setter)(value);
  }
}

using Self = QueueProperties;

constexpr QueueProperties::Row QueueProperties::kRows[] = {
    Row::Read<&Self::GetIsRunning>(kQueueProperty_IsRunning),
    Row::Read<&Self::GetFormat>(kQueueProperty_Format),
    Row::Read<&Self::GetDeviceSampleRate>(kQueueProperty_DeviceSampleRate),
    Row::Read<&Self::GetDeviceChannels>(kQueueProperty_DeviceChannels),
    Row::Read<&Self::GetDeviceBufferFrames>(kQueueProperty_DeviceBufferFrames),
    Row::Read<&Self::GetTimeCompressionRange>(kQueueProperty_TimeCompressionRange),
    Row::ReadWrite<&Self::GetCurrentDevice, &Self::SetCurrentDevice>(kQueueProperty_CurrentDevice),
    Row::Write<&Self::SetChannelLayout>(kQueueProperty_ChannelLayout),
    Row::ReadWrite<&Self::GetCodecPolicy, &Self::SetCodecPolicy>(kQueueProperty_CodecPolicy),
    Row::ReadWrite<&Self::GetCodecManufacturer, &Self::SetCodecManufacturer>(kQueueProperty_CodecManufacturer),
    Row::ReadWrite<&Self::GetName, &Self::SetName>(kQueueProperty_Name),
    Row::ReadWrite<&Self::GetEnableLevelMetering, &Self::SetEnableLevelMetering>(kQueueProperty_EnableLevelMetering),
    Row::Read<&Self::GetLevelMeter>(kQueueProperty_LevelMeter),
    Row::Read<&Self::GetLevelMeterDB>(kQueueProperty_LevelMeterDB),
    Row::ReadWrite<&Self::GetInstantMetering, &Self::SetInstantMetering>(kQueueProperty_InstantMetering),
    Row::Read<&Self::GetConverterError>(kQueueProperty_ConverterError),
    Row::Read<&Self::GetServerProcess>(kQueueProperty_ServerProcess),
    Row::ReadWrite<&Self::GetResponsibleProcess, &Self::SetResponsibleProcess>(kQueueProperty_ResponsibleProcess),
    Row::ReadWrite<&Self::GetPauseTimeout, &Self::SetPauseTimeout>(kQueueProperty_PauseTimeout),
    Row::ReadWrite<&Self::GetDecodeBufferFrames, &Self::SetDecodeBufferFrames>(kQueueProperty_DecodeBufferFrames),
    Row::ReadWrite<&Self::GetDecodeThreshold, &Self::SetDecodeThreshold>(kQueueProperty_DecodeThreshold),
    Row::ReadWrite<&Self::GetDecodeMaximumFrames, &Self::SetDecodeMaximumFrames>(kQueueProperty_DecodeMaximumFrames),
    Row::ReadWrite<&Self::GetEnableTimePitch, &Self::SetEnableTimePitch>(kQueueProperty_EnableTimePitch),
    Row::ReadWrite<&Self::GetEnableEqualizer, &Self::SetEnableEqualizer>(kQueueProperty_EnableEqualizer),
    Row::Write<&Self::SetTimePitchAlgorithm>(kQueueProperty_TimePitchAlgorithm),
    Row::Write<&Self::SetTimePitchBypass>(kQueueProperty_TimePitchBypass),
    Row::Write<&Self::SetAcquireResources>(kQueueProperty_AcquireResources),
    Row::Write<&Self::SetHardwareBitDepth>(kQueueProperty_HardwareBitDepth),
    Row::Write<&Self::SetSampleRateConverter>(kQueueProperty_SampleRateConverter),
    Row::Write<&Self::SetSampleRateQuality>(kQueueProperty_SampleRateQuality),
    {SONORIX_4CC("qfsd"), sizeof(UInt32)},
};

const QueueProperties::Row* QueueProperties::FindRow(UInt32 propertyID) {
  constexpr auto kTravels = [](const Row& row) {
    return std::ranges::any_of(kQueuePropertyMarshallers, [&](const MarshallerRow& kind) {
      return kind.marshaller.valueSize == row.size &&
             std::ranges::find(kind.properties, row.id) != kind.properties.end();
    });
  };
  static_assert(std::ranges::all_of(kRows, kTravels), "a property is not in kQueuePropertyMarshallers with its size");
  const auto found =
      std::find_if(std::begin(kRows), std::end(kRows), [=](const Row& row) { return row.id == propertyID; });
  return found == std::end(kRows) ? nullptr : found;
}

UInt32 QueueProperties::GetSize(UInt32 propertyID) {
  const Row* row = FindRow(propertyID);
  if (row && row->size != 0) return row->size;
  if (row && row->sizePerChannel != 0) return row->sizePerChannel * mQueue.DataFormat().channelsPerFrame;
  UInt32 size = 0;
  if (Codec().GetPropertyInfo(CodecPropertyOf(propertyID), &size, nullptr) != kNoError)
    Throw(kQueueError_UnknownProperty);
  return size;
}

QLRef QueueProperties::Get(UInt32 propertyID) {
  const Row* row = FindRow(propertyID);
  return row && row->get ? row->get(*this, propertyID) : GetOfCodec(propertyID);
}

void QueueProperties::Set(UInt32 propertyID, ByteSpan data, bool isOwnProcess) {
  if (propertyID == kQueueProperty_MagicCookie || propertyID == kConverterProperty_DecoderCookie) {
    return SetCodecData(AQCommand::kSetCookie, data, isOwnProcess);
  }
  if (propertyID == kQueueProperty_CodecPropertyData) {
    return SetCodecData(AQCommand::kSetCodecPropertyData, data, isOwnProcess);
  }
  if (data.size() > kMostPropertyBytes) Throw(kMemoryFullError);
  const Row* row = FindRow(propertyID);
  row && row->set ? row->set(*this, propertyID, data) : SetOfCodec(propertyID, data);
}

// The codec's

UInt32 QueueProperties::CodecPropertyOf(UInt32 propertyID) const {
  return propertyID == kQueueProperty_MagicCookie ? mQueue.Converter().cookieProperty : propertyID;
}

AQConverterOrCodec* QueueProperties::FindCodec() {
  mQueue.Connect();
  mQueue.Converter().Open();
  return mQueue.Converter().Codec();
}

AQConverterOrCodec& QueueProperties::Codec() {
  AQConverterOrCodec* codec = FindCodec();
  if (!codec) Throw(kQueueError_UnknownProperty);
  return *codec;
}

QLRef QueueProperties::GetOfCodec(UInt32 propertyID) {
  const AudioQueueObject::ConverterHold hold(mQueue);
  AQConverterOrCodec& codec = Codec();
  const UInt32 codecProperty = CodecPropertyOf(propertyID);
  UInt32 size = 0;
  if (codec.GetPropertyInfo(codecProperty, &size, nullptr) != kNoError) Throw(kQueueError_UnknownProperty);
  std::vector<UInt8> value(size);
  if (codec.GetProperty(codecProperty, &size, value.data()) != kNoError) Throw(kQueueError_UnknownProperty);
  value.resize(std::min<size_t>(size, value.size()));

  return AQSerializeOwnedProperty(propertyID, value);
}

void QueueProperties::SetOfCodec(UInt32 propertyID, ByteSpan data) {
  const MarshalledValue value = AQDeserializeProperty(propertyID, data);
  const AudioQueueObject::ConverterHold hold(mQueue);
  if (mQueue.PassesThrough() && !FindCodec()) return;
  ThrowIfError(Codec().SetProperty(propertyID, static_cast<UInt32>(value.Bytes().size()), value.Bytes().data()));
}

void QueueProperties::SetCodecData(AQCommand::Kind kind, ByteSpan data, bool isOwnProcess) {
  UInt32 first = 0;
  if (data.size() >= sizeof first) std::memcpy(&first, data.data(), sizeof first);
  QLRef object;
  if (first == kCodecProperty_ObjectReference) {
    if (!isOwnProcess) Throw(kParameterError);
    QLTypeRef reference = nullptr;
    if (data.size() != sizeof first + sizeof reference) Throw(kQueueError_BadPropertyValue);
    std::memcpy(&reference, data.data() + sizeof first, sizeof reference);
    object = QLRef::Retain(reference);
  }
  mQueue.SetCodecData(kind, QLRef::Adopt(QLDataCreate(data.data(), data.size())), std::move(object));
}

// The queue's own

void QueueProperties::RequireStopped() const {
  if (mQueue.IsStarted()) Throw(kQueueError_InvalidState);
}

void QueueProperties::RequireIdle() const {
  if (mQueue.State() != QueueState::kStopped) Throw(kQueueError_InvalidState);
}

void QueueProperties::RequireNothingDecoded() const {
  if (!mQueue.Converter().HasRunDry()) Throw(kQueueError_InvalidState);
}

UInt32 QueueProperties::GetDeviceBufferFrames() {
  const AudioObjectPropertyAddress address = {kDevice_BufferFrames, kHardwareScope_Global, 0};
  UInt32 frames = 0;
  UInt32 size = sizeof frames;
  ThrowIfError(Node().GetAudioObjectProperty(0, address, 0, nullptr, size, &frames));
  return frames;
}

AudioValueRange QueueProperties::GetTimeCompressionRange() {
  AudioValueRange range{};
  ThrowIfError(Node().GetTimeCompressionRange(mQueue, range));
  return range;
}

QLRef QueueProperties::GetCurrentDevice() {
  using Specifier = AQIONodeSpecifier;
  const std::string device = mQueue.IsOffline() ? Specifier::kOffline : mQueue.Device();
  for (const char* name :
       {Specifier::kDefaultOutput, Specifier::kDefaultInput, Specifier::kSystemOutput, Specifier::kOffline}) {
    if (device == name) return QLRef::Adopt(QLStringCreateWithUTF8(name));
  }
  return QLRef::Adopt(Node().CopyAudioDeviceUID());
}

void QueueProperties::SetCurrentDevice(QLRef name) {
  const AudioQueueObject::ConverterHold hold(mQueue);
  RequireStopped();
  if (mQueue.IsOffline()) Throw(kQueueError_WrongRenderMode);
  RequireNothingDecoded();
  mQueue.SetDevice(name ? HvQLString::GetText(name, kQLEncoding_UTF8) : "");
}

void QueueProperties::SetChannelLayout(std::vector<UInt8> layout) {
  if (!IsWholeChannelLayout(layout.data(), layout.size())) Throw(kQueueError_BadPropertyValue);
  mQueue.SetContentLayout(HvAudioChannelLayout(reinterpret_cast<const AudioChannelLayout*>(layout.data())));
}

void QueueProperties::SetCodecPolicy(UInt32 policy) {
  const AudioQueueObject::ConverterHold hold(mQueue);
  RequireIdle();
  RequireNothingDecoded();
  mQueue.Converter().codecPolicy = policy;
  mQueue.Disconnect();
}

QLRef QueueProperties::GetName() { return QLRef::Adopt(QLStringCreateWithUTF8(mQueue.name.c_str())); }

void QueueProperties::SetName(QLRef name) { mQueue.name = name ? HvQLString::GetText(name, kQLEncoding_UTF8) : ""; }

std::vector<AudioQueueLevelMeterState> QueueProperties::GetLevelMeter() {
  if (!mQueue.Meters()) Throw(kQueueError_MeteringOff);
  auto levels = mQueue.Meters()->Levels();
  if (!mQueue.IsStarted() || mQueue.IsPaused()) std::fill(levels.begin(), levels.end(), AudioQueueLevelMeterState{});
  return levels;
}

std::vector<AudioQueueLevelMeterState> QueueProperties::GetLevelMeterDB() {
  auto levels = GetLevelMeter();
  for (AudioQueueLevelMeterState& level : levels) level = {InDecibels(level.average), InDecibels(level.peak)};
  return levels;
}

void QueueProperties::SetInstantMetering(UInt32 instant) {
  if (!mQueue.Meters()) Throw(kQueueError_NoProcessor);
  const AudioQueueObject::IOHold hold(mQueue);
  mQueue.Meters()->SetNoSmoothing(instant != 0);
}

SInt32 QueueProperties::GetServerProcess() { return gMediaServerProcessID; }

void QueueProperties::SetResponsibleProcess(SInt32 process) {
  ThrowIfError(SessionCallbacks::SetResponsibleProcess(mQueue.Keeper().ClientProcess(), process));
  mQueue.responsibleProcess = process;
}

void QueueProperties::SetPauseTimeout(UInt32 milliseconds) {
  if (mQueue.isInput) Throw(kQueueError_WrongDirection);
  mQueue.pauseTimeout = milliseconds;
}

void QueueProperties::SetDecodeBufferFrames(UInt32 frames) {
  const AudioQueueObject::ConverterHold hold(mQueue);
  RequireIdle();
  RequireNothingDecoded();
  if (frames < 3 * kLeastFramesAtOnce || frames > mQueue.SampleRate() * kMostDecodeBufferSeconds) {
    Throw(kParameterError);
  }
  mQueue.Converter().SetDecodeBufferFrames(frames);
}

void QueueProperties::SetDecodeThreshold(UInt32 frames) {
  RequireIdle();
  frames = std::min(frames, static_cast<UInt32>(UInt64{Ahead().buffer} * 2 / 3));
  Ahead().refillThreshold = frames;
  Ahead().mostAtOnce = std::max(frames, kLeastFramesAtOnce);
  Ahead().isDerived = false;
}

void QueueProperties::SetDecodeMaximumFrames(UInt32 frames) {
  RequireIdle();
  Ahead().mostAtOnce = std::max(std::min(frames, Ahead().buffer / 2), kLeastFramesAtOnce);
}

void QueueProperties::SetEnableTimePitch(UInt32 enable) {
  RequireStopped();
  mQueue.wantsTimePitch = enable != 0;
  ThrowIfError(Node().SetProcessingFeatureEnabled(mQueue, kProcessor_TimePitch, enable != 0));
}

void QueueProperties::SetEnableEqualizer(UInt32 enable) {
  RequireStopped();
  mQueue.wantsEqualizer = enable != 0;
  ThrowIfError(Node().SetProcessingFeatureEnabled(mQueue, kProcessor_Equalizer, enable != 0));
}

void QueueProperties::SetTimePitchAlgorithm(UInt32 algorithm) {
  RequireStopped();
  UInt32 size = sizeof algorithm;
  ThrowIfError(Node().AccessProcessorProperty(mQueue, kProcessor_TimePitch, kQueueProperty_TimePitchAlgorithm, true,
                                              size, &algorithm));
}

void QueueProperties::SetTimePitchBypass(UInt32 bypass) {
  UInt32 size = sizeof bypass;
  ThrowIfError(
      Node().AccessProcessorProperty(mQueue, kProcessor_TimePitch, kTimePitchProperty_Bypass, true, size, &bypass));
  mQueue.bypassesTimePitch = bypass != 0;
}

void QueueProperties::SetAcquireResources(UInt32 acquire) {
  acquire != 0 ? mQueue.AcquirePlayResources() : mQueue.ReleasePlayResources();
}

void QueueProperties::SetSampleRateConverter(UInt32 algorithm) {
  AQIONode& node = Node();
  const AudioQueueObject::ConverterHold hold(mQueue);
  mQueue.sampleRateConverterAlgorithm = algorithm;
  node.SRCQualityChanged(mQueue);
}

void QueueProperties::SetSampleRateQuality(UInt32 quality) {
  AQIONode& node = Node();
  const AudioQueueObject::ConverterHold hold(mQueue);
  mQueue.sampleRateConverterQuality = static_cast<SInt32>(std::min<UInt32>(quality, kSampleRateQuality_Highest));
  node.SRCQualityChanged(mQueue);
}
