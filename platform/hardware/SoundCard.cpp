#include "platform/hardware/SoundCard.h"

#include <dlfcn.h>

#include <stdexcept>

#include "platform/hardware/DeviceSetup.h"

namespace {

/// The library's own lines of text would come with every failure.
void SayNothing(const char*, int, const char*, int, const char*, ...) {}

template <class Function>
void Find(void* library, const char* name, Function& function) {
  function = reinterpret_cast<Function>(dlsym(library, name));
  if (!function) throw std::runtime_error(std::string("the sound library has no ") + name);
}

}  // namespace

const AlsaCalls& AlsaCalls::Load() {
  static const AlsaCalls calls = [] {
    void* const library = dlopen("libasound.so.2", RTLD_NOW | RTLD_LOCAL);
    if (!library) throw std::runtime_error("the sound library libasound.so.2 is not installed");
    AlsaCalls found;
    Find(library, "snd_pcm_open", found.open);
    Find(library, "snd_pcm_close", found.close);
    Find(library, "snd_pcm_set_params", found.setParameters);
    Find(library, "snd_pcm_get_params", found.getParameters);
    Find(library, "snd_pcm_sw_params_malloc", found.makeSoftwareParameters);
    Find(library, "snd_pcm_sw_params_free", found.freeSoftwareParameters);
    Find(library, "snd_pcm_sw_params_current", found.getSoftwareParameters);
    Find(library, "snd_pcm_sw_params_set_start_threshold", found.setStartThreshold);
    Find(library, "snd_pcm_sw_params", found.setSoftwareParameters);
    Find(library, "snd_pcm_prepare", found.prepare);
    Find(library, "snd_pcm_start", found.start);
    Find(library, "snd_pcm_drop", found.drop);
    Find(library, "snd_pcm_avail", found.available);
    Find(library, "snd_pcm_readi", found.read);
    Find(library, "snd_pcm_writei", found.write);
    Find(library, "snd_strerror", found.describeError);
    decltype(&snd_lib_error_set_handler) setErrorHandler;
    Find(library, "snd_lib_error_set_handler", setErrorHandler);
    setErrorHandler(SayNothing);
    return found;
  }();
  return calls;
}

SoundCardStream::SoundCardStream(const AlsaCalls& alsa, const std::string& name, snd_pcm_stream_t direction,
                                 const AudioStreamBasicDescription* wanted, UInt32 frames)
    : mAlsa(alsa), mCycles(direction == SND_PCM_STREAM_PLAYBACK ? kOutputCycles : kInputCycles) {
  const int error = alsa.open(&mPCM, name.c_str(), direction, SND_PCM_NONBLOCK);
  if (error < 0) throw std::runtime_error(alsa.describeError(error));
  if (wanted && Accept(*wanted, true, frames)) return;
  for (const Float64 rate : {44100, 48000, 96000, 32000, 16000, 8000}) {
    for (const UInt32 channels : {2, 1}) {
      for (const bool isFloat : {true, false}) {
        if (!wanted && Accept(PCMStreamFormat(rate, channels, isFloat ? 32 : 16, isFloat), false, frames)) return;
      }
    }
  }
  alsa.close(mPCM);
  throw std::runtime_error("it does not take linear PCM");
}

bool SoundCardStream::Accept(const AudioStreamBasicDescription& format, bool resample, UInt32 frames) {
  const bool isFloat = format.formatFlags & kStreamFormat_Float;
  const auto rate = static_cast<unsigned>(format.sampleRate);
  const UInt64 microseconds = UInt64{mCycles} * frames * 1'000'000 / rate + 1;
  const int error =
      mAlsa.setParameters(mPCM, isFloat ? SND_PCM_FORMAT_FLOAT : SND_PCM_FORMAT_S16, SND_PCM_ACCESS_RW_INTERLEAVED,
                          format.channelsPerFrame, rate, resample, static_cast<unsigned>(microseconds));
  snd_pcm_uframes_t room = 0;
  snd_pcm_uframes_t period = 0;
  if (error < 0 || mAlsa.getParameters(mPCM, &room, &period) < 0) return false;
  StartWith(frames);
  mFormat = format;
  mFrames = frames;
  mRoom = static_cast<UInt32>(room);
  return true;
}

/// Sound servers that ran dry go on only with so many frames, which are the whole room if nobody says otherwise.
void SoundCardStream::StartWith(UInt32 frames) {
  snd_pcm_sw_params_t* parameters = nullptr;
  if (mAlsa.makeSoftwareParameters(&parameters) < 0) return;
  mAlsa.getSoftwareParameters(mPCM, parameters);
  mAlsa.setStartThreshold(mPCM, parameters, frames);
  mAlsa.setSoftwareParameters(mPCM, parameters);
  mAlsa.freeSoftwareParameters(parameters);
}
