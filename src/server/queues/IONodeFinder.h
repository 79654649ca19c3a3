#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "server/engine/AQIONode.h"
#include "utility/HvAudioChannelLayout.h"

/// What a queue wants of the node through which it plays or records.
struct IONodeRequest {
  bool isInput = false;
  std::string device;          // as for AQIONodeSpecifier
  bool passesThrough = false;  // AC-3 that goes out as it is
  /// For rendering without a device.
  const HvStreamBasicDescription* offlineFormat = nullptr;
  const HvAudioChannelLayout* offlineLayout = nullptr;
};

/// Finds the nodes of queues. They are given back when the pointer ends.
class IONodeFinder {
 public:
  using Function = std::function<std::shared_ptr<AQIONode>(const IONodeRequest&)>;

  /// Null when there is no such device. Throws when it cannot be used.
  static std::shared_ptr<AQIONode> Find(const IONodeRequest& request) { return Finder()(request); }
  /// For whoever has other nodes than those of the devices. Returns what was used before.
  static Function Use(Function function) { return std::exchange(Finder(), std::move(function)); }

 private:
  static Function& Finder();
};
