#include "server/blocks/AUProcessingBlock.h"

#include <algorithm>
#include <cstring>

#include "Quillon/Quillon.h"
#include "server/blocks/ProcessingBlocks.h"

namespace {

using Block = AUProcessingBlockBase;

/// More would only take the server's memory.
constexpr size_t kMostUnits = 256;

/// The entry of a table of functions that calls a member of the block.
template <auto Member>
struct Forward;
template <class... Arguments, OSStatus (Block::*Member)(Arguments...)>
struct Forward<Member> {
  static OSStatus Call(void* block, Arguments... arguments) {
    return CatchStatus(kMemoryFullError, -1, [&] { return (static_cast<Block*>(block)->*Member)(arguments...); });
  }
};

constexpr AUPBMethods gAUPBMethods = {
    0,
    Forward<&Block::CopyProperty>::Call,
    Forward<&Block::SetProperty>::Call,
    Forward<&Block::AUGetPropertyInfo>::Call,
    Forward<&Block::AUGetProperty>::Call,
    Forward<&Block::AUSetProperty>::Call,
    Forward<&Block::AUGetParameter>::Call,
    Forward<&Block::AUSetParameter>::Call,
};

template <class Item>
QLDataRef CreateData(const std::vector<Item>& items) {
  return QLDataCreate(reinterpret_cast<const UInt8*>(items.data()), items.size() * sizeof(Item));
}

void NameChanged(AUPBRef block) {
  const UInt32 property = kAUPBProperty_Name;
  AUPBPropertiesChanged(block, 1, &property);
}

}  // namespace

AUProcessingBlockBase::AUProcessingBlockBase(QLStringRef name)
    : mName(name ? QLRef::Retain(name) : QLRef::Adopt(QLStringCreateWithUTF8(""))) {}

void AUProcessingBlockBase::Register() {
  NameChanged(0);
  ProcessingBlocks& blocks = ProcessingBlocks::Get();
  const HvMutex::Locker lock(blocks.GetMutex());  // requests come when the block knows its number
  mRef = blocks.RegisterBlock(gAUPBMethods, this);
}

void AUProcessingBlockBase::Unregister() {
  ProcessingBlocks& blocks = ProcessingBlocks::Get();
  const HvMutex::Locker lock(blocks.GetMutex());
  const AUPBRef ref = std::exchange(mRef, 0);
  if (ref == 0) return;
  blocks.UnregisterBlock(ref);
  NameChanged(ref);
}

OSStatus AUProcessingBlockBase::CopyProperty(UInt32 propertyID, QLPropertyListRef* outValue) {
  switch (propertyID) {
    case kAUPBProperty_Units: {
      std::vector<AUPBUnit> units;
      for (const Unit& unit : mUnits) {
        units.push_back({unit.kind.type, unit.kind.subtype, unit.kind.manufacturer, unit.number});
      }
      *outValue = CreateData(units);
      return kNoError;
    }
    case kAUPBProperty_AvailableUnits:
      *outValue = CreateData(GetAvailableAUs());
      return kNoError;
    case kAUPBProperty_Name:
      *outValue = QLRetain(mName);
      return kNoError;
    default:
      return kAUPBError_UnknownProperty;
  }
}

OSStatus AUProcessingBlockBase::SetProperty(UInt32 propertyID, QLPropertyListRef value) {
  if (propertyID != kAUPBProperty_Units) return kAUPBError_UnknownProperty;
  const auto data = QLAs<QLDataRef>(value);
  if (!data) return kAUPBError_BadPropertyType;
  std::vector<AUPBUnit> wanted(QLDataGetLength(data) / sizeof(AUPBUnit));
  if (wanted.size() > kMostUnits) return kParameterError;
  if (!wanted.empty()) std::memcpy(wanted.data(), QLDataGetBytePtr(data), wanted.size() * sizeof(AUPBUnit));
  return SetUnits(wanted);
}

/// Units that are wanted in their present order stay; all others go and are made anew.
OSStatus AUProcessingBlockBase::SetUnits(std::span<const AUPBUnit> wanted) {
  const std::vector<Unit> old = mUnits;
  auto next = old.begin();
  size_t index = 0;
  for (const AUPBUnit& each : wanted) {
    const auto known = std::ranges::find(old, each.unit, &Unit::number);
    const AudioUnit instance = known == old.end() ? nullptr : known->instance;
    bool stays = false;
    for (; instance && next != old.end() && !stays; ++next) {
      stays = next->instance == instance;
      if (!stays) RemoveAUAtIndex(index);
    }
    if (!stays) {
      const OSStatus status = InsertAUAtIndex(index, {{each.type, each.subtype, each.manufacturer}, instance});
      if (status != kNoError) return status;
    }
    ++index;
  }
  for (; next != old.end(); ++next) RemoveAUAtIndex(index);
  return kNoError;
}

std::vector<AudioClassDescription> AUProcessingBlockBase::GetAvailableAUs() { Throw(kUnimplementedError); }
OSStatus AUProcessingBlockBase::AUGetPropertyInfo(AudioUnit, UInt32, UInt32, UInt32, UInt32*, UInt8*) {
  return kUnimplementedError;
}
OSStatus AUProcessingBlockBase::AUGetProperty(AudioUnit, UInt32, UInt32, UInt32, void*, UInt32*) {
  return kUnimplementedError;
}
OSStatus AUProcessingBlockBase::AUSetProperty(AudioUnit, UInt32, UInt32, UInt32, const void*, UInt32) {
  return kUnimplementedError;
}
OSStatus AUProcessingBlockBase::AUGetParameter(AudioUnit, UInt32, UInt32, UInt32, Float32*) {
  return kUnimplementedError;
}
OSStatus AUProcessingBlockBase::AUSetParameter(AudioUnit, UInt32, UInt32, UInt32, Float32) {
  return kUnimplementedError;
}

OSStatus AUProcessingBlockBase::InsertAUAtIndex(size_t index, const Unit& unit) {
  ProcessingBlocks& blocks = ProcessingBlocks::Get();
  const HvMutex::Locker lock(blocks.GetMutex());
  if (index > mUnits.size()) return kNoError;
  const auto inserted = mUnits.insert(mUnits.begin() + static_cast<ptrdiff_t>(index), unit);
  inserted->number = blocks.AddUnit(mRef, unit.instance);
  return kNoError;
}

void AUProcessingBlockBase::RemoveAUAtIndex(size_t index) {
  ProcessingBlocks& blocks = ProcessingBlocks::Get();
  const HvMutex::Locker lock(blocks.GetMutex());
  if (index >= mUnits.size()) return;
  blocks.RemoveUnit(mUnits[index].number);
  mUnits.erase(mUnits.begin() + static_cast<ptrdiff_t>(index));
}

std::vector<AudioClassDescription> AUProcessingBlock_AU::GetAvailableAUs() {
  std::vector<AudioClassDescription> kinds;
  const AudioComponentDescription anyEffect = {kComponentType_EffectUnit, 0, 0, 0, 0};
  AudioComponentDescription found;
  for (AudioComponent effect = AudioComponentFindNext(nullptr, &anyEffect);
       effect && AudioComponentGetDescription(effect, &found) == kNoError;
       effect = AudioComponentFindNext(effect, &anyEffect)) {
    kinds.push_back({found.type, found.subtype, found.manufacturer});
  }
  return kinds;
}

OSStatus AUProcessingBlock_AU::AUGetPropertyInfo(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                                 UInt32* outSize, UInt8* outWritable) {
  return AudioUnitGetPropertyInfo(unit, propertyID, scope, element, outSize, outWritable);
}
OSStatus AUProcessingBlock_AU::AUGetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                             void* outData, UInt32* ioSize) {
  return AudioUnitGetProperty(unit, propertyID, scope, element, outData, ioSize);
}
OSStatus AUProcessingBlock_AU::AUSetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element,
                                             const void* data, UInt32 size) {
  return AudioUnitSetProperty(unit, propertyID, scope, element, data, size);
}
OSStatus AUProcessingBlock_AU::AUGetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element,
                                              Float32* outValue) {
  return AudioUnitGetParameter(unit, parameterID, scope, element, outValue);
}
OSStatus AUProcessingBlock_AU::AUSetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element,
                                              Float32 value) {
  return AudioUnitSetParameter(unit, parameterID, scope, element, value, 0);
}

AUProcessingBlock_AU_Instantiating::~AUProcessingBlock_AU_Instantiating() {
  Unregister();
  for (const Unit& unit : Units()) AudioComponentInstanceDispose(unit.instance);
}

OSStatus AUProcessingBlock_AU_Instantiating::InsertAUAtIndex(size_t index, const Unit& unit) {
  const HvMutex::Locker lock(ProcessingBlocks::Get().GetMutex());
  if (index > Units().size()) return kNoError;
  const AudioComponentDescription wanted = {unit.kind.type, unit.kind.subtype, unit.kind.manufacturer, 0, 0};
  const AudioComponent component = AudioComponentFindNext(nullptr, &wanted);
  if (!component) return kAUPBError_NoSuchComponent;
  Unit made = {unit.kind};
  if (const OSStatus status = AudioComponentInstanceNew(component, &made.instance)) return status;
  return AUProcessingBlock_AU::InsertAUAtIndex(index, made);
}

void AUProcessingBlock_AU_Instantiating::RemoveAUAtIndex(size_t index) {
  const HvMutex::Locker lock(ProcessingBlocks::Get().GetMutex());
  if (index >= Units().size()) return;
  const AudioUnit instance = Units()[index].instance;
  AUProcessingBlock_AU::RemoveAUAtIndex(index);
  AudioComponentInstanceDispose(instance);
}

TestAUProcessingBlock::TestAUProcessingBlock()
    : AUProcessingBlock_AU_Instantiating(QLRef::Adopt(QLStringCreateWithUTF8("Test Block"))) {
  Register();
}
