#pragma once

#include "queue/protocol/QueueProtocol.h"
#include "server/queues/AQOfflineMixer.h"

// The requests for offline mixers, and what other handlers share with them.

/// A mixer that is its client's own. Throws -50 for others. All requests may have to wait for a render.
class MixerAccessor {
 public:
  template <class Fields>
  MixerAccessor(const MessageSender& sender, const Fields& fields) : MixerAccessor(sender, fields.mixer) {}
  MixerAccessor(const MessageSender& sender, UInt32 mixerID);

  AQOfflineMixer* operator->() const { return mMixer.get(); }
  const MessageSender& Sender() const { return mSender; }

 private:
  const MessageSender mSender;
  const std::shared_ptr<AQOfflineMixer> mMixer;
};

/// The carried layout, or an empty one when there is none. Throws -50 when it is not whole.
HvAudioChannelLayout LayoutFromMessage(ByteSpan layout);
MessageMemory WordsToCarry(const std::vector<UInt32>& words);

OSStatus HandleMixerNew(const MessageSender& sender, const AudioQueueIPC::MixerNew::In& in, mach_port_t port,
                        ByteSpan layout, AudioQueueIPC::MixerNew::Out& out);
OSStatus HandleMixerDispose(MixerAccessor mixer, const AudioQueueIPC::MixerDispose::In& in);
OSStatus HandleMixerConnectQueue(MixerAccessor mixer, const AudioQueueIPC::MixerConnectQueue::In& in);
OSStatus HandleMixerRender(MixerAccessor mixer, const AudioQueueIPC::MixerRender::In& in,
                           AudioQueueIPC::MixerRender::Out& out, MessageMemory& completions);
OSStatus HandleMixerGetPropertySize(MixerAccessor mixer, const AudioQueueIPC::MixerGetPropertySize::In& in,
                                    AudioQueueIPC::MixerGetPropertySize::Out& out);
OSStatus HandleMixerGetProperty(MixerAccessor mixer, const AudioQueueIPC::MixerGetProperty::In& in,
                                AudioQueueIPC::MixerGetProperty::Out& out, MessageMemory& value);
OSStatus HandleMixerSetProperty(MixerAccessor mixer, const AudioQueueIPC::MixerSetProperty::In& in, ByteSpan value);
OSStatus HandleMixerReset(MixerAccessor mixer, const AudioQueueIPC::MixerReset::In& in);
