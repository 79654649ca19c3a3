#pragma once

#include <optional>
#include <variant>

#include "AudioConverter/CBRConverter.h"

/// A loop that turns samples of one format into another, with the argument it needs.
struct PCMBlitter {
  struct Plain {
    void (*kernel)(const void* source, void* destination, UInt32 samples);
    void Run(const void* source, void* destination, UInt32 samples) const { kernel(source, destination, samples); }
  };
  struct Scaled {
    void (*kernel)(const void* source, void* destination, Float32 scale, UInt32 samples);
    Float32 scale;
    void Run(const void* source, void* destination, UInt32 samples) const {
      kernel(source, destination, scale, samples);
    }
  };
  struct Shifted {
    void (*kernel)(const void* source, void* destination, UInt32 samples, SInt32 argument);
    SInt32 argument;  // a shift or a number of bits, as the kernel wants it
    void Run(const void* source, void* destination, UInt32 samples) const {
      kernel(source, destination, samples, argument);
    }
  };

  using Loop = std::variant<Plain, Scaled, Shifted>;

  Loop loop;
  HvStreamBasicDescription destination;  // what comes out: the goal, or a format nearer to it
};

/// Whether the description is linear PCM that converters can read and write, and its frames hold all their channels.
bool IsSampleFormatKnown(const HvStreamBasicDescription& format);

/// Whether samples of one format are samples of the other, whatever their rate, channels and interleaving.
bool HaveSameSampleFormat(const HvStreamBasicDescription& left, const HvStreamBasicDescription& right);

/// The next conversion on the way to the goal's sample format. Rate, channels and interleaving stay the source's.
/// Nothing when there is no way.
std::optional<PCMBlitter> PCMBlitter_CreateBlitter(const HvStreamBasicDescription& source,
                                                   const HvStreamBasicDescription& goal);

/// The step that runs such a loop.
class PCMConverter : public CBRConverter {
 public:
  PCMConverter(const StreamDescPair& formats, const PCMBlitter::Loop& loop) : CBRConverter(formats), mLoop(loop) {}

  const char* ConverterName() const override;

 private:
  void ConvertBufferList(UInt32 frames, const AudioBufferList& input, const AudioBufferList& output) override;

  PCMBlitter::Loop mLoop;
};
