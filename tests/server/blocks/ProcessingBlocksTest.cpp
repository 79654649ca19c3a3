/*
 * Lets applications list, steer and change the units of blocks that live in a server process, and
 * hear of changes to them. The fixture starts the BlockServer peer in a fresh runtime folder and
 * talks to it by lines of text; each Tell needs its Hear, so that the peer has finished before the
 * test goes on. Listeners are called from the main run loop, which the tests have to run
 * themselves. Two more peers cover a program that serves itself and a client that stops reading.
 */
#include <gmock/gmock.h>
#include <signal.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <iostream>
#include <memory>
#include <optional>
#include <sstream>
#include <thread>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioQueueServer.h"
#include "platform/runloop/RunLoop.h"
#include "server/blocks/AUProcessingBlock.h"
#include "support/Files.h"
#include "support/GoingListeners.h"
#include "support/Peer.h"

using testing::ElementsAre;

namespace {

constexpr AudioClassDescription Effect(OSType subtype) {
  return {kComponentType_EffectUnit, subtype, kComponentManufacturer_Quorvel};
}

/// A block whose units applications can reach.
class SpeakerBlock final : public AUProcessingBlock_AU_Instantiating {
 public:
  SpeakerBlock() : AUProcessingBlock_AU_Instantiating(QLRef::Adopt(QLStringCreateWithUTF8("Speaker"))) {
    // The block is registered before its units, because each insertion passes the block's
    // reference on to AUPBRegisterAU.
    Register();
    for (const OSType subtype : {kUnitSubtype_LowPassFilter, kUnitSubtype_Distortion, kUnitSubtype_PeakLimiter}) {
      InsertAUAtIndex(Units().size(), {Effect(subtype)});
    }
  }
  ~SpeakerBlock() override { Unregister(); }

  OSStatus InsertAUAtIndex(size_t index, const Unit& unit) override {
    const OSStatus status = AUProcessingBlock_AU_Instantiating::InsertAUAtIndex(index, unit);
    // The instance exists only after the base class has inserted the unit, so it is looked up
    // then. A failed insertion is returned as it is and nothing gets registered.
    return status == 0 ? AUPBRegisterAU(GetRef(), Units()[index].instance, nullptr) : status;
  }
};

/// Reads commands: "change COUNT" tells of that many changes and says how long it took in milliseconds, "end" ends the
/// block.
PEER(BlockServer) {
  if (AudioQueueServerInit(nullptr, nullptr) != 0) return 1;
  auto block = std::make_unique<SpeakerBlock>();
  // The flush matters: the test waits at the other end of the pipe for this line.
  std::cout << "ready" << std::endl;
  for (std::string line; std::getline(std::cin, line);) {
    if (line == "end") {
      // Only the block goes. The server keeps running, so a client can still ask about the block
      // and be refused.
      block.reset();
      std::cout << "ended" << std::endl;
      continue;
    }
    const auto start = std::chrono::steady_clock::now();
    const UInt32 properties[] = {kAUPBProperty_Units, kAUPBProperty_Name};
    // The number begins after the seven characters of "change ", so "change 20" gives 20. Each
    // round announces two properties, which makes 40 notices.
    for (int left = std::atoi(line.c_str() + 7); left > 0; --left)
      AUPBPropertiesChanged(block->GetRef(), 2, properties);
    const auto time = std::chrono::steady_clock::now() - start;
    std::cout << std::chrono::duration_cast<std::chrono::milliseconds>(time).count() << std::endl;
  }
  return 0;
}

template <class Item>
std::vector<Item> CopyList(AUPBRef block, UInt32 property) {
  QLPropertyListRef value = nullptr;
  EXPECT_EQ(AUPBCopyProperty(block, property, &value), 0);
  const QLRef data = QLRef::Adopt(value);
  // The value is a packed array. Division rounds down, so bytes that do not make up a whole item
  // are left out.
  std::vector<Item> items(QLDataGetLength(data) / sizeof(Item));
  if (!items.empty()) std::memcpy(items.data(), QLDataGetBytePtr(data), items.size() * sizeof(Item));
  return items;
}

// The additional bytes are zeros after the last unit. With 7 of them the data ends in a piece too
// short to be a unit.
OSStatus SetUnits(AUPBRef block, const std::vector<AUPBUnit>& units, size_t extraBytes = 0) {
  std::vector<UInt8> bytes(units.size() * sizeof(AUPBUnit) + extraBytes);
  if (!units.empty()) std::memcpy(bytes.data(), units.data(), units.size() * sizeof(AUPBUnit));
  return AUPBSetProperty(block, kAUPBProperty_Units, QLRef::Adopt(QLDataCreate(bytes.data(), bytes.size())));
}

class ProcessingBlocksThreads : public testing::Test {
 protected:
  ProcessingBlocksThreads() {
    // Set before the peer is started, which inherits the environment.
    setenv("SONORIX_RUNTIME_DIR", (mFolder / "run").c_str(), 1);
    StartServer();
  }
  // The connection belongs to the whole process, so it is ended here with its listeners and the
  // next test starts without them.
  ~ProcessingBlocksThreads() override { AUPBClientDestroy(); }

  // Also used to start a second server after the first has gone. Waiting for "ready" ensures that
  // the block exists before the list is asked for, and the reference is read anew because it comes
  // from the new server.
  void StartServer() {
    server.emplace("BlockServer");
    EXPECT_EQ(server->Hear(), "ready");
    const auto blocks = CopyList<AUPBRef>(0, kAUPBServerProperty_Blocks);
    ASSERT_EQ(blocks.size(), 1u);
    block = blocks[0];
  }
  std::vector<AUPBUnit> Units() const { return CopyList<AUPBUnit>(block, kAUPBProperty_Units); }

  std::optional<Peer> server;
  AUPBRef block = 0;

 private:
  const TemporaryFolder mFolder;
};

TEST_F(ProcessingBlocksThreads, LetApplicationsSteerTheirUnits) {
  const RemoteAudioUnit filter = Units()[0].unit;
  EXPECT_EQ(RemoteAudioUnitSetParameter(filter, kPassFilterParameter_Cutoff, kUnitScope_Global, 0, 1234), 0);
  Float32 cutoff = 0;
  EXPECT_EQ(RemoteAudioUnitGetParameter(filter, kPassFilterParameter_Cutoff, kUnitScope_Global, 0, &cutoff), 0);
  EXPECT_EQ(cutoff, 1234);

  const UInt32 frames = 77;
  const auto setFrames = [&](UInt32 size) {
    return RemoteAudioUnitSetProperty(filter, kUnitProperty_MaximumFramesPerSlice, kUnitScope_Global, 0, &frames, size);
  };
  EXPECT_EQ(setFrames(4), 0);
  EXPECT_EQ(setFrames(3), kAUPBError_BadPropertySize);
  UInt32 read[2] = {};
  // The size is the room on the way in and the length on the way out: 8 bytes are offered here and
  // 4 come back. The lambda shares this variable, so it must be set again before a property of
  // another size is read.
  UInt32 size = sizeof read;
  const auto get = [&](UInt32 property, UInt32 element, void* value) {
    return RemoteAudioUnitGetProperty(filter, property, kUnitScope_Global, element, value, &size);
  };
  EXPECT_EQ(get(kUnitProperty_MaximumFramesPerSlice, 0, read), 0);
  EXPECT_EQ(size, 4u);
  EXPECT_EQ(read[0], frames);
  UInt8 isWritable = false;
  EXPECT_EQ(RemoteAudioUnitGetPropertyInfo(filter, kUnitProperty_PresentPreset, 0, 0, &size, &isWritable), 0);
  EXPECT_EQ(size, sizeof(AUPreset));
  EXPECT_TRUE(isWritable);

  // Values that hold objects, whatever room there is for them.
  AUPreset preset{};
  EXPECT_EQ(get(kUnitProperty_PresentPreset, 0, &preset), 0);
  EXPECT_TRUE(QLEqual(preset.presetName, QLRef::Adopt(QLStringCreateWithUTF8("Untitled"))));
  // Strings in an answer belong to the caller, who has to release them.
  QLRelease(preset.presetName);
  // Tries each multiple of four bytes that is too small for a preset, beginning with none. A call
  // may change size, so it is restored from room before the loop adds to it.
  for (size = 0; size < sizeof preset; size += 4) {
    const UInt32 room = size;
    EXPECT_NE(get(kUnitProperty_PresentPreset, 0, &preset), 0);
    size = room;
  }
  AudioUnitParameterInfo info{};
  size = sizeof info;
  // For this property the element is the number of the parameter that is asked about.
  EXPECT_EQ(get(kUnitProperty_ParameterInfo, kPassFilterParameter_Cutoff, &info), 0);
  EXPECT_EQ(info.unit, UInt32{kParameterUnit_Hertz});
  EXPECT_EQ(QLStringGetLength(info.nameString), std::strlen(info.name));
  QLRelease(info.nameString);
  QLRelease(info.unitName);
  QLPropertyListRef state = nullptr;
  size = sizeof state;
  EXPECT_EQ(get(kUnitProperty_ClassInfo, 0, &state), 0);
  // The state that was just read must be accepted again. What is passed is the address of the
  // reference, with the reference's own size.
  EXPECT_EQ(RemoteAudioUnitSetProperty(filter, kUnitProperty_ClassInfo, kUnitScope_Global, 0, &state, size), 0);
  QLRelease(state);
  // Not everything a unit has can be reached from outside; the render callback is answered as
  // unknown.
  EXPECT_EQ(get(kUnitProperty_RenderCallback, 0, read), kAUPBError_UnknownProperty);
}

TEST_F(ProcessingBlocksThreads, ChangeTheirListOfUnits) {
  const auto subtypes = [this] {
    std::vector<OSType> found;
    for (const AUPBUnit& unit : Units()) found.push_back(unit.subtype);
    return found;
  };
  const auto isThere = [](const AUPBUnit& unit) {
    Float32 value;
    // Any other answer counts as a sign of life, even an error about the parameter.
    return RemoteAudioUnitGetParameter(unit.unit, 0, kUnitScope_Global, 0, &value) != kAUPBError_UnknownUnit;
  };
  const std::vector<AUPBUnit> old = Units();
  ASSERT_THAT(subtypes(), ElementsAre(kUnitSubtype_LowPassFilter, kUnitSubtype_Distortion, kUnitSubtype_PeakLimiter));
  const AUPBUnit added = {kComponentType_EffectUnit, kUnitSubtype_HighPassFilter, kComponentManufacturer_Quorvel, 0};
  // Units given with a known reference stay the same instances, and one with reference 0 is made.
  // The 7 trailing bytes are ignored.
  EXPECT_EQ(SetUnits(block, {old[0], added, old[2]}, 7), 0);
  EXPECT_THAT(subtypes(),
              ElementsAre(kUnitSubtype_LowPassFilter, kUnitSubtype_HighPassFilter, kUnitSubtype_PeakLimiter));
  // The first unit was kept, not made again, which its unchanged reference shows.
  EXPECT_EQ(Units()[0].unit, old[0].unit);
  EXPECT_TRUE(isThere(Units()[1]));
  EXPECT_FALSE(isThere(old[1]));

  // A unit that has gone, or that never was, is made anew; one that nobody can make ends the change.
  EXPECT_EQ(SetUnits(block, {old[1], {added.type, added.subtype, added.manufacturer, 0x7FFFFFFF}}), 0);
  EXPECT_THAT(subtypes(), ElementsAre(kUnitSubtype_Distortion, kUnitSubtype_HighPassFilter));
  EXPECT_FALSE(isThere(old[0]));
  // Here the first unit is valid and the second cannot be made; the status of the second is what
  // the caller gets.
  EXPECT_EQ(SetUnits(block, {Units()[0], {added.type, 1, 1, 0}}), kAUPBError_NoSuchComponent);
  EXPECT_EQ(SetUnits(block, {}), 0);
  EXPECT_THAT(subtypes(), ElementsAre());
  // The list has to be data. The name cannot be set at all, whatever the type of the value.
  EXPECT_EQ(AUPBSetProperty(block, kAUPBProperty_Units, QLBooleanGet(true)), kAUPBError_BadPropertyType);
  EXPECT_EQ(AUPBSetProperty(block, kAUPBProperty_Name, QLBooleanGet(true)), kAUPBError_UnknownProperty);

  EXPECT_GT(CopyList<AudioClassDescription>(block, kAUPBProperty_AvailableUnits).size(), 10u);
  server->Tell("end");
  EXPECT_EQ(server->Hear(), "ended");
  EXPECT_FALSE(isThere(old[2]));
  // The server still answers, but refuses the reference of a block that has ended.
  EXPECT_EQ(SetUnits(block, {}), kGenericError_Parameter);
}

/// What listeners were told.
struct Heard {
  // One entry for each call, in the order of the calls. The object's address is the listeners'
  // user data, so it must outlive their registration.
  std::vector<UInt32> properties;

  static void Add(void* self, AUPBRef, UInt32 propertyID) {
    static_cast<Heard*>(self)->properties.push_back(propertyID);
  }
  /// Removes the other one, and itself.
  static void Remove(void* self, AUPBRef changed, UInt32 propertyID) {
    // Records the call before removing anything, so that the test sees this last call too.
    Add(self, changed, propertyID);
    AUPBRemovePropertyListener(changed, propertyID, Remove, self);
    AUPBRemovePropertyListener(changed, propertyID, Add, self);
  }
  /// Ends the connection, with all listeners.
  static void End(void* self, AUPBRef changed, UInt32 propertyID) {
    Add(self, changed, propertyID);
    AUPBClientDestroy();
  }
  void Wait(size_t count) {
    // Runs the loop for at most 100 rounds of up to 0.05 s, 5 s in all. It returns quietly when
    // too little was heard, so callers compare the list afterwards.
    for (int i = 0; i < 100 && properties.size() < count; ++i) RunLoop::Main()->Run(RunLoop::kDefaultMode, 0.05, true);
  }
};

TEST_F(ProcessingBlocksThreads, TellThoseWhoListen) {
  Heard heard;
  EXPECT_EQ(AUPBAddPropertyListener(block, kAUPBProperty_Units, Heard::Remove, &heard), 0);
  // The same listener is added twice on purpose, and one removal takes away one of them. The first
  // change reaches Remove and the remaining Add, the second only that Add: 2 + 1 = 3 calls.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(AUPBAddPropertyListener(block, kAUPBProperty_Units, Heard::Add, &heard), 0);
  server->Tell("change 2");
  server->Hear();
  heard.Wait(3);
  EXPECT_THAT(heard.properties, ElementsAre(kAUPBProperty_Units, kAUPBProperty_Units, kAUPBProperty_Units));

  // After a restart, from the next request on.
  heard.properties.clear();
  server.reset();
  QLPropertyListRef value = nullptr;
  // Without a server the request must fail and not hang.
  EXPECT_NE(AUPBCopyProperty(0, kAUPBServerProperty_Blocks, &value), 0);
  StartServer();
  // Reference 0 stands for the server itself and not for one of its blocks.
  EXPECT_EQ(AUPBAddPropertyListener(0, kAUPBServerProperty_Blocks, Heard::Add, &heard), 0);
  EXPECT_EQ(AUPBAddPropertyListener(0, kAUPBProperty_Name, Heard::Add, &heard), 0);
  const UInt32 one = 1;
  for (int i = 0; i < 2; ++i) {
    const QLRef number = QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &one));
    EXPECT_EQ(AUPBSetProperty(0, kAUPBServerProperty_TestBlock, number), 0);
  }
  heard.Wait(2);
  EXPECT_THAT(heard.properties, ElementsAre(kAUPBProperty_Name, kAUPBServerProperty_Blocks));
  // The peer's own block and one test block: asking for the test block twice has not made two.
  EXPECT_EQ(CopyList<AUPBRef>(0, kAUPBServerProperty_Blocks).size(), 2u);
  EXPECT_EQ(AUPBSetProperty(0, kAUPBServerProperty_TestBlock, QLBooleanGet(false)), 0);
  EXPECT_EQ(CopyList<AUPBRef>(0, kAUPBServerProperty_Blocks), std::vector{block});

  Heard last;
  EXPECT_EQ(AUPBAddPropertyListener(block, kAUPBProperty_Units, Heard::End, &last), 0);
  // Added after End, which closes the connection during its own call, so this one must not be
  // called any more.
  EXPECT_EQ(AUPBAddPropertyListener(block, kAUPBProperty_Units, Heard::Add, &last), 0);
  server->Tell("change 1");
  server->Hear();
  last.Wait(1);
  EXPECT_THAT(last.properties, ElementsAre(kAUPBProperty_Units));
}

TEST_F(ProcessingBlocksThreads, CallNoListenerThatWasRemoved) {
  // Kept as one function pointer, because adding and removing must name the same function.
  constexpr AUPBPropertyListener listener = [](void* calls, AUPBRef, UInt32) { CountCall(calls); };
  std::atomic<bool> isDone{false};
  // Adding and removing happen on this thread while the calls are made on the main one, so that a
  // removal can meet a call under way.
  std::thread owner([&] {
    RemoveDuringCalls(
        [&](void* calls) { return AUPBAddPropertyListener(block, kAUPBProperty_Units, listener, calls); },
        [&](void* calls) { return AUPBRemovePropertyListener(block, kAUPBProperty_Units, listener, calls); });
    isDone = true;
  });
  while (!isDone) {
    server->Tell("change 20");
    server->Hear();
    RunLoop::Main()->Run(RunLoop::kDefaultMode, 0.01, true);
  }
  owner.join();
}

/// A program that is its own media server. The address sanitizer sees what it does not release.
PEER(ServerWithListener) {
  // The second round shows that a server can be set up again after its teardown. The exit codes
  // tell the failures apart: 1 for the setup, 2 for the units, 3 for the listener, 4 for the
  // state.
  for (int i = 0; i < 2; ++i) {
    if (AudioQueueServerInit(nullptr, nullptr) != 0) return 1;
    Heard heard;
    AUPBAddPropertyListener(0, kAUPBProperty_Name, Heard::Add, &heard);
    {
      const SpeakerBlock block;
      const auto units = CopyList<AUPBUnit>(block.GetRef(), kAUPBProperty_Units);
      if (units.size() != 3 || RemoteAudioUnitSetParameter(units[0].unit, 0, kUnitScope_Global, 0, 500) != 0) return 2;
      UInt8 state[4];
      UInt32 room = sizeof state;  // for half a reference
      const auto getState = [&] {
        return RemoteAudioUnitGetProperty(units[0].unit, kUnitProperty_ClassInfo, kUnitScope_Global, 0, state, &room);
      };
      if (getState() == 0) return 4;
      // The server is torn down while the block still exists; the block's destructor runs after it
      // and must cope with that.
      AudioQueueServerTeardown();
    }
    heard.Wait(1);
    if (heard.properties.size() != 1) return 3;
    AUPBRemovePropertyListener(0, kAUPBProperty_Name, Heard::Add, &heard);
  }
  return 0;
}

// The peer is a new process, so no connection or server from other tests takes part.
TEST(ProcessingBlocks, ServeTheirOwnProcess) {
  const TemporaryFolder folder;
  setenv("SONORIX_RUNTIME_DIR", (folder / "run").c_str(), 1);
  EXPECT_EQ(Peer("ServerWithListener").Wait(), 0);
}

PEER(SilentClient) {
  // The list itself is not needed; the request makes the server know this client. After SIGSTOP
  // the connection stays open, but nobody reads from it.
  CopyList<AUPBRef>(0, kAUPBServerProperty_Blocks);
  std::cout << "registered" << std::endl;
  raise(SIGSTOP);
  return 0;
}

TEST_F(ProcessingBlocksThreads, WaitForNobodyWhoDoesNotRead) {
  Peer silent("SilentClient");
  EXPECT_EQ(silent.Hear(), "registered");
  server->Tell("change 20000");
  // The server measures the time itself. Were it to wait for the stopped client, 20000 changes
  // would not be through within 5 s.
  EXPECT_LT(std::stoi(server->Hear()), 5000);
  silent.Kill();
  EXPECT_EQ(Units().size(), 3u);
}

}  // namespace
