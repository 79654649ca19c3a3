/*
 * Keeps the names of ports and the rights behind them. mLock guards the entries, the names by
 * socket identity and the spare nodes; the Find functions hand out shared pointers, so that a
 * right can be used after the lock is released. Rights that leave the table end after the lock,
 * because their destructors close sockets and take the locks of watching ports. Destination takes
 * a right to answer out of the table while a message is sent, and puts it back unless it was used.
 */
#include "platform/ports/PortSpace.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <system_error>

#include "platform/threads/PerProcess.h"

namespace {

// The constructor reserves this many places, so returning a node to mSpare takes no memory. Nodes
// beyond it are freed.
constexpr size_t kMostSpareEntries = 64;

}  // namespace

uint64_t SendRight::IdentityOf(int socket) {
  uint64_t identity = 0;
  socklen_t size = sizeof identity;
  if (getsockopt(socket, SOL_SOCKET, SO_COOKIE, &identity, &size) != 0) {
    // mSocket is built before mIdentity, so the descriptor is closed when this leaves the
    // constructor.
    throw std::system_error(errno, std::generic_category(), "socket");
  }
  return identity;
}

// Drops the watches of notice ports that have gone, then adds one unless the watcher has one
// already. Watch takes the watcher's lock while mWatchMutex is held, so the two must not be taken
// the other way round.
void SendRight::AddWatch(const std::shared_ptr<ReceiveRight>& watcher, mach_port_t name) {
  const std::lock_guard lock(mWatchMutex);
  std::erase_if(mWatches, [](const auto& watch) { return !watch->Watcher(); });
  const auto isSame = [&](const auto& watch) { return watch->Watcher() == watcher; };
  if (std::ranges::none_of(mWatches, isSame)) mWatches.push_back(watcher->Watch(mSocket.Get(), name));
}

PortSpace& PortSpace::Get() { return PerProcess<PortSpace>(); }

// A forked child knows its parent's names: they must not mean something else to it.
PortSpace::PortSpace() : mLastName(static_cast<mach_port_t>(getpid()) << 12) { mSpare.reserve(kMostSpareEntries); }

// Counts up from the process number times 4096: process 1000 starts with 4'096'001. After a wrap,
// reserved names and those in use are skipped. The caller holds mLock.
mach_port_t PortSpace::NewNameLocked() {
  do {
    ++mLastName;
  } while (mLastName == kNoPort || mLastName == kDeadPort || mEntries.contains(mLastName));
  return mLastName;
}

mach_port_t PortSpace::NewName() {
  const std::lock_guard lock(mLock);
  return NewNameLocked();
}

PortSpace::Entry* PortSpace::Find(mach_port_t port) {
  const auto found = mEntries.find(port);
  return found == mEntries.end() ? nullptr : &found->second;
}

// Has to run while the entry still has its send right. A stale identity would lead AddSend to a
// name that is dead or gone.
void PortSpace::ForgetIdentity(const Entry& entry) {
  if (entry.send) mNamesByIdentity.erase(entry.send->Identity());
}

mach_port_t PortSpace::AddReceive(std::shared_ptr<ReceiveRight> right) {
  const std::lock_guard lock(mLock);
  const mach_port_t name = NewNameLocked();
  mEntries[name].receive = std::move(right);
  return name;
}

mach_port_t PortSpace::AddSend(int socket) {
  auto right = std::make_shared<SendRight>(socket);
  const std::lock_guard lock(mLock);
  // The first arrival of a socket gets a new name with one reference. A second one finds the same
  // identity, raises the count to 2 and lets its own descriptor go after the lock.
  const auto [known, isNew] = mNamesByIdentity.try_emplace(right->Identity(), kNoPort);
  if (isNew) {
    known->second = NewNameLocked();
    mEntries[known->second].send = std::move(right);
  }
  ++mEntries[known->second].references;
  return known->second;
}

mach_port_t PortSpace::AddReply(int socket) {
  const std::lock_guard lock(mLock);
  const mach_port_t name = NewNameLocked();
  Entry* entry;
  if (mSpare.empty()) {
    entry = &mEntries[name];
  } else {
    // A spare node gets the new key and moves in, which saves an allocation. Its reply is empty,
    // since ~Destination has reset it.
    mSpare.back().key() = name;
    entry = &mEntries.insert(std::move(mSpare.back())).position->second;
    mSpare.pop_back();
  }
  entry->reply.emplace(socket);
  entry->references = 1;
  return name;
}

std::shared_ptr<ReceiveRight> PortSpace::FindReceive(mach_port_t port) {
  const std::lock_guard lock(mLock);
  const Entry* entry = Find(port);
  return entry ? entry->receive : nullptr;
}

std::shared_ptr<SendRight> PortSpace::FindSend(mach_port_t port) {
  const std::lock_guard lock(mLock);
  const Entry* entry = Find(port);
  // A port received from here keeps its send right at zero references, so the count has to be
  // asked too.
  return entry && entry->references > 0 ? entry->send : nullptr;
}

bool PortSpace::RetainAlive(mach_port_t port) {
  const auto right = FindSend(port);
  // The last reference may go between the two calls. ChangeSendReferences then refuses to raise a
  // count of zero.
  return right && right->IsAlive() && ChangeSendReferences(port, 1) == kPort_OK;
}

PortStatus PortSpace::MakeSend(mach_port_t port) {
  const auto receive = FindReceive(port);
  if (!receive) return kPort_UnknownName;
  const int socket = receive->Connect();
  if (socket < 0) return kPort_NoResources;
  auto right = std::make_shared<SendRight>(socket);  // goes after the lock when the port has one already
  const std::lock_guard lock(mLock);
  // Looked up again, because the port may have been given up while Connect ran without the lock.
  Entry* entry = Find(port);
  if (!entry) return kPort_UnknownName;
  if (!entry->send) {
    // When this right comes back in a message, AddSend finds the port's own name for it.
    mNamesByIdentity[right->Identity()] = port;
    entry->send.swap(right);
  }
  ++entry->references;
  return kPort_OK;
}

PortStatus PortSpace::ChangeSendReferences(mach_port_t port, int change) {
  Entries::node_type removed;  // closed after the lock
  const std::lock_guard lock(mLock);
  Entry* entry = Find(port);
  if (!entry) return kPort_UnknownName;
  // Signed and wider, so that 1 with a change of -2 gives -1 and is refused instead of wrapping.
  const int64_t references = int64_t{entry->references} + change;
  if (entry->references == 0 || references < 0 || references > UINT32_MAX) return kPort_NoSuchReference;
  entry->references = static_cast<uint32_t>(references);
  if (references == 0 && !entry->receive) {
    ForgetIdentity(*entry);
    removed = mEntries.extract(port);
  }
  return kPort_OK;
}

PortStatus PortSpace::GiveUpReceive(mach_port_t port) {
  std::shared_ptr<ReceiveRight> receive;
  Entries::node_type removed;
  {
    const std::lock_guard lock(mLock);
    Entry* entry = Find(port);
    if (!entry) return kPort_UnknownName;
    if (!entry->receive) return kPort_NoSuchReference;
    receive = std::move(entry->receive);
    // With references left the name stays, and its right reads as dead once Close has shut the
    // connections.
    if (entry->references == 0) {
      ForgetIdentity(*entry);
      removed = mEntries.extract(port);
    }
  }
  receive->Close();
  return kPort_OK;
}

PortStatus PortSpace::RequestNotice(mach_port_t port, mach_port_t notifyPort) {
  const auto notify = FindReceive(notifyPort);
  if (!notify) return kPort_UnknownName;
  std::shared_ptr<SendRight> right;
  {
    const std::lock_guard lock(mLock);
    const Entry* entry = Find(port);
    if (!entry || entry->references == 0 || entry->reply) return kPort_UnknownName;
    right = entry->send;
  }
  if (right) {
    right->AddWatch(notify, port);
  } else {
    // The name is held but has no send right, so it is dead already and the notice is due now.
    notify->PostNotice(port);
  }
  return kPort_OK;
}

bool PortSpace::TurnIntoDeadName(mach_port_t port) {
  // Declared before the guard to outlive it: the last owner ends the watches, and each of them
  // takes its watcher's lock.
  std::shared_ptr<SendRight> ended;
  const std::lock_guard lock(mLock);
  Entry* entry = Find(port);
  if (!entry) return false;
  ForgetIdentity(*entry);
  ended = std::move(entry->send);
  ++entry->references;
  return true;
}

PortSpace::Destination::Destination(mach_port_t port) {
  PortSpace& space = Get();
  const std::lock_guard lock(space.mLock);
  const Entry* entry = space.Find(port);
  if (!entry || entry->references == 0) return;
  if (entry->reply) {
    // Out of the table, the right cannot be found by a second thread that tries to answer as well.
    mReply = space.mEntries.extract(port);
  } else {
    mSend = entry->send;
  }
}

PortSpace::Destination::~Destination() {
  if (!mReply) return;
  // Closes the socket before the lock is taken and leaves the node empty for AddReply.
  if (mUsed) mReply.mapped().reply.reset();
  PortSpace& space = Get();
  const std::lock_guard lock(space.mLock);
  if (!mUsed) {
    space.mEntries.insert(std::move(mReply));
  } else if (space.mSpare.size() < kMostSpareEntries) {
    space.mSpare.push_back(std::move(mReply));
  }
}

// A dead name has neither right and gives -1 too.
int PortSpace::Destination::Socket() const {
  if (mSend) return mSend->Socket();
  return mReply ? mReply.mapped().reply->Get() : -1;
}
