#include "Sonorix/AudioConverter.h"
#include "utility/ipc/Marshaller.h"

namespace {

/// Average and peak of a channel.
constexpr size_t kLevelMeterStateSize = 2 * sizeof(Float32);
constexpr size_t kFarEndVersionInfoSize = 132;
constexpr UInt32 kVoiceProperty_FarEndVersionInfo = 0x8006;

constexpr Marshaller kBytes = Marshaller::Array(1);
constexpr Marshaller kFormatList = Marshaller::Array(sizeof(AudioFormatListItem));
constexpr Marshaller kLevelMeterStates = Marshaller::Array(kLevelMeterStateSize);
constexpr Marshaller kRanges = Marshaller::Array(sizeof(AudioValueRange));
constexpr Marshaller kFloat32s = Marshaller::Array(sizeof(Float32));
constexpr Marshaller kPrimeInfo = Marshaller::Single(sizeof(AudioConverterPrimeInfo));
constexpr Marshaller kRange = Marshaller::Single(sizeof(AudioValueRange));
constexpr Marshaller kFarEndVersionInfo = Marshaller::Single(kFarEndVersionInfoSize);
constexpr Marshaller kSInt64 = Marshaller::Single(sizeof(SInt64));

constexpr MarshallerRow kRows[] = {
    {kStreamDescriptionMarshaller, {FourCC("acid"), FourCC("acod"), FourCC("aqft"), FourCC("ifmt"), FourCC("ofmt")}},
    {kChannelLayoutMarshaller, {FourCC("aqcl"), FourCC("icl "), FourCC("ocl ")}},
    {kPropertyListMarshaller, {FourCC("acps"), FourCC("acs ")}},
    {kStringMarshaller, {FourCC("aqcd"), FourCC("cuid"), FourCC("hwrz"), FourCC("rdsc")}},
    {kBytes,
     {FourCC("acpd"), FourCC("aqmc"), FourCC("cmgc"), FourCC("dmgc"), FourCC("icdp"), FourCC("kuki"), FourCC("ocdp")}},
    {kFormatList, {FourCC("acfl"), FourCC("flst")}},
    {kLevelMeterStates, {FourCC("aqmd"), FourCC("aqmv")}},
    {kRanges,
     {FourCC("aebr"), FourCC("aesr"), FourCC("brta"), FourCC("isra"), FourCC("osra"), FourCC("vebr"), FourCC("vesr")}},
    {kFloat32s, {FourCC("ssql")}},
    {kUInt32ArrayMarshaller, {FourCC("aecl"), FourCC("chmp")}},
    {kPrimeInfo, {FourCC("prim")}},
    {kRange, {FourCC("tcrg")}},
    {kFarEndVersionInfo, {kVoiceProperty_FarEndVersionInfo}},
    {kFloat64Marshaller, {FourCC("ajsr"), FourCC("aqsr"), FourCC("cisr"), FourCC("cosr"), FourCC("srcp")}},
    {kUInt32Marshaller,
     {FourCC("qpid"), FourCC("rpid"), FourCC("^qal"), FourCC("acbd"), FourCC("acbf"), FourCC("agid"), FourCC("aqcp"),
      FourCC("aqdc"), FourCC("aqme"), FourCC("aqrn"), FourCC("brat"), FourCC("cdqu"), FourCC("cibs"), FourCC("cman"),
      FourCC("cobs"), FourCC("crfi"), FourCC("dcbf"), FourCC("dcbl"), FourCC("dmfc"), FourCC("dmix"), FourCC("dvbf"),
      FourCC("esad"), FourCC("init"), FourCC("mibs"), FourCC("mobs"), FourCC("pad0"), FourCC("pakb"), FourCC("pakf"),
      FourCC("prmm"), FourCC("ptmo"), FourCC("q_eq"), FourCC("q_tp"), FourCC("qacq"), FourCC("qcve"), FourCC("qfsd"),
      FourCC("qinm"), FourCC("qmer"), FourCC("qtpa"), FourCC("qtpb"), FourCC("secx"), FourCC("seql"), FourCC("srca"),
      FourCC("srci"), FourCC("srcq"), FourCC("tbuf"), FourCC("ubuf"), FourCC("vbrq"), FourCC("vpk?"), FourCC("xibs"),
      FourCC("xips"), FourCC("xops")}},
    {kSInt64, {FourCC("qost")}},
};

}  // namespace

const Marshaller* AQGetPropertyMarshaller(UInt32 propertyID) { return FindMarshaller(kRows, propertyID); }
