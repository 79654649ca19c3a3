#pragma once

#include <memory>
#include <mutex>

#include "platform/ports/Port.h"
#include "platform/threads/PerProcess.h"
#include "utility/Status.h"

/// Base of an XMachServer of which this process has one, from the media server's start to its end. The server has
/// Enter(where), which is false when it cannot serve there, and Leave().
template <class Server>
class OwnServer {
 public:
  /// Null while there is none.
  static std::shared_ptr<Server> Instance() {
    Place& place = PerProcess<Place>();
    const std::lock_guard lock(place.mutex);
    return place.server;
  }
  /// For requests: throws when there is none any more.
  static std::shared_ptr<Server> Require(OSStatus gone = kParameterError) {
    auto server = Instance();
    if (!server) Throw(gone);
    return server;
  }

  /// Makes it, unless it is there, and has it serve.
  template <class... Where>
  static OSStatus Start(const Where&... where) {
    Place& place = PerProcess<Place>();
    const std::lock_guard lock(place.mutex);
    if (!place.server) {
      OSStatus status = kNoError;
      auto server = std::make_shared<Server>(status);
      if (status != kNoError) return status;
      place.server = std::move(server);
    }
    return place.server->Enter(where...) ? kNoError : -1;
  }
  static void End() {
    std::shared_ptr<Server> server;
    {
      Place& place = PerProcess<Place>();
      const std::lock_guard lock(place.mutex);
      server.swap(place.server);
    }
    if (!server) return;
    server->Leave();
    server->SetMachPort(kNoPort);  // another may start though a call is still in this one
  }

 private:
  struct Place {
    std::mutex mutex;
    std::shared_ptr<Server> server;
  };
};
