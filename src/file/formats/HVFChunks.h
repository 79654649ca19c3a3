#pragma once

#include <unordered_map>
#include <vector>

#include "Sonorix/AudioFile.h"
#include "utility/ByteWriter.h"
#include "utility/HvQLCollections.h"

// What the parts of HVF files look like. Readers of lists take no more than there is, whatever the counts say.

enum HVFChunkID : OSType {
  kHVFChunk_Description = FourCC("desc"),
  kHVFChunk_SoundData = FourCC("data"),
  kHVFChunk_Filler = FourCC("free"),
  kHVFChunk_MagicCookie = FourCC("kuki"),
  kHVFChunk_ChannelLayout = FourCC("chan"),
  kHVFChunk_FormatList = FourCC("ldsc"),
  kHVFChunk_PacketTable = FourCC("pakt"),
  kHVFChunk_Markers = FourCC("mark"),
  kHVFChunk_Regions = FourCC("regn"),
  kHVFChunk_Strings = FourCC("strg"),
  kHVFChunk_Info = FourCC("info"),
};

struct HVFFileHeader {
  static constexpr UInt32 kSize = 8;
  static constexpr UInt32 kFileType = FourCC("hvff");
  static constexpr UInt16 kVersion = 1;
};

struct HVFAudioDescription {
  static constexpr UInt32 kSize = 32;
  static AudioStreamBasicDescription Read(ByteReader& reader);
  static void Write(ByteWriter& writer, const AudioStreamBasicDescription& format);
};

struct HVFAudioFormatListItem {
  static constexpr UInt32 kSize = HVFAudioDescription::kSize + sizeof(UInt32);
};
AudioFormatListItem HVFtoAF_FormatListItem(ByteReader& reader);
void AFtoHVF_FormatListItem(const AudioFormatListItem& item, ByteWriter& writer);

/// Followed by an entry for each packet, unless all packets have the same size and as many frames.
struct HVFPacketTableHeader {
  static constexpr UInt32 kSize = 24;
  static HVFPacketTableHeader Read(ByteReader& reader);
  void Write(ByteWriter& writer) const;

  SInt64 numberPackets;
  AudioFilePacketTableInfo info;
};

/// The numbers of packet entries: seven bits a byte, the highest first. Throws 'pck?' for one that does not end.
UInt32 ReadHVFPacketNumber(ByteReader& reader);
void WriteHVFPacketNumber(ByteWriter& writer, UInt32 number);

/// Markers have no names here: those are in HVFStringsWrapper, under the markers' IDs.
struct HVFMarkerChunk {
  static constexpr UInt32 kHeaderSize = 8;
  static constexpr UInt32 kMarkerSize = 28;
  static HVFMarkerChunk Read(ByteSpan body);
  void Write(ByteWriter& writer) const;

  UInt32 smpteTimeType = 0;
  std::vector<AudioFileMarker> markers = {};
};

struct HVFRegionChunk {
  struct Region {
    UInt32 regionID;
    UInt32 flags;
    std::vector<AudioFileMarker> markers;
  };
  static HVFRegionChunk Read(ByteSpan body);
  void Write(ByteWriter& writer) const;

  UInt32 smpteTimeType = 0;
  std::vector<Region> regions = {};
};

/// The names of markers and regions, which share their IDs.
class HVFStringsWrapper {
 public:
  /// Null when there is none. Not retained for the caller.
  QLStringRef Get(UInt32 stringID) const;
  /// In the place of the one that had the ID.
  void Put(UInt32 stringID, QLStringRef text);

  void ImportHVFStrings(ByteSpan body);
  std::vector<UInt8> ExportHVFStrings() const;

 private:
  struct HVFStringWrapper {
    UInt32 stringID;
    QLRef text;
  };
  void Append(UInt32 stringID, QLRef text);

  std::vector<HVFStringWrapper> mStrings;
  std::unordered_map<UInt32, size_t> mIndices;
};

/// Adds the pairs of an info chunk to the dictionary.
void parseInfoStringsChunk(ByteSpan body, HvQLDictionary& dictionary);
std::vector<UInt8> MakeHVFInfoChunk(const HvQLDictionary& dictionary);
