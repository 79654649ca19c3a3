#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "server/queues/AQCommand.h"
#include "server/queues/AQConverterOrCodec.h"
#include "server/queues/CodecChoice.h"

class AudioQueueObject;

/// What the converter thread does after a step: wait to be woken, go on, or try again in a moment.
enum class StepResult { kIdle, kMore, kTryAgainSoon };

/// How far a queue decodes ahead, in frames. Changed with the queue's lock.
struct DecodeAhead {
  UInt32 buffer = 0;
  std::atomic<UInt32> refillThreshold{0};  // decoding goes on when so few are left
  std::atomic<UInt32> mostAtOnce{0};       // in one step
  bool isDerived = true;                   // from the buffer; not set by the client
};

/// What stands between a queue's data and its node: the decoder or the encoder. It opens when it is needed first, and
/// closes when the queue leaves its node. With the queue's lock; the converter thread does the steps.
class QueueConverter {
 public:
  QueueConverter(AudioQueueObject& queue, OSType codecType, UInt32 cookieProperty);
  virtual ~QueueConverter() = default;
  QueueConverter(const QueueConverter&) = delete;
  QueueConverter& operator=(const QueueConverter&) = delete;

  // Wishes of the client, for the next codec.
  UInt32 codecPolicy = kQueueCodecPolicy_Default;
  OSType preferredManufacturer = 0;
  DecodeAhead decodeAhead;

  const UInt32 cookieProperty;  // as the codec names it

  /// Before the node asks for formats. Throws when the wishes exclude all codecs.
  void ChooseCodec() { ChooseCodec(mCodecType); }
  /// Makes the codec if it is not there yet. Throws when there is none.
  void Open();
  /// Forgets the codec, and everything that came of it. With the converter thread out.
  virtual void Close();
  bool IsOpen() const { return mIsOpen; }  // also for the I/O thread
  /// The node's side has changed. With the converter thread and the I/O thread out.
  virtual void AdaptToIOFormat() = 0;

  // For the converter thread, or who keeps it out.
  /// A step with the command at the head: a buffer, silence, or a flush, for which the codec gives what it has still.
  /// None when that was all.
  virtual std::optional<StepResult> Convert(AQCommand& command) = 0;
  /// Nothing of what was decoded or recorded so far is to come any more.
  virtual void Clear() = 0;
  /// What comes next has nothing to do with what came before.
  virtual void Flush();
  /// The client gets the buffers that have been played.
  virtual void TakeBackPlayed() {}
  /// Whether the node has everything that was decoded, and whether it has been heard.
  virtual bool HasRunDry() const { return true; }
  virtual bool HasPlayedOut() { return true; }
  /// Only while nothing is decoded.
  virtual void SetDecodeBufferFrames(UInt32 frames);
  void DeriveDecodeAhead();

  /// Null when closed, and for linear PCM that is played as it is.
  AQConverterOrCodec* Codec() { return mCodec.get(); }
  /// For the codecs that are made from now on.
  void SetMagicCookie(QLRef cookie);
  const QLRef& MagicCookie() const { return mMagicCookie; }
  /// A cookie, or the ID of a codec's property and its value. With the converter thread out.
  OSStatus SetCodecData(AQCommand::Kind kind, QLDataRef data);

  // Codecs that run in hardware of their own.
  const std::string& HardwareName() const { return mHardwareName; }
  bool HasHardwareToItself() const { return !mHardwareName.empty() && !mHardwareName.ends_with("_AP"); }
  void AcquireHardwareCodec();
  /// Returns whether the codec had it.
  bool ReleaseHardwareCodec();
  /// There is nothing to convert for now.
  void PowerDown();
  /// What is being decoded is not wanted any more. Also while the converter thread is at it.
  void AbandonDecoding();

 protected:
  /// Makes everything for the formats of the queue and the node.
  virtual void Build() = 0;
  void ChooseCodec(OSType type);
  void LearnCodecOutputFormats();
  /// Gives a new codec the cookie and the client's wishes. Throws when an encrypted format refuses the cookie.
  void ConfigureCodec();
  bool LacksHardware() const { return !mHardwareName.empty() && !mHasHardware; }

  std::unique_ptr<AQConverterOrCodec> mCodec;
  AudioClassDescription mCodecClass{};
  std::vector<AudioFormatListItem> mCodecOutputFormats;

 private:
  AudioQueueObject& mQueue;
  const OSType mCodecType;
  bool mIsOpen = false;  // changed only with the I/O thread out
  QLRef mMagicCookie;
  ClientAllowance::Share mCookieMemory;
  std::string mHardwareName;
  bool mHasHardware = false;
};
