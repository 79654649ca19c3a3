#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <vector>

#include "Quillon/QLRunLoop.h"
#include "support/AudioFiles.h"
#include "support/Files.h"
#include "support/Peer.h"

/// The media server in another process, which plays into a file. The test is an application.
class MediaServerProcess : public testing::Test {
 protected:
  using Samples = std::vector<SInt16>;

  MediaServerProcess() {
    setenv("SONORIX_RUNTIME_DIR", (folder / "run").c_str(), 1);
    StartServer();
  }
  void StartServer() {
    setenv("SONORIX_DEVICE", ("file:" + (folder / "heard.wav")).c_str(), 1);
    server = std::make_unique<Peer>("MediaServer");
    EXPECT_EQ(server->Hear(), "0");
  }

  /// Serves what the server tells this process until the condition holds.
  static testing::AssertionResult RunUntil(const std::function<bool()>& condition, double seconds = 10) {
    for (double waited = 0; waited < seconds; waited += 0.02) {
      if (condition()) return testing::AssertionSuccess();
      QLRunLoopRunInMode(nullptr, 0.02, false);
    }
    return testing::AssertionFailure() << "not within " << seconds << " s";
  }

  /// Writes a file of so many frames that sounds like no other, in the device's own format.
  Samples MakeSound(const std::string& path, UInt32 frames) {
    const std::vector<UInt8> bytes = NoiseBytes(frames * 4);
    const auto format = LinearPCM(44100, 2, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed);
    OpenFile file = OpenFile::Create(path, kFileType_WAVE, format);
    EXPECT_EQ(file.WritePackets(0, frames, bytes), 0);
    EXPECT_EQ(file.Close(), 0);
    Samples samples(frames * 2);
    std::memcpy(samples.data(), bytes.data(), bytes.size());
    return samples;
  }
  /// The file that the server plays into, header and all.
  Samples Output() const {
    if (!std::filesystem::exists(folder / "heard.wav")) return {};  // until the first sound
    const std::vector<UInt8> bytes = ReadWholeFile(folder / "heard.wav");
    Samples heard(bytes.size() / 2);
    std::memcpy(heard.data(), bytes.data(), heard.size() * 2);
    return heard;
  }
  /// How often the server has played a sound, sample for sample.
  int CountInOutput(const Samples& sound) const {
    const Samples heard = Output();
    int count = 0;
    for (auto from = heard.begin(); (from = std::search(from, heard.end(), sound.begin(), sound.end())) != heard.end();
         from += sound.size()) {
      ++count;
    }
    return count;
  }

  const TemporaryFolder folder;
  std::unique_ptr<Peer> server;
};
