#pragma once

#include <mutex>
#include <span>
#include <vector>

#include "Sonorix/AudioUnit.h"
#include "platform/runtime/QLRef.h"
#include "realtime/Copied.h"
#include "realtime/GrowingList.h"
#include "realtime/RenderGate.h"
#include "units/framework/AUBufferList.h"
#include "units/framework/AUParameterRow.h"
#include "utility/ByteReader.h"
#include "utility/ByteWriter.h"
#include "utility/HvAudioChannelLayout.h"

class AUBase;
class AUIOElement;

/// One element of a unit's scope, with the unit's parameters there. Parameters may be read and set on any thread.
class AUElement {
 public:
  explicit AUElement(AUBase& unit) : mUnit(unit) {}
  virtual ~AUElement() = default;
  AUElement(const AUElement&) = delete;
  AUElement& operator=(const AUElement&) = delete;

  /// The parameters that are listed, in ascending order.
  virtual std::vector<UInt32> GetParameterList() const;
  /// For the parameters that the unit's tables name. One that the element has already keeps its value.
  void AddParameter(UInt32 id, Float32 value);
  /// From now on unknown parameters are refused.
  void TakeNoOtherParameters() { mHasAllParameters = true; }

  Float32 GetParameter(UInt32 id) const;
  /// Where a ramp takes the parameter by the end of the slice; the value itself without a ramp.
  Float32 GetEndValue(UInt32 id) const;
  /// An unknown parameter is added, if any may be, except to an initialized unit, where it is ignored unless asked for.
  void SetParameter(UInt32 id, Float32 value, bool addWhenInitialized = false) {
    SetRamp(id, value, value, addWhenInitialized);
  }
  void SetRamp(UInt32 id, Float32 value, Float32 endValue, bool addWhenInitialized = false);

  /// May be null. Any thread may read and set it.
  QLRef GetName() const { return mName.Get(); }
  void SetName(QLStringRef name) { mName.Set(QLRef::Retain(name)); }

  bool HasParameters() const { return mParameters.Count() > 0; }
  void SaveState(ByteWriter& data) const;
  void RestoreState(ByteReader& data);

  virtual AUIOElement* AsIOElement() { return nullptr; }

 protected:
  AUBase& mUnit;

 private:
  struct Range {
    Float32 value = 0;
    Float32 endValue = 0;
  };
  struct Parameter {
    Parameter() = default;
    Parameter(UInt32 parameterID, Range range) : id(parameterID), current(range) {}
    Parameter& operator=(const Parameter& other) {
      id = other.id;
      current = other.current.load();
      return *this;
    }
    UInt32 id = 0;
    std::atomic<Range> current{Range{}};
  };

  Parameter* Find(UInt32 id) const;
  Range Get(UInt32 id) const;

  GrowingList<Parameter> mParameters;
  bool mHasAllParameters = false;
  std::mutex mAddLock;
  Copied<QLRef> mName;
};

/// A bus: its stream format and the buffers of the slice in work.
class AUIOElement : public AUElement {
 public:
  explicit AUIOElement(AUBase& unit);

  /// What a new format or source pauses: the whole unit, unless the unit can leave this bus out of its renders.
  virtual RenderGate& Gate();

  const HvStreamBasicDescription& GetStreamFormat() const { return mFormat; }
  virtual void SetStreamFormat(const HvStreamBasicDescription& format);

  /// Whether the bus has memory of its own while the unit is initialized.
  bool WillAllocate() const { return mWillAllocate; }
  void SetWillAllocate(bool allocate) { mWillAllocate = allocate; }
  void AllocateBuffer(UInt32 frames) { Allocate(mFormat, frames); }
  void DeallocateBuffer() { mBuffers.Deallocate(); }

  AUBufferList& Buffers() { return mBuffers; }
  AudioBufferList& GetBufferList() { return mBuffers.GetBufferList(); }
  AudioBufferList& PrepareBuffer(UInt32 frames) { return mBuffers.PrepareBuffer(mFormat, frames); }
  AudioBufferList& PrepareNullBuffer(UInt32 frames) { return mBuffers.PrepareNullBuffer(mFormat, frames); }
  /// For renders: the format and the memory as they were when the last change of them was whole.
  const AUBusMemory& Memory() const { return *mMemory.ForRender(); }

  /// Tag 0 stands for any layout with the right number of channels. No tags: the bus has no layouts.
  virtual std::vector<UInt32> GetChannelLayoutTags() const { return {}; }
  /// Without channels when there is none.
  virtual HvAudioChannelLayout GetAudioChannelLayout(bool& outWritable) const;
  virtual void SetAudioChannelLayout(const AudioChannelLayout& layout);
  virtual void RemoveAudioChannelLayout();

  AUIOElement* AsIOElement() override { return this; }

 private:
  void Allocate(const HvStreamBasicDescription& format, UInt32 frames);

  HvStreamBasicDescription mFormat;
  AUBufferList mBuffers;
  Published<AUBusMemory> mMemory;
  bool mWillAllocate = true;
};

/// A bus that is fed by another unit or by a callback.
class AUInputElement : public AUIOElement {
 public:
  using AUIOElement::AUIOElement;

  /// Both replace whatever fed the bus. On return the former source is no longer called.
  void SetConnection(const AudioUnitConnection& connection);
  void SetInputCallback(AURenderCallback procedure, void* clientData);

  bool HasSource() const { return mSource.IsSet(); }
  bool IsConnected() const {
    const auto source = mSource.Get();
    return source && source->unit;
  }

  /// For renders: the most frames that the source gives at once. A callback gives any number.
  UInt32 SourceFrames() const;
  /// For renders: fetches the next frames into the buffers of this bus.
  OSStatus PullInput(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames);
  /// The same for units that need every frame: what the source leaves out is silence.
  OSStatus PullWholeInput(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames);
  /// The same into buffers of the caller's choice. The source may replace buffers without data only.
  OSStatus RenderSource(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames,
                        AudioBufferList& ioData);

 private:
  struct Source {
    AudioUnit unit = nullptr;  // null: the callback
    UInt32 output = 0;
    AURenderCallback procedure = nullptr;
    void* clientData = nullptr;
    UInt32 mostFrames = 0;  // that an application's own unit gives at once; 0: any number
  };
  void SetSource(const Source& source);
  OSStatus RenderFrom(const Source& source, UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus,
                      UInt32 frames, AudioBufferList& ioData);

  Published<Source> mSource;
};

class AUOutputElement : public AUIOElement {
 public:
  using AUIOElement::AUIOElement;
};
