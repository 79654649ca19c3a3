#include <limits.h>
#include <unistd.h>

#include "Quillon/Quillon.h"
#include "music/MelodyReader.h"
#include "music/MidiFileReader.h"
#include "music/MidiFileWriter.h"
#include "music/MusicCall.h"
#include "music/SequenceInfo.h"
#include "platform/runtime/QLPropertyListFile.h"

namespace {

OSStatus Load(MusicSequence ref, QLDataRef data, OSType fileType, UInt32 flags) {
  return MusicCall(ref, [&](Sequence& sequence) {
    const ByteSpan bytes(QLDataGetBytePtr(data), QLDataGetLength(data));
    if (fileType == kMusicFile_iMelody) {
      ReadMelody(sequence, bytes);
    } else {
      ReadMidiFile(sequence, bytes, flags);
    }
  });
}

/// The sequence as a file with that resolution, or its own one for 0.
QLRef Save(Sequence& sequence, SInt16 resolution) {
  const std::vector<UInt8> bytes = WriteMidiFile(sequence, resolution != 0 ? resolution : sequence.Resolution());
  return QLRef::Adopt(QLDataCreate(bytes.data(), bytes.size()));
}

void SaveToURL(const QLRef& data, QLURLRef url) {
  char path[PATH_MAX];
  constexpr mode_t kUsualMode = 0666;
  if (!QLURLGetFileSystemPath(url, path, sizeof path) || !QLReplaceFile(path, data, kUsualMode))
    Throw(kMusicError_FileAccess);
}

bool Exists(QLURLRef url) {
  char path[PATH_MAX];
  return QLURLGetFileSystemPath(url, path, sizeof path) && access(path, F_OK) == 0;
}

}  // namespace

OSStatus NewMusicSequence(MusicSequence* outSequence) {
  if (!outSequence) return kParameterError;
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&] {
    *outSequence = (new Sequence)->GetRef();
    return kNoError;
  });
}

OSStatus DisposeMusicSequence(MusicSequence sequence) {
  return MusicCall(sequence, [](Sequence& found) {
    if (found.IsHeld()) Throw(kMusicError_SequenceInUse);
    delete &found;
  });
}

// Tracks

OSStatus MusicSequenceNewTrack(MusicSequence sequence, MusicTrack* outTrack) {
  return MusicAnswer(sequence, outTrack, [](Sequence& found) {
    const auto track = std::make_shared<SequenceTrack>(found);
    found.Add(track);
    return track->GetRef();
  });
}

OSStatus MusicSequenceDisposeTrack(MusicSequence sequence, MusicTrack track) {
  return MusicCall(sequence, [&](Sequence& found) {
    if (found.IsBeingPlayed()) Throw(kMusicError_Playing);
    return MusicCall(track, [&](SequenceTrack& unwanted) {
      if (found.IndexOf(unwanted) == found.Tracks().size()) Throw(kParameterError);
      found.PrepareForChange();
      found.Remove(unwanted);
    });
  });
}

OSStatus MusicSequenceGetTrackCount(MusicSequence sequence, UInt32* outNumberOfTracks) {
  return MusicAnswer(sequence, outNumberOfTracks,
                     [](Sequence& found) { return static_cast<UInt32>(found.Tracks().size()); });
}

OSStatus MusicSequenceGetIndTrack(MusicSequence sequence, UInt32 index, MusicTrack* outTrack) {
  return MusicAnswer(sequence, outTrack, [&](Sequence& found) {
    if (index >= found.Tracks().size()) Throw(kMusicError_TrackIndex);
    return found.Tracks()[index]->GetRef();
  });
}

OSStatus MusicSequenceGetTrackIndex(MusicSequence sequence, MusicTrack track, UInt32* outIndex) {
  return MusicCall(sequence, [&](Sequence& found) {
    return MusicAnswer(track, outIndex, [&](SequenceTrack& wanted) {
      const size_t index = found.IndexOf(wanted);
      if (index == found.Tracks().size()) Throw(kMusicError_TrackNotFound);
      return static_cast<UInt32>(index);
    });
  });
}

OSStatus MusicSequenceGetTempoTrack(MusicSequence sequence, MusicTrack* outTrack) {
  return MusicAnswer(sequence, outTrack, [](Sequence& found) { return found.TempoTrack().GetRef(); });
}

OSStatus MusicSequenceReverse(MusicSequence sequence) {
  return MusicCall(sequence, [](Sequence& found) { found.Reverse(); });
}

// What plays it

OSStatus MusicSequenceSetAUGraph(MusicSequence sequence, AUGraph graph) {
  return MusicCall(sequence, [&](Sequence& found) { found.SetGraph(graph); });
}

OSStatus MusicSequenceGetAUGraph(MusicSequence sequence, AUGraph* outGraph) {
  return MusicAnswer(sequence, outGraph, [](Sequence& found) { return found.GetGraph(); });
}

OSStatus MusicSequenceSetMIDIEndpoint(MusicSequence sequence, MIDIEndpointRef endpoint) {
  return MusicCall(sequence, [&](Sequence& found) {
    for (const auto& track : found.Tracks()) track->SetDestination(endpoint);
  });
}

OSStatus MusicSequenceSetUserCallback(MusicSequence sequence, MusicSequenceUserCallback callback, void* clientData) {
  return MusicCall(sequence, [&](Sequence& found) { found.SetUserCallback({callback, clientData}); });
}

// Files

OSStatus MusicSequenceFileLoad(MusicSequence sequence, QLURLRef url, OSType fileTypeHint, UInt32 flags) {
  if (!url) return kParameterError;
  QLDataRef bytes = nullptr;
  const bool isThere = QLURLCreateDataAndPropertiesFromResource(url, &bytes);
  const QLRef data = QLRef::Adopt(bytes);
  return isThere ? Load(sequence, data, fileTypeHint, flags) : kMusicError_FileAccess;
}

OSStatus MusicSequenceFileLoadData(MusicSequence sequence, QLDataRef data, OSType fileTypeHint, UInt32 flags) {
  if (QLGetTypeID(data) != kQLType_Data) return kParameterError;
  return Load(sequence, data, fileTypeHint, flags);
}

OSStatus MusicSequenceFileCreate(MusicSequence sequence, QLURLRef url, OSType fileType, UInt32 flags,
                                 SInt16 resolution) {
  if (!sequence) return kParameterError;
  if (fileType == kMusicFile_iMelody) return kUnimplementedError;
  if (!url) return kParameterError;
  return MusicCall(sequence, [&](Sequence& found) {
    if (!(flags & kMusicFileCreate_Replace) && Exists(url)) Throw(kMusicError_FileExists);
    SaveToURL(Save(found, resolution), url);
  });
}

OSStatus MusicSequenceFileCreateData(MusicSequence sequence, OSType fileType, UInt32, SInt16 resolution,
                                     QLDataRef* outData) {
  if (!outData) return kParameterError;
  if (fileType == kMusicFile_iMelody) return kUnimplementedError;
  return MusicAnswer(sequence, outData, [&](Sequence& found) { return Save(found, resolution).Release<QLDataRef>(); });
}

// Time

OSStatus MusicSequenceSetSequenceType(MusicSequence sequence, OSType type) {
  return MusicCall(sequence, [&](Sequence& found) { found.SetType(type); });
}

OSStatus MusicSequenceGetSequenceType(MusicSequence sequence, OSType* outType) {
  return MusicAnswer(sequence, outType, [](Sequence& found) { return found.Type(); });
}

OSStatus MusicSequenceGetSecondsForBeats(MusicSequence sequence, Float64 beats, Float64* outSeconds) {
  if (!(beats >= 0)) return kParameterError;
  return MusicAnswer(sequence, outSeconds, [&](Sequence& found) { return found.Maps()->tempo.SecondsOf(beats); });
}

OSStatus MusicSequenceGetBeatsForSeconds(MusicSequence sequence, Float64 seconds, Float64* outBeats) {
  if (!(seconds >= 0)) return kParameterError;
  return MusicAnswer(sequence, outBeats, [&](Sequence& found) { return found.Maps()->tempo.BeatsOf(seconds); });
}

OSStatus MusicSequenceBeatsToBarBeatTime(MusicSequence sequence, Float64 beats, UInt32 subbeatDivisor,
                                         HvBarBeatTime* outBarBeatTime) {
  return MusicAnswer(sequence, outBarBeatTime, [&](Sequence& found) {
    return found.Maps()->meter.BarBeatTimeOf(beats, static_cast<UInt16>(subbeatDivisor));
  });
}

OSStatus MusicSequenceBarBeatTimeToBeats(MusicSequence sequence, const HvBarBeatTime* barBeatTime, Float64* outBeats) {
  if (!barBeatTime) return kParameterError;
  return MusicAnswer(sequence, outBeats, [&](Sequence& found) { return found.Maps()->meter.BeatsOf(*barBeatTime); });
}

QLDictionaryRef MusicSequenceGetInfoDictionary(MusicSequence sequence) {
  QLDictionaryRef info = nullptr;
  MusicAnswer(sequence, &info, [](Sequence& found) { return MakeSequenceInfo(found).Release<QLDictionaryRef>(); });
  return info;
}
