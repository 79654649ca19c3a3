#pragma once

#include "platform/threads/PriorityMutex.h"
#include "realtime/RefCounted.h"
#include "units/sampler/state/Setting.h"
#include "utility/HvQLCollections.h"
#include "utility/PropertyTable.h"

class SamplerState;

/// Learns of the changes of a state. It watches one at a time, and keeps it and those above it.
class StateView {
 public:
  /// Something has changed, here or in a state above: the property tells what. Called on control threads, beside
  /// renders, under a lock that renders want too: it marks what to do at the next slice and returns.
  virtual void Update(UInt32 property) = 0;

 protected:
  StateView() = default;
  ~StateView() = default;  // having been removed from its state
  StateView(const StateView&) = delete;
  StateView& operator=(const StateView&) = delete;

 private:
  friend SamplerState;
  StateView* mNext = nullptr;
  StateView* mPrevious = nullptr;
};

/// A part of the instrument: the whole, a layer, or an item of a layer such as a zone or an LFO. They form a tree.
///
/// Threads: control threads change it, one at a time, which is the unit's business. Renders read the settings and the
/// published lists meanwhile, add and remove views, and hold what they play.
class SamplerState : public RefCounted {
 public:
  /// What a property says beside its members.
  struct PropertyRules {
    static constexpr OSStatus kBadSize = kUnitError_InvalidPropertyValue;
    static constexpr OSStatus kNotReadable = kUnitError_InvalidProperty;
    static constexpr OSStatus kNotWritable = kUnitError_PropertyNotWritable;
    PropertyRoom room = PropertyRoom::kEnough;

    // How presets keep a setting. Null for other properties.
    void (*save)(const SamplerState& state, HvQLDictionary& preset) = nullptr;
    void (*restore)(SamplerState& state, const HvQLDictionary& preset) = nullptr;
    void (*reset)(SamplerState& state) = nullptr;
  };
  using PropertyRow = ::PropertyRow<SamplerState, PropertyRules>;

  /// Of all properties that the state has. The unit reads and sets them by it.
  virtual std::span<const PropertyRow> Properties() const = 0;
  /// Null for what the state does not have.
  virtual const PropertyRow* FindProperty(UInt32 id) const;

  virtual UInt32 GetElementID() const { return mIndex; }
  /// Whether it and all above it are to be heard.
  virtual bool IsEnabled() const { return mIsEnabled && (!mParent || mParent->IsEnabled()); }

  // For control threads.

  void SetEnabled(bool isEnabled);
  bool IsEnabledItself() const { return mIsEnabled; }
  /// Null when it has none.
  virtual QLRef CopyName() const { return mName; }
  void SetName(QLStringRef name) { mName = QLRef::Retain(name); }

  /// Sets one of the state's own settings to the nearest allowed value, and tells the views.
  template <const auto& kind>
  void Set(Setting<kind>& setting, typename Setting<kind>::Number number) {
    const auto allowed = kind.Limit(number);
    if (!(setting.mNumber.exchange(allowed) == allowed)) Notify(kind.property);
  }

  /// Tells the views of this state and of all below.
  virtual void Notify(UInt32 property);

  // For any thread.

  void AddView(StateView& view);
  void RemoveView(StateView& view);

 protected:
  /// The scope in which the unit has it, and its number there. The parent outlives the state while it is watched or in
  /// the tree.
  SamplerState(UInt32 scope, UInt32 index, SamplerState* parent) : mScope(scope), mIndex(index), mParent(parent) {}

  SamplerState* Parent() const { return mParent; }
  UInt32 Index() const { return mIndex; }
  void SetIndex(UInt32 index) { mIndex = index; }
  /// Tells the unit's listeners that a list or a mapping is another one.
  void TellHost(UInt32 property) { TellListeners(property, mScope, mIndex); }
  virtual void TellListeners(UInt32 property, UInt32 scope, UInt32 element) {
    mParent->TellListeners(property, scope, element);
  }
  /// Where renders and changes meet.
  virtual RenderGate& Gate() { return mParent->Gate(); }

  void SaveSettings(HvQLDictionary& preset) const;
  /// Those that the preset does not have stay.
  void RestoreSettings(const HvQLDictionary& preset);
  void ResetSettings();

 private:
  const UInt32 mScope;
  UInt32 mIndex;
  SamplerState* const mParent;
  QLRef mName;
  std::atomic<bool> mIsEnabled{true};

  PriorityMutex mViewsLock;
  StateView* mFirstView = nullptr;
  StateView* mLastView = nullptr;
};
