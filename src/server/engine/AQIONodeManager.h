#pragma once

#include "platform/threads/PerProcess.h"
#include "server/engine/AQIONode.h"
#include "server/engine/HvListenerProxy.h"

/// How clients name a node: a device's UID, or one of the names below.
class AQIONodeSpecifier {
 public:
  static constexpr const char* kDefaultOutput = "AQDefaultOutput";
  static constexpr const char* kDefaultInput = "AQDefaultInput";
  static constexpr const char* kSystemOutput = "AQSystemOutput";
  static constexpr const char* kOffline = "AQOfflineRender";

  explicit AQIONodeSpecifier(QLStringRef name) : mName(QLRef::Retain(name)) {}

  /// A device of the hardware, or a PseudoDevice. 0 when there is none of that name.
  UInt32 ResolveToAudioDeviceID() const;

 private:
  const QLRef mName;
};

/// The nodes of the media server. All who ask for a device share its node.
class AQIONodeManager {
 public:
  static AQIONodeManager& Instance() { return PerProcess<AQIONodeManager>(); }
  AQIONodeManager();

  /// The node has one more user. Null when there is no such device, or none for that direction.
  AQIONode* FindAQIONode(bool input, UInt32 deviceID);
  /// The last user's release ends the node, unless it is a default one.
  void ReleaseAQIONode(AQIONode* node);

  // Nodes that nobody shares tell when they come and go.
  void AddIONode(AQIONode& node);
  void RemoveIONode(AQIONode& node);

  void SilenceOutput(int processID, UInt32 silence);
  void RestartIOFollowingRouteChange();
  void StopFreewheeling();
  void BalanceChanged();

  OSStatus SetAudioObjectPropertyData(UInt32 object, const AudioObjectPropertyAddress& address, UInt32 qualifierSize,
                                      const void* qualifier, UInt32 size, const void* data);
  /// Whether the host's changes of buffer sizes and sample rates are ignored.
  static void BlockExternalDeviceControl(bool block) { sBlocksExternalDeviceControl = block; }

  /// From the announcement until the host has nodes restart: nobody starts a device meanwhile.
  static bool IsRouteChangeInProgress() { return sIsRouteChangeInProgress; }
  static bool Exists() { return sExists; }

 private:
  struct SharedNode {
    AQIONode* node;
    UInt32 users;
  };
  /// A node that has one user, which may end it at any time: it waits for the call in progress.
  struct PrivateNode {
    explicit PrivateNode(AQIONode& self) : node(&self) {}
    AQIONode* node;  // null when it has ended
    HvMutex call{"AQIONodeManager::PrivateNode.call"};
  };
  struct ReleaseNode {
    void operator()(AQIONode* node) const { Instance().ReleaseAQIONode(node); }
  };
  using NodeUse = std::unique_ptr<AQIONode, ReleaseNode>;

  HvMutex& Mutex() { return mListenerProxy->Mutex(); }
  AQIONode* FindSharedNode(bool input, UInt32 deviceID) const;
  void HALDeviceListChanged();

  // Without the lock: a node may have to wait for its device, and nodes may come and go meanwhile.
  template <class Function>
  void ForEachSharedNode(Function&& function);
  template <class Function>
  void ForEachNode(Function&& function);

  const std::shared_ptr<HvListenerProxy> mListenerProxy;
  std::vector<SharedNode> mSharedNodes;
  std::vector<std::shared_ptr<PrivateNode>> mPrivateNodes;
  AudioDeviceID mSystemSoundsDevice = 0;

  static inline std::atomic<bool> sExists{false};
  static inline std::atomic<bool> sIsRouteChangeInProgress{false};
  static inline std::atomic<bool> sBlocksExternalDeviceControl{false};
};
