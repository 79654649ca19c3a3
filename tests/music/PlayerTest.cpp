#include <atomic>
#include <bit>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>
#include <thread>

#include "Music.h"
#include "platform/threads/HostClock.h"
#include "support/MIDIReceiver.h"
#include "support/Organ.h"
#include "support/RealTime.h"

using testing::ElementsAre;

namespace {

constexpr Float64 kSampleRate = 44100;

/// A player whose sequence goes to an organ in a graph. A thread renders the graph whenever it runs, as fast as the
/// machine can: time is what the time stamps say.
class PlayerTest : public testing::Test {
 protected:
  PlayerTest() {
    AudioComponentDescription organ;
    AudioComponentGetDescription(TestComponent<Organ, AUMusicLookup>(kComponentType_MusicDevice), &organ);
    constexpr AudioComponentDescription kOutput{kComponentType_OutputUnit, kUnitSubtype_GenericOutput,
                                                kComponentManufacturer_Quorvel};
    AUNode source, output;
    EXPECT_EQ(NewAUGraph(&mGraph), 0);
    EXPECT_EQ(AUGraphAddNode(mGraph, &organ, &source), 0);
    EXPECT_EQ(AUGraphAddNode(mGraph, &kOutput, &output), 0);
    EXPECT_EQ(AUGraphConnectNodeInput(mGraph, source, 0, output, 0), 0);
    EXPECT_EQ(AUGraphOpen(mGraph), 0);
    EXPECT_EQ(AUGraphNodeInfo(mGraph, output, nullptr, &mOutput), 0);
    EXPECT_EQ(AUGraphNodeInfo(mGraph, source, nullptr, &mOrgan), 0);
    EXPECT_EQ(MusicSequenceSetAUGraph(mMusic, mGraph), 0);
    EXPECT_EQ(NewMusicPlayer(&mPlayer), 0);
    EXPECT_EQ(MusicPlayerSetSequence(mPlayer, mMusic), 0);
  }
  ~PlayerTest() override {
    EndRendering();
    EXPECT_EQ(DisposeMusicPlayer(mPlayer), 0);
    EXPECT_EQ(MusicSequenceSetAUGraph(mMusic, nullptr), 0);
    EXPECT_EQ(DisposeAUGraph(mGraph), 0);
  }

  /// Plays so many frames and returns what is heard.
  std::vector<Float32> Play(size_t frames) {
    Render(frames);
    EXPECT_EQ(MusicPlayerStart(mPlayer), 0);
    std::vector<Float32> heard = Wait();
    EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
    return heard;
  }
  void Render(size_t frames) {
    mHeard.clear();
    mRenderer = std::thread([this, frames] {
      constexpr UInt32 kSlices[] = {512, 256, 1024, 441};
      for (int i = 0; mHeard.size() < frames && !mIsDone; ++i) {
        UInt32 isRunning = 0, size = sizeof isRunning;
        AudioUnitGetProperty(mOutput, kUnitProperty_IsRunning, kUnitScope_Global, 0, &isRunning, &size);
        if (!isRunning) {
          std::this_thread::yield();
          continue;
        }
        RenderSlice(kSlices[i % std::size(kSlices)]);
      }
    });
  }
  void EndRendering() {
    mIsDone = true;
    if (mRenderer.joinable()) mRenderer.join();
    mIsDone = false;
  }
  std::vector<Float32> Wait() {
    mRenderer.join();
    return std::move(mHeard);
  }
  void RenderSlice(UInt32 frames) {
    ChannelSamples samples(2, frames);
    AudioTimeStamp time = SampleTime(mFrame);
    time.flags |= kAudioTimeStamp_HostTimeValid;
    time.hostTime = kHostStart + static_cast<UInt64>(mFrame / kSampleRate * 1e9);
    AudioBufferList& data = samples.Prepare();
    {
      std::optional<RealTime> realTime;
      if (!mMayEdit) realTime.emplace();
      const OSStatus status = AudioUnitRender(mOutput, nullptr, &time, 0, frames, &data);
      EXPECT_TRUE(status == 0 || !mOrgan) << status;
    }
    constexpr Float32 kOne = 1 << 24;  // the samples are fixed-point
    for (const Float32 sample : samples[0]) mHeard.push_back(std::bit_cast<SInt32>(sample) / kOne);
    mFrame += frames;
    if (!mOrgan) return;
    Float32 stop = -1;
    EXPECT_EQ(AudioUnitGetParameter(mOrgan, 0, kUnitScope_Global, 0, &stop), 0);
    mStops.emplace_back(mHeard.size(), stop);
  }
  Float64 Position() const {
    Float64 beats = -1;
    EXPECT_EQ(MusicPlayerGetTime(mPlayer, &beats), 0);
    return beats;
  }

  /// Where a signal rises, in beats at the usual tempo.
  static Times Onsets(const std::vector<Float32>& heard, Float64 framesPerBeat = kSampleRate / 2) {
    Times onsets;
    for (size_t i = 0; i < heard.size(); ++i) {
      if (heard[i] > (i == 0 ? 0 : heard[i - 1])) onsets.push_back(std::round(i / framesPerBeat * 1e3) / 1e3);
    }
    return onsets;
  }

  static constexpr UInt64 kHostStart = 1'000'000'000;

  AUGraph mGraph = nullptr;
  AudioUnit mOutput = nullptr;
  AudioUnit mOrgan = nullptr;  // none: nothing may be heard
  const Music mMusic;
  MusicPlayer mPlayer = nullptr;
  std::thread mRenderer;
  std::atomic<bool> mIsDone = false;
  bool mMayEdit = false;  // inside a render, which takes memory
  std::vector<Float32> mHeard;
  std::vector<std::pair<size_t, Float32>> mStops;  // the organ's parameter behind so many frames
  Float64 mFrame = 0;
};

TEST_F(PlayerTest, NotesComeAtTheirFrames) {
  mMusic.Notes({0, 1, 2});
  EXPECT_EQ(MusicTrackNewExtendedTempoEvent(mMusic.Tempo(), 2, 30), 0);  // inside a slice
  for (const Float64 rate : {1.0, 2.0}) {
    SCOPED_TRACE(rate);
    EXPECT_EQ(MusicPlayerSetTime(mPlayer, 0), 0);
    EXPECT_EQ(MusicPlayerSetPlayRateScalar(mPlayer, rate), 0);
    const std::vector<Float32> heard = Play(60'000);
    EXPECT_EQ(Onsets(heard, 22'050 / rate), (Times{0, 1, 2}));
    EXPECT_EQ(heard[static_cast<size_t>(22'050 / rate * 0.24)], 100);
    EXPECT_EQ(heard[static_cast<size_t>(22'050 / rate * 0.26)], 0);
  }
}

TEST_F(PlayerTest, GoesOnWhereItStopped) {
  mMusic.Notes({0, 0.5, 1, 1.5, 2, 2.5, 3, 3.5, 4});
  const size_t first = Onsets(Play(20'000)).size();
  const Float64 stopped = Position();
  EXPECT_GT(stopped, 0.9);
  const size_t second = Onsets(Play(80'000)).size();
  EXPECT_EQ(first + second, 9u);  // each once
  EXPECT_EQ(MusicPlayerSetTime(mPlayer, 3.25), 0);
  EXPECT_EQ(Position(), 3.25);
  EXPECT_EQ(Onsets(Play(30'000)), (Times{0.25, 0.75}));
}

/// The device or the whole program may have stood still for a while.
TEST_F(PlayerTest, SkipsTheNotesThatItMissed) {
  const MusicTrack track = mMusic.Notes({0, 1, 2, 3, 4, 5, 6, 7});
  for (int i = 0; i < 20'000; ++i) Music::AddNote(track, 2 + i * 1e-5, 60, 1e-5f);
  const ParameterEvent event{0, kUnitScope_Global, 0, 1};
  ASSERT_EQ(MusicTrackNewParameterEvent(track, 3, &event), 0);
  Render(20'000);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  const Float64 beats = Wait().size() / 22'050. + 6;
  mFrame += 6 * 22'050;
  mStops.clear();
  Render(20'000);
  EXPECT_EQ(Onsets(Wait()), Times{std::round((7 - beats) * 1e3) / 1e3});
  EXPECT_EQ(mStops.front().second, 1);
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
}

TEST_F(PlayerTest, MissedEndsOfNotesAndRampsCount) {
  const MusicTrack track = mMusic.Notes({}), automation = mMusic.Notes({});
  Music::AddNote(track, 0, 60, 2);
  const MIDIChannelMessage pedal{0xB0, 64, 127, 0};  // does not hold it
  ASSERT_EQ(MusicTrackNewMIDIChannelEvent(track, 3, &pedal), 0);
  for (const Float32 value : {0.f, 0.5f, 1.f}) {
    const ParameterEvent event{0, kUnitScope_Global, 0, value};
    ASSERT_EQ(MusicTrackNewParameterEvent(automation, 4 * value, &event), 0);
  }
  ASSERT_EQ(SetTrackValue<UInt32>(automation, kTrackProperty_AutomatedParameters, 1), 0);
  Render(20'000);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  EXPECT_EQ(Wait().back(), 100);
  mFrame += 6 * 22'050;
  Render(1'000);
  EXPECT_EQ(Wait().back(), 0);
  EXPECT_EQ(mStops.back().second, 1);
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
}

/// Whether the player stood still for a while or was moved.
TEST_F(PlayerTest, TheLastSettingOfAllTracksCounts) {
  struct TrackOfSettings {
    std::vector<std::pair<Float64, Float32>> settings;  // beat and value
    SInt32 loops = 1;                                   // of a beat
  };
  constexpr Float32 kLast = 0.75, kOther = 0.25;
  const struct {
    const char* name;
    std::vector<TrackOfSettings> tracks;
  } cases[] = {
      {"of the first track", {{{{3, kLast}}}, {{{1, kOther}}}}},
      {"of the later track at one beat", {{{{1, kOther}}}, {{{1, kLast}}}}},
      {"of the last loop", {{{{0.25, kOther}, {0.5, kLast}}, 4}}},
      {"of a loop behind others", {{{{0.75, kLast}}, 4}, {{{3.5, kOther}}}}},
      {"of an endless loop", {{{{3.5, kOther}}}, {{{0.25, kOther}, {0.75, kLast}}, 0}, {{{8.5, kOther}}}}},
      {"behind loops", {{{{9, kLast}}}, {{{0.5, kOther}}, 8}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    for (const TrackOfSettings& wanted : c.tracks) {
      const MusicTrack track = mMusic.Notes({});
      for (const auto& [beat, value] : wanted.settings) {
        const ParameterEvent event{0, kUnitScope_Global, 0, value};
        ASSERT_EQ(MusicTrackNewParameterEvent(track, beat, &event), 0);
      }
      if (wanted.loops == 1) continue;
      ASSERT_EQ(SetTrackValue<Float64>(track, kTrackProperty_Length, 1), 0);
      ASSERT_EQ(SetTrackValue<MusicTrackLoopInfo>(track, kTrackProperty_LoopInfo, {1, wanted.loops}), 0);
    }
    ASSERT_EQ(MusicPlayerSetTime(mPlayer, 0), 0);
    Render(1'000);
    ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
    Wait();
    for (const bool isMoved : {false, true}) {
      SCOPED_TRACE(isMoved);
      ASSERT_EQ(AudioUnitSetParameter(mOrgan, 0, kUnitScope_Global, 0, 0, 0), 0);
      if (isMoved) {
        ASSERT_EQ(MusicPlayerSetTime(mPlayer, 10), 0);
      } else {
        mFrame += 10 * 22'050;
      }
      Render(1'000);
      Wait();
      EXPECT_EQ(mStops.back().second, kLast);
    }
    ASSERT_EQ(MusicPlayerStop(mPlayer), 0);
    while (mMusic.CountTracks() != 0) ASSERT_EQ(MusicSequenceDisposeTrack(mMusic, mMusic.Track(0)), 0);
  }
}

/// However fast it plays.
TEST_F(PlayerTest, NotesMayComeALittleLate) {
  Music::AddNote(mMusic.Notes({}), 4, 60, 100);
  ASSERT_EQ(MusicPlayerSetPlayRateScalar(mPlayer, 8), 0);
  Render(4'000);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  EXPECT_EQ(Wait().back(), 0);
  mFrame += kSampleRate / 4;
  Render(1'000);
  EXPECT_EQ(Wait().front(), 100);
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
}

/// Beside a graph, MIDI destinations get their messages ahead of time.
TEST_F(PlayerTest, MIDIDestinationsGetNothingTwice) {
  mMusic.Notes({0});
  const MusicTrack track = mMusic.Notes({});
  for (int i = 0; i < 100; ++i) Music::AddNote(track, i / 100., static_cast<UInt8>(i), 0.001f);
  MIDIReceiver receiver;
  ASSERT_EQ(MusicTrackSetDestMIDIEndpoint(track, receiver), 0);
  for (int i = 0; i < 4; ++i) Play(7'000);
  std::vector<int> starts;
  for (const auto& packet : receiver.Get(200)) {
    if (packet.bytes[2] != 0) starts.push_back(packet.bytes[1]);
  }
  std::vector<int> expected(100);
  std::iota(expected.begin(), expected.end(), 0);
  EXPECT_EQ(starts, expected);
}

TEST_F(PlayerTest, TracksThatComeWhileItPlaysAreHeardFromTheNextStart) {
  mMusic.Notes({});
  Render(1 << 30);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  mMusic.Notes({0});
  ASSERT_EQ(MusicPlayerStop(mPlayer), 0);
  mIsDone = true;
  Wait();
  mIsDone = false;
  EXPECT_EQ(MusicPlayerSetTime(mPlayer, 0), 0);
  EXPECT_EQ(Onsets(Play(1'000)), Times{0});
}

TEST_F(PlayerTest, TellsTheTime) {
  mMusic.Notes({0});
  Float64 beats;
  UInt64 time;
  EXPECT_EQ(MusicPlayerGetBeatsForHostTime(mPlayer, kHostStart, &beats), kMusicError_Playing);
  Render(1 << 30);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  EXPECT_EQ(MusicPlayerGetBeatsForHostTime(mPlayer, kHostStart - 1, &beats), -50);
  EXPECT_EQ(MusicPlayerGetBeatsForHostTime(mPlayer, kHostStart + 2'000'000'000, &beats), 0);
  EXPECT_NEAR(beats, 4, 1e-6);
  EXPECT_EQ(MusicPlayerGetHostTimeForBeats(mPlayer, 4, &time), 0);
  EXPECT_NEAR(static_cast<Float64>(time), kHostStart + 2e9, 1e3);
  EXPECT_EQ(MusicPlayerGetHostTimeForBeats(mPlayer, -1, &time), -50);
  EXPECT_EQ(MusicPlayerSetTime(mPlayer, INFINITY), -50);
}

TEST_F(PlayerTest, RefusesWhatCannotBeWhileItPlays) {
  const MusicTrack track = mMusic.Notes({0, 100});
  MusicPlayer other;
  ASSERT_EQ(NewMusicPlayer(&other), 0);
  EXPECT_EQ(MusicPlayerStart(other), kMusicError_NoSequence);
  ASSERT_EQ(MusicPlayerSetSequence(other, mMusic), 0);
  Render(1 << 30);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  EXPECT_EQ(MusicPlayerStart(other), kMusicError_Playing);
  EXPECT_EQ(MusicPlayerSetSequence(mPlayer, nullptr), kMusicError_Playing);
  EXPECT_EQ(MusicSequenceDisposeTrack(mMusic, track), kMusicError_Playing);
  EXPECT_EQ(MusicSequenceSetAUGraph(mMusic, nullptr), kMusicError_Playing);
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);

  // Preparations do not outlive what they are for.
  EXPECT_EQ(MusicPlayerPreroll(mPlayer), 0);
  EXPECT_EQ(MusicPlayerPreroll(other), 0);
  EXPECT_EQ(MusicSequenceDisposeTrack(mMusic, track), 0);
  mMusic.Notes({0});
  EXPECT_EQ(MusicPlayerStart(other), 0);
  EXPECT_EQ(DisposeMusicPlayer(other), 0);
  EXPECT_EQ(DisposeMusicSequence(mMusic), kMusicError_SequenceInUse);
}

TEST_F(PlayerTest, GivesUpWhenNothingRenders) {
  mMusic.Notes({0});
  EXPECT_EQ(MusicPlayerStart(mPlayer), kMusicError_Playing);
  UInt8 isRunning = 1;
  EXPECT_EQ(AUGraphIsRunning(mGraph, &isRunning), 0);
  EXPECT_FALSE(isRunning);
  EXPECT_EQ(Onsets(Play(1'000)), Times{0});
}

TEST_F(PlayerTest, ListenersMayWaitForThoseWhoControlIt) {
  mMusic.Notes({0});
  constexpr AudioUnitPropertyListener listener = [](void* player, AudioUnit, UInt32, UInt32, UInt32) {
    std::thread([&] { EXPECT_EQ(MusicPlayerSetTime(static_cast<MusicPlayer>(player), 0), 0); }).join();
  };
  ASSERT_EQ(AudioUnitAddPropertyListener(mOutput, kUnitProperty_IsRunning, listener, mPlayer), 0);
  Render(1 << 30);
  EXPECT_EQ(MusicPlayerStart(mPlayer), 0);
  EndRendering();
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
}

TEST_F(PlayerTest, ListenersMayHaveItRendered) {
  mMusic.Notes({0});
  std::function<void()> hear = [&] {
    if (!mRenderer.joinable()) Render(1'000);
  };
  constexpr AudioUnitPropertyListener listener = [](void* client, AudioUnit, UInt32, UInt32, UInt32) {
    (*static_cast<std::function<void()>*>(client))();
  };
  ASSERT_EQ(AudioUnitAddPropertyListener(mOutput, kUnitProperty_IsRunning, listener, &hear), 0);
  EXPECT_EQ(MusicPlayerStart(mPlayer), 0);
  EndRendering();
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
  EndRendering();
}

TEST_F(PlayerTest, ListenersMayDisposeOfIt) {
  mMusic.Notes({0});
  constexpr AudioUnitPropertyListener listener = [](void* client, AudioUnit, UInt32, UInt32, UInt32) {
    const MusicPlayer player = std::exchange(*static_cast<MusicPlayer*>(client), nullptr);
    if (player) {
      EXPECT_EQ(DisposeMusicPlayer(player), 0);
    }
  };
  ASSERT_EQ(AudioUnitAddPropertyListener(mOutput, kUnitProperty_IsRunning, listener, &mPlayer), 0);
  EXPECT_EQ(MusicPlayerStart(mPlayer), 0);
  EXPECT_EQ(mPlayer, nullptr);
  EXPECT_EQ(NewMusicPlayer(&mPlayer), 0);
}

TEST_F(PlayerTest, OthersMayDisposeOfItWhileItStarts) {
  mMusic.Notes({0});
  std::thread other([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(DisposeMusicPlayer(mPlayer), 0);
  });
  EXPECT_EQ(MusicPlayerStart(mPlayer), 0);
  other.join();
  EXPECT_EQ(NewMusicPlayer(&mPlayer), 0);
}

TEST_F(PlayerTest, OthersMayMoveItWhileItStarts) {
  mMusic.Notes({0});
  std::thread other([&] {
    Render(1);
    Wait();
    EXPECT_EQ(MusicPlayerSetTime(mPlayer, 0), 0);
  });
  EXPECT_EQ(MusicPlayerStart(mPlayer), 0);
  other.join();
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
}

TEST_F(PlayerTest, OthersMayStartItAnewWhileItStarts) {
  const MusicTrack track = mMusic.Notes({0, 100});
  MIDIReceiver receiver;
  std::thread other([&] { EXPECT_EQ(MusicPlayerStart(mPlayer), 0); });
  UInt8 isPlaying = false;
  while (!isPlaying) ASSERT_EQ(MusicPlayerIsPlaying(mPlayer, &isPlaying), 0);
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
  EXPECT_EQ(MusicTrackSetDestMIDIEndpoint(track, receiver), 0);
  EXPECT_EQ(MusicPlayerStart(mPlayer), 0);
  other.join();
  EXPECT_EQ(MusicPlayerIsPlaying(mPlayer, &isPlaying), 0);
  EXPECT_TRUE(isPlaying);
}

TEST_F(PlayerTest, CallbacksCannotControlThePlayer) {
  const MusicTrack track = mMusic.Notes({0});
  const MusicEventUserData data{1, {7}};
  ASSERT_EQ(MusicTrackNewUserEvent(track, 0.1, &data), 0);
  struct Calls {
    MusicPlayer player;
    std::vector<OSStatus> statuses;
  } calls{mPlayer, {}};
  const auto callback = [](void* client, MusicSequence, MusicTrack from, Float64, const MusicEventUserData* event,
                           Float64, Float64) {
    auto& [player, statuses] = *static_cast<Calls*>(client);
    EXPECT_EQ(event->data[0], 7);
    EXPECT_TRUE(statuses.empty()) << "called again";
    statuses = {MusicPlayerStop(player), MusicPlayerSetTime(player, 0), DisposeMusicPlayer(player),
                SetTrackValue<UInt8>(from, kTrackProperty_Mute, 1), SetTrackValue<UInt8>(from, kTrackProperty_Mute, 0)};
    Music::AddNote(from, 1, 60);
  };
  mMayEdit = true;
  ASSERT_EQ(MusicSequenceSetUserCallback(mMusic, callback, &calls), 0);
  EXPECT_EQ(Onsets(Play(30'000)), (Times{0, 1}));
  EXPECT_THAT(calls.statuses, ElementsAre(kMusicError_Playing, kMusicError_Playing, kMusicError_Playing, 0, 0));
}

TEST_F(PlayerTest, SilentTracksLetGoOfTheirNotes) {
  const MusicTrack track = mMusic.Notes({});
  Music::AddNote(track, 0, 60, 1e6);
  ASSERT_EQ(MusicPlayerPreroll(mPlayer), 0);
  Render(1 << 30);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  ASSERT_EQ(SetTrackValue<UInt8>(track, kTrackProperty_Mute, 1), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  mIsDone = true;
  const std::vector<Float32> heard = Wait();
  EXPECT_EQ(heard.front(), 100);
  EXPECT_EQ(heard.back(), 0);
}

TEST_F(PlayerTest, AutomationGoesInRamps) {
  const MusicTrack track = mMusic.Notes({});
  const Float32 values[] = {0, 1, 1, 0.5};
  for (int i = 0; i < 4; ++i) {
    const ParameterEvent event{0, kUnitScope_Global, 0, values[i]};
    ASSERT_EQ(MusicTrackNewParameterEvent(track, i, &event), 0);
  }
  ASSERT_EQ(SetTrackValue<UInt32>(track, kTrackProperty_AutomatedParameters, 1), 0);
  const auto valueAt = [](Float64 beat) { return beat < 1 ? beat : beat < 2 ? 1 : std::max(2 - beat / 2, 0.5); };
  const struct {
    Float64 start;
    Float64 rate;
  } cases[] = {{0, 1}, {0.5, 2}, {2.5, 1}};  // also back
  for (const auto& c : cases) {
    ASSERT_EQ(MusicPlayerSetTime(mPlayer, c.start), 0);
    ASSERT_EQ(MusicPlayerSetPlayRateScalar(mPlayer, c.rate), 0);
    mStops.clear();
    Play(80'000);
    ASSERT_GT(mStops.size(), 100u);
    for (const auto& [frames, value] : mStops) {
      const Float64 beat = c.start + frames / 22'050. * c.rate;
      ASSERT_NEAR(value, valueAt(beat), 1e-3) << "at " << beat << ", started at " << c.start;
    }
  }
}

/// Applications end their graphs and players in any order.
TEST_F(PlayerTest, OutlivesTheUnitsOfItsGraph) {
  AUNode organ;
  ASSERT_EQ(AUGraphGetIndNode(mGraph, 0, &organ), 0);
  Music::AddNote(mMusic.Notes({}), 0, 60, 1e6);
  const auto start = [&] {
    Render(1 << 30);
    EXPECT_EQ(MusicPlayerStart(mPlayer), 0);
    EndRendering();
  };
  const auto close = [&] {
    EXPECT_EQ(AUGraphStop(mGraph), 0);
    EXPECT_EQ(AUGraphUninitialize(mGraph), 0);
    EXPECT_EQ(AUGraphClose(mGraph), 0);
  };
  start();
  close();
  EXPECT_EQ(MusicPlayerSetTime(mPlayer, 1), 0);
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);

  EXPECT_EQ(MusicPlayerPreroll(mPlayer), 0);
  close();
  EXPECT_NE(MusicPlayerStart(mPlayer), 0);
  EXPECT_EQ(MusicPlayerSetTime(mPlayer, 0), 0);

  // From here on there is a new organ. It is removed while it plays.
  EXPECT_EQ(MusicPlayerPreroll(mPlayer), 0);
  AUNode output;
  EXPECT_EQ(AUGraphGetIndNode(mGraph, 1, &output), 0);
  EXPECT_EQ(AUGraphNodeInfo(mGraph, output, nullptr, &mOutput), 0);
  mOrgan = nullptr;
  start();
  EXPECT_EQ(AUGraphRemoveNode(mGraph, organ), 0);
  mMayEdit = true;
  Render(1 << 30);
  EXPECT_EQ(AUGraphUpdate(mGraph, nullptr), 0);
  EndRendering();
  UInt32 nodes = 0;
  EXPECT_EQ(AUGraphGetNodeCount(mGraph, &nodes), 0);
  EXPECT_EQ(nodes, 1u);
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
}

TEST_F(PlayerTest, StartsWithTheNewUnitsOfAGraph) {
  mMusic.Notes({0, 1});
  EXPECT_EQ(MusicPlayerPreroll(mPlayer), 0);
  EXPECT_EQ(AUGraphClose(mGraph), 0);
  EXPECT_EQ(AUGraphOpen(mGraph), 0);
  EXPECT_EQ(AUGraphInitialize(mGraph), 0);
  for (const auto& [index, unit] : {std::pair(0, &mOrgan), {1, &mOutput}}) {
    AUNode node;
    EXPECT_EQ(AUGraphGetIndNode(mGraph, index, &node), 0);
    EXPECT_EQ(AUGraphNodeInfo(mGraph, node, nullptr, unit), 0);
  }
  EXPECT_EQ(Onsets(Play(30'000)), (Times{0, 1}));
}

/// What was prepared for a node may have lost it.
TEST_F(PlayerTest, StartsWithoutARemovedNode) {
  AUNode organ;
  ASSERT_EQ(AUGraphGetIndNode(mGraph, 0, &organ), 0);
  mMusic.Notes({0});
  EXPECT_EQ(MusicPlayerPreroll(mPlayer), 0);
  EXPECT_EQ(AUGraphRemoveNode(mGraph, organ), 0);
  EXPECT_EQ(MusicPlayerStart(mPlayer), kMusicError_Playing);  // nothing renders
}

using PlayerThreads = PlayerTest;

TEST_F(PlayerThreads, FollowEdits) {
  const MusicTrack track = mMusic.Notes({0});
  Render(1 << 30);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  for (int i = 0; i < 20'000; ++i) {
    const MIDINoteMessage note{0, static_cast<UInt8>(i % 120), 1, 0, 0.01f};
    ASSERT_EQ(MusicTrackNewMIDINoteEvent(track, i * 0.01, &note), 0);
  }
  EXPECT_EQ(MusicPlayerSetTime(mPlayer, 150), 0);
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
}

/// One thread prepares and lets go again, another changes which tracks are heard.
TEST_F(PlayerThreads, PreparationsMeetMutedTracks) {
  const MusicTrack track = mMusic.Notes({0, 1, 2});
  std::thread preparer([&] {
    for (int i = 0; i < 300; ++i) {
      EXPECT_EQ(MusicPlayerPreroll(mPlayer), 0);
      EXPECT_EQ(MusicPlayerSetTime(mPlayer, i % 3), 0);
    }
  });
  for (int i = 0; i < 3000; ++i) EXPECT_EQ(SetTrackValue<UInt8>(track, kTrackProperty_Mute, i % 2), 0);
  preparer.join();
}

TEST_F(PlayerThreads, MeetAGraphThatCloses) {
  Music::AddNote(mMusic.Notes({}), 0, 60, 1e6);
  std::atomic<bool> isDone{false};
  std::thread closer([&] {
    while (!isDone) {
      AUGraphClose(mGraph);
      AUGraphOpen(mGraph);
    }
  });
  for (int i = 0; i < 500; ++i) {
    MusicPlayerPreroll(mPlayer);
    EXPECT_EQ(MusicPlayerSetTime(mPlayer, i % 3), 0);
  }
  isDone = true;
  closer.join();
}

}  // namespace
