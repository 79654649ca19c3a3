/*
 * Checks how AUBase renders and answers property calls, through small units whose output is easy
 * to predict. Counter shows how often and for how many frames it was rendered, Copier passes its
 * input on, and Medley picks an input by sample time and scales it. A test opens a unit, sets it
 * up, usually initializes it, then calls RenderAt, where the time decides whether a new render is
 * due or another bus is served from the last one. Log is the user data that callbacks write to, so
 * tests can compare the calls received.
 */
#include <gmock/gmock.h>

#include "support/RealTime.h"
#include "support/Units.h"
#include "units/framework/AUBase.h"

using testing::Each;
using testing::ElementsAre;

namespace {

/// Two output buses that one render fills: the first with the number of the render, the second with its frames.
class Counter : public AUBase {
 public:
  explicit Counter(AudioComponentInstance instance) : AUBase(instance, 1, 2) {
    UseSamples(HvStreamBasicDescription::kFloat32);
  }
  // Both buses are filled whichever one was asked for, so a second bus at the same time needs no
  // second render. A slice of 13 frames fails on purpose, to give the notification test an error.
  OSStatus Render(UInt32&, const AudioTimeStamp&, UInt32 frames) override {
    Fill(Output(0).PrepareBuffer(frames), ++mRenders);
    Fill(Output(1).PrepareBuffer(frames), frames);
    return frames == 13 ? -13 : 0;
  }

 private:
  static void Fill(AudioBufferList& list, Float32 value) {
    for (AudioBuffer& buffer : Buffers(list)) {
      // The byte size of the buffer, not the number of frames, decides how many samples are
      // written.
      std::fill_n(static_cast<Float32*>(buffer.data), buffer.dataByteSize / sizeof value, value);
    }
  }
  Float32 mRenders = 0;
};

/// A copy of its input, made by hand.
class Copier : public AUBase {
 public:
  explicit Copier(AudioComponentInstance instance) : AUBase(instance, 1, 1) {
    UseSamples(HvStreamBasicDescription::kFloat32);
  }
  OSStatus Render(UInt32& flags, const AudioTimeStamp& time, UInt32 frames) override {
    // The status of the input goes to the caller unchanged; without a source it is
    // kUnitError_NoConnection.
    if (const OSStatus status = Input(0).PullInput(flags, time, 0, frames)) return status;
    Input(0).Buffers().CopyContentsTo(Output(0).GetBufferList());
    return 0;
  }
};

/// Plays its inputs one after another, louder or softer, and gets new ones at any time.
class Medley : public AUBase {
 public:
  static constexpr AUParameterRow kParameters[] = {
      {0, "gain", kParameterUnit_LinearGain, 0, 1, 0.5, kParameterFlags_ReadWrite, 0, kUnitScope_Input}};

  explicit Medley(AudioComponentInstance instance) : AUBase(instance, 1, 1) {
    UseSamples(HvStreamBasicDescription::kFloat32);
    UseParameters(kParameters);
    // Lets inputs be added after initialization. BusCountWritable alone says only that the count
    // may be set.
    Inputs().SetDynamic();
  }
  bool BusCountWritable(UInt32 scope) override { return scope == kUnitScope_Input; }
  OSStatus Render(UInt32& flags, const AudioTimeStamp& time, UInt32 frames) override {
    // With four inputs, time 3 plays input 3 and time 4 plays input 0 again. The count is read
    // anew for each render, so added inputs join in.
    const UInt32 bus = static_cast<UInt32>(time.sampleTime) % Inputs().GetNumberOfElements();
    if (const OSStatus status = Input(bus).PullInput(flags, time, bus, frames)) return status;
    Input(bus).Buffers().CopyContentsTo(Output(0).GetBufferList());
    for (AudioBuffer& buffer : Buffers(Output(0).GetBufferList())) {
      // The gain is the parameter of the chosen input, not a global one.
      for (UInt32 i = 0; i < frames; ++i) static_cast<Float32*>(buffer.data)[i] *= Input(bus).GetParameter(0);
    }
    return 0;
  }
};

/// One more table of parameters than its base, and inputs that start louder than the table says.
class LoudMedley : public Medley {
 public:
  static constexpr AUParameterRow kMore[] = {{0, "master gain", kParameterUnit_LinearGain, 0, 1, 1}};
  static constexpr AUParameterRow kEvenMore[] = {{1, "pause", kParameterUnit_Seconds, 0, 9, 2}};

  explicit LoudMedley(AudioComponentInstance instance) : Medley(instance) {
    // Each call adds a table to those before, so the gain from Medley remains. ID 0 is used twice
    // without conflict, because the scopes differ.
    UseParameters(kMore);
    UseParameters(kEvenMore);
  }
  // The base creates the element with the table's default of 0.5, and AddParameter then puts 1 in
  // its place. This takes effect only for elements created after the constructors of the bases,
  // since a virtual call made there would not reach this override.
  std::unique_ptr<AUElement> CreateElement(UInt32 scope, UInt32 element) override {
    std::unique_ptr<AUElement> created = Medley::CreateElement(scope, element);
    if (scope == kUnitScope_Input) created->AddParameter(0, 1);
    return created;
  }
};

OSStatus RenderAt(AudioUnit unit, Float64 time, UInt32 bus, UInt32 frames, AudioBufferList& data) {
  const AudioTimeStamp stamp = SampleTime(time);
  return AudioUnitRender(unit, nullptr, &stamp, bus, frames, &data);
}

TEST(AudioUnit, RefusesWhatItCannotRender) {
  const Unit unit = OpenUnit<Counter>();
  // Room for 2000 frames, so the 1157 below fail by the limit of the slice and not for lack of
  // buffer.
  ChannelSamples samples(2, 2000);
  EXPECT_EQ(RenderAt(unit, 0, 0, 64, samples.Prepare()), kUnitError_Uninitialized);
  EXPECT_EQ(unit.Get<OSStatus>(kUnitProperty_LastRenderError), kUnitError_Uninitialized);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);

  // A short buffer is one of 255 bytes where 64 frames of 4 bytes need 256. Data must be given in
  // all buffers or in none.
  const struct {
    const char* what;
    UInt32 bus, frames;
    std::function<void(AudioBufferList&)> damage;
    OSStatus status;
  } cases[] = {
      {"more frames than a slice", 0, 1157, [](auto&) {}, kUnitError_TooManyFramesToProcess},
      {"a bus too many", 2, 64, [](auto&) {}, kUnitError_InvalidElement},
      {"a buffer missing", 0, 64, [](auto& list) { list.numberBuffers = 1; }, -50},
      {"a short buffer", 0, 64, [](auto& list) { list.buffers[1].dataByteSize = 255; }, -50},
      {"data in one buffer only", 0, 64, [](auto& list) { list.buffers[1].data = nullptr; }, -50},
  };
  for (const auto& test : cases) {
    // Prepared anew for each case, since the damage changes the list itself.
    AudioBufferList& list = samples.Prepare();
    test.damage(list);
    EXPECT_EQ(RenderAt(unit, 0, test.bus, test.frames, list), test.status) << test.what;
    EXPECT_EQ(unit.Get<OSStatus>(kUnitProperty_LastRenderError), test.status) << test.what;
    // Reading the error clears it, so a second read gives 0.
    EXPECT_EQ(unit.Get<OSStatus>(kUnitProperty_LastRenderError), 0) << test.what;
  }
}

TEST(AudioUnit, OneRenderServesAllBuses) {
  const Unit unit = OpenUnit<Counter>();
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  ChannelSamples first(2, 16), second(2, 16);
  {
    RealTime realTime;
    ASSERT_EQ(RenderAt(unit, 0, 0, 8, first.Prepare()), 0);
    // The same time as before but the other bus: it gets its part of the first render. A render of
    // its own would raise the count, and the one at time 8 would then show 3 instead of 2.
    ASSERT_EQ(RenderAt(unit, 0, 1, 8, second.Prepare()), 0);
  }
  EXPECT_EQ(first[1][7], 1);
  EXPECT_EQ(first[1][8], 0) << "written behind the frames";
  EXPECT_EQ(second[0][7], 8);

  // Without buffers of its own the caller gets the unit's.
  AudioBufferList& list = second.Prepare();
  // No data and no size in any buffer asks the unit to put in its own pointers and sizes, here 8
  // frames of 4 bytes = 32.
  for (AudioBuffer& buffer : Buffers(list)) buffer = {};
  ASSERT_EQ(RenderAt(unit, 8, 0, 8, list), 0);
  EXPECT_EQ(static_cast<Float32*>(list.buffers[1].data)[7], 2);
  EXPECT_EQ(list.buffers[1].dataByteSize, 32);

  // A ring may end just where a caller wants its first part.
  ASSERT_EQ(RenderAt(unit, 16, 0, 0, first.Prepare()), 0);
  ASSERT_EQ(RenderAt(unit, 16, 0, 8, first.Prepare()), 0);
  EXPECT_EQ(first[1][7], 3);
}

/// Gives the number of the bus.
OSStatus FillWithBus(void*, UInt32*, const AudioTimeStamp*, UInt32 bus, UInt32 frames, AudioBufferList* data) {
  for (AudioBuffer& buffer : Buffers(*data)) std::fill_n(static_cast<Float32*>(buffer.data), frames, bus);
  return 0;
}

TEST(AudioUnit, BusesAddedWhileItPlaysAreWholeOnes) {
  const Unit unit = OpenUnit<Medley>();
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  // Set after initialization on purpose: the new inputs must come with buffers and parameters,
  // ready to play.
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_ElementCount, 4, kUnitScope_Input), 0);
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{FillWithBus, nullptr}, kUnitScope_Input, 3),
            0);
  ChannelSamples samples(2, 8);
  ASSERT_EQ(RenderAt(unit, 3, 0, 8, samples.Prepare()), 0);
  // Time 3 picks input 3 of 4. The callback fills in 3, and the default gain of 0.5 makes it 1.5.
  EXPECT_THAT(samples[1], Each(1.5));

  // Asking for fewer inputs succeeds but removes none while the unit is initialized.
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_ElementCount, 2, kUnitScope_Input), 0);
  EXPECT_EQ(unit.Get<UInt32>(kUnitProperty_ElementCount, kUnitScope_Input), 4);
}

TEST(AudioUnit, ParametersComeFromAllTables) {
  const Unit unit = OpenUnit<LoudMedley>();
  EXPECT_EQ(unit.Parameter(0), 1);
  EXPECT_EQ(unit.Parameter(1), 2);
  EXPECT_EQ(AudioUnitSetParameter(unit, 2, kUnitScope_Global, 0, 0, 0), kUnitError_InvalidParameter);
  // The input starts with the 1 from CreateElement, while the information below still gives the
  // table's default of 0.5.
  EXPECT_EQ(unit.Parameter(0, kUnitScope_Input), 1);
  EXPECT_EQ(unit.Get<AudioUnitParameterInfo>(kUnitProperty_ParameterInfo, kUnitScope_Input).defaultValue, 0.5);
}

// Carries the unit as well, because a render notification is not told which unit calls it and
// needs that to remove itself.
struct Log {
  AudioUnit unit;
  std::vector<UInt32> entries;
};

OSStatus NoteFlags(void* log, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) {
  static_cast<Log*>(log)->entries.push_back(*flags);
  return 0;
}

// Removes itself from within the call, so the unit must cope with a list that changes while it is
// being used.
OSStatus NoteFlagsOnce(void* log, UInt32* flags, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList*) {
  static_cast<Log*>(log)->entries.push_back(*flags);
  return AudioUnitRemoveRenderNotify(static_cast<Log*>(log)->unit, NoteFlagsOnce, log);
}

void NoteScopeOnce(void* log, AudioUnit unit, UInt32 id, UInt32 scope, UInt32) {
  static_cast<Log*>(log)->entries.push_back(scope);
  AudioUnitRemovePropertyListenerWithUserData(unit, id, NoteScopeOnce, log);
}

TEST(AudioUnit, NotificationsFrameEachRender) {
  const Unit unit = OpenUnit<Counter>();
  ASSERT_EQ(AudioUnitInitialize(unit), 0);
  Log log{unit, {}};
  ASSERT_EQ(AudioUnitAddRenderNotify(unit, NoteFlags, &log), 0);
  // Adding the same function and data again has no effect: each phase is logged once, and a single
  // removal below is enough.
  ASSERT_EQ(AudioUnitAddRenderNotify(unit, NoteFlags, &log), 0);
  ChannelSamples samples(2, 16);
  ASSERT_EQ(RenderAt(unit, 0, 0, 13, samples.Prepare()), -13);
  // 0x4 comes before the render and 0x8 after it. The failed render adds 0x100 to the latter.
  EXPECT_THAT(log.entries, ElementsAre(0x4, 0x108));

  log.entries.clear();
  ASSERT_EQ(AudioUnitRemoveRenderNotify(unit, NoteFlags, &log), 0);
  ASSERT_EQ(AudioUnitAddRenderNotify(unit, NoteFlagsOnce, &log), 0);
  for (int i = 1; i < 3; ++i) ASSERT_EQ(RenderAt(unit, i, 0, 8, samples.Prepare()), 0);
  // Removed during the first call, the function still hears the end of that render, so its two
  // calls stay a pair. The second render adds nothing.
  EXPECT_THAT(log.entries, ElementsAre(0x4, 0x8));
}

TEST(AudioUnit, TakesItsInputFromCallbackOrUnit) {
  constexpr AURenderCallback five = [](void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32 frames,
                                       AudioBufferList* data) -> OSStatus {
    for (AudioBuffer& buffer : Buffers(*data)) std::fill_n(static_cast<Float32*>(buffer.data), frames, 5);
    return 0;
  };
  // The source is declared first and so destroyed last, after the unit that pulls from it.
  const Unit source = OpenUnit<Counter>(), unit = OpenUnit<Copier>();
  auto format = source.Get<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, kUnitScope_Output, 1);
  format.sampleRate = 48000;
  ASSERT_EQ(source.Set(kUnitProperty_StreamFormat, format, kUnitScope_Output, 1), 0);
  // Output 1 of the source feeds input 0. The input takes on the format of that output, hence
  // 48000, and its rate cannot be set while the connection lasts.
  ASSERT_EQ(unit.Set(kUnitProperty_Connection, AudioUnitConnection{source, 1, 0}, kUnitScope_Input), 0);
  EXPECT_EQ(unit.Get<Float64>(kUnitProperty_SampleRate, kUnitScope_Input), 48000);
  EXPECT_EQ(unit.Set(kUnitProperty_SampleRate, 44100.0, kUnitScope_Input), kUnitError_PropertyNotWritable);
  ASSERT_EQ(AudioUnitInitialize(source), 0);
  ASSERT_EQ(AudioUnitInitialize(unit), 0);

  ChannelSamples samples(2, 8);
  const auto render = [&](Float64 time) {
    RealTime realTime;
    return RenderAt(unit, time, 0, 8, samples.Prepare());
  };
  ASSERT_EQ(render(0), 0);
  // Bus 1 of the counter holds the number of frames, so 8 shows that the right output was pulled.
  EXPECT_THAT(samples[1], Each(8));

  // The callback replaces the connection. An empty one then leaves the input without any source;
  // the old connection does not come back.
  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{five, nullptr}, kUnitScope_Input), 0);
  ASSERT_EQ(render(8), 0);
  EXPECT_THAT(samples[1], Each(5));

  ASSERT_EQ(unit.Set(kUnitProperty_RenderCallback, AURenderCallbackRecord{}, kUnitScope_Input), 0);
  EXPECT_EQ(render(16), kUnitError_NoConnection);
}

TEST(AudioUnit, PropertiesCheckScopeElementAndSize) {
  const Unit unit = OpenUnit<Copier>();
  // A first byte of 1 and zeros after it: long enough for the sizes below, but no usable stream
  // format, which is why 40 bytes give kUnitError_FormatNotSupported.
  const UInt8 value[64] = {1};
  // Asking for information and setting may fail differently. The channel layout has none to report
  // yet can be set, so the setter gets as far as the size, where 11 bytes are less than the three
  // words of the header.
  const struct {
    UInt32 property, scope, element, size;
    OSStatus info, set;
  } cases[] = {
      {kUnitProperty_ClassInfo, kUnitScope_Input, 0, 8, kUnitError_InvalidScope, kUnitError_InvalidScope},
      {kUnitProperty_ClassInfo, kUnitScope_Global, 0, 3, 0, kUnitError_InvalidPropertyValue},
      {kUnitProperty_Connection, kUnitScope_Input, 0, 11, 0, kUnitError_InvalidPropertyValue},
      {kUnitProperty_SampleRate, kUnitScope_Input, 3, 8, kUnitError_InvalidElement, kUnitError_InvalidElement},
      {kUnitProperty_StreamFormat, kUnitScope_Output, 0, 35, 0, kUnitError_InvalidPropertyValue},
      {kUnitProperty_StreamFormat, kUnitScope_Output, 0, 40, 0, kUnitError_FormatNotSupported},
      {kUnitProperty_StreamFormat, kUnitScope_Group, 0, 40, kUnitError_InvalidElement, kUnitError_InvalidElement},
      {kUnitProperty_StreamFormat, kUnitScope_Global, 1, 40, kUnitError_InvalidElement, kUnitError_InvalidElement},
      {kUnitProperty_ElementCount, kUnitScope_Input, 0, 4, 0, kUnitError_PropertyNotWritable},
      {kUnitProperty_ElementCount, 7, 0, 4, 0, kUnitError_PropertyNotWritable},
      {kUnitProperty_ChannelConfigurations, kUnitScope_Global, 0, 4, kUnitError_InvalidProperty,
       kUnitError_InvalidProperty},
      {kUnitProperty_ChannelLayout, kUnitScope_Output, 0, 11, kUnitError_InvalidProperty,
       kUnitError_InvalidPropertyValue},
      {kUnitProperty_TailTime, kUnitScope_Global, 0, 8, kUnitError_InvalidProperty, kUnitError_InvalidProperty},
      {kUnitProperty_ShouldAllocateBuffer, kUnitScope_Global, 0, 4, kUnitError_InvalidScope, kUnitError_InvalidScope},
      {4711, kUnitScope_Global, 0, 4, kUnitError_InvalidProperty, kUnitError_InvalidProperty},
  };
  for (const auto& test : cases) {
    // Both results are optional, so null is passed for them and only the status counts.
    EXPECT_EQ(AudioUnitGetPropertyInfo(unit, test.property, test.scope, test.element, nullptr, nullptr), test.info)
        << "information of " << test.property;
    EXPECT_EQ(AudioUnitSetProperty(unit, test.property, test.scope, test.element, value, test.size), test.set)
        << "setting " << test.property;
  }

  // A layout that counts more descriptions than it brings, and so many that their size wraps.
  for (const UInt32 count : {2u, 0xCCCCCCCDu}) {
    const UInt32 layout[8] = {0, 0, count};
    EXPECT_EQ(AudioUnitSetProperty(unit, kUnitProperty_ChannelLayout, kUnitScope_Output, 0, layout, sizeof layout),
              kUnitError_InvalidPropertyValue);
  }
}

TEST(AudioUnit, PropertiesFitTheCallersRoom) {
  const Unit unit = OpenUnit<Copier>();
  const auto get = [&](void* data, UInt32* size) {
    return AudioUnitGetProperty(unit, kUnitProperty_StreamFormat, kUnitScope_Output, 0, data, size);
  };
  UInt32 size = 0;
  // Null data is a question for the size, not an error.
  EXPECT_EQ(get(nullptr, &size), 0);
  EXPECT_EQ(size, 40);
  UInt8 rate[9] = {};
  // The ninth byte is a guard: it keeps its 7 if no more than the 8 bytes of room are written. The
  // sample rate comes first in the format, so a cut copy still holds it.
  rate[8] = 7;
  size = 8;
  EXPECT_EQ(get(rate, &size), 0);
  EXPECT_EQ(size, 8);
  EXPECT_EQ(LoadLittle<Float64>(rate), 44100);
  EXPECT_EQ(rate[8], 7);
  size = 0;
  EXPECT_EQ(get(rate, &size), -50);
  // Null with a size is a bad argument, while null without one is a value of the wrong size.
  EXPECT_EQ(AudioUnitSetProperty(unit, kUnitProperty_StreamFormat, kUnitScope_Output, 0, nullptr, 40), -50);
  EXPECT_EQ(AudioUnitSetProperty(unit, kUnitProperty_StreamFormat, kUnitScope_Output, 0, nullptr, 0),
            kUnitError_InvalidPropertyValue);
}

/// Learns of a parameter whenever it is asked.
class Learner : public Copier {
 public:
  using Copier::Copier;
  std::vector<UInt32> GetParameterList(UInt32) override {
    // The list is one entry longer with each call, so a size learned from an earlier call is out
    // of date by the next.
    mList.push_back(7);
    return mList;
  }

 private:
  std::vector<UInt32> mList;
};

TEST(AudioUnit, ListsThatGrowMeanwhileStayInTheCallersRoom) {
  const Unit unit = OpenUnit<Learner>();
  UInt32 list[4] = {}, size = 2 * sizeof(UInt32);
  ASSERT_EQ(AudioUnitGetPropertyInfo(unit, kUnitProperty_ParameterList, kUnitScope_Global, 0, nullptr, nullptr), 0);
  // The room is given as two entries although the array has four. The last two must stay 0,
  // however long the list has become.
  ASSERT_EQ(AudioUnitGetProperty(unit, kUnitProperty_ParameterList, kUnitScope_Global, 0, list, &size), 0);
  EXPECT_THAT(list, ElementsAre(7, 7, 0, 0));
}

TEST(AudioUnit, ListenersHearOfChangesAndMayLeave) {
  const Unit unit = OpenUnit<Copier>();
  Log first{unit, {}}, second{unit, {}};
  // Both listeners leave during the same change. The removal of the first must not make the unit
  // skip the second.
  for (Log* log : {&first, &second}) {
    ASSERT_EQ(AudioUnitAddPropertyListener(unit, kUnitProperty_StreamFormat, NoteScopeOnce, log), 0);
  }
  // The value is the one already set, so nobody is told. The change to 48000 is heard by the
  // listeners of the stream format, since the rate is part of it, and by 96000 both have left.
  ASSERT_EQ(unit.Set(kUnitProperty_SampleRate, 44100.0, kUnitScope_Output), 0);  // no change
  ASSERT_EQ(unit.Set(kUnitProperty_SampleRate, 48000.0, kUnitScope_Output), 0);
  ASSERT_EQ(unit.Set(kUnitProperty_SampleRate, 96000.0, kUnitScope_Output), 0);
  EXPECT_THAT(first.entries, ElementsAre(kUnitScope_Output));
  EXPECT_THAT(second.entries, ElementsAre(kUnitScope_Output));
}

TEST(AudioUnit, AFormatThatTakesTooMuchMemoryIsNotTaken) {
  const Unit unit = OpenUnit<Copier>();
  auto format = unit.Get<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, kUnitScope_Output);
  format.channelsPerFrame = 0x7FFFFFFF;
  // The buffers for so many channels cannot be had, so the setter fails and the former format with
  // its 2 channels stays in force.
  EXPECT_EQ(unit.Set(kUnitProperty_StreamFormat, format, kUnitScope_Output), -108);
  format = unit.Get<AudioStreamBasicDescription>(kUnitProperty_StreamFormat, kUnitScope_Output);
  EXPECT_EQ(format.channelsPerFrame, 2);
}

TEST(AudioUnit, TooLargeSlicesLeaveItUninitialized) {
  const Unit unit = OpenUnit<Copier>();
  // The setter takes any number here; the lack of memory shows only when the unit is initialized.
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_MaximumFramesPerSlice, 0xFFFFFFFF), 0);
  EXPECT_EQ(AudioUnitInitialize(unit), -108);
  // That this can be set proves that the failed attempt left the unit uninitialized. After a
  // successful one even the same value is refused.
  ASSERT_EQ(unit.Set<UInt32>(kUnitProperty_MaximumFramesPerSlice, 512), 0);
  EXPECT_EQ(AudioUnitInitialize(unit), 0);
  EXPECT_EQ(unit.Set<UInt32>(kUnitProperty_MaximumFramesPerSlice, 512), kUnitError_Initialized);
}

}  // namespace
