/*
 * Gives the tests audio that owns its bytes, a converter that is disposed with its scope, and an
 * input that plays an Audio through. Fill hands a Converter::Input to the library as the
 * callback's user pointer; Ask turns the pointer back and calls it, and Show points the library's
 * buffer list at the bytes. Show copies nothing, so the Audio behind an input must outlive the
 * calls that read it.
 */
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

#include "Sonorix/AudioConverter.h"
#include "utility/HvBufferList.h"

using Format = HvStreamBasicDescription;
using Bytes = std::vector<UInt8>;

inline const Format kInt16Mono(44100, Format::kInt16, 1, true);
inline const Format kInt16Stereo(44100, Format::kInt16, 2, true);
inline const Format kFloatMono(44100, Format::kFloat32, 1, true);
inline const Format kFloatStereo(44100, Format::kFloat32, 2, true);
inline const Format kSplitFloatStereo(44100, Format::kFloat32, 2, false);

/// The bytes of a stream, one run for each buffer that its format has.
struct Audio {
  explicit Audio(const Format& audioFormat, UInt32 frameCount = 0)
      : format(audioFormat), runs(format.NumberBuffers(), Bytes(size_t{frameCount} * format.bytesPerFrame)) {}

  UInt32 Frames() const { return static_cast<UInt32>(runs[0].size() / format.bytesPerFrame); }
  // Compares bytes alone; the formats are not looked at.
  bool operator==(const Audio& other) const { return runs == other.runs; }

  // Must stay declared before runs, whose initializer reads it.
  Format format;
  std::vector<Bytes> runs;
};

/// Points the list at some frames of the audio.
inline void Show(const Audio& audio, size_t firstFrame, size_t frames, AudioBufferList& list) {
  for (UInt32 i = 0; i < list.numberBuffers; ++i) {
    // bytesPerFrame counts the bytes in one buffer: frame 10 starts at byte 40 in interleaved
    // 16-bit stereo, and at byte 40 of both runs in split float stereo.
    const size_t start = firstFrame * audio.format.bytesPerFrame;
    list.buffers[i] = {audio.format.ChannelsPerBuffer(), static_cast<UInt32>(frames * audio.format.bytesPerFrame),
                       const_cast<UInt8*>(audio.runs[i].data() + start)};
  }
}

/// A converter that takes its input from a function of the test.
class Converter {
 public:
  using Input = std::function<OSStatus(UInt32& packets, AudioBufferList& data)>;

  Converter(const Format& source, const Format& destination) {
    EXPECT_EQ(AudioConverterNew(&source, &destination, &mRef), 0);
    mDestination = destination;
  }
  ~Converter() {
    if (mRef) AudioConverterDispose(mRef);
  }
  // A copy would dispose the same reference a second time.
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;

  operator AudioConverterRef() const { return mRef; }

  /// Appends what one call gives to the output.
  OSStatus Fill(Input& input, UInt32 frames, Audio& output) {
    BufferListStorage list(mDestination);
    // Made at the size asked for, since the call below changes frames to the number it delivered.
    Audio block(mDestination, frames);
    Show(block, 0, frames, list.List());
    const OSStatus status = AudioConverterFillComplexBuffer(mRef, &Ask, &input, &frames, &list.List(), nullptr);
    for (size_t i = 0; i < output.runs.size(); ++i) {
      EXPECT_EQ(list[i].dataByteSize, frames * mDestination.bytesPerFrame);
      // Takes only the bytes reported as written, so a short delivery adds no silence from the
      // rest of the block.
      output.runs[i].insert(output.runs[i].end(), block.runs[i].begin(), block.runs[i].begin() + list[i].dataByteSize);
    }
    return status;
  }

 private:
  static OSStatus Ask(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData, AudioStreamPacketDescription**,
                      void* input) {
    return (*static_cast<Input*>(input))(*ioPackets, *ioData);
  }

  AudioConverterRef mRef = nullptr;
  Format mDestination;
};

/// Delivers an audio from its start, in blocks of the size that the function gives.
class Reader {
 public:
  explicit Reader(
      const Audio& audio, std::function<UInt32(UInt32 wanted)> blockSize = [](UInt32 wanted) { return wanted; })
      : mAudio(audio), mBlockSize(std::move(blockSize)) {}

  OSStatus operator()(UInt32& packets, AudioBufferList& data) {
    // With 700 frames and 512 wanted at a time, the calls give 512, 188 and then 0, which tells
    // the converter that no more comes.
    packets = std::min(mBlockSize(packets), mAudio.Frames() - mPosition);
    Show(mAudio, mPosition, packets, data);
    mPosition += packets;
    return 0;
  }

 private:
  const Audio& mAudio;
  std::function<UInt32(UInt32)> mBlockSize;
  // Kept in the object, so the copy inside a Converter::Input moves on from one Fill to the next.
  UInt32 mPosition = 0;
};
