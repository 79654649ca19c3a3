#pragma once

#include <string>
#include <variant>
#include <vector>

#include "Sonorix/ID3Parser.h"
#include "utility/ByteReader.h"

/// Whoever looks for a comment gives up after so many: more are no music.
constexpr UInt32 kMostID3Comments = 1000;

/// Something that a frame says: a text in UTF-8, an address or data.
struct ID3Link {
  std::string text;
};
struct ID3Field {
  const char* key;  // null when the frame is nothing but this
  std::variant<std::string, ID3Link, std::vector<UInt8>> value;
};

/// Reads the payload of a frame. The ID is in the form of the tag's version. Nothing when it is malformed.
std::vector<ID3Field> ReadID3Frame(UInt32 majorVersion, UInt32 frameID, ByteSpan payload);

/// The same for a field of a version 1 tag, named by its offset.
std::vector<ID3Field> ReadID3V1Field(UInt32 offset, ByteSpan bytes);

/// The texts of a tag that belong into a file's info dictionary, with the dictionary's keys.
std::vector<std::pair<const char*, std::string>> ReadID3Info(ID3ParserID parser);
