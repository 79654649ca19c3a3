#include "utility/ipc/QueuePropertyMarshallers.h"

#include "Sonorix/AudioConverter.h"

namespace {

constexpr size_t kFarEndVersionInfoSize = 132;
constexpr UInt32 kVoiceProperty_FarEndVersionInfo = 0x8006;

constexpr Marshaller kFormatList = Marshaller::Array(sizeof(AudioFormatListItem));
constexpr Marshaller kRanges = Marshaller::Array(sizeof(AudioValueRange));
constexpr Marshaller kFloat32s = Marshaller::Array(sizeof(Float32));
constexpr Marshaller kPrimeInfo = Marshaller::Single(sizeof(AudioConverterPrimeInfo));
constexpr Marshaller kFarEndVersionInfo = Marshaller::Single(kFarEndVersionInfoSize);
constexpr Marshaller kSInt64 = Marshaller::Single(sizeof(SInt64));

/// Those of codecs, converters and voice I/O.
constexpr MarshallerRow kRows[] = {
    {kStreamDescriptionMarshaller, {FourCC("acid"), FourCC("acod"), FourCC("ifmt"), FourCC("ofmt")}},
    {kChannelLayoutMarshaller, {FourCC("icl "), FourCC("ocl ")}},
    {kPropertyListMarshaller, {FourCC("acps"), FourCC("acs ")}},
    {kStringMarshaller, {FourCC("hwrz"), FourCC("rdsc")}},
    {kBytesMarshaller, {FourCC("cmgc"), FourCC("dmgc"), FourCC("icdp"), FourCC("kuki"), FourCC("ocdp")}},
    {kFormatList, {FourCC("acfl"), FourCC("flst")}},
    {kRanges,
     {FourCC("aebr"), FourCC("aesr"), FourCC("brta"), FourCC("isra"), FourCC("osra"), FourCC("vebr"), FourCC("vesr")}},
    {kFloat32s, {FourCC("ssql")}},
    {kUInt32ArrayMarshaller, {FourCC("aecl"), FourCC("chmp")}},
    {kPrimeInfo, {FourCC("prim")}},
    {kFarEndVersionInfo, {kVoiceProperty_FarEndVersionInfo}},
    {kFloat64Marshaller, {FourCC("ajsr"), FourCC("cisr"), FourCC("cosr"), FourCC("srcp")}},
    {kUInt32Marshaller,
     {FourCC("^qal"), FourCC("acbd"), FourCC("acbf"), FourCC("agid"), FourCC("brat"), FourCC("cdqu"), FourCC("cibs"),
      FourCC("cobs"), FourCC("crfi"), FourCC("dmix"), FourCC("esad"), FourCC("init"), FourCC("mibs"), FourCC("mobs"),
      FourCC("pad0"), FourCC("pakb"), FourCC("pakf"), FourCC("prmm"), FourCC("secx"), FourCC("seql"), FourCC("srci"),
      FourCC("tbuf"), FourCC("ubuf"), FourCC("vbrq"), FourCC("vpk?"), FourCC("xibs"), FourCC("xips"), FourCC("xops")}},
    {kSInt64, {FourCC("qost")}},
};

}  // namespace

const Marshaller* AQGetPropertyMarshaller(UInt32 propertyID) {
  const Marshaller* marshaller = FindMarshaller(kQueuePropertyMarshallers, propertyID);
  return marshaller ? marshaller : FindMarshaller(kRows, propertyID);
}
