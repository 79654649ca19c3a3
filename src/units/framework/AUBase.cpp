#include "units/framework/AUBase.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <string>

#include "Quillon/Quillon.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/PerProcess.h"
#include "realtime/RemovedListeners.h"
#include "utility/HvQLCollections.h"

AUBase::AUBase(AudioComponentInstance instance, UInt32 inputs, UInt32 outputs, UInt32 groups)
    : ComponentBase(instance),
      mInitialElements{inputs, outputs, groups},
      mScopes{{*this, kUnitScope_Global},
              {*this, kUnitScope_Input},
              {*this, kUnitScope_Output},
              {*this, kUnitScope_Group}} {
  SetPreset(-1, nullptr);
  UseSamples(HvStreamBasicDescription::kFixed824);
  mScheduledEvents.reserve(512);  // more than a slice has: they come on the render thread
  ForgetRenderTime();
  mScopes[kUnitScope_Global].SetNumberOfElements(1);
}

void AUBase::PreDestructor() {
  {
    const HvMutex::Locker lock(mLock);
    const RenderGate::Pause pause(mGate, RenderGate::kForEver);  // the memory goes in any case
    DoCleanup();
  }
  mGate.WaitForPuller();
  (void)mListeners->Remove([](const PropertyListener&) { return true; });
}

void AUBase::CreateElements() {
  if (mHasElements) return;
  mHasElements = true;
  for (const UInt32 scope : {kUnitScope_Input, kUnitScope_Output, kUnitScope_Group}) {
    mScopes[scope].SetNumberOfElements(mInitialElements[scope - 1]);
  }
  CreateExtendedElements();
  if (!mPresets.empty()) NewFactoryPresetSet({0, nullptr});
}

std::unique_ptr<AUElement> AUBase::CreateElement(UInt32 scope, UInt32) {
  switch (scope) {
    case kUnitScope_Input:
      return std::make_unique<AUInputElement>(*this);
    case kUnitScope_Output:
      return std::make_unique<AUOutputElement>(*this);
    case kUnitScope_Global:
    case kUnitScope_Group:
    case kUnitScope_Part:
      return std::make_unique<AUElement>(*this);
    default:
      Throw(kUnitError_InvalidScope);
  }
}

AUScope& AUBase::GetScope(UInt32 scope) {
  if (scope < std::size(mScopes)) return mScopes[scope];
  if (AUScope* extended = GetScopeExtended(scope)) return *extended;
  Throw(kUnitError_InvalidScope);
}

AUIOElement& AUBase::GetIOElement(UInt32 scope, UInt32 element) {
  if (AUIOElement* bus = SafeGetElement(scope, element).AsIOElement()) return *bus;
  Throw(kUnitError_InvalidElement);
}

void AUBase::SetBusCount(UInt32 scope, UInt32 count) {
  AUScope& changed = GetScope(scope);
  if (changed.IsDynamic()) return changed.SetNumberOfElements(count);
  if (IsInitialized()) Throw(kUnitError_Initialized);
  const RenderGate::Pause pause(mGate);
  changed.SetNumberOfElements(count);
}

// Turns

AUBase::Turn::UnitLock::UnitLock(HvMutex* lock, RenderGate::Patience patience) : mutex(lock) {
  if (!mutex) return;
  if (patience != RenderGate::kAMoment) {
    tookIt = mutex->Lock();
    return;
  }
  for (const UInt64 end = HostTimeAfter(5'000); !(hasIt = mutex->Try(tookIt));) {
    if (mach_absolute_time() >= end) return;
  }
}

AUBase::Turn::Turn(AUBase& unit, Changes& outChanges, RenderGate::Patience patience, std::nothrow_t)
    : mUnitLock(unit.Lock(), patience), mTurn(unit.mGate, patience, std::nothrow) {
  if (!HasIt()) return;
  Changes*& ofCall = unit.mGate.IsInsideRender() ? unit.mChangesInRender : unit.mChanges;
  if (ofCall) return;  // this call is part of another one
  ofCall = &outChanges;
  mChangesOfCall = &ofCall;
}

AUBase::Turn::Turn(AUBase& unit, Changes& outChanges, RenderGate::Patience patience)
    : Turn(unit, outChanges, patience, std::nothrow) {
  if (!HasIt()) Throw(kUnitError_CannotDoInCurrentContext);
}

// Lifecycle

void AUBase::DoInitialize() {
  if (IsInitialized()) return;
  const RenderGate::Pause pause(mGate);
  Initialize();
  try {
    ReallocateBuffers();
  } catch (...) {
    Cleanup();
    DeallocateBuffers();
    throw;
  }
  mIsInitialized = true;
}

void AUBase::DoCleanup() {
  const RenderGate::Pause pause(mGate);
  if (IsInitialized()) Cleanup();
  mIsInitialized = false;
  DeallocateBuffers();
  ForgetRenderTime();
  mRenderThread = 0;
}

void AUBase::DoReset(UInt32 scope, UInt32 element) {
  const RenderGate::Pause pause(mGate);
  Reset(scope, element);
}

void AUBase::Reset(UInt32, UInt32) { ForgetRenderTime(); }

void AUBase::ForgetRenderTime() { SetRenderTime({.sampleTime = -1}); }

void AUBase::ReallocateBuffers() {
  CreateElements();
  mHasBuffers = true;
  for (const UInt32 scope : {kUnitScope_Output, kUnitScope_Input}) {
    for (AUElement& element : mScopes[scope].Elements()) element.AsIOElement()->AllocateBuffer(mMaxFramesPerSlice);
  }
}

void AUBase::DeallocateBuffers() {
  mHasBuffers = false;
  for (const UInt32 scope : {kUnitScope_Output, kUnitScope_Input}) {
    for (AUElement& element : mScopes[scope].Elements()) element.AsIOElement()->DeallocateBuffer();
  }
}

void AUBase::SetMaxFramesPerSlice(UInt32 frames) {
  {
    const RenderGate::Pause pause(mGate);
    mMaxFramesPerSlice = frames;
    if (mHasBuffers) ReallocateBuffers();
  }
  PropertyChanged(kUnitProperty_MaximumFramesPerSlice, kUnitScope_Global, 0);
}

void AUBase::CanSetMaxFrames() {
  if (IsInitialized()) Throw(kUnitError_Initialized);
}

void AUBase::SetWantsRenderThreadID(bool wants) {
  mWantsRenderThread = wants;
  if (!wants) mRenderThread = 0;
}

void AUBase::LetOthersCall() {
  auto* const changes = mGate.IsMyTurn() ? std::exchange(mChanges, nullptr) : nullptr;
  {
    const RenderGate::Break rest(mGate);
    usleep(1000);
  }
  if (changes) mChanges = changes;
}

// What a unit overrides

OSStatus AUBase::Render(UInt32&, const AudioTimeStamp&, UInt32) { return kNoError; }

OSStatus AUBase::ComplexRender(UInt32&, const AudioTimeStamp&, UInt32, UInt32, UInt32*, AudioStreamPacketDescription*,
                               AudioBufferList&, void*, UInt32*) {
  return kUnimplementedError;
}

OSStatus AUBase::ProcessBufferLists(UInt32&, const AudioBufferList&, AudioBufferList&, UInt32) {
  return kUnimplementedError;
}

OSStatus AUBase::ProcessMultipleBufferLists(UInt32&, UInt32, std::span<const AudioBufferList* const>,
                                            std::span<AudioBufferList* const>) {
  return kUnimplementedError;
}

void AUBase::Start() { Throw(kUnimplementedError); }

void AUBase::Stop() { Throw(kUnimplementedError); }

OSStatus AUBase::MIDIEvent(UInt32, UInt32, UInt32, UInt32) { return kUnimplementedError; }

OSStatus AUBase::SysEx(std::span<const UInt8>) { return kUnimplementedError; }

OSStatus AUBase::StartNote(UInt32, UInt32, NoteInstanceID*, UInt32, const MusicDeviceNoteParams&) {
  return kUnimplementedError;
}

OSStatus AUBase::StopNote(UInt32, NoteInstanceID, UInt32) { return kUnimplementedError; }

// Formats and sources

HvStreamBasicDescription::CommonPCMFormat AUBase::SamplesOf(HvStreamBasicDescription format) {
  if (format.FractionBits() == 24) format.formatFlags |= kStreamFormat_SignedInteger;  // often left out
  HvStreamBasicDescription::CommonPCMFormat samples;
  format.IdentifyCommonPCMFormat(samples);
  return samples;
}

bool AUBase::ValidFormat(UInt32, UInt32, const HvStreamBasicDescription& format) {
  return SamplesOf(format) == SamplesOf(mDefaultFormat) && format.ChannelsPerBuffer() == 1;
}

HvStreamBasicDescription AUBase::GetStreamFormat(UInt32 scope, UInt32 element) {
  return BusOf(scope, element).GetStreamFormat();
}

/// The bus whose format a scope and element stand for. The global scope has that of the first output.
AUIOElement& AUBase::BusOf(UInt32 scope, UInt32 element) {
  AUElement& named = SafeGetElement(scope, element);
  if (scope == kUnitScope_Global) return Output(0);
  if (AUIOElement* bus = named.AsIOElement()) return *bus;
  Throw(kUnitError_InvalidScope);
}

void AUBase::ChangeStreamFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& previous,
                                const HvStreamBasicDescription& format) {
  BusOf(scope, element).SetStreamFormat(format);
  PropertyChanged(kUnitProperty_StreamFormat, scope, element);
  if (mHasParametersOfSampleRate && previous.sampleRate != format.sampleRate) {
    PropertyChanged(kUnitProperty_ParameterList, kUnitScope_Global, 0);
  }
}

void AUBase::SetConnection(const AudioUnitConnection& connection) {
  AUInputElement& input = Input(connection.destinationInput);
  if (connection.sourceUnit) {
    AudioStreamBasicDescription format;
    UInt32 size = sizeof format;
    ThrowIfError(AudioUnitGetProperty(connection.sourceUnit, kUnitProperty_StreamFormat, kUnitScope_Output,
                                      connection.sourceOutput, &format, &size));
    DispatchSetProperty(kUnitProperty_StreamFormat, kUnitScope_Input, connection.destinationInput, &format, size);
  }
  input.SetConnection(connection);
  PropertyChanged(kUnitProperty_Connection, kUnitScope_Input, connection.destinationInput);
}

void AUBase::SetInputCallback(UInt32 property, UInt32 element, AURenderCallback procedure, void* clientData) {
  Input(element).SetInputCallback(procedure, clientData);
  PropertyChanged(property, kUnitScope_Input, element);
}

std::vector<UInt32> AUBase::GetChannelLayoutTags(UInt32 scope, UInt32 element) {
  return GetIOElement(scope, element).GetChannelLayoutTags();
}

HvAudioChannelLayout AUBase::GetAudioChannelLayout(UInt32 scope, UInt32 element, bool& outWritable) {
  return GetIOElement(scope, element).GetAudioChannelLayout(outWritable);
}

void AUBase::SetAudioChannelLayout(UInt32 scope, UInt32 element, const AudioChannelLayout& layout) {
  AUIOElement& bus = GetIOElement(scope, element);
  if (HvAudioChannelLayout::NumberChannels(layout) != bus.GetStreamFormat().channelsPerFrame) {
    Throw(kUnitError_InvalidPropertyValue);
  }
  const std::vector<UInt32> tags = GetChannelLayoutTags(scope, element);
  if (tags.empty()) Throw(kUnitError_InvalidProperty);
  const bool isSupported = std::any_of(tags.begin(), tags.end(), [&](UInt32 tag) {
    return tag == kChannelLayoutTag_UseDescriptions || tag == layout.layoutTag;
  });
  if (!isSupported) Throw(kUnitError_InvalidPropertyValue);
  bus.SetAudioChannelLayout(layout);
}

void AUBase::RemoveAudioChannelLayout(UInt32 scope, UInt32 element) {
  bool isWritable;
  if (GetAudioChannelLayout(scope, element, isWritable).NumberChannels() == 0) return;
  GetIOElement(scope, element).RemoveAudioChannelLayout();
}

// Parameters

void AUBase::UseParameters(std::span<const AUParameterRow> rows) {
  mParameterTables.push_back(rows);
  mHasParametersOfSampleRate |=
      std::any_of(rows.begin(), rows.end(), [](const auto& row) { return row.maximum.partOfSampleRate != 0; });
  AddParameters(Globals(), kUnitScope_Global);
}

/// Gives a new element the parameters of its scope. With IDs that count from 0 it takes no others later.
void AUBase::AddParameters(AUElement& element, UInt32 scope) {
  UInt32 count = 0;
  bool isIndexed = true;
  for (const auto& table : mParameterTables) {
    for (const AUParameterRow& row : table) {
      if (row.scope != scope) continue;
      element.AddParameter(row.id, row.defaultValue);
      isIndexed = isIndexed && row.id == count++;
    }
  }
  if (isIndexed && count > 0) element.TakeNoOtherParameters();
}

Float32 AUBase::GetParameter(UInt32 id, UInt32 scope, UInt32 element) {
  return SafeGetElement(scope, element).GetParameter(id);
}

void AUBase::SetParameter(UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32) {
  if (std::isnan(value)) Throw(kUnitError_InvalidPropertyValue);
  SetRamp(SafeGetElement(scope, element), id, value, value);
}

std::vector<UInt32> AUBase::GetParameterList(UInt32 scope) {
  std::vector<UInt32> longest;
  for (const AUElement& element : GetScope(scope).Elements()) {
    std::vector<UInt32> list = element.GetParameterList();
    if (list.size() > longest.size()) longest = std::move(list);
  }
  return longest;
}

const AUParameterRow& AUBase::FindParameterRow(UInt32 scope, UInt32 id) const {
  for (const auto& table : mParameterTables) {
    for (const AUParameterRow& row : table) {
      if (row.id == id && row.scope == scope) return row;
    }
  }
  Throw(kUnitError_InvalidParameter);
}

Float32 AUBase::MaximumOf(const AUParameterRow& row) {
  const Float64 part = row.maximum.partOfSampleRate;
  return part == 0 ? row.maximum.value : static_cast<Float32>(part * Output(0).GetStreamFormat().sampleRate);
}

Float32 AUBase::GetInRange(UInt32 id) {
  const AUParameterRow& row = FindParameterRow(kUnitScope_Global, id);
  return std::min(std::max(Globals().GetParameter(id), row.minimum), MaximumOf(row));
}

AudioUnitParameterInfo AUBase::GetParameterInfo(UInt32 scope, UInt32 id) {
  return Describe(FindParameterRow(scope, id));
}

namespace {

struct ConstantStrings {
  std::mutex lock;
  std::map<std::string, QLStringRef> strings;
};

/// What comes with the units of the system beside the library. Null when it is not installed.
QLBundleRef UnitsBundle() { return QLBundleGetBundleWithIdentifier(HvQLKey("quorvel.audio.units.Components")); }

}  // namespace

QLURLRef AUBase::CopySystemIconLocation() {
  return QLBundleCopyResourceURL(UnitsBundle(), HvQLKey("Halvane"), HvQLKey("icns"), nullptr);
}

QLStringRef NameInUserLanguage(const char* text) {
  auto& [mutex, strings] = PerProcess<ConstantStrings>();
  const std::lock_guard lock(mutex);
  QLStringRef& string = strings[text];
  if (!string) {
    const auto make = [](const char* name) { return QLRef::Adopt(QLStringCreateWithUTF8(name)); };
    const QLRef name = make(text);
    string = QLBundleCopyLocalizedString(UnitsBundle(), name, name, make("AudioUnits"));
  }
  return string;
}

AudioUnitParameterInfo AUBase::Describe(const AUParameterRow& row) {
  AudioUnitParameterInfo info{};
  std::strncpy(info.name, row.name, sizeof info.name - 1);
  info.nameString = NameInUserLanguage(row.name);
  info.unit = row.unit;
  info.clumpID = row.clumpID;
  info.minimum = row.minimum;
  info.maximum = MaximumOf(row);
  info.defaultValue = row.defaultValue;
  info.flags = row.flags | kParameterFlag_HasNameString;
  if (row.clumpID != 0) info.flags |= kParameterFlag_HasClump;
  return info;
}

AudioUnitParameterHistoryInfo AUBase::GetParameterHistoryInfo(UInt32, UInt32) { Throw(kUnitError_InvalidProperty); }

QLArrayRef AUBase::CopyParameterValueStrings(UInt32 scope, UInt32 id) {
  return CopyValueNames(FindParameterRow(scope, id));
}

QLArrayRef AUBase::CopyValueNames(const AUParameterRow& row) {
  if (row.valueNames.empty()) Throw(kUnitError_InvalidProperty);
  HvQLArray names;
  for (const char* name : row.valueNames) names.AppendQLType(NameInUserLanguage(name));
  return QLRetained(names.Get());
}

QLStringRef AUBase::CopyClumpName(UInt32, UInt32, UInt32) { Throw(kUnitError_InvalidProperty); }

// Listeners and notifications

void AUBase::AddPropertyListener(UInt32 id, AudioUnitPropertyListener listener, void* clientData) {
  mListeners->Add(PropertyListener{id, listener, clientData});
}

OSStatus AUBase::RemovePropertyListener(UInt32 id, AudioUnitPropertyListener listener,
                                        std::optional<void*> clientData) {
  return AwaitCalls(mListeners->Remove([&](const PropertyListener& other) {
    return other.id == id && other.procedure == listener && clientData.value_or(other.clientData) == other.clientData;
  }));
}

void AUBase::PropertyChanged(UInt32 id, UInt32 scope, UInt32 element) {
  const PropertyChange change{id, scope, element};
  Changes* changes = nullptr;
  if (mGate.IsInsideRender()) {
    changes = mChangesInRender;
  } else if (mGate.IsMyTurn()) {
    changes = mChanges;
  }
  if (changes) {
    changes->Add(mListeners, GetComponentInstance(), change);
  } else {
    TellListeners(mListeners, GetComponentInstance(), change);
  }
}

void AUBase::TellListeners(const std::shared_ptr<const PropertyListeners>& listeners, AudioUnit unit,
                           const PropertyChange& change) {
  const auto wantsIt = [&](const PropertyListener& listener) { return listener.id == change.id; };
  if (CallsUnderLock* const calls = CallsUnderLock::sInnermost) {
    if (listeners->Has(wantsIt)) calls->mChanges.Add(listeners, unit, change);
    return;
  }
  listeners->Call(wantsIt, [&](const PropertyListener& listener) {
    listener.procedure(listener.clientData, unit, change.id, change.scope, change.element);
  });
}

void AUBase::SetRenderNotification(AURenderCallback procedure, void* clientData) {
  if (!procedure) Throw(kParameterError);
  mNotifications.Edit(mGate, [&](auto& notifications) {
    const RenderNotification added{procedure, clientData};
    if (std::find(notifications.begin(), notifications.end(), added) == notifications.end()) {
      notifications.push_back(added);
    }
  });
}

void AUBase::RemoveRenderNotification(AURenderCallback procedure, void* clientData) {
  mNotifications.Edit(mGate, [&](auto& notifications) {
    std::erase(notifications, RenderNotification{procedure, clientData});
  });
  mGate.WaitForRender();
}
