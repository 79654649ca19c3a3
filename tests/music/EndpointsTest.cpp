#include <algorithm>
#include <atomic>
#include <thread>

#include "Music.h"
#include "support/MIDIReceiver.h"

namespace {

/// A player whose sequence goes to a MIDI destination that keeps what it gets.
class EndpointsTest : public testing::Test {
 protected:
  using Packet = MIDIReceiver::Packet;

  EndpointsTest() {
    EXPECT_EQ(NewMusicPlayer(&mPlayer), 0);
    EXPECT_EQ(MusicPlayerSetSequence(mPlayer, mMusic), 0);
  }
  ~EndpointsTest() override { EXPECT_EQ(DisposeMusicPlayer(mPlayer), 0); }

  /// Waits until all that has come is enough.
  template <class Condition>
  std::vector<Packet> Await(Condition&& isEnough) {
    for (int i = 0; i < 1000 && !isEnough(mReceiver.Get()); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return mReceiver.Get();
  }

  /// What comes until a note with that key ends.
  std::vector<Packet> PlayUntil(UInt8 key) {
    EXPECT_EQ(MusicPlayerStart(mPlayer), 0);
    Await([&](const auto& packets) { return !packets.empty() && packets.back().bytes == Bytes{0x90, key, 0}; });
    EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
    return mReceiver.Get();
  }

  const Music mMusic;
  MusicPlayer mPlayer = nullptr;
  MIDIReceiver mReceiver;
};

TEST_F(EndpointsTest, NotesComeAtEvenTimesBehindTheirSettings) {
  const MusicTrack track = mMusic.Notes({1, 1.5, 2, 2.5});
  const MIDIChannelMessage messages[] = {
      {0xC0, 5, 0, 0}, {0xB0, 7, 90, 0}, {0xB0, 101, 0, 0}, {0xB0, 100, 0, 0}, {0xB0, 6, 12, 0}};
  for (const MIDIChannelMessage& message : messages) {
    EXPECT_EQ(MusicTrackNewMIDIChannelEvent(track, 0.5, &message), 0);
  }
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  ASSERT_EQ(MusicPlayerSetTime(mPlayer, 1), 0);
  const std::vector<Packet> packets = PlayUntil(63);

  std::vector<Bytes> settings;
  std::vector<UInt64> starts;
  for (const Packet& packet : packets) {
    const bool isNote = (packet.bytes[0] & 0xF0) == 0x90;
    if (!isNote && starts.empty()) settings.push_back(packet.bytes);
    if (isNote && packet.bytes[2] != 0) starts.push_back(packet.time);
  }
  EXPECT_EQ(
      settings,
      (std::vector<Bytes>{
          {0xB0, 7, 90}, {0xB0, 39, 0}, {0xB0, 101, 0}, {0xB0, 100, 0}, {0xB0, 6, 12}, {0xB0, 38, 0}, {0xC0, 5}}));
  ASSERT_EQ(starts.size(), 4u);
  for (size_t i = 1; i < starts.size(); ++i) EXPECT_NEAR(starts[i] - starts[i - 1], 250e6, 1e6);
}

TEST_F(EndpointsTest, TracksCatchUpBeforeTheyAreHeard) {
  const MusicTrack track = mMusic.Notes({0, 0.1, 1, 1.2});
  const MIDIChannelMessage volume{0xB0, 7, 90, 0};
  EXPECT_EQ(MusicTrackNewMIDIChannelEvent(track, 0, &volume), 0);
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  ASSERT_EQ(SetTrackValue<UInt8>(track, kTrackProperty_Mute, 1), 0);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  ASSERT_EQ(SetTrackValue<UInt8>(track, kTrackProperty_Mute, 0), 0);
  const std::vector<Packet> packets = PlayUntil(63);
  ASSERT_GE(packets.size(), 4u);
  EXPECT_EQ(packets[0].bytes, (Bytes{0xB0, 7, 90}));
  EXPECT_EQ(packets[2].bytes, (Bytes{0x90, 62, 100}));
}

TEST_F(EndpointsTest, AResetDoesNotUndoTheProgramBehindIt) {
  const MusicTrack track = mMusic.Notes({});
  const struct {
    UInt32 length;
    UInt8 data[6];
  } reset{6, {0xF0, 0x7E, 0x7F, 9, 1, 0xF7}};
  EXPECT_EQ(MusicTrackNewMIDIRawDataEvent(track, 0, reinterpret_cast<const MIDIRawData*>(&reset)), 0);
  const MIDIChannelMessage program{0xC0, 5, 0, 0};
  EXPECT_EQ(MusicTrackNewMIDIChannelEvent(track, 0, &program), 0);
  Music::AddNote(track, 0, 60);
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  const std::vector<Packet> packets = PlayUntil(60);
  ASSERT_EQ(packets.size(), 5u);  // the program comes first, too, for notes that other tracks begin with
  EXPECT_EQ(packets[1].bytes[0], 0xF0);
  EXPECT_EQ(packets[2].bytes, (Bytes{0xC0, 5}));
}

/// What ends notes at the stop does not come behind those of the next start.
TEST_F(EndpointsTest, NotesOutliveAnEarlierStop) {
  Music::AddNote(mMusic.Notes({}), 0, 60, 1);
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  ASSERT_EQ(MusicPlayerStop(mPlayer), 0);
  ASSERT_EQ(MusicPlayerSetTime(mPlayer, 0), 0);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  std::vector<Bytes> messages;
  for (const Packet& packet : Await([](const auto& packets) { return packets.size() >= 3; })) {
    if (messages.size() < 3) messages.push_back(packet.bytes);
  }
  EXPECT_EQ(messages, (std::vector<Bytes>{{0x90, 60, 100}, {0x90, 60, 0}, {0x90, 60, 100}}));
}

/// The numbers of their durations are a little too large: that must not cost the next note, or the loop its first one.
TEST_F(EndpointsTest, TripletsOfOneKeyAllLastInALoop) {
  const MusicTrack track = mMusic.Notes({});
  for (int i = 0; i < 3; ++i) Music::AddNote(track, i / 3.0, 60, 1 / 3.0f);
  ASSERT_EQ(SetTrackValue(track, kTrackProperty_LoopInfo, MusicTrackLoopInfo{1, 2}), 0);
  Music::AddNote(mMusic.Notes({}), 2, 61);
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  const std::vector<Packet> packets = PlayUntil(61);
  ASSERT_EQ(packets.size(), 14u);
  for (int i = 0; i < 6; ++i) {
    EXPECT_EQ(packets[2 * i].bytes[2], 100);
    EXPECT_NEAR(packets[2 * i + 1].time - packets[2 * i].time, 1e9 / 6, 1e6);
  }
}

TEST_F(EndpointsTest, NotesEndBehindTheirStarts) {
  const MusicTrack track = mMusic.Notes({});
  Music::AddNote(track, 0.1, 60, -0.1f);
  Music::AddNote(track, 0.2, 61, 1e6);
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  // The start of the last note is on its way when the music becomes faster.
  ASSERT_EQ(MusicTrackNewExtendedTempoEvent(mMusic.Tempo(), 0, 10'000), 0);
  ASSERT_EQ(MusicPlayerStop(mPlayer), 0);
  std::vector<Bytes> messages;
  for (const Packet& packet : mReceiver.Get(4)) messages.push_back(packet.bytes);
  EXPECT_EQ(messages, (std::vector<Bytes>{{0x90, 60, 100}, {0x90, 60, 0}, {0x90, 61, 100}, {0x90, 61, 0}}));
}

/// The service has no room for so many messages at a time.
TEST_F(EndpointsTest, NotesEndAmongCrowdsOfMessages) {
  const MusicTrack track = mMusic.Notes({});
  for (UInt8 key = 0; key < 128; ++key) Music::AddNote(track, 0.25, key, 1e6);
  const MIDIChannelMessage modulation{0xB0, 1, 5, 0};
  for (int i = 0; i < 9000; ++i) ASSERT_EQ(MusicTrackNewMIDIChannelEvent(track, 0.25, &modulation), 0);
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  ASSERT_EQ(MusicPlayerStop(mPlayer), 0);
  mReceiver.Get(8192);
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  int starts = 0, ends = 0;
  for (const Packet& packet : mReceiver.Get()) {
    if (packet.bytes[0] == 0x90) ++(packet.bytes[2] != 0 ? starts : ends);
  }
  EXPECT_EQ(starts, 128);
  EXPECT_EQ(ends, 128);
}

/// The first one comes before the start has returned.
TEST_F(EndpointsTest, CallbacksMayAddTracksAndAskForTimes) {
  const MusicTrack track = mMusic.Notes({});
  const MusicEventUserData data{0, {}};
  ASSERT_EQ(MusicTrackNewUserEvent(track, 0.1, &data), 0);
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  struct Calls {
    MusicPlayer player;
    std::vector<OSStatus> statuses;
  } calls{mPlayer, {}};
  const auto callback = [](void* client, MusicSequence sequence, MusicTrack, Float64 beat, const MusicEventUserData*,
                           Float64, Float64) {
    auto& [player, statuses] = *static_cast<Calls*>(client);
    MusicTrack added;
    UInt64 hostTime;
    statuses = {MusicSequenceNewTrack(sequence, &added), MusicPlayerGetHostTimeForBeats(player, beat, &hostTime)};
  };
  ASSERT_EQ(MusicSequenceSetUserCallback(mMusic, callback, &calls), 0);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  ASSERT_EQ(MusicPlayerStop(mPlayer), 0);
  EXPECT_EQ(calls.statuses, (std::vector<OSStatus>{0, 0}));
}

TEST_F(EndpointsTest, LongMessagesOutliveTheirTrack) {
  const MusicTrack track = mMusic.Notes({0});
  constexpr int kLength = 1020;  // does not fit into a packet of the player's
  Bytes raw(4 + kLength, 1);
  raw[0] = kLength & 0xFF, raw[1] = kLength >> 8, raw[2] = raw[3] = 0, raw[4] = 0xF0;
  ASSERT_EQ(MusicTrackNewMIDIRawDataEvent(track, 0, reinterpret_cast<const MIDIRawData*>(raw.data())), 0);
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  ASSERT_EQ(MusicPlayerStop(mPlayer), 0);
  ASSERT_EQ(MusicSequenceDisposeTrack(mMusic, track), 0);
  const auto isLong = [&](const Packet& packet) { return packet.bytes == Bytes(raw.begin() + 4, raw.end()); };
  const auto hasIt = [&](const auto& packets) { return std::ranges::any_of(packets, isLong); };
  EXPECT_EQ(std::ranges::count_if(Await(hasIt), isLong), 1);
}

using EndpointsThreads = EndpointsTest;

/// Whoever asks for the position while it changes gets the old one, the new one or one between them.
TEST_F(EndpointsThreads, HearOneOfTwoPositions) {
  mMusic.Notes({0, 1000});
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  const auto position = [&] {
    Float64 beat = -1;
    EXPECT_EQ(MusicPlayerGetTime(mPlayer, &beat), 0);
    return beat;
  };
  struct Range {
    Float64 low = 1e9;
    Float64 high = -1e9;
  };
  /// Makes the change while another thread asks. Returns what it heard.
  const auto during = [&](auto&& change) {
    std::atomic<bool> isDone = false;
    Range heard;
    std::thread asker([&] {
      while (!isDone) {
        const Float64 beat = position();
        heard = {std::min(heard.low, beat), std::max(heard.high, beat)};
      }
    });
    change();
    isDone = true;
    asker.join();
    return heard;
  };
  for (int i = 0; i < 4; ++i) {
    SCOPED_TRACE(i);
    const Float64 first = position();
    Range heard = during([&] { EXPECT_EQ(MusicPlayerStart(mPlayer), 0); });
    const Float64 started = position();
    EXPECT_GE(heard.low, first);
    EXPECT_LE(heard.high, started);

    const Float64 target = i % 2 == 0 ? started + 500 : 0;
    heard = during([&] { EXPECT_EQ(MusicPlayerSetTime(mPlayer, target), 0); });
    const Float64 moved = position();
    EXPECT_GE(moved, target);
    EXPECT_GE(heard.low, std::min(started, target));
    if (target > started) {
      EXPECT_LE(heard.high, moved);
    }

    heard = during([&] { EXPECT_EQ(MusicPlayerStop(mPlayer), 0); });
    EXPECT_GE(heard.low, moved);
    EXPECT_LE(heard.high, position());
  }
}

TEST_F(EndpointsTest, AChangeOfRateMovesNothing) {
  mMusic.Notes({0, 1000});
  ASSERT_EQ(MusicSequenceSetMIDIEndpoint(mMusic, mReceiver), 0);
  ASSERT_EQ(MusicPlayerStart(mPlayer), 0);
  Float64 last = 0;
  for (int i = 0; i < 12; ++i) {
    ASSERT_EQ(MusicPlayerSetPlayRateScalar(mPlayer, i % 2 == 0 ? 3 : 0.5), 0);
    for (int j = 0; j < 50; ++j) {
      Float64 beat = 0;
      ASSERT_EQ(MusicPlayerGetTime(mPlayer, &beat), 0);
      ASSERT_GE(beat, last - 1e-9) << "change " << i;
      last = beat;
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }
  EXPECT_EQ(MusicPlayerStop(mPlayer), 0);
}

}  // namespace
