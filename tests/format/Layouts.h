#pragma once

#include <cstddef>
#include <initializer_list>
#include <vector>

#include "Sonorix/SonorixBase.h"

/// A channel layout with as many descriptions as a test wants.
class TestLayout {
 public:
  static TestLayout Tag(UInt32 tag) { return TestLayout(tag, 0, 0); }
  static TestLayout Bitmap(UInt32 bitmap) { return TestLayout(kChannelLayoutTag_UseBitmap, bitmap, 0); }
  static TestLayout Labels(const std::vector<UInt32>& labels) {
    TestLayout layout(kChannelLayoutTag_UseDescriptions, 0, labels.size());
    for (size_t i = 0; i < labels.size(); ++i) layout->channelDescriptions[i].channelLabel = labels[i];
    return layout;
  }

  AudioChannelLayout* operator->() { return reinterpret_cast<AudioChannelLayout*>(mWords.data()); }
  operator const AudioChannelLayout&() const { return *reinterpret_cast<const AudioChannelLayout*>(mWords.data()); }
  const AudioChannelLayout* get() const { return &static_cast<const AudioChannelLayout&>(*this); }
  UInt32 Size() const { return mSize; }

 private:
  TestLayout(UInt32 tag, UInt32 bitmap, size_t descriptions)
      : mSize(offsetof(AudioChannelLayout, channelDescriptions) + descriptions * sizeof(AudioChannelDescription)),
        mWords(mSize / sizeof(UInt32)) {
    mWords[0] = tag;
    mWords[1] = bitmap;
    mWords[2] = descriptions;
  }

  UInt32 mSize;
  std::vector<UInt32> mWords;
};
