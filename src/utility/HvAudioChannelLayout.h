#pragma once

#include <atomic>
#include <memory>

#include "Sonorix/SonorixBase.h"

/// Bytes of a layout with that many channel descriptions.
constexpr size_t AudioChannelLayoutSize(size_t descriptions) {
  return offsetof(AudioChannelLayout, channelDescriptions) + descriptions * sizeof(AudioChannelDescription);
}

/// Whether size bytes hold the layout's header and all the descriptions that it counts. Ask it of every
/// layout from outside before anything else reads it.
bool IsWholeChannelLayout(const void* layout, size_t size);

/// Field by field for the header and all descriptions.
bool operator==(const AudioChannelLayout& left, const AudioChannelLayout& right);

/// Base of records that several holders share. The last one to release it deletes it.
class HvReferenceCounted {
 public:
  HvReferenceCounted(const HvReferenceCounted&) = delete;
  HvReferenceCounted& operator=(const HvReferenceCounted&) = delete;

  void retain() { mReferences.fetch_add(1, std::memory_order_relaxed); }
  void release() {
    if (mReferences.fetch_sub(1, std::memory_order_acq_rel) == 1) releaseObject();
  }

 protected:
  HvReferenceCounted() = default;
  virtual ~HvReferenceCounted() = default;
  virtual void releaseObject() { delete this; }

 private:
  std::atomic<SInt32> mReferences{1};
};

/// A channel layout that is cheap to copy: holders share one immutable record.
class HvAudioChannelLayout {
 public:
  HvAudioChannelLayout();
  explicit HvAudioChannelLayout(UInt32 layoutTag);
  /// The usual layout of that many channels, or the usual alternative to it.
  HvAudioChannelLayout(UInt32 numberChannels, bool chooseSecond);
  /// A copy of a whole layout; null gives the empty layout.
  explicit HvAudioChannelLayout(const AudioChannelLayout* layout);
  HvAudioChannelLayout(const HvAudioChannelLayout& other);
  ~HvAudioChannelLayout();

  HvAudioChannelLayout& operator=(const HvAudioChannelLayout& other);
  HvAudioChannelLayout& operator=(const AudioChannelLayout* layout);
  void SetWithTag(UInt32 layoutTag);

  const AudioChannelLayout& Layout() const;
  operator const AudioChannelLayout*() const { return &Layout(); }
  UInt32 Size() const;
  UInt32 Tag() const { return Layout().layoutTag; }
  UInt32 NumberChannels() const { return NumberChannels(Layout()); }

  bool operator==(const HvAudioChannelLayout& other) const;

  static UInt32 NumberChannels(const AudioChannelLayout& layout);
  /// The layout has room for the descriptions.
  static void SetAllToUnknown(AudioChannelLayout& layout, UInt32 descriptions);

 private:
  class RefCountedLayout;
  explicit HvAudioChannelLayout(RefCountedLayout* record) : mRecord(record) {}
  void Adopt(RefCountedLayout* record);

  RefCountedLayout* mRecord;
};
