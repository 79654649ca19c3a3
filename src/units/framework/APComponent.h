#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>

#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioUnit.h"
#include "utility/HvPrint.h"
#include "utility/Status.h"

class APComponent;

/// What component and instance handles point to. Questions about a component take either handle.
class APComponentOrInstance : public HvPrint {
 public:
  virtual APComponent& GetComponent() = 0;
};

/// The selectors of the unit calls and of the codec calls, in the order of the method tables.
constexpr std::array kUnitSelectors = {
    kUnitSelector_Initialize,
    kUnitSelector_Uninitialize,
    kUnitSelector_GetPropertyInfo,
    kUnitSelector_GetProperty,
    kUnitSelector_SetProperty,
    kUnitSelector_AddPropertyListener,
    kUnitSelector_RemovePropertyListener,
    kUnitSelector_RemovePropertyListenerWithUserData,
    kUnitSelector_AddRenderNotify,
    kUnitSelector_RemoveRenderNotify,
    kUnitSelector_GetParameter,
    kUnitSelector_SetParameter,
    kUnitSelector_ScheduleParameters,
    kUnitSelector_Reset,
    kUnitSelector_Render,
    kUnitSelector_ComplexRender,
    kUnitSelector_Process,
    kUnitSelector_ProcessMultiple,
    kUnitSelector_Start,
    kUnitSelector_Stop,
    kUnitSelector_MIDIEvent,
    kUnitSelector_SysEx,
    kUnitSelector_StartNote,
    kUnitSelector_StopNote,
};
constexpr size_t kCodecMethods = kCodecSelector_ReleaseHardware;

/// Registered once, never removed: its address is its handle.
class APComponent final : public APComponentOrInstance {
 public:
  /// The name is never released.
  APComponent(const AudioComponentDescription& description, QLStringRef name, UInt32 version,
              AudioComponentFactory factory)
      : mDescription(description), mName(name), mVersion(version), mFactory(factory) {}
  APComponent(const APComponent&) = delete;
  APComponent& operator=(const APComponent&) = delete;

  static AudioComponent ToHandle(APComponent* component) { return reinterpret_cast<AudioComponent>(component); }

  APComponent& GetComponent() override { return *this; }
  void PrintObject(FILE* file) override;

  const AudioComponentDescription& Description() const { return mDescription; }
  QLStringRef Name() const { return mName; }
  UInt32 Version() const { return mVersion; }
  SInt32 InstanceCount() const { return mInstanceCount; }

  OSStatus NewInstance(AudioComponentInstance* outInstance);

 private:
  friend class APComponentInstance;

  bool IsUnit() const { return mDescription.type >> 16 == SONORIX_4CC("au\0\0") >> 16; }
  bool IsCodec() const;
  void FillMethodTables(const AudioComponentPlugInInterface& block);

  const AudioComponentDescription mDescription;
  const QLStringRef mName;
  const UInt32 mVersion;
  const AudioComponentFactory mFactory;
  std::atomic<SInt32> mInstanceCount{0};

  // Filled from the first instance's plug-in, the same for all. A call that is not offered is null.
  std::once_flag mMethodsFilled;
  std::array<AudioComponentMethod, kUnitSelectors.size()> mUnitMethods{};
  std::array<AudioComponentMethod, kCodecMethods> mCodecMethods{};
};

/// An open component. Its address is the instance's handle, which calls test only for null.
class APComponentInstance final : public APComponentOrInstance {
 public:
  explicit APComponentInstance(APComponent& component) : mComponent(component) {}

  static APComponentInstance* FromHandle(AudioComponentInstance instance) {
    return reinterpret_cast<APComponentInstance*>(instance);
  }
  AudioComponentInstance ToHandle() { return reinterpret_cast<AudioComponentInstance>(this); }

  APComponent& GetComponent() override { return mComponent; }
  void PrintObject(FILE* file) override;

  AudioComponentMethod Lookup(SInt16 selector) const { return mBlock ? mBlock->Lookup(selector) : nullptr; }
  AudioComponentPlugInInterface* Block() const { return mBlock; }

  /// Closes the plug-in and deletes this.
  OSStatus DisposeInstance();

  template <AudioUnitSelector selector, class... Arguments>
  OSStatus CallUnit(Arguments... arguments) const {
    constexpr size_t slot = std::find(kUnitSelectors.begin(), kUnitSelectors.end(), selector) - kUnitSelectors.begin();
    return Call(mComponent.mUnitMethods[slot], arguments...);
  }
  template <AudioCodecSelector selector, class... Arguments>
  OSStatus CallCodec(Arguments... arguments) const {
    return Call(mComponent.mCodecMethods[selector - 1], arguments...);
  }

 private:
  friend class APComponent;

  template <class... Arguments>
  OSStatus Call(AudioComponentMethod method, Arguments... arguments) const {
    if (!method) return kUnimplementedError;
    return reinterpret_cast<OSStatus (*)(AudioComponentPlugInInterface*, Arguments...)>(method)(mBlock, arguments...);
  }

  APComponent& mComponent;
  AudioComponentPlugInInterface* mBlock = nullptr;
};
