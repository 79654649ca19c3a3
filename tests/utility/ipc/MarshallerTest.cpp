#include "utility/ipc/Marshaller.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Quillon/Quillon.h"
#include "support/Damage.h"

namespace {

using Bytes = std::vector<UInt8>;

ByteSpan DataBytes(const QLRef& data) { return {QLDataGetBytePtr(data), QLDataGetLength(data)}; }

TEST(Marshaller, CarriesPlainValues) {
  struct Case {
    UInt32 property;
    size_t valueSize;
    size_t dataSize;  // 0: refused
    size_t backSize;
  };
  constexpr Case kCases[] = {
      {FourCC("srcq"), 4, 4, 4},    {FourCC("srcq"), 8, 0, 0},    {FourCC("aqsr"), 8, 8, 8},
      {FourCC("qost"), 8, 8, 8},    {FourCC("aqft"), 40, 40, 40}, {FourCC("aqft"), 44, 0, 0},
      {FourCC("chmp"), 10, 10, 8},  {FourCC("flst"), 90, 90, 88}, {FourCC("brta"), 32, 32, 32},
      {FourCC("kuki"), 13, 13, 13}, {0x8006, 132, 132, 132},      {FourCC("icl "), 32, 32, 32},
      {FourCC("icl "), 50, 32, 32}, {FourCC("icl "), 31, 0, 0},   {FourCC("icl "), 11, 0, 0},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(std::string(HvX4CCString(static_cast<SInt32>(test.property))) + " " + std::to_string(test.valueSize));
    const Marshaller* marshaller = AQGetPropertyMarshaller(test.property);
    ASSERT_TRUE(marshaller);
    Bytes value(test.valueSize, 0);
    if (value.size() > 8) value[8] = 1;  // one channel description in a layout
    QLRef data;
    EXPECT_EQ(marshaller->Serialize(value, data), test.dataSize ? kMarshal_OK : kMarshal_BadValue);
    EXPECT_EQ(QLDataGetLength(data), test.dataSize);
    if (test.dataSize == 0) continue;
    MarshalledValue back;
    EXPECT_EQ(marshaller->Deserialize(DataBytes(data), back), kMarshal_OK);
    EXPECT_EQ(Bytes(back.Bytes().begin(), back.Bytes().end()), Bytes(value.begin(), value.begin() + test.backSize));
  }
  for (const UInt32 unknown : {FourCC("icl!"), FourCC("none"), UInt32{0}}) {
    EXPECT_EQ(AQGetPropertyMarshaller(unknown), nullptr);
  }
}

TEST(Marshaller, CarriesObjects) {
  const UInt16 units[] = {'a', 0xD800, 0};  // any units
  const UInt32 number = 5;
  const QLRef string = QLRef::Adopt(QLStringCreateWithCharacters(units, 3)),
              empty = QLRef::Adopt(QLStringCreateWithUTF8("")),
              list = QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &number));
  struct Case {
    UInt32 property;
    QLTypeRef object;
    size_t dataSize;  // 0: not compared
  };
  for (const Case& test :
       {Case{FourCC("cuid"), string, 10}, Case{FourCC("cuid"), empty, 4}, Case{FourCC("cuid"), nullptr, 4},
        Case{FourCC("acs "), list, 0}, Case{FourCC("acs "), nullptr, 0}}) {
    const Marshaller* marshaller = AQGetPropertyMarshaller(test.property);
    const ByteSpan value(reinterpret_cast<const UInt8*>(&test.object), sizeof test.object);
    QLRef data;
    ASSERT_EQ(marshaller->Serialize(value, data), kMarshal_OK);
    EXPECT_TRUE(test.dataSize == 0 || QLDataGetLength(data) == test.dataSize);
    EXPECT_EQ(marshaller->Serialize(value.first(4), data), kMarshal_BadValue);

    QLTypeRef copied = nullptr;
    {
      MarshalledValue back;
      ASSERT_EQ(marshaller->Deserialize(DataBytes(data), back), kMarshal_OK);
      UInt32 size = 4;
      EXPECT_FALSE(back.CopyTo(&copied, size));
      copied = nullptr;
      size = 100;
      EXPECT_TRUE(back.CopyTo(&copied, size));
      EXPECT_EQ(size, sizeof copied);
    }
    const QLRef owned = QLRef::Adopt(copied);  // outlives the value
    EXPECT_TRUE(QLEqual(owned, test.object));
  }

  QLRef data;
  const QLTypeRef loop = QLRunLoopGetMain();
  const ByteSpan unfit(reinterpret_cast<const UInt8*>(&loop), sizeof loop);
  EXPECT_EQ(AQGetPropertyMarshaller(FourCC("acs "))->Serialize(unfit, data), kMarshal_BadValue);
}

TEST(Marshaller, DamagedDataIsRefusedOrHarmless) {
  const QLRef string = QLRef::Adopt(QLStringCreateWithUTF8("some text"));
  const QLTypeRef object = string;
  const ByteSpan value(reinterpret_cast<const UInt8*>(&object), sizeof object);
  for (const UInt32 property : {FourCC("cuid"), FourCC("acs ")}) {
    const Marshaller* marshaller = AQGetPropertyMarshaller(property);
    QLRef data;
    ASSERT_EQ(marshaller->Serialize(value, data), kMarshal_OK);
    ForDamagedCopies(DataBytes(data), 2000, [&](ByteSpan damaged) {
      MarshalledValue back;
      marshaller->Deserialize(damaged, back);
    });
  }
  const UInt32 tooLong[] = {2, 'a'};
  MarshalledValue back;
  EXPECT_EQ(AQGetPropertyMarshaller(FourCC("cuid"))->Deserialize({reinterpret_cast<const UInt8*>(tooLong), 7}, back),
            kMarshal_BadValue);
}

TEST(Serializer, AlignsFieldsAndStopsAtTheEnd) {
  HvSerializer serializer;
  const UInt16 small = 0x0201;
  const UInt32 middle = 0x06050403;
  const Float64 large = 1.5;
  serializer.write(&small, 2, 2);
  serializer.write(&middle, 4, 4);
  serializer.write(&small, 2, 0);
  serializer.write(&large, 8, 8);
  const ByteSpan data = DataBytes(serializer.GetData());
  ASSERT_EQ(data.size(), 24u);
  EXPECT_EQ(Bytes(data.begin(), data.begin() + 10), (Bytes{1, 2, 0, 0, 3, 4, 5, 6, 1, 2}));

  HvDeserializer reader(data.data(), data.size());
  UInt16 readSmall;
  UInt32 readMiddle;
  Float64 readLarge;
  EXPECT_TRUE(reader.getAndAdvanceReadPtr(2, 2));
  EXPECT_TRUE(reader.read(&readMiddle, 4, 4) && readMiddle == middle);
  EXPECT_TRUE(reader.read(&readSmall, 2, 0) && readSmall == small);
  EXPECT_TRUE(reader.read(&readLarge, 8, 8) && readLarge == large);

  HvDeserializer shortReader(data.data(), 7);
  EXPECT_TRUE(shortReader.read(&readMiddle, 4, 4));
  EXPECT_FALSE(shortReader.read(&readMiddle, 4, 4));
  EXPECT_FALSE(shortReader.read(&readSmall, 1, 0));
}

}  // namespace
