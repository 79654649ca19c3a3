/*
 * Makes small media files with command line tools and takes them apart again for comparison. The
 * recording functions run ffmpeg or sox in a temporary folder and hand back the path of the new
 * file. From that path PacketsByPeer cuts out packets where ffprobe places them, while PacketsOf
 * cuts them as an OpenFile reports them, so a test can hold one list against the other.
 */
#pragma once

#include <algorithm>
#include <sstream>
#include <string>

#include "support/AudioFiles.h"
#include "support/Files.h"
#include "utility/HvQLCollections.h"

using Bytes = std::vector<UInt8>;

/// Three seconds of a tone at 500 Hz, from ffmpeg.
inline std::string Record(const TemporaryFolder& folder, const std::string& name, const std::string& options) {
  const std::string path = folder / name;
  // Input 0 is the 500 Hz tone, input 1 a tone of 900 Hz that lasts two seconds, and input 2 a
  // video. The options pick among them with -map.
  RunTool("ffmpeg -v error -y -f lavfi -i sine=d=3:f=500 -f lavfi -i sine=d=2:f=900 -f lavfi -i testsrc=d=3:s=64x64 " +
          options + " " + path);
  return path;
}

/// Writes one name over another of the same length, wherever it stands in a file.
inline void Rename(const std::string& path, std::string_view from, std::string_view to) {
  Bytes file = ReadWholeFile(path);
  // The search goes on from the place just overwritten, so the new name must differ from the old
  // one for the loop to end.
  for (auto found = file.begin();; std::ranges::copy(to, found)) {
    found = std::search(found, file.end(), from.begin(), from.end());
    if (found == file.end()) break;
  }
  WriteWholeFile(path, file);
}

// Both names have four characters, so the exchange leaves box sizes and packet offsets in the file
// true.
constexpr std::string_view kLossless = "qvls", kLosslessOfPeer = "alac";

inline std::string RecordLossless(const TemporaryFolder& folder) {
  const std::string path = Record(folder, "lossless.m4a", "-map 0 -ac 2 -c:a alac");
  Rename(path, kLosslessOfPeer, kLossless);
  return path;
}

/// Without video, from sox: ffmpeg has no encoder for it.
inline std::string RecordAMR(const TemporaryFolder& folder) {
  const std::string path = folder / "speech.3gp";
  RunTool("sox -n -r 8000 -c 1 -b 16 " + path + ".wav synth 3 sine 500 && sox " + path + ".wav -t amr-nb " + path +
          ".amr && ffmpeg -v error -i " + path + ".amr -c copy " + path);
  return path;
}

/// The packets of an audio track as another reader finds them.
inline std::vector<Bytes> PacketsByPeer(const std::string& path, int track = 0) {
  const Bytes file = ReadWholeFile(path);
  // A line of ffprobe holds size and position with a comma between them; tr turns it into a space
  // so that >> can read both numbers.
  std::istringstream places(RunTool("ffprobe -v error -select_streams a:" + std::to_string(track) +
                                    " -show_entries packet=size,pos -of csv=p=0 " + path + " | tr , ' '"));
  std::vector<Bytes> packets;
  for (size_t size, position; places >> size >> position;) {
    packets.emplace_back(file.begin() + position, file.begin() + position + size);
  }
  return packets;
}

inline std::vector<Bytes> PacketsOf(const OpenFile& file) {
  std::vector<AudioStreamPacketDescription> descriptions;
  const Bytes all = file.ReadPackets(&descriptions);
  std::vector<Bytes> packets;
  // Offsets count from the start of the joined bytes. Without descriptions the result is empty.
  for (const AudioStreamPacketDescription& packet : descriptions) {
    packets.emplace_back(all.begin() + packet.startOffset, all.begin() + packet.startOffset + packet.dataByteSize);
  }
  return packets;
}

using Texts = std::vector<std::pair<std::string, std::string>>;

/// The texts of a dictionary, in the order of their keys.
inline Texts TextsOf(const OpenFile& file, UInt32 property) {
  const QLRef object = QLRef::Adopt(file.Get<QLDictionaryRef>(property));
  const HvDictionary dictionary(object);
  std::vector<const void*> keys(dictionary.Size());
  dictionary.GetKeys(keys.data());
  Texts texts;
  for (const void* key : keys) {
    QLStringRef text = nullptr;
    dictionary.GetString(static_cast<QLStringRef>(key), text);
    texts.emplace_back(HvQLString::GetText(static_cast<QLStringRef>(key), kQLEncoding_UTF8),
                       HvQLString::GetText(text, kQLEncoding_UTF8));
  }
  // Pairs compare by key first, so the result does not depend on the order in which GetKeys hands
  // them out.
  std::ranges::sort(texts);
  return texts;
}
