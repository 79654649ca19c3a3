#pragma once

#include "server/queues/AudioQueueObject.h"
#include "server/queues/QueueEncoder.h"

/// A queue that records into its client's buffers.
class RecordingQueue final : public AudioQueueObject {
 public:
  /// The flags are kQueueFlag_...
  RecordingQueue(std::shared_ptr<AudioQueueKeeper> keeper, const AudioStreamBasicDescription& format, UInt32 flags);
  ~RecordingQueue() override { Dispose(); }

  /// Nobody knows when it will be heard.
  XAudioTimeStamp EnqueueBuffer(AQBuffer& buffer, const Enqueueing& what) override;

  // As a client of its node.
  bool EnqueueInput(const XAudioTimeStamp& nodeTime, UInt32 frames, const AudioBufferList& buffers) override;
  void ApplyParameters(AQIONode*) override {}

  // For the encoder.
  QueueConverter& Converter() override { return mEncoder; }
  void HandBack(AQBuffer& buffer) override { HandBack(buffer, {}, 0, {}); }
  void HandBack(AQBuffer& buffer, const XAudioTimeStamp& time, UInt32 packets,
                std::span<const AudioStreamPacketDescription> descriptions);

 private:
  void CompleteFormat();
  void StartAt(const XAudioTimeStamp& startTime) override;
  void Paused(bool forInterruption) override;
  void PrepareResume(bool forInterruption) override;
  SInt64 NextResumeTime() override { return mClock.NextCycle(); }
  void ChangeIOFormat() override;
  void PrintFormat(FILE* file) override;
  void MeasureBuffer(AQBuffer& buffer) override;
  void StoreInput(const XAudioTimeStamp& nodeTime, UInt32 frames, const AudioBufferList& buffers);

  QueueEncoder mEncoder{*this};
  UInt32 mMaximumPacketSize = 0;  // of what the encoder makes

  static constexpr UInt64 kStartNotKnown = ~UInt64{0};
  std::atomic<UInt64> mStartHostTime{0};
  bool mBegins = false;  // nothing was stored since the start or the pause; for the I/O thread
};
