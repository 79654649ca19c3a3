#include "music/SequenceInfo.h"

#include <algorithm>
#include <optional>

#include "utility/HvQLCollections.h"

namespace {

/// From seven flats to seven sharps.
constexpr const char* kMajorKeys[] = {"Cb", "Gb", "Db", "Ab", "Eb", "Bb", "F", "C",
                                      "G",  "D",  "A",  "E",  "B",  "F#", "C#"};
constexpr const char* kMinorKeys[] = {"Abm", "Ebm", "Bbm", "Fm",  "Cm",  "Gm",  "Dm", "Am",
                                      "Em",  "Bm",  "F#m", "C#m", "G#m", "D#m", "A#m"};

const char* KeyOf(ByteSpan signature) {
  if (signature.size() < 2) return nullptr;
  const int index = static_cast<SInt8>(signature[0]) + 7;
  if (index < 0 || index >= static_cast<int>(std::size(kMajorKeys))) return nullptr;
  return signature[1] == 0 ? kMajorKeys[index] : kMinorKeys[index];
}

QLRef TextOf(ByteSpan bytes) {
  QLRef text = QLRef::Adopt(QLStringCreateWithBytes(bytes.data(), bytes.size(), kQLEncoding_UTF8));
  if (!text) text = QLRef::Adopt(QLStringCreateWithBytes(bytes.data(), bytes.size(), kQLEncoding_CodePage1252));
  return text;
}

}  // namespace

QLRef MakeSequenceInfo(const Sequence& sequence) {
  HvQLDictionary info;
  const std::shared_ptr<const SequenceMaps> maps = sequence.Maps();
  const Float64 tempo = maps->tempo.TempoAt(0);
  info.AddQLType("tempo", QLRef::Adopt(QLNumberCreate(kQLNumber_Float64, &tempo)));
  if (const MeterTrack::Meter* meter = maps->meter.First()) {
    info.AddQLType("time signature",
                   QLRef::Adopt(QLStringCreateWithFormat("%d/%d", meter->numerator, meter->denominator)));
  }

  const char* key = nullptr;
  QLRef copyright;
  QLRef title;
  std::vector<UInt8> lyrics;
  for (const auto& track : sequence.Tracks()) {
    for (const MusicEvent& event : track->Events()) {
      if (event.Kind() != kMusicEvent_Meta) continue;
      if (event.IsMeta(kMeta_KeySignature) && !key) key = KeyOf(event.Bytes());
      if (event.IsMeta(kMeta_Copyright) && !copyright) copyright = TextOf(event.Bytes());
      if (event.IsMeta(kMeta_Title) && !title) title = TextOf(event.Bytes());
      if (event.IsMeta(kMeta_Lyric)) std::ranges::remove_copy(event.Bytes(), std::back_inserter(lyrics), '\r');
    }
  }
  if (key) info.AddCString("key signature", key);
  info.AddQLType("copyright", copyright);
  info.AddQLType("title", title);
  if (!lyrics.empty()) {
    info.AddQLType("lyrics", QLRef::Adopt(QLStringCreateWithBytes(lyrics.data(), lyrics.size(), kQLEncoding_ASCII)));
  }
  return QLRef::Retain(info.Get());
}
