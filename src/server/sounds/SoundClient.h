#pragma once

#include <map>
#include <memory>

#include "platform/dispatch/Dispatch.h"
#include "server/sounds/ClientSession.h"
#include "server/sounds/LoadedSound.h"
#include "utility/ipc/XMachServer.h"

/// An application that has made itself known: its sounds and its session. The server's lock guards it.
class SoundClient final : public XMachServer::Client {
 public:
  struct Sound {
    std::shared_ptr<const LoadedSound> data;  // none: the sound has no file
    UInt32 isUISound = 1;
    UInt32 activeValue = 0;
    PortReference completionPort;
    bool owesCompletion = false;  // the client did not take it
    bool isDisposed = false;      // only the end of its loop is still to be told
    UInt64 lastUse = 0;
  };

  using Client::Client;

  /// Null for one that the client has to send again.
  Sound* FindSound(UInt32 id);
  void SetSound(UInt32 id, std::shared_ptr<const LoadedSound> data);
  /// Forgets what was not used for the longest time when there is too much. What is being played stays.
  void MakeRoom();
  void DisposeSound(UInt32 id, bool isLoopPlaying);

  /// Tells the client that the sound has ended, if he wants to know. He hears of it also when he does not read his
  /// messages at the moment: see SendOwed.
  void Complete(UInt32 id, bool wasLoop);
  /// False when there is something left that the client has not taken.
  bool SendOwed();

  ClientSession session;

  /// Decodes his sounds, one after the other. Nobody else waits for them.
  const dispatch_queue_t decoder = dispatch_queue_create("System sounds of a client");

  void PrintObject(FILE* file) override;

 private:
  using Sounds = std::map<UInt32, Sound>;

  static bool SendCompletion(Sounds::value_type& sound);
  size_t ByteSize() const;

  Sounds mSounds;
  UInt64 mUses = 0;
};
