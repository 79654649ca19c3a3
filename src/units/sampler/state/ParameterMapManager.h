#pragma once

#include <array>
#include <vector>

#include "platform/runtime/QLRef.h"
#include "units/sampler/voice/ControlSource.h"

/// What a performance parameter stands for: something of one layer's components, within a range.
struct ParameterMap {
  UInt32 destination = 0;  // as connections name theirs
  Float32 minimum = 0;
  Float32 maximum = 0;
};

/// How a host shows a parameter that stands for a destination.
struct MappedPropertyInfo {
  UInt32 destination;  // kSamplerDestination_...
  const char* label;   // what stands behind the component's name
  UInt32 unit;         // kParameterUnit_...
  const char* unitName;
  Float32 minimum;
  Float32 maximum;
  Float32 defaultValue;
};

/// The performance parameters, and what a host has mapped them to. Their values may be read and set on any thread; maps
/// change and are read while the caller has its turn with the unit.
class ParameterMapManager {
 public:
  static constexpr UInt32 kParameters = 8;

  /// False for what is mapped already, or is no performance parameter.
  bool AddMapping(UInt32 parameter, const ParameterMap& map);
  bool RemoveMapping(UInt32 parameter);
  bool SetMappingRange(UInt32 parameter, Float32 minimum, Float32 maximum);
  /// Null when there is none.
  const ParameterMap* GetMap(UInt32 parameter) const;
  /// In ascending order.
  std::vector<UInt32> GetAllMappedParameterIDs() const;

  /// The value goes from 0 to 1 when the parameter is mapped. Null for what is no performance parameter.
  const ControlSource* GetControlSource(UInt32 parameter) const;
  void SetParameter(UInt32 parameter, Float32 value);

  /// Null for a destination that parameters cannot show.
  static const MappedPropertyInfo* GetMappedPropertyInfo(UInt32 destination);
  /// As in "Lyr 1 Flt 0 Cutoff".
  static QLRef CopyName(const MappedPropertyInfo& info, UInt32 destination);

 private:
  struct Entry {
    std::atomic<bool> isMapped{false};
    ControlSource value{0};
    ParameterMap map;
  };
  const Entry* Find(UInt32 parameter) const;
  Entry* Find(UInt32 parameter) { return const_cast<Entry*>(std::as_const(*this).Find(parameter)); }

  std::array<Entry, kParameters> mEntries;
};
