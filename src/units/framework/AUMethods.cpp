#include "units/framework/AUMethods.h"

#include "units/framework/APComponent.h"
#include "units/framework/AUBase.h"

namespace {

using Block = AudioComponentPlugInInterface*;

AUBase& UnitOf(Block block) { return static_cast<AUBase&>(*static_cast<APBlock*>(block)->object); }

/// Runs a call that may throw.
template <class Body>
OSStatus Call(Block block, Body&& body) {
  return CatchStatus(kMemoryFullError, -1, [&]() -> OSStatus {
    if constexpr (std::is_void_v<decltype(body(UnitOf(block)))>) {
      body(UnitOf(block));
      return kNoError;
    } else {
      return body(UnitOf(block));
    }
  });
}

/// The same for a call that reads or changes more than parameters.
template <class Body>
OSStatus CallInTurn(Block block, Body&& body) {
  AUBase::Changes changes;
  const OSStatus status = Call(block, [&](AUBase& unit) {
    const AUBase::Turn turn(unit, changes);
    return body(unit);
  });
  changes.Tell();
  return status;
}

OSStatus Initialize(Block block) {
  return CallInTurn(block, [](AUBase& unit) { unit.DoInitialize(); });
}

OSStatus Uninitialize(Block block) {
  return CallInTurn(block, [](AUBase& unit) { unit.DoCleanup(); });
}

OSStatus GetPropertyInfo(Block block, UInt32 id, UInt32 scope, UInt32 element, UInt32* outSize, UInt8* outWritable) {
  return CallInTurn(block, [&](AUBase& unit) {
    const auto info = unit.DispatchGetPropertyInfo(id, scope, element);
    if (outSize) *outSize = info.size;
    if (outWritable) *outWritable = info.writable;
  });
}

OSStatus GetProperty(Block block, UInt32 id, UInt32 scope, UInt32 element, void* outData, UInt32* ioSize) {
  if (!ioSize || (outData && *ioSize == 0)) return kParameterError;
  const UInt32 room = *ioSize;
  return CallInTurn(block, [&](AUBase& unit) {
    const UInt32 size = unit.DispatchGetPropertyInfo(id, scope, element).size;
    if (!outData) {
      *ioSize = size;
      return;
    }
    *ioSize = 0;  // should the value fail
    if (room >= size) {
      unit.DispatchGetProperty(id, scope, element, outData, size);
      *ioSize = size;
    } else {
      const auto value = std::make_unique<UInt8[]>(size);
      unit.DispatchGetProperty(id, scope, element, value.get(), size);
      std::memcpy(outData, value.get(), room);
      *ioSize = room;
    }
  });
}

OSStatus SetProperty(Block block, UInt32 id, UInt32 scope, UInt32 element, const void* data, UInt32 size) {
  if (!data != (size == 0)) return kParameterError;
  return CallInTurn(block, [&](AUBase& unit) {
    if (data) {
      unit.DispatchSetProperty(id, scope, element, data, size);
    } else {
      unit.DispatchRemovePropertyValue(id, scope, element);
    }
  });
}

OSStatus AddPropertyListener(Block block, UInt32 id, AudioUnitPropertyListener listener, void* clientData) {
  return Call(block, [&](AUBase& unit) { unit.AddPropertyListener(id, listener, clientData); });
}

OSStatus RemovePropertyListener(Block block, UInt32 id, AudioUnitPropertyListener listener) {
  return Call(block, [&](AUBase& unit) { return unit.RemovePropertyListener(id, listener, std::nullopt); });
}

OSStatus RemovePropertyListenerWithUserData(Block block, UInt32 id, AudioUnitPropertyListener listener,
                                            void* clientData) {
  return Call(block, [&](AUBase& unit) { return unit.RemovePropertyListener(id, listener, clientData); });
}

OSStatus AddRenderNotify(Block block, AURenderCallback procedure, void* clientData) {
  return Call(block, [&](AUBase& unit) { unit.SetRenderNotification(procedure, clientData); });
}

OSStatus RemoveRenderNotify(Block block, AURenderCallback procedure, void* clientData) {
  return Call(block, [&](AUBase& unit) { unit.RemoveRenderNotification(procedure, clientData); });
}

OSStatus GetParameter(Block block, UInt32 id, UInt32 scope, UInt32 element, Float32* outValue) {
  if (!outValue) return kParameterError;
  return Call(block, [&](AUBase& unit) {
    const HvMutex::Locker lock(unit.Lock());
    *outValue = unit.GetParameter(id, scope, element);
  });
}

OSStatus SetParameter(Block block, UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 bufferOffset) {
  return Call(block, [&](AUBase& unit) { unit.SetParameter(id, scope, element, value, bufferOffset); });
}

OSStatus ScheduleParameters(Block block, const AudioUnitParameterEvent* events, UInt32 count) {
  if (!events && count > 0) return kParameterError;
  return Call(block, [&](AUBase& unit) { unit.ScheduleParameter({events, count}); });
}

OSStatus Reset(Block block, UInt32 scope, UInt32 element) {
  return CallInTurn(block, [&](AUBase& unit) { unit.DoReset(scope, element); });
}

OSStatus Render(Block block, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 bus, UInt32 frames,
                AudioBufferList* ioData) {
  if (!timeStamp || !ioData) return kParameterError;
  if (ioActionFlags) return UnitOf(block).DoRender(*ioActionFlags, *timeStamp, bus, frames, *ioData);
  UInt32 noFlags = 0;
  return UnitOf(block).DoRender(noFlags, *timeStamp, bus, frames, *ioData);
}

OSStatus ComplexRender(Block block, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 bus, UInt32 packets,
                       UInt32* outPackets, AudioStreamPacketDescription* outPacketDescriptions, AudioBufferList* ioData,
                       void* outMetadata, UInt32* outMetadataSize) {
  if (!timeStamp || !ioData) return kParameterError;
  UInt32 noFlags = 0;
  return Call(block, [&](AUBase& unit) {
    return unit.DoComplexRender(ioActionFlags ? *ioActionFlags : noFlags, *timeStamp, bus, packets, outPackets,
                                outPacketDescriptions, *ioData, outMetadata, outMetadataSize);
  });
}

OSStatus Process(Block block, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 frames,
                 AudioBufferList* ioData) {
  if (!timeStamp || !ioData) return kParameterError;
  UInt32 noFlags = 0;
  return UnitOf(block).DoProcess(ioActionFlags ? *ioActionFlags : noFlags, *timeStamp, frames, *ioData);
}

OSStatus ProcessMultiple(Block block, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 frames,
                         UInt32 numberInputs, const AudioBufferList** inputs, UInt32 numberOutputs,
                         AudioBufferList** outputs) {
  if (!timeStamp || !inputs || !outputs) return kParameterError;
  UInt32 noFlags = 0;
  return UnitOf(block).DoProcessMultiple(ioActionFlags ? *ioActionFlags : noFlags, *timeStamp, frames,
                                         {inputs, numberInputs}, {outputs, numberOutputs});
}

OSStatus Start(Block block) {
  return CallInTurn(block, [](AUBase& unit) { unit.Start(); });
}

OSStatus Stop(Block block) {
  return CallInTurn(block, [](AUBase& unit) { unit.Stop(); });
}

OSStatus MIDIEvent(Block block, UInt32 status, UInt32 data1, UInt32 data2, UInt32 offset) {
  return Call(block, [&](AUBase& unit) { return unit.MIDIEvent(status, data1, data2, offset); });
}

OSStatus SysEx(Block block, const UInt8* data, UInt32 length) {
  if (!data && length > 0) return kParameterError;
  return Call(block, [&](AUBase& unit) { return unit.SysEx({data, length}); });
}

OSStatus StartNote(Block block, UInt32 instrument, UInt32 group, NoteInstanceID* outNote, UInt32 offset,
                   const MusicDeviceNoteParams* parameters) {
  if (!outNote || !parameters) return kParameterError;
  return Call(block, [&](AUBase& unit) { return unit.StartNote(instrument, group, outNote, offset, *parameters); });
}

OSStatus StopNote(Block block, UInt32 group, NoteInstanceID note, UInt32 offset) {
  return Call(block, [&](AUBase& unit) { return unit.StopNote(group, note, offset); });
}

// What a kind of unit offers beside what all do.
enum Offer { kAlways = 0, kStartAndStop = 1, kComplexRender = 2, kProcess = 4, kProcessMultiple = 8, kMusic = 16 };

struct Row {
  SInt16 selector;
  Offer offer;
  AudioComponentMethod method;
};

/// A method with the arguments of the public function that it serves.
template <auto function, class... Arguments>
AudioComponentMethod Serving(OSStatus (*method)(Block, Arguments...)) {
  static_assert(std::is_same_v<decltype(function), OSStatus (*)(AudioUnit, Arguments...)>);
  return reinterpret_cast<AudioComponentMethod>(method);
}

AudioComponentMethod Find(SInt16 selector, UInt32 offers) {
  static const Row kMethods[] = {
      {kUnitSelector_Initialize, kAlways, Serving<&AudioUnitInitialize>(Initialize)},
      {kUnitSelector_Uninitialize, kAlways, Serving<&AudioUnitUninitialize>(Uninitialize)},
      {kUnitSelector_GetPropertyInfo, kAlways, Serving<&AudioUnitGetPropertyInfo>(GetPropertyInfo)},
      {kUnitSelector_GetProperty, kAlways, Serving<&AudioUnitGetProperty>(GetProperty)},
      {kUnitSelector_SetProperty, kAlways, Serving<&AudioUnitSetProperty>(SetProperty)},
      {kUnitSelector_GetParameter, kAlways, Serving<&AudioUnitGetParameter>(GetParameter)},
      {kUnitSelector_SetParameter, kAlways, Serving<&AudioUnitSetParameter>(SetParameter)},
      {kUnitSelector_Reset, kAlways, Serving<&AudioUnitReset>(Reset)},
      {kUnitSelector_AddPropertyListener, kAlways, Serving<&AudioUnitAddPropertyListener>(AddPropertyListener)},
      {kUnitSelector_RemovePropertyListener, kAlways, reinterpret_cast<AudioComponentMethod>(RemovePropertyListener)},
      {kUnitSelector_Render, kAlways, Serving<&AudioUnitRender>(Render)},
      {kUnitSelector_AddRenderNotify, kAlways, Serving<&AudioUnitAddRenderNotify>(AddRenderNotify)},
      {kUnitSelector_RemoveRenderNotify, kAlways, Serving<&AudioUnitRemoveRenderNotify>(RemoveRenderNotify)},
      {kUnitSelector_ScheduleParameters, kAlways, Serving<&AudioUnitScheduleParameters>(ScheduleParameters)},
      {kUnitSelector_RemovePropertyListenerWithUserData, kAlways,
       Serving<&AudioUnitRemovePropertyListenerWithUserData>(RemovePropertyListenerWithUserData)},
      {kUnitSelector_ComplexRender, kComplexRender, Serving<&AudioUnitComplexRender>(ComplexRender)},
      {kUnitSelector_Process, kProcess, Serving<&AudioUnitProcess>(Process)},
      {kUnitSelector_ProcessMultiple, kProcessMultiple, Serving<&AudioUnitProcessMultiple>(ProcessMultiple)},
      {kUnitSelector_MIDIEvent, kMusic, Serving<&MusicDeviceMIDIEvent>(MIDIEvent)},
      {kUnitSelector_SysEx, kMusic, Serving<&MusicDeviceSysEx>(SysEx)},
      {kUnitSelector_StartNote, kMusic, Serving<&MusicDeviceStartNote>(StartNote)},
      {kUnitSelector_StopNote, kMusic, Serving<&MusicDeviceStopNote>(StopNote)},
      {kUnitSelector_Start, kStartAndStop, Serving<&AudioOutputUnitStart>(Start)},
      {kUnitSelector_Stop, kStartAndStop, Serving<&AudioOutputUnitStop>(Stop)},
  };
  for (const Row& row : kMethods) {
    if (row.selector == selector && (row.offer == kAlways || row.offer & offers)) return row.method;
  }
  return nullptr;
}

}  // namespace

AUBase* AUBase::Find(AudioUnit unit) {
  const auto* const instance = APComponentInstance::FromHandle(unit);
  const bool hasBase = instance->Lookup(kUnitSelector_SetProperty) == ::Find(kUnitSelector_SetProperty, kAlways);
  return hasBase ? &UnitOf(instance->Block()) : nullptr;
}

AudioComponentMethod AUBaseLookup::Lookup(SInt16 selector) { return Find(selector, kAlways); }

AudioComponentMethod AUOutputLookup::Lookup(SInt16 selector) { return Find(selector, kStartAndStop); }

AudioComponentMethod AUComplexOutputLookup::Lookup(SInt16 selector) {
  return Find(selector, kStartAndStop | kComplexRender);
}

AudioComponentMethod AUBaseProcessLookup::Lookup(SInt16 selector) { return Find(selector, kProcess); }

AudioComponentMethod AUBaseProcessMultipleLookup::Lookup(SInt16 selector) {
  return Find(selector, kProcess | kProcessMultiple);
}

AudioComponentMethod AUMusicLookup::Lookup(SInt16 selector) { return Find(selector, kMusic); }
