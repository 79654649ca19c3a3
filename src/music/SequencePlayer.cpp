#include "music/SequencePlayer.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <mutex>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLRef.h"
#include "platform/threads/PerProcess.h"
#include "units/framework/AUBase.h"
#include "units/graph/AUGraphRetain.h"
#include "utility/HvHostTimeBase.h"

using std::chrono::microseconds;
using std::chrono::milliseconds;

namespace {

struct MIDIClient {
  MIDIClient() {
    const QLRef name = QLRef::Adopt(QLStringCreateWithUTF8("Quorvel MusicPlayer"));
    MIDIClientCreate(name, nullptr, nullptr, &client);
  }
  MIDIClientRef client = nullptr;
};

void SleepUntil(UInt64 hostTime) {
  const UInt64 now = HvHostTimeBase::GetCurrentTime();
  if (hostTime <= now) return;
  constexpr auto kLongest = std::chrono::nanoseconds(milliseconds(500));
  std::this_thread::sleep_for(
      std::min(kLongest, std::chrono::nanoseconds(HvHostTimeBase::ToNanoseconds(hostTime - now))));
}

}  // namespace

SequencePlayer::~SequencePlayer() {
  try {
    Stop();
  } catch (...) {
    mIsPlaying = false;  // the graph goes on without it
    mAwaitedStart->number = 0;
  }
  while (mAwaitedStart->givingUp != 0) std::this_thread::sleep_for(milliseconds(1));
  Unprepare(RenderGate::kForEver);
  if (mSequence) mSequence->Detach(*this);
  if (mPort) MIDIPortDispose(mPort);
}

/// Runs a change of the player, one at a time.
template <class Change>
void SequencePlayer::Control(Change&& change) {
  if (IsInsideCallback()) Throw(kMusicError_Playing);
  const AUBase::CallsUnderLock calls(mLock);  // listeners may wait for those who want the lock
  const HvMutex::Locker lock(mLock);
  const AUGraphUse use(mNodes.empty() ? nullptr : mSequence->GetGraph());
  change();
}

/// Runs a change during which nothing is played. User callbacks that come from it cannot control the player, either.
template <class Change>
void SequencePlayer::BetweenSlices(Change&& change) {
  for (;;) {
    {
      const RenderGate::Pass pass(mSequence->Gate());
      if (pass == RenderGate::kOpen) return change();
    }
    std::this_thread::sleep_for(microseconds(200));
  }
}

template <class Function>
void SequencePlayer::ForDestinations(Function&& function) {
  for (const auto& node : mNodes) function(*node);
  for (const auto& endpoint : mEndpoints) function(*endpoint);
}

void SequencePlayer::SetSequence(Sequence* sequence) {
  Control([&] {
    if (mIsPlaying) Throw(kMusicError_Playing);
    Unprepare();
    if (mSequence) mSequence->Detach(*this);
    mSequence = sequence;
    if (sequence) sequence->Attach(*this);
    GoTo(0);
  });
}

// Preparation

void SequencePlayer::Preroll() {
  Control([&] {
    if (!mSequence) Throw(kMusicError_NoSequence);
    if (mIsPlaying) return;
    const bool needsGraph =
        !std::ranges::all_of(mSequence->Tracks(), [](const auto& track) { return track->DestinationEndpoint(); });
    if (needsGraph) {
      // May point the tracks at its instrument.
      const AUGraph graph = mSequence->GetGraph();
      if (!graph) Throw(kParameterError);
      mSequence->PointNewTracksAtInstrument();
      ThrowIfError(AUGraphOpen(graph));
      ThrowIfError(AUGraphInitialize(graph));
    }
    Unprepare();
    const AUGraphUse use(needsGraph ? mSequence->GetGraph() : nullptr);
    mSequence->StartPublishing();
    mIsPrepared = true;
    try {
      MakeDestinations();
      if (!mEndpoints.empty()) SleepUntil(mLastMessages);
      Rewind();
    } catch (...) {
      Unprepare();
      throw;
    }
  });
}

void SequencePlayer::MakeDestinations() {
  for (const auto& track : mSequence->Tracks()) {
    if (const MIDIEndpointRef endpoint = track->DestinationEndpoint()) {
      auto place = std::ranges::find_if(mEndpoints, [&](const auto& other) { return other->Endpoint() == endpoint; });
      if (place == mEndpoints.end()) {
        if (!mPort) MIDIOutputPortCreate(PerProcess<MIDIClient>().client, nullptr, &mPort);
        mEndpoints.push_back(std::make_unique<EndpointDestination>(*this, *mSequence, mPort, endpoint));
        place = mEndpoints.end() - 1;
      }
      (*place)->AddTrack(track);
    } else {
      auto place =
          std::ranges::find_if(mNodes, [&](const auto& other) { return other->Node() == track->DestinationNode(); });
      if (place == mNodes.end()) {
        mNodes.push_back(std::make_unique<NodeDestination>(*this, *mSequence, track->DestinationNode()));
        place = mNodes.end() - 1;
      }
      (*place)->AddTrack(track);
    }
  }
}

void SequencePlayer::Unprepare(RenderGate::Patience patience) {
  const HvMutex::Locker lock(mLock);
  if (!mIsPrepared) return;
  const AUGraphUse use(mNodes.empty() ? nullptr : mSequence->GetGraph());
  if (!mNodes.empty()) {
    UnhookGraph();
    // A slice whose user callback takes its time may still be at work on them.
    const RenderGate::Pause pause(mSequence->Gate(), patience);
    UInt8 isRunning = false;
    AUGraphIsRunning(mSequence->GetGraph(), &isRunning);
    if (!isRunning) {
      for (const auto& node : mNodes) node->ResetUnit();
    }
  }
  AllNotesOff();
  mLastMessages = std::max(mLastMessages, EndOfSentMessages());
  mNodes.clear();
  mEndpoints.clear();
  mSequence->StopPublishing();
  mIsPrepared = false;
}

/// While nobody plays. Waits until MIDI destinations have room for the messages.
void SequencePlayer::AllNotesOff() {
  constexpr int kMostRounds = 50;
  for (int i = 0; i < kMostRounds; ++i) {
    CheckUnits();
    bool isSilent = true;
    ForDestinations([&](SequenceDestination& destination) { isSilent &= destination.AllNotesOff(); });
    if (isSilent) return;
    std::this_thread::sleep_for(milliseconds(10));
  }
}

void SequencePlayer::TrackIsHeard(SequenceTrack& track, bool isHeard) {
  // They see by themselves when it falls silent.
  if (!isHeard) return;
  // A callback keeps the destinations alive, and whoever has the lock may be waiting for it.
  const HvMutex::Locker lock(IsInsideCallback() ? nullptr : &mLock);
  ForDestinations([&](SequenceDestination& destination) { destination.CatchUp(track); });
}

/// When MIDI destinations get the last message that is on its way; 0 when none is.
UInt64 SequencePlayer::EndOfSentMessages() const {
  UInt64 end = 0;
  for (const auto& endpoint : mEndpoints) end = std::max(end, endpoint->EndTime());
  return end;
}

/// Comes before whatever the units are told.
void SequencePlayer::CheckUnits() {
  for (const auto& node : mNodes) node->CheckUnit();
}

/// False when the graph is not initialized, or has other units than those that were prepared.
bool SequencePlayer::IsGraphReady() const {
  if (mNodes.empty()) return true;
  UInt8 isInitialized = false;
  AUGraphIsInitialized(mSequence->GetGraph(), &isInitialized);
  return isInitialized && std::ranges::all_of(mNodes, [](const auto& node) { return node->CheckUnit(); });
}

/// Prepares the destinations for the start beat. Those of MIDI may have got some more before the stop.
void SequencePlayer::Rewind() {
  CheckUnits();
  BetweenSlices([&] {
    const Float64 sentTo = mNodes.empty() ? mStartBeat.load() : std::max<Float64>(mStartBeat, mEndpointEnd);
    GoTo(mStartBeat);
    mEndpointEnd = sentTo;
    for (const auto& node : mNodes) node->Chase(mStartBeat);
    for (const auto& endpoint : mEndpoints) endpoint->Chase(sentTo);
  });
}

/// The next slice is the first one and begins at the beat.
void SequencePlayer::GoTo(Float64 beat) {
  mStartBeat = mSliceStart = mSliceEnd = mEndpointEnd = beat;
  mStartTime = 0;
  mAnchor.Set({.beat = beat, .end = beat});
}

// Transport

void SequencePlayer::Start() {
  const std::shared_ptr<AwaitedStart> awaited = mAwaitedStart;
  UInt32 start = 0;
  Control([&] {
    if (!mSequence) Throw(kMusicError_NoSequence);
    if (mIsPlaying) return;
    if (mSequence->IsBeingPlayed()) Throw(kMusicError_Playing);
    if (!mIsPrepared || !IsGraphReady()) Preroll();
    if (!mNodes.empty()) {
      StartGraph();
      start = mLastStart;
    } else if (!mEndpoints.empty()) {
      StartThread();
    } else {
      Throw(kMusicError_Playing);
    }
  });
  // Without the lock: a listener that hears of the start may be the one who has the graph rendered. Or it has disposed
  // of the player.
  constexpr int kMostRounds = 100;
  const auto isOver = [&] { return start == 0 || awaited->number != start; };
  for (int i = 0; i < kMostRounds && !isOver(); ++i) std::this_thread::sleep_for(milliseconds(10));
  ++awaited->givingUp;
  if (isOver()) {
    --awaited->givingUp;
    return;
  }
  Control([&] {
    --awaited->givingUp;  // whoever disposes of the player needs the lock
    if (isOver()) return;
    AUGraphStop(mSequence->GetGraph());
    UnhookGraph();
    mIsPlaying = false;
    Rewind();  // a first slice may have come late
    Throw(kMusicError_Playing);
  });
}

void SequencePlayer::StartGraph() {
  const AUGraph graph = mSequence->GetGraph();
  const AUGraphUse use(graph);
  mAwaitedStart->number = ++mLastStart;
  try {
    HookGraph();
    ThrowIfError(AUGraphStart(graph));
  } catch (...) {
    UnhookGraph();
    throw;
  }
  mIsPlaying = true;
}

void SequencePlayer::Stop() {
  Control([&] {
    if (!mSequence) Throw(kMusicError_NoSequence);
    if (!mIsPlaying) return;
    if (!mNodes.empty()) {
      ThrowIfError(AUGraphStop(mSequence->GetGraph()));
    } else {
      mThread = {};
    }
    mIsPlaying = false;
    mAwaitedStart->number = 0;
    Unprepare();
    const Float64 sentTo = mEndpointEnd;
    GoTo(mSliceEnd);
    mEndpointEnd = sentTo;
  });
}

void SequencePlayer::SetPosition(Float64 beat) {
  Control([&] {
    if (!mSequence) Throw(kMusicError_NoSequence);
    beat = std::max(0.0, beat);
    if (std::isinf(beat)) Throw(kParameterError);
    if (!mIsPlaying) {
      Unprepare();
      GoTo(beat);
      return;
    }
    BetweenSlices([&] {
      mIsMoving = true;
      Anchor anchor = mAnchor.Get();
      anchor.end = Position();
      mAnchor.Set(anchor);
    });
    AllNotesOff();
    SleepUntil(EndOfSentMessages());
    CheckUnits();
    BetweenSlices([&] {
      GoTo(beat);
      ForDestinations([&](SequenceDestination& destination) { destination.Chase(beat); });
      if (mNodes.empty()) mStartTime = mSentTo = HvHostTimeBase::GetCurrentTime();
      mIsMoving = false;
    });
    if (mNodes.empty()) PlayAhead();
  });
}

void SequencePlayer::SetPlayRate(Float64 rate) {
  if (!(rate > 0 && std::isfinite(rate))) Throw(kParameterError);
  mPlayRate = rate;
}

// Time

/// Never behind the end of what was played: that is where a stop leaves it.
Float64 SequencePlayer::Position() const {
  const Anchor anchor = mAnchor.Get();
  if (anchor.end == anchor.beat) return anchor.beat;
  return std::min(BeatAt(anchor, HvHostTimeBase::GetCurrentTime()), anchor.end);
}

Float64 SequencePlayer::BeatOf(UInt64 hostTime) const {
  if (!mIsPlaying || mStartTime == 0) Throw(kMusicError_Playing);
  if (hostTime < mStartTime) Throw(kParameterError);
  return BeatAt(mAnchor.Get(), hostTime);
}

Float64 SequencePlayer::BeatAt(const Anchor& anchor, UInt64 hostTime) const {
  if (anchor.hostTime == 0 || hostTime == anchor.hostTime) return anchor.beat;
  const Float64 seconds = hostTime > anchor.hostTime
                              ? HvHostTimeBase::ToSeconds(hostTime - anchor.hostTime) * anchor.speed
                              : -HvHostTimeBase::ToSeconds(anchor.hostTime - hostTime) * anchor.earlierSpeed;
  return BeatAfter(anchor.beat, seconds);
}

/// A slice begins at that time. The one before it keeps its own speed.
void SequencePlayer::SetAnchor(UInt64 hostTime, Float64 speed, Float64 end) {
  mAnchor.Set({hostTime, mSliceStart, mAnchor.Get().speed, speed, end});
}

UInt64 SequencePlayer::HostTimeSinceStart(Float64 beat) const {
  if (!mIsPlaying || mStartTime == 0) Throw(kMusicError_Playing);
  if (!(beat >= mStartBeat)) Throw(kParameterError);
  const UInt64 hostTime = HostTimeOf(beat);
  if (hostTime == 0) Throw(kMusicError_Playing);  // it goes to another beat just now
  return hostTime;
}

UInt64 SequencePlayer::HostTimeOf(Float64 beat) const {
  const Anchor anchor = mAnchor.Get();
  if (anchor.hostTime == 0 || beat == anchor.beat) return anchor.hostTime;
  const auto maps = mSequence->Maps();
  const Float64 seconds = maps->tempo.SecondsOf(beat) - maps->tempo.SecondsOf(anchor.beat);
  if (seconds > 0) return anchor.hostTime + NanosecondsOf(seconds / anchor.speed);
  if (anchor.earlierSpeed == 0) return anchor.hostTime;
  return anchor.hostTime - std::min(anchor.hostTime, NanosecondsOf(-seconds / anchor.earlierSpeed));
}

Float64 SequencePlayer::BeatAfter(Float64 beat, Float64 seconds) const {
  const auto maps = mSequence->Maps();
  return maps->tempo.BeatsOf(maps->tempo.SecondsOf(beat) + seconds);
}

// By a graph

void SequencePlayer::HookGraph() {
  const AUGraph graph = mSequence->GetGraph();
  AUNode output;
  AudioUnit unit = nullptr;
  ThrowIfError(FindGraphNode(graph, kComponentType_OutputUnit, output));
  ThrowIfError(AUGraphNodeInfo(graph, output, nullptr, &unit));
  UInt32 size = sizeof mSampleRate;
  ThrowIfError(AudioUnitGetProperty(unit, kUnitProperty_SampleRate, kUnitScope_Output, 0, &mSampleRate, &size));
  if (!(mSampleRate > 0)) Throw(kUnitError_FormatNotSupported);
  for (const auto& node : mNodes) node->Hook();
  ThrowIfError(AUGraphAddRenderNotify(graph, Notify, this));
}

void SequencePlayer::UnhookGraph() {
  AUGraphRemoveRenderNotify(mSequence->GetGraph(), Notify, this);
  for (const auto& node : mNodes) node->Unhook();
}

OSStatus SequencePlayer::Notify(void* player, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 bus,
                                UInt32 frames, AudioBufferList*) {
  const bool isSlice = bus == 0 && frames != 0 && *ioActionFlags & kRenderAction_PreRender;
  if (isSlice) static_cast<SequencePlayer*>(player)->BeginSlice(*timeStamp, frames);
  return kNoError;
}

void SequencePlayer::BeginSlice(const AudioTimeStamp& timeStamp, UInt32 frames) {
  const RenderGate::Pass pass(mSequence->Gate());
  if (mIsMoving) mAwaitedStart->number = 0;  // another thread may move it again and again
  if (pass != RenderGate::kOpen || mIsMoving) return;
  const bool isFirst = mStartTime == 0;
  const Float64 end = timeStamp.sampleTime + frames;
  const Float64 leftOut = isFirst ? 0 : std::max(timeStamp.sampleTime - mNextFrame, 0.0);  // frames before it
  mNextFrame = end;

  const UInt64 hostTime =
      timeStamp.flags & kAudioTimeStamp_HostTimeValid ? timeStamp.hostTime : HvHostTimeBase::GetCurrentTime();
  const Float64 clockRate = timeStamp.flags & kAudioTimeStamp_RateScalarValid ? timeStamp.rateScalar : 1;
  const Float64 rate = mPlayRate;
  mSliceStart = leftOut == 0 ? mSliceEnd.load() : BeatAfter(mSliceEnd, leftOut / mSampleRate * rate);
  SetAnchor(hostTime, clockRate * rate, mSliceStart);
  mSliceEnd = BeatAfter(mSliceStart, frames / mSampleRate * rate);

  if (!mEndpoints.empty()) {
    // They stay some slices ahead.
    constexpr Float64 kLead = 0.02;  // seconds
    if (isFirst) {
      const Float64 lead = std::ceil(kLead * mSampleRate / frames) * frames;
      mEndpointEnd = std::max(mEndpointEnd, BeatAfter(mSliceEnd, lead / mSampleRate * rate));
    } else {
      mEndpointEnd = BeatAfter(mEndpointEnd, (leftOut + frames) / mSampleRate * rate);
    }
    PlayEndpointsTo(mEndpointEnd);
    mSentTo = HostTimeOf(mEndpointEnd);
  }
  if (isFirst) mStartTime = hostTime;
  mAwaitedStart->number = 0;
}

void SequencePlayer::PlayEndpointsTo(Float64 beat) {
  for (const auto& endpoint : mEndpoints) {
    endpoint->SkipTo(mSliceStart, mPlayRate);
    endpoint->PlayTo(beat);
  }
}

// By the thread

void SequencePlayer::StartThread() {
  BetweenSlices([&] { mStartTime = mSentTo = HvHostTimeBase::GetCurrentTime(); });
  mThread = std::jthread([this](std::stop_token stop) {
    BeginOwnThread("Music player");
    SetThreadPolicy(CurrentThread(), {.priority = kThreadPriorityHighest});
    std::mutex mutex;
    std::condition_variable_any stopped;
    std::unique_lock lock(mutex);
    while (!stopped.wait_for(lock, stop, milliseconds(100), [&] { return stop.stop_requested(); })) PlayAhead();
  });
  mIsPlaying = true;  // user callbacks may ask for times
  PlayAhead();
}

/// Sends what is due until some time after the next call.
void SequencePlayer::PlayAhead() {
  const RenderGate::Pass pass(mSequence->Gate());
  if (pass != RenderGate::kOpen || mIsMoving) return;
  constexpr Float64 kAhead = 0.15;  // seconds
  const UInt64 now = HvHostTimeBase::GetCurrentTime();
  const UInt64 end = now + HvHostTimeBase::FromSeconds(kAhead);
  const Float64 rate = mPlayRate;
  mSliceStart = mSliceEnd.load();
  if (now > mSentTo + HvHostTimeBase::FromSeconds(SequenceDestination::kMostLate)) {  // the program stood still
    mSliceStart = BeatAfter(mSliceStart, HvHostTimeBase::ToSeconds(now - mSentTo) * rate);
    mSentTo = now;
  }
  mSliceEnd = BeatAfter(mSliceStart, HvHostTimeBase::ToSeconds(end - mSentTo) * rate);
  SetAnchor(mSentTo, rate, mSliceEnd);
  PlayEndpointsTo(mSliceEnd);
  mSentTo = end;
}
