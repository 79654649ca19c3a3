#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "Sonorix/AudioFormat.h"

/// A question with a buffer of a given size, 0xEE all over, and what came of it.
template <class Item>
struct Asked {
  Asked(UInt32 propertyID, UInt32 specifierSize, const void* specifier, size_t room)
      : items(std::max<size_t>(1, room / sizeof(Item))), size(room) {
    std::memset(items.data(), 0xEE, items.size() * sizeof(Item));
    status = AudioFormatGetProperty(propertyID, specifierSize, specifier, &size, items.data());
    if (status == 0) items.resize(std::min<size_t>(items.size(), size / sizeof(Item)));
  }

  std::vector<Item> items;
  UInt32 size;
  OSStatus status;
};

/// The same with a buffer of the size that AudioFormatGetPropertyInfo tells.
template <class Item>
std::vector<Item> Ask(UInt32 propertyID, UInt32 specifierSize, const void* specifier) {
  UInt32 size = 0;
  EXPECT_EQ(AudioFormatGetPropertyInfo(propertyID, specifierSize, specifier, &size), 0);
  Asked<Item> asked(propertyID, specifierSize, specifier, size);
  EXPECT_EQ(asked.status, 0);
  EXPECT_EQ(asked.size, size);
  return asked.items;
}
