#pragma once

#include <map>
#include <memory>
#include <vector>

#include "Sonorix/AUProcessingBlock.h"
#include "utility/HvMutex.h"
#include "utility/OpaqueObject.h"
#include "utility/Status.h"

class AUProcessingBlockBase;

/// The blocks of this process, and their units as applications name them. One lock guards all of it and is held while a
/// block's functions run; these may come back here.
class ProcessingBlocks {
 public:
  static ProcessingBlocks& Get();
  ProcessingBlocks();
  ~ProcessingBlocks();

  HvMutex& GetMutex() { return mLock; }

  AUPBRef RegisterBlock(const AUPBMethods& methods, void* clientData);
  OSStatus UnregisterBlock(AUPBRef block);

  /// Names a unit that enters a block's list.
  RemoteAudioUnit AddUnit(AUPBRef block, AudioUnit unit);
  /// Before the unit is disposed of: requests do not find it any more.
  void RemoveUnit(RemoteAudioUnit unit);
  /// Lets applications reach a unit. It needs to be in no list.
  RemoteAudioUnit OpenUnit(AUPBRef block, AudioUnit unit);
  void CloseUnit(AudioUnit unit);

  /// Block 0 is the server itself.
  OSStatus CopyProperty(AUPBRef block, UInt32 propertyID, QLPropertyListRef* outValue);
  OSStatus SetProperty(AUPBRef block, UInt32 propertyID, QLPropertyListRef value);

  class UnitAccess;

 private:
  struct Block final : OpaqueObject {
    Block(const AUPBMethods& methods, void* clientData) : methods(methods), clientData(clientData) {}
    void PrintObject(FILE*) override {}

    /// A function that the block does not have gives -4.
    template <auto function, class... Arguments>
    OSStatus Call(Arguments... arguments) const {
      return methods.*function ? (methods.*function)(clientData, arguments...) : kUnimplementedError;
    }

    const AUPBMethods& methods;
    void* const clientData;
  };
  struct Unit {
    AUPBRef block;
    AudioUnit unit;
    bool isListed;
    bool isOpen;
  };

  Block& FindBlock(AUPBRef block) const;

  HvMutex mLock{"ProcessingBlocks.mLock"};
  std::vector<std::unique_ptr<Block>> mBlocks;  // in the order of registration
  std::map<RemoteAudioUnit, Unit> mUnits;
  RemoteAudioUnit mLastUnit;
  std::unique_ptr<AUProcessingBlockBase> mTestBlock;
};

/// A unit for one request. Making it throws '?au?' when applications cannot reach the unit.
class ProcessingBlocks::UnitAccess {
 public:
  explicit UnitAccess(RemoteAudioUnit unit);

  template <auto function, class... Arguments>
  OSStatus Call(Arguments... arguments) const {
    return mBlock->Call<function>(mUnit, arguments...);
  }

 private:
  const HvMutex::Locker mLock;
  const Block* mBlock;
  AudioUnit mUnit;
};
