#include "units/framework/AUElement.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "units/framework/AUBase.h"

namespace {

// More than any unit has. They are searched one by one, which a preset must not make slow.
constexpr UInt32 kMaximumParameters = 4096;

}  // namespace

AUElement::Parameter* AUElement::Find(UInt32 id) const {
  const UInt32 count = mParameters.Count();
  // Most units count them from 0, and then they lie at their IDs.
  if (id < count && mParameters[id].id == id) return &mParameters[id];
  for (UInt32 i = 0; i < count; ++i) {
    if (mParameters[i].id == id) return &mParameters[i];
  }
  return nullptr;
}

AUElement::Range AUElement::Get(UInt32 id) const {
  const Parameter* parameter = Find(id);
  if (!parameter) Throw(kUnitError_InvalidParameter);
  return parameter->current.load(std::memory_order_relaxed);
}

Float32 AUElement::GetParameter(UInt32 id) const { return Get(id).value; }

Float32 AUElement::GetEndValue(UInt32 id) const { return Get(id).endValue; }

void AUElement::SetRamp(UInt32 id, Float32 value, Float32 endValue, bool addWhenInitialized) {
  Parameter* parameter = Find(id);
  if (!parameter && mHasAllParameters) Throw(kUnitError_InvalidParameter);
  if (!parameter) {
    if (mUnit.IsInitialized() && !addWhenInitialized) return;
    const std::lock_guard lock(mAddLock);
    parameter = Find(id);
    if (!parameter && mParameters.Count() >= kMaximumParameters) Throw(kUnitError_InvalidParameter);
    if (!parameter) mParameters.Append({id, {value, endValue}});
  }
  if (parameter) parameter->current.store({value, endValue}, std::memory_order_relaxed);
  mUnit.ParametersChanged();
}

void AUElement::AddParameter(UInt32 id, Float32 value) {
  const std::lock_guard lock(mAddLock);
  if (!Find(id)) mParameters.Append({id, {value, value}});
}

std::vector<UInt32> AUElement::GetParameterList() const {
  std::vector<UInt32> ids(mParameters.Count());
  for (UInt32 i = 0; i < ids.size(); ++i) ids[i] = mParameters[i].id;
  std::sort(ids.begin(), ids.end());
  return ids;
}

void AUElement::SaveState(ByteWriter& data) const {
  const std::vector<UInt32> ids = AUElement::GetParameterList();
  data.Be32(ids.size());
  for (const UInt32 id : ids) {
    data.Be32(id);
    data.Be32(std::bit_cast<UInt32>(GetParameter(id)));
  }
}

void AUElement::RestoreState(ByteReader& data) {
  for (UInt32 count = data.Be32(); count > 0; --count) {
    const UInt32 id = data.Be32();
    const auto value = std::bit_cast<Float32>(data.Be32());
    if (!std::isnan(value)) SetParameter(id, value);
  }
}

AUIOElement::AUIOElement(AUBase& unit) : AUElement(unit) { AUIOElement::SetStreamFormat(unit.DefaultFormat()); }

RenderGate& AUIOElement::Gate() { return mUnit.Gate(); }

void AUIOElement::SetStreamFormat(const HvStreamBasicDescription& format) {
  Allocate(format, mUnit.HasBuffers() ? mUnit.GetMaxFramesPerSlice() : 0);
  mFormat = format;
}

void AUIOElement::Allocate(const HvStreamBasicDescription& format, UInt32 frames) {
  mBuffers.Allocate(format, mWillAllocate ? frames : 0);
  mMemory.Set(mUnit.Gate(), std::make_shared<AUBusMemory>(mBuffers.Memory(format)));
}

HvAudioChannelLayout AUIOElement::GetAudioChannelLayout(bool& outWritable) const {
  outWritable = false;
  return {};
}

void AUIOElement::SetAudioChannelLayout(const AudioChannelLayout&) { Throw(kUnitError_InvalidProperty); }

void AUIOElement::RemoveAudioChannelLayout() { Throw(kUnitError_InvalidPropertyValue); }

void AUInputElement::SetSource(const Source& source) {
  const bool isNone = !source.unit && !source.procedure;
  mSource.Set(Gate(), isNone ? nullptr : std::make_shared<const Source>(source));
  Gate().WaitForRender();
}

/// Only the library's own units can be asked during a render.
void AUInputElement::SetConnection(const AudioUnitConnection& connection) {
  Source source = {.unit = connection.sourceUnit, .output = connection.sourceOutput};
  if (source.unit && !AUBase::Find(source.unit)) {
    UInt32 size = sizeof source.mostFrames;
    AudioUnitGetProperty(source.unit, kUnitProperty_MaximumFramesPerSlice, kUnitScope_Global, 0, &source.mostFrames,
                         &size);
  }
  SetSource(source);
}

void AUInputElement::SetInputCallback(AURenderCallback procedure, void* clientData) {
  SetSource({.procedure = procedure, .clientData = clientData});
}

UInt32 AUInputElement::SourceFrames() const {
  const Source* const source = mSource.ForRender();
  if (!source || !source->unit) return UINT32_MAX;
  const AUBase* const unit = AUBase::Find(source->unit);
  const UInt32 frames = unit ? unit->GetMaxFramesPerSlice() : source->mostFrames;
  return frames != 0 ? frames : UINT32_MAX;
}

OSStatus AUInputElement::RenderFrom(const Source& source, UInt32& ioActionFlags, const AudioTimeStamp& timeStamp,
                                    UInt32 bus, UInt32 frames, AudioBufferList& ioData) {
  const OSStatus status = source.unit
                              ? AudioUnitRender(source.unit, &ioActionFlags, &timeStamp, source.output, frames, &ioData)
                              : source.procedure(source.clientData, &ioActionFlags, &timeStamp, bus, frames, &ioData);
  // The source may have been taken away meanwhile.
  return mSource.IsSet() ? status : OSStatus{kUnitError_NoConnection};
}

OSStatus AUInputElement::RenderSource(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames,
                                      AudioBufferList& ioData) {
  const Source* source = mSource.ForRender();
  return source ? RenderFrom(*source, ioActionFlags, timeStamp, bus, frames, ioData)
                : OSStatus{kUnitError_NoConnection};
}

OSStatus AUInputElement::PullInput(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames) {
  const Source* source = mSource.ForRender();
  if (!source) return kUnitError_NoConnection;
  // A unit lends its own buffers, a callback fills ours.
  AudioBufferList& list = source->unit || !WillAllocate() ? PrepareNullBuffer(frames) : PrepareBuffer(frames);
  return RenderFrom(*source, ioActionFlags, timeStamp, bus, frames, list);
}

OSStatus AUInputElement::PullWholeInput(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) {
  if (const OSStatus status = PullInput(ioActionFlags, timeStamp, 0, frames)) return status;
  if (ioActionFlags & kRenderAction_OutputIsSilence && WillAllocate()) {
    // The source may have left its buffers as they were, and they may be lent.
    FillWithSilence(PrepareBuffer(frames));
  } else {
    Buffers().Complete(GetStreamFormat(), frames);
  }
  return kNoError;
}
