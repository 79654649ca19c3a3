#include <algorithm>
#include <cmath>

#include "platform/threads/FlushDenormals.h"
#include "units/framework/AUBase.h"

namespace {

/// Null when there is none with that number. All elements of the input and output scopes are buses.
AUIOElement* FindBus(const AUScope& scope, UInt32 bus) { return static_cast<AUIOElement*>(scope.GetElement(bus)); }

/// The buffers of a list must fit the bus, and either all have data for that many frames or none has any. They are
/// cut to just the frames.
OSStatus CheckOutput(const AUIOElement* bus, UInt32 frames, AudioBufferList& list) {
  if (!bus) return kUnitError_InvalidElement;
  const HvStreamBasicDescription& format = bus->Memory().format;
  if (list.numberBuffers != format.NumberBuffers()) return kParameterError;
  const UInt64 size = UInt64{format.bytesPerFrame} * frames;
  for (AudioBuffer& buffer : Buffers(list)) {
    if (!buffer.data != !list.buffers[0].data) return kParameterError;
    if (!buffer.data) continue;
    if (buffer.dataByteSize < size) return kParameterError;
    buffer.dataByteSize = static_cast<UInt32>(size);
  }
  return kNoError;
}

/// The same for a list that is processed. There are no buffers to lend for it.
OSStatus CheckProcessed(const AUIOElement* bus, UInt32 frames, AudioBufferList& list) {
  const OSStatus status = CheckOutput(bus, frames, list);
  return status == kNoError && !list.buffers[0].data ? OSStatus{kParameterError} : status;
}

OSStatus CheckInput(const AUIOElement* bus, UInt32 frames, const AudioBufferList& list) {
  if (!bus) return kUnitError_InvalidElement;
  const HvStreamBasicDescription& format = bus->Memory().format;
  if (list.numberBuffers != format.NumberBuffers()) return kParameterError;
  for (const AudioBuffer& buffer : Buffers(list)) {
    if (!buffer.data || buffer.dataByteSize < UInt64{format.bytesPerFrame} * frames) return kParameterError;
  }
  return kNoError;
}

/// Lends the bus's memory to a list without data.
OSStatus RenderSilence(const AUBusMemory& memory, UInt32 frames, AudioBufferList& ioData) {
  if (!ioData.buffers[0].data) {
    if (frames > memory.frames) return kUnitError_TooManyFramesToProcess;
    memory.LendTo(ioData, frames);
  }
  FillWithSilence(ioData);
  return kNoError;
}

/// A status that was thrown on the render path. All other exceptions are -1 there.
template <class Body>
OSStatus CatchRenderStatus(Body&& body) {
  try {
    return body();
  } catch (OSStatus status) {
    return status;
  } catch (...) {
    return -1;
  }
}

/// Where a ramp has taken its parameter by that frame.
Float32 RampValue(const AudioUnitParameterEvent& event, SInt64 frame) {
  const auto& ramp = event.eventValues.ramp;
  const SInt64 done = frame - ramp.startBufferOffset;
  if (done >= SInt64{ramp.durationInFrames}) return ramp.endValue;
  if (std::isinf(ramp.endValue - ramp.startValue)) return ramp.startValue;  // there is nothing between them
  return ramp.startValue + (ramp.endValue - ramp.startValue) * (static_cast<Float32>(done) / ramp.durationInFrames);
}

bool HasNumbers(const AudioUnitParameterEvent& event) {
  const auto& values = event.eventValues;
  if (event.eventType != kParameterEvent_Ramped) return !std::isnan(values.immediate.value);
  return !std::isnan(values.ramp.startValue) && !std::isnan(values.ramp.endValue);
}

SInt64 StartOf(const AudioUnitParameterEvent& event) {
  return event.eventType == kParameterEvent_Ramped ? SInt64{event.eventValues.ramp.startBufferOffset}
                                                   : SInt64{event.eventValues.immediate.bufferOffset};
}

}  // namespace

/// Runs the body of a render or process call. It is told whether the unit is paused: then it checks what it was given
/// and makes silence.
template <class Body>
OSStatus AUBase::Rendering(UInt32& ioActionFlags, Body&& body) {
  const RenderGate::Pass pass(mGate, RenderGate::kWaitForChange);
  if (pass == RenderGate::kBusy) return mIsInitialized ? kUnitError_CannotDoInCurrentContext : kUnitError_Uninitialized;
  const FlushDenormals flush;
  const bool isPaused = pass == RenderGate::kPaused;
  if (!isPaused && mWantsRenderThread) mRenderThread = CurrentThread();
  const OSStatus status = CatchRenderStatus([&] { return body(isPaused); });
  if (status != kNoError) {
    RememberRenderError(status);
  } else if (isPaused) {
    ioActionFlags |= kRenderAction_OutputIsSilence;
  }
  return status;
}

/// Renders into the caller's buffers, or lends the caller those of the bus. Inline, because the units of a chain
/// render inside each other: every level of calls costs there.
[[gnu::always_inline]] inline OSStatus AUBase::RenderBusInto(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp,
                                                             UInt32 bus, AUIOElement& output, UInt32 frames,
                                                             AudioBufferList& ioData) {
  const bool callerHasBuffers = ioData.numberBuffers > 0 && ioData.buffers[0].data;
  // With several buses one render makes them all: only their own memory can hold what is fetched later.
  if (callerHasBuffers && (!output.WillAllocate() || Outputs().GetNumberOfElements() < 2)) {
    output.Buffers().AdoptBufferList(ioData);
  } else if (output.WillAllocate()) {
    output.PrepareBuffer(frames);
  } else {
    return kUnitError_InvalidPropertyValue;
  }

  if (const OSStatus status = RenderBus(ioActionFlags, timeStamp, bus, frames)) return status;

  if (callerHasBuffers) {
    output.Buffers().CopyContentsTo(ioData);
    output.Buffers().Invalidate();
  } else {
    output.Buffers().CopyDescriptorsTo(ioData);
  }
  return kNoError;
}

OSStatus AUBase::DoRender(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames,
                          AudioBufferList& ioData) {
  // A caller may use one variable for all its renders. What the last one said of its output says nothing of this input.
  ioActionFlags &= ~UInt32{kRenderAction_OutputIsSilence};
  return Rendering(ioActionFlags, [&](bool isPaused) -> OSStatus {
    if (const OSStatus status = CheckCanRender(frames)) return status;
    AUIOElement* const output = FindBus(Outputs(), bus);
    if (const OSStatus status = CheckOutput(output, frames, ioData)) return status;
    if (isPaused) return RenderSilence(output->Memory(), frames, ioData);

    // Whoever hears of the start hears of the end.
    const std::vector<RenderNotification>* notifications = mNotifications.ForRender();
    const auto notify = [&](UInt32 actionFlags) {
      if (!notifications) return;
      for (const RenderNotification& notification : *notifications) {
        UInt32 flags = actionFlags;
        notification.procedure(notification.clientData, &flags, &timeStamp, bus, frames, &ioData);
      }
    };
    notify(ioActionFlags | kRenderAction_PreRender);
    const OSStatus status =
        CatchRenderStatus([&] { return RenderBusInto(ioActionFlags, timeStamp, bus, *output, frames, ioData); });
    EndScheduledEvents(frames);
    UInt32 flags = ioActionFlags | kRenderAction_PostRender;
    if (status != kNoError) flags |= kRenderAction_PostRenderError;
    notify(flags);
    return status;
  });
}

OSStatus AUBase::CheckCanRender(UInt32 frames) const {
  if (!mIsInitialized) return kUnitError_Uninitialized;
  return frames > mMaxFramesPerSlice ? OSStatus{kUnitError_TooManyFramesToProcess} : OSStatus{kNoError};
}

/// The first failure stays until somebody reads it.
void AUBase::RememberRenderError(OSStatus status) {
  OSStatus none = kNoError;
  if (mLastRenderError.compare_exchange_strong(none, status)) {
    PropertyChanged(kUnitProperty_LastRenderError, kUnitScope_Global, 0);
  }
}

/// Notes the time of a render. False when the unit has rendered that time already, for another of its buses, and when
/// there is nothing to render.
bool AUBase::BeginRenderTime(const AudioTimeStamp& timeStamp, UInt32 frames) {
  if (frames == 0 || timeStamp.sampleTime == mCurrentRenderTime.sampleTime) return false;
  SetRenderTime(timeStamp);
  return true;
}

void AUBase::SetRenderTime(const AudioTimeStamp& timeStamp) {
  mCurrentRenderTime = timeStamp;
  mRenderSampleTime.store(timeStamp.sampleTime, std::memory_order_relaxed);
}

OSStatus AUBase::RenderBus(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32, UInt32 frames) {
  return BeginRenderTime(timeStamp, frames) ? Render(ioActionFlags, timeStamp, frames) : OSStatus{kNoError};
}

OSStatus AUBase::DoProcess(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames,
                           AudioBufferList& ioData) {
  return Rendering(ioActionFlags, [&](bool isPaused) -> OSStatus {
    if (!(ioActionFlags & kRenderAction_DoNotCheckArguments)) {
      if (const OSStatus status = CheckCanRender(frames)) return status;
      if (const OSStatus status = CheckProcessed(FindBus(Inputs(), 0), frames, ioData)) return status;
    }
    if (isPaused) {
      FillWithSilence(ioData);
      return kNoError;
    }
    if (!BeginRenderTime(timeStamp, frames)) return kNoError;
    EndScheduledEvents(frames);  // there are no slices here
    return ProcessBufferLists(ioActionFlags, ioData, ioData, frames);
  });
}

OSStatus AUBase::DoProcessMultiple(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames,
                                   std::span<const AudioBufferList* const> inputs,
                                   std::span<AudioBufferList* const> outputs) {
  return Rendering(ioActionFlags, [&](bool isPaused) -> OSStatus {
    if (!(ioActionFlags & kRenderAction_DoNotCheckArguments)) {
      if (const OSStatus status = CheckCanRender(frames)) return status;
      for (UInt32 bus = 0; bus < inputs.size(); ++bus) {
        if (!inputs[bus]) continue;
        if (const OSStatus status = CheckInput(FindBus(Inputs(), bus), frames, *inputs[bus])) return status;
      }
      for (UInt32 bus = 0; bus < outputs.size(); ++bus) {
        if (!outputs[bus]) continue;
        if (const OSStatus status = CheckProcessed(FindBus(Outputs(), bus), frames, *outputs[bus])) return status;
      }
    }
    if (isPaused) {
      for (AudioBufferList* list : outputs) {
        if (list) FillWithSilence(*list);
      }
      return kNoError;
    }
    if (!BeginRenderTime(timeStamp, frames)) return kNoError;
    EndScheduledEvents(frames);
    if (inputs.size() == 1 && outputs.size() == 1) {
      if (!inputs[0] || !outputs[0]) return kParameterError;
      return ProcessBufferLists(ioActionFlags, *inputs[0], *outputs[0], frames);
    }
    return ProcessMultipleBufferLists(ioActionFlags, frames, inputs, outputs);
  });
}

OSStatus AUBase::DoComplexRender(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 packets,
                                 UInt32* outPackets, AudioStreamPacketDescription* outPacketDescriptions,
                                 AudioBufferList& ioData, void* outMetadata, UInt32* outMetadataSize) {
  const RenderGate::Pass pass(mGate, RenderGate::kWaitForChange);
  if (pass != RenderGate::kOpen) {
    if (outPackets) *outPackets = 0;  // zeros would be no compressed audio
    return kUnitError_CannotDoInCurrentContext;
  }
  const FlushDenormals flush;
  return ComplexRender(ioActionFlags, timeStamp, bus, packets, outPackets, outPacketDescriptions, ioData, outMetadata,
                       outMetadataSize);
}

/// Whether a change is made at its frame only. What lies behind every render, as an absolute time does, counts at once.
bool AUBase::WaitsForItsFrame(const AudioUnitParameterEvent& event) const {
  return event.eventType == kParameterEvent_Immediate && StartOf(event) > 0 && StartOf(event) < mMaxFramesPerSlice &&
         RendersInSlices();
}

void AUBase::ScheduleParameter(std::span<const AudioUnitParameterEvent> events) {
  for (const AudioUnitParameterEvent& event : events) {
    if (!HasNumbers(event)) continue;
    if (event.eventType == kParameterEvent_Immediate) {
      const auto& change = event.eventValues.immediate;
      if (WaitsForItsFrame(event)) {
        // What cannot be set then is refused now. Some units show values that nobody can set.
        GetParameter(event.parameterID, event.scope, event.element);
        SafeGetElement(event.scope, event.element).GetParameter(event.parameterID);
      } else {
        SetParameter(event.parameterID, event.scope, event.element, change.value, change.bufferOffset);
        if (StartOf(event) >= mMaxFramesPerSlice) continue;
      }
    }
    const auto place = std::upper_bound(mScheduledEvents.begin(), mScheduledEvents.end(), StartOf(event),
                                        [](SInt64 start, const auto& other) { return start < StartOf(other); });
    mScheduledEvents.insert(place, event);
  }
}

UInt32 AUBase::BeginSlice(UInt32 start, UInt32 frames) {
  SInt64 end = frames;
  for (const AudioUnitParameterEvent& event : mScheduledEvents) {
    const SInt64 eventStart = StartOf(event);
    if (eventStart >= end) break;
    if (eventStart > start) end = eventStart;
    if (event.eventType != kParameterEvent_Ramped) continue;
    const SInt64 rampEnd = eventStart + event.eventValues.ramp.durationInFrames;
    if (rampEnd > start && rampEnd < end) end = rampEnd;
  }
  ApplyScheduledEvents(start, static_cast<UInt32>(end));
  return static_cast<UInt32>(end);
}

/// Gives the parameters their values at the start of a slice and, for ramps, at its end. Going through all events
/// again makes the last one that began count.
void AUBase::ApplyScheduledEvents(UInt32 start, UInt32 end) {
  for (const AudioUnitParameterEvent& event : mScheduledEvents) {
    if (StartOf(event) > start) break;
    AUElement* element = GetScope(event.scope).GetElement(event.element);
    if (!element) continue;
    if (event.eventType == kParameterEvent_Ramped) {
      SetRamp(*element, event.parameterID, RampValue(event, start), RampValue(event, end));
    } else {
      const Float32 value = event.eventValues.immediate.value;
      SetRamp(*element, event.parameterID, value, value);
    }
  }
}

/// Leaves the parameters where the events take them by the end of those frames, and forgets the events. Changes whose
/// frame has not come wait for the next render.
void AUBase::EndScheduledEvents(UInt32 frames) {
  if (mScheduledEvents.empty()) return;
  CatchRenderStatus([&] { return ApplyScheduledEvents(frames, frames), kNoError; });
  std::erase_if(mScheduledEvents, [&](AudioUnitParameterEvent& event) {
    if (StartOf(event) <= frames || event.eventType != kParameterEvent_Immediate || !RendersInSlices()) return true;
    event.eventValues.immediate.bufferOffset -= frames;
    return false;
  });
}
