#pragma once

#include "Sonorix/AudioQueue.h"
#include "utility/ipc/Marshaller.h"

inline constexpr Marshaller kBytesMarshaller = Marshaller::Array(1);
inline constexpr Marshaller kLevelsMarshaller = Marshaller::Array(sizeof(AudioQueueLevelMeterState));
inline constexpr Marshaller kRangeMarshaller = Marshaller::Single(sizeof(AudioValueRange));

/// How a queue's own properties travel. Those of its codec or converter are not among them.
inline constexpr MarshallerRow kQueuePropertyMarshallers[] = {
    {kStreamDescriptionMarshaller, {kQueueProperty_Format}},
    {kChannelLayoutMarshaller, {kQueueProperty_ChannelLayout}},
    {kStringMarshaller, {kQueueProperty_CurrentDevice, kQueueProperty_Name}},
    {kBytesMarshaller, {kQueueProperty_MagicCookie, kQueueProperty_CodecPropertyData}},
    {kLevelsMarshaller, {kQueueProperty_LevelMeter, kQueueProperty_LevelMeterDB}},
    {kRangeMarshaller, {kQueueProperty_TimeCompressionRange}},
    {kFloat64Marshaller, {kQueueProperty_DeviceSampleRate}},
    {kUInt32Marshaller,
     {kQueueProperty_IsRunning,
      kQueueProperty_DeviceChannels,
      kQueueProperty_DeviceBufferFrames,
      kQueueProperty_CodecPolicy,
      kQueueProperty_CodecManufacturer,
      kQueueProperty_EnableLevelMetering,
      kQueueProperty_InstantMetering,
      kQueueProperty_ConverterError,
      kQueueProperty_ServerProcess,
      kQueueProperty_ResponsibleProcess,
      kQueueProperty_PauseTimeout,
      kQueueProperty_DecodeBufferFrames,
      kQueueProperty_DecodeThreshold,
      kQueueProperty_DecodeMaximumFrames,
      kQueueProperty_EnableTimePitch,
      kQueueProperty_EnableEqualizer,
      kQueueProperty_TimePitchAlgorithm,
      kQueueProperty_TimePitchBypass,
      kQueueProperty_AcquireResources,
      kQueueProperty_HardwareBitDepth,
      kQueueProperty_SampleRateConverter,
      kQueueProperty_SampleRateQuality,
      FourCC("qfsd")}},
};
