#pragma once

#include "units/io/AUInputFormatConverter2.h"

/// An input bus of a converter unit, with the way that its audio takes to the output bus of the same number.
class AUConverterInputElement : public AUInputElement {
 public:
  AUConverterInputElement(AUBase& unit, UInt32 bus) : AUInputElement(unit), mBus(bus), mConverter(unit, *this, bus) {}

  UInt32 Bus() const { return mBus; }

  /// An input channel for each output channel, or -1 for none. Empty: each its own.
  const std::vector<SInt32>& ChannelMap() const { return mChannelMap; }
  void SetChannelMap(std::vector<SInt32> map) { mChannelMap = std::move(map); }

  /// Finds the shortest way to the output's format. Throws when there is none: then the bus does not render.
  void SetupConversion(const HvStreamBasicDescription& output, UInt32 quality);
  void CloseConversion();
  bool IsReady() const { return mWay != kClosed; }

  OSStatus RenderTo(AUOutputElement& output, UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames);

  /// The most frames that either side handles when the other one handles that many.
  UInt32 MaximumFrames(UInt32 frames, const HvStreamBasicDescription& output) const;
  /// A driven input brings its frames by itself; others are pulled.
  void SetInputDriven() { mIsInputDriven = true; }

  AUInputFormatConverter2& Converter() { return mConverter; }
  /// In frames of the input; 0 without a converter.
  AudioConverterPrimeInfo PrimeInfo() const { return mPrimeInfo; }

 private:
  enum Way {
    kClosed,
    kConvert,
    kPassThrough,  // the source renders into the output's buffers
    kRearrange     // the output has the input's buffers in another order
  };

  Way FindWay(const HvStreamBasicDescription& output) const;
  bool MapIsIdentity() const;
  void MapConverter(const HvStreamBasicDescription& output);
  OSStatus RenderMyWay(AUOutputElement& output, UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames);
  void Rearrange(AudioBufferList& output);

  const UInt32 mBus;
  std::atomic<Way> mWay{kClosed};
  bool mIsInputDriven = false;
  bool mIsRendering = false;
  std::vector<SInt32> mChannelMap;
  AUInputFormatConverter2 mConverter;
  std::atomic<AudioConverterPrimeInfo> mPrimeInfo{AudioConverterPrimeInfo{}};
};
