#include "server/converters/RemoteConverterClient.h"

#include "Quillon/Quillon.h"
#include "Sonorix/AudioCodec.h"
#include "Sonorix/AudioQueue.h"
#include "platform/dispatch/Dispatch.h"
#include "server/common/ClientFormat.h"
#include "server/common/SessionCallbacks.h"
#include "server/converters/CodecAccess.h"
#include "server/queues/AQConverterOrCodec.h"
#include "utility/MediaServer.h"
#include "utility/XLog.h"

namespace {

using namespace AudioConverterIPC;
using namespace AudioConverterCallbacks;

constexpr UInt64 kMostBlockBytes = 256 << 20;

AudioConverterRef MakeConverter(const StreamDescPair& formats, std::span<const AudioClassDescription> classes) {
  constexpr ClientFormatRules kRules = {
      .refusal = kConverterError_FormatNotSupported, .rateMayBeOpen = true, .channelsMayBeOpen = true};
  const HvStreamBasicDescription source = CheckClientFormat(formats.source, kRules);
  const HvStreamBasicDescription destination = CheckClientFormat(formats.destination, kRules);
  AudioConverterRef converter = nullptr;
  ThrowIfError(AudioConverterNewSpecific(&source, &destination, static_cast<UInt32>(classes.size()), classes.data(),
                                         &converter));
  return converter;
}

void CheckAccess(const MessageSender& sender, const StreamDescPair& formats) {
  const bool encodes = formats.source.IsPCM();
  ThrowIfError(ValidateCodecAccess(sender, encodes ? kComponentType_Encoder : kComponentType_Decoder,
                                   (encodes ? formats.destination : formats.source).formatID, 0));
}

/// Names the server also while there is no block.
SharedABLToken TokenOf(const SharedAudioBufferList& list) {
  SharedABLToken token = list.GetToken();
  token.creator = gMediaServerProcessID;
  return token;
}

bool RunsInHardware(AudioConverterRef converter) {
  QLStringRef name = nullptr;
  UInt32 size = sizeof name;
  const bool isHardware =
      AudioConverterGetProperty(converter, kCodecRequest_HardwareName, &size, &name) == kNoError && name;
  if (isHardware) QLRelease(name);
  return isHardware;
}

}  // namespace

RemoteConverterClient::RemoteConverterClient(mach_port_t callbackPort, const MessageSender& sender,
                                             std::shared_ptr<ClientLimits> limits, const StreamDescPair& formats,
                                             std::span<const AudioClassDescription> classes)
    : Client(callbackPort, sender),
      mLimits(std::move(limits)),
      mPlace(mLimits->queues, 1),
      mOutput(sender.UserID()),
      mInput(sender.UserID()) {
  CheckAccess(sender, formats);
  mConverter.reset(MakeConverter(formats, classes));
  mUsesHardware = RunsInHardware(mConverter.get());
  if (mUsesHardware) AskForHardware();
}

RemoteConverterClient::~RemoteConverterClient() {
  if (mUsesHardware) AudioConverterReleaseHardwareCodec(mConverter.get());
  if (mIsReported) ReportHardware(false);
}

void RemoteConverterClient::End() {
  const HvMutex::Locker lock(mMutex);
  mIsEnded = true;
}

void RemoteConverterClient::AskForHardware() {
  if (!SessionCallbacks::PermitsHardwareCodecs(GetProcessID())) Throw(kQueueError_HardwareCodecRefused);
  ThrowIfError(ReportHardware(true));
  mIsReported = true;
  mMustAcquire = true;
}

OSStatus RemoteConverterClient::ReportHardware(bool isInUse) {
  return SessionCallbacks::SetClientPlayState(GetProcessID(), this, kPlayStateReporter_HardwareConverter,
                                              isInUse ? kClientPlayState_Running : kClientPlayState_Stopped);
}

void RemoteConverterClient::SetHardwareIsMine(bool isMine) {
  if (!mUsesHardware) return;
  if (isMine) ReportHardware(true);
  {
    const HvMutex::Locker lock(mMutex);
    mIsHardwareElsewhere = !isMine;
    isMine ? AudioConverterAcquireHardwareCodec(mConverter.get())
           : AudioConverterReleaseHardwareCodec(mConverter.get());
  }
  if (!isMine) ReportHardware(false);
}

void RemoteConverterClient::Block::Reserve(UInt64 size, const ClientLimits& limits) {
  if (size > kMostBlockBytes) Throw(kMemoryFullError);
  if (size > list.Size()) share = ClientAllowance::Share(limits.memory, size);
}

void RemoteConverterClient::StartFill(const FillBuffer::In& request) {
  if (mIsFilling.exchange(true)) {
    SendCallback<FillBufferComplete>(GetPort(), {request.cookie, kParameterError, 0, {gMediaServerProcessID, 0, 0}});
    return;
  }
  dispatch_async(mFills, [self = shared_from_this(), request] {
    FillBufferComplete::In result = {request.cookie, kNoError, 0, {}};
    {
      const HvMutex::Locker lock(self->mMutex);
      result.status = CatchStatus(kMemoryFullError, -1, [&] { return self->Fill(request, result.packets); });
      result.block = TokenOf(self->mOutput.list);
    }
    self->mIsFilling = false;  // the client may ask again as soon as he hears
    SendCallback<FillBufferComplete>(self->GetPort(), result);
  });
}

OSStatus RemoteConverterClient::Fill(const FillBuffer::In& request, UInt32& outPackets) {
  if (mIsEnded) return kConverterError_ServerDied;
  if (mIsHardwareElsewhere) return kConverterError_HardwareInUse;
  if (std::exchange(mMustAcquire, false)) {
    if (const OSStatus status = AudioConverterAcquireHardwareCodec(mConverter.get())) {
      XLog::Log(3, "RACServer_FillBuffer: error acquiring hardware: %s", HvX4CCString(status).get());
      return status;
    }
  }
  const HvStreamBasicDescription format = AudioConverter::FromRef(mConverter.get())->Formats().destination;
  const UInt32 descriptionCapacity = request.wantsDescriptions ? request.packets : 0;
  mOutput.Reserve(SharedAudioBufferList::BlockSize(format.NumberBuffers(), request.capacity, descriptionCapacity),
                  *mLimits);
  AudioBufferList* data;
  AudioStreamPacketDescription* descriptions;
  ThrowIfError(mOutput.list.PrepareToWrite(format, request.capacity, descriptionCapacity, data, descriptions));

  const auto askClient = [](AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                            AudioStreamPacketDescription** outDescriptions, void* self) {
    return CatchStatus(kMemoryFullError, -1, [&] {
      return static_cast<RemoteConverterClient*>(self)->GetInput(*ioPackets, *ioData, outDescriptions);
    });
  };
  mCookie = request.cookie;
  outPackets = request.packets;
  const OSStatus status =
      AudioConverterFillComplexBuffer(mConverter.get(), askClient, this, &outPackets, data, descriptions);
  mOutput.list.SetFilled(data->buffers[0].dataByteSize, request.wantsDescriptions ? outPackets : 0);
  return status;
}

/// The input procedure of the converter. What the client says of his packets is not believed.
OSStatus RemoteConverterClient::GetInput(UInt32& ioPackets, AudioBufferList& ioData,
                                         AudioStreamPacketDescription** outDescriptions) {
  const SharedABLToken block = TokenOf(mInput.list);
  const UInt32 wanted = std::exchange(ioPackets, 0);
  ProvideInput::Out given{};
  MessageMemory carried;
  {
    const HvMutex::Unlocker unlocked(mMutex);
    ThrowIfError(SendRequest<ProvideInput>(GetPort(), {mCookie, block, wanted}, given, carried));
  }
  if (mIsEnded) return kConverterError_ServerDied;
  if (given.status != kNoError || given.packets == 0) return given.status;
  if (carried.size() != 0) TakeCarriedInput(carried.Bytes());

  AudioBufferList* data;
  UInt32 descriptionCount;
  AudioStreamPacketDescription* descriptions;
  ThrowIfError(mInput.list.GetABLAndPacketDescs(data, descriptionCount, descriptions));
  if (data->numberBuffers != ioData.numberBuffers) {
    XLog::Log(3, "RACServer_InputProc: expected %u buffers, received %u", ioData.numberBuffers, data->numberBuffers);
    return kConverterError_WrongBufferCount;
  }
  const UInt32 packetBytes = AudioConverter::FromRef(mConverter.get())->Formats().source.bytesPerPacket;
  const bool isWhole = UInt64{given.packets} * packetBytes <= data->buffers[0].dataByteSize &&
                       (!descriptions || descriptionCount >= given.packets);
  if (!isWhole) return kParameterError;

  for (UInt32 i = 0; i < ioData.numberBuffers; ++i) {
    ioData.buffers[i].data = data->buffers[i].data;
    ioData.buffers[i].dataByteSize = data->buffers[i].dataByteSize;
  }
  if (outDescriptions && descriptions) {
    // The converter tests them and uses them later: the client must not change them in between.
    mInputDescriptions.assign(descriptions, descriptions + given.packets);
    *outDescriptions = mInputDescriptions.data();
  }
  ioPackets = given.packets;
  return kNoError;
}

/// The bytes are those of a block that the client did not have, or that was too small.
void RemoteConverterClient::TakeCarriedInput(ByteSpan bytes) {
  const UInt64 emptyBlock = SharedAudioBufferList::BlockSize(0, 0, 0);
  if (bytes.size() < emptyBlock) Throw(kParameterError);
  mInput.Reserve(bytes.size(), *mLimits);
  ThrowIfError(mInput.list.Allocate(0, 0, 0, static_cast<UInt32>(bytes.size() - emptyBlock)));
  std::memcpy(mInput.list.Address(), bytes.data(), bytes.size());
}
