/*
 * Saves the state of a small unit as a property list, restores it, and checks what comes back,
 * what is refused and what is passed over. Stateful provides two inputs, one output, a parameter
 * in each of two scopes and a render quality. Most tests save a valid state, let Changed replace
 * or remove one entry and hand the copy to Restore. A refused state gives an error, whereas an
 * optional entry of the wrong kind is skipped with status 0.
 */
#include <gmock/gmock.h>

#include "platform/runtime/QLRef.h"
#include "support/Damage.h"
#include "support/Units.h"
#include "units/framework/AUBase.h"
#include "utility/HvQLCollections.h"

using testing::ElementsAre;

namespace {

/// Parameters in two scopes, one of them not counted from 0, and a render quality.
class Stateful : public AUBase {
 public:
  // Two inputs and one output. The row of "gain" names the input scope, so each input has a value
  // of its own, while "mix" is global.
  explicit Stateful(AudioComponentInstance instance) : AUBase(instance, 2, 1) {
    static constexpr AUParameterRow kParameters[] = {
        {0, "mix", kParameterUnit_Percent, 0, 100, 50},
        {SONORIX_4CC("gain"), "gain", kParameterUnit_LinearGain, 0, 1, 1, kParameterFlags_ReadWrite, 0,
         kUnitScope_Input},
    };
    static constexpr AUPropertyRow kProperties[] = {
        AUProperty<&Stateful::GetQuality, &Stateful::SetQuality>(kUnitProperty_RenderQuality)};
    UseParameters(kParameters);
    UseProperties(kProperties);
  }
  // Inputs may grow in number and outputs may not; the test of element names relies on this
  // difference.
  bool BusCountWritable(UInt32 scope) override { return scope == kUnitScope_Input; }

 private:
  UInt32 GetQuality() const { return mQuality; }
  void SetQuality(UInt32 quality) { mQuality = quality; }
  UInt32 mQuality = 64;
};

QLRef String(const char* text) { return QLRef::Adopt(QLStringCreateWithUTF8(text)); }

// The getter hands over a reference, which Adopt takes without retaining once more.
QLRef SaveState(const Unit& unit) { return QLRef::Adopt(unit.Get<QLPropertyListRef>(kUnitProperty_ClassInfo)); }

OSStatus Restore(const Unit& unit, QLPropertyListRef state) { return unit.Set(kUnitProperty_ClassInfo, state); }

/// A copy of a state with one entry changed, or removed for null.
QLRef Changed(const QLRef& state, const char* key, const QLRef& value) {
  const QLRef copy = QLRef::Adopt(QLDictionaryCreateMutableCopy(state));
  if (value) {
    QLDictionarySetValue(copy, HvQLKey(key), value);
  } else {
    QLDictionaryRemoveValue(copy, HvQLKey(key));
  }
  return copy;
}

TEST(UnitState, ComesBackInAnotherInstance) {
  const Unit unit = OpenUnit<Stateful>(), other = OpenUnit<Stateful>();
  ASSERT_EQ(AudioUnitSetParameter(unit, 0, kUnitScope_Global, 0, 0.5f, 0), 0);
  // Only input 1 is changed; input 0 has to come back with its default of 1.
  ASSERT_EQ(AudioUnitSetParameter(unit, SONORIX_4CC("gain"), kUnitScope_Input, 1, 0.25f, 0), 0);
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_RenderQuality, 127), 0);
  const QLRef preset = String("Mine"), bus = String("Voice");
  ASSERT_EQ(unit.Set(kUnitProperty_PresentPreset, AUPreset{-1, preset}), 0);
  ASSERT_EQ(unit.Set(kUnitProperty_ElementName, bus.Get(), kUnitScope_Input, 1), 0);

  const QLRef state = SaveState(unit);
  const auto data = QLAs<QLDataRef>(QLDictionaryGetValue(state, HvQLKey("data")));
  // Five big-endian words: scope 0, element 0, one parameter, ID 0 and its value, where 0x3F000000
  // is 0.5.
  EXPECT_THAT(std::vector(QLDataGetBytePtr(data), QLDataGetBytePtr(data) + 20),
              ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0x3F, 0, 0, 0));

  ASSERT_EQ(Restore(other, state), 0);
  EXPECT_EQ(other.Parameter(0), 0.5f);
  EXPECT_EQ(other.Parameter(SONORIX_4CC("gain"), kUnitScope_Input, 0), 1);
  EXPECT_EQ(other.Parameter(SONORIX_4CC("gain"), kUnitScope_Input, 1), 0.25f);
  EXPECT_EQ(other.Get<UInt32>(kUnitProperty_RenderQuality), 127);
  EXPECT_TRUE(QLEqual(QLRef::Adopt(other.Get<AUPreset>(kUnitProperty_PresentPreset).presetName), preset));
  EXPECT_TRUE(QLEqual(QLRef::Adopt(other.Get<QLStringRef>(kUnitProperty_ElementName, kUnitScope_Input, 1)), bus));
}

TEST(UnitState, ValuesAreNumbers) {
  // Only a value that is not a number is refused. Minus infinity passes, even though it lies below
  // the minimum of 0, because the range is not enforced here.
  constexpr Float32 kNone = std::numeric_limits<Float32>::quiet_NaN(), kMute = -std::numeric_limits<Float32>::infinity();
  const Unit unit = OpenUnit<Stateful>();
  EXPECT_EQ(AudioUnitSetParameter(unit, 0, kUnitScope_Global, 0, kNone, 0), kUnitError_InvalidPropertyValue);
  EXPECT_EQ(unit.Parameter(0), 50);
  EXPECT_EQ(AudioUnitSetParameter(unit, 0, kUnitScope_Global, 0, kMute, 0), 0);
  EXPECT_EQ(unit.Parameter(0), kMute);

  // Only what is none is left out.
  AudioUnitParameterEvent events[2] = {{kUnitScope_Global, 0, 0, kParameterEvent_Immediate, {}},
                                       {kUnitScope_Input, 0, SONORIX_4CC("gain"), kParameterEvent_Immediate, {}}};
  // The first event is left out and the second still applies, and the call as a whole returns 0.
  // The value of "mix" therefore stays at minus infinity.
  events[0].eventValues.immediate = {0, kNone};
  events[1].eventValues.immediate = {0, 0.5f};
  EXPECT_EQ(AudioUnitScheduleParameters(unit, events, 2), 0);
  EXPECT_EQ(unit.Parameter(0), kMute);
  EXPECT_EQ(unit.Parameter(SONORIX_4CC("gain"), kUnitScope_Input), 0.5f);

  // The layout is that of a saved state: scope, element, count, then pairs of ID and value. The
  // first block holds no number and is skipped, but reading must go on to the second, which sets
  // the gain to 0.25.
  ByteWriter data;
  for (const UInt32 word : {UInt32{kUnitScope_Global}, 0u, 1u, 0u, std::bit_cast<UInt32>(kNone)}) data.Be32(word);
  for (const UInt32 word : {UInt32{kUnitScope_Input}, 0u, 1u, SONORIX_4CC("gain")}) data.Be32(word);
  data.Be32(std::bit_cast<UInt32>(0.25f));
  EXPECT_EQ(Restore(unit, Changed(SaveState(unit), "data", QLRef::Adopt(QLDataCreate(data.Data(), data.Size())))), 0);
  EXPECT_EQ(unit.Parameter(0), kMute);
  EXPECT_EQ(unit.Parameter(SONORIX_4CC("gain"), kUnitScope_Input), 0.25f);
}

TEST(UnitState, OfAnotherKindIsRefused) {
  const Unit unit = OpenUnit<Stateful>();
  const QLRef state = SaveState(unit);
  const SInt32 one = 1;
  const QLRef number = QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &one));
  // Version, subtype, manufacturer and part must match, and a missing version is refused like a
  // wrong one. A different type is accepted. Name, data and element names of the wrong kind are
  // ignored, so the rest of the state is still taken.
  const struct {
    const char* key;
    QLRef value;
    OSStatus status;
  } cases[] = {
      {"version", number, kUnitError_InvalidPropertyValue},
      {"version", {}, kUnitError_InvalidPropertyValue},
      {"subtype", number, kUnitError_InvalidPropertyValue},
      {"manufacturer", String("qvrl"), kUnitError_InvalidPropertyValue},
      {"part", number, kUnitError_InvalidPropertyValue},
      {"type", number, 0},
      {"name", number, 0},
      {"data", number, 0},
      {"element-name", number, 0},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(Restore(unit, Changed(state, test.key, test.value)), test.status) << test.key;
  }
  EXPECT_EQ(Restore(unit, nullptr), kUnitError_InvalidPropertyValue);
  EXPECT_EQ(Restore(unit, number), kUnitError_InvalidPropertyValue);
  // Neither the refused states nor the number given as a name have changed the preset's name.
  EXPECT_TRUE(QLEqual(QLRef::Adopt(unit.Get<AUPreset>(kUnitProperty_PresentPreset).presetName), String("Untitled")));
}

TEST(UnitState, ElementNamesCannotAskForTooMuch) {
  const Unit unit = OpenUnit<Stateful>();
  // Builds the nested form of the entry: scope number, then element number, then name. The status
  // is 0 even if no name can be used.
  const auto restoreNames = [&](const char* scope, std::initializer_list<const char*> numbers) {
    HvQLDictionary names, scopes;
    for (const char* number : numbers) names.AddCString(number, "x");
    scopes.AddDictionary(scope, names.Get());
    // The dictionary still belongs to scopes, so the reference is retained and not adopted.
    EXPECT_EQ(Restore(unit, Changed(SaveState(unit), "element-name", QLRef::Retain(scopes.Get()))), 0);
  };
  restoreNames("0", {"1"});
  restoreNames("2", {"1"});  // the unit has one output, whatever a preset says
  // Negative, too large, overflowing, followed by a space, or empty: none of these counts as an
  // element number, so the inputs stay at 2.
  restoreNames("1", {"-1", "4000000000", "65536", "99999999999999999999999999999999999", "3 ", ""});
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_ElementCount, kUnitScope_Global), 1);
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_ElementCount, kUnitScope_Output), 1);
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_ElementCount, kUnitScope_Input), 2);
  // Elements count from 0, so a name for input 4 makes five inputs.
  restoreNames("1", {"4"});
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_ElementCount, kUnitScope_Input), 5);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  // Once the unit is initialized, a name for input 6 adds no inputs and the count stays at 5.
  restoreNames("1", {"6"});
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_ElementCount, kUnitScope_Input), 5);
}

TEST(UnitState, DamagedParametersDoNoHarm) {
  const Unit unit = OpenUnit<Stateful>();
  const QLRef state = SaveState(unit);
  const auto data = QLAs<QLDataRef>(QLDictionaryGetValue(state, HvQLKey("data")));
  ForDamagedCopies({QLDataGetBytePtr(data), QLDataGetLength(data)}, 2000, [&](ByteSpan damaged) {
    // The status is ignored, since damage may leave a state that can still be read. What counts is
    // that the unit survives and takes the intact state afterwards.
    Restore(unit, Changed(state, "data", QLRef::Adopt(QLDataCreate(damaged.data(), damaged.size()))));
  });
  EXPECT_EQ(Restore(unit, state), 0);

  // More parameters than any unit has, for a bus that would take new ones.
  constexpr UInt32 kCount = 200000;
  ByteWriter many;
  for (const UInt32 word : {UInt32{kUnitScope_Input}, 0u, kCount}) many.Be32(word);
  for (UInt32 i = 0; i < kCount; ++i) {
    // The IDs run down from 1000000 to 800001 without a repeat, so none can be taken for a second
    // value of an earlier parameter.
    many.Be32(1000000 - i);
    many.Be32(0);
  }
  EXPECT_EQ(Restore(unit, Changed(state, "data", QLRef::Adopt(QLDataCreate(many.Data(), many.Size())))),
            kUnitError_InvalidParameter);
}

}  // namespace
