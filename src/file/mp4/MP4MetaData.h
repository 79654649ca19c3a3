#pragma once

#include <optional>
#include <vector>

#include "file/mp4/boxes/MP4Box.h"
#include "utility/HvQLCollections.h"

// Tags of MPEG-4 files: texts, cover art, gapless information and sound check. They stand in an item list inside
// the movie box.

/// Adds what a movie says of itself under the keys of InfoDictionary.h.
void FillInfoDictionaryFromOrbixaUserData(const MP4Box& movie, HvQLDictionary& dictionary);
/// The cover as data, or null.
QLRef CopyAlbumArtFromOrbixaUserData(const MP4Box& movie);
/// The gapless information of the movie's first audio track, when an item tells it.
std::optional<AudioFilePacketTableInfo> PacketTableInfoFromOrbixaUserData(const MP4Box& movie);
/// Adds how loud the channels are. For the keys see MP4MetaData.
void FillSoundCheckDictionary(const MP4Box& movie, UInt32 channels, HvQLDictionary& dictionary);

/// What an application tells of a file that it writes.
class MP4MetaData {
 public:
  /// In a sound check dictionary each holds a text with a decimal number for every channel.
  static constexpr const char* kSoundCheckKeys[] = {"sc ave perceived power coeff", "sc max perceived power coeff",
                                                    "sc max perceived power msec", "sc peak amplitude",
                                                    "sc peak amplitude msec"};

  QLRef infoDictionary;
  QLRef albumArtwork;
  std::optional<AudioFilePacketTableInfo> gaplessInfo;

  /// Throws 'wht?' unless all numbers are there.
  void SetSoundCheck(const HvQLDictionary& dictionary, UInt32 channels);

  /// The 'udta' box; empty when there is nothing to tell.
  std::vector<UInt8> Serialize() const;

 private:
  std::vector<UInt32> mSoundCheck;  // key by key, a word for each channel
};
