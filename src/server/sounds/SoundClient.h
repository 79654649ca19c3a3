#pragma once

#include <map>
#include <memory>

#include "server/sounds/ClientSession.h"
#include "server/sounds/DecodedSound.h"
#include "utility/ipc/XMachServer.h"

/// An application that has made itself known: its sounds and its session. The server's lock guards it.
class SoundClient final : public XMachServer::Client {
 public:
  struct Sound {
    std::shared_ptr<const DecodedSound> data;  // none: the sound has no file, or one that cannot be played
    UInt32 isUISound = 1;
    UInt32 activeValue = 0;
    PortReference completionPort;
    bool owesCompletion = false;  // the client did not take it
    UInt64 lastUse = 0;
  };

  using Client::Client;

  /// Null for one that the client has to send again.
  Sound* FindSound(UInt32 id);
  /// Makes room by forgetting what was not used for the longest time.
  void SetSound(UInt32 id, std::shared_ptr<const DecodedSound> data);
  void RemoveSound(UInt32 id) { mSounds.erase(id); }

  /// Tells the client that the sound has ended, if he wants to know. He hears of it also when he does not read his
  /// messages at the moment: see SendOwed.
  void Complete(UInt32 id);
  /// False when there is something left that the client has not taken.
  bool SendOwed();

  ClientSession session;

  void PrintObject(FILE* file) override;

 private:
  using Sounds = std::map<UInt32, Sound>;

  static bool SendCompletion(Sounds::value_type& sound);
  size_t ByteSize() const;

  Sounds mSounds;
  UInt64 mUses = 0;
};
