#pragma once

#include "AudioConverter/BufferedAudioConverter.h"
#include "utility/HvAudioChannelLayout.h"

/// What a chain asks of the step that wraps a codec, beside what every step answers. A decoding step gives linear PCM,
/// an encoding step takes it.
class CodecStep : public BufferedAudioConverter {
 public:
  using BufferedAudioConverter::BufferedAudioConverter;

  bool IsDecoding() const { return Destination().IsPCM(); }
  bool IsEncoding() const { return Source().IsPCM(); }

  // The codec's own properties, which no table of ours lists. The codec supports the property.
  virtual bool CodecSupportsProperty(UInt32 propertyID) const = 0;
  virtual PropertyInfo GetCodecPropertyInfo(UInt32 propertyID) = 0;
  virtual void GetCodecProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) = 0;
  virtual void SetCodecProperty(UInt32 propertyID, ByteSpan value) = 0;

  virtual OSStatus AcquireOrReleaseHardware(bool acquire) = 0;
  /// Called when the whole chain stands after a rebuild.
  virtual OSStatus PostBuild() = 0;

  /// The layout is whole and has that many channels.
  virtual OSStatus SetInputChannelLayout(const AudioChannelLayout& layout, UInt32 size, UInt32 channels) = 0;
  virtual OSStatus SetOutputChannelLayout(const AudioChannelLayout& layout, UInt32 size, UInt32 channels) = 0;
  virtual OSStatus GetInputLayout(HvAudioChannelLayout& outLayout) = 0;
  virtual OSStatus GetOutputLayout(HvAudioChannelLayout& outLayout) = 0;
};
