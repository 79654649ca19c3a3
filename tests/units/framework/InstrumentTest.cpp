/*
 * Drives an Organ through the music device calls and checks the samples it renders. Velocities are
 * chosen so that their sum tells which notes sound: a test sends events, renders a short slice and
 * compares its frames. The thread matters, because the test's own thread renders while events sent
 * from a joined std::thread come from outside and wait for the next render. The fixture keeps an
 * initialized unit and a running sample time. The last two tests do without it: one checks
 * MidiControls alone, the other lets senders, resets and renders run at once.
 */
#include <gmock/gmock.h>

#include <functional>
#include <thread>

#include "support/Organ.h"
#include "support/RealTime.h"

using testing::Each;
using testing::ElementsAre;

namespace {

class InstrumentTest : public testing::Test {
 protected:
  InstrumentTest() { EXPECT_EQ(AudioUnitInitialize(mUnit), 0); }

  // Returns the second channel of the slice. The time moves on by the frames, so each call asks
  // for a slice of its own. The samples are allocated before realTime begins and freed after it
  // ends, as locals are destroyed in reverse order.
  std::vector<Float32> Render(UInt32 frames = 4) {
    ChannelSamples samples(2, frames);
    AudioBufferList& data = samples.Prepare();
    const AudioTimeStamp time = SampleTime(mTime);
    const RealTime realTime;
    EXPECT_EQ(AudioUnitRender(mUnit, nullptr, &time, 0, frames, &data), 0);
    mTime += frames;
    return std::move(samples[1]);
  }
  OSStatus Send(UInt32 status, UInt32 data1, UInt32 data2, UInt32 offset = 0) {
    return MusicDeviceMIDIEvent(mUnit, status, data1, data2, offset);
  }
  OSStatus Start(UInt32 group, Float32 pitch, Float32 velocity, NoteInstanceID* note) {
    // The 2 counts pitch and velocity, so no controls follow.
    const MusicDeviceNoteParams parameters{2, pitch, velocity, {}};
    return MusicDeviceStartNote(mUnit, 0, group, note, 0, &parameters);
  }

  const Unit mUnit = OpenUnit<Organ, AUMusicLookup>();
  Float64 mTime = 0;
};

TEST_F(InstrumentTest, KeysAndPedalsHoldNotes) {
  struct Step {
    UInt32 status, data1, data2;
    Float32 sum;  // of the velocities that sound then
  };
  // In "keys" the sum goes 1, 1 + 2 = 3, then 2 when key 60 is up, then 0, as a note-on of
  // velocity 0 releases key 61. Controller 64 holds notes from value 64 on and lets go at 63.
  // Controller 66 holds just the keys that are down when it is pressed: key 61 comes later and
  // stops on release, which leaves 1. After "all sound off" the 16 is still heard as 1, because
  // the voice fades.
  const struct {
    const char* name;
    std::vector<Step> steps;
  } cases[] = {
      {"keys", {{0x90, 60, 1, 1}, {0x90, 61, 2, 3}, {0x80, 60, 64, 2}, {0x90, 61, 0, 0}}},
      {"sustain", {{0xB0, 64, 127, 0}, {0x90, 60, 1, 1}, {0x80, 60, 0, 1}, {0xB0, 64, 63, 0}}},
      {"sostenuto",
       {{0x90, 60, 1, 1}, {0xB0, 66, 64, 1}, {0x90, 61, 2, 3}, {0x80, 60, 0, 3}, {0x80, 61, 0, 1}, {0xB0, 66, 0, 0}}},
      {"both pedals",
       {{0x90, 60, 1, 1}, {0xB0, 66, 64, 1}, {0x80, 60, 0, 1}, {0xB0, 64, 64, 1}, {0xB0, 66, 0, 1}, {0xB0, 64, 0, 0}}},
      {"sostenuto up before the key", {{0x90, 60, 1, 1}, {0xB0, 66, 64, 1}, {0xB0, 66, 0, 1}, {0x80, 60, 0, 0}}},
      {"all notes off", {{0x90, 60, 1, 1}, {0x91, 60, 2, 3}, {0xB0, 123, 0, 2}, {0xB1, 123, 0, 0}}},
      {"reset of all controllers",
       {{0x90, 60, 1, 1},
        {0xB0, 66, 64, 1},
        {0xB0, 64, 64, 1},
        {0x90, 61, 2, 3},
        {0x80, 60, 0, 3},
        {0x80, 61, 0, 3},
        {0xB0, 121, 0, 0},
        {0x90, 60, 1, 1},
        {0x80, 60, 0, 0}}},
      {"all sound off", {{0xB0, 64, 64, 0}, {0x90, 60, 16, 16}, {0x80, 60, 0, 16}, {0xB0, 120, 0, 1}}},
  };
  for (const bool onRenderThread : {false, true}) {
    for (const auto& test : cases) {
      ASSERT_EQ(AudioUnitReset(mUnit, kUnitScope_Global, 0), 0);
      if (onRenderThread) Render();
      for (const Step& step : test.steps) {
        // A failed ASSERT_EQ leaves only this lambda, so the remaining steps still run.
        const auto send = [&] { ASSERT_EQ(Send(step.status, step.data1, step.data2), 0); };
        onRenderThread ? send() : std::thread(send).join();
        EXPECT_THAT(Render(), Each(step.sum)) << test.name << " after " << step.data1;
      }
    }
  }
}

/// Also one that has been pressed since the last render.
TEST_F(InstrumentTest, PedalsAreUpAfterANewStart) {
  const std::function<void()> starts[] = {[&] { EXPECT_EQ(AudioUnitReset(mUnit, kUnitScope_Global, 0), 0); },
                                          [&] {
                                            EXPECT_EQ(AudioUnitUninitialize(mUnit), 0);
                                            EXPECT_EQ(AudioUnitInitialize(mUnit), 0);
                                          }};
  for (const auto& start : starts) {
    // Without a render in between, the note and the pedal are still waiting when the unit starts
    // anew, and must be dropped as well.
    for (const bool rendersBefore : {true, false}) {
      for (const UInt32 pedal : {64, 66}) {
        std::thread([&] {
          EXPECT_EQ(Send(0x90, 60, 1), 0);
          EXPECT_EQ(Send(0xB0, pedal, 127), 0);
        }).join();
        if (rendersBefore) Render();
        start();
        EXPECT_EQ(Send(0x90, 61, 2), 0);
        // A surviving note 60 would make this 3. The 0 after the release then shows that no pedal
        // holds key 61.
        EXPECT_THAT(Render(), Each(2));
        EXPECT_EQ(Send(0x80, 61, 0), 0);
        EXPECT_THAT(Render(), Each(0));
      }
    }
  }
}

TEST_F(InstrumentTest, NotesStartAndStopAtTheirFrames) {
  ASSERT_EQ(Send(0x90, 60, 1, 2), 0);
  EXPECT_THAT(Render(), ElementsAre(0, 0, 1, 1));
  ASSERT_EQ(Send(0x90, 61, 2, 1), 0);
  EXPECT_THAT(Render(), ElementsAre(1, 3, 3, 3));
  // An offset given on another thread counts from the start of the render that takes the event:
  // note 60 drops out at frame 3, so 3 becomes 2 there.
  std::thread([&] { ASSERT_EQ(Send(0x80, 60, 0, 3), 0); }).join();
  EXPECT_THAT(Render(), ElementsAre(3, 3, 3, 2));
}

TEST_F(InstrumentTest, EventsOfAllThreadsKeepTheirOrder) {
  ASSERT_EQ(Send(0x90, 60, 1), 0);
  EXPECT_THAT(Render(), Each(1));
  std::thread([&] { ASSERT_EQ(Send(0x80, 60, 0), 0); }).join();
  // The release was sent first, so it has to end the note of velocity 1 and spare this one. In the
  // wrong order it could hit the newer note on the same key.
  ASSERT_EQ(Send(0x90, 60, 2), 0);  // on the render thread
  EXPECT_THAT(Render(), Each(2));
}

TEST_F(InstrumentTest, NotesAreKnownByTheirIDs) {
  NoteInstanceID notes[2];
  // Both notes have the same pitch in different groups, so pitch alone could not tell them apart.
  ASSERT_EQ(Start(0, 60, 1, &notes[0]), 0);
  ASSERT_EQ(Start(1, 60, 2, &notes[1]), 0);
  EXPECT_THAT(notes, ElementsAre(129, 130));
  EXPECT_THAT(Render(), Each(3));
  // The group is 0xFFFFFFFF although the note was started in group 1: the ID alone finds it. ID
  // 131 was not given out, hence the error below.
  EXPECT_EQ(MusicDeviceStopNote(mUnit, 0xFFFFFFFF, 130, 0), 0);
  EXPECT_THAT(Render(), Each(1));
  EXPECT_EQ(MusicDeviceStopNote(mUnit, 0xFFFFFFFF, 131, 0), kUnitError_InvalidElement);

  // Parameters that do not fit a waiting event, and sets that are none.
  constexpr UInt32 kArguments = 6;
  // Eleven words: the count, pitch and velocity, then four controls of an ID and a value each.
  alignas(MusicDeviceNoteParams) UInt32 storage[kArguments * 2 - 1] = {kArguments};
  auto& parameters = *reinterpret_cast<MusicDeviceNoteParams*>(storage);
  for (UInt32 i = 0; i < kArguments - 2; ++i) parameters.controls[i].value = 4;
  std::thread([&] { EXPECT_EQ(MusicDeviceStartNote(mUnit, 0, 0, notes, 0, &parameters), 0); }).join();
  // Cleared before the render, so the waiting event must have its own copy of the controls. The 17
  // is the note of velocity 1 that still sounds plus four controls of 4.
  std::fill(std::begin(storage), std::end(storage), 0);
  EXPECT_THAT(Render(), Each(17));
  // Pitch and velocity are required, so a count below 2 is refused at once.
  for (const UInt32 count : {0, 1}) {
    parameters.argumentCount = count;
    EXPECT_EQ(MusicDeviceStartNote(mUnit, 0, 0, notes, 0, &parameters), -50);
  }
}

TEST_F(InstrumentTest, TheQuietestNotesMakeRoom) {
  for (const UInt32 velocity : {64, 16, 32}) ASSERT_EQ(Send(0x90, velocity, velocity), 0);
  EXPECT_THAT(Render(), Each(112));
  // One more than may be active: the quietest fades.
  ASSERT_EQ(Send(0x90, 1, 48), 0);
  // A fading voice is expected at a sixteenth of its velocity: 16 sounds as 1 here. In the next
  // step 32 sounds as 2, and the voice that faded from 16 is gone.
  EXPECT_THAT(Render(), Each(64 + 32 + 48 + 1));
  // No voice left: another fades, and the quietest that fades is taken at once.
  ASSERT_EQ(Send(0x90, 2, 80), 0);
  EXPECT_THAT(Render(), Each(64 + 48 + 80 + 2));
}

TEST_F(InstrumentTest, NotesWithoutSoundGiveTheirVoicesBack) {
  // Key 127 renders as silence. If these 20 notes kept their voices, the three audible ones below
  // would find none and the sum would fall short of 7.
  for (int i = 0; i < 20; ++i) ASSERT_EQ(Send(0x90, 127, 1), 0);
  EXPECT_THAT(Render(), Each(0));
  for (const UInt32 velocity : {1, 2, 4}) ASSERT_EQ(Send(0x90, velocity, velocity), 0);
  EXPECT_THAT(Render(), Each(7));
}

TEST_F(InstrumentTest, EventsWaitForTheRenderAndFailAlone) {
  NoteInstanceID note;
  EXPECT_EQ(Start(0, 60, 1, &note), 0);
  EXPECT_EQ(Start(1, 60, 2, &note), 0);
  EXPECT_EQ(Start(Organ::kGroups, 60, 4, &note), 0);  // finds no group free
  // Releasing a key that is not down is no error for the sender, and the events after it still
  // take effect: 1 + 2 + 8 = 11.
  EXPECT_EQ(Send(0x80, 99, 0), 0);
  EXPECT_EQ(Start(0, 61, 8, &note), 0);
  EXPECT_THAT(Render(), Each(11));

  std::thread([&] {
    // 1023 events fit while nothing renders and the next gets -1. One render makes room again.
    for (int i = 0; i < 1023; ++i) ASSERT_EQ(Send(0xB0, 64, 127), 0) << i;
    EXPECT_EQ(Send(0xB0, 64, 127), -1);
  }).join();
  Render();
  std::thread([&] { EXPECT_EQ(Send(0xB0, 64, 0), 0); }).join();
}

TEST_F(InstrumentTest, AnswersOnlyWhileInitialized) {
  const UInt8 message[] = {0xF0, 0xF7};
  EXPECT_EQ(MusicDeviceSysEx(mUnit, message, sizeof message), 0);
  ASSERT_EQ(AudioUnitUninitialize(mUnit), 0);
  EXPECT_EQ(MusicDeviceSysEx(mUnit, message, sizeof message), kUnitError_Uninitialized);
  EXPECT_EQ(Send(0x90, 60, 1), kUnitError_Uninitialized);
}

TEST(MidiControls, KeepsWhatAChannelSays) {
  MidiControls controls;
  EXPECT_TRUE(controls.SetController(MidiControls::kPan, 3));
  EXPECT_TRUE(controls.SetPolyPressure(127, 5));
  EXPECT_FALSE(controls.SetController(128, 1));
  EXPECT_FALSE(controls.SetPolyPressure(200, 1));
  // 16383 is the highest 14-bit value and 8192 the centre, so the bend is 8191/8192 of the range
  // of 24.
  EXPECT_TRUE(controls.SetPitchWheel(16383));
  EXPECT_FLOAT_EQ(controls.GetPitchBend(), 8191.f / 8192 * 24);
  controls.Reset();
  EXPECT_EQ(controls.GetController(MidiControls::kPan), 64);
  EXPECT_EQ(controls.GetController(MidiControls::kExpression), 127);
  EXPECT_EQ(controls.GetPolyPressure(127), 0);
  EXPECT_EQ(controls.GetPitchBend(), 0);
}

// Checks no sound, only that renders and resets succeed while two threads send and two reset.
// Results of the events are ignored, since the queue may be full at times.
TEST(InstrumentThreads, MessagesMeetRendersAndResets) {
  const Unit unit = OpenUnit<Organ, AUMusicLookup>();
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  std::atomic<int> atWork{4};
  std::vector<std::thread> threads;
  for (UInt32 channel = 0; channel < 2; ++channel) {
    // The channel is captured by value because the loop variable changes while the thread runs.
    threads.emplace_back([&, channel] {
      for (UInt32 i = 0; i < 20000; ++i) {
        // Velocity i % 3 is 0 every third time, which releases the key, so notes start and stop in
        // turn.
        MusicDeviceMIDIEvent(unit, 0x90 + channel, i % 8, i % 3, 0);
        MusicDeviceMIDIEvent(unit, 0xB0 + channel, i % 128, i % 128, 0);
        MusicDeviceMIDIEvent(unit, 0xE0 + channel, 0, i % 128, 0);
      }
      --atWork;
    });
    threads.emplace_back([&] {
      for (int i = 0; i < 200; ++i) ASSERT_EQ(AudioUnitReset(unit, kUnitScope_Global, 0), 0);
      --atWork;
    });
  }
  ChannelSamples samples(2, 64);
  for (int i = 0; atWork > 0; ++i) {
    const AudioTimeStamp time = SampleTime(i * 64);
    ASSERT_EQ(AudioUnitRender(unit, nullptr, &time, 0, 64, &samples.Prepare()), 0);
    MusicDeviceMIDIEvent(unit, 0x90, 3, i % 2, 0);
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
