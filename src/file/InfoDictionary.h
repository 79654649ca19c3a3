#pragma once

#include "utility/ByteReader.h"
#include "utility/HvQLCollections.h"

/// The keys of info dictionaries.
struct InfoDictionaryKeys {
  static constexpr const char* sAFDictionary_Album = "album";
  static constexpr const char* sAFDictionary_Artist = "artist";
  static constexpr const char* sAFDictionary_Tempo = "tempo";
  static constexpr const char* sAFDictionary_KeySignature = "key signature";
  static constexpr const char* sAFDictionary_TrackNumber = "track number";
  static constexpr const char* sAFDictionary_Year = "year";
  static constexpr const char* sAFDictionary_Composer = "composer";
  static constexpr const char* sAFDictionary_Lyricist = "lyricist";
  static constexpr const char* sAFDictionary_Title = "title";
  static constexpr const char* sAFDictionary_Copyright = "copyright";
  static constexpr const char* sAFDictionary_EncodingApplication = "encoding application";
  static constexpr const char* sAFDictionary_Genre = "genre";
  static constexpr const char* sAFDictionary_Comments = "comments";
  static constexpr const char* sAFDictionary_SourceBitDepth = "source bit depth";
  static constexpr const char* sAFDictionary_ISRC = "ISRC";
  static constexpr const char* sAFDictionary_SubTitle = "subtitle";
};

/// Adds to the comments that the dictionary has already, two lines below them.
void AppendCommentStringToDictionary(HvQLDictionary& dictionary, QLStringRef comment);

/// A text as it lies in a file, where a 0 may end it early. Null when there is none.
QLRef CopyFileText(ByteSpan text, QLStringEncoding encoding);
