#pragma once

#include <type_traits>
#include <utility>

#include "utility/HvStreamBasicDescription.h"

/// One channel of a buffer list: its first sample and the words from one sample to the next.
template <class Word>
struct BufferChannel {
  BufferChannel(Word* first, size_t wordsApart) : data(first), stride(wordsApart) {}
  BufferChannel(const AudioBufferList& list, const HvStreamBasicDescription& format, UInt32 index) {
    const bool interleaved = format.IsInterleaved();
    data = static_cast<Word*>(list.buffers[interleaved ? 0 : index].data) + (interleaved ? index : 0);
    stride = interleaved ? format.channelsPerFrame : 1;
  }
  /// Of a list whose buffers tell how many channels they have.
  BufferChannel(const AudioBufferList& list, UInt32 index) {
    const bool interleaved = list.buffers[0].numberChannels > 1;
    data = static_cast<Word*>(list.buffers[interleaved ? 0 : index].data) + (interleaved ? index : 0);
    stride = interleaved ? list.buffers[0].numberChannels : 1;
  }

  Word* data;
  size_t stride;
};

template <size_t kStride>
using Stride = std::integral_constant<size_t, kStride>;

/// Runs the body with the stride as a constant where that makes a faster loop.
template <class Body>
void WithStride(size_t stride, Body&& body) {
  if (stride == 1) return body(Stride<1>{});
  if (stride == 2) return body(Stride<2>{});
  body(stride);
}

template <class Word>
void CopyChannel(UInt32 frames, const BufferChannel<Word>& from, const BufferChannel<Word>& to) {
  WithStride(from.stride, [&](auto fromStride) {
    WithStride(to.stride, [&](auto toStride) {
      const Word* __restrict source = from.data;
      Word* __restrict destination = to.data;
      for (size_t i = 0; i < frames; ++i) destination[i * toStride] = source[i * fromStride];
    });
  });
}

template <class Word>
void FillChannel(UInt32 frames, const BufferChannel<Word>& to, Word value) {
  WithStride(to.stride, [&](auto stride) {
    for (size_t i = 0; i < frames; ++i) to.data[i * stride] = value;
  });
}

/// Two channels of one stride into interleaved stereo: what one pass can write without gaps.
template <class Word>
void InterleaveStereo(UInt32 frames, const BufferChannel<Word>& left, const BufferChannel<Word>& right,
                      Word* __restrict to) {
  WithStride(left.stride, [&](auto stride) {
    const Word* __restrict leftSource = left.data;
    const Word* __restrict rightSource = right.data;
    for (size_t i = 0; i < frames; ++i) {
      to[2 * i] = leftSource[i * stride];
      to[2 * i + 1] = rightSource[i * stride];
    }
  });
}
