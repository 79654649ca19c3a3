/*
 * Checks how an instrument gets its layers, zones and connections and keeps them consistent. Small
 * banks are built in memory, written to a temporary folder and loaded, with values chosen so that
 * each region can be recognized afterwards. Other tests start from Initialize and look at
 * identifiers, the choice of zones, the order of connections and the limits on sample positions.
 * The last one plays on a second thread while the first edits and restores, with the render gate
 * between them.
 */
#include "units/sampler/state/InstrumentState.h"

#include <thread>

#include "../banks/BankFiles.h"
#include "Instrument.h"
#include "support/AudioFiles.h"
#include "support/Files.h"
#include "support/RealTime.h"

namespace {

/// A bank with one instrument. Its regions lie on one key each, and sound as their letters say; a small letter has no
/// wave. The waves have no names, and their first samples tell them apart.
Bytes MakeBank(const std::string& sounds) {
  // The offsets begin with the size of this header, 8, and the number of waves; one offset for
  // each wave follows.
  Bytes regions, waves, offsets = Longs({8, static_cast<SInt64>(sounds.size())});
  for (size_t i = 0; i < sounds.size(); ++i) {
    // The letter's code serves as sustain level, so equal letters make equal sounds: B is 66,
    // which is read back as 0.066.
    const int key = static_cast<int>(i), sustain = std::toupper(sounds[i]);
    const Bytes sound = List("lart", {Chunk("art1", Join({Longs({8, 1}), Words({0, 0, 0x20A, 0}), Longs({sustain})}))});
    const Bytes link = std::isupper(sounds[i]) ? Chunk("wlnk", Longs({0, 1, key})) : Bytes();
    // These numbers come back in the zone as follows: -250 cents as coarse tune -2 and fine tune
    // -50, -655360 as gain -1, and a loop from 10 with length 20 as frames 10 to 29.
    const Bytes sample = Chunk("wsmp", Join({Longs({20}), Words({64, -250}), Longs({-655360, 0, 1, 16, 0, 10, 20})}));
    regions = Join({regions, List("rgn ", {Chunk("rgnh", Words({key, key, 0, 127, 0, 0})), sample, link, sound})});
    // Taken before the wave is appended, so the size so far is the place where this wave will
    // start.
    offsets = Join({offsets, Longs({static_cast<SInt64>(waves.size())})});
    Bytes data;
    for (int frame = 0; frame < 100; ++frame) data = Join({data, Words({(key + 1) * 256, 1})});
    waves = Join({waves, List("wave", {Chunk("fmt ", Join({Words({1, 2}), Longs({22050, 0}), Words({0, 16})})),
                                       Chunk("data", data)})});
  }
  const Bytes instrument = List("ins ", {Chunk("insh", Longs({1, 0, 0})), List("lrgn", {regions})});
  return Form("DLS ", {List("lins", {instrument}), Chunk("ptbl", offsets), List("wvpl", {waves})});
}

TEST(InstrumentState, MakesLayersOfABanksSounds) {
  const TemporaryFolder folder;
  WriteWholeFile(folder / "bank.dls", MakeBank("AABxCDB"));
  const Instrument instrument;
  instrument.Parts().LoadDlsInstrument(URLOf(folder / "bank.dls"), 0x7900, 0);
  std::string layers;
  for (const auto& layer : instrument.Parts().Layers()) {
    for (const auto& zone : layer->Items().zones) {
      // The first sample of region n, counted from 1, is n * 256 in 16 bits, or n / 128 as a
      // float. Times 128 this gives n again, so the first digit names the region as long as there
      // are fewer than ten.
      layers += std::to_string(zone->GetSample()->Frames()[0] * 128).substr(0, 1);
      EXPECT_EQ(zone->GetSample()->Channels(), 2u);
      EXPECT_EQ(zone->gain, -1);
      EXPECT_EQ(zone->coarseTune, -2);
      EXPECT_EQ(zone->fineTune, -50);
      EXPECT_EQ(zone->loopStart, 10u);
      EXPECT_EQ(zone->loopEnd, 29u);
      EXPECT_TRUE(zone->loopEnabled);
    }
    layers += " ";
  }
  // Regions with the same letter share a layer, even when they are apart as 3 and 7 are. Region 4
  // has no wave and makes no zone.
  EXPECT_EQ(layers, "12 37 5 6 ");
  EXPECT_FLOAT_EQ(instrument.Layer(1).Items().envelopes[0]->GetLevel(EnvelopeState::kSustain), 'B' / 1000.0f);

  LayerState* matching[8];
  // Key 2 belongs to the third region, the first B, and so to the second layer. The seven regions
  // end at key 6, so key 7 finds nothing.
  EXPECT_EQ(instrument.Parts().GetMatchingLayers(2, 100, matching), 1u);
  EXPECT_EQ(matching[0], &instrument.Layer(1));
  EXPECT_EQ(instrument.Parts().GetMatchingLayers(7, 100, matching), 0u);
}

TEST(InstrumentState, RefusesMoreLayersThanHaveNumbers) {
  ByteWriter regions;
  // Regions that sound alike would share a layer, so each of the 4097 gets a sustain value of its
  // own. They all use the one wave, which keeps the bank small.
  for (int sustain = 0; sustain <= 4096; ++sustain) {
    const Bytes sound = Chunk("art1", Join({Longs({8, 1}), Words({0, 0, 0x20A, 0}), Longs({sustain})}));
    regions.Bytes(List("rgn ", {Chunk("wlnk", Longs({0, 1, 0})), List("lart", {sound})}));
  }
  const Bytes wave =
      List("wave", {Chunk("fmt ", Join({Words({1, 1}), Longs({22050, 0}), Words({0, 8})})), Chunk("data", Bytes(100))});
  const Bytes instrument = List("ins ", {Chunk("insh", Longs({1, 0, 0})), List("lrgn", {regions.Release()})});
  const TemporaryFolder folder;
  WriteWholeFile(folder / "bank.dls",
                 Form("DLS ", {List("lins", {instrument}), Chunk("ptbl", Longs({8, 1, 0})), List("wvpl", {wave})}));
  const Instrument target;
  EXPECT_THROW(target.Parts().LoadDlsInstrument(URLOf(folder / "bank.dls"), 0x7900, 0), OSStatus);
  // The load fails as a whole; the layers made before the limit was reached must not stay behind.
  EXPECT_TRUE(target.Parts().Layers().empty());
}

TEST(InstrumentState, SavesWhichBankItIsFrom) {
  const TemporaryFolder folder;
  std::filesystem::create_directory(folder / "other");
  WriteWholeFile(folder / "bank.dls", MakeBank("AB"));
  WriteWholeFile(folder / "other/bank.dls", MakeBank("ABC"));
  const Instrument first, other, second;
  // The last argument marks the base as a folder, so that the relative name is looked up inside
  // it.
  const QLRef base = QLRef::Adopt(QLURLCreateWithFilePath(folder.Path().c_str(), true));
  const QLRef relative = QLRef::Adopt(QLURLCreateWithString(HvQLKey("bank.dls"), base));
  first.Parts().LoadDlsInstrument(relative, 0x7900, 0);
  other.Parts().LoadDlsInstrument(URLOf(folder / "other/bank.dls"), 0x7900, 0);
  EXPECT_EQ(other.Parts().Layers().size(), 3u);  // a bank of the same name, but another one
  ASSERT_EQ(second.Restore(first.Save()), 0);
  EXPECT_TRUE(second.Text() == first.Text());
  // The same address means that the restored instrument shares the sample already in memory, and
  // so that the saved preset led back to the same bank file.
  EXPECT_EQ(second.Layer().Items().zones[0]->GetSample()->Frames().data(),
            first.Layer().Items().zones[0]->GetSample()->Frames().data());
}

TEST(InstrumentState, LoadsEverySoundOfARealBank) {
  const Instrument instrument;
  for (const UInt32 bank : {0x7900, 0x7800}) {
    // The first bank is tried with all 128 programs, the second with program 0 alone.
    for (UInt32 program = 0; program < (bank == 0x7900 ? 128 : 1); ++program) {
      instrument.Parts().LoadDlsInstrument(URLOf("/usr/share/sounds/sf2/TimGM6mb.sf2"), bank, program);
      LayerState* layers[8];
      EXPECT_GT(instrument.Parts().GetMatchingLayers(60, 100, layers), 0u) << program;
    }
  }
  const std::string before = instrument.Text();
  // A bank number that the file does not have makes the load throw, and the instrument loaded last
  // has to remain.
  EXPECT_THROW(instrument.Parts().LoadDlsInstrument(URLOf("/usr/share/sounds/sf2/TimGM6mb.sf2"), 0x7955, 0), OSStatus);
  EXPECT_TRUE(instrument.Text() == before);
}

TEST(InstrumentState, InitializesOnce) {
  const Instrument instrument;
  instrument.Parts().Initialize();
  instrument.Parts().Initialize();
  ASSERT_EQ(instrument.Parts().Layers().size(), 1u);
  std::string order;
  for (const auto& connection : instrument.Layer().Items().connections) order += std::to_string(connection->Number());
  // The numbers have one digit each, so the text shows both order and count. A second set of
  // connections would make it longer. The order is not that of the numbers: 7 and 8 come before 6
  // and 5.
  EXPECT_EQ(order, "012347865");
}

TEST(InstrumentState, GivesIdentifiersThatAreFree) {
  const TemporaryFolder folder;
  const Instrument instrument;
  InstrumentState& parts = instrument.Parts();
  const auto add = [&](const std::string& name) {
    OpenFile file = OpenFile::Create(folder / name, kFileType_WAVE, LinearPCM(44100, 1, 16, 12));
    EXPECT_EQ(file.WritePackets(0, 100, NoiseBytes(200)), 0);
    EXPECT_EQ(file.Close(), 0);
    AUSamplerNewElement element = {};
    const QLRef url = URLOf(folder / name);
    // The element takes a plain reference, so url has to live until Set is done.
    element.from.sampleURL = url;
    EXPECT_EQ(Set(parts, kSamplerProperty_AddSample, element), 0);
    // Setting the property fills in the identifier, which was zero before.
    return element.identifier;
  };
  EXPECT_EQ(add("a"), 1u);
  EXPECT_EQ(add("b"), 2u);
  // A file that is already there gives its old identifier again and no second sample.
  EXPECT_EQ(parts.AddSample(URLOf(folder / "a")), 1u);
  EXPECT_EQ(Set(parts, kSamplerProperty_Remove, UInt32{1}), 0);
  // Identifier 1 was just given up but is not used again; the new sample gets the one after 2.
  EXPECT_EQ(add("c"), 3u);
  EXPECT_EQ(Set(parts, kSamplerProperty_Remove, kSampler_DefaultSample), kUnitError_InvalidPropertyValue);

  for (int i = 0; i < 3; ++i) parts.AddLayer();
  parts.RemoveLayer(1);
  EXPECT_EQ(parts.AddLayer().GetElementID(), 3u);
  // In the address, 0x300 is layer 3 shifted up by eight bits. GetLayer goes by that number, while
  // the layer's index is now 2.
  EXPECT_EQ(parts.FindState(0x20000300), parts.GetLayer(3)->Items().envelopes[0].Get());

  const auto info = Get<AUSamplerSampleInfo>(parts, kSamplerProperty_SampleInfo, {kUnitScope_Part, 2});
  // The 100 frames of one channel take 200 bytes in the file but four bytes each as Float32 in
  // memory.
  EXPECT_EQ(info.byteSize, 400u);
  QLRelease(info.url);
  QLRelease(info.name);
}

TEST(LayerState, ChoosesZones) {
  const Instrument instrument;
  instrument.Parts().Initialize();
  LayerState& layer = instrument.Layer();
  ZoneState* const zones[] = {layer.Items().zones[0].Get(), &layer.AddZone(kSampler_DefaultSample),
                              &layer.AddZone(kSampler_DefaultSample)};
  // Gives the index of the zone when exactly one matches, and the negative count when several
  // sound together, so three at once give -3.
  const auto choose = [&] {
    ZoneState* found[8];
    const UInt32 count = layer.GetMatchingZones(60, 100, found);
    return count == 1 ? std::ranges::find(zones, found[0]) - zones : -static_cast<int>(count);
  };
  EXPECT_EQ(choose(), -3);
  layer.Set(layer.zoneSelection, kSamplerZones_InTurn);
  for (const int expected : {0, 1, 2, 0}) EXPECT_EQ(choose(), expected);
  layer.Set(layer.zoneSelection, kSamplerZones_AtRandom);
  int chosen[3] = {};
  for (int i = 0; i < 300; ++i) ++chosen[choose()];
  // An even choice gives about 100 each. The limit of 50 lies some six standard deviations below
  // that, so chance will hardly ever fail the test.
  for (const int count : chosen) EXPECT_GT(count, 50);
  zones[0]->SetEnabled(false);
  zones[1]->Set(zones[1]->keyRange, {61, 127});
  // Zone 0 is off and zone 1 starts at key 61, one above the key played, so even a random choice
  // has just one zone left.
  EXPECT_EQ(choose(), 2);
}

TEST(LayerState, RemovesConnectionsWithTheirEnds) {
  const Instrument instrument;
  instrument.Parts().Initialize();
  LayerState& layer = instrument.Layer();
  const UInt32 lfo = layer.AddLFO().GetElementID();
  // The three connections name the LFO in different places: in the first field, within the
  // destination and in the last field. Removing the LFO has to find it in each.
  const AUSamplerConnectionData needIt[] = {{lfo, kSamplerItem_Oscillator | kSamplerDestination_Pitch, 1, 1, 0, 0, 0},
                                            {1, lfo | kSamplerDestination_Rate, 1, 1, 0, 0, 0},
                                            {1, kSamplerItem_Amplifier | kSamplerDestination_Gain, 1, 1, 0, 0, lfo}};
  const size_t before = layer.Items().connections.size();
  for (const AUSamplerConnectionData& data : needIt) {
    AUSamplerNewElement element = {};
    element.from.connection = &data;
    EXPECT_EQ(Set(layer, kSamplerProperty_AddConnection, element), 0);
  }
  // It was added second but stands first: the LFO's rate has to be set before a connection takes
  // the LFO's output.
  EXPECT_EQ(layer.Items().connections[0]->destination, lfo | kSamplerDestination_Rate);  // before it is used
  EXPECT_EQ(Set(layer, kSamplerProperty_Remove, lfo), 0);
  EXPECT_EQ(layer.Items().connections.size(), before);
  AUSamplerNewElement element = {};
  element.from.connection = &needIt[0];
  // The LFO is gone, so a connection that still names it is refused.
  EXPECT_EQ(Set(layer, kSamplerProperty_AddConnection, element), kUnitError_InvalidPropertyValue);
}

TEST(ZoneState, KeepsPositionsInOrder) {
  const Instrument instrument;
  instrument.Parts().Initialize();
  // A loop includes both ends and keeps at least five frames: from 100 it ends no earlier than
  // 104, and up to 899 it starts no later than 895. While looping, the sample's ends cannot move
  // into the loop; without looping they can. The default sample ends at frame 11999, and its start
  // stays at least one frame before that.
  const struct {
    bool isLooping;
    UInt32 property;
    UInt64 given, taken;
  } cases[] = {
      {true, kSamplerProperty_LoopEnd, 102, 104},           {true, kSamplerProperty_LoopStart, 2000, 895},
      {true, kSamplerProperty_SampleEnd, 500, 899},         {true, kSamplerProperty_SampleStart, 500, 100},
      {false, kSamplerProperty_SampleEnd, 500, 500},        {false, kSamplerProperty_SampleStart, 50000, 11998},
      {true, kSamplerProperty_SampleEnd, ~UInt64{0}, 11999}};
  for (const auto& [isLooping, property, given, taken] : cases) {
    // Each case gets a new zone, so that positions moved in one case do not limit the next.
    ZoneState& zone = instrument.Layer().AddZone(kSampler_DefaultSample);
    Set(zone, kSamplerProperty_LoopStart, UInt64{100});
    Set(zone, kSamplerProperty_LoopEnd, UInt64{899});
    Set(zone, kSamplerProperty_LoopEnabled, UInt32{isLooping});
    EXPECT_EQ(Set(zone, property, given), 0);
    EXPECT_EQ(Get<UInt64>(zone, property), taken) << property;
  }
  ZoneState& silent = instrument.Layer().AddZone(kSampler_Unset);
  EXPECT_FALSE(silent.GetSample());
  EXPECT_EQ(Set(silent, kSamplerProperty_SampleEnd, UInt64{100}), 0);
  // Without a sample there are no frames to point at, so the position stays 0 although the call
  // succeeds.
  EXPECT_EQ(silent.sampleEnd, 0u);
}

TEST(ZoneState, LoopsAsItsSampleUnlessThePresetSaysMore) {
  const Instrument instrument;
  instrument.Parts().Initialize();
  ZoneState& zone = *instrument.Layer().Items().zones[0];
  Set(zone, kSamplerProperty_LoopStart, UInt64{100});
  Set(zone, kSamplerProperty_LoopEnd, UInt64{899});
  const std::string saved = instrument.Text();
  const struct {
    std::vector<std::string> leftOut;
    UInt64 start, end;
  } cases[] = {
      {{"loop start"}, 0, 899}, {{"loop end"}, 100, 11999}, {{"loop enabled", "loop start", "loop end"}, 0, 11999}};
  for (const auto& [leftOut, start, end] : cases) {
    std::string text = saved;
    // The renamed key keeps its value in the preset but is no longer known, which has the same
    // effect as leaving it out.
    for (const std::string& key : leftOut) text.replace(text.find(key), key.size(), "?");
    const QLRef data = QLRef::Adopt(QLDataCreate(text.data(), text.size()));
    ASSERT_EQ(instrument.Restore(QLRef::Adopt(QLPropertyListCreateWithData(data, 0, nullptr))), 0);
    const ZoneState& restored = *instrument.Layer().Items().zones[0];
    // This holds even when the preset no longer says whether to loop, so the answer then comes
    // from the sample.
    EXPECT_TRUE(restored.loopEnabled);
    EXPECT_EQ(restored.loopStart, start);
    EXPECT_EQ(restored.loopEnd, end);
  }
}

/// Plays a zone for a moment, as voices do.
class Voice final : public StateView {
 public:
  explicit Voice(ZoneState& zone) : mZone(zone) { mZone.AddView(*this); }
  ~Voice() { mZone.RemoveView(*this); }
  void Update(UInt32 property) override { mChanged = property; }
  // A voice lasts beyond the pass that started it, and its zone may have left the instrument
  // since. The way up to the global state and the sample must still be there.
  bool IsAlright() const { return mZone.Layer().Instrument().Global().voiceCount == 32 && mZone.GetSample(); }

 private:
  ZoneState& mZone;
  std::atomic<UInt32> mChanged{0};
};

TEST(InstrumentStateThreads, VoicesPlayWhileTheInstrumentChanges) {
  const Instrument instrument;
  instrument.Parts().Initialize();
  const QLRef preset = instrument.Save();
  std::atomic<bool> isOver = false;
  std::thread render([&] {
    // Declared outside the loop, so that a voice lives on into the next pass while the other
    // thread may replace what it plays.
    std::optional<Voice> voice;
    while (!isOver) {
      const RealTime realTime;
      // The arrays below hold bare pointers into the instrument, so they are filled and used
      // within one pass.
      const RenderGate::Pass pass(instrument.gate);
      LayerState* layers[8];
      ZoneState* zones[8];
      if (instrument.Parts().GetMatchingLayers(60, 100, layers) == 0) continue;
      for (const auto& connection : layers[0]->Items().connections) EXPECT_NE(connection->scale, 0);
      voice.reset();  // perhaps the last that holds what it played
      if (layers[0]->GetMatchingZones(60, 100, zones) != 0) voice.emplace(*zones[0]);
      EXPECT_TRUE(!voice || voice->IsAlright());
    }
  });
  for (int i = 0; i < 200; ++i) {
    // Fetched anew in each round, because Restore at the end of the last one may have replaced the
    // layers.
    LayerState& layer = instrument.Layer();
    layer.RemoveItem(layer.AddLFO().GetElementID());
    layer.RemoveItem(layer.AddZone(kSampler_DefaultSample).GetElementID());
    layer.Set(layer.gain, static_cast<Float32>(-i % 10));
    // An ASSERT would leave the function here with the thread still running, and destroying a
    // std::thread that was not joined ends the program.
    EXPECT_EQ(instrument.Restore(preset), 0);
  }
  // Has to come before the join, which would otherwise wait forever.
  isOver = true;
  render.join();
}

}  // namespace
