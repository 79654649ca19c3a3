#include "queue/CallbackReceivers.h"

#include "queue/AQClientMgr.h"
#include "queue/AQDisposalListeners.h"
#include "queue/protocol/AQClientCallbackMessageReader.h"

namespace {

using namespace AudioQueueCallbacks;

OSStatus HandleCallbackNotificationsAvailable(const CallbackNotificationsAvailable::In& in) {
  const auto queue = AQClientMgr::Get().FindQueueByID(in.queue);
  if (!queue) return kNoError;
  AudioQueueIPC::GetPendingCallbackMessages::Out answer{};
  MessageMemory carried;
  const OSStatus status = queue->Send<AudioQueueIPC::GetPendingCallbackMessages>(
      "AQCallbackReceiver_CallbackNotificationsAvailable", {}, answer, carried);
  if (status == kNoError) AQClientCallbackMessageReader::DispatchCallbacks(*queue, answer, carried);
  return status;
}

OSStatus HandleQueueDisposed(const MessageSender& sender, const QueueDisposed::In& in) {
  AQDisposalListeners::QueueDisposed(sender.port, in.token);
  AQClientMgr::Get().PlayedOut(sender.port, in.token);
  return kNoError;
}

constexpr auto kSubsystem =
    MessageProtocol<Serves<CallbackNotificationsAvailable, HandleCallbackNotificationsAvailable>,
                    Serves<QueueDisposed, HandleQueueDisposed>>::kSubsystem;

}  // namespace

const MIGSubsystem& kAudioQueueCallbacks = kSubsystem;
