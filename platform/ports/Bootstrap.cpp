/*
 * Lets a process offer a port under a service name and lets others find it, by way of Unix sockets
 * in the runtime directory. Checking in takes a lock file, binds the service's socket and puts it
 * behind a new receive right. Looking up connects to that socket and turns the connection into a
 * send right, which is remembered by service name and given out again while it is alive.
 */
#include <fcntl.h>
#include <sys/file.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <map>
#include <optional>
#include <string>
#include <system_error>

#include "platform/ports/Port.h"
#include "platform/ports/PortSpace.h"
#include "platform/ports/RuntimeDirectory.h"
#include "platform/threads/PerProcess.h"

namespace {

constexpr int kMostWaitingClients = 1024;

/// A socket's address below an open folder: paths of any length fit, and nobody can put another folder there.
bool AddressOf(int directory, const char* service, sockaddr_un& address) {
  // The path leads through this process's own descriptor, so it holds only while the folder stays
  // open. Descriptor 7 and the service "audio" give /proc/self/fd/7/audio.
  address = {.sun_family = AF_UNIX};
  const int length =
      std::snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/%s", directory, service);
  // The name has to be a single entry of the folder, hence no slash. snprintf returns the length
  // it would have needed, so a result as large as the array means that the path was cut.
  return *service && !std::strchr(service, '/') && length < static_cast<int>(sizeof address.sun_path);
}

/// A listening socket with the service's name. A file that its owner keeps locked tells it from one that a
/// dead process has left behind.
class ServiceSocket final : public ServiceName {
 public:
  ServiceSocket(int directory, const char* service)
      : mDirectory(directory),
        mService(service),
        mSocket(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {}
  ~ServiceSocket() override {
    // Only a socket that got to serve removes the name; a failed attempt must leave the file of
    // the present owner alone. The members are still there at this point, so the lock is held and
    // no successor can have bound the name yet.
    if (mServing) unlinkat(mDirectory.Get(), mService.c_str(), 0);
  }

  PortStatus Listen() {
    sockaddr_un address;
    if (!AddressOf(mDirectory.Get(), mService.c_str(), address)) return kService_BadName;
    constexpr int kFlags = O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC;
    mLock.emplace(openat(mDirectory.Get(), (mService + ".lock").c_str(), kFlags, 0600));
    if (mLock->Get() < 0 || mSocket.Get() < 0) return kPort_NoResources;
    // The kernel drops this lock when its holder dies, so a refusal means that a living process
    // serves the name. It does not wait.
    if (flock(mLock->Get(), LOCK_EX | LOCK_NB) != 0) return kService_AlreadyServed;
    // With the lock held, a socket file still there is a leftover. Unless it is removed, bind
    // fails because the address exists.
    unlinkat(mDirectory.Get(), mService.c_str(), 0);
    mServing = bind(mSocket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
               listen(mSocket.Get(), kMostWaitingClients) == 0;
    return mServing ? kPort_OK : kPort_NoResources;
  }

  int ListeningSocket() const override { return mSocket.Get(); }

 private:
  const Descriptor mDirectory;
  const std::string mService;
  std::optional<Descriptor> mLock;
  const Descriptor mSocket;
  bool mServing = false;
};

/// The rights that look-ups have given, by service.
struct KnownServices {
  std::mutex mutex;
  std::map<std::string, mach_port_t, std::less<>> ports;
};

PortStatus Connect(const char* service, mach_port_t* outPort) {
  const Descriptor directory(OpenRuntimeDirectory());
  if (directory.Get() < 0) return kService_NoDirectory;
  sockaddr_un address;
  if (!AddressOf(directory.Get(), service, address)) return kService_BadName;
  const int connection = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  if (connection < 0) return kPort_NoResources;
  // A local connection that does not block succeeds or fails at once. A missing file, a socket
  // without a listener and a full queue all end as kService_Unknown.
  if (connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
    close(connection);
    return kService_Unknown;
  }
  *outPort = PortSpace::Get().AddSend(connection);
  return kPort_OK;
}

}  // namespace

PortStatus bootstrap_check_in(const char* service, mach_port_t* outPort) {
  *outPort = kNoPort;
  const int directory = OpenRuntimeDirectory();
  if (directory < 0) return kService_NoDirectory;
  return CatchPortStatus([&] {
    auto socket = std::make_unique<ServiceSocket>(directory, service);
    // Listens before the right is made, so that on failure there is only the socket object to
    // drop.
    const PortStatus status = socket->Listen();
    if (status != kPort_OK) return status;
    auto right = std::make_shared<ReceiveRight>();
    right->Serve(std::move(socket));
    *outPort = PortSpace::Get().AddReceive(std::move(right));
    return kPort_OK;
  });
}

PortStatus bootstrap_look_up(const char* service, mach_port_t* outPort) {
  *outPort = kNoPort;
  return CatchPortStatus([&] {
    auto& known = PerProcess<KnownServices>();
    // Held during the connecting as well, so two threads that look up the same service do not both
    // open a connection.
    const std::lock_guard lock(known.mutex);
    const auto found = known.ports.find(service);
    // If the remembered right can no longer be retained, say after the service has gone, a new
    // connection is made and replaces the entry.
    if (found != known.ports.end() && PortSpace::Get().RetainAlive(found->second)) {
      *outPort = found->second;
      return kPort_OK;
    }
    const PortStatus status = Connect(service, outPort);
    if (status == kPort_OK) known.ports.insert_or_assign(service, *outPort);
    return status;
  });
}
