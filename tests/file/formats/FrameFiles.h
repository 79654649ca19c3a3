#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "support/AudioFiles.h"
#include "support/Files.h"

/// The sizes of the packets in a file as another reader sees them.
inline std::vector<UInt32> ProbePackets(const std::string& path) {
  std::istringstream sizes(RunTool("ffprobe -v error -show_entries packet=size -of csv=p=0 " + path + " | tr -d ,"));
  return {std::istream_iterator<UInt32>(sizes), {}};
}

inline std::vector<UInt32> SizesOf(const std::vector<AudioStreamPacketDescription>& descriptions) {
  std::vector<UInt32> sizes;
  for (const auto& description : descriptions) sizes.push_back(description.dataByteSize);
  return sizes;
}

/// The packets of a file, to write them into another.
struct PacketStream {
  AudioStreamBasicDescription format;
  std::vector<AudioStreamPacketDescription> packets;
  std::vector<UInt8> bytes;

  explicit PacketStream(const std::string& path) {
    const OpenFile file = OpenFile::Read(path);
    format = file.Get<AudioStreamBasicDescription>(kFileProperty_DataFormat);
    bytes = file.ReadPackets(&packets);
  }

  /// Writes some of them behind the packets that the file has.
  OSStatus Write(const OpenFile& file, SInt64 start, UInt32 first, UInt32 count) const {
    const UInt32 wanted = count;
    const OSStatus status = AudioFileWritePackets(file, true, static_cast<UInt32>(bytes.size()), &packets[first], start,
                                                  &count, bytes.data());
    EXPECT_EQ(count, status ? 0 : wanted);
    return status;
  }
};

/// Reads a file that nobody has looked at yet in small pieces.
inline std::vector<UInt8> ReadInPieces(const std::string& path, std::vector<UInt32>& outSizes) {
  const OpenFile file = OpenFile::Read(path);
  std::vector<UInt8> all;
  std::vector<UInt8> piece(5000);
  std::vector<AudioStreamPacketDescription> descriptions(100);
  while (true) {
    auto bytes = static_cast<UInt32>(piece.size());
    UInt32 packets = 100;
    ThrowIfError(AudioFileReadPacketData(file, true, &bytes, descriptions.data(), static_cast<SInt64>(outSizes.size()),
                                         &packets, piece.data()));
    if (packets == 0) return all;
    for (const AudioStreamPacketDescription& packet : std::span(descriptions).first(packets)) {
      const auto start = piece.begin() + packet.startOffset;
      all.insert(all.end(), start, start + packet.dataByteSize);
      outSizes.push_back(packet.dataByteSize);
    }
  }
}
