#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <thread>
#include <vector>

#include "support/ToyCodec.h"
#include "utility/HvStreamBasicDescription.h"

using Samples = std::vector<SInt16>;

inline HvStreamBasicDescription Int16(UInt32 channels = 2) {
  return {44100, HvStreamBasicDescription::kInt16, channels, true};
}

/// No two stretches are alike, and none is silence.
inline Samples Noise(size_t count, UInt32 seed = 1) {
  Samples samples(count);
  for (SInt16& sample : samples) {
    seed = seed * 1664525 + 1013904223;
    sample = static_cast<SInt16>(seed >> 16 | 1);
  }
  return samples;
}

/// Packets one behind the other, with their descriptions.
struct Packets {
  explicit Packets(const std::vector<std::vector<UInt8>>& packets) {
    for (const auto& packet : packets) {
      descriptions.push_back({static_cast<SInt64>(bytes.size()), 0, static_cast<UInt32>(packet.size())});
      bytes.insert(bytes.end(), packet.begin(), packet.end());
    }
  }
  std::vector<UInt8> bytes;
  std::vector<AudioStreamPacketDescription> descriptions;
};

inline std::vector<std::vector<UInt8>> ToyPackets(const Samples& samples, UInt32 channels = 2) {
  const auto* bytes = reinterpret_cast<const UInt8*>(samples.data());
  return ToyCodec::Pack({bytes, bytes + 2 * samples.size()}, channels);
}

inline testing::AssertionResult Eventually(const std::function<bool()>& condition) {
  for (int i = 0; i < 5000; ++i) {
    if (condition()) return testing::AssertionSuccess();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return testing::AssertionFailure() << "not within 5 s";
}
