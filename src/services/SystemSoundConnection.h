#pragma once

#include "platform/runloop/RunLoop.h"
#include "services/SystemSoundProtocol.h"
#include "utility/ipc/XMachPort.h"
#include "utility/ipc/XRemoteMachServer.h"

/// The way from this process to the media server's system sounds and sessions, and the run loop on which the server's
/// messages are served.
class SystemSoundConnection final : public XRemoteMachServer {
 public:
  static SystemSoundConnection& Get();

  SystemSoundConnection();
  ~SystemSoundConnection() override { StopListening(); }

  /// Finds the server when that has not been done, or when it has died. False when there is none; see AwaitMediaServer.
  bool InitializeSystemSoundPorts(UInt32 mostSeconds = 7);

  /// Sends a request with this process's port before the other arguments. The operation is for reports of time-outs.
  template <class Message, class... Arguments>
  OSStatus Send(const char* operation, const typename Message::In& in, Arguments&&... arguments) {
    return SendTo<Message>(GetServer(), operation, in, arguments...);
  }
  template <class Message, class... Arguments>
  OSStatus SendTo(const MessageTarget& server, const char* operation, const typename Message::In& in,
                  Arguments&&... arguments) {
    return CheckRPCTimeout(SendRequest<Message>(server, in, mClientPort.GetMachPort(), arguments...), operation,
                           server.processID);
  }

  /// The server's messages come to it.
  mach_port_t GetClientMessagePort() const { return mListener->Port(); }
  /// A port with the handlers of those messages, for the caller to add to a run loop. Null when there can be none.
  static std::shared_ptr<PortSource> CreateClientMIGPort();

  /// The main one, until another one is set.
  std::shared_ptr<RunLoop> GetRunLoop() const;
  void SetRunLoop(std::shared_ptr<RunLoop> loop);

 private:
  OSStatus LookUp(const char* name, mach_port_t* outPort) override;
  SInt32 Introduce(const MessageTarget& server) override;
  void ServerPortDied(SInt32 processID) override;
  bool HasPorts();

  XMachReceivePort mClientPort;  // stands for this process; nothing comes to it

  mutable std::mutex mSourcesLock;
  std::shared_ptr<RunLoop> mLoop;
  std::shared_ptr<PortSource> mListener;
  const std::shared_ptr<SignalledSource> mDeath;  // tells the application
};
