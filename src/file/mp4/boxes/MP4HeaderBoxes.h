#pragma once

#include <vector>

#include "file/mp4/boxes/MP4Box.h"

// The boxes that describe a file and a track. Each is a record of the fields that the library uses, with a
// function that reads them from the box. Damaged boxes throw kMalformedBox.

struct MP4FileTypeBox {  // 'ftyp'
  UInt32 majorBrand;
  UInt32 minorVersion;
  std::vector<UInt32> compatibleBrands;

  static MP4FileTypeBox Read(const MP4Box& box);
};

struct MP4MovieHeaderBox {  // 'mvhd'
  UInt64 creationTime;
  UInt64 modificationTime;
  UInt32 timeScale;  // units a second
  UInt64 duration;

  static MP4MovieHeaderBox Read(const MP4Box& box);
};

/// The track ID of a 'tkhd' box. Only version 0 is read.
UInt32 ReadMP4TrackID(const MP4Box& box);

/// The handler type of an 'hdlr' box: 'soun' for an audio track.
UInt32 ReadMP4HandlerType(const MP4Box& box);

/// The part of a track that is the recording, in the first edit that has media.
struct MP4EditListBox {    // 'elst'
  UInt64 segmentDuration;  // in units of the movie header
  UInt64 mediaTime;        // in frames

  static MP4EditListBox Read(const MP4Box& box);
};

/// Whether a sample table marks its packets as needing the one before: the sign that the track's edit list
/// tells its priming.
bool HasMP4PreRoll(ByteSpan sampleTable);
