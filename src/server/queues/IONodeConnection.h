#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "server/engine/AQIONode.h"
#include "server/queues/ConverterConnection.h"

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

/// A queue's place at a node, with its converter.
class IONodeConnection {
 public:
  /// Throws when the node refuses the queue.
  IONodeConnection(AudioQueueObject& queue, std::shared_ptr<AQIONode> node);
  ~IONodeConnection();
  IONodeConnection(const IONodeConnection&) = delete;
  IONodeConnection& operator=(const IONodeConnection&) = delete;

  AQIONode& Node() { return *mNode; }
  /// Moves the queue and keeps what it has decoded.
  void SetIONode(std::shared_ptr<AQIONode> node);

  /// Null until it is needed.
  ConverterConnection* Converter() { return mConverter.get(); }
  /// Makes it if it is not there yet, with the I/O thread out, or throws.
  ConverterConnection& GetConverter();

  /// The node's device or the queue's wishes have changed. With the converter thread and the I/O thread out.
  void ChangeIOFormat();

 private:
  void Join();

  AudioQueueObject& mQueue;
  std::shared_ptr<AQIONode> mNode;
  std::unique_ptr<ConverterConnection> mConverter;
};
