#pragma once

#include <vector>

#include "Sonorix/AudioUnit.h"
#include "utility/HvAudioChannelLayout.h"
#include "utility/HvStreamBasicDescription.h"

/// One unit of the engine's chains, or none.
class XAudioUnit {
 public:
  XAudioUnit() = default;
  ~XAudioUnit() { Close(); }
  XAudioUnit(const XAudioUnit&) = delete;
  XAudioUnit& operator=(const XAudioUnit&) = delete;

  OSStatus Open(OSType type, OSType subtype);
  void Close();
  bool IsOpen() const { return mUnit != nullptr; }
  AudioUnit Get() const { return mUnit; }

  OSStatus Initialize(UInt32 maximumFrames);
  void Uninitialize();
  bool IsInitialized() const { return mIsInitialized; }
  void Reset() const;
  UInt32 MaximumFrames() const;
  /// Seconds.
  Float64 Latency() const;

  template <class T>
  OSStatus Set(UInt32 property, UInt32 scope, UInt32 element, const T& value) const {
    return AudioUnitSetProperty(mUnit, property, scope, element, &value, sizeof value);
  }
  template <class T>
  OSStatus Get(UInt32 property, UInt32 scope, UInt32 element, T& outValue) const {
    UInt32 size = sizeof outValue;
    return AudioUnitGetProperty(mUnit, property, scope, element, &outValue, &size);
  }
  OSStatus SetFormat(UInt32 scope, UInt32 element, const AudioStreamBasicDescription& format) const {
    return Set(kUnitProperty_StreamFormat, scope, element, format);
  }
  HvStreamBasicDescription OutputFormat() const;
  OSStatus SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value) const {
    return AudioUnitSetParameter(mUnit, id, scope, element, value, 0);
  }
  OSStatus SetChannelLayout(UInt32 scope, UInt32 element, const HvAudioChannelLayout& layout) const;

  // What feeds an input. On return the former source is out of use.
  OSStatus Connect(UInt32 input, const XAudioUnit& source) const;
  OSStatus Connect(UInt32 input, const AURenderCallbackRecord& source) const;
  OSStatus Disconnect(UInt32 input) const;

  /// The unit and its formats, as lines of text.
  void DebugPrint(FILE* file, const char* indent) const;

 private:
  AudioUnit mUnit = nullptr;
  AudioComponentDescription mDescription{};
  bool mIsInitialized = false;
};

/// A unit that converts from any linear PCM to any other.
OSStatus OpenConverter(XAudioUnit& unit);

/// A mixer whose inputs are handed out one by one.
class XAUMixer : public XAudioUnit {
 public:
  OSStatus Open();
  OSStatus AllocateBus(UInt32& outBus);
  void FreeBus(UInt32 bus);
  bool HasBuses() const;

 private:
  std::vector<bool> mIsTaken;
};
