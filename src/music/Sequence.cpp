#include "music/Sequence.h"

#include <algorithm>

Sequence::Sequence() : mTempoTrack(std::make_shared<SequenceTrack>(*this, &mTempoLock)) {
  mMaps.Set(mGate, std::make_shared<const SequenceMaps>());
}

// Tracks

void Sequence::Add(std::shared_ptr<SequenceTrack> track) {
  if (mPublishings != 0) track->Publish();
  mTracks.push_back(track);
  AUNode node;
  if (track->DestinationNode() != SequenceTrack::kNoNode || !CanChange() || !GetGraph()) return;
  if (FindGraphNode(mGraph.Get(), kComponentType_MusicDevice, node) == kNoError) track->SetDestination(node);
}

void Sequence::Remove(const SequenceTrack& track) { mTracks.erase(mTracks.begin() + IndexOf(track)); }

size_t Sequence::IndexOf(const SequenceTrack& track) const {
  return std::ranges::find(mTracks, &track, &std::shared_ptr<SequenceTrack>::get) - mTracks.begin();
}

void Sequence::TrackChanged(SequenceTrack& track) {
  if (&track == mTempoTrack.get()) {
    if (mPublishings == 0) {
      mAreMapsOld = true;
    } else {
      MakeMaps();  // renders go on with the present ones until then
    }
  } else if (track.Picture()) {
    track.Publish();
  }
}

void Sequence::SoloChanged() {
  const bool isAnySoloed = std::ranges::any_of(mTracks, [](const auto& track) { return track->IsSoloed(); });
  for (const auto& track : mTracks) track->SetAllowed(!isAnySoloed || track->IsSoloed());
}

void Sequence::Reverse() {
  for (const auto& track : mTracks) track->Reverse();
}

// Time

/// Those of a long tempo track take their time: edits that nobody plays leave them to whoever asks first.
std::shared_ptr<const SequenceMaps> Sequence::Maps() const {
  if (mAreMapsOld) UpdateMaps();
  return mMaps.Get(mGate);
}

void Sequence::UpdateMaps() const {
  const HvMutex::Locker lock(mTempoLock);
  if (mAreMapsOld) MakeMaps();
  mAreMapsOld = false;
}

void Sequence::MakeMaps() const { mMaps.Set(mGate, std::make_shared<const SequenceMaps>(mTempoTrack->Events())); }

void Sequence::SetResolution(SInt16 resolution) {
  constexpr SInt16 kMilliseconds = -25 * 256 + 40;  // 25 frames of 40 ticks
  mResolution = resolution != 0 ? resolution : mType == kSequenceType_Seconds ? kMilliseconds : SInt16{480};
}

void Sequence::SetType(OSType type) {
  const bool isClock = type == kSequenceType_Seconds || type == kSequenceType_Samples;
  if (type != mType && isClock && HasTempo()) Throw(kMusicError_SequenceType);
  mType = type;
}

bool Sequence::HasTempo() const {
  return std::ranges::find(mTempoTrack->Events(), UInt32{kMusicEvent_ExtendedTempo}, &MusicEvent::Kind) !=
         mTempoTrack->Events().end();
}

void Sequence::AddTempo(Float64 time, Float64 beatsPerMinute) {
  if (mType != kSequenceType_Beats && HasTempo()) Throw(kMusicError_SequenceType);
  mTempoTrack->Add(MusicEvent(kMusicEvent_ExtendedTempo, time, &beatsPerMinute));
}

// Graph

AUGraph Sequence::GetGraph() {
  if (!mGraph.Get() && mGraph.MakeDefault()) PointTracksAtInstrument();
  return mGraph.Get();
}

void Sequence::SetGraph(AUGraph graph) {
  if (graph && graph == mGraph.Get() && mGraph.IsDefault()) return;
  PrepareForChange();
  mGraph.Set(graph);
  GetGraph();
  PointTracksAtInstrument();
}

void Sequence::PointTracksAtInstrument(bool isOnlyForNew) {
  AUNode node;
  if (!CanChange() || FindGraphNode(mGraph.Get(), kComponentType_MusicDevice, node) != kNoError) return;
  for (const auto& track : mTracks) {
    const bool isNew = !track->DestinationEndpoint() && track->DestinationNode() == SequenceTrack::kNoNode;
    if (isNew || !isOnlyForNew) track->SetDestination(node);
  }
}

// Players

bool Sequence::IsBeingPlayed() const { return std::ranges::any_of(mPlayers, &SequenceHolder::IsPlaying); }

void Sequence::PrepareForChange() {
  if (!CanChange()) Throw(kMusicError_Playing);
  for (SequenceHolder* player : mPlayers) player->Unprepare();
}

void Sequence::TellPlayers(SequenceTrack& track, bool isHeard) {
  for (SequenceHolder* player : mPlayers) player->TrackIsHeard(track, isHeard);
}

void Sequence::SetUserCallback(const UserCallback& callback) {
  mUserCallback.Set(mGate, callback.function ? std::make_shared<const UserCallback>(callback) : nullptr);
}

void Sequence::StartPublishing() {
  {
    const HvMutex::Locker lock(mTempoLock);
    if (mPublishings++ != 0) return;
    UpdateMaps();
  }
  for (const auto& track : mTracks) track->Publish();
}

void Sequence::StopPublishing() {
  {
    const HvMutex::Locker lock(mTempoLock);
    if (--mPublishings != 0) return;
  }
  for (const auto& track : mTracks) track->Unpublish();
}

void Sequence::PrintObject(FILE* file) {
  const char* type = mType == kSequenceType_Beats     ? "beats"
                     : mType == kSequenceType_Seconds ? "seconds"
                     : mType == kSequenceType_Samples ? "samples"
                                                      : "unknown";
  fprintf(file, "Sequence @%p\nNumTracks = %zu, Type = %s\n* * TempoTrack * *\n", static_cast<void*>(this),
          mTracks.size(), type);
  mTempoTrack->PrintObject(file);
  for (size_t i = 0; i < mTracks.size(); ++i) {
    fprintf(file, "* * Track %zu * *\n", i + 1);
    mTracks[i]->PrintObject(file);
  }
  fputc('\n', file);
}
