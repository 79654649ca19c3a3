/*
 * Turns the presets of a SoundFont bank into instruments and its sample data into waves. The
 * constructor locates the tables, files the presets under bank and program and counts the waves
 * that zones with sample offsets need; regions are built when an instrument is asked for. Counting
 * and building walk the same records with ForEachInstrument and ForEachZone and have to agree on
 * the order, as wave numbers follow from it. Reading a preset also stores the headers of its own
 * waves, so ReadWave reads the preset first when such a header is not there yet.
 */
#include "units/sampler/banks/SFCollection.h"

#include <algorithm>

#include "Sonorix/AudioUnit.h"
#include "units/sampler/banks/RIFFChunk.h"

namespace {

constexpr size_t kNameSize = 20;
constexpr size_t kPresetBagIndex = 24, kInstrumentBagIndex = 20, kGeneratorIndex = 0;  // where they stand in records

// A bank number with an empty low byte is taken from the high one: 0x0100 becomes 1, while 5 and
// 0x0203 stay as they are.
UInt32 SamplerBankOf(UInt16 bank) {
  constexpr UInt16 kPercussion = 128;
  if (bank == kPercussion) return kPercussionBank;
  return kMelodicBank | ((bank & 0xFF) != 0 ? bank : bank >> 8);
}

struct Generator {
  explicit Generator(ByteReader record) : number(record.Le16()), amount(record.Little<SInt16>()) {}
  UInt16 number;
  SInt16 amount;
};

}  // namespace

/// A small damaged file can make zones refer to each other's generators billions of times.
class SFCollection::Effort {
 public:
  void Spend(size_t steps) {
    if (steps > mLeft) Throw(kUnitError_InvalidFile);
    mLeft -= steps;
  }

 private:
  size_t mLeft = 1 << 24;
};

ByteReader SFTable::operator[](size_t index) const {
  if (index >= Count()) Throw(kUnitError_InvalidFile);
  return ByteReader(bytes.subspan(index * recordSize, recordSize));
}

SFCollection::SFCollection(ByteSpan file) {
  ByteReader reader(file);
  const RIFFChunk form = RIFFChunk::Read(reader);
  if (form.identifier != FourCC("RIFF") || !form.IsList(FourCC("sfbk"))) Throw(kUnitError_InvalidFile);

  bool hasInfo = false, hasSamples = false, hasHydra = false;
  ForEachChunk(form.content, [&](const RIFFChunk& chunk) {
    if (chunk.IsList(FourCC("INFO"))) hasInfo = true;
    if (chunk.IsList(FourCC("sdta"))) {
      hasSamples = true;
      ForEachChunk(chunk.content, [&](RIFFChunk samples) {
        mSampleData = samples.content.Rest();
        return samples.identifier != FourCC("smpl");  // what follows are further bits of the same samples
      });
    }
    if (chunk.IsList(FourCC("pdta"))) {
      hasHydra = true;
      ReadHydra(chunk.content);
    }
    return chunk.listType != 0;
  });
  if (!hasInfo || !hasSamples || !hasHydra) Throw(kUnitError_InvalidFile);
  IndexPresets();
}

void SFCollection::ReadHydra(const ByteReader& list) {
  const std::pair<OSType, SFTable*> tables[] = {
      {FourCC("phdr"), &mPresets},      {FourCC("pbag"), &mPresetBags},     {FourCC("pgen"), &mPresetGenerators},
      {FourCC("inst"), &mInstruments},  {FourCC("ibag"), &mInstrumentBags}, {FourCC("igen"), &mInstrumentGenerators},
      {FourCC("shdr"), &mSampleHeaders}};
  ForEachChunk(list, [&](RIFFChunk chunk) {
    for (const auto& [identifier, table] : tables) {
      if (chunk.identifier == identifier) table->bytes = chunk.content.Rest();
    }
    return true;
  });
}

UInt32 SFCollection::SampleHeaders() const {
  const size_t count = mSampleHeaders.Count();
  return static_cast<UInt32>(count == 0 ? 0 : count - 1);  // the last one ends the table
}

SFCollection::Range SFCollection::RangeOf(const SFTable& table, size_t index, size_t fieldOffset,
                                          const SFTable& owned) {
  // An index beyond the table also gives an empty range, so an instrument number that leads
  // nowhere yields no zones.
  if (index + 1 >= table.Count()) return {0, 0};  // the last one ends the table
  const auto indexIn = [&](size_t record) {
    ByteReader reader = table[record];
    reader.Skip(fieldOffset);
    return reader.Le16();
  };
  const UInt16 first = indexIn(index);
  // The difference is taken modulo 65536, so 65530 followed by 4 means 10 records. An index that
  // falls from 10 to 8 gives 65534 and throws below unless the table is that long.
  const auto count = static_cast<UInt16>(indexIn(index + 1) - first);
  if (size_t{first} + count > owned.Count()) Throw(kUnitError_InvalidFile);
  return {first, count};
}

// The zones of a preset start from the values of its first zone if that one has no instrument.
// visit gets the generators read so far, without those that stand behind the instrument.
template <class Visitor>
void SFCollection::ForEachInstrument(size_t preset, Effort& effort, Visitor&& visit) const {
  const Range zones = RangeOf(mPresets, preset, kPresetBagIndex, mPresetBags);
  SFGenerators common;
  for (size_t i = 0; i < zones.count; ++i) {
    const Range generators = RangeOf(mPresetBags, zones.first + i, kGeneratorIndex, mPresetGenerators);
    effort.Spend(1 + generators.count);
    SFGenerators zone = common;
    bool hasInstrument = false;
    for (size_t j = 0; j < generators.count; ++j) {
      const Generator generator(mPresetGenerators[generators.first + j]);
      if (generator.number >= kSFGenerators) continue;
      if (i == 0) common.Force(generator.number, generator.amount);
      if (generator.number == kSF_Instrument) {
        visit(static_cast<UInt16>(generator.amount), zone);
        hasInstrument = true;
      } else {
        zone.Set(generator.number, generator.amount);
      }
    }
    // Only now is it known that the first zone was an ordinary one, whose values must not spread
    // to the others.
    if (i == 0 && hasInstrument) common = SFGenerators();
  }
}

template <class Visitor, class Finisher>
void SFCollection::ForEachZone(UInt16 instrument, Effort& effort, Visitor&& visit, Finisher&& finish) const {
  const Range zones = RangeOf(mInstruments, instrument, kInstrumentBagIndex, mInstrumentBags);
  SFGenerators common;
  for (size_t i = 0; i < zones.count; ++i) {
    const Range generators = RangeOf(mInstrumentBags, zones.first + i, kGeneratorIndex, mInstrumentGenerators);
    effort.Spend(1 + generators.count);
    // Each zone starts with the common generators but with a fresh region, which gets the common
    // values only when RegionBuilder parses them at the sample.
    SFZone zone{common, {}, false};
    bool hasSample = false;
    for (size_t j = 0; j < generators.count; ++j) {
      const Generator generator(mInstrumentGenerators[generators.first + j]);
      if (generator.number >= kSFGenerators) Throw(kUnitError_InvalidFile);
      if (i == 0) common.Set(generator.number, generator.amount);
      zone.generators.Set(generator.number, generator.amount);
      hasSample = hasSample || generator.number == kSF_Sample;
      visit(zone, generator.number, generator.amount);
    }
    // Only a first zone without a sample is the one for all others. A later one without a sample
    // is finished like the rest, and its region keeps kNoWaveID.
    finish(zone, i == 0 && !hasSample);
    if (i == 0 && hasSample) common = SFGenerators();
  }
}

// Numbers the waves of zones with offsets, preset by preset: with 100 sample headers and three
// such zones in the first preset, these are waves 100 to 102, and the second preset starts at 103.
void SFCollection::IndexPresets() {
  Effort effort;
  // Instruments are counted once and remembered, since presets may share them and each count
  // spends effort.
  std::vector<std::optional<UInt32>> ownWaves(std::min<size_t>(mInstruments.Count(), 65536));
  const auto countOwnWaves = [&](UInt16 instrument) {
    UInt32 count = 0;
    const auto visit = [&](const SFZone& zone, UInt16 generator, SInt16 value) {
      const bool isSample = generator == kSF_Sample && static_cast<UInt16>(value) < SampleHeaders();
      // Has to be the condition under which SetSample takes a number. The preset does not matter
      // for it, because AddPreset leaves offsets alone.
      if (isSample && zone.generators.HasOffsets()) ++count;
    };
    ForEachZone(instrument, effort, visit, [](const SFZone&, bool) {});
    return count;
  };

  UInt64 nextWave = SampleHeaders();
  for (size_t preset = 0; preset + 1 < mPresets.Count(); ++preset) {
    // The entries never fall from one preset to the next, which the binary search in ReadWave
    // relies on.
    mFirstOwnWave.push_back(static_cast<UInt32>(nextWave));
    ForEachInstrument(preset, effort, [&](UInt16 instrument, const SFGenerators&) {
      if (instrument >= ownWaves.size()) return;
      std::optional<UInt32>& count = ownWaves[instrument];
      if (!count) count = countOwnWaves(instrument);
      nextWave += *count;
    });
    if (nextWave >= kNoWaveID) Throw(kUnitError_InvalidFile);

    ByteReader header = mPresets[preset];
    header.Skip(kNameSize);
    const UInt16 program = header.Le16(), bank = header.Le16();
    if (program < kProgramsOfABank) mPresetAt[{SamplerBankOf(bank), program}] = preset;
  }
}

SFSampleHeader SFCollection::ReadSampleHeader(UInt32 index) const {
  ByteReader record = mSampleHeaders[index];
  SFSampleHeader header;
  header.name = TextOf(record.Bytes(kNameSize));
  header.start = record.Le32();
  header.end = record.Le32();
  header.loopStart = record.Le32();
  header.loopEnd = record.Le32();
  header.sampleRate = record.Le32();
  header.recordedKey = record.U8();
  header.pitchCorrection = record.Little<SInt8>();
  record.Skip(2);  // the sample of the other side
  header.isInROM = (record.Le16() & 0x8000) != 0;
  return header;
}

/// Makes the regions of one preset.
class SFCollection::RegionBuilder {
 public:
  RegionBuilder(SFCollection& bank, UInt32 firstOwnWave, std::vector<DlsRegion>& regions)
      : mBank(bank), mNextOwnWave(firstOwnWave), mRegions(regions) {}

  // Generators go to the region as they are read. At the sample the preset's are added and all
  // that are set are parsed again. SetSample comes last, as it needs the resulting key range, root
  // key, tuning and loop mode.
  void AddInstrument(UInt16 instrument, const SFGenerators& preset) {
    const auto visit = [&](SFZone& zone, UInt16 generator, SInt16 value) {
      if (generator != kSF_Sample) return zone.ParseGenerator(generator, zone.generators[generator]);
      zone.generators.AddPreset(preset);
      for (UInt16 i = 0; i < kSFGenerators; ++i) {
        if (zone.generators.IsSet(i)) zone.ParseGenerator(i, zone.generators[i]);
      }
      const auto sample = static_cast<UInt16>(value);
      if (sample < mBank.SampleHeaders()) SetSample(zone, sample);
    };
    mBank.ForEachZone(instrument, mEffort, visit, [&](SFZone& zone, bool isForAllOthers) {
      // A zone that answers nothing is dropped only here, after SetSample has taken its wave
      // number. IndexPresets counts without the preset's ranges, so dropping the zone earlier
      // would shift the numbers of later waves.
      if (!isForAllOthers && !zone.generators.AnswersNothing()) Finish(zone);
    });
  }

  Effort& GetEffort() { return mEffort; }

 private:
  void SetSample(SFZone& zone, UInt16 sample) {
    const SFGenerators& generators = zone.generators;
    DlsRegion& region = zone.region;
    SFSampleHeader header = mBank.ReadSampleHeader(sample);
    region.waveID = sample;
    if (generators.HasOffsets()) {
      const auto offset = [&](SFGenerator fine, SFGenerator coarse) {
        // A coarse step is 32768 samples, so fine 100 and coarse 2 make 65636. The sums may turn
        // negative; ReadWave checks them before use.
        return generators[fine] + 32768 * SInt64{generators[coarse]};
      };
      header.start += offset(kSF_StartOffset, kSF_StartCoarseOffset);
      header.end += offset(kSF_EndOffset, kSF_EndCoarseOffset);
      header.loopStart += offset(kSF_LoopStartOffset, kSF_LoopStartCoarseOffset);
      header.loopEnd += offset(kSF_LoopEndOffset, kSF_LoopEndCoarseOffset);
      region.waveID = mNextOwnWave++;
      mBank.mOwnSampleHeaders.insert_or_assign(region.waveID, header);
    }

    constexpr UInt8 kHighestKey = 127, kMiddleC = 60;
    const SInt32 recordedKey = header.recordedKey > kHighestKey ? kMiddleC : header.recordedKey;  // 255: no pitch
    SInt32 rootKey = generators[kSF_RootKey];
    // Without a root key the zone takes that of the recording. But key 38 alone with recorded key
    // 60 gets root key 38, so that it plays untransposed.
    if (rootKey <= 0) {
      const bool isSingleKey = region.keyLow == region.keyHigh;
      rootKey = isSingleKey && recordedKey == kMiddleC ? region.keyLow : recordedKey;
    }
    region.sampleInfo.fineTune = header.pitchCorrection + generators[kSF_FineTune];
    SetKeys(region, rootKey, generators[kSF_ScaleTuning], 100 * generators[kSF_CoarseTune]);
    // Loop points count from the start of the wave: start 1000 with a loop from 1500 to 2500 gives
    // 500 and 1000. Otherwise loopLength stays 0.
    if (zone.isLooping && header.loopStart >= header.start && header.loopEnd > header.loopStart) {
      region.sampleInfo.loopStart = static_cast<UInt32>(header.loopStart - header.start);
      region.sampleInfo.loopLength = static_cast<UInt32>(header.loopEnd - header.loopStart);
    }
  }

  /// The root key takes as much of the coarse tuning as whole keys can, whatever cents there are from key to key.
  static void SetKeys(DlsRegion& region, SInt32 rootKey, SInt32 centsPerKey, SInt32 coarseCents) {
    // 255 * 128 * 65536 is 2139095040 and just fits SInt32; 256 would not.
    constexpr SInt32 kMostCentsPerKey = 255;  // that the articulation has room for
    centsPerKey = std::clamp(centsPerKey, 0, kMostCentsPerKey);
    // With 70 cents per key and 300 cents of coarse tuning, 4 keys cover 280: root key 60 becomes
    // 56, and 20 cents go to the fine tuning.
    const SInt32 keys = centsPerKey == 0 ? 0 : std::clamp(coarseCents / centsPerKey, rootKey - 127, rootKey);
    region.sampleInfo.unityNote = rootKey - keys;
    region.sampleInfo.fineTune += coarseCents - keys * centsPerKey;
    region.articulations.SetParameterValue(kSlot_KeyToPitch, centsPerKey * 128 * 65536);
  }

  /// Keys make a stage shorter or longer from middle C on, where a region says it from key 0 on.
  static void ScaleTime(DlsRegion& region, SInt32 centsPerKey, ArticulationSlot time, ArticulationSlot keyToTime) {
    if (centsPerKey == 0) return;
    constexpr SInt32 kMiddleC = 60, kKeys = 128, kOne = 65536, kShortest = -12000, kMinute = 7088;
    constexpr SInt32 kMostCentsPerKey = 255;  // that the articulation has room for
    Articulations& articulations = region.articulations;
    const SInt32 atMiddleC = std::max(articulations.GetParameterValue(time) / kOne, kShortest);
    const SInt32 steepest = std::clamp((kMinute - atMiddleC) / kMiddleC, 0, kMostCentsPerKey);  // no stage is longer
    centsPerKey = std::clamp(centsPerKey, -kMostCentsPerKey, steepest);
    // At 100 cents per key, 0 at middle C becomes 6000 at key 0 and -12800 over 128 keys, which is
    // 0 again at key 60.
    articulations.SetParameterValue(time, (atMiddleC + kMiddleC * centsPerKey) * kOne);
    articulations.SetParameterValue(keyToTime, -kKeys * centsPerKey * kOne);
  }

  void Finish(SFZone& zone) {
    if (mRegions.size() == kMostRegions) Throw(kUnitError_InvalidFile);
    DlsRegion& region = zone.region;
    Articulations& articulations = region.articulations;
    ScaleTime(region, zone.generators[kSF_KeyToEG1Hold], kSlot_EG1Hold, kSlot_KeyToEG1Hold);
    ScaleTime(region, zone.generators[kSF_KeyToEG1Decay], kSlot_EG1Decay, kSlot_KeyToEG1Decay);
    ScaleTime(region, zone.generators[kSF_KeyToEG2Hold], kSlot_EG2Hold, kSlot_KeyToEG2Hold);
    ScaleTime(region, zone.generators[kSF_KeyToEG2Decay], kSlot_EG2Decay, kSlot_KeyToEG2Decay);
    if (!articulations.IsSet(kSlot_FilterCutoff)) {  // of the resonance of an open filter, its lower level is heard
      // Resonance and attenuation have the same unit: 100 centibels are 6553600 or 10 dB, and half
      // of that makes the region 5 dB softer.
      region.sampleInfo.attenuation -= std::max(articulations.GetParameterValue(kSlot_FilterQ), 0) / 2;
      articulations.SetParameterValue(kSlot_FilterQ, 0);
    }
    articulations.SetParameterValue(kSlot_LFOToPitchByWheel, 50 * 65536);
    articulations.SetParameterValue(kSlot_BendToPitch, 12800 * 65536);
    mRegions.push_back(region);
  }

  SFCollection& mBank;
  UInt32 mNextOwnWave;
  std::vector<DlsRegion>& mRegions;
  Effort mEffort;
};

std::unique_ptr<DlsInstrument> SFCollection::ReadPreset(size_t preset) {
  auto instrument = std::make_unique<DlsInstrument>();
  instrument->name = TextOf(mPresets[preset].Bytes(kNameSize));
  RegionBuilder builder(*this, mFirstOwnWave[preset], instrument->regions);
  ForEachInstrument(preset, builder.GetEffort(),
                    [&](UInt16 index, const SFGenerators& generators) { builder.AddInstrument(index, generators); });
  return instrument;
}

std::unique_ptr<DlsInstrument> SFCollection::ReadInstrument(const BankLocale& locale) {
  const auto found = mPresetAt.find(locale);
  return found == mPresetAt.end() ? nullptr : ReadPreset(found->second);
}

std::unique_ptr<DlsWave> SFCollection::ReadWave(UInt32 waveID) {
  SFSampleHeader header;
  if (waveID < SampleHeaders()) {
    header = ReadSampleHeader(waveID);
  } else {
    if (!mOwnSampleHeaders.contains(waveID)) {
      // Finds the last preset that starts at or below the number. With starts of 100, 103, 103 and
      // 110, wave 104 belongs to the third; the second has no waves of its own.
      const auto next = std::ranges::upper_bound(mFirstOwnWave, waveID);
      if (next == mFirstOwnWave.begin()) return nullptr;
      ReadPreset(next - mFirstOwnWave.begin() - 1);
    }
    const auto found = mOwnSampleHeaders.find(waveID);
    if (found == mOwnSampleHeaders.end()) return nullptr;
    header = found->second;
  }

  // Leaves no frames, so a wave with a sample rate is silent rather than invalid.
  if (header.isInROM) header.start = header.end = 0;

  auto wave = std::make_unique<DlsWave>();
  wave->name = header.name;
  wave->sampleRate = header.sampleRate;
  const auto samples = static_cast<SInt64>(mSampleData.size() / sizeof(SInt16));
  // Offsets may have moved the points anywhere. A wave out of bounds is still returned, but
  // without samples, so IsValid() is false.
  if (header.start >= 0 && header.start <= header.end && header.end <= samples) {
    wave->SetSamples(mSampleData.subspan(header.start * sizeof(SInt16), (header.end - header.start) * sizeof(SInt16)),
                     16, 1);
  }
  return wave;
}
