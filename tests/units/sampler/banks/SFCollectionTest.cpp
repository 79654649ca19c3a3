/*
 * Describes SoundFont banks as zones of generators, writes them as file bytes and checks the
 * regions, articulations and waves that SFCollection makes of them. Presets, instruments and
 * samples refer to each other by their index in the vectors of SoundFont. RegionsOf is the usual
 * path: it makes the bank, reads melodic program 0 and returns its regions. Tests that need other
 * programs, waves or several reads make the bytes first and keep them beside the reader.
 */
#include "units/sampler/banks/SFCollection.h"

#include <gtest/gtest.h>

#include "BankFiles.h"
#include "Sonorix/AudioUnit.h"
#include "support/Damage.h"

namespace {

struct Generator {
  int number;
  int amount;
};
using Zone = std::vector<Generator>;
using Zones = std::vector<Zone>;

struct Sample {
  // All four are frames of the common data, the loop too. A loop from 20 to 40 in a sample that
  // starts at 10 thus becomes a region's loop from 10 on with 20 frames.
  SInt64 start, end, loopStart, loopEnd;
  int key = 60;
  int type = 1;
};

Bytes Name(std::string name) {
  // Names have a fixed field of 20 bytes: short ones are filled up with zeros, longer ones are
  // cut.
  name.resize(20);
  return Text(name);
}

// The low end is in the lower byte: RangeOf(36, 60) is 60 * 256 + 36 = 15396.
int RangeOf(int low, int high) { return high << 8 | low; }

/// Builds a bank of presets that all have one bank number.
struct SoundFont {
  // Records hold where their part of the next table begins, and its end is where the following
  // record begins. So an index is taken before Add appends the zones, and each table needs a
  // closing record.
  Bytes Make() const {
    Bytes phdr, pbag, pgen, inst, ibag, igen, shdr;
    int program = 0;
    for (const Zones& zones : presets) {
      phdr = Join({phdr, Name("Preset"), Words({program++, bank, Count(pbag)}), Bytes(12)});
      Add(zones, pbag, pgen);
    }
    for (const Zones& zones : instruments) {
      inst = Join({inst, Name("Instrument"), Words({Count(ibag)})});
      Add(zones, ibag, igen);
    }
    for (const Sample& sample : samples) {
      shdr = Join({shdr, Name("Sample"), Longs({sample.start, sample.end, sample.loopStart, sample.loopEnd, 44100}),
                   Bytes{static_cast<UInt8>(sample.key), 5}, Words({0, sample.type})});
    }
    // These closing records must come before those of pbag and ibag: they hold the number of real
    // bags, which would be one too high afterwards.
    phdr = Join({phdr, Name("EOP"), Words({0, 0, Count(pbag)}), Bytes(12)});
    inst = Join({inst, Name("EOI"), Words({Count(ibag)})});
    pbag = Join({pbag, Words({Count(pgen), 0})});
    ibag = Join({ibag, Words({Count(igen), 0})});
    Bytes data;
    // Frame i has the value i * 256, read as i / 128, so the first value of a wave tells where it
    // starts. The bytes of sm24 would add lower bits; the tests expect the exact 16-bit values and
    // so notice if they are used.
    for (int i = 0; i < 100; ++i) data = Join({data, Words({i * 256})});
    return Form("sfbk", {List("INFO", {Chunk("ifil", Words({2, 4}))}),
                         List("sdta", {Chunk("smpl", data), Chunk("sm24", Bytes(100, 0x55))}),
                         List("pdta", {Chunk("phdr", phdr), Chunk("pbag", pbag), Chunk("pgen", Join({pgen, Bytes(4)})),
                                       Chunk("inst", inst), Chunk("ibag", ibag), Chunk("igen", Join({igen, Bytes(4)})),
                                       Chunk("shdr", Join({shdr, Bytes(46)}))})});
  }

  // Tests fill these members in this order with braces, and what they leave out keeps its default.
  // Programs are numbered by position from 0.
  std::vector<Zones> presets;
  std::vector<Zones> instruments;
  std::vector<Sample> samples = {{10, 50, 20, 40}};
  int bank = 0;

 private:
  // Bags and generators both have 4 bytes per record; the other tables must not be counted with
  // this.
  static SInt64 Count(const Bytes& records) { return static_cast<SInt64>(records.size() / 4); }
  static void Add(const Zones& zones, Bytes& bags, Bytes& generators) {
    for (const Zone& zone : zones) {
      // The bag points to the first generator of its zone, so it must be written before the zone's
      // generators are added. The second word, for modulators, stays 0.
      bags = Join({bags, Words({Count(generators), 0})});
      for (const Generator& generator : zone) {
        generators = Join({generators, Words({generator.number, generator.amount})});
      }
    }
  }
};

std::vector<DlsRegion> RegionsOf(const SoundFont& bank) {
  const Bytes file = bank.Make();
  return SFCollection(file).ReadInstrument({kMelodicBank, 0})->regions;
}

// In a zone the sample or instrument comes last, as the format demands; the helpers in the tests
// therefore append it behind the other generators.
constexpr Generator kTheSample{kSF_Sample, 0};
const Zones kWholeInstrument = {{{kSF_Instrument, 0}}};

TEST(SFCollection, FindsPresetsByTheSamplersBankNumbers) {
  const struct {
    int inFile;
    UInt32 bank;
  } cases[] = {{0, 0x7900}, {128, 0x7800}, {1, 0x7901}, {0x200, 0x7902}};
  // Bank 128 is the one for percussion in SoundFonts and becomes 0x7800. As 0x200 shows, a number
  // in the upper byte moves to the lower one. The two presets are programs 0 and 1, so 2 finds
  // nothing.
  for (const auto& [inFile, bank] : cases) {
    const Bytes file = SoundFont{{kWholeInstrument, kWholeInstrument}, {{{kTheSample}}}, {}, inFile}.Make();
    SFCollection reader(file);
    ASSERT_TRUE(reader.ReadInstrument({bank, 1})) << inFile;
    EXPECT_EQ(reader.ReadInstrument({bank, 1})->name, "Preset");
    EXPECT_FALSE(reader.ReadInstrument({bank, 2}));
  }
}

TEST(SFCollection, TurnsGeneratorsIntoArticulations) {
  const struct {
    Generator generator;
    ArticulationSlot slot;
    SInt32 value;
  } cases[] = {{{37, 480}, kSlot_EG1Sustain, 500},  // half of 96 dB
               {{37, 1000}, kSlot_EG1Sustain, 0},
               {{29, 300}, kSlot_EG2Sustain, 700},
               {{kSF_ScaleTuning, 50}, kSlot_KeyToPitch, 6400 * 65536},
               {{22, 100}, kSlot_LFOFrequency, 6556390},
               {{17, 600}, kSlot_Pan, 500},
               {{17, -500}, kSlot_Pan, -500},
               {{5, -15}, kSlot_LFOToPitch, -98304},
               {{34, -1200}, kSlot_EG1Attack, -1200 * 65536},
               {{8, 9000}, kSlot_FilterCutoff, 9000 * 65536},
               {{8, 9000}, kSlot_VelocityToCutoff, 2400 * 65536}};
  // Sustain and pan are plain tenths of a percent, while cents have 16 fractional bits. Generators
  // 37 and 29 say how far a level falls, so 300 leaves 1000 - 300 = 700. Pan stops at 500, and 50
  // cents per key make 6400 over 128 keys. One tolerance of 1 covers the rounding.
  for (const auto& [generator, slot, value] : cases) {
    const auto regions = RegionsOf({{kWholeInstrument}, {{{generator, kTheSample}}}});
    ASSERT_EQ(regions.size(), 1u);
    EXPECT_NEAR(regions[0].articulations.GetParameterValue(slot), value, 1) << generator.number;
  }
}

TEST(SFCollection, KeysMakeStagesShorterFromMiddleCOn) {
  const struct {
    Generator time, centsPerKey;
    ArticulationSlot slot, slope;
    SInt32 atKey36, atKey60;  // time cents
  } cases[] = {
      {{36, 2447}, {40, 70}, kSlot_EG1Decay, kSlot_KeyToEG1Decay, 4127, 2447},
      {{35, 0}, {39, -40}, kSlot_EG1Hold, kSlot_KeyToEG1Hold, -960, 0},
      {{28, 1200}, {32, 90}, kSlot_EG2Decay, kSlot_KeyToEG2Decay, 3360, 1200},
      {{27, -12000}, {31, 100}, kSlot_EG2Hold, kSlot_KeyToEG2Hold, -9600, -12000},
      {{36, 6386}, {40, 100}, kSlot_EG1Decay, kSlot_KeyToEG1Decay, 6650, 6386}};  // no stage takes over a minute
  // A stage gets longer below key 60 by the cents per key: 2447 + 24 * 70 = 4127 at key 36. In the
  // last case the full slope would give 8786 there; the expected 6650 is 24 * 11 above 6386, a
  // slope that stays below a minute, about 7088 cents, down to key 0.
  for (const auto& [time, centsPerKey, slot, slope, atKey36, atKey60] : cases) {
    // The slope stands before the time in the zone, so the reader cannot count on having the time
    // when it meets the slope.
    const Articulations sound =
        RegionsOf({{kWholeInstrument}, {{{centsPerKey, time, kTheSample}}}}).at(0).articulations;
    const auto timeAt = [&](SInt32 key) {
      // The slot holds the time at key 0, and the slope is the change over 128 keys, both with 16
      // fractional bits.
      return (sound.GetParameterValue(slot) + sound.GetParameterValue(slope) / 128 * key) / 65536;
    };
    EXPECT_EQ(timeAt(36), atKey36) << time.amount;
    EXPECT_EQ(timeAt(60), atKey60) << time.amount;
  }
}

TEST(SFCollection, ResonanceLowersTheLevelOfAnOpenFilter) {
  const auto play = [](Zone zone) {
    // The resonance of 100 is in tenths of a decibel, so 10 dB. Without a cutoff the filter stays
    // open and gets no resonance, and half of the 10 dB is taken from the gain instead.
    zone.insert(zone.end(), {{9, 100}, kTheSample});
    return RegionsOf({{kWholeInstrument}, {{zone}}}).at(0);
  };
  const DlsRegion filtered = play({{kSF_FilterCutoff, 9000}}), open = play({});
  EXPECT_EQ(filtered.articulations.GetParameterValue(kSlot_FilterQ), 10 * 655360);  // the filter does it itself
  EXPECT_EQ(filtered.GetGain(), 0);
  EXPECT_EQ(open.articulations.GetParameterValue(kSlot_FilterQ), 0);
  EXPECT_EQ(open.GetGain(), -5);
}

TEST(SFCollection, CombinesPresetAndInstrument) {
  const auto only = [](const Zone& preset, Zone instrument) {
    Zone zone = preset;
    zone.push_back({kSF_Instrument, 0});
    instrument.push_back(kTheSample);
    return RegionsOf({{{zone}}, {{instrument}}}).at(0);
  };
  // The ranges of both levels are intersected: 36 to 60 and 48 to 72 leave 48 to 60.
  const DlsRegion region = only({{kSF_KeyRange, RangeOf(36, 60)}}, {{kSF_KeyRange, RangeOf(48, 72)}});
  EXPECT_EQ(region.keyLow, 48);
  EXPECT_EQ(region.keyHigh, 60);
  // Attenuations of both levels are added, but count with a factor of 0.4: 40 + 60 tenths of a
  // decibel are 10 dB, of which 4 remain.
  EXPECT_EQ(only({{kSF_Attenuation, 40}}, {{kSF_Attenuation, 60}}).GetGain(), -4);
  const auto cutoff = [](const DlsRegion& region) {
    return region.articulations.GetParameterValue(kSlot_FilterCutoff) / 65536;
  };
  // The preset's value is added to the default of the format: 13500 - 1200 = 12300.
  EXPECT_EQ(cutoff(only({{kSF_FilterCutoff, -1200}}, {})), 12300);
  EXPECT_EQ(cutoff(only({{kSF_FilterCutoff, -1200}}, {{kSF_FilterCutoff, 9000}})), 9000);  // the zone's own value stays
}

TEST(SFCollection, ZonesOutsideThePresetsRangeOnlyKeepTheirWavesNumbers) {
  const auto zone = [](int generator, int low, int high) {
    // A start offset of 1 makes each zone need a wave of its own, apart from the sample itself.
    return Zone{{generator, RangeOf(low, high)}, {kSF_StartOffset, 1}, kTheSample};
  };
  const Zones preset = {{{kSF_KeyRange, RangeOf(0, 60)}, {kSF_VelocityRange, RangeOf(64, 127)}, {kSF_Instrument, 0}}};
  const Zones instrument = {zone(kSF_KeyRange, 61, 127), zone(kSF_KeyRange, 70, 70), zone(kSF_VelocityRange, 0, 63),
                            zone(kSF_KeyRange, 60, 72)};
  const auto regions = RegionsOf({{preset}, {instrument}});
  ASSERT_EQ(regions.size(), 1u);
  EXPECT_EQ(regions[0].keyLow, 60);
  EXPECT_EQ(regions[0].keyHigh, 60);
  // The sample is wave 0 and the zones that are left out still use up 1 to 3. If they did not,
  // ReadWave and the regions would disagree about the numbers.
  EXPECT_EQ(regions[0].waveID, 4u);
}

TEST(SFCollection, FirstZoneWithoutSampleIsForAllOthers) {
  const Zones preset = {{{kSF_Attenuation, 10}}, {{kSF_Instrument, 0}}};
  const Zones instrument = {{{kSF_Attenuation, 90}, {kSF_SampleModes, 1}},
                            {kTheSample},
                            {{kSF_SampleModes, 0}, {kSF_Attenuation, 0}, kTheSample},
                            {{kSF_SampleModes, 3}, kTheSample},
                            {{kSF_FineTune, 1}}};
  const auto regions = RegionsOf({{preset}, {instrument}});
  // Of five instrument zones the first just gives defaults. The last has no sample either, but is
  // not the first, so it becomes a region without a wave.
  ASSERT_EQ(regions.size(), 4u);
  // The defaults of both levels add up: (10 + 90) * 0.4 tenths are 4 dB. The next region sets 0
  // itself, which replaces the 90 and leaves the preset's 10.
  EXPECT_EQ(regions[0].GetGain(), -4);
  EXPECT_EQ(regions[1].GetGain(), -0.4);
  // A region without a loop leaves that of others alone.
  const UInt32 loops[] = {20, 0, 20, 0};
  const UInt32 loopTypes[] = {0, 0, 1, 0};  // the third one ends with the key
  for (size_t i = 0; i < 4; ++i) {
    EXPECT_EQ(regions[i].sampleInfo.loopLength, loops[i]) << i;
    EXPECT_EQ(regions[i].sampleInfo.loopType, loopTypes[i]) << i;
  }
  EXPECT_EQ(regions[0].sampleInfo.loopStart, 10u);
  EXPECT_EQ(regions[3].waveID, kNoWaveID);
}

TEST(SFCollection, ChoosesTheRootKey) {
  const struct {
    int recorded;
    Zone zone;
    int unityNote;
    int fineTune = 5;
  } cases[] = {{62, {}, 62},
               {62, {{kSF_RootKey, 70}, {kSF_CoarseTune, -12}}, 82},
               {255, {}, 60},
               {60, {{kSF_KeyRange, RangeOf(40, 40)}}, 40},
               {61, {{kSF_KeyRange, RangeOf(40, 40)}}, 61},
               // The coarse tuning is in semitones also where the keys are not.
               {62, {{kSF_ScaleTuning, 50}, {kSF_CoarseTune, -12}}, 86},
               {62, {{kSF_ScaleTuning, 20}, {kSF_CoarseTune, -26}}, 127, 5 - 2600 + 65 * 20},
               {62, {{kSF_ScaleTuning, 0}, {kSF_CoarseTune, 7}}, 62, 705}};
  // Coarse tuning moves the root key the other way: 70 + 12 = 82. With 50 cents per key, 12
  // semitones are 24 keys, so 62 becomes 86. At 20 cents it would be 130 keys, but 127 is the
  // limit; 65 keys take 1300 of the 2600 cents, and the fine tuning the rest. With 0 cents per key
  // all of it goes there: 700 + 5.
  for (const auto& [recorded, start, unityNote, fineTune] : cases) {
    Zone zone = start;
    zone.push_back(kTheSample);
    // The recorded key 60 gives way to the only key of a zone's range, while 61 does not; 255
    // stands for no known key and becomes 60.
    const auto regions = RegionsOf({{kWholeInstrument}, {{zone}}, {{0, 10, 0, 0, recorded}}});
    EXPECT_EQ(regions.at(0).sampleInfo.unityNote, unityNote) << recorded;
    EXPECT_EQ(regions.at(0).sampleInfo.fineTune, fineTune);
  }
}

TEST(SFCollection, WavesKeepTheirNumbersWhateverIsReadFirst) {
  const auto from = [](int offset) { return Zone{{kSF_StartOffset, offset}, kTheSample}; };
  const Zones both = {{{kSF_Instrument, 1}}, {{kSF_Instrument, 0}}};
  // The numbers follow the presets in file order: the sample is 0, the zone from 3 in the first
  // preset is 1, and the second preset adds 2 for the zone from 5 and 3 for the zone from 3 once
  // more.
  const Bytes file = SoundFont{{kWholeInstrument, both}, {{{kTheSample}, from(3)}, {from(5)}}}.Make();
  const Float32 expected[] = {10, 13, 15, 13};  // the sample, the first preset's own wave, and two of the second
  for (const UInt32 id : {3, 0, 2, 1}) {
    // A new reader for each number, so that none can profit from what was read before.
    SFCollection reader(file);
    const auto wave = reader.ReadWave(id);
    ASSERT_TRUE(wave && wave->IsValid()) << id;
    EXPECT_EQ(wave->samples[0], expected[id] / 128) << id;
    // The sample ends at 50, so a wave from 13 on has 60 - 13 - 10 = 37 frames.
    EXPECT_EQ(wave->frames, 60 - expected[id] - 10) << id;
    EXPECT_EQ(wave->samples[wave->frames], 0) << id;
  }
  SFCollection reader(file);
  EXPECT_FALSE(reader.ReadWave(4));
  const auto regions = reader.ReadInstrument({kMelodicBank, 1})->regions;
  ASSERT_EQ(regions.size(), 3u);
  EXPECT_EQ(regions[0].waveID, 2u);
  EXPECT_EQ(regions[1].waveID, 0u);
  EXPECT_EQ(regions[2].waveID, 3u);
}

TEST(SFCollection, WavesOutsideTheDataAreNotValid) {
  const Bytes file = SoundFont{{kWholeInstrument},
                               {{{kTheSample}}},
                               {{90, 100, 0, 0}, {90, 101, 0, 0}, {9, 8, 0, 0}, {0, 50, 0, 0, 60, 0x8001}}}
                         .Make();
  // The data has 100 frames: an end of 100 is just allowed, 101 is not, nor is an end before the
  // start. Bit 0x8000 of the type marks a sample in ROM, which is valid but has no frames.
  SFCollection reader(file);
  EXPECT_TRUE(reader.ReadWave(0)->IsValid());
  EXPECT_FALSE(reader.ReadWave(1)->IsValid());
  EXPECT_FALSE(reader.ReadWave(2)->IsValid());
  EXPECT_TRUE(reader.ReadWave(3)->IsValid());
  EXPECT_EQ(reader.ReadWave(3)->frames, 0u);  // it is in the ROM of a sound card
}

/// 300 zones of a preset with 300 zones of an instrument each.
TEST(SFCollection, RefusesPresetsThatExplode) {
  const Zones preset(300, {{kSF_Instrument, 0}}), instrument(300, {kTheSample});
  const Bytes file = SoundFont{{preset}, {instrument}}.Make();
  SFCollection reader(file);
  // These 600 zones would become 90000 regions, so the reader has to give up with an exception
  // instead of building them.
  EXPECT_THROW(reader.ReadInstrument({kMelodicBank, 0}), OSStatus);
}

TEST(SFCollection, SurvivesDamage) {
  const Zones instrument = {{{kSF_SampleModes, 1}}, {kTheSample}, {{kSF_StartOffset, 3}, kTheSample}};
  const Bytes file = SoundFont{{kWholeInstrument, kWholeInstrument}, {instrument, instrument}}.Make();
  ForDamagedCopies(file, 20000, [](ByteSpan damaged) {
    try {
      SFCollection reader(damaged);
      // Those are all waves of the bank: the sample, and the zone from 3 once for each preset.
      for (const UInt32 id : {0, 1, 2}) reader.ReadWave(id);
      reader.ReadInstrument({kMelodicBank, 1});
    } catch (OSStatus) {
    }
  });
}

}  // namespace
