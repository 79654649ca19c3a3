/*
 * Checks that the state of a whole unit survives being saved and restored, and that bad input
 * leaves it whole. Most tests build an Instrument, change it through numbered properties with Set
 * and Get, and compare presets as text. Restoring is tried with good presets, with presets spoiled
 * in one chosen place and with damaged copies. The last two tests look at single properties: how
 * numbers out of range are taken, and how a parameter mapping becomes a connection of a layer.
 */
#include "units/sampler/state/GlobalState.h"

#include <cmath>

#include "Instrument.h"
#include "support/Damage.h"

namespace {

const std::string kRealBank = "/usr/share/sounds/sf2/TimGM6mb.sf2";

TEST(GlobalState, SavesAllThatCanBeChanged) {
  const Instrument first, second;
  first.Parts().Initialize();
  LayerState& layer = first.Layer();
  ZoneState& zone = *layer.Items().zones.at(0);
  EnvelopeState& envelope = layer.AddEnvelope();
  // A layer's number sits above the lowest eight bits of an element address, so it can be joined
  // with an item and a destination by |.
  const UInt32 layerID = layer.GetElementID() << 8;
  // The rows refer to the common base SamplerState, so one loop can set and read back properties
  // of the unit's parts, layers, filters, envelopes and zones.
  const struct {
    SamplerState& state;
    UInt32 property;
    Float32 number;
  } floats[] = {{first.Parts(), kSamplerProperty_Gain, -3},
                {first.Parts(), kSamplerProperty_Pan, 33},
                {layer, kSamplerProperty_FineTune, 12},
                {layer.Amplifier(), kSamplerProperty_Gain, -6},
                {layer.Filter(), kSamplerProperty_Cutoff, 1000},
                {*layer.Items().lfos[0], kSamplerProperty_Rate, 7},
                {envelope, kSamplerProperty_AttackTime, 0.5f},
                {envelope, kSamplerProperty_SustainLevel, 0.25f},
                {zone, kSamplerProperty_LoopTune, 1}};
  for (const auto& [state, property, number] : floats) {
    EXPECT_EQ(Set(state, property, number), 0) << property;
    EXPECT_EQ(Get<Float32>(state, property), number) << property;
  }
  const struct {
    SamplerState& state;
    UInt32 property;
    UInt32 number;
  } words[] = {{first.Parts(), kSamplerProperty_VoiceCount, 5},
               {layer, kSamplerProperty_ZoneSelection, kSamplerZones_InTurn},
               {layer, kSamplerProperty_SelfExclusive, 0},
               {layer.Filter(), kSamplerProperty_Enabled, 1},
               {envelope, kSamplerProperty_SustainStage, 3},
               {zone, kSamplerProperty_RootKey, 60},  // not the sample's
               {zone, kSamplerProperty_KeyGroup, 7},
               {zone, kSamplerProperty_LoopingMode, kSamplerLooping_UntilRelease}};
  for (const auto& [state, property, number] : words) {
    EXPECT_EQ(Set(state, property, number), 0) << property;
    EXPECT_EQ(Get<UInt32>(state, property), number) << property;
  }
  // This value is not read back here, so the comparison of the two texts is what covers it.
  EXPECT_EQ(Set(zone, kSamplerProperty_KeyRange, AUSamplerRange{10, 200}), 0);
  const struct {
    UInt32 property;
    UInt64 frame;
  } positions[] = {{kSamplerProperty_LoopStart, 5000},
                   {kSamplerProperty_LoopEnd, 6000},
                   {kSamplerProperty_SampleEnd, 7000},
                   {kSamplerProperty_SampleStart, 100}};
  // A zone moves a position that conflicts with the others, and the value read back would then
  // differ. These agree at each step and end as 100, 5000, 6000 and 7000.
  for (const auto& [property, frame] : positions) {
    EXPECT_EQ(Set(zone, property, frame), 0);
    EXPECT_EQ(Get<UInt64>(zone, property), frame);
  }
  first->AddParameterMapping({1003, kSamplerItem_Filter | kSamplerDestination_Cutoff | layerID, -1200, 1200, nullptr});

  ASSERT_EQ(second.Restore(first.Save()), 0);
  // Comparing inside EXPECT_TRUE keeps a failure from printing two whole presets.
  EXPECT_TRUE(second.Text() == first.Text());
  const auto mapping = Get<AUSamplerParameterMapping>(*second.operator->(), kSamplerProperty_ParameterMap, {0, 1003});
  EXPECT_EQ(mapping.maximum, 1200);
  // The name comes back with a reference that the caller has to release.
  QLRelease(mapping.name);

  // What a preset does not say is as it was at first, whatever was played before.
  const Instrument fresh;
  fresh.Parts().Initialize();
  ASSERT_EQ(second.Restore(fresh.Save()), 0);
  EXPECT_TRUE(second.Text() == fresh.Text());
}

TEST(GlobalState, KeepsTheOldInstrumentWhenAPresetIsBad) {
  const Instrument instrument;
  instrument.Parts().LoadDlsInstrument(URLOf(kRealBank), 0x7900, 0);
  const std::string before = instrument.Text();
  // The spoiled presets are made from a second, plain instrument. They differ from the loaded bank
  // instrument, so a preset taken over even in part would show in the text.
  const Instrument other;
  other.Parts().Initialize();
  const std::string good = other.Text();
  std::string tooManyConnections = "<key>Connections</key><array>";
  // This makes 4900 connections, each complete in itself, so that their number is what gets the
  // preset refused.
  for (int id = 100; id < 5000; ++id) {
    tooManyConnections += "<dict><key>ID</key><integer>" + std::to_string(id) +
                          "</integer><key>source</key><integer>1</integer><key>destination</key><integer>0</integer>"
                          "<key>scale</key><real>1</real></dict>";
  }
  const struct {
    const char* text;
    std::string replacement;
    OSStatus status;
  } cases[] = {
      {"<key>AU version</key>\n<real>1", "<key>AU version</key>\n<real>2", kUnitError_InvalidFile},
      {"<key>Stages</key>", "<key>Steps</key>", kUnitError_InvalidPropertyValue},
      {"<key>file-references</key>\n<dict>\n</dict>",
       "<key>file-references</key><dict><key>Sample:3</key><string>/none.wav</string></dict>", -43},
      {"<key>file-references</key>\n<dict>\n</dict>",
       "<key>file-references</key><dict><key>Bank:0</key><string>/none.sf2</string></dict>", -43},
      {"<key>scale</key>", "<key>scales</key>", kUnitError_InvalidPropertyValue},
      {"<key>Connections</key>\n<array>", tooManyConnections, kUnitError_InvalidPropertyValue},
  };
  for (const auto& [text, replacement, status] : cases) {
    std::string bad = good;
    const size_t at = bad.find(text);
    // Without this check a change in how presets are written could leave nothing to replace. The
    // searched texts include line breaks, so they depend on the exact layout.
    ASSERT_NE(at, std::string::npos) << text;
    bad.replace(at, std::string(text).size(), replacement);
    const QLRef data = QLRef::Adopt(QLDataCreate(bad.data(), bad.size()));
    EXPECT_EQ(instrument.Restore(QLRef::Adopt(QLPropertyListCreateWithData(data, 0, nullptr))), status) << replacement;
    // The same instrument serves all cases, so each one also starts from a state that the refused
    // presets before it left alone.
    EXPECT_TRUE(instrument.Text() == before) << replacement;
  }
}

TEST(GlobalState, StandsDamagedPresets) {
  const Instrument instrument;
  instrument.Parts().Initialize();
  const std::string good = instrument.Text();
  ForDamagedCopies({reinterpret_cast<const UInt8*>(good.data()), good.size()}, 400, [&](ByteSpan bytes) {
    const QLRef data = QLRef::Adopt(QLDataCreate(bytes.data(), bytes.size()));
    const QLRef preset = QLRef::Adopt(QLPropertyListCreateWithData(data, 0, nullptr));
    // Damage can leave something that is no property list, or a preset that is still valid, so no
    // status is expected. Saving after a successful restore makes sure that odd values which were
    // accepted can also be written.
    if (preset && instrument.Restore(preset) == kNoError) instrument.Text();
  });
}

TEST(GlobalState, SetsNumbersToTheNearestAllowed) {
  const Instrument instrument;
  GlobalState& state = *instrument.operator->();
  const struct {
    UInt32 property;
    Float32 given, taken;
  } cases[] = {{kSamplerProperty_Gain, 20, 12},
               {kSamplerProperty_Gain, NAN, -96},
               {kSamplerProperty_Pan, -150, -100},
               {kSamplerProperty_FineTune, INFINITY, 99}};
  // Numbers beyond a range go to its nearer end, as gain 20 becomes 12. NaN has no nearer end and
  // becomes the lowest gain, -96.
  for (const auto& [property, given, taken] : cases) {
    EXPECT_EQ(Set(state, property, given), 0);
    EXPECT_EQ(Get<Float32>(state, property), taken) << property;
  }
  EXPECT_EQ(Set(state, kSamplerProperty_VoiceCount, UInt32{0}), 0);
  EXPECT_EQ(Get<UInt32>(state, kSamplerProperty_VoiceCount), 1u);
  EXPECT_EQ(Set(state, kSamplerProperty_Output, kSampler_Unset), 0);
  EXPECT_EQ(Get<UInt32>(state, kSamplerProperty_Output), 0u);
  // A choice has no nearest value, so an unknown mode is refused where a number would be moved
  // into range.
  EXPECT_EQ(Set(state, kSamplerProperty_MIDIMode, UInt32{2}), kUnitError_InvalidPropertyValue);
  // The value is one byte long where the property takes a Float32, and the size alone gets it
  // refused.
  EXPECT_EQ(Set(state, kSamplerProperty_Gain, UInt8{1}), kUnitError_InvalidPropertyValue);
}

TEST(GlobalState, MapsPerformanceParameters) {
  const Instrument instrument;
  instrument.Parts().Initialize();
  LayerState& layer = instrument.Layer();
  const size_t connections = layer.Items().connections.size();
  constexpr UInt32 kGain = kSamplerItem_Amplifier | kSamplerDestination_Gain;
  constexpr UInt32 kPitch = kSamplerItem_Oscillator | kSamplerDestination_Pitch;
  // A range symmetric about zero becomes a bipolar connection, and one with an end at zero a
  // unipolar one. For -96 to 0 the source is inverted and scaled by -96, so its lowest value gives
  // -96 and its highest 0. The range -5 to 10 is neither and is refused.
  const struct {
    UInt32 destination;
    Float32 minimum, maximum;
    OSStatus status;
    Float32 scale;
    bool inverse, bipolar;
  } cases[] = {{kPitch, -12, 12, 0, 12, false, true},
               {kPitch, 12, -12, 0, 12, true, true},  // in place
               {kGain, -96, 0, 0, -96, true, false},  // instead
               {kPitch, -5, 10, kUnitError_InvalidPropertyValue, -96, true, false},
               {kPitch | 0x500, 0, 1, kUnitError_InvalidProperty, -96, true, false}};
  for (const auto& [destination, minimum, maximum, status, scale, inverse, bipolar] : cases) {
    const AUSamplerParameterMapping mapping = {1000, destination, minimum, maximum, nullptr};
    EXPECT_EQ(Set(*instrument.operator->(), kSamplerProperty_AddParameterMap, mapping), status);
    // One parameter has one connection, so a new mapping takes the place of the last. The two
    // refused rows expect the values of the gain row before them, which shows that a failed call
    // changes nothing; their order in the table matters.
    EXPECT_EQ(layer.Items().connections.size(), connections + 1);
    const ConnectionState* const connection = layer.FindConnectionWithSource(1000);
    ASSERT_TRUE(connection);
    EXPECT_EQ(connection->scale, scale);
    EXPECT_EQ(connection->inverse, inverse);
    EXPECT_EQ(connection->bipolar, bipolar);
  }
  EXPECT_EQ(Set(*instrument.operator->(), kSamplerProperty_RemoveParameterMap, UInt32{1000}), 0);
  EXPECT_EQ(layer.Items().connections.size(), connections);
}

}  // namespace
