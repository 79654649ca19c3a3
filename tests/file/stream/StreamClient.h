/*
 * Connects the tests to the callbacks of the audio file stream and gives them something to compare
 * with. StreamClient passes itself to the stream as client data; the static callbacks cast it
 * back, store what arrives and then call the hooks of the test. PacketsOfFile supplies the
 * reference from ffprobe, and CutForClient splits the input. ParseInEveryWay joins cutting and
 * client: it feeds the pieces, flushes and then compares each way with the first.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "Sonorix/AudioFileStream.h"
#include "support/Files.h"
#include "utility/ByteReader.h"
#include "utility/Status.h"

using StreamPacket = std::vector<UInt8>;

/// Feeds a stream and keeps what it says.
class StreamClient {
 public:
  explicit StreamClient(OSType typeHint = 0, std::vector<UInt32> optionalProperties = {}) {
    EXPECT_EQ(AudioFileStreamOpen(this, &HearProperty, &TakePackets, typeHint, &mStream), 0);
    if (!optionalProperties.empty()) {
      AudioFileStreamSetProperty(mStream, kFileStreamProperty_OptionalProperties,
                                 static_cast<UInt32>(4 * optionalProperties.size()), optionalProperties.data());
    }
  }
  // The result is ignored because a test may have closed the stream already.
  ~StreamClient() { AudioFileStreamClose(mStream); }
  // The stream keeps the address of this object for its callbacks, and the destructor closes it. A
  // copy would not receive the callbacks and would close the same stream again.
  StreamClient(const StreamClient&) = delete;
  StreamClient& operator=(const StreamClient&) = delete;

  AudioFileStreamID Stream() const { return mStream; }
  const std::vector<StreamPacket>& Packets() const { return mPackets; }
  /// With what lay between the packets.
  size_t NumberBytes() const { return mNumberBytes; }
  /// In the order of their announcement.
  const std::vector<UInt32>& Properties() const { return mProperties; }
  /// Called for each announcement.
  std::function<void(UInt32 propertyID)> onProperty;
  // Called once for each delivery, after its packets have been stored, so the hook already finds
  // them in Packets().
  std::function<void()> onPackets;

  /// From memory that ends with the bytes, so that a look past them is found out.
  OSStatus Feed(ByteSpan bytes, UInt32 flags = 0) {
    // The copy is gone when Feed returns, so the stream cannot go on using the caller's bytes
    // between two calls.
    const std::vector<UInt8> exact(bytes.begin(), bytes.end());
    return AudioFileStreamParseBytes(mStream, static_cast<UInt32>(exact.size()), exact.data(), flags);
  }
  OSStatus Flush() { return AudioFileStreamParseBytes(mStream, 0, nullptr, 0); }

  template <class Value>
  OSStatus Get(UInt32 propertyID, Value& value) {
    // Goes in as the room in value. The size that comes back is dropped, so Value has to match the
    // type of the property.
    UInt32 size = sizeof value;
    return AudioFileStreamGetProperty(mStream, propertyID, &size, &value);
  }
  /// 0 when there is none.
  template <class Value>
  Value Get(UInt32 propertyID) {
    Value value = {};
    // A failed call gives a fresh zero, whatever it may have written to value. A property that
    // really is 0 looks the same; use the other Get to tell them apart.
    return Get(propertyID, value) == 0 ? value : Value{};
  }

 private:
  static void HearProperty(void* self, AudioFileStreamID, UInt32 propertyID, UInt32*) {
    auto& client = *static_cast<StreamClient*>(self);
    client.mProperties.push_back(propertyID);
    if (client.onProperty) client.onProperty(propertyID);
  }
  static void TakePackets(void* self, UInt32 numberBytes, UInt32 numberPackets, const void* data,
                          AudioStreamPacketDescription* descriptions) {
    auto& client = *static_cast<StreamClient*>(self);
    const ByteSpan bytes(static_cast<const UInt8*>(data), numberBytes);
    client.mNumberBytes += numberBytes;
    for (UInt32 i = 0; i < numberPackets; ++i) {
      // Without descriptions all packets have the same size: 12 bytes with 3 packets make 4 bytes
      // each. The division stays inside the loop, which does not run when there are no packets.
      const size_t constantSize = numberBytes / numberPackets;
      const ByteSpan packet = descriptions ? bytes.subspan(descriptions[i].startOffset, descriptions[i].dataByteSize)
                                           : bytes.subspan(i * constantSize, constantSize);
      client.mPackets.emplace_back(packet.begin(), packet.end());
    }
    if (client.onPackets) client.onPackets();
  }

  AudioFileStreamID mStream = nullptr;
  std::vector<StreamPacket> mPackets;
  size_t mNumberBytes = 0;
  std::vector<UInt32> mProperties;
};

/// The packets that libavformat finds in a file.
inline std::vector<StreamPacket> PacketsOfFile(const std::string& path) {
  const std::vector<UInt8> file = ReadWholeFile(path);
  std::vector<StreamPacket> packets;
  std::istringstream rows(
      RunTool("ffprobe -v error -select_streams a:0 -show_entries packet=pos,size -of csv=p=0 " + path));
  for (std::string row; std::getline(rows, row);) {
    size_t size = 0, position = 0;
    // The size is read before the position, although the command names them the other way round:
    // ffprobe prints fields in its own order. A row "418,836" means bytes 836 to 1253. Rows
    // without two numbers are skipped.
    if (std::sscanf(row.c_str(), "%zu,%zu", &size, &position) != 2) continue;
    packets.emplace_back(file.begin() + position, file.begin() + position + size);
  }
  return packets;
}

/// Cuts a file into the buffers of a client: all in one, single bytes, or pieces of random sizes.
inline std::vector<ByteSpan> CutForClient(ByteSpan file, int way) {
  std::vector<ByteSpan> pieces;
  // Seeded with the way, so the random pieces are the same in each run and a failure can be
  // repeated.
  std::mt19937 random(way);
  while (!file.empty()) {
    // Way 2 gives 1 to 40 bytes and any way above it 1 to 5000; the + 1 rules out empty pieces,
    // which would never end the loop. The pieces only point into the file, so its memory has to
    // outlive them.
    const size_t size = way == 0 ? file.size() : way == 1 ? 1 : random() % (way == 2 ? 40 : 5000) + 1;
    pieces.push_back(file.first(std::min(size, file.size())));
    file = file.subspan(pieces.back().size());
  }
  return pieces;
}

/// Feeds the file in every way and expects the same announcements and packets. Returns them.
inline std::vector<StreamPacket> ParseInEveryWay(ByteSpan file, OSType typeHint = 0,
                                                 const std::function<void(StreamClient&)>& check = {}) {
  std::vector<StreamPacket> packets;
  std::vector<UInt32> properties;
  for (int way = 0; way < 4; ++way) {
    SCOPED_TRACE(testing::Message() << "cut in way " << way);
    StreamClient client(typeHint);
    for (const ByteSpan piece : CutForClient(file, way)) EXPECT_EQ(client.Feed(piece), 0);
    EXPECT_EQ(client.Flush(), 0);
    // The whole file in one buffer sets the standard for the other ways.
    if (way == 0) {
      packets = client.Packets();
      properties = client.Properties();
    }
    EXPECT_EQ(client.Properties(), properties);
    // Compared as a bool, so that a failure prints two counts instead of the bytes of all packets.
    EXPECT_TRUE(client.Packets() == packets) << client.Packets().size() << " packets instead of " << packets.size();
    if (check) check(client);
  }
  return packets;
}
