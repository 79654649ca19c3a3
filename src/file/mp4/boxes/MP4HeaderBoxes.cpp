/*
 * Reads the needed fields out of the boxes that describe a file and a track. Fields come strictly
 * in file order, so one that is not used still has to be skipped. Reading past the end throws
 * kMalformedBox, which HasMP4PreRoll turns into a plain no.
 */
#include "file/mp4/boxes/MP4HeaderBoxes.h"

MP4FileTypeBox MP4FileTypeBox::Read(const MP4Box& box) {
  constexpr size_t kMaximumBrands = 20;
  ByteReader fields(box.Payload(), kMalformedBox);
  MP4FileTypeBox fileType{.majorBrand = fields.Be32(), .minorVersion = fields.Be32()};
  const size_t brands = fields.Remaining() / 4;
  if (!box.isWhole || brands == 0 || brands > kMaximumBrands) Throw(kMalformedBox);
  while (fileType.compatibleBrands.size() < brands) fileType.compatibleBrands.push_back(fields.Be32());
  return fileType;
}

MP4MovieHeaderBox MP4MovieHeaderBox::Read(const MP4Box& box) {
  MP4FullBox full(box);
  // Version 1 widens the times and the duration to 64 bits, but not the time scale between them.
  const auto time = [&]() -> UInt64 { return full.version == 1 ? full.fields.Be64() : full.fields.Be32(); };
  MP4MovieHeaderBox header;
  header.creationTime = time();
  header.modificationTime = time();
  header.timeScale = full.fields.Be32();
  header.duration = time();
  return header;
}

UInt32 ReadMP4TrackID(const MP4Box& box) {
  MP4FullBox full(box);
  if (full.version != 0) Throw(kMalformedBox);
  full.fields.Skip(8);  // creation and modification time
  return full.fields.Be32();
}

UInt32 ReadMP4HandlerType(const MP4Box& box) {
  MP4FullBox full(box);
  full.fields.Skip(4);
  return full.fields.Be32();
}

MP4EditListBox MP4EditListBox::Read(const MP4Box& box) {
  MP4FullBox full(box);
  // A count larger than the box ends in a throw from the reader.
  for (UInt32 count = full.fields.Be32(); count > 0; --count) {
    const bool isLong = full.version == 1;
    const UInt64 duration = isLong ? full.fields.Be64() : full.fields.Be32();
    // Read as signed, so that a 32-bit -1 stays negative when widened. Such an edit has no media
    // and is passed over.
    const SInt64 mediaTime = isLong ? full.fields.Big<SInt64>() : full.fields.Big<SInt32>();
    full.fields.Skip(4);  // media rate
    if (mediaTime >= 0) return {duration, static_cast<UInt64>(mediaTime)};
  }
  Throw(kMalformedBox);
}

bool HasMP4PreRoll(ByteSpan sampleTable) {
  const auto groups = FindMP4Box(sampleTable, FourCC("sbgp"));
  const auto descriptions = FindMP4Box(sampleTable, FourCC("sgpd"));
  if (!groups || !descriptions) return false;
  try {
    MP4FullBox group(*groups);
    MP4FullBox description(*descriptions);
    if (group.fields.Be32() != FourCC("roll") || description.fields.Be32() != FourCC("roll")) return false;
    if (description.version != 1) return false;
    const UInt32 defaultLength = description.fields.Be32();
    const UInt32 entryCount = description.fields.Be32();
    // A default length of 0 means that each entry is preceded by its own. Without the skip that
    // length would be taken for the roll distance.
    if (defaultLength == 0) description.fields.Skip(4);  // the entry's own length
    // Only the first entry is looked at; -1 is one packet back.
    return entryCount > 0 && description.fields.Big<SInt16>() == -1;
  } catch (OSStatus) {
    return false;
  }
}
