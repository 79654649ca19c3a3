#pragma once

#include <map>
#include <optional>
#include <set>
#include <vector>

#include "services/SessionProperties.h"
#include "services/SystemSoundProtocol.h"
#include "utility/ipc/PortReference.h"

/// An application's audio session, as far as the media server knows it.
class ClientSession {
 public:
  using Bytes = std::vector<UInt8>;

  void SetListenerPort(mach_port_t port) { mListener = PortReference(port); }

  /// What was set, or what the property has before that. Throws 'pty?' for one that does not travel as that type:
  /// lists of integers and property lists are both bytes.
  Bytes GetProperty(UInt32 property, SessionValue type) const;
  void SetProperty(UInt32 property, SessionValue type, ByteSpan value);

  /// Throws when there are too many.
  void AddNotice(UInt32 property);
  void RemoveNotice(UInt32 property) { mNotices.erase(property); }

  /// Reaches also a client who does not read his messages at the moment: see SendOwed.
  void Interrupt(UInt32 state, UInt32 type);
  /// False when there is something left that the client has not taken.
  bool SendOwed();

 private:
  PortReference mListener;
  std::map<UInt32, Bytes> mValues;
  std::set<UInt32> mNotices;
  std::optional<SystemSoundCallbacks::AudioSessionInterruptionListenerMessage::In> mOwedInterruption;
};
