#pragma once

#include "server/queues/AudioQueueObject.h"

/// The properties of a queue, as values that can travel to its client. With the queue's lock. What no row of the table
/// answers is the codec's.
class QueueProperties {
 public:
  explicit QueueProperties(AudioQueueObject& queue) : mQueue(queue) {}

  // These throw a status.
  UInt32 GetSize(UInt32 propertyID);
  QLRef Get(UInt32 propertyID);
  /// Only a caller in this process may refer to objects of it.
  void Set(UInt32 propertyID, ByteSpan data, bool isOwnProcess);

 private:
  struct Row;
  static const Row kRows[];
  static const Row* FindRow(UInt32 propertyID);

  /// The type of a setter's value.
  template <class Value>
  static Value TypeOf(void (QueueProperties::*)(Value));
  template <auto Getter>
  static QLRef GetAs(QueueProperties& self, UInt32 propertyID);
  template <auto Setter>
  static void SetAs(QueueProperties& self, UInt32 propertyID, ByteSpan data);

  AQIONode& Node() { return mQueue.Connect(); }
  DecodeAhead& Ahead() { return mQueue.Converter().decodeAhead; }
  void RequireStopped() const;
  void RequireIdle() const;
  /// What is decoded ahead would be lost with its converter. With the converter thread out.
  void RequireNothingDecoded() const;

  UInt32 CodecPropertyOf(UInt32 propertyID) const;
  /// Null for linear PCM that is played as it is.
  AQConverterOrCodec* FindCodec();
  AQConverterOrCodec& Codec();
  QLRef GetOfCodec(UInt32 propertyID);
  void SetOfCodec(UInt32 propertyID, ByteSpan data);
  void SetCodecData(AQCommand::Kind kind, ByteSpan data, bool isOwnProcess);

  UInt32 GetIsRunning() { return mQueue.IsStarted(); }
  AudioStreamBasicDescription GetFormat() { return mQueue.SettleDataFormat(); }
  Float64 GetDeviceSampleRate() { return Node().GetDeviceSampleRate(); }
  UInt32 GetDeviceChannels() { return Node().GetDeviceNumberChannels(mQueue.isInput); }
  UInt32 GetDeviceBufferFrames();
  AudioValueRange GetTimeCompressionRange();
  QLRef GetCurrentDevice();
  void SetCurrentDevice(QLRef name);
  void SetChannelLayout(std::vector<UInt8> layout);
  UInt32 GetCodecPolicy() { return mQueue.Converter().codecPolicy; }
  void SetCodecPolicy(UInt32 policy);
  UInt32 GetCodecManufacturer() { return mQueue.Converter().preferredManufacturer; }
  void SetCodecManufacturer(UInt32 manufacturer) { mQueue.Converter().preferredManufacturer = manufacturer; }
  QLRef GetName();
  void SetName(QLRef name);
  UInt32 GetEnableLevelMetering() { return mQueue.Meters() != nullptr; }
  void SetEnableLevelMetering(UInt32 enable) { mQueue.EnableMetering(enable != 0); }
  std::vector<AudioQueueLevelMeterState> GetLevelMeter();
  std::vector<AudioQueueLevelMeterState> GetLevelMeterDB();
  UInt32 GetInstantMetering() { return mQueue.Meters() && mQueue.Meters()->GetNoSmoothing(); }
  void SetInstantMetering(UInt32 instant);
  UInt32 GetConverterError() { return static_cast<UInt32>(mQueue.TakeConverterError()); }
  SInt32 GetServerProcess();
  SInt32 GetResponsibleProcess() { return mQueue.EffectiveProcess(); }
  void SetResponsibleProcess(SInt32 process);
  UInt32 GetPauseTimeout() { return mQueue.pauseTimeout; }
  void SetPauseTimeout(UInt32 milliseconds);
  UInt32 GetDecodeBufferFrames() { return Ahead().buffer; }
  void SetDecodeBufferFrames(UInt32 frames);
  UInt32 GetDecodeThreshold() { return Ahead().refillThreshold; }
  void SetDecodeThreshold(UInt32 frames);
  UInt32 GetDecodeMaximumFrames() { return Ahead().mostAtOnce; }
  void SetDecodeMaximumFrames(UInt32 frames);
  UInt32 GetEnableTimePitch() { return mQueue.wantsTimePitch; }
  void SetEnableTimePitch(UInt32 enable);
  UInt32 GetEnableEqualizer() { return mQueue.wantsEqualizer; }
  void SetEnableEqualizer(UInt32 enable);
  void SetTimePitchAlgorithm(UInt32 algorithm);
  void SetTimePitchBypass(UInt32 bypass);
  void SetAcquireResources(UInt32 acquire);
  void SetHardwareBitDepth(UInt32 bits) { Node().SetBitDepth(false, bits); }
  void SetSampleRateConverter(UInt32 algorithm);
  void SetSampleRateQuality(UInt32 quality);

  AudioQueueObject& mQueue;
};
