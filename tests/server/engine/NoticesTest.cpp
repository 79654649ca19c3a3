#include <condition_variable>
#include <thread>

#include "server/engine/AQMERouteMonitor.h"
#include "server/engine/Clients.h"

namespace {

/// The deliveries of a listener, as they come.
class Deliveries {
 public:
  void Add(UInt32 delivery) {
    const std::lock_guard lock(mLock);
    mDeliveries.push_back(delivery);
    mHasMore.notify_all();
  }
  std::vector<UInt32> Await(size_t count) {
    std::unique_lock lock(mLock);
    mHasMore.wait_for(lock, std::chrono::seconds(5), [&] { return mDeliveries.size() >= count; });
    return mDeliveries;
  }

 private:
  std::mutex mLock;
  std::condition_variable mHasMore;
  std::vector<UInt32> mDeliveries;
};

constexpr AudioObjectPropertyAddress kRate{kDevice_SampleRate, kHardwareScope_Global, kHardwareElement_Whole};
constexpr UInt32 kWithLock = HvListenerProxy::kHasLock, kLater = HvListenerProxy::kHasLock | HvListenerProxy::kDeferred;

/// Notices never wait for the lock. Whoever needs it hears of them again.
TEST(Notices, OfTheHardware) {
  TestDevice::Default();
  TestDevice device("Changing");
  const auto proxy = std::make_shared<HvListenerProxy>("test");
  Deliveries deliveries;
  proxy->AddHALListener(&deliveries, device.ID(), {kRate}, [&](UInt32 delivery, auto changed) {
    EXPECT_EQ(changed.size(), 1u);
    EXPECT_EQ(changed[0], kRate);
    deliveries.Add(delivery);
    return (delivery & HvListenerProxy::kHasLock) != 0;
  });
  device.SetSampleRate(48000);
  EXPECT_EQ(deliveries.Await(1), std::vector<UInt32>{kWithLock});
  {
    const HvMutex::Locker busy(proxy->Mutex());
    device.SetSampleRate(32000);
    EXPECT_EQ(deliveries.Await(2), (std::vector<UInt32>{kWithLock, 0}));
  }
  EXPECT_EQ(deliveries.Await(3), (std::vector<UInt32>{kWithLock, 0, kLater}));

  // What still waits for a listener that has gone is dropped.
  {
    const HvMutex::Locker busy(proxy->Mutex());
    device.SetSampleRate(44100);
    deliveries.Await(4);
    proxy->RemoveListeners(&deliveries);
  }
  dispatch_async(HvListenerProxy::GetSerialHighPriorityQueue(), [&] { deliveries.Add(99); });
  EXPECT_EQ(deliveries.Await(5), (std::vector<UInt32>{kWithLock, 0, kLater, 0, 99}));
}

TEST(Notices, TheRouteMonitorFollowsThePorts) {
  TestDevice::Default();
  TestDevice device("Changing");
  const auto proxy = std::make_shared<HvListenerProxy>("test");
  struct Monitor final : AQMERouteMonitor {
    using AQMERouteMonitor::AQMERouteMonitor;
    void ActivePortsChanged() override { suppression.Add(static_cast<UInt32>(100 * Suppression())); }
    Deliveries suppression;
  } monitor(*proxy, device.ID());
  monitor.GetCurrentPorts();
  EXPECT_EQ(monitor.suppression.Await(1), std::vector<UInt32>{75});

  struct Case {
    std::vector<HardwarePort> outputs, inputs;
    UInt32 suppression;
  };
  size_t changes = 1;
  for (const Case& one : std::initializer_list<Case>{{{kPort_Headset}, {kPort_Microphone}, 50},
                                                     {{kPort_Receiver}, {kPort_Microphone}, 75},
                                                     {{kPort_Receiver}, {kPort_HeadsetMicrophone}, 50},
                                                     {{kPort_Speaker, kPort_Headset}, {kPort_Microphone}, 50},
                                                     {{}, {}, 75}}) {
    device.SetPorts(one.outputs, one.inputs);
    EXPECT_EQ(monitor.suppression.Await(++changes).back(), one.suppression) << changes;
    EXPECT_EQ(monitor.OutputPorts().size(), one.outputs.size());
  }
}

}  // namespace
