/*
 * Checks the property interface of the hardware objects: what can be read, which writes change a
 * device or are refused, and how changes are told. A test either moves a TestDevice from its own
 * side and looks at it through the AudioObject calls, or writes through these calls and reads
 * back. Get and Set pass the size of their C++ type, so the type chosen in a test is part of what
 * it checks. Listener gathers notifications under a lock so that a test can wait for them, while
 * the volume handler and RouteWatcher write plain memory that is read once the triggering call has
 * returned.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>
#include <optional>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLRef.h"
#include "support/TestDevice.h"

namespace {

using testing::ElementsAre;

// The element is 0 in all three helpers, so an address with wildcards has to be written out by the
// test that needs it.
constexpr AudioObjectPropertyAddress Global(UInt32 selector) { return {selector, kHardwareScope_Global, 0}; }
constexpr AudioObjectPropertyAddress Output(UInt32 selector) { return {selector, kHardwareScope_Output, 0}; }
constexpr AudioObjectPropertyAddress Input(UInt32 selector) { return {selector, kHardwareScope_Input, 0}; }

// Joins the raw bytes of the values in argument order, with nothing between them. The argument's
// type decides the width: Bytes(1, 2) gives 8 bytes from two ints, and Bytes(48000.0) gives 8 from
// one double.
template <class... Values>
std::vector<UInt8> Bytes(const Values&... values) {
  std::vector<UInt8> bytes;
  const auto append = [&](const auto& value) {
    const auto* data = reinterpret_cast<const UInt8*>(&value);
    bytes.insert(bytes.end(), data, data + sizeof value);
  };
  (append(values), ...);
  return bytes;
}

// A read is cut to the room it is given, so Get<UInt32> on a list yields its first entry, and the
// size check notices only values shorter than T. Failures are not fatal: the caller then goes on
// with whatever is in value, which starts out as zero.
template <class T>
T Get(HardwareObject object, const AudioObjectPropertyAddress& address) {
  T value = {};
  UInt32 size = sizeof value;
  EXPECT_EQ(AudioObjectGetPropertyData(object, &address, 0, nullptr, &size, &value), 0);
  EXPECT_EQ(size, sizeof value);
  return value;
}

// Hands back the status unchecked, since tests also expect refusals. The size sent is that of T,
// so a literal needs the property's exact type: 8000.0 for a Float64, UInt32{64} for a UInt32.
template <class T>
OSStatus Set(HardwareObject object, const AudioObjectPropertyAddress& address, const T& value) {
  return AudioObjectSetPropertyData(object, &address, 0, nullptr, sizeof value, &value);
}

/// The types of port objects.
std::vector<UInt32> TypesOf(QLArrayRef ports) {
  std::vector<UInt32> types;
  for (size_t i = 0; i < QLArrayGetCount(ports); ++i) {
    HardwareObject port = 0;
    // The number is written straight into the object ID, which relies on HardwareObject being 32
    // bits wide.
    EXPECT_TRUE(QLNumberGetValue(QLAs<QLNumberRef>(QLArrayGetValueAtIndex(ports, i)), kQLNumber_SInt32, &port));
    types.push_back(Get<UInt32>(port, Global(kPort_Type)));
  }
  return types;
}

// The adopted array is a temporary that lives until the return expression is done, so it outlasts
// the walk in TypesOf.
std::vector<UInt32> ActivePorts(AudioDeviceID device, const AudioObjectPropertyAddress& address) {
  return TypesOf(QLRef::Adopt(Get<QLTypeRef>(device, address)));
}

/// The object that the system object finds for a text; 0 when it finds none.
HardwareObject Translate(UInt32 selector, const char* text) {
  const QLRef string = QLRef::Adopt(QLStringCreateWithUTF8(text));
  // The translation points at a variable that holds the reference, not at the string itself, so
  // the reference needs a plain variable with an address. The adopted string above keeps the text
  // alive during the call.
  const QLTypeRef reference = string;
  HardwareObject object = 0;
  ValueTranslation translation = {&reference, sizeof reference, &object, sizeof object};
  UInt32 size = sizeof translation;
  const auto address = Global(selector);
  const OSStatus status = AudioObjectGetPropertyData(kHardware_SystemObject, &address, 0, nullptr, &size, &translation);
  // Success and a nonzero object must go together: an unknown text has to be reported as an error,
  // not as success with object 0.
  EXPECT_EQ(status == 0, object != 0);
  return object;
}

// Puts each property through three reads: one for the size alone, one with more room than needed
// and one with too little.
TEST(HardwareProperties, EveryValueHasItsSize) {
  TestDevice device("Test");
  device.SetLatency(kHardwareScope_Output, 100, 20);
  device.SetLatency(kHardwareScope_Input, 30, 4);
  device.SetHighQuality(true);
  device.SetStreams({TestDevice::PCMFormat(48000, 6)}, {TestDevice::PCMFormat(48000, 1)});
  device.SetChannelLabels({1, 2, 3, 4, 5, 6});
  // Each scope has been given exactly one stream, so a single UInt32 holds the whole list.
  const HardwareObject output = Get<UInt32>(device.ID(), Output(kDevice_Streams));
  const HardwareObject input = Get<UInt32>(device.ID(), Input(kDevice_Streams));

  // A layout has no fixed size, so it is put together by hand: three UInt32, the last being the
  // count of 6, then one description for each label given to SetChannelLabels.
  std::vector<UInt8> layout = Bytes(UInt32{0}, UInt32{0}, UInt32{6});
  for (UInt32 label = 1; label <= 6; ++label) {
    const auto description = Bytes(AudioChannelDescription{label, 0, {}});
    layout.insert(layout.end(), description.begin(), description.end());
  }
  // Most expected values follow from the setters above: SetLatency(output, 100, 20) must show as
  // latency 100 and safety offset 20. The input has one channel, so both of its stereo channels
  // are 1. Values that no setter touched, such as the 512 buffer frames, are those the device
  // starts with.
  const struct {
    HardwareObject object;
    AudioObjectPropertyAddress address;
    std::vector<UInt8> value;
  } cases[] = {
      {device.ID(), Global(kDevice_SampleRate), Bytes(48000.0)},
      {device.ID(), Output(kDevice_StereoChannels), Bytes(1, 2)},
      {device.ID(), Input(kDevice_StereoChannels), Bytes(1, 1)},
      {device.ID(), Output(kDevice_ChannelLayout), layout},
      {device.ID(), Global(kDevice_BufferFrames), Bytes(512)},
      {device.ID(), Global(kDevice_BufferFramesRange), Bytes(32.0, 4096.0)},
      {device.ID(), Output(kDevice_Latency), Bytes(100)},
      {device.ID(), Output(kDevice_HardwareLatency), Bytes(100)},
      {device.ID(), Output(kDevice_SafetyOffset), Bytes(20)},
      {device.ID(), Input(kDevice_Latency), Bytes(30)},
      {device.ID(), Input(kDevice_SafetyOffset), Bytes(4)},
      {device.ID(), Global(kDevice_IsRunning), Bytes(0)},
      {device.ID(), Input(kDevice_EnabledInputChannels), Bytes(0x10000)},
      {output, Global(kStream_Format), Bytes(TestDevice::PCMFormat(48000, 6))},
      {output, Global(kStream_IsHighQuality), Bytes(1)},
      {input, Global(kStream_Format), Bytes(TestDevice::PCMFormat(48000, 1))},
  };
  for (const auto& [object, address, value] : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << object << " " << address.selector << " " << address.scope);
    UInt32 size = 0;
    ASSERT_EQ(AudioObjectGetPropertyDataSize(object, &address, 0, nullptr, &size), 0);
    EXPECT_EQ(size, value.size());
    // With eight bytes to spare, a read that reports more than the announced size leaves a longer
    // vector after the resize and fails the comparison.
    std::vector<UInt8> read(size + 8);
    size = static_cast<UInt32>(read.size());
    ASSERT_EQ(AudioObjectGetPropertyData(object, &address, 0, nullptr, &size, read.data()), 0);
    read.resize(size);
    EXPECT_EQ(read, value);

    // Too little room is no error for plain values: one byte is delivered and reported. The second
    // byte lies behind the room given and has to stay 0.
    UInt8 start[2] = {};
    size = 1;
    ASSERT_EQ(AudioObjectGetPropertyData(object, &address, 0, nullptr, &size, start), 0);
    EXPECT_EQ(size, 1u);
    EXPECT_EQ(start[1], 0) << "more than the caller had room for";
  }
  // References are checked apart from the table, because their bytes are pointers that cannot be
  // foretold.
  EXPECT_EQ(QLUTF8(QLRef::Adopt(Get<QLTypeRef>(device.ID(), Global(kDevice_UID)))), "Test");
  EXPECT_THAT(ActivePorts(device.ID(), Output(kDevice_ActivePorts)), ElementsAre(kPort_Speaker));
  EXPECT_THAT(ActivePorts(device.ID(), Input(kDevice_ActivePorts)), ElementsAre(kPort_Microphone));
}

TEST(HardwareProperties, FailedReadsLeaveTheCallersValue) {
  TestDevice device("Test");
  // Covers an unknown selector, a layout without labels, a scope that lacks the property, an event
  // without a value and objects that do not fit. Plain values are cut to the room given, but a
  // reference is refused when it does not fit, as part of a pointer is of no use.
  const struct {
    HardwareObject object;
    AudioObjectPropertyAddress address;
    UInt32 size;
  } cases[] = {
      {device.ID(), Global(SONORIX_4CC("none")), 4}, {device.ID(), Output(kDevice_ChannelLayout), 4},
      {device.ID(), Input(kDevice_SampleRate), 4},   {device.ID(), Global(kDevice_Overload), 4},
      {device.ID(), Global(kDevice_UID), 4},  // no room for a reference
      {device.ID() + 1, Global(kStream_Format), 4},  {0, Global(kDevice_SampleRate), 4},
  };
  for (const auto& [object, address, givenSize] : cases) {
    // Both the value and the size must come back as they went in, so that a caller may fill in a
    // default and ignore the error.
    UInt32 value = 1234;
    UInt32 size = givenSize;
    EXPECT_NE(AudioObjectGetPropertyData(object, &address, 0, nullptr, &size, &value), 0) << address.selector;
    EXPECT_EQ(size, givenSize);
    EXPECT_EQ(value, 1234u);
  }
}

TEST(HardwareProperties, DevicesAreFoundByUIDAndListed) {
  const AudioDeviceID standard = TestDevice::Default().ID();
  EXPECT_EQ(Translate(kHardware_DeviceForUID, "VirtualAudioDevice_Default"), standard);
  EXPECT_EQ(Translate(kHardware_DeviceForUID, "VirtualAudioDevice_SystemSounds"), 0u);
  EXPECT_EQ(Translate(kHardware_DeviceForUID, ""), 0u);
  {
    // The device can be found only while this object lives: the same UID gave 0 just before the
    // block.
    TestDevice sounds(kSystemSoundsDeviceUID);
    EXPECT_EQ(Translate(kHardware_DeviceForUID, "VirtualAudioDevice_SystemSounds"), sounds.ID());
    // The extra parentheses keep the comma between the template arguments from splitting the
    // macro's arguments.
    EXPECT_THAT((Get<std::array<AudioDeviceID, 2>>(kHardware_SystemObject, Global(kHardware_Devices))),
                ElementsAre(standard, sounds.ID()));
  }
  EXPECT_EQ(Get<AudioDeviceID>(kHardware_SystemObject, Global(kHardware_Devices)), standard);
  // The bundle ID has to match in full; without its last part it finds nothing.
  EXPECT_NE(Translate(kHardware_PlugInForBundleID, "quorvel.audio.Halvane.VirtualAudio"), 0u);
  EXPECT_EQ(Translate(kHardware_PlugInForBundleID, "quorvel.audio.Halvane"), 0u);
}

TEST(HardwareProperties, WritesChangeTheDeviceOrAreRefused) {
  TestDevice device("Test");
  const AudioDeviceID id = device.ID();
  // Written under one selector and read under another: the voice buffer size has to arrive in the
  // device's ordinary buffer size.
  EXPECT_EQ(Set(id, Global(kDevice_VoiceBufferFrames), UInt32{64}), 0);
  EXPECT_EQ(Get<UInt32>(id, Global(kDevice_BufferFrames)), 64u);
  EXPECT_EQ(Set(id, Global(kDevice_SampleRate), 8000.0), 0);
  EXPECT_EQ(Get<Float64>(id, Global(kDevice_SampleRate)), 8000);
  EXPECT_EQ(
      Get<AudioStreamBasicDescription>(Get<UInt32>(id, Output(kDevice_Streams)), Global(kStream_Format)).sampleRate,
      8000);
  // The format is written to the device, not to one of its streams, and takes the device's sample
  // rate along from 8000 to 48000.
  EXPECT_EQ(Set(id, Global(kStream_Format), TestDevice::PCMFormat(48000, 1)), 0);
  EXPECT_EQ(Get<Float64>(id, Global(kDevice_SampleRate)), 48000);
  EXPECT_EQ(Set(id, Input(kDevice_EnabledInputChannels), UInt32{0x10001}), 0);
  EXPECT_EQ(Get<UInt32>(id, Input(kDevice_EnabledInputChannels)), 0x10001u);
  for (const UInt32 selector : {kDevice_HostFormat, kDevice_HostContext, kDevice_VoiceProcessing}) {
    EXPECT_EQ(Set(id, Global(selector), UInt32{5}), 0);
    EXPECT_EQ(Get<UInt32>(id, Global(selector)), 5u);
  }

  // Refused are an unknown selector, a property that can only be read, frame counts outside the
  // range of 32 to 4096, a rate of 0, a rate sent in 4 bytes instead of 8, and a format with
  // nothing but its rate filled in.
  EXPECT_NE(Set(id, Global(SONORIX_4CC("none")), UInt32{1}), 0);
  EXPECT_NE(Set(id, Global(kDevice_IsRunning), UInt32{1}), 0);
  EXPECT_NE(Set(id, Global(kDevice_BufferFrames), UInt32{4097}), 0);
  EXPECT_NE(Set(id, Global(kDevice_BufferFrames), UInt32{0}), 0);
  EXPECT_NE(Set(id, Global(kDevice_SampleRate), 0.0), 0);
  EXPECT_NE(Set(id, Global(kDevice_SampleRate), UInt32{48000}), 0);
  EXPECT_NE(Set(id, Global(kStream_Format), AudioStreamBasicDescription{48000}), 0);
  // Still the rate from the last accepted write, so the refused ones left no trace.
  EXPECT_EQ(Get<Float64>(id, Global(kDevice_SampleRate)), 48000);
}

TEST(HardwareProperties, VolumeHandlerHearsOfTheVolumeUntilItIsRemoved) {
  TestDevice device("Test");
  Float32 heard = 0;
  // Without captures the lambda converts to a plain function pointer; its state travels through
  // clientData.
  const auto listen = [](AudioDeviceID, Float32 volume, void* clientData) {
    *static_cast<Float32*>(clientData) = volume;
    return OSStatus{0};
  };
  EXPECT_EQ(Set(device.ID(), Output(kDevice_VolumeHandler), VolumeHandler{listen, &heard}), 0);
  device.SetVolume(0.5);
  // Read without any waiting, so SetVolume has to call the handler before it returns. 0.5 is exact
  // in a Float32 and can be compared directly.
  EXPECT_EQ(heard, 0.5);
  // An empty handler takes the old one off. The following change to 1 must not arrive, so heard
  // keeps 0.5.
  EXPECT_EQ(Set(device.ID(), Output(kDevice_VolumeHandler), VolumeHandler{}), 0);
  device.SetVolume(1);
  EXPECT_EQ(heard, 0.5);
}

/// Listens to one address, which may stand for many, and waits for what is to come.
class Listener {
 public:
  // Calls may come as soon as the listener is added. That is why it is added in the body, when the
  // mutex and the list already exist.
  Listener(HardwareObject object, const AudioObjectPropertyAddress& address) : mObject(object), mAddress(address) {
    EXPECT_EQ(AudioObjectAddPropertyListener(object, &address, Call, this), 0);
  }
  // Removal waits for a call that is still running, as AreInNoCallWhenTheyAreRemoved checks; only
  // then may the members go.
  ~Listener() { EXPECT_EQ(AudioObjectRemovePropertyListener(mObject, &mAddress, Call, this), 0); }

  /// Everything that came since the last call, once so much is there.
  std::vector<AudioObjectPropertyAddress> Take(size_t count) {
    std::unique_lock lock(mMutex);
    // After ten seconds it gives back what there is, so a missing notification fails the matcher
    // instead of hanging the test. Take(0) does not wait at all, and more than count addresses may
    // be returned.
    mCame.wait_for(lock, std::chrono::seconds(10), [&] { return mAddresses.size() >= count; });
    return std::exchange(mAddresses, {});
  }

 private:
  static OSStatus Call(HardwareObject object, UInt32 count, const AudioObjectPropertyAddress* addresses,
                       void* clientData) {
    auto& self = *static_cast<Listener*>(clientData);
    const std::lock_guard lock(self.mMutex);
    EXPECT_EQ(object, self.mObject);
    // Keeps the addresses that were told, not the one listened to, since a listener with wildcards
    // hears the exact ones.
    self.mAddresses.insert(self.mAddresses.end(), addresses, addresses + count);
    self.mCame.notify_all();
    return 0;
  }

  const HardwareObject mObject;
  const AudioObjectPropertyAddress mAddress;
  std::mutex mMutex;
  std::condition_variable mCame;
  std::vector<AudioObjectPropertyAddress> mAddresses;
};

// Does nothing, but gives the device a procedure to be started with.
OSStatus PlayNothing(AudioDeviceID, const AudioTimeStamp*, const AudioBufferList*, const AudioTimeStamp*,
                     AudioBufferList*, const AudioTimeStamp*, void*) {
  return 0;
}

TEST(HardwareListenerThreads, HearOfEveryChangeWhileTheDeviceRuns) {
  TestDevice device("Test", TestDevice::Clock::kFree);
  const AudioDeviceID id = device.ID();
  DeviceProcedureID procedure = 0;
  ASSERT_EQ(AudioDeviceCreateIOProcID(id, PlayNothing, nullptr, &procedure), 0);
  {
    // Added before the start, or the change could be missed. The block ends the listeners before
    // the procedure and the device go.
    Listener isRunning(id, Global(kDevice_IsRunning));
    ASSERT_EQ(AudioDeviceStart(id, procedure), 0);
    EXPECT_THAT(isRunning.Take(1), ElementsAre(Global(kDevice_IsRunning)));
    EXPECT_EQ(Get<UInt32>(id, Global(kDevice_IsRunning)), 1u);

    Listener formats(id, {kStream_Format, kHardwareScope_Any, kHardwareElement_Any});
    Listener rate(id, Global(kDevice_SampleRate));
    device.SetSampleRate(48000);
    EXPECT_THAT(rate.Take(1), ElementsAre(Global(kDevice_SampleRate)));
    // One change of rate reaches the wildcard listener twice, for the output format first and then
    // for the input format.
    EXPECT_THAT(formats.Take(2), ElementsAre(Output(kStream_Format), Input(kStream_Format)));

    Listener outputs(id, Output(kDevice_Streams));
    Listener inputs(id, Input(kDevice_Streams));
    const auto format = TestDevice::PCMFormat(48000);
    device.SetStreams({format, format}, {format});
    EXPECT_THAT(outputs.Take(1), ElementsAre(Output(kDevice_Streams)));
    device.SetStreams({format, format}, {});
    EXPECT_THAT(inputs.Take(1), ElementsAre(Input(kDevice_Streams)));
    // The second SetStreams left the outputs alone, so nothing may have come for them.
    EXPECT_THAT(outputs.Take(0), ElementsAre());

    Listener frames(id, Global(kDevice_BufferFrames));
    device.SetBufferFrames(1024);
    EXPECT_THAT(frames.Take(1), ElementsAre(Global(kDevice_BufferFrames)));

    Listener ports(id, Global(kDevice_ActivePorts));
    device.SetPorts({kPort_WirelessHeadphones, kPort_WirelessHeadset}, {});
    EXPECT_THAT(ports.Take(1), ElementsAre(Global(kDevice_ActivePorts)));
    EXPECT_THAT(ActivePorts(id, Output(kDevice_ActivePorts)),
                ElementsAre(kPort_WirelessHeadphones, kPort_WirelessHeadset));

    Listener microphones(id, Input(kDevice_EnabledInputChannels));
    EXPECT_EQ(Set(id, Input(kDevice_EnabledInputChannels), UInt32{0x10000}), 0);
    EXPECT_THAT(microphones.Take(1), ElementsAre(Input(kDevice_EnabledInputChannels)));

    Listener overload(id, Global(kDevice_Overload));
    device.Overload();
    EXPECT_THAT(overload.Take(1), ElementsAre(Global(kDevice_Overload)));

    Listener devices(kHardware_SystemObject, Global(kHardware_Devices));
    // Optional, so that the device can end in mid-test: its coming and its going must each be
    // told.
    std::optional<TestDevice> another("Another");
    EXPECT_THAT(devices.Take(1), ElementsAre(Global(kHardware_Devices)));
    another.reset();
    EXPECT_THAT(devices.Take(1), ElementsAre(Global(kHardware_Devices)));  // or it would be told after its end
    // The device stops from its own side, without AudioDeviceStop, and the first listener must
    // hear of that too.
    device.Halt();
    EXPECT_THAT(isRunning.Take(1), ElementsAre(Global(kDevice_IsRunning)));
  }
  EXPECT_EQ(AudioDeviceDestroyIOProcID(id, procedure), 0);
}

TEST(HardwareListenerThreads, AreInNoCallWhenTheyAreRemoved) {
  TestDevice device("Test");
  struct {
    std::atomic<bool> isCalled{false}, isOver{false};
  } state;
  // Sleeps between the two flags so that the removal falls into the running call. The flags are
  // atomic because the call and the test may be on different threads.
  const PropertyListener slow = [](HardwareObject, UInt32, const AudioObjectPropertyAddress*, void* client) {
    auto& [isCalled, isOver] = *static_cast<decltype(state)*>(client);
    isCalled = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    isOver = true;
    return OSStatus{0};
  };
  const auto overload = Global(kDevice_Overload);
  ASSERT_EQ(AudioObjectAddPropertyListener(device.ID(), &overload, slow, &state), 0);
  device.Overload();
  while (!state.isCalled) std::this_thread::yield();
  // The loop above has made sure that the call has begun. Removal may return only when it is over,
  // since a client is free to destroy its data afterwards; a second removal finds nothing and
  // fails.
  EXPECT_EQ(AudioObjectRemovePropertyListener(device.ID(), &overload, slow, &state), 0);
  EXPECT_TRUE(state.isOver);
  EXPECT_EQ(AudioObjectRemovePropertyListener(device.ID(), &overload, slow, &state), kHardwareError_UnsupportedValue);
}

// Notes at each call which ports the route announces and which the device has at that moment;
// comparing them tells a call before the change from one after it.
struct RouteWatcher {
  TestDevice& device;
  std::vector<std::vector<UInt32>> activePorts;  // at the time of the call
  std::vector<std::vector<UInt32>> newPorts;

  static OSStatus Call(UInt32, QLDictionaryRef route, void* clientData) {
    auto& self = *static_cast<RouteWatcher*>(clientData);
    const auto value = [](QLTypeRef dictionary, const char* key) {
      return QLDictionaryGetValue(QLAs<QLDictionaryRef>(dictionary), QLRef::Adopt(QLStringCreateWithUTF8(key)));
    };
    UInt32 category = 0;
    QLNumberGetValue(QLAs<QLNumberRef>(value(route, "category")), kQLNumber_SInt32, &category);
    EXPECT_EQ(category, kRouteCategory_VoiceCall);
    const auto devices = QLAs<QLArrayRef>(value(route, "active devices"));
    // Goes from the route to its first active device, then to that device's output ports, and
    // looks no further than this device.
    self.newPorts.push_back(TypesOf(QLAs<QLArrayRef>(value(QLArrayGetValueAtIndex(devices, 0), "output ports"))));
    // The device is asked while the callback is still running, so reading a property from inside
    // it has to work.
    self.activePorts.push_back(ActivePorts(self.device.ID(), Output(kDevice_ActivePorts)));
    return 0;
  }
};

TEST(HardwareProperties, RouteChangeIsToldBeforeAndAfter) {
  TestDevice device("Test");
  const HardwareObject plugIn = Translate(kHardware_PlugInForBundleID, kVirtualDevicesBundleID);
  RouteWatcher before{device, {}, {}};
  RouteWatcher after{device, {}, {}};
  ASSERT_EQ(Set(plugIn, Global(kPlugIn_AddPreRouteChange), RouteChangeCallback{RouteWatcher::Call, &before}), 0);
  ASSERT_EQ(Set(plugIn, Global(kPlugIn_AddRouteChange), RouteChangeCallback{RouteWatcher::Call, &after}), 0);
  // The route goes from speaker to receiver: the early watcher still finds the speaker active, the
  // late one already the receiver. The second change, back to the speaker, reaches only the early
  // watcher.
  device.ChangeRoute(kRouteCategory_VoiceCall, {kPort_Receiver});
  // Both watchers share one function, so the client data has to decide which is removed. The same
  // selector also removes the early one below.
  ASSERT_EQ(Set(plugIn, Global(kPlugIn_RemoveRouteChange), RouteChangeCallback{RouteWatcher::Call, &after}), 0);
  device.ChangeRoute(kRouteCategory_VoiceCall, {kPort_Speaker});
  ASSERT_EQ(Set(plugIn, Global(kPlugIn_RemoveRouteChange), RouteChangeCallback{RouteWatcher::Call, &before}), 0);

  EXPECT_THAT(before.newPorts, ElementsAre(ElementsAre(kPort_Receiver), ElementsAre(kPort_Speaker)));
  EXPECT_THAT(before.activePorts, ElementsAre(ElementsAre(kPort_Speaker), ElementsAre(kPort_Receiver)));
  EXPECT_THAT(after.activePorts, ElementsAre(ElementsAre(kPort_Receiver)));
}

}  // namespace
