#pragma once

#include "server/common/OwnServer.h"
#include "server/sounds/SoundPlays.h"
#include "utility/ipc/GenericRunLoopThread.h"

/// Plays the system sounds of applications and keeps their audio sessions, on a thread of its own.
class SystemSoundServer final : public XMachServer, public OwnServer<SystemSoundServer> {
 public:
  explicit SystemSoundServer(OSStatus& status);
  ~SystemSoundServer() override;

  bool Enter();
  /// Afterwards nothing comes in.
  void Leave();

  /// A process has one record: a new one takes the place of the old one.
  void AddClient(const MessageSender& sender, mach_port_t port);
  /// Null when the process has not made itself known.
  std::shared_ptr<SoundClient> FindClient(SInt32 process) const;

  /// Afterwards the sound can be played.
  void Decode(const SoundClient& client, const std::shared_ptr<LoadedSound>& sound);

  /// Calls function(plays) with the lock, which guards what the clients' records hold, too.
  template <class Function>
  auto Use(Function&& function) {
    const std::lock_guard lock(mSoundsLock);
    struct AtEnd {
      SystemSoundServer& server;
      ~AtEnd() { server.SendOwed(); }
    } const atEnd{*this};
    return function(mPlays);
  }

 private:
  void ClientDied(const std::shared_ptr<Client>& client) override;
  /// What clients have not taken yet, now and again until they do.
  void SendOwed();
  void SoundsAreReady();

  GenericRunLoopThread* const mThread;  // deletes itself when it is stopped
  const std::shared_ptr<RunLoop> mLoop;
  XMachServer mDirectory;  // leads applications here
  XBasicMIGServer mEnds;   // hears from the renderers
  const std::shared_ptr<RunLoopTimer> mRetry;
  const std::shared_ptr<SignalledSource> mReadiness;  // of sounds

  std::mutex mSoundsLock;
  SoundPlays mPlays;
};
