/*
 * Keeps a fixed set of eight performance parameters and what each of them is mapped to. A
 * parameter's ID less kSamplerParameter_Performance is its place in mEntries. AddMapping takes a
 * free entry, Find gives out only mapped ones, and RemoveMapping frees an entry by its flag alone.
 * Values live apart from the maps, so they can be read and set whether or not the parameter is
 * mapped. The static functions describe a destination to a host.
 */
#include "units/sampler/state/ParameterMapManager.h"

#include <algorithm>
#include <string>

#include "Quillon/Quillon.h"
#include "Sonorix/AUSampler.h"
#include "utility/Status.h"
#include "utility/XLog.h"

namespace {

constexpr const char* kTimeOctaves = "Time Octaves";

// Looked up by destination alone, so the two rows labeled "Delay" are told apart by their codes
// and not by their text.
constexpr MappedPropertyInfo kProperties[] = {
    {kSamplerDestination_Pitch, "Pitch", kParameterUnit_Cents, nullptr, -12800, 12800, 0},
    {kSamplerDestination_Gain, "Volume", kParameterUnit_Decibels, nullptr, -96, 96, 0},
    {kSamplerDestination_Pan, "Stereo Pan", kParameterUnit_Pan, nullptr, -0.5f, 0.5f, 0},
    {kSamplerDestination_SampleStart, "Sample Start Offset", kParameterUnit_Milliseconds, nullptr, -1000, 1000, 0},
    {kSamplerDestination_DelayTime, "Delay", kParameterUnit_Custom, kTimeOctaves, -10, 10, 0},
    {kSamplerDestination_AttackTime, "Attack", kParameterUnit_Custom, kTimeOctaves, -10, 10, 0},
    {kSamplerDestination_HoldTime, "Hold", kParameterUnit_Custom, kTimeOctaves, -10, 10, 0},
    {kSamplerDestination_DecayTime, "Decay", kParameterUnit_Custom, kTimeOctaves, -10, 10, 0},
    {kSamplerDestination_ReleaseTime, "Release", kParameterUnit_Custom, kTimeOctaves, -10, 10, 0},
    {kSamplerDestination_SustainLevel, "Sustain Level", kParameterUnit_Generic, nullptr, 0, 1, 1},
    {kSamplerDestination_Delay, "Delay", kParameterUnit_Custom, kTimeOctaves, -10, 10, 0},
    {kSamplerDestination_Rate, "Rate", kParameterUnit_Octaves, nullptr, -7, 7, 0},
    {kSamplerDestination_Cutoff, "Cutoff", kParameterUnit_Cents, nullptr, -12800, 12800, 0},
    {kSamplerDestination_Resonance, "Resonance", kParameterUnit_Decibels, nullptr, -20, 20, 0},
};

/// Where the range's zero lies.
Float32 StartValue(Float32 minimum, Float32 maximum) {
  // A range that ends at 0, such as -96 to 0, starts at its top with 1, and an empty range of 0 to
  // 0 starts with 0. A symmetric one, such as -100 to 100, starts in the middle with 0.5, and 0 to
  // 10 at the bottom with 0.
  if (maximum == 0) return minimum == 0 ? 0 : 1;
  return maximum == -minimum ? 0.5f : 0;
}

}  // namespace

const ParameterMapManager::Entry* ParameterMapManager::Find(UInt32 parameter) const {
  // Unsigned, so an ID below the first one wraps to a huge index, and the single comparison
  // refuses both sides before the array is touched.
  const UInt32 index = parameter - kSamplerParameter_Performance;
  return index < kParameters && mEntries[index].isMapped ? &mEntries[index] : nullptr;
}

bool ParameterMapManager::AddMapping(UInt32 parameter, const ParameterMap& map) {
  const UInt32 index = parameter - kSamplerParameter_Performance;
  // Does not use Find, which gives null for a free entry and could not tell it from a wrong ID.
  if (index >= kParameters || mEntries[index].isMapped) {
    if (XLog::LogEnabled(3, FourCC("ksmp"))) {
      XLog::Log(3, "ERROR:  ParameterMapManager::AddMapping: Param id %u (0x%x) already exists", parameter, parameter);
    }
    return false;
  }
  Entry& entry = mEntries[index];
  entry.map = map;
  entry.value = StartValue(map.minimum, map.maximum);
  // Set last, so that Find does not give out the entry before its map and value are in place.
  entry.isMapped = true;
  return true;
}

bool ParameterMapManager::RemoveMapping(UInt32 parameter) {
  Entry* const entry = Find(parameter);
  // The map and the value stay behind. AddMapping overwrites both when the entry is used again.
  if (entry) entry->isMapped = false;
  return entry;
}

bool ParameterMapManager::SetMappingRange(UInt32 parameter, Float32 minimum, Float32 maximum) {
  Entry* const entry = Find(parameter);
  if (!entry) return false;
  entry->map.minimum = minimum;
  entry->map.maximum = maximum;
  // A value set under the old range is dropped, and the parameter starts afresh in the new one.
  // The destination remains.
  entry->value = StartValue(minimum, maximum);
  return true;
}

const ParameterMap* ParameterMapManager::GetMap(UInt32 parameter) const {
  const Entry* const entry = Find(parameter);
  // Points into the entry, so a later SetMappingRange shows through it.
  return entry ? &entry->map : nullptr;
}

std::vector<UInt32> ParameterMapManager::GetAllMappedParameterIDs() const {
  std::vector<UInt32> parameters;
  for (UInt32 i = 0; i < kParameters; ++i) {
    if (mEntries[i].isMapped) parameters.push_back(kSamplerParameter_Performance + i);
  }
  return parameters;
}

const ControlSource* ParameterMapManager::GetControlSource(UInt32 parameter) const {
  const UInt32 index = parameter - kSamplerParameter_Performance;
  // Given for unmapped parameters as well. The entries never move, so the pointer stays good
  // through mapping and unmapping for as long as the manager lives.
  return index < kParameters ? &mEntries[index].value : nullptr;
}

void ParameterMapManager::SetParameter(UInt32 parameter, Float32 value) {
  // The ID must be one of the eight, as it is not checked here.
  Entry& entry = mEntries[parameter - kSamplerParameter_Performance];
  // A mapped parameter turns 1.3 into 1, while an unmapped one keeps 1.3.
  entry.value = entry.isMapped ? std::clamp(value, 0.0f, 1.0f) : value;
}

const MappedPropertyInfo* ParameterMapManager::GetMappedPropertyInfo(UInt32 destination) {
  // The mask leaves only what is moved, without kind, layer and number, so one row serves the
  // destination in every layer.
  const auto* const found = std::ranges::find(kProperties, destination & 0x0FF00000, &MappedPropertyInfo::destination);
  return found == std::end(kProperties) ? nullptr : found;
}

QLRef ParameterMapManager::CopyName(const MappedPropertyInfo& info, UInt32 destination) {
  const auto kindName = [](UInt32 kind) {
    switch (kind) {
      case kSamplerItem_LFO:
        return "LFO";
      case kSamplerItem_Envelope:
        return "Env";
      case kSamplerItem_Filter:
        return "Flt";
      default:
        return "";
    }
  };
  // The shift binds before the mask, which gives the layer's twelve bits. Number 1 of the LFOs in
  // layer 2 with the label "Rate" reads "Lyr 2 LFO 1 Rate".
  const std::string name = "Lyr " + std::to_string(destination >> 8 & 0xFFF) + " " +
                           kindName(destination & 0xF0000000) + " " + std::to_string(destination & 0xFF) + " " +
                           info.label;
  // The create call hands over a reference, which Adopt takes without adding another.
  return QLRef::Adopt(QLStringCreateWithUTF8(name.c_str()));
}
