#include "units/processingblocks/AUPropertyMarshallers.h"

#include <gtest/gtest.h>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioUnit.h"
#include "support/Damage.h"

namespace {

ByteSpan DataBytes(const QLRef& data) { return {QLDataGetBytePtr(data), QLDataGetLength(data)}; }

template <class Value>
ByteSpan BytesOf(const Value& value) {
  return {reinterpret_cast<const UInt8*>(&value), sizeof value};
}

TEST(AUPropertyMarshallers, CarryPlainValues) {
  struct Case {
    UInt32 property;
    size_t valueSize;
    size_t backSize;  // 0: refused
  };
  constexpr Case kCases[] = {
      {kUnitProperty_FrequencyResponse, 40, 32}, {kUnitProperty_ChannelConfigurations, 6, 4},
      {kUnitProperty_SampleRate, 8, 8},          {kUnitProperty_SampleRate, 4, 0},
      {kUnitProperty_StreamFormat, 40, 40},      {kUnitProperty_ParameterHistoryInfo, 8, 8},
      {kUnitProperty_FactoryPresets, 4, 0},      {kUnitProperty_PresentPreset, 8, 0},
      {kUnitProperty_ParameterInfo, 84, 0},      {kUnitProperty_ElementName, 4, 0},
  };
  for (const Case& test : kCases) {
    const Marshaller* marshaller = AUPropertyMarshaller(test.property);
    ASSERT_TRUE(marshaller) << test.property;
    const std::vector<UInt8> value(test.valueSize);
    QLRef data;
    EXPECT_EQ(marshaller->Serialize(value, data), test.backSize ? kMarshal_OK : kMarshal_BadValue) << test.property;
    MarshalledValue back;
    if (test.backSize != 0) {
      EXPECT_EQ(marshaller->Deserialize(DataBytes(data), back), kMarshal_OK);
    }
    EXPECT_EQ(back.Bytes().size(), test.backSize) << test.property;
  }
  EXPECT_FALSE(AUPropertyMarshaller(kUnitProperty_Connection));
  EXPECT_FALSE(AUPropertyMarshaller(kUnitProperty_RenderCallback));
}

TEST(AUPropertyMarshallers, CarryPresetsAndParametersWithTheirNames) {
  const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8("Odd"));
  const AUPreset presets[] = {{7, name}, {-1, nullptr}, {8, name}};
  const void* const pointers[] = {&presets[0], &presets[1], &presets[2]};
  const AudioUnitParameterInfo info = {"Cutoff", nullptr, 3, name, kParameterUnit_Hertz, 1, 2, 1.5f, 6};
  for (const size_t count : {3, 0}) {
    const QLRef array = QLRef::Adopt(QLArrayCreate(pointers, count, nullptr));
    const QLArrayRef reference = array;
    const Marshaller& marshaller = *AUPropertyMarshaller(kUnitProperty_FactoryPresets);
    QLRef data;
    ASSERT_EQ(marshaller.Serialize(BytesOf(reference), data), kMarshal_OK);
    QLArrayRef copied = nullptr;
    {
      MarshalledValue back;
      ASSERT_EQ(marshaller.Deserialize(DataBytes(data), back), kMarshal_OK);
      UInt32 size = sizeof copied;
      EXPECT_TRUE(back.CopyTo(&copied, size));
    }
    const QLRef owned = QLRef::Adopt(copied);  // with all presets
    ASSERT_EQ(QLArrayGetCount(copied), count);
    for (size_t i = 0; i < count; ++i) {
      const auto& preset = *static_cast<const AUPreset*>(QLArrayGetValueAtIndex(copied, i));
      EXPECT_EQ(preset.presetNumber, presets[i].presetNumber);
      EXPECT_TRUE(QLEqual(preset.presetName, presets[i].presetName));
    }
    ForDamagedCopies(DataBytes(data), 500, [&](ByteSpan damaged) {
      MarshalledValue back;
      marshaller.Deserialize(damaged, back);
    });
  }

  const Marshaller& marshaller = *AUPropertyMarshaller(kUnitProperty_ParameterInfo);
  QLRef data;
  ASSERT_EQ(marshaller.Serialize(BytesOf(info), data), kMarshal_OK);
  MarshalledValue back;
  ASSERT_EQ(marshaller.Deserialize(DataBytes(data), back), kMarshal_OK);
  AudioUnitParameterInfo copied{};
  ASSERT_EQ(back.Bytes().size(), sizeof copied);
  std::memcpy(&copied, back.Bytes().data(), sizeof copied);
  EXPECT_STREQ(copied.name, info.name);
  EXPECT_EQ(copied.unitName, nullptr);
  EXPECT_EQ(copied.clumpID, info.clumpID);
  EXPECT_TRUE(QLEqual(copied.nameString, name));
  EXPECT_EQ(copied.defaultValue, info.defaultValue);
  EXPECT_EQ(copied.flags, info.flags);
  ForDamagedCopies(DataBytes(data), 500, [&](ByteSpan damaged) {
    MarshalledValue damagedValue;
    marshaller.Deserialize(damaged, damagedValue);
  });
}

}  // namespace
