#pragma once

#include <span>

#include "Sonorix/AudioFile.h"

// Marker lists as applications give and get them: a header and then whole markers, as many as the size allows.

/// Bytes of a list of that many markers, or of as many as a list can have.
UInt32 MarkerListSize(UInt64 markerCount);

/// Empties a list and gives the markers of it to fill: that many, or fewer when the list has no room.
std::span<AudioFileMarker> StartMarkerList(void* list, UInt32 size, UInt64 markerCount);

/// The markers of an application's list that are really there.
std::span<const AudioFileMarker> MarkersOfList(const void* list, UInt32 size);
