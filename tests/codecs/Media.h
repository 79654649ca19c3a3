#pragma once

#include <Sonorix/Sonorix.h>

#include <functional>
#include <string>
#include <vector>

#include "codecs/CodecTable.h"
#include "support/Files.h"

using Bytes = std::vector<UInt8>;

/// A compressed recording, cut into packets.
struct Media {
  AudioStreamBasicDescription format{};
  Bytes cookie;
  std::vector<Bytes> packets;
  Bytes extra;  // the cookie as libavcodec has it
};

const CodecRow& RowOf(const char* formatID);

/// Stereo or more channels of different tones as a 16-bit WAVE file.
void WriteTones(const std::string& path, UInt32 frames, UInt32 rate, UInt32 channels);

/// Lets a tool make a file of the given kind, and cuts it. Without a command it is ffmpeg with the format's encoder.
Media MakeMedia(const char* formatID, const std::string& fileName, UInt32 frames, UInt32 rate = 44100,
                UInt32 channels = 2, const std::string& command = "");

/// What libavcodec alone makes of the packets: the samples of each channel, with none dropped.
std::vector<Bytes> DecodeDirectly(const Media& media);

/// What a converter gives, one run of bytes for each buffer.
struct Converted {
  OSStatus status = 0;
  std::vector<Bytes> runs;
};

AudioStreamBasicDescription LinearPCM(Float64 rate, UInt32 channels, UInt32 bits, bool isFloat, bool interleaved);

/// A decoder that has the media's cookie. The caller disposes of it.
AudioConverterRef NewDecoder(const Media& media, const AudioStreamBasicDescription& destination);
/// Decodes to the end, asking for as many frames at a time as the function says.
Converted Decode(
    AudioConverterRef converter, const Media& media, const AudioStreamBasicDescription& destination,
    const std::function<UInt32()>& asked = [] { return 5000; });
