#pragma once

#include <list>

#include "Sonorix/UISound.h"
#include "server/sounds/SoundClient.h"

/// The system sounds that are being played. The server's lock guards them.
class SoundPlays {
 public:
  /// The port gets a message at the end of each sound: hand its number to Ended.
  explicit SoundPlays(mach_port_t endPort);
  ~SoundPlays();

  struct Request {
    UInt32 sound;
    UInt32 behavior;
    bool repeats;
    bool completesIfAppDies;
  };
  /// Begins when the sound is ready. Tells the client at once when it cannot be played.
  void Start(const std::shared_ptr<SoundClient>& client, const std::shared_ptr<const LoadedSound>& data,
             const Request& request);
  /// For sounds that have become ready.
  void StartWaiting();
  /// Also one that is in its last pass.
  bool IsLoopPlaying(const SoundClient& client, UInt32 sound) const;
  /// Now, or at the end of this pass.
  void Stop(const SoundClient& client, UInt32 sound, bool now);
  void StopAll(SInt32 process);
  /// What is marked for it plays to its end.
  void ClientDied(const SoundClient& client);
  /// Does nothing for a sound that was stopped meanwhile.
  void Ended(UInt32 number);

 private:
  class Play;
  using Plays = std::list<Play>;

  template <class Condition>
  void EndWhere(Condition&& isMeant);

  const mach_port_t mEndPort;
  Plays mPlays;      // the oldest first
  Plays mFadingOut;  // for their clients they have ended
  UInt32 mLastNumber = 0;
};

/// What a renderer sends when its sound has ended.
struct SoundEnded : OneWay<26000> {
  struct In {
    UInt32 play;
  };
};
