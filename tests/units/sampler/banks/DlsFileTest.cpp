/*
 * Builds small DLS banks in memory and checks what DlsFile reads from them: instruments with
 * regions, waves turned into floats, refusals and damaged bytes. The helpers nest as the format
 * does: Region, Connections and Wave make the parts, Instrument collects regions, and Bank joins
 * instruments and waves with a table of offsets. The numbers they write without a parameter, such
 * as key group 3 or the loop of a wave, are what the tests expect back.
 */
#include "units/sampler/banks/DlsFile.h"

#include <gtest/gtest.h>

#include "BankFiles.h"
#include "Sonorix/AudioUnit.h"
#include "support/Damage.h"

namespace {

// The words of rgnh are the key range, the velocity range, an option and the key group; the last
// number of wlnk is the index of the wave. An empty "more" adds no bytes at all.
Bytes Region(int keyLow, int keyHigh, int wave, const Bytes& more = {}) {
  return List("rgn ",
              {Chunk("rgnh", Words({keyLow, keyHigh, 0, 127, 1, 3})), more, Chunk("wlnk", Longs({0, 1, wave}))});
}

Bytes Connections(std::initializer_list<Bytes> connections) {
  // The 8 is the size of this header itself, and the connections are counted behind it.
  return List("lart", {Chunk("art1", Join({Longs({8, static_cast<SInt64>(connections.size())}), Join(connections)}))});
}
Bytes Connection(int source, int control, int destination, SInt64 scale) {
  return Join({Words({source, control, destination, 0}), Longs({scale})});
}

// ICOP comes before INAM and has 3 bytes, so the reader finds the name only if it steps over the
// padding byte too.
Bytes Instrument(SInt64 bank, int program, const Bytes& regions, const Bytes& more = {}) {
  return List("ins ", {Chunk("insh", Longs({1, bank, program})), List("lrgn", {regions}), more,
                       List("INFO", {Chunk("ICOP", Text("odd")), Chunk("INAM", Text("Flute"))})});
}

// The block size in fmt is 0, so the size of a frame must follow from channels and bits. In wsmp
// stand the unity note 64, the fine tuning -7, a gain of -655360, which is -1 dB, and one loop of
// 2 frames from frame 1 on.
Bytes Wave(int bits, const Bytes& data, int channels = 1) {
  return List("wave",
              {Chunk("fmt ", Join({Words({1, channels}), Longs({22050, 0}), Words({0, bits})})), Chunk("data", data),
               Chunk("wsmp", Join({Longs({20}), Words({64, -7}), Longs({-655360, 0, 1}), Longs({16, 1, 1, 2})}))});
}

Bytes Bank(const Bytes& instruments, std::initializer_list<Bytes> waves) {
  Bytes offsets = Longs({8, static_cast<SInt64>(waves.size())}), pool;
  for (const Bytes& wave : waves) {
    // An offset is the size of the pool before its wave is added, so it counts from the first wave
    // and not from the start of the file. Behind an 8-bit wave of 9 bytes the next offset is 98.
    offsets = Join({offsets, Longs({static_cast<SInt64>(pool.size())})});
    pool = Join({pool, wave});
  }
  return Form("DLS ", {List("lins", {instruments}), Chunk("ptbl", offsets), List("wvpl", {pool})});
}

TEST(DlsFile, FindsInstrumentsByTheSamplersBankNumbers) {
  const struct {
    SInt64 inFile;
    UInt32 bank;
  } cases[] = {{0, 0x7900}, {0x80000000, 0x7800}, {0x0100, 0x7901}, {0x0002, 0x7902}};
  // The top bit marks drums in DLS and leads to 0x7800. Otherwise the number ends up in the low
  // byte behind 0x79, whether it stood in the upper byte, as in 0x0100, or in the lower, as in
  // 0x0002.
  for (const auto& [inFile, bank] : cases) {
    const Bytes file = Bank(Instrument(inFile, 5, Region(0, 127, 0)), {});
    DlsFile reader(file);
    const auto instrument = reader.ReadInstrument({bank, 5});
    ASSERT_TRUE(instrument) << inFile;
    EXPECT_EQ(instrument->name, "Flute");
    EXPECT_FALSE(reader.ReadInstrument({bank, 6}));
  }
}

TEST(DlsFile, RegionsInheritWhatTheyDoNotSay) {
  constexpr int kEG1Release = 0x209, kEG1Sustain = 0x20A;
  // Time cents with 16 fractional bits: 418531152 / 65536 is about 6386, and 2^(6386 / 1200) is
  // about 40 seconds.
  constexpr SInt64 kFortySeconds = 418531152;
  // Sustain is in tenths of a percent, and both ways to write it are read: 500 * 65536 gives 0.5,
  // and the plain 100 below gives 0.1.
  const Bytes own = Connections({Connection(0, 0, kEG1Sustain, 500 * 65536), Connection(1, 0, 4, 99)});
  const Bytes common = Connections({Connection(0, 0, kEG1Sustain, 100), Connection(0, 0, kEG1Release, kFortySeconds)});
  const Bytes file = Bank(Instrument(0, 0, Join({Region(10, 20, 0, own), Region(21, 30, 1)}), common), {});
  const auto instrument = DlsFile(file).ReadInstrument({kMelodicBank, 0});
  ASSERT_EQ(instrument->regions.size(), 2u);
  const DlsRegion &first = instrument->regions[0], &second = instrument->regions[1];
  EXPECT_EQ(first.keyLow, 10);
  EXPECT_EQ(first.keyHigh, 20);
  EXPECT_EQ(first.keyGroup, 3);
  EXPECT_EQ(second.waveID, 1u);
  EXPECT_FLOAT_EQ(first.GetVolumeEnvelopeSpec().sustainLevel, 0.5f);
  EXPECT_FLOAT_EQ(second.GetVolumeEnvelopeSpec().sustainLevel, 0.1f);
  // Inheritance goes by single connection: this region has a list of its own with its own sustain,
  // yet takes the release from the instrument.
  EXPECT_FLOAT_EQ(first.GetVolumeEnvelopeSpec().release, 5);  // "for ever"
  EXPECT_FLOAT_EQ(first.GetVolumeEnvelopeSpec().attack, 0);
  EXPECT_FALSE(first.HasSameArticulations(second));
  EXPECT_EQ(first.articulations.GetParameterValue(kSlot_FilterCutoff), 0x7FFFFFFF);  // off
}

TEST(DlsFile, RegionsPlayWavesAsTheseWantUnlessTheySayMore) {
  // A region's own wsmp replaces that of the wave as a whole. This one has no loop, so the wave's
  // loop of 2 frames and its gain are gone too.
  const Bytes own = Chunk("wsmp", Join({Longs({20}), Words({70, 0}), Longs({0, 0, 0})}));
  const Bytes file =
      Bank(Instrument(0, 0, Join({Region(0, 9, 0), Region(10, 19, 0, own), Region(20, 29, 1)})), {Wave(8, Bytes(9))});
  // The third region names wave 1, which the bank does not have; it still gets read, with unity
  // note 60 and no loop.
  const auto regions = DlsFile(file).ReadInstrument({kMelodicBank, 0})->regions;
  const struct {
    SInt32 unityNote;
    UInt32 loopLength;
    Float64 gain;
  } expected[] = {{64, 2, -1}, {70, 0, 0}, {60, 0, 0}};
  ASSERT_EQ(regions.size(), std::size(expected));
  for (size_t i = 0; i < regions.size(); ++i) {
    EXPECT_EQ(regions[i].sampleInfo.unityNote, expected[i].unityNote) << i;
    EXPECT_EQ(regions[i].sampleInfo.loopLength, expected[i].loopLength) << i;
    EXPECT_EQ(regions[i].GetGain(), expected[i].gain) << i;
  }
}

TEST(DlsFile, LeavesOutRegionsForOtherSynthesizers) {
  // Expressions are in postfix order: 16 pushes the constant behind it, 17 asks for the feature
  // with the 16-byte identifier behind it, and other words work on the stack. The value on top is
  // the left operand, so 0, 2 and 7 mean 2 / 0.
  const auto constant = [](SInt64 value) { return Join({Words({16}), Longs({value})}); };
  const Bytes query = Join({Words({17}), Bytes(16, 1)});
  const struct {
    const char* name;
    Bytes expression;
    size_t regions;
  } cases[] = {{"3 - 2", Join({constant(3), constant(2), Words({5})}), 1},
               {"0", constant(0), 0},
               {"unknown query", query, 0},
               {"not an unknown query", Join({query, Words({15})}), 1},
               {"2 < 3, the last on top", Join({constant(3), constant(2), Words({10})}), 1},
               {"division by 0", Join({constant(0), constant(2), Words({7})}), 0},
               {"division out of range", Join({constant(-1), constant(0x80000000), Words({7})}), 0},
               {"nothing to add", Words({4}), 0},
               {"nothing", {}, 0}};
  // A result of 0 leaves the region out, and so does an expression that cannot be computed. An
  // unknown query counts as 0, which is why its negation keeps the region. Dividing 0x80000000 by
  // -1 has no result in 32 signed bits.
  for (const auto& [name, expression, regions] : cases) {
    const Bytes file = Bank(Instrument(0, 0, Region(0, 127, 0, Chunk("cdl ", expression))), {});
    EXPECT_EQ(DlsFile(file).ReadInstrument({kMelodicBank, 0})->regions.size(), regions) << name;
  }
}

TEST(DlsFile, ReadsWavesOfEveryWidth) {
  // Samples of 8 bits are unsigned with 0x80 as silence, so 0 is -1 and 0xC0 is 0.5. The 32-bit
  // words are the bit patterns of the floats -1 and 0.5, although the format tag says 1 for them
  // as well.
  const Bytes file = Bank({}, {Wave(8, {0x80, 0, 0xC0}), Wave(16, Words({-32768, 16384})),
                               Wave(24, {0, 0, 0x80, 0, 0, 0x40}), Wave(32, Numbers<UInt32>({0xBF800000, 0x3F000000})),
                               Wave(16, Words({-32768, 16384, 0, 0}), 2), Wave(64, Bytes(16)), Wave(16, Bytes(4), 0)});
  DlsFile reader(file);
  const auto eight = reader.ReadWave(0);
  ASSERT_EQ(eight->frames, 3u);
  // The fourth value lies behind the 3 frames: a silent sample follows the data.
  EXPECT_EQ(std::vector(eight->samples.begin(), eight->samples.begin() + 4), (std::vector<Float32>{0, -1, 0.5f, 0}));
  ASSERT_TRUE(eight->sampleInfo);  // behind data of odd length
  EXPECT_EQ(eight->sampleInfo->unityNote, 64);
  EXPECT_EQ(eight->sampleInfo->fineTune, -7);
  EXPECT_EQ(eight->sampleInfo->loopLength, 2u);
  for (const UInt32 id : {1, 2, 3, 4}) {
    const auto wave = reader.ReadWave(id);
    ASSERT_TRUE(wave->IsValid()) << id;
    EXPECT_EQ(wave->frames, 2u) << id;
    EXPECT_EQ(wave->samples[0], -1) << id;
    // In the stereo wave 4 this is the second channel of frame 0, as samples stay interleaved.
    EXPECT_EQ(wave->samples[1], 0.5f) << id;
  }
  // Two kinds of failure differ here: 64 bits or 0 channels give a wave that is not valid, while a
  // number behind the table gives no wave.
  EXPECT_FALSE(reader.ReadWave(5)->IsValid());
  EXPECT_FALSE(reader.ReadWave(6)->IsValid());
  EXPECT_FALSE(reader.ReadWave(7));
}

TEST(DlsFile, RefusesWhatIsNoBank) {
  const auto statusOf = [](const Bytes& file) {
    return CatchStatus(kMemoryFullError, -1, [&] { return DlsFile(file), OSStatus{kNoError}; });
  };
  EXPECT_EQ(statusOf(Form("WAVE", {})), kUnitError_InvalidFile);
  EXPECT_EQ(statusOf(Form("DLS ", {List("lins", {}), List("wvpl", {})})), kUnitError_InvalidFile);
  // A table of 0x40000000 offsets would take 2^32 bytes, which is 0 in 32 bits. The count must be
  // checked without that wrap, and before the other lists are missed.
  EXPECT_EQ(statusOf(Form("DLS ", {Chunk("ptbl", Longs({8, 0x40000000}))})), kEndOfDataError);
}

TEST(DlsFile, SurvivesDamage) {
  const Bytes art = Connections({Connection(0, 0, 0x209, 5)});
  const Bytes file = Bank(Instrument(0, 0, Join({Region(0, 60, 0, art), Region(61, 127, 1)}), art),
                          {Wave(8, Bytes(31)), Wave(24, Bytes(30))});
  ForDamagedCopies(file, 20000, [](ByteSpan damaged) {
    try {
      DlsFile reader(damaged);
      // Each wave has its own catch, so that a broken one does not keep the next one and the
      // instrument from being read. No result is checked; getting through is enough.
      for (const UInt32 id : {0, 1}) CatchStatus(0, -1, [&] { return reader.ReadWave(id), OSStatus{0}; });
      reader.ReadInstrument({kMelodicBank, 0});
    } catch (OSStatus) {
    }
  });
}

}  // namespace
