#pragma once

#include <alsa/asoundlib.h>

#include <memory>
#include <string>

#include "Sonorix/SonorixBase.h"

/// The functions of the sound library that cards need. It is loaded when the first card is opened.
struct AlsaCalls {
  decltype(&snd_pcm_open) open;
  decltype(&snd_pcm_close) close;
  decltype(&snd_pcm_set_params) setParameters;
  decltype(&snd_pcm_get_params) getParameters;
  decltype(&snd_pcm_sw_params_malloc) makeSoftwareParameters;
  decltype(&snd_pcm_sw_params_free) freeSoftwareParameters;
  decltype(&snd_pcm_sw_params_current) getSoftwareParameters;
  decltype(&snd_pcm_sw_params_set_start_threshold) setStartThreshold;
  decltype(&snd_pcm_sw_params) setSoftwareParameters;
  decltype(&snd_pcm_prepare) prepare;
  decltype(&snd_pcm_start) start;
  decltype(&snd_pcm_drop) drop;
  decltype(&snd_pcm_avail) available;
  decltype(&snd_pcm_readi) read;
  decltype(&snd_pcm_writei) write;
  decltype(&snd_strerror) describeError;

  /// Throws std::runtime_error when there is no such library.
  static const AlsaCalls& Load();
};

/// One direction of a sound card. Sizes are in frames, and functions give ALSA's errors as numbers below 0.
class SoundCardStream {
 public:
  static constexpr UInt32 kUsualFrames = 512;  // of a cycle

  /// Takes the wanted format, or without one the best that the card has by itself, and is prepared for cycles of that
  /// length. Throws std::runtime_error.
  SoundCardStream(const AlsaCalls& alsa, const std::string& name, snd_pcm_stream_t direction,
                  const AudioStreamBasicDescription* wanted, UInt32 frames = kUsualFrames);
  ~SoundCardStream() { mAlsa.close(mPCM); }
  SoundCardStream(const SoundCardStream&) = delete;
  SoundCardStream& operator=(const SoundCardStream&) = delete;

  const AudioStreamBasicDescription& Format() const { return mFormat; }

  /// How many cycles there is room for, if the card can. Input comes in larger pieces.
  static constexpr UInt32 kOutputCycles = 3;
  static constexpr UInt32 kInputCycles = 8;
  /// Makes room for cycles of that length, while nothing plays, and tells how much: 0 after a failure.
  UInt32 SetCycle(UInt32 frames) { return frames == mFrames || Accept(mFormat, true, frames) ? mRoom : 0; }
  UInt32 Room() const { return mRoom; }

  int Prepare() { return mAlsa.prepare(mPCM); }
  int Start() { return mAlsa.start(mPCM); }
  void Stop() { mAlsa.drop(mPCM); }
  /// What can be written or read at once.
  SInt64 Available() { return mAlsa.available(mPCM); }
  SInt64 Write(const void* samples, UInt32 frames) { return mAlsa.write(mPCM, samples, frames); }
  SInt64 Read(void* samples, UInt32 frames) { return mAlsa.read(mPCM, samples, frames); }

 private:
  void StartWith(UInt32 frames);
  bool Accept(const AudioStreamBasicDescription& format, bool resample, UInt32 frames);

  const AlsaCalls& mAlsa;
  const UInt32 mCycles;
  snd_pcm_t* mPCM = nullptr;
  AudioStreamBasicDescription mFormat = {};
  UInt32 mFrames = 0;  // of a cycle
  UInt32 mRoom = 0;
};
