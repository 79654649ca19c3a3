#pragma once

#include <deque>

#include "server/engine/AQMEDevice.h"
#include "server/queues/AudioQueueOwner.h"
#include "utility/ipc/SharedAudioBufferList.h"

/// Mixes queues without a device, as fast as their codecs can, into a format of the client's choice. Calls lock the
/// mixer and then, one at a time, its queues; they throw a status when they fail.
class AQOfflineMixer final : public XMachServer::Client, public std::enable_shared_from_this<AQOfflineMixer> {
 public:
  AQOfflineMixer(mach_port_t port, const MessageSender& sender, std::shared_ptr<ClientLimits> limits,
                 const HvStreamBasicDescription& output, const HvAudioChannelLayout& layout);
  ~AQOfflineMixer() override;

  // Values as they travel.
  UInt32 GetPropertySize(UInt32 propertyID);
  QLRef GetProperty(UInt32 propertyID);
  void SetProperty(UInt32 propertyID, ByteSpan data);

  /// Stops all queues and begins anew at that time of the output.
  void Reset(SInt64 sampleTime);
  void ConnectQueue(const std::shared_ptr<AudioQueueOwner>& queue);
  /// From whichever mixer it is connected to: the queue goes back to its device.
  static void DisconnectQueue(AudioQueueOwner& queue);
  /// The queue has ended, or somebody else pulls it.
  void ForgetQueue(UInt32 queueID);
  /// Among equal times the latest request comes first.
  void ScheduleQueueStart(UInt32 queueID, const XAudioTimeStamp& time);

  struct Rendered {
    UInt32 packets = 0;
    SharedABLToken block{};
    bool isAtEnd = false;
    std::vector<UInt32> completions;  // that the block had no room for
  };
  Rendered Render(UInt32 bytesPerBuffer, bool wantsDescriptions, UInt32 packets);

 private:
  struct ConnectedQueue {
    std::shared_ptr<AudioQueueOwner> owner;
    bool hasStarted = false;
    std::optional<SInt64> end;  // of its sound, once that is known
  };
  struct ScheduledStart {
    UInt32 queueID;
    SInt64 sampleTime;
  };
  /// Calls function(queue) with the queue's lock. False when it has ended.
  template <class Function>
  static bool With(const ConnectedQueue& queue, Function&& function);
  ConnectedQueue* Find(UInt32 queueID);
  /// Returns the mixer that knew the queue.
  static std::shared_ptr<AQOfflineMixer> Detach(AudioQueueOwner& owner);

  static OSStatus EncoderInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                   AudioStreamPacketDescription**, void* mixer);
  OSStatus RenderPCM(UInt32& ioFrames, AudioBufferList& output);
  void StartDueQueues();
  /// How many frames all running queues have.
  SInt64 FramesAvailable(UInt32 wanted, bool& outAllEnded);
  std::vector<UInt32> TakeCompletions();

  const std::shared_ptr<ClientLimits> mLimits;
  const ClientAllowance::Share mPlace;
  HvMutex mMutex{"AQOfflineMixer.mMutex"};
  const HvStreamBasicDescription mOutputFormat;
  const HvStreamBasicDescription mMixFormat;
  const std::shared_ptr<AQMEDevice> mDevice;
  HvBufferList mMix;
  AudioConverterRef mConverter = nullptr;

  std::vector<ConnectedQueue> mQueues;
  std::deque<ScheduledStart> mStarts;  // the earliest first
  SInt64 mSampleTime = 0;              // of the next frame
  bool mIsAtEnd = false;

  AQMixerSharedBufferList mBlock;
  ClientAllowance::Share mBlockShare;
  UInt32 mCompletionBytes = 512;  // kept free in the block
};
