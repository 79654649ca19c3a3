/*
 * Reads instruments and waves from a DLS bank, which is a tree of RIFF chunks. The constructor
 * walks the top level once and notes where each instrument, the wave pool and the table of wave
 * offsets lie; ReadInstrument and ReadWave parse the details when asked. Regions name their wave
 * by its index in that table, which FindWave turns into a place in the pool. What is noted points
 * into the file's bytes, so these must outlive the object. FindWaveInfo keeps what it reads, so
 * calls from several threads need the lock that DlsCollection holds.
 */
#include "units/sampler/banks/DlsFile.h"

#include "Sonorix/AudioUnit.h"
#include "units/sampler/banks/DlsCondition.h"
#include "units/sampler/banks/RIFFChunk.h"

namespace {

BankLocale LocaleOf(ByteReader header) {
  constexpr UInt32 kDrums = 0x80000000;
  header.Skip(4);  // number of regions
  const UInt32 bank = header.Le32(), program = header.Le32();
  // The order of the tests matters. Drums are recognized by the whole value first; then a low byte
  // that is not 0 keeps the number as it is, and otherwise the second byte moves down, so 0x300
  // becomes 3 with kMelodicBank.
  if (bank == kDrums) return {kPercussionBank, program};
  if ((bank & 0xFF) != 0) return {bank | kMelodicBank, program};
  if ((bank & 0xFF00) != 0) return {bank >> 8 | kMelodicBank, program};
  return {bank == 0 ? kMelodicBank : bank, program};
}

std::string InfoText(const ByteReader& list, OSType type) {
  std::string text;
  ForEachChunk(list, [&](RIFFChunk chunk) {
    // The walk goes on after a match, so the last text of this type counts; without one the result
    // is empty.
    if (chunk.identifier == type) text = TextOf(chunk.content.Rest());
    return true;
  });
  return text;
}

WaveSampleInfo ReadSampleInfo(ByteReader reader) {
  WaveSampleInfo info;
  reader.Skip(4);  // size of this header
  info.unityNote = reader.Le16();
  info.fineTune = reader.Little<SInt16>();
  info.attenuation = reader.Little<SInt32>();
  reader.Skip(4);  // options
  // This is the number of loops. Only the first is read, and without one the loop fields keep
  // their initial values.
  if (reader.Le32() != 0) {
    reader.Skip(4);  // size of the loop's record
    info.loopType = reader.Le32();
    info.loopStart = reader.Le32();
    info.loopLength = reader.Le32();
  }
  return info;
}

void ReadConnections(ByteReader reader, Articulations& articulations) {
  constexpr UInt32 kHeaderSize = 8;
  const UInt32 headerSize = reader.Le32(), count = reader.Le32();
  // The header states its own size, and a longer one is skipped to the first connection: for 12
  // bytes, 4 more.
  if (headerSize > kHeaderSize) reader.Skip(headerSize - kHeaderSize);
  for (UInt32 i = 0; i < count; ++i) {
    ConnectionBlock block;
    block.source = reader.Le16();
    block.control = reader.Le16();
    block.destination = reader.Le16();
    block.transform = reader.Le16();
    block.scale = reader.Little<SInt32>();
    articulations.AddConnection(block);
  }
}

bool IsArticulationList(const RIFFChunk& chunk) { return chunk.IsList(FourCC("lart")) || chunk.IsList(FourCC("lar2")); }

void ReadArticulations(const ByteReader& list, Articulations& articulations) {
  // A second list replaces all that an earlier one set, while several chunks within one list add
  // up.
  articulations.UseDefaults();
  ForEachChunk(list, [&](const RIFFChunk& chunk) {
    if (chunk.identifier == FourCC("art1") || chunk.identifier == FourCC("art2")) {
      ReadConnections(chunk.content, articulations);
    }
    return true;
  });
}

void ReadRegionHeader(ByteReader reader, DlsRegion& region) {
  region.keyLow = reader.Le16();
  region.keyHigh = reader.Le16();
  region.velocityLow = reader.Le16();
  region.velocityHigh = reader.Le16();
  region.options = reader.Le16();
  region.keyGroup = reader.Le16();
}

/// Adds the region unless it is meant for other synthesizers. One that says nothing of its wave plays it as the wave
/// itself wants.
template <class FindWaveInfo>
void ReadRegion(const ByteReader& list, FindWaveInfo&& findWaveInfo, std::vector<DlsRegion>& regions) {
  DlsRegion region;
  bool hasSampleInfo = false;
  bool isMeantForUs = true;
  ForEachChunk(list, [&](RIFFChunk chunk) {
    if (IsArticulationList(chunk)) ReadArticulations(chunk.content, region.articulations);
    switch (chunk.identifier) {
      case FourCC("rgnh"):
        ReadRegionHeader(chunk.content, region);
        break;
      case FourCC("wsmp"):
        region.sampleInfo = ReadSampleInfo(chunk.content);
        hasSampleInfo = true;
        break;
      case FourCC("wlnk"):
        chunk.content.Skip(8);  // options, phase group and channel
        region.waveID = chunk.content.Le32();
        break;
      case FourCC("cdl "):
        isMeantForUs = IsConditionMet(chunk.content);
        break;
    }
    // An unmet condition ends the walk at once, since nothing read from this region will be kept.
    return isMeantForUs;
  });
  if (!isMeantForUs) return;
  // Regions for other synthesizers have already left above and do not count towards the limit.
  if (regions.size() == kMostRegions) Throw(kUnitError_InvalidFile);
  // This waits for the end of the walk, because the wave's number is known only once its link
  // chunk has been read, and the chunks may come in any order.
  if (!hasSampleInfo) region.sampleInfo = findWaveInfo(region.waveID);
  regions.push_back(region);
}

}  // namespace

DlsFile::DlsFile(ByteSpan file) {
  ByteReader reader(file);
  const RIFFChunk form = RIFFChunk::Read(reader);
  if (form.identifier != FourCC("RIFF") || !form.IsList(FourCC("DLS "))) Throw(kUnitError_InvalidFile);

  // The three parts may come in any order, but a bank without one of them is refused.
  bool hasInstruments = false, hasOffsets = false, hasPool = false;
  ForEachChunk(form.content, [&](RIFFChunk chunk) {
    if (chunk.IsList(FourCC("lins"))) {
      FindInstruments(chunk.content);
      hasInstruments = true;
    } else if (chunk.IsList(FourCC("wvpl"))) {
      mWavePool = chunk.content.Rest();
      hasPool = true;
    } else if (chunk.identifier == FourCC("ptbl")) {
      chunk.content.Skip(4);  // size of this header
      // In 64 bits the product below cannot wrap: in 32 bits a count of 0x40000001 would come to
      // just 4 bytes.
      const UInt64 count = chunk.content.Le32();
      mWaveOffsets = chunk.content.Bytes(count * sizeof(UInt32));
      hasOffsets = true;
    }
    return true;
  });
  if (!hasInstruments || !hasOffsets || !hasPool) Throw(kUnitError_InvalidFile);
}

void DlsFile::FindInstruments(const ByteReader& list) {
  ForEachChunk(list, [&](const RIFFChunk& instrument) {
    if (!instrument.IsList(FourCC("ins "))) Throw(kUnitError_InvalidFile);
    ForEachChunk(instrument.content, [&](const RIFFChunk& chunk) {
      if (chunk.identifier != FourCC("insh")) return true;
      const BankLocale locale = LocaleOf(chunk.content);
      // Of two instruments with the same bank and program the later one wins. One whose program
      // number is out of range is left out, and the rest of the bank still loads.
      if (locale.program < kProgramsOfABank) mInstruments.insert_or_assign(locale, instrument.content);
      // The first header decides, so the walk through this instrument stops here, while the outer
      // one goes on to the next.
      return false;
    });
    return true;
  });
}

std::unique_ptr<DlsInstrument> DlsFile::ReadInstrument(const BankLocale& locale) {
  const auto found = mInstruments.find(locale);
  // Null tells the caller that the bank has no such instrument, which is not an error.
  if (found == mInstruments.end()) return nullptr;
  auto instrument = std::make_unique<DlsInstrument>();
  Articulations common;
  ForEachChunk(found->second, [&](const RIFFChunk& chunk) {
    if (IsArticulationList(chunk)) ReadArticulations(chunk.content, common);
    if (chunk.IsList(FourCC("INFO"))) instrument->name = InfoText(chunk.content, FourCC("INAM"));
    if (chunk.IsList(FourCC("lrgn"))) {
      ForEachChunk(chunk.content, [&](const RIFFChunk& region) {
        const auto findWaveInfo = [this](UInt32 waveID) { return FindWaveInfo(waveID); };
        // Any list in here is taken as a region, whatever its type; chunks that are not lists are
        // passed over.
        if (region.listType != 0) ReadRegion(region.content, findWaveInfo, instrument->regions);
        return true;
      });
    }
    return true;
  });
  // The instrument's own articulations may follow its regions in the file, so they are handed down
  // only after the walk. What a region sets itself stays.
  for (DlsRegion& region : instrument->regions) region.articulations.UseInstrumentDefaults(common);
  return instrument;
}

std::optional<ByteReader> DlsFile::FindWave(UInt32 waveID) const {
  // The table holds 4 bytes for each wave: with 40 bytes, the numbers 0 to 9 exist.
  if (waveID >= mWaveOffsets.size() / sizeof(UInt32)) return std::nullopt;
  const auto offset = LoadLittle<UInt32>(mWaveOffsets.data() + waveID * sizeof(UInt32));
  // The offset counts from the start of the pool's content. One beyond its end is treated like a
  // wave that does not exist.
  if (offset >= mWavePool.size()) return std::nullopt;
  ByteReader pool(mWavePool);
  pool.Seek(offset);
  return RIFFChunk::Read(pool).content;
}

WaveSampleInfo DlsFile::FindWaveInfo(UInt32 waveID) {
  // The entry is made before the wave is looked up and stays even if there is none. Regions that
  // share a wave thus cost one search, and an unknown wave yields the initial values.
  const auto [found, isNew] = mWaveInfos.try_emplace(waveID);
  const std::optional<ByteReader> list = isNew ? FindWave(waveID) : std::nullopt;
  if (!list) return found->second;
  ForEachChunk(*list, [&](const RIFFChunk& chunk) {
    if (chunk.identifier == FourCC("wsmp")) found->second = ReadSampleInfo(chunk.content);
    return true;
  });
  return found->second;
}

std::unique_ptr<DlsWave> DlsFile::ReadWave(UInt32 waveID) {
  const std::optional<ByteReader> list = FindWave(waveID);
  if (!list) return nullptr;
  auto wave = std::make_unique<DlsWave>();
  UInt32 channels = 0, bitsPerSample = 0;
  std::optional<ByteSpan> data;
  ForEachChunk(*list, [&](RIFFChunk chunk) {
    if (chunk.IsList(FourCC("INFO"))) {
      wave->name = InfoText(chunk.content, FourCC("INAM"));
      wave->copyright = InfoText(chunk.content, FourCC("ICOP"));
    } else if (chunk.identifier == FourCC("wsmp")) {
      wave->sampleInfo = ReadSampleInfo(chunk.content);
    } else if (chunk.identifier == FourCC("data") && !data) {
      // The first data chunk counts; later ones are ignored.
      data = chunk.content.Rest();
    } else if (chunk.identifier == FourCC("fmt ") && (!data || channels == 0)) {
      chunk.content.Skip(2);  // format tag
      channels = chunk.content.Le16();
      wave->sampleRate = chunk.content.Le32();
      chunk.content.Skip(6);  // bytes per second and per frame
      bitsPerSample = chunk.content.Le16();
    }
    return true;
  });
  // The samples are converted after the walk, when the format is known on either side of the data.
  // A wave without data is still returned, with its name and rate but no samples.
  if (data) wave->SetSamples(*data, bitsPerSample, channels);
  return wave;
}
