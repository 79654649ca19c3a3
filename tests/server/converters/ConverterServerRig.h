#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <optional>
#include <stdexcept>
#include <string>

#include "AudioConverter/Converter.h"
#include "support/Files.h"
#include "support/PacketReader.h"
#include "support/Peer.h"
#include "support/ToyCodec.h"

/// Runs the packets of a toy format through a converter until it gives nothing more.
inline Bytes DecodeAll(AudioConverterRef converter, PacketReader input, UInt32 framesAtOnce, UInt32 channels) {
  Bytes decoded;
  UInt32 frames;
  do {
    frames = framesAtOnce;
    Bytes block(size_t{frames} * 2 * channels);
    AudioBufferList list{1, {{channels, static_cast<UInt32>(block.size()), block.data()}}};
    const OSStatus status =
        AudioConverterFillComplexBuffer(converter, PacketReader::Read, &input, &frames, &list, nullptr);
    if (status != 0) throw std::runtime_error("no conversion: " + std::to_string(status));
    EXPECT_EQ(list.buffers[0].dataByteSize, frames * 2 * channels);
    decoded.insert(decoded.end(), block.begin(), block.begin() + list.buffers[0].dataByteSize);
  } while (frames != 0);
  return decoded;
}

inline Bytes NoiseBytes(size_t size) {
  Bytes bytes(size);
  UInt32 state = 1;
  for (UInt8& byte : bytes) byte = static_cast<UInt8>((state = state * 1664525 + 1013904223) >> 24);
  return bytes;
}

inline Format CodedFormat(OSType formatID, UInt32 channels = 2) {
  Format format = ToyCodec::Format(44100, channels);
  format.formatID = formatID;
  return format;
}

inline Format SampleFormat(UInt32 channels = 2) { return {44100, Format::kInt16, channels, true}; }

/// The toy codec under other names, in every process: AMR, a format of hardware, and two that have both.
constexpr OSType kHardwareFormat = SONORIX_4CC("hard");
constexpr OSType kBothFormat = SONORIX_4CC("both");
void RegisterCodecs();

/// The media server in another process.
class ConverterServerRig : public testing::Test {
 protected:
  ConverterServerRig();

  void StartServer();
  /// Says, in keys and values, what all programs may do. At first they may use the AMR codecs.
  void Grant(const std::string& entitlements);
  /// Has the server do something and say how it went.
  std::string Ask(const std::string& command) {
    server->Tell(command);
    return server->Hear();
  }

  std::optional<Peer> server;

 private:
  const TemporaryFolder mFolder;
};
