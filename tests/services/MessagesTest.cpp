#include <random>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioServices.h"
#include "Sonorix/AudioSession.h"
#include "platform/runtime/QLRef.h"
#include "platform/threads/HostClock.h"
#include "services/MediaServerProcess.h"
#include "services/SystemSoundProtocol.h"
#include "support/Damage.h"
#include "utility/ByteWriter.h"
#include "utility/ipc/GenericRunLoopThread.h"
#include "utility/ipc/MSHRunLoopSource.h"
#include "utility/ipc/PortReference.h"
#include "utility/ipc/XMachPort.h"

namespace {

namespace IPC = SystemSoundIPC;

mach_port_t sServerPort = kNoPort;

OSStatus FindSubServer(const MediaServerIPC::FindSubServer::In&, mach_port_t& outPort) {
  outPort = sServerPort;
  return kNoError;
}
OSStatus Create(const IPC::AudioSessionCreateForPID::In&, mach_port_t, IPC::AudioSessionCreateForPID::Out& out) {
  out.processID = 1;
  return kNoError;
}
OSStatus AddListener(const IPC::AudioSessionAddListenerPortMessage::In&, mach_port_t, mach_port_t, IPC::StatusAnswer&) {
  return kNoError;
}
OSStatus AddProperty(const IPC::PropertyOfSession&, mach_port_t, IPC::StatusAnswer&) { return kNoError; }

constexpr auto kSubServer = MessageProtocol<Serves<MediaServerIPC::FindSubServer, FindSubServer>>::kSubsystem;
constexpr auto kSession = MessageProtocol<Serves<IPC::AudioSessionCreateForPID, Create>,
                                          Serves<IPC::AudioSessionAddListenerPortMessage, AddListener>,
                                          Serves<IPC::AudioSessionAddPropertyListener, AddProperty>>::kSubsystem;

/// Writes down what applications ask, and sends them what the test wants.
class FakeServer : public testing::Test {
 protected:
  struct Request {
    SInt32 identifier;
    std::vector<UInt8> bytes;
  };

  FakeServer() {
    setenv("SONORIX_RUNTIME_DIR", (mFolder / "run").c_str(), 1);
    EXPECT_EQ(bootstrap_check_in(MediaServerIPC::kServerName, &sServerPort), 0);
    mPort.SetMachPort(sServerPort);
    EXPECT_EQ(mach_port_insert_right(sServerPort), 0);
    mSource = MSHCreateMachServerSource(
        0, [this](MessageHeader* message) { Serve(message); }, kMSHSource_PortStays, sServerPort);
    mThread->StartRunLoop()->Add(mSource, RunLoop::kDefaultMode);
  }
  ~FakeServer() override {
    mSource->Invalidate();
    mThread->StopRunLoop();
  }

  std::vector<Request> Requests() {
    const std::lock_guard lock(mLock);
    return mRequests;
  }
  std::vector<SInt32> Identifiers() {
    std::vector<SInt32> identifiers;
    for (const Request& request : Requests()) identifiers.push_back(request.identifier);
    return identifiers;
  }
  static void RunMainLoop(double seconds = 0.01) { QLRunLoopRunInMode(nullptr, seconds, false); }
  /// Serves the main run loop until it is so, but not for ever.
  template <class Condition>
  static void Await(Condition&& isSo) {
    for (int i = 0; i < 1000 && !isSo(); ++i) RunMainLoop();
  }

  PortReference listener;  // of the application

 private:
  void Serve(MessageHeader* message) {
    const auto* bytes = reinterpret_cast<const UInt8*>(message);
    {
      const std::lock_guard lock(mLock);
      mRequests.push_back({message->identifier, {bytes, bytes + message->size}});
    }
    if (message->identifier == IPC::AudioServicesPlayWithBehaviorMessage::kIdentifier) {
      listener = PortReference(LoadNative<mach_port_t>(bytes + kFirstDescriptorOffset + kDescriptorSize));
    }
    if (message->remote == kNoPort) return mach_msg_destroy(message);
    MSHMIGDispatchMessage(message, message->identifier >= 42000 ? kSubServer : kSession);
  }

  const TemporaryFolder mFolder;
  XMachReceivePort mPort;
  GenericRunLoopThread* const mThread = new GenericRunLoopThread("FakeServer");
  std::shared_ptr<PortSource> mSource;
  std::mutex mLock;
  std::vector<Request> mRequests;
};

TEST_F(FakeServer, GetsTheSoundAndThenThePlay) {
  AudioServicesPlaySystemSound(kSystemSound_NewMail);
  Await([&] { return Requests().size() >= 4; });
  RunMainLoop(0.05);
  ASSERT_EQ(Identifiers(), (std::vector<SInt32>{42000, 24016, 24011, 24015}));

  const std::vector<Request> requests = Requests();
  ByteReader data(requests[2].bytes);
  data.Seek(60);
  const std::string path(reinterpret_cast<const char*>(data.Bytes(data.Le32()).data()));
  EXPECT_TRUE(path.ends_with("/sounds/new-mail.hvf")) << path;
  data.Skip((4 - data.Position() % 4) % 4);
  EXPECT_EQ(data.Le32(), ReadWholeFile(path).size());
  EXPECT_EQ(data.Le32(), UInt32{kSystemSound_NewMail});
  EXPECT_TRUE(data.AtEnd());

  ByteReader play(requests[3].bytes);
  play.Seek(60);
  EXPECT_LE(play.Le64(), mach_absolute_time());
  for (const UInt32 expected : {UInt32{kSystemSound_NewMail}, 0u, 0u, 0u}) EXPECT_EQ(play.Le32(), expected);
  EXPECT_TRUE(play.AtEnd());

  // A server that has lost the sound gets all that belongs to it. What was stopped meanwhile does not repeat.
  static int ends;
  AudioServicesAddSystemSoundCompletion(
      kSystemSound_NewMail, nullptr, nullptr, [](auto...) { ++ends; }, nullptr);
  AudioServicesStartSystemSound(kSystemSound_NewMail);
  AudioServicesStopSystemSound(kSystemSound_NewMail, false);
  SendCallback<SystemSoundCallbacks::SystemSoundResendDataAndPlayWithBehaviorMessage>(listener,
                                                                                      {kSystemSound_NewMail, 1});
  Await([&] { return Requests().size() >= 11; });
  EXPECT_EQ(Identifiers(),
            (std::vector<SInt32>{42000, 24016, 24011, 24015, 24013, 24015, 24001, 24011, 24014, 24013, 24015}));
  const Request lastPlay = Requests().back();
  EXPECT_EQ(LoadNative<UInt32>(&lastPlay.bytes[76]), 0u);
  AudioServicesRemoveSystemSoundCompletion(kSystemSound_NewMail);
  AudioServicesDisposeSystemSoundID(kSystemSound_NewMail);  // the next test begins anew
}

/// Sees that listeners get what they expect.
void Check(void* calls, UInt32 property, UInt32 size, const void* value) {
  ++*static_cast<int*>(calls);
  switch (property) {
    case kSessionProperty_InputSources:
    case kSessionProperty_OutputDestinations:
    case FourCC("caft"):
      EXPECT_EQ(QLGetTypeID(value), kQLType_Array);
      break;
    case kSessionProperty_RouteChange:
      EXPECT_EQ(QLGetTypeID(value), kQLType_Dictionary);
      break;
    default:
      EXPECT_EQ(size, 4u);
  }
}

/// A batch with one notice of each kind.
std::vector<UInt8> GoodBatch() {
  const auto list = [](QLTypeRef object) {
    const QLRef data = QLRef::Adopt(QLPropertyListCreateData(object, kQLPropertyList_Binary, 0));
    return std::vector(QLDataGetBytePtr(data), QLDataGetBytePtr(data) + QLDataGetLength(data));
  };
  const QLRef array = QLRef::Adopt(QLArrayCreate(nullptr, 0, nullptr));
  const QLRef dictionary = QLRef::Adopt(QLDictionaryCreate(nullptr, nullptr, 0, nullptr, nullptr));
  ByteWriter writer;
  const auto write = [&](std::initializer_list<UInt32> words) {
    for (const UInt32 word : words) writer.Le32(word);
  };
  const auto writeBytes = [&](UInt32 property, const std::vector<UInt8>& bytes) {
    write({FourCC("pchg"), property, static_cast<UInt32>(bytes.size())});
    writer.Bytes(bytes);
  };
  write({FourCC("mirp"), kSessionInterruption_Began, 0});
  writeBytes(FourCC("caft"), std::vector<UInt8>(9));  // what follows is not aligned
  writeBytes(kSessionProperty_InputSources, list(array));
  writeBytes(kSessionProperty_RouteChange, list(dictionary));
  write({FourCC("pchg"), kSessionProperty_OutputVolume, 0, 0x3F800000});
  write({FourCC("pchg"), FourCC("none"), 0});
  return writer.Release();
}

TEST_F(FakeServer, CannotHarmAnApplication) {
  using namespace SystemSoundCallbacks;
  constexpr int kNotices = 5;
  int calls = 0;
  ASSERT_EQ(AudioSessionInitialize(nullptr, nullptr, nullptr, nullptr), 0);
  for (const UInt32 property :
       {UInt32{kSessionProperty_Interruption}, UInt32{kSessionProperty_InputSources}, FourCC("caft"),
        UInt32{kSessionProperty_RouteChange}, UInt32{kSessionProperty_OutputVolume}}) {
    AudioSessionAddPropertyListener(property, Check, &calls);
  }
  AudioServicesPlaySystemSound(kSystemSound_KeyClick);
  Await([&] { return listener != kNoPort; });

  const std::vector<UInt8> batch = GoodBatch();
  SendCallback<AudioSessionDeferredListenerMessage>(listener, {}, batch);
  Await([&] { return calls >= kNotices; });
  EXPECT_EQ(calls, kNotices);
  ForDamagedCopies(batch, 2000, [&](ByteSpan bytes) {
    SendCallback<AudioSessionDeferredListenerMessage>(listener, {}, bytes);
    RunMainLoop(0);
  });

  std::mt19937 random(1);
  for (SInt32 identifier = 25000; identifier <= 25009; ++identifier) {
    for (UInt32 size = sizeof(MessageHeader); size <= 1100; ++size) {
      alignas(8) UInt8 message[1100];
      for (UInt8& byte : message) byte = static_cast<UInt8>(random());
      const MessageHeader header = {kMessage_OneWay, size, listener, kNoPort, 0, identifier};
      std::memcpy(message, &header, sizeof header);
      if (identifier == 25008 && size >= 40) message[36] = static_cast<UInt8>(size - 40), message[37] = message[38] = 0;
      mach_msg(message, {.send = true, .sendTimeout = 0});
      RunMainLoop(0);
    }
  }
  calls = 0;
  SendCallback<AudioSessionDeferredListenerMessage>(listener, {}, batch);
  Await([&] { return calls >= kNotices; });
  EXPECT_EQ(calls, kNotices);
}

}  // namespace
