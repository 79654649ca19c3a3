#include <gmock/gmock.h>

#include <cmath>
#include <memory>
#include <random>

#include "Sonorix/AudioFormat.h"
#include "platform/Saturate.h"
#include "support/RealTime.h"
#include "support/Units.h"
#include "utility/HvStreamBasicDescription.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatEq;
using testing::FloatNear;
using enum HvStreamBasicDescription::CommonPCMFormat;
using Kind = HvStreamBasicDescription::CommonPCMFormat;

/// Sound of one kind of samples, as numbers with full scale at 1: frame by frame, a value for each channel.
class Sound {
 public:
  Sound(Kind kind, UInt32 channels, bool isInterleaved, UInt32 frames)
      : mFormat(48000, kind, channels, isInterleaved), mKind(kind), mList("", mFormat), mFrames(frames) {
    mList.AllocateBuffers(mFormat.bytesPerFrame * frames);
  }

  const HvStreamBasicDescription& Format() const { return mFormat; }
  AudioBufferList& List() { return mList.GetBufferList(); }
  Kind GetKind() const { return mKind; }
  UInt32 Channels() const { return mFormat.channelsPerFrame; }

  double Get(UInt32 frame, UInt32 channel) const {
    const void* sample = At(frame, channel);
    if (mKind == kFloat32) return *static_cast<const Float32*>(sample);
    return mKind == kInt16 ? *static_cast<const SInt16*>(sample) * 0x1p-15 : *static_cast<const SInt32*>(sample) * 0x1p-24;
  }
  void Set(UInt32 frame, UInt32 channel, double value) {
    void* sample = At(frame, channel);
    if (mKind == kFloat32) *static_cast<Float32*>(sample) = static_cast<Float32>(value);
    if (mKind == kInt16) *static_cast<SInt16*>(sample) = SaturateTo<SInt16>(value * 0x1p15);
    if (mKind == kFixed824) *static_cast<SInt32*>(sample) = SaturateTo<SInt32>(value * 0x1p24);
  }

 private:
  void* At(UInt32 frame, UInt32 channel) const {
    const bool isInterleaved = mFormat.IsInterleaved();
    const AudioBuffer& buffer = mList.GetBufferList().buffers[isInterleaved ? 0 : channel];
    return static_cast<UInt8*>(buffer.data) + frame * mFormat.bytesPerFrame +
           (isInterleaved ? channel * mFormat.SampleWordSize() : 0);
  }

  HvStreamBasicDescription mFormat;
  Kind mKind;
  HvBufferList mList;
  UInt32 mFrames;
};

}  // namespace
