#pragma once

#include <memory>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "platform/runtime/QLRef.h"
#include "platform/threads/ListenerList.h"
#include "platform/threads/Thread.h"
#include "realtime/RenderGate.h"
#include "units/framework/AUPropertyRow.h"
#include "units/framework/AUScope.h"
#include "units/framework/ComponentBase.h"
#include "utility/HvMutex.h"

/// Base of every audio unit. A unit states its parameters and properties as tables and overrides what is
/// particular to it, first of all Render; the base answers everything else. Failures are thrown as a status,
/// except on the render path, which returns them.
///
/// One thread at a time renders. Calls that read or change properties, initialize or reset come one after another,
/// from whichever threads; parameters and notes come at any time. The base pauses the render (the unit is silent for
/// that long) while it runs Initialize, Cleanup, Reset, ChangeStreamFormat, SetMaxFramesPerSlice and the setters of
/// property rows. A unit that changes anything else that Render uses makes a RenderGate::Pause of its own.
class AUBase : public ComponentBase {
 public:
  AUBase(AudioComponentInstance instance, UInt32 inputs, UInt32 outputs, UInt32 groups = 0);

  // What the methods of the plug-in call.

  void DoInitialize();
  void DoCleanup();
  void DoReset(UInt32 scope, UInt32 element);

  using PropertyInfo = ::PropertyInfo;
  PropertyInfo DispatchGetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element);
  /// There is room for a value of the size that the information told.
  void DispatchGetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue, UInt32 size);
  void DispatchSetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size);
  void DispatchRemovePropertyValue(UInt32 id, UInt32 scope, UInt32 element);

  OSStatus DoRender(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames,
                    AudioBufferList& ioData);
  OSStatus DoComplexRender(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 packets,
                           UInt32* outPackets, AudioStreamPacketDescription* outPacketDescriptions,
                           AudioBufferList& ioData, void* outMetadata, UInt32* outMetadataSize);
  OSStatus DoProcess(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames, AudioBufferList& ioData);
  OSStatus DoProcessMultiple(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames,
                             std::span<const AudioBufferList* const> inputs, std::span<AudioBufferList* const> outputs);

  struct PropertyChange {
    UInt32 id;
    UInt32 scope;
    UInt32 element;
  };
  struct PropertyListener {
    UInt32 id;
    AudioUnitPropertyListener procedure;
    void* clientData;
  };
  using PropertyListeners = ListenerList<PropertyListener>;
  /// What one call has changed, of one or more units. A few changes take no memory: the call may come from a render.
  class Changes {
   public:
    Changes() { mList.reserve(kFew); }
    void Add(const std::shared_ptr<const PropertyListeners>& listeners, AudioUnit unit, const PropertyChange& change) {
      mList.push_back({listeners, unit, change});
    }
    /// A listener may dispose of its unit: then nobody hears of the unit's other changes.
    void Tell() const {
      for (const auto& [listeners, unit, change] : mList) TellListeners(listeners, unit, change);
    }

   private:
    struct ChangeOfUnit {
      std::shared_ptr<const PropertyListeners> listeners;
      AudioUnit unit;
      PropertyChange change;
    };
    static constexpr size_t kFew = 20;

    std::byte mMemory[kFew * sizeof(ChangeOfUnit) + alignof(ChangeOfUnit)];
    std::pmr::monotonic_buffer_resource mPool{mMemory, sizeof mMemory};
    std::pmr::vector<ChangeOfUnit> mList{&mPool};
  };
  /// Held by a call that must have the unit for itself. Afterwards the caller tells the listeners of the changes: they
  /// may take an application's lock whose holder is waiting for this turn to end.
  class Turn {
   public:
    Turn(AUBase& unit, Changes& outChanges, RenderGate::Patience patience = RenderGate::kHalfASecond);
    /// Does not throw: HasIt tells.
    Turn(AUBase& unit, Changes& outChanges, RenderGate::Patience patience, std::nothrow_t);
    ~Turn() {
      if (mChangesOfCall) *mChangesOfCall = nullptr;
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    bool HasIt() const { return mUnitLock.hasIt && mTurn.HasIt(); }

   private:
    struct UnitLock {
      UnitLock(HvMutex* lock, RenderGate::Patience patience);
      ~UnitLock() {
        if (tookIt) mutex->Unlock();
      }
      HvMutex* const mutex;
      bool tookIt = false;
      bool hasIt = true;
    };

    const UnitLock mUnitLock;
    const RenderGate::Turn mTurn;
    Changes** mChangesOfCall = nullptr;
  };
  /// Calls that this thread makes to units under a lock, such as a graph's. Listeners may wait for a thread that wants
  /// the lock. So they hear of changes at the end, when it is free.
  class CallsUnderLock {
   public:
    explicit CallsUnderLock(const HvMutex& lock) : mLock(lock), mOuter(std::exchange(sInnermost, this)) {}
    /// Throws what a listener throws, as the unit's own calls do.
    ~CallsUnderLock() noexcept(false) {
      sInnermost = mOuter;
      mChanges.Tell();
    }
    CallsUnderLock(const CallsUnderLock&) = delete;
    CallsUnderLock& operator=(const CallsUnderLock&) = delete;

    /// Whether this thread is in the middle of any, also while it has given up the lock for a moment.
    static bool AreMadeUnder(const HvMutex& lock) {
      const CallsUnderLock* calls = sInnermost;
      while (calls && &calls->mLock != &lock) calls = calls->mOuter;
      return calls != nullptr;
    }

   private:
    friend class AUBase;

    static inline constinit thread_local CallsUnderLock* sInnermost = nullptr;

    const HvMutex& mLock;
    CallsUnderLock* const mOuter;
    Changes mChanges;
  };

  /// The object behind a handle; null for a unit that is not built on this class.
  static AUBase* Find(AudioUnit unit);

  void AddPropertyListener(UInt32 id, AudioUnitPropertyListener listener, void* clientData);
  /// Without client data: whatever it was added with.
  /// On return no other thread is in a call of it, or the status tells.
  OSStatus RemovePropertyListener(UInt32 id, AudioUnitPropertyListener listener, std::optional<void*> clientData);
  void SetRenderNotification(AURenderCallback procedure, void* clientData);
  /// On return the procedure is no longer called.
  void RemoveRenderNotification(AURenderCallback procedure, void* clientData);
  void ScheduleParameter(std::span<const AudioUnitParameterEvent> events);

  void PostConstructor() override { CreateElements(); }
  void PreDestructor() override;

  // The unit's own work.

  virtual void Initialize() {}
  virtual void Cleanup() {}
  virtual void Reset(UInt32 scope, UInt32 element);

  /// Makes the next frames of every output bus. The base calls it once for each time stamp.
  virtual OSStatus Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames);
  virtual OSStatus RenderBus(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames);
  virtual OSStatus ComplexRender(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 packets,
                                 UInt32* outPackets, AudioStreamPacketDescription* outPacketDescriptions,
                                 AudioBufferList& ioData, void* outMetadata, UInt32* outMetadataSize);
  /// Input and output may be the same list.
  virtual OSStatus ProcessBufferLists(UInt32& ioActionFlags, const AudioBufferList& input, AudioBufferList& output,
                                      UInt32 frames);
  virtual OSStatus ProcessMultipleBufferLists(UInt32& ioActionFlags, UInt32 frames,
                                              std::span<const AudioBufferList* const> inputs,
                                              std::span<AudioBufferList* const> outputs);

  virtual void Start();
  virtual void Stop();
  virtual OSStatus MIDIEvent(UInt32 status, UInt32 data1, UInt32 data2, UInt32 offset);
  virtual OSStatus SysEx(std::span<const UInt8> message);
  virtual OSStatus StartNote(UInt32 instrument, UInt32 group, NoteInstanceID* outNote, UInt32 offset,
                             const MusicDeviceNoteParams& parameters);
  virtual OSStatus StopNote(UInt32 group, NoteInstanceID note, UInt32 offset);

  // Properties. The defaults answer from the unit's rows; what nobody knows is an invalid property.

  virtual PropertyInfo GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element);
  virtual void GetProperty(UInt32 id, UInt32 scope, UInt32 element, void* outValue);
  virtual void SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size);
  virtual void RemovePropertyValue(UInt32 id, UInt32 scope, UInt32 element);
  /// Tells the listeners, on this thread, when the call that makes the change is over.
  virtual void PropertyChanged(UInt32 id, UInt32 scope, UInt32 element);

  virtual Float64 GetLatency() { return 0; }   // seconds
  virtual Float64 GetTailTime() { return 0; }  // seconds
  virtual bool SupportsTail() { return false; }

  // Parameters. Both calls come on any thread, also on the render thread.

  virtual Float32 GetParameter(UInt32 id, UInt32 scope, UInt32 element);
  virtual void SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset);
  /// Sets a parameter, or follows a schedule on the render thread. For units where more changes with it.
  virtual void SetRamp(AUElement& element, UInt32 id, Float32 value, Float32 endValue) {
    element.SetRamp(id, value, endValue);
  }
  virtual std::vector<UInt32> GetParameterList(UInt32 scope);
  virtual AudioUnitParameterInfo GetParameterInfo(UInt32 scope, UInt32 id);
  virtual AudioUnitParameterHistoryInfo GetParameterHistoryInfo(UInt32 scope, UInt32 id);
  /// The caller releases the array and the name.
  virtual QLArrayRef CopyParameterValueStrings(UInt32 scope, UInt32 id);
  virtual QLStringRef CopyClumpName(UInt32 scope, UInt32 clumpID, UInt32 desiredLength);

  // Presets and state. The caller releases what it gets.

  virtual QLPropertyListRef SaveState();
  virtual void RestoreState(QLPropertyListRef state);
  virtual QLArrayRef CopyPresets();
  /// Sets the parameters that the preset has values for. A unit whose presets mean more overrides it.
  virtual void NewFactoryPresetSet(const AUPreset& preset);
  virtual QLURLRef CopyIconLocation() { return nullptr; }
  /// The picture that most units of the system share; null without the bundle that it comes in.
  static QLURLRef CopySystemIconLocation();

  // Elements and formats.

  virtual std::unique_ptr<AUElement> CreateElement(UInt32 scope, UInt32 element);
  virtual void CreateExtendedElements() {}
  /// Scopes from 4 on; null for one that the unit does not have.
  virtual AUScope* GetScopeExtended(UInt32) { return nullptr; }
  virtual bool BusCountWritable(UInt32) { return false; }
  virtual void SetBusCount(UInt32 scope, UInt32 count);

  virtual bool StreamFormatWritable(UInt32, UInt32) { return !IsInitialized(); }
  /// The default accepts the kind of samples that the unit was made for.
  virtual bool ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format);
  virtual std::span<const AUChannelInfo> SupportedNumChannels() { return {}; }
  virtual HvStreamBasicDescription GetStreamFormat(UInt32 scope, UInt32 element);
  virtual void ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                                  const HvStreamBasicDescription& format);

  virtual std::vector<UInt32> GetChannelLayoutTags(UInt32 scope, UInt32 element);
  virtual HvAudioChannelLayout GetAudioChannelLayout(UInt32 scope, UInt32 element, bool& outWritable);
  virtual void SetAudioChannelLayout(UInt32 scope, UInt32 element, const AudioChannelLayout& layout);
  virtual void RemoveAudioChannelLayout(UInt32 scope, UInt32 element);

  virtual void SetConnection(const AudioUnitConnection& connection);
  virtual void SetInputCallback(UInt32 property, UInt32 element, AURenderCallback procedure, void* clientData);

  virtual void ReallocateBuffers();
  virtual void SetMaxFramesPerSlice(UInt32 frames);
  virtual void CanSetMaxFrames();  // throws when not

  // What is there.

  AUScope& GetScope(UInt32 scope);
  AUElement& SafeGetElement(UInt32 scope, UInt32 element) { return GetScope(scope).SafeGetElement(element); }
  AUIOElement& GetIOElement(UInt32 scope, UInt32 element);
  AUScope& Inputs() { return mScopes[kUnitScope_Input]; }
  AUScope& Outputs() { return mScopes[kUnitScope_Output]; }
  AUElement& Globals() { return mScopes[kUnitScope_Global].SafeGetElement(0); }
  AUInputElement& Input(UInt32 bus) { return static_cast<AUInputElement&>(Inputs().SafeGetElement(bus)); }
  AUOutputElement& Output(UInt32 bus) { return static_cast<AUOutputElement&>(Outputs().SafeGetElement(bus)); }

  bool IsInitialized() const { return mIsInitialized; }
  bool HasBuffers() const { return mHasBuffers; }
  UInt32 GetMaxFramesPerSlice() const { return mMaxFramesPerSlice; }
  const HvStreamBasicDescription& DefaultFormat() const { return mDefaultFormat; }
  RenderGate& Gate() { return mGate; }
  /// Null when the unit's calls need no lock. One from inside a render takes none: the lock's holder may be waiting for
  /// that render to end.
  HvMutex* Lock() const { return mGate.IsInsideRender() ? nullptr : mLock; }

  /// Grows with every change of a parameter, so that a render sees cheaply whether there was one.
  UInt32 ParameterChanges() const { return mParameterChanges.load(std::memory_order_acquire); }
  void ParametersChanged() { mParameterChanges.fetch_add(1, std::memory_order_release); }
  /// A global parameter within the range that its row names, whatever was set.
  Float32 GetInRange(UInt32 id);

 protected:
  // To be called in the constructor.

  /// The samples that the unit works with, one buffer a channel. Without this call they are 8.24 fixed point.
  void UseSamples(HvStreamBasicDescription::CommonPCMFormat samples) { UseFormat({44100, samples, 2, false}); }
  /// The format that the buses start with, when it is another one. ValidFormat tells what else they may have.
  void UseFormat(const HvStreamBasicDescription& format) { mDefaultFormat = format; }
  void UseParameters(std::span<const AUParameterRow> rows);
  /// The first one is the unit's at the start.
  void UsePresets(std::span<const AUPresetRow> rows) { mPresets = rows; }
  void UseProperties(std::span<const AUPropertyRow> rows) { mPropertyTables.push_back(rows); }
  /// All property, lifecycle and listener calls take this lock. It outlives the unit.
  void UseLock(HvMutex& lock) { mLock = &lock; }
  /// For a unit that needs its elements in its constructor. They are created once.
  void CreateElements();

  /// kOther for what is no linear PCM of the usual kinds.
  static HvStreamBasicDescription::CommonPCMFormat SamplesOf(HvStreamBasicDescription format);
  /// Whether units can work at that rate. Some keep a second of sound.
  static bool IsSampleRate(Float64 hertz) { return hertz > 0 && hertz <= 1 << 24; }

  /// For units that name their parameters themselves. The caller releases the array; a row without names has none.
  static QLArrayRef CopyValueNames(const AUParameterRow& row);

  /// What GetParameterInfo answers. A unit calls it for parameters of its own that no element stores.
  AudioUnitParameterInfo Describe(const AUParameterRow& row);
  bool SetAFactoryPresetAsCurrent(const AUPreset& preset);

  /// Whether this is the thread that rendered last. Only after SetWantsRenderThreadID(true).
  bool IsRenderThread() const { return mRenderThread == CurrentThread(); }
  void SetWantsRenderThreadID(bool wants);

  /// Sleeps for a moment while other threads may make calls: for a call that waits for what they do.
  void LetOthersCall();

  const AudioTimeStamp& CurrentRenderTime() const { return mCurrentRenderTime; }

  /// Splits a render where scheduled parameter events begin or end. Sets the parameters for the slice that starts
  /// there and returns its end:
  ///   for (UInt32 start = 0, end; start < frames; start = end) { end = BeginSlice(start, frames); ... }
  UInt32 BeginSlice(UInt32 start, UInt32 frames);
  bool HasScheduledEvents() const { return !mScheduledEvents.empty(); }
  /// Whether the sound changes where an event says. All others have a new value for the whole render.
  virtual bool RendersInSlices() const { return false; }

 private:
  friend class AUScope;

  struct RenderNotification {
    AURenderCallback procedure;
    void* clientData;
    bool operator==(const RenderNotification&) const = default;
  };

  template <class Body>
  OSStatus Rendering(UInt32& ioActionFlags, Body&& body);
  OSStatus CheckCanRender(UInt32 frames) const;
  bool BeginRenderTime(const AudioTimeStamp& timeStamp, UInt32 frames);
  void SetRenderTime(const AudioTimeStamp& timeStamp);
  void ForgetRenderTime();
  OSStatus RenderBusInto(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, AUIOElement& output,
                         UInt32 frames, AudioBufferList& ioData);
  void RememberRenderError(OSStatus status);
  bool WaitsForItsFrame(const AudioUnitParameterEvent& event) const;
  void ApplyScheduledEvents(UInt32 start, UInt32 end);
  void EndScheduledEvents(UInt32 frames);

  struct CommonProperties;
  static bool IsInScopes(UInt32 scopes, UInt32 scope) {
    return scopes == kAllScopes || (scope < 32 && scopes >> scope & 1);
  }
  const AUPropertyRow& FindPropertyRow(UInt32 id, UInt32 scope) const;
  AUIOElement& BusOf(UInt32 scope, UInt32 element);
  void SetFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format);
  bool IsStreamFormatWritable(UInt32 scope, UInt32 element);
  void DeallocateBuffers();
  void AddParameters(AUElement& element, UInt32 scope);
  const AUParameterRow& FindParameterRow(UInt32 scope, UInt32 id) const;
  Float32 MaximumOf(const AUParameterRow& row);
  void SetPreset(SInt32 number, QLStringRef name);
  static void TellListeners(const std::shared_ptr<const PropertyListeners>& listeners, AudioUnit unit,
                            const PropertyChange& change);

  HvMutex* mLock = nullptr;
  RenderGate mGate;

  std::atomic<bool> mIsInitialized{false};
  bool mHasBuffers = false;
  bool mHasElements = false;
  std::atomic<UInt32> mMaxFramesPerSlice{1156};
  HvStreamBasicDescription mDefaultFormat;
  const UInt32 mInitialElements[3];
  AUScope mScopes[4];

  std::vector<std::span<const AUParameterRow>> mParameterTables;
  bool mHasParametersOfSampleRate = false;
  std::vector<std::span<const AUPropertyRow>> mPropertyTables;
  std::span<const AUPresetRow> mPresets;
  std::atomic<UInt32> mParameterChanges{0};
  std::vector<AudioUnitParameterEvent> mScheduledEvents;  // by their offsets

  struct PresentPreset {
    SInt32 number;
    QLRef name;
  };
  Copied<PresentPreset> mPreset;
  const std::shared_ptr<PropertyListeners> mListeners = std::make_shared<PropertyListeners>();
  Changes* mChanges = nullptr;          // of the call whose turn it is
  Changes* mChangesInRender = nullptr;  // of the call from inside the unit's render
  Published<std::vector<RenderNotification>> mNotifications;

  AudioTimeStamp mCurrentRenderTime;
  std::atomic<Float64> mRenderSampleTime;  // of it, for other threads
  std::atomic<OSStatus> mLastRenderError{kNoError};
  std::atomic<bool> mWantsRenderThread{false};
  std::atomic<ThreadID> mRenderThread{0};
};
