#include <algorithm>

#include "Music.h"
#include "music/MIDIState.h"
#include "music/PendingNoteOffs.h"

namespace {

TEST(MIDIState, IsSaidAgainInOrder) {
  using Messages = std::vector<std::array<UInt8, 3>>;
  const struct {
    const char* name;
    Messages messages;
    Messages replay;
  } cases[] = {
      {"high bytes clear low ones", {{0xB0, 39, 5}, {0xB0, 7, 100}}, {{0xB0, 7, 100}, {0xB0, 39, 0}}},
      {"a low byte alone", {{0xB0, 39, 5}}, {{0xB0, 39, 5}}},
      {"the bank before the program", {{0xC3, 5, 0}, {0xB3, 32, 1}}, {{0xB3, 32, 1}, {0xC3, 5, 0}}},
      {"a registered parameter",
       {{0xB0, 101, 0}, {0xB0, 100, 0}, {0xB0, 6, 12}, {0xB0, 96, 0}},
       {{0xB0, 101, 0}, {0xB0, 100, 0}, {0xB0, 6, 12}, {0xB0, 38, 1}}},
      {"another parameter, at its end",
       {{0xB0, 99, 1}, {0xB0, 98, 8}, {0xB0, 6, 0}, {0xB0, 97, 0}},
       {{0xB0, 99, 1}, {0xB0, 98, 8}, {0xB0, 6, 0}, {0xB0, 38, 0}}},
      {"data for no parameter", {{0xB0, 6, 12}, {0xB0, 38, 1}}, {}},
      {"a reset", {{0xB0, 1, 9}, {0xE0, 1, 2}, {0xB0, 121, 0}, {0xE0, 0, 64}}, {{0xB0, 121, 0}, {0xE0, 0, 64}}},
      {"pressures", {{0xA1, 60, 7}, {0xD1, 9, 0}}, {{0xD1, 9, 0}, {0xA1, 60, 7}}},
      {"notes", {{0x91, 60, 100}}, {}},
  };
  for (const auto& c : cases) {
    MIDIState state;
    for (const auto& [status, data1, data2] : c.messages) state.Update({status, data1, data2, 0});
    Messages replay;
    for (const MIDIChannelMessage& message : state.Messages()) {
      replay.push_back({message.status, message.data1, message.data2});
    }
    EXPECT_EQ(replay, c.replay) << c.name;
  }
}

TEST(PendingNoteOffs, ComeInOrder) {
  PendingNoteOffs noteOffs;
  const struct {
    Float64 beat;
    size_t track;
    UInt8 key;
  } notes[] = {{3, 0, 60}, {1, 1, 61}, {3, 1, 62}, {1, 0, 63}, {2, 2, 64}};
  for (const auto& note : notes) noteOffs.Add({note.beat, note.track, false, {.note = {0, note.key, 0, 0, 0}}});
  std::vector<int> keys;
  noteOffs.TakeTrack(2, [&](const NoteOff& noteOff) {
    keys.push_back(noteOff.note.note);
    return true;
  });
  EXPECT_FALSE(noteOffs.HasOneBefore(1));
  EXPECT_TRUE(noteOffs.HasOneBefore(1.5));
  while (!noteOffs.IsEmpty()) keys.push_back(noteOffs.TakeFirst().note.note);
  EXPECT_EQ(keys, (std::vector<int>{64, 61, 63, 60, 62}));
}

}  // namespace
