#include "server/queues/MixerHandlers.h"

#include "Quillon/QLData.h"
#include "server/common/ClientFormat.h"
#include "server/queues/QueueAccessor.h"

using namespace AudioQueueIPC;

MixerAccessor::MixerAccessor(const MessageSender& sender, UInt32 mixerID)
    : mSender(sender.WhereItMayWait()),
      mMixer(AQServer::Require(kQueueError_Gone)->GetClient<AQOfflineMixer>(sender, mixerID)) {}

HvAudioChannelLayout LayoutFromMessage(ByteSpan layout) {
  if (layout.empty()) return HvAudioChannelLayout();
  const auto* record = reinterpret_cast<const AudioChannelLayout*>(layout.data());
  if (!IsWholeChannelLayout(record, layout.size()) || record->numberChannelDescriptions > kMostClientChannels ||
      AudioChannelLayoutSize(record->numberChannelDescriptions) != layout.size()) {
    Throw(kParameterError);
  }
  return HvAudioChannelLayout(record);
}

MessageMemory WordsToCarry(const std::vector<UInt32>& words) {
  if (words.empty()) return {};
  return MessageMemory(ByteSpan(reinterpret_cast<const UInt8*>(words.data()), words.size() * sizeof words[0]));
}

OSStatus HandleMixerNew(const MessageSender& sender, const MixerNew::In& in, mach_port_t port, ByteSpan layout,
                        MixerNew::Out& out) {
  const auto server = AQServer::Require(kQueueError_Gone);
  const auto mixer =
      std::make_shared<AQOfflineMixer>(port, sender, server->GetLimits(sender), in.format, LayoutFromMessage(layout));
  ThrowIfError(server->AddMachClient(mixer));
  out.mixer = mixer->SerialNumber();
  return kNoError;
}

OSStatus HandleMixerDispose(MixerAccessor mixer, const MixerDispose::In&) {
  AQServer::Require(kQueueError_Gone)->RemoveMachClient(*mixer.operator->());
  return kNoError;
}

OSStatus HandleMixerConnectQueue(MixerAccessor mixer, const MixerConnectQueue::In& in) {
  const auto owner = QueueAccessor(mixer.Sender(), in.queue).Owner().shared_from_this();
  in.connect ? mixer->ConnectQueue(owner) : AQOfflineMixer::DisconnectQueue(*owner);
  return kNoError;
}

OSStatus HandleMixerRender(MixerAccessor mixer, const MixerRender::In& in, MixerRender::Out& out,
                           MessageMemory& completions) {
  const auto rendered = mixer->Render(in.byteSize, in.wantsDescriptions != 0, in.packets);
  out.packets = rendered.packets;
  out.block = rendered.block;
  out.isAtEnd = rendered.isAtEnd;
  completions = WordsToCarry(rendered.completions);
  return kNoError;
}

OSStatus HandleMixerGetPropertySize(MixerAccessor mixer, const MixerGetPropertySize::In& in,
                                    MixerGetPropertySize::Out& out) {
  out.size = mixer->GetPropertySize(in.property);
  return kNoError;
}

OSStatus HandleMixerGetProperty(MixerAccessor mixer, const MixerGetProperty::In& in, MixerGetProperty::Out&,
                                MessageMemory& value) {
  const QLRef data = mixer->GetProperty(in.property);
  value = MessageMemory(ByteSpan(QLDataGetBytePtr(data), QLDataGetLength(data)));
  return kNoError;
}

OSStatus HandleMixerSetProperty(MixerAccessor mixer, const MixerSetProperty::In& in, ByteSpan value) {
  mixer->SetProperty(in.property, value);
  return kNoError;
}

OSStatus HandleMixerReset(MixerAccessor mixer, const MixerReset::In& in) {
  mixer->Reset(in.sampleTime);
  return kNoError;
}
