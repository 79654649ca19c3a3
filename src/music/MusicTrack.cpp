#include "music/MusicCall.h"

namespace {

/// A setting that applications reach by its number.
struct TrackProperty {
  UInt32 size;
  void (*get)(const SequenceTrack& track, void* outValue);
  void (*set)(SequenceTrack& track, const void* value);  // null when it can only be read
};

template <class Value, auto getter, auto setter>
constexpr TrackProperty Property() {
  return {sizeof(Value),
          [](const SequenceTrack& track, void* outValue) {
            const Value value = (track.*getter)();
            std::memcpy(outValue, &value, sizeof value);
          },
          [](SequenceTrack& track, const void* value) { (track.*setter)(LoadNative<Value>(value)); }};
}

bool IsTempoTrack(const SequenceTrack& track) { return &track == &track.GetSequence().TempoTrack(); }

void GetResolution(const SequenceTrack& track, void* outValue) {
  if (!IsTempoTrack(track)) Throw(kParameterError);
  const SInt16 resolution = track.GetSequence().Resolution();
  std::memcpy(outValue, &resolution, sizeof resolution);
}

/// In the order of their numbers.
constexpr TrackProperty kProperties[] = {
    Property<MusicTrackLoopInfo, &SequenceTrack::LoopInfo, &SequenceTrack::SetLoopInfo>(),
    Property<Float64, &SequenceTrack::Offset, &SequenceTrack::SetOffset>(),
    Property<UInt8, &SequenceTrack::IsMuted, &SequenceTrack::SetMuted>(),
    Property<UInt8, &SequenceTrack::IsSoloed, &SequenceTrack::SetSoloed>(),
    Property<UInt32, &SequenceTrack::IsAutomation, &SequenceTrack::SetAutomation>(),
    Property<Float64, &SequenceTrack::Length, &SequenceTrack::SetLength>(),
    {sizeof(SInt16), GetResolution, nullptr}};

void RequireTempoTrack(const SequenceTrack& track) {
  if (!IsTempoTrack(track)) Throw(kMusicError_TrackKind);
}

void RefuseAutomationTrack(const SequenceTrack& track) {
  if (track.IsAutomation()) Throw(kMusicError_TrackKind);
}

/// Any event but a parameter's.
OSStatus NewEvent(MusicTrack ref, Float64 time, MusicEventKind kind, const void* record) {
  if (!record) return kParameterError;
  return MusicCall(ref, [&](SequenceTrack& track) {
    RefuseAutomationTrack(track);
    track.Add(MusicEvent(kind, time, record));
  });
}

/// From the bytes of a MIDI file.
void NewTempo(SequenceTrack& track, Float64 time, ByteSpan bytes) {
  track.GetSequence().AddTempo(time, TempoOfMicroseconds(ByteReader(bytes, kParameterError).Be24()));
}

}  // namespace

// What plays it

OSStatus MusicTrackGetSequence(MusicTrack track, MusicSequence* outSequence) {
  return MusicAnswer(track, outSequence, [](SequenceTrack& found) { return found.GetSequence().GetRef(); });
}

OSStatus MusicTrackSetDestNode(MusicTrack track, AUNode node) {
  return MusicCall(track, [&](SequenceTrack& found) { found.SetDestination(node); });
}

OSStatus MusicTrackGetDestNode(MusicTrack track, AUNode* outNode) {
  return MusicCall(track, [&](SequenceTrack& found) {
    if (found.DestinationEndpoint()) Throw(kMusicError_TrackKind);
    if (!outNode) Throw(kParameterError);
    *outNode = found.DestinationNode();
  });
}

OSStatus MusicTrackSetDestMIDIEndpoint(MusicTrack track, MIDIEndpointRef endpoint) {
  return MusicCall(track, [&](SequenceTrack& found) { found.SetDestination(endpoint); });
}

OSStatus MusicTrackGetDestMIDIEndpoint(MusicTrack track, MIDIEndpointRef* outEndpoint) {
  return MusicCall(track, [&](SequenceTrack& found) {
    if (!found.DestinationEndpoint()) Throw(kMusicError_TrackKind);
    if (!outEndpoint) Throw(kParameterError);
    *outEndpoint = found.DestinationEndpoint();
  });
}

// Settings

OSStatus MusicTrackSetProperty(MusicTrack track, UInt32 propertyID, const void* data) {
  if (!data || propertyID >= std::size(kProperties) || !kProperties[propertyID].set) return kParameterError;
  return MusicCall(track, [&](SequenceTrack& found) { kProperties[propertyID].set(found, data); });
}

OSStatus MusicTrackGetProperty(MusicTrack track, UInt32 propertyID, void* outData, UInt32* outLength) {
  const bool exists = propertyID < std::size(kProperties);
  if (outLength) *outLength = exists ? kProperties[propertyID].size : 0;
  if (!exists) return kParameterError;
  return MusicCall(track, [&](SequenceTrack& found) {
    if (outData) kProperties[propertyID].get(found, outData);
  });
}

// Edits

OSStatus MusicTrackMoveEvents(MusicTrack track, Float64 startTime, Float64 endTime, Float64 moveTime) {
  return MusicCall(track, [&](SequenceTrack& found) { found.Move({startTime, endTime}, moveTime); });
}

OSStatus MusicTrackClear(MusicTrack track, Float64 startTime, Float64 endTime) {
  return MusicCall(track, [&](SequenceTrack& found) { found.Clear({startTime, endTime}); });
}

OSStatus MusicTrackCut(MusicTrack track, Float64 startTime, Float64 endTime) {
  return MusicCall(track, [&](SequenceTrack& found) { found.Cut({startTime, endTime}); });
}

OSStatus MusicTrackMerge(MusicTrack source, Float64 startTime, Float64 endTime, MusicTrack destination,
                         Float64 insertTime) {
  return MusicCall(source, [&](SequenceTrack& from) {
    return MusicCall(destination, [&](SequenceTrack& to) { to.Merge(from, {startTime, endTime}, insertTime); });
  });
}

OSStatus MusicTrackCopyInsert(MusicTrack source, Float64 startTime, Float64 endTime, MusicTrack destination,
                              Float64 insertTime) {
  return MusicCall(source, [&](SequenceTrack& from) {
    return MusicCall(destination, [&](SequenceTrack& to) { to.CopyInsert(from, {startTime, endTime}, insertTime); });
  });
}

// New events

OSStatus MusicTrackNewMIDINoteEvent(MusicTrack track, Float64 time, const MIDINoteMessage* message) {
  return NewEvent(track, time, kMusicEvent_MIDINote, message);
}

OSStatus MusicTrackNewMIDIChannelEvent(MusicTrack track, Float64 time, const MIDIChannelMessage* message) {
  return NewEvent(track, time, kMusicEvent_MIDIChannel, message);
}

OSStatus MusicTrackNewMIDIRawDataEvent(MusicTrack track, Float64 time, const MIDIRawData* rawData) {
  if (!rawData) return kParameterError;
  return MusicCall(track, [&](SequenceTrack& found) {
    RefuseAutomationTrack(found);
    const ByteSpan bytes(rawData->data, rawData->length);
    constexpr size_t kMetaHeader = 3;  // 0xFF, the type and the length
    const bool isMeta = bytes.size() >= 2 && bytes[0] == 0xFF;
    if (isMeta && bytes[1] == kMeta_TimeSignature) {
      RequireTempoTrack(found);
      if (bytes.size() != kMetaHeader + 4) Throw(kParameterError);
      found.Add(MusicEvent::Meta(time, kMeta_TimeSignature, bytes.subspan(kMetaHeader)));
    } else if (isMeta && bytes[1] == kMeta_Tempo) {
      RequireTempoTrack(found);
      if (bytes.size() != kMetaHeader + 3) Throw(kParameterError);
      NewTempo(found, time, bytes.subspan(kMetaHeader));
    } else {
      found.Add(MusicEvent(kMusicEvent_MIDIRawData, time, rawData));
    }
  });
}

OSStatus MusicTrackNewMetaEvent(MusicTrack track, Float64 time, const MIDIMetaEvent* metaEvent) {
  if (!metaEvent) return kParameterError;
  return MusicCall(track, [&](SequenceTrack& found) {
    RefuseAutomationTrack(found);
    const UInt8 type = metaEvent->metaEventType;
    if (type == kMeta_Tempo || type == kMeta_TimeSignature || type == kMeta_SMPTEOffset) RequireTempoTrack(found);
    if (type == kMeta_Tempo) {
      NewTempo(found, time, {metaEvent->data, metaEvent->dataLength});
    } else {
      found.Add(MusicEvent(kMusicEvent_Meta, time, metaEvent));
    }
  });
}

OSStatus MusicTrackNewExtendedNoteEvent(MusicTrack track, Float64 time, const ExtendedNoteOnEvent* note) {
  return NewEvent(track, time, kMusicEvent_ExtendedNote, note);
}

OSStatus MusicTrackNewParameterEvent(MusicTrack track, Float64 time, const ParameterEvent* parameter) {
  return MusicCall(track, [&](SequenceTrack& found) { found.Add(MusicEvent(kMusicEvent_Parameter, time, parameter)); });
}

OSStatus MusicTrackNewAUPresetEvent(MusicTrack track, Float64 time, const AUPresetEvent* preset) {
  return MusicCall(track, [&](SequenceTrack& found) {
    RefuseAutomationTrack(found);
    found.Add(MusicEvent(kMusicEvent_AUPreset, time, preset));
  });
}

OSStatus MusicTrackNewUserEvent(MusicTrack track, Float64 time, const MusicEventUserData* userData) {
  return NewEvent(track, time, kMusicEvent_User, userData);
}

OSStatus MusicTrackNewExtendedTempoEvent(MusicTrack track, Float64 time, Float64 beatsPerMinute) {
  return MusicCall(track, [&](SequenceTrack& found) {
    RequireTempoTrack(found);
    found.GetSequence().AddTempo(time, beatsPerMinute);
  });
}
