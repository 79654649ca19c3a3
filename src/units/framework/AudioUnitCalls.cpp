/*
 * Forwards the public unit functions to the instance behind the handle, one selector for each
 * function. Control passes from the function into Call, which refuses a null handle, and from
 * there into CallUnit with the selector fixed at compile time. The output and music device
 * functions take the same way as the general ones, and the kind of the unit is not checked here.
 * Nothing is locked or kept, so calls from several threads first meet inside the instance.
 */
#include "Sonorix/AudioUnit.h"

#include "units/framework/APComponent.h"

namespace {

template <AudioUnitSelector selector, class... Arguments>
OSStatus Call(AudioUnit unit, Arguments... arguments) {
  // Null ends here with kParameterError before any argument is looked at, so outputs and in-out
  // sizes keep the caller's values.
  if (!unit) return kParameterError;
  return APComponentInstance::FromHandle(unit)->CallUnit<selector>(arguments...);
}

}  // namespace

OSStatus AudioUnitInitialize(AudioUnit unit) { return Call<kUnitSelector_Initialize>(unit); }

OSStatus AudioUnitUninitialize(AudioUnit unit) { return Call<kUnitSelector_Uninitialize>(unit); }

// Both outputs go on as given, null included.
OSStatus AudioUnitGetPropertyInfo(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element, UInt32* outSize,
                                  UInt8* outWritable) {
  return Call<kUnitSelector_GetPropertyInfo>(unit, propertyID, scope, element, outSize, outWritable);
}

// The data comes before its size, the reverse of AudioCodecGetProperty, so arguments can't be
// carried over from one to the other in the same order.
OSStatus AudioUnitGetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element, void* outData,
                              UInt32* ioSize) {
  return Call<kUnitSelector_GetProperty>(unit, propertyID, scope, element, outData, ioSize);
}

// The size goes by value, unlike in the getter, so the unit can't report back how much it used.
OSStatus AudioUnitSetProperty(AudioUnit unit, UInt32 propertyID, UInt32 scope, UInt32 element, const void* data,
                              UInt32 size) {
  return Call<kUnitSelector_SetProperty>(unit, propertyID, scope, element, data, size);
}

// The client data travels with the listener, which lets a unit tell apart two registrations of one
// function.
OSStatus AudioUnitAddPropertyListener(AudioUnit unit, UInt32 propertyID, AudioUnitPropertyListener listener,
                                      void* clientData) {
  return Call<kUnitSelector_AddPropertyListener>(unit, propertyID, listener, clientData);
}

// Takes the same three values as the registration, so the caller has to keep the client data
// pointer it registered with.
OSStatus AudioUnitRemovePropertyListenerWithUserData(AudioUnit unit, UInt32 propertyID,
                                                     AudioUnitPropertyListener listener, void* clientData) {
  return Call<kUnitSelector_RemovePropertyListenerWithUserData>(unit, propertyID, listener, clientData);
}

OSStatus AudioUnitAddRenderNotify(AudioUnit unit, AURenderCallback procedure, void* clientData) {
  return Call<kUnitSelector_AddRenderNotify>(unit, procedure, clientData);
}

OSStatus AudioUnitRemoveRenderNotify(AudioUnit unit, AURenderCallback procedure, void* clientData) {
  return Call<kUnitSelector_RemoveRenderNotify>(unit, procedure, clientData);
}

// The value needs an output of its own because the return value is the status; a caller that skips
// the status may read an old value.
OSStatus AudioUnitGetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element, Float32* outValue) {
  return Call<kUnitSelector_GetParameter>(unit, parameterID, scope, element, outValue);
}

// The offset counts frames within a buffer and is passed on without a range check.
OSStatus AudioUnitSetParameter(AudioUnit unit, UInt32 parameterID, UInt32 scope, UInt32 element, Float32 value,
                               UInt32 bufferOffsetInFrames) {
  return Call<kUnitSelector_SetParameter>(unit, parameterID, scope, element, value, bufferOffsetInFrames);
}

// The count is the only measure of the array's length, and a null array or a count of 0 is not
// caught here.
OSStatus AudioUnitScheduleParameters(AudioUnit unit, const AudioUnitParameterEvent* events, UInt32 numberEvents) {
  return Call<kUnitSelector_ScheduleParameters>(unit, events, numberEvents);
}

OSStatus AudioUnitReset(AudioUnit unit, UInt32 scope, UInt32 element) {
  return Call<kUnitSelector_Reset>(unit, scope, element);
}

// Render calls have a deadline. This path adds just the null test and the dispatch, without a lock
// or an allocation, and whatever is added to Call is paid for on every slice.
OSStatus AudioUnitRender(AudioUnit unit, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 outputBus,
                         UInt32 numberFrames, AudioBufferList* ioData) {
  return Call<kUnitSelector_Render>(unit, ioActionFlags, timeStamp, outputBus, numberFrames, ioData);
}

// Counts packets where AudioUnitRender counts frames. The request goes in by value and the number
// delivered has its own output, so the two can differ without the request being lost.
OSStatus AudioUnitComplexRender(AudioUnit unit, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp,
                                UInt32 outputBus, UInt32 numberPackets, UInt32* outNumberPackets,
                                AudioStreamPacketDescription* outPacketDescriptions, AudioBufferList* ioData,
                                void* outMetadata, UInt32* outMetadataSize) {
  return Call<kUnitSelector_ComplexRender>(unit, ioActionFlags, timeStamp, outputBus, numberPackets, outNumberPackets,
                                           outPacketDescriptions, ioData, outMetadata, outMetadataSize);
}

// There is no bus number and just one list, which carries the input in and the result out.
OSStatus AudioUnitProcess(AudioUnit unit, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 numberFrames,
                          AudioBufferList* ioData) {
  return Call<kUnitSelector_Process>(unit, ioActionFlags, timeStamp, numberFrames, ioData);
}

// Each count stands directly before its array of lists. A count that doesn't fit its array goes
// unnoticed here.
OSStatus AudioUnitProcessMultiple(AudioUnit unit, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp,
                                  UInt32 numberFrames, UInt32 numberInputLists, const AudioBufferList** inputLists,
                                  UInt32 numberOutputLists, AudioBufferList** ioOutputLists) {
  return Call<kUnitSelector_ProcessMultiple>(unit, ioActionFlags, timeStamp, numberFrames, numberInputLists, inputLists,
                                             numberOutputLists, ioOutputLists);
}

OSStatus AudioOutputUnitStart(AudioUnit unit) { return Call<kUnitSelector_Start>(unit); }

OSStatus AudioOutputUnitStop(AudioUnit unit) { return Call<kUnitSelector_Stop>(unit); }

// Status and data bytes travel as UInt32 and are not cut down to a byte on the way.
OSStatus MusicDeviceMIDIEvent(AudioUnit unit, UInt32 status, UInt32 data1, UInt32 data2, UInt32 offsetSampleFrame) {
  return Call<kUnitSelector_MIDIEvent>(unit, status, data1, data2, offsetSampleFrame);
}

// Has no frame offset, unlike MusicDeviceMIDIEvent, so the caller can't place the message within a
// slice.
OSStatus MusicDeviceSysEx(AudioUnit unit, const UInt8* data, UInt32 length) {
  return Call<kUnitSelector_SysEx>(unit, data, length);
}

// The ID written to outNoteInstanceID is what MusicDeviceStopNote later needs to name the note, so
// the caller has to keep it together with the group.
OSStatus MusicDeviceStartNote(AudioUnit unit, UInt32 instrumentID, UInt32 groupID, NoteInstanceID* outNoteInstanceID,
                              UInt32 offsetSampleFrame, const MusicDeviceNoteParams* parameters) {
  return Call<kUnitSelector_StartNote>(unit, instrumentID, groupID, outNoteInstanceID, offsetSampleFrame, parameters);
}

OSStatus MusicDeviceStopNote(AudioUnit unit, UInt32 groupID, NoteInstanceID noteInstanceID, UInt32 offsetSampleFrame) {
  return Call<kUnitSelector_StopNote>(unit, groupID, noteInstanceID, offsetSampleFrame);
}
