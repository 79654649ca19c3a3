#pragma once

#include "id3/ID3Frame.h"
#include "utility/HvQLCollections.h"

/// What a frame says as an object: a string, a URL or data, or a dictionary of them. Null for nothing.
QLRef CopyFrameData(const std::vector<ID3Field>& fields);

/// Adds a tag's title, artist and the like under the keys of info dictionaries.
void FillInfoDictionaryFromID3Parser(HvQLDictionary& dictionary, ID3ParserID parser);
