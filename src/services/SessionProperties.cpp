/*
 * Holds the table of a session's properties with the type of their values, the access they allow
 * and, for property lists, the type of the list. Callers look up an identifier together with the
 * access that they need and get a pointer to the constant entry, or null. The entry then tells how
 * many bytes the application's value takes. A helper turns packed integers, as they come in
 * messages, into an array of number objects.
 */
#include "services/SessionProperties.h"

#include "Quillon/Quillon.h"
#include "Sonorix/AudioSession.h"
#include "utility/Status.h"

namespace {

using enum SessionValue;
constexpr auto kReadable = SessionProperty::kReadable, kFull = SessionProperty::kFull, kSet = SessionProperty::kSet,
               kSized = SessionProperty::kSized;
// 2 | 4 is 6: such a property can be set and has a size, but its value cannot be read.
constexpr UInt8 kSetSized = kSet | kSized;

// A lookup ends at the first row with the identifier, so one row must state the whole access of a
// property. The fourth column belongs to property lists; the other types leave it at its default.
constexpr SessionProperty kSessionProperties[] = {
    {kSessionProperty_Category, kUInt32, kFull},
    {kSessionProperty_Mode, kUInt32, kFull},
    {kSessionProperty_MixesWithOthers, kUInt32, kFull},
    {kSessionProperty_DucksOthers, kUInt32, kFull},
    {kSessionProperty_AllowsBluetoothInput, kUInt32, kFull},
    {kSessionProperty_DefaultsToSpeaker, kUInt32, kFull},
    {FourCC("ctrl"), kUInt32, kFull},
    {FourCC("iofs"), kUInt32, kFull},
    {FourCC("styl"), kUInt32, kFull},
    {kSessionProperty_InputIsAvailable, kUInt32, kReadable},
    {kSessionProperty_InputChannels, kUInt32, kReadable},
    {kSessionProperty_OutputChannels, kUInt32, kReadable},
    {kSessionProperty_InputGainIsAvailable, kUInt32, kReadable},
    {kSessionProperty_OthersArePlaying, kUInt32, kReadable},
    {FourCC("chfs"), kUInt32, kReadable},
    {kSessionProperty_OverrideRoute, kUInt32, kSetSized},
    {FourCC("asst"), kUInt32, kSetSized},
    {FourCC("dfcm"), kUInt32, kSetSized},
    {FourCC("play"), kUInt32, kSet},
    {FourCC("uac3"), kUInt32, kSet},
    {kSessionProperty_Interruption, kUInt32, kSized},

    {kSessionProperty_InputGain, kFloat32, kFull},
    {kSessionProperty_PreferredBufferDuration, kFloat32, kFull},
    {FourCC("uvol"), kFloat32, kFull},
    {kSessionProperty_BufferDuration, kFloat32, kReadable},
    {kSessionProperty_OutputVolume, kFloat32, kReadable},
    {kSessionProperty_InputLatency, kFloat32, kReadable},
    {kSessionProperty_OutputLatency, kFloat32, kReadable},

    {kSessionProperty_PreferredSampleRate, kFloat64, kFull},
    {kSessionProperty_SampleRate, kFloat64, kReadable},

    {kSessionProperty_Route, kText, kReadable},

    {FourCC("avic"), kIntegers, kReadable},
    {FourCC("caft"), kIntegers, kReadable},
    {FourCC("enic"), kIntegers, kFull},
    {FourCC("ptov"), kIntegers, kSet},

    {kSessionProperty_RouteDescription, kPropertyList, kReadable, kQLType_Dictionary},
    {kSessionProperty_RouteChange, kPropertyList, kSized, kQLType_Dictionary},
    {kSessionProperty_InputSources, kPropertyList, kReadable, kQLType_Array},
    {kSessionProperty_OutputDestinations, kPropertyList, kReadable, kQLType_Array},
    {kSessionProperty_InputSource, kPropertyList, kFull, kQLType_Number},
    {kSessionProperty_OutputDestination, kPropertyList, kFull, kQLType_Number},
};

}  // namespace

UInt32 SessionProperty::Size() const {
  switch (type) {
    case kUInt32:
      return sizeof(UInt32);
    case kFloat32:
      return sizeof(Float32);
    case kFloat64:
      return sizeof(Float64);
    default:
      // Texts, lists of integers and property lists reach the application as one object reference,
      // whatever the length of their content.
      return sizeof(QLTypeRef);
  }
}

const SessionProperty* FindSessionProperty(UInt32 id, UInt8 access) {
  for (const SessionProperty& property : kSessionProperties) {
    // Every requested bit must be there. A property that is only kSized (4) does not satisfy
    // kReadable (5), because 4 & 5 is 4. The result points into the constant table, so it stays
    // valid and is not to be freed.
    if (property.id == id) return (property.access & access) == access ? &property : nullptr;
  }
  return nullptr;
}

QLRef ArrayOfIntegers(ByteSpan bytes) {
  QLRef array = QLRef::Adopt(QLArrayCreateMutable(&kQLObjectCallbacks));
  // Bytes at the end that do not fill an integer are left out: 10 bytes give two numbers, and no
  // bytes give an empty array.
  for (size_t i = 0; i + sizeof(SInt32) <= bytes.size(); i += sizeof(SInt32)) {
    const auto value = LoadNative<SInt32>(&bytes[i]);
    QLArrayAppendValue(array, QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &value)));
  }
  return array;
}
