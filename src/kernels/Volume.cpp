#include "kernels/Volume.h"

#include <cstring>

#include "utility/HvBufferList.h"

void Volume::ApplyInPlace(AudioBufferList& list, UInt32 frames) {
  MixLoop::Level end = level;
  for (const AudioBuffer& buffer : Buffers(list)) {
    const AudioBufferList only{1, {buffer}};
    bool isWritten = false;
    if (samples != HvStreamBasicDescription::kOther) {
      const MixLoop& loop = MixLoop::Get(samples, samples);
      if (buffer.numberChannels == 2) {
        end = level;
        loop.stereo(frames, only, only, end, isWritten);
      } else {
        for (UInt32 channel = 0; channel < buffer.numberChannels; ++channel) {
          end = level;
          bool isChannelWritten = false;
          loop.channel(frames, only, channel, only, channel, end, isChannelWritten);
          isWritten |= isChannelWritten;
        }
      }
    }
    if (!isWritten) std::memset(buffer.data, 0, buffer.dataByteSize);
  }
  level = end;
}
