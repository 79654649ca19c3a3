#pragma once

#include <atomic>

#include "Sonorix/AudioSession.h"
#include "services/AudioSessionPropertyListeners.h"
#include "services/SystemSoundConnection.h"
#include "utility/XLog.h"

/// What is odd in the server's answers and notices.
template <class... Arguments>
void LogSession(const char* format, Arguments... arguments) {
  if (XLog::LogEnabled(3, FourCC("ascl"))) XLog::Log(3, format, arguments...);
}

/// This process's audio session, as the application sees it. Functions throw the family's statuses.
class AudioSession {
 public:
  static AudioSession& Get();

  AudioSession();

  void Initialize(std::shared_ptr<RunLoop> loop, std::string_view mode, AudioSessionInterruptionListener listener,
                  void* clientData);
  /// Throws '!ini' before that, and after the server's death.
  void CheckInitialized() { ConnectedServer(); }

  /// Sends a request about the session and returns the status in the answer. Throws when no answer comes.
  template <class Message>
  OSStatus Request(const char* operation, const typename Message::In& in, typename Message::Out& out) {
    const OSStatus status = SystemSoundConnection::Get().SendTo<Message>(ConnectedServer(), operation, in, out);
    if (status != kNoError) Throw(kSessionError_NoReply);
    return out.status;
  }
  void SilenceOutput(UInt32 flags);

  AudioSessionPropertyListeners& Listeners() { return mListeners; }
  /// The interruption that listeners are being told of. Throws 'pty?' at any other time.
  UInt32 GetInterruptionType() const;

  // What the server tells

  void Interrupted(UInt32 state, UInt32 type);
  void AudioSessionServerDied();
  /// Afterwards, on the application's run loop.
  void TellOfServerDeath() { mListeners.TellOfServerDeath(); }

 private:
  struct InterruptionListener {
    AudioSessionInterruptionListener procedure = nullptr;
    void* clientData = nullptr;
  };
  /// Where the server's messages about the session come to.
  struct Listener {
    std::shared_ptr<RunLoop> loop;
    std::shared_ptr<PortSource> source;
    MessageTarget server = kNoPort;
  };

  MessageTarget ConnectedServer();
  /// Tells the server that the application ends.
  static void NotificationCallback();

  HvMutex mMutex{"AudioSession.gAudioSessionMutex"};
  InterruptionListener mInterruptionListener;
  Listener mListener;  // without a source while the session is not initialized
  AudioSessionPropertyListeners mListeners{mMutex};

  static constexpr UInt32 kNoInterruption = 0x21766C64;
  std::atomic<UInt32> mInterruptionType{kNoInterruption};
};

/// Runs the body of a public function, but not in the media server.
template <class Body>
OSStatus SessionCall(Body&& body) {
  if (InMediaServer()) return kSessionError_InMediaServer;
  return CatchStatus(kMemoryFullError, kSessionError_Unspecified,
                     [&]() -> OSStatus { return body(AudioSession::Get()); });
}
