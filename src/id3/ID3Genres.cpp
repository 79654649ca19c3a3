/*
 * Translates between the numbers and the names of ID3 genres with a single table, in which a
 * name's position is its number. Entries must therefore keep their places, and new ones belong at
 * the end together with a higher kID3GenreCount. Should the count grow without the table, the
 * missing entries would be null pointers, which the comparison in IsGenreString cannot take.
 */
#include <algorithm>
#include <cstring>

#include "id3/ID3TagBase.h"

namespace {

// clang-format off
constexpr const char* kGenreTable[kID3GenreCount] = {
    "Blues", "Classic Rock", "Country", "Dance", "Disco", "Funk", "Grunge", "Hip-Hop", "Jazz", "Metal", "New Age",
    "Oldies", "Other", "Pop", "R&B", "Rap", "Reggae", "Rock", "Techno", "Industrial", "Alternative", "Ska",
    "Death Metal", "Pranks", "Soundtrack", "Euro-Techno", "Ambient", "Trip-Hop", "Vocal", "Jazz+Funk", "Fusion",
    "Trance", "Classical", "Instrumental", "Acid", "House", "Game", "Sound Clip", "Gospel", "Noise", "AlternRock",
    "Bass", "Soul", "Punk", "Space", "Meditative", "Instrumental Pop", "Instrumental Rock", "Ethnic", "Gothic",
    "Darkwave", "Techno-Industrial", "Electronic", "Pop-Folk", "Eurodance", "Dream", "Southern Rock", "Comedy", "Cult",
    "Gangsta", "Top 40", "Christian Rap", "Pop/Funk", "Jungle", "Native American", "Cabaret", "New Wave",
    "Psychadelic", "Rave", "Showtunes", "Trailer", "Lo-Fi", "Tribal", "Acid Punk", "Acid Jazz", "Polka", "Retro",
    "Musical", "Rock & Roll", "Hard Rock", "Folk", "Folk-Rock", "National Folk", "Swing", "Fast Fusion", "Bebob",
    "Latin", "Revival", "Celtic", "Bluegrass", "Avantgarde", "Gothic Rock", "Progressive Rock", "Psychedelic Rock",
    "Symphonic Rock", "Slow Rock", "Big Band", "Chorus", "Easy Listening", "Acoustic", "Humour", "Speech", "Chanson",
    "Opera", "Chamber Music", "Sonata", "Symphony", "Booty Bass", "Primus", "Porn Groove", "Satire", "Slow Jam",
    "Club", "Tango", "Samba", "Folklore", "Ballad", "Power Ballad", "Rythmic Soul", "Freestyle", "Duet", "Punk Rock",
    "Drum Solo", "A capella", "Euro-House", "Dance Hall", "Goa", "Drum & Bass", "Club-House", "Hardcore", "Terror",
    "Indie", "BritPop", "Afro-Punk", "Polsk Punk", "Beat", "Christian Gangsta Rap", "Heavy Metal", "Black Metal",
    "Crossover", "Contemporary Christian", "Christian Rock", "Merengue", "Salsa", "Trash Metal", "Anime", "JPop",
    "Synthpop",
};
// clang-format on

}  // namespace

// Compares letter for letter, including case, so "rock" is not found, and changing a spelling in
// the table changes which texts match. The index is left untouched when nothing is found.
bool IsGenreString(const char* text, UInt32& outIndex) {
  const auto* found = std::ranges::find_if(kGenreTable, [&](const char* genre) { return !std::strcmp(genre, text); });
  if (found == std::end(kGenreTable)) return false;
  outIndex = static_cast<UInt32>(found - kGenreTable);
  return true;
}

// The index must be below kID3GenreCount; the frame readers test it before they call.
const char* GetID3GenreString(UInt32 index) { return kGenreTable[index]; }
