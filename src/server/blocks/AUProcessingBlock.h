#pragma once

#include <span>
#include <vector>

#include "Sonorix/AUProcessingBlock.h"
#include "platform/runtime/QLRef.h"

/// A named chain of units in the media server that applications can look into. A class of which there are objects calls
/// Register first in its constructor's body and Unregister first in its destructor: requests come in between.
class AUProcessingBlockBase {
 public:
  explicit AUProcessingBlockBase(QLStringRef name);
  virtual ~AUProcessingBlockBase() { Unregister(); }
  AUProcessingBlockBase(const AUProcessingBlockBase&) = delete;
  AUProcessingBlockBase& operator=(const AUProcessingBlockBase&) = delete;

  AUPBRef GetRef() const { return mRef; }

  virtual OSStatus CopyProperty(UInt32 propertyID, QLPropertyListRef* outValue);
  virtual OSStatus SetProperty(UInt32 propertyID, QLPropertyListRef value);
  /// The kinds of units that the list can have.
  virtual std::vector<AudioClassDescription> GetAvailableAUs();

  // Requests for a unit that is open to applications.
  virtual OSStatus AUGetPropertyInfo(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element, UInt32* outSize,
                                     UInt8* outWritable);
  virtual OSStatus AUGetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element, void* outData,
                                 UInt32* ioSize);
  virtual OSStatus AUSetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element, const void* data,
                                 UInt32 size);
  virtual OSStatus AUGetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element, Float32* outValue);
  virtual OSStatus AUSetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element, Float32 value);

  struct Unit {
    AudioClassDescription kind;
    AudioUnit instance = nullptr;
    RemoteAudioUnit number = 0;  // for applications
  };
  /// An index behind the end does nothing.
  virtual OSStatus InsertAUAtIndex(size_t index, const Unit& unit);
  virtual void RemoveAUAtIndex(size_t index);

 protected:
  void Register();
  /// No request runs afterwards.
  void Unregister();

  const std::vector<Unit>& Units() const { return mUnits; }

 private:
  OSStatus SetUnits(std::span<const AUPBUnit> wanted);

  QLRef mName;
  AUPBRef mRef = 0;
  std::vector<Unit> mUnits;  // guarded by the lock of ProcessingBlocks
};

/// A block of audio units.
class AUProcessingBlock_AU : public AUProcessingBlockBase {
 public:
  using AUProcessingBlockBase::AUProcessingBlockBase;

  /// All effects.
  std::vector<AudioClassDescription> GetAvailableAUs() override;
  OSStatus AUGetPropertyInfo(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element, UInt32* outSize,
                             UInt8* outWritable) override;
  OSStatus AUGetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element, void* outData,
                         UInt32* ioSize) override;
  OSStatus AUSetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element, const void* data,
                         UInt32 size) override;
  OSStatus AUGetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element, Float32* outValue) override;
  OSStatus AUSetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element, Float32 value) override;
};

/// Makes its units itself, by their kind.
class AUProcessingBlock_AU_Instantiating : public AUProcessingBlock_AU {
 public:
  using AUProcessingBlock_AU::AUProcessingBlock_AU;
  ~AUProcessingBlock_AU_Instantiating() override;

  OSStatus InsertAUAtIndex(size_t index, const Unit& unit) override;
  void RemoveAUAtIndex(size_t index) override;
};

/// The one that applications can ask for, to try things with.
class TestAUProcessingBlock final : public AUProcessingBlock_AU_Instantiating {
 public:
  TestAUProcessingBlock();
  ~TestAUProcessingBlock() override { Unregister(); }
};
