#pragma once

#include <algorithm>

#include "platform/Saturate.h"
#include "utility/HvBufferList.h"

/// Sound in any of the working formats, which tests read and write as numbers with full scale at 1.
class Sound {
 public:
  using Kind = HvStreamBasicDescription::CommonPCMFormat;

  Sound(Kind kind, UInt32 channels, bool isInterleaved, UInt32 frames, Float64 sampleRate = 48000)
      : mKind(kind), mFormat(sampleRate, kind, channels, isInterleaved), mList("", mFormat), mFrames(frames) {
    mList.AllocateBuffers(mFormat.bytesPerFrame * frames);
  }

  Kind GetKind() const { return mKind; }
  const HvStreamBasicDescription& Format() const { return mFormat; }
  UInt32 Channels() const { return mFormat.channelsPerFrame; }
  UInt32 Frames() const { return mFrames; }
  /// The list as a caller gives it, whatever the last call made of its sizes.
  AudioBufferList& List() {
    for (AudioBuffer& buffer : Buffers(mList.GetBufferList())) buffer.dataByteSize = mFormat.bytesPerFrame * mFrames;
    return mList.GetBufferList();
  }

  double Get(UInt32 frame, UInt32 channel) const {
    const void* sample = At(frame, channel);
    if (mKind == HvStreamBasicDescription::kFloat32) return *static_cast<const Float32*>(sample);
    if (mKind == HvStreamBasicDescription::kInt16) return *static_cast<const SInt16*>(sample) * 0x1p-15;
    return *static_cast<const SInt32*>(sample) * 0x1p-24;
  }
  void Set(UInt32 frame, UInt32 channel, double value) {
    void* sample = At(frame, channel);
    if (mKind == HvStreamBasicDescription::kFloat32) {
      *static_cast<Float32*>(sample) = static_cast<Float32>(value);
    } else if (mKind == HvStreamBasicDescription::kInt16) {
      *static_cast<SInt16*>(sample) = SaturateTo<SInt16>(value * 0x1p15);
    } else {
      *static_cast<SInt32*>(sample) = SaturateTo<SInt32>(value * 0x1p24);
    }
  }
  /// Every sample as the function gives it.
  template <class Function>
  void Fill(Function&& function) {
    for (UInt32 frame = 0; frame < mFrames; ++frame) {
      for (UInt32 channel = 0; channel < Channels(); ++channel) Set(frame, channel, function());
    }
  }

  /// The value as this kind of samples can hold it.
  double Hold(double value) const {
    return mKind == HvStreamBasicDescription::kInt16 ? std::clamp(value, -1.0, 1 - 0x1p-15) : value;
  }

 private:
  void* At(UInt32 frame, UInt32 channel) const {
    const bool isInterleaved = mFormat.IsInterleaved();
    const AudioBuffer& buffer = mList.GetBufferList().buffers[isInterleaved ? 0 : channel];
    return static_cast<UInt8*>(buffer.data) + frame * mFormat.bytesPerFrame +
           (isInterleaved ? channel * mFormat.SampleWordSize() : 0);
  }

  Kind mKind;
  HvStreamBasicDescription mFormat;
  HvBufferList mList;
  UInt32 mFrames;
};
