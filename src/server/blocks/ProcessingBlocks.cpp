#include "server/blocks/ProcessingBlocks.h"

#include <unistd.h>

#include <algorithm>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLRef.h"
#include "platform/threads/PerProcess.h"
#include "server/blocks/AUProcessingBlock.h"

namespace {

void ServerPropertyChanged(UInt32 propertyID) { AUPBPropertiesChanged(0, 1, &propertyID); }

/// Booleans and numbers. Throws 'pval' for anything else.
bool IsTrue(QLPropertyListRef value) {
  if (QLGetTypeID(value) == kQLType_Boolean) return QLBooleanGetValue(QLAs<QLBooleanRef>(value));
  Float64 number;
  if (!QLNumberGetValue(QLAs<QLNumberRef>(value), kQLNumber_Float64, &number)) Throw(kAUPBError_BadPropertyType);
  return number != 0;
}

}  // namespace

ProcessingBlocks& ProcessingBlocks::Get() { return PerProcess<ProcessingBlocks>(); }

// A later server's units have other numbers.
ProcessingBlocks::ProcessingBlocks() : mLastUnit(static_cast<RemoteAudioUnit>(getpid()) << 12) {}

ProcessingBlocks::~ProcessingBlocks() = default;

AUPBRef ProcessingBlocks::RegisterBlock(const AUPBMethods& methods, void* clientData) {
  AUPBRef block;
  {
    const HvMutex::Locker lock(mLock);
    mBlocks.push_back(std::make_unique<Block>(methods, clientData));
    block = mBlocks.back()->SerialNumber();
  }
  ServerPropertyChanged(kAUPBServerProperty_Blocks);
  return block;
}

OSStatus ProcessingBlocks::UnregisterBlock(AUPBRef block) {
  {
    const HvMutex::Locker lock(mLock);
    if (std::erase_if(mBlocks, [=](const auto& each) { return each->SerialNumber() == block; }) == 0) {
      return kParameterError;
    }
    std::erase_if(mUnits, [=](const auto& entry) { return entry.second.block == block; });
  }
  ServerPropertyChanged(kAUPBServerProperty_Blocks);
  return kNoError;
}

ProcessingBlocks::Block& ProcessingBlocks::FindBlock(AUPBRef block) const {
  const auto found = std::ranges::find(mBlocks, block, &Block::SerialNumber);
  if (found == mBlocks.end()) Throw(kParameterError);
  return **found;
}

RemoteAudioUnit ProcessingBlocks::AddUnit(AUPBRef block, AudioUnit unit) {
  const HvMutex::Locker lock(mLock);
  mUnits[++mLastUnit] = {block, unit, true, false};
  return mLastUnit;
}

void ProcessingBlocks::RemoveUnit(RemoteAudioUnit unit) {
  const HvMutex::Locker lock(mLock);
  mUnits.erase(unit);
}

RemoteAudioUnit ProcessingBlocks::OpenUnit(AUPBRef block, AudioUnit unit) {
  const HvMutex::Locker lock(mLock);
  FindBlock(block);
  auto found = std::ranges::find_if(
      mUnits, [=](const auto& entry) { return entry.second.block == block && entry.second.unit == unit; });
  if (found == mUnits.end()) found = mUnits.insert({++mLastUnit, {block, unit, false, false}}).first;
  found->second.isOpen = true;
  return found->first;
}

void ProcessingBlocks::CloseUnit(AudioUnit unit) {
  const HvMutex::Locker lock(mLock);
  for (auto& [number, entry] : mUnits) {
    if (entry.unit == unit) entry.isOpen = false;
  }
  std::erase_if(mUnits, [](const auto& entry) { return !entry.second.isOpen && !entry.second.isListed; });
}

OSStatus ProcessingBlocks::CopyProperty(AUPBRef block, UInt32 propertyID, QLPropertyListRef* outValue) {
  const HvMutex::Locker lock(mLock);
  if (block != 0) return FindBlock(block).Call<&AUPBMethods::CopyProperty>(propertyID, outValue);
  if (propertyID == kAUPBServerProperty_TestBlock) {
    *outValue = QLRetain(QLBooleanGet(mTestBlock != nullptr));
  } else if (propertyID == kAUPBServerProperty_Blocks) {
    std::vector<AUPBRef> blocks;
    for (const auto& each : mBlocks) blocks.push_back(each->SerialNumber());
    *outValue = QLDataCreate(blocks.data(), blocks.size() * sizeof blocks[0]);
  } else {
    return kAUPBError_UnknownProperty;
  }
  return kNoError;
}

OSStatus ProcessingBlocks::SetProperty(AUPBRef block, UInt32 propertyID, QLPropertyListRef value) {
  const HvMutex::Locker lock(mLock);
  if (block != 0) return FindBlock(block).Call<&AUPBMethods::SetProperty>(propertyID, value);
  if (propertyID != kAUPBServerProperty_TestBlock) return kAUPBError_UnknownProperty;
  const bool exists = IsTrue(value);
  if (exists != (mTestBlock != nullptr)) mTestBlock = exists ? std::make_unique<TestAUProcessingBlock>() : nullptr;
  return kNoError;
}

ProcessingBlocks::UnitAccess::UnitAccess(RemoteAudioUnit number) : mLock(Get().mLock) {
  const ProcessingBlocks& blocks = Get();
  const auto unit = blocks.mUnits.find(number);
  if (unit == blocks.mUnits.end() || !unit->second.isOpen) Throw(kAUPBError_UnknownUnit);
  mBlock = &blocks.FindBlock(unit->second.block);
  mUnit = unit->second.unit;
}
