/*
 * Implements channel layouts as handles to counted records, so that copying a handle just raises a
 * count. The constructors that take a tag, a channel count or a layout get a new record with a
 * count of one; assignment swaps records through Adopt, and the destructor gives the count back.
 * The record is filled before a handle holds it and not written afterwards, which is what lets
 * holders share it.
 */
#include "utility/HvAudioChannelLayout.h"

#include <bit>
#include <cstdlib>
#include <cstring>
#include <new>

namespace {

// Two layout tags for one channel count; NewUsual picks the second when its caller passes
// chooseSecond.
struct UsualLayouts {
  UInt32 first;
  UInt32 second;
};
/// By channel count; 0 where no layout is usual.
constexpr UsualLayouts kUsualLayouts[] = {
    {0, 0},
    {kChannelLayoutTag_Mono, kChannelLayoutTag_Mono},
    {kChannelLayoutTag_Stereo, kChannelLayoutTag_Binaural},
    {0, 0},
    {kChannelLayoutTag_Quadraphonic, kChannelLayoutTag_AmbisonicBFormat},
    {kChannelLayoutTag_Pentagonal, 0x760005},  // L R Ls Rs C
    {kChannelLayoutTag_Hexagonal, 0x8B0006},   // L R Ls Rs C Cs
    {0x8C0007, 0x8C0007},                      // L R Ls Rs C Rls Rrs
    {kChannelLayoutTag_Octagonal, kChannelLayoutTag_Octagonal},
};

}  // namespace

// Checks the fixed header first, since the count of descriptions can be read only if the header is
// there.
bool IsWholeChannelLayout(const void* layout, size_t size) {
  if (!layout || size < AudioChannelLayoutSize(0)) return false;
  UInt32 descriptions;
  // Copied byte by byte, because the memory from outside need not be aligned for a UInt32.
  std::memcpy(&descriptions,
              static_cast<const UInt8*>(layout) + offsetof(AudioChannelLayout, numberChannelDescriptions),
              sizeof descriptions);
  return AudioChannelLayoutSize(descriptions) <= size;
}

bool operator==(const AudioChannelLayout& left, const AudioChannelLayout& right) {
  // The counts must match before the bytes are compared, as the left layout's size decides how
  // much is read from both.
  return left.numberChannelDescriptions == right.numberChannelDescriptions &&
         std::memcmp(&left, &right, AudioChannelLayoutSize(left.numberChannelDescriptions)) == 0;
}

/// One block: the count, the byte size, and a layout with all its descriptions.
class HvAudioChannelLayout::RefCountedLayout final : public HvReferenceCounted {
 public:
  // The layout's size varies, so the record and its layout share one allocation. Zeroed memory
  // makes New(0) an empty layout with tag 0 and no descriptions.
  static RefCountedLayout* New(UInt32 descriptions) {
    const size_t size = AudioChannelLayoutSize(descriptions);
    void* block = std::calloc(1, sizeof(RefCountedLayout) + size);
    if (!block) throw std::bad_alloc();
    return new (block) RefCountedLayout(static_cast<UInt32>(size));
  }
  static RefCountedLayout* NewWithTag(UInt32 tag) {
    RefCountedLayout* record = New(0);
    record->Layout()->layoutTag = tag;
    return record;
  }
  static RefCountedLayout* NewCopy(const AudioChannelLayout* layout) {
    if (!layout) return New(0);
    RefCountedLayout* record = New(layout->numberChannelDescriptions);
    // The new record was sized from the same count, so mSize covers exactly the header and the
    // descriptions of the source.
    std::memcpy(record->Layout(), layout, record->mSize);
    return record;
  }
  // A channel count beyond the table, or one with a 0 entry such as 3, gets a layout of that many
  // descriptions, each labelled unknown.
  static RefCountedLayout* NewUsual(UInt32 channels, bool chooseSecond) {
    if (channels < std::size(kUsualLayouts) && kUsualLayouts[channels].first != 0) {
      return NewWithTag(chooseSecond ? kUsualLayouts[channels].second : kUsualLayouts[channels].first);
    }
    RefCountedLayout* record = New(channels);
    SetAllToUnknown(*record->Layout(), channels);
    return record;
  }

  // The layout begins right behind the record object, where New left room for it.
  AudioChannelLayout* Layout() { return reinterpret_cast<AudioChannelLayout*>(this + 1); }
  UInt32 Size() const { return mSize; }

 private:
  explicit RefCountedLayout(UInt32 size) : mSize(size) {}
  // The block came from calloc, so it must go back through free; the inherited delete would not
  // match it.
  void releaseObject() override {
    this->~RefCountedLayout();
    std::free(this);
  }

  UInt32 mSize;
};

HvAudioChannelLayout::HvAudioChannelLayout() : mRecord(RefCountedLayout::New(0)) {}

HvAudioChannelLayout::HvAudioChannelLayout(UInt32 layoutTag) : mRecord(RefCountedLayout::NewWithTag(layoutTag)) {}

HvAudioChannelLayout::HvAudioChannelLayout(UInt32 numberChannels, bool chooseSecond)
    : mRecord(RefCountedLayout::NewUsual(numberChannels, chooseSecond)) {}

HvAudioChannelLayout::HvAudioChannelLayout(const AudioChannelLayout* layout)
    : mRecord(RefCountedLayout::NewCopy(layout)) {}

HvAudioChannelLayout::HvAudioChannelLayout(const HvAudioChannelLayout& other) : mRecord(other.mRecord) {
  mRecord->retain();
}

HvAudioChannelLayout::~HvAudioChannelLayout() { mRecord->release(); }

// Takes over the caller's reference to the new record without raising its count, and gives up the
// one held before.
void HvAudioChannelLayout::Adopt(RefCountedLayout* record) {
  mRecord->release();
  mRecord = record;
}

HvAudioChannelLayout& HvAudioChannelLayout::operator=(const HvAudioChannelLayout& other) {
  if (mRecord != other.mRecord) {
    // Retained before Adopt, which expects a reference that it can keep.
    other.mRecord->retain();
    Adopt(other.mRecord);
  }
  return *this;
}

HvAudioChannelLayout& HvAudioChannelLayout::operator=(const AudioChannelLayout* layout) {
  if (layout != mRecord->Layout()) Adopt(RefCountedLayout::NewCopy(layout));
  return *this;
}

void HvAudioChannelLayout::SetWithTag(UInt32 layoutTag) { Adopt(RefCountedLayout::NewWithTag(layoutTag)); }

const AudioChannelLayout& HvAudioChannelLayout::Layout() const { return *mRecord->Layout(); }

UInt32 HvAudioChannelLayout::Size() const { return mRecord->Size(); }

bool HvAudioChannelLayout::operator==(const HvAudioChannelLayout& other) const {
  return mRecord == other.mRecord || Layout() == other.Layout();
}

// For a bitmap each set bit is a channel, so 0x3F gives 6. Other tags carry the count in their low
// 16 bits: 0x8B0006 gives 6 as well.
UInt32 HvAudioChannelLayout::NumberChannels(const AudioChannelLayout& layout) {
  switch (layout.layoutTag) {
    case kChannelLayoutTag_UseDescriptions:
      return layout.numberChannelDescriptions;
    case kChannelLayoutTag_UseBitmap:
      return std::popcount(layout.channelBitmap);
    default:
      return layout.layoutTag & 0xFFFF;
  }
}

// Writes into memory that the caller has sized, for instance by New with the same number of
// descriptions.
void HvAudioChannelLayout::SetAllToUnknown(AudioChannelLayout& layout, UInt32 descriptions) {
  layout.layoutTag = kChannelLayoutTag_UseDescriptions;
  layout.channelBitmap = 0;
  layout.numberChannelDescriptions = descriptions;
  for (UInt32 i = 0; i < descriptions; ++i) layout.channelDescriptions[i] = {kChannelLabel_Unknown, 0, {}};
}
