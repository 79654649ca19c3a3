#pragma once

#include <atomic>
#include <deque>
#include <vector>

#include "Sonorix/AudioCodec.h"
#include "utility/HvStreamBasicDescription.h"

/// What a test wants of its codecs, beside the usual.
struct ToyCodecWishes {
  bool takesNothing = false;
  bool listsOutputs = false;  // stereo, for input in its format
  bool worksForLong = false;  // until it is told to give up, and then no more before it is reset
  OSStatus failure = 0;       // of production, which then writes nothing at all
  UInt32 inputBufferSize = 100;
  std::vector<AudioValueRange> outputRates = {{0, 0}};
  std::vector<UInt32> channelCounts = {1, 2};
  UInt32 layoutTag = 0;  // of the decoded channels; 0 when nobody knows
};

/// A codec for tests. A packet is a byte n, n bytes of nothing and eight frames of 16-bit samples; 0xFF in front makes
/// it damaged. Either way the codec works two packets at a time and holds one back until the end. The encoder starts
/// with five frames of silence. The cookie is a byte with the number of channels.
class ToyCodec : public AudioComponentPlugInInterface {
 public:
  ~ToyCodec() { ReleaseHardware(this); }

  static constexpr OSType kFormatID = SONORIX_4CC("toy ");
  static constexpr UInt32 kPacketFrames = 8;
  static constexpr UInt32 kLeadingFrames = 5;
  static constexpr UInt8 kDamaged = 0xFF;

  static inline ToyCodecWishes sWishes;
  static inline int sInstances = 0;  // opened so far
  /// Its hardware is in use elsewhere: it answers nothing but that, and counts how often.
  static inline std::atomic<bool> sIsBusy = false;
  static inline std::atomic<int> sRefusals = 0;
  /// The one that works for long is at it.
  static inline std::atomic<bool> sIsWorking = false;

  /// Registers the decoder and the encoder, and forgets the wishes of the last test.
  static void Prepare();
  /// Registers them for another format, too. kComponentManufacturer_Hardware makes them hardware, which must be
  /// acquired.
  static void RegisterAs(OSType formatID, OSType manufacturer);
  static inline std::atomic<int> sAcquired = 0;  // instances that have their hardware

  static HvStreamBasicDescription Format(Float64 rate, UInt32 channels);
  /// The packets of some samples, as the encoder makes them but without silence in front.
  static std::vector<std::vector<UInt8>> Pack(const std::vector<UInt8>& samples, UInt32 channels);

 private:
  using Self = AudioComponentPlugInInterface;
  using Packet = std::vector<UInt8>;

  static AudioComponentPlugInInterface* Open(const AudioComponentDescription* description);
  static AudioComponentMethod Find(SInt16 selector);
  static OSStatus GetInfo(Self* self, UInt32 propertyID, UInt32* outSize, UInt8* outWritable);
  static OSStatus Get(Self* self, UInt32 propertyID, UInt32* ioSize, void* outValue);
  static OSStatus Set(Self* self, UInt32 propertyID, UInt32 size, const void* value);
  static OSStatus Initialize(Self* self, const AudioStreamBasicDescription* input,
                             const AudioStreamBasicDescription* output, const void* cookie, UInt32 cookieSize);
  static OSStatus Uninitialize(Self* self);
  static OSStatus Reset(Self* self);
  static OSStatus AcquireHardware(Self* self);
  static OSStatus ReleaseHardware(Self* self);
  static OSStatus Append(Self* self, const void* data, UInt32* ioSize, UInt32* ioPackets,
                         const AudioStreamPacketDescription* descriptions);
  static OSStatus Produce(Self* self, void* data, UInt32* ioSize, UInt32* ioPackets,
                          AudioStreamPacketDescription* outDescriptions, UInt32* outStatus);

  std::vector<UInt8> Answer(UInt32 propertyID) const;
  UInt32 FrameBytes() const { return 2 * mChannels; }
  UInt32 Buffered() const;
  void Restart();

  OSType mFormatID = kFormatID;
  bool mIsHardware = false;
  bool mHasHardware = false;
  bool mIsDecoder = false;
  bool mIsInitialized = false;
  Float64 mRate = 44100;
  UInt32 mChannels = 1;
  std::deque<Packet> mPackets;  // a decoder's input
  std::vector<UInt8> mSamples;  // an encoder's input
  UInt32 mEncoded = 0;          // packets
  bool mEnded = false;
  std::atomic<bool> mIsAbandoned = false;
};
