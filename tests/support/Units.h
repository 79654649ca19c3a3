#pragma once

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioUnit.h"
#include "units/framework/AUMethods.h"
#include "units/framework/ComponentBase.h"
#include "utility/HvBufferList.h"

/// An open unit, with the calls that tests make most.
class Unit {
 public:
  explicit Unit(AudioComponent component) {
    if (const OSStatus status = AudioComponentInstanceNew(component, &mUnit)) {
      throw std::runtime_error("no unit: " + std::to_string(status));
    }
  }
  Unit(Unit&& other) : mUnit(std::exchange(other.mUnit, nullptr)) {}
  ~Unit() {
    if (mUnit) AudioComponentInstanceDispose(mUnit);
  }

  operator AudioUnit() const { return mUnit; }

  template <class T>
  T Get(UInt32 property, UInt32 scope = kUnitScope_Global, UInt32 element = 0) const {
    T value{};
    UInt32 size = sizeof value;
    EXPECT_EQ(AudioUnitGetProperty(mUnit, property, scope, element, &value, &size), 0) << "property " << property;
    return value;
  }
  template <class T>
  OSStatus Set(UInt32 property, const T& value, UInt32 scope = kUnitScope_Global, UInt32 element = 0) const {
    return AudioUnitSetProperty(mUnit, property, scope, element, &value, sizeof value);
  }
  Float32 Parameter(UInt32 id, UInt32 scope = kUnitScope_Global, UInt32 element = 0) const {
    Float32 value = 0;
    EXPECT_EQ(AudioUnitGetParameter(mUnit, id, scope, element, &value), 0) << "parameter " << id;
    return value;
  }

 private:
  AudioUnit mUnit = nullptr;
};

/// The component of a class that only the tests know.
template <class Class, class Lookup = AUBaseLookup>
AudioComponent TestComponent(OSType type = kComponentType_EffectUnit) {
  static const AudioComponent component = [type] {
    static char sCode;  // its address tells the classes apart
    const AudioComponentDescription description{type, static_cast<OSType>(reinterpret_cast<uintptr_t>(&sCode)),
                                                SONORIX_4CC("test"), 0, 0};
    const QLStringRef name = QLStringCreateWithUTF8("Test");
    const AudioComponent added = AudioComponentRegister(&description, name, 1, APFactory<Lookup, Class>::Factory);
    QLRelease(name);
    return added;
  }();
  return component;
}

template <class Class, class Lookup = AUBaseLookup>
Unit OpenUnit() {
  return Unit(TestComponent<Class, Lookup>());
}

/// A unit that comes with the system.
inline Unit OpenBuiltInUnit(OSType type, OSType subtype) {
  const AudioComponentDescription description{type, subtype, kComponentManufacturer_Quorvel, 0, 0};
  return Unit(AudioComponentFindNext(nullptr, &description));
}

/// Float32 samples, a buffer for each channel.
class ChannelSamples {
 public:
  ChannelSamples(UInt32 channels, UInt32 frames, Float32 value = 0)
      : mData(channels, std::vector<Float32>(frames, value)), mList(channels) {
    Prepare();
  }

  std::vector<Float32>& operator[](UInt32 channel) { return mData[channel]; }
  /// The list as a caller gives it, whatever the last call made of it.
  AudioBufferList& Prepare() {
    for (UInt32 i = 0; i < mData.size(); ++i) {
      mList[i] = {1, static_cast<UInt32>(mData[i].size() * sizeof(Float32)), mData[i].data()};
    }
    return mList.List();
  }

 private:
  std::vector<std::vector<Float32>> mData;
  BufferListStorage mList;
};

inline AudioTimeStamp SampleTime(Float64 sampleTime) {
  AudioTimeStamp time{};
  time.sampleTime = sampleTime;
  time.flags = kAudioTimeStamp_SampleTimeValid;
  return time;
}
