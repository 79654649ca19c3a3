#pragma once

#include <atomic>
#include <memory>
#include <span>

#include "AudioConverter/AudioConverter.h"
#include "AudioConverter/remote/ConverterProtocol.h"
#include "platform/dispatch/Dispatch.h"
#include "server/queues/AQRemoteClient.h"
#include "utility/ipc/XMachServer.h"

/// A converter that works in the media server for a client. Its serial number is the client's name for it.
class RemoteConverterClient final : public XMachServer::Client,
                                    public std::enable_shared_from_this<RemoteConverterClient> {
 public:
  /// Throws when the client may not have such a converter, or when there can be none.
  RemoteConverterClient(mach_port_t callbackPort, const MessageSender& sender, std::shared_ptr<ClientLimits> limits,
                        const StreamDescPair& formats, std::span<const AudioClassDescription> classes);
  ~RemoteConverterClient() override;

  /// Guards the converter. Nobody holds it while the client is asked for input.
  HvMutex& GetMutex() { return mMutex; }
  AudioConverterRef GetConverter() const { return mConverter.get(); }

  /// Converts on a thread of its own and then tells the client, whatever comes of it.
  void StartFill(const AudioConverterIPC::FillBuffer::In& request);

  /// Converts nothing more, though a fill may still be waiting for the client.
  void End();

  /// The host has given the hardware to this client's process, or to another one.
  void SetHardwareIsMine(bool isMine);

 private:
  struct Disposer {
    using pointer = AudioConverterRef;
    void operator()(AudioConverterRef converter) const { AudioConverterDispose(converter); }
  };

  /// Memory that the client and the server share.
  struct Block {
    explicit Block(uid_t user) : list(user) {}
    /// Throws -108 when that is too much.
    void Reserve(UInt64 size, const ClientLimits& limits);

    ClientAllowance::Share share;
    SharedAudioBufferList list;
  };

  void AskForHardware();
  OSStatus ReportHardware(bool isInUse);
  OSStatus Fill(const AudioConverterIPC::FillBuffer::In& request, UInt32& outPackets);
  OSStatus GetInput(UInt32& ioPackets, AudioBufferList& ioData, AudioStreamPacketDescription** outDescriptions);
  void TakeCarriedInput(ByteSpan bytes);

  const std::shared_ptr<ClientLimits> mLimits;
  const ClientAllowance::Share mPlace;
  HvMutex mMutex{"RemoteConverterClient.mMutex"};
  std::unique_ptr<AudioConverterRef, Disposer> mConverter;
  const dispatch_queue_t mFills = DispatchQueueWithThread("remote converter");
  std::atomic<bool> mIsFilling = false;

  bool mIsEnded = false;
  bool mUsesHardware = false;
  bool mIsReported = false;   // the host knows that the hardware is in use
  bool mMustAcquire = false;  // before the first fill
  bool mIsHardwareElsewhere = false;

  UInt32 mCookie = 0;  // of the fill under way
  Block mOutput;
  Block mInput;
  std::vector<AudioStreamPacketDescription> mInputDescriptions;
};
