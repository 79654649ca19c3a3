#include "server/sounds/DecodedSound.h"

#include <algorithm>

#include "Sonorix/ExtAudioFile.h"
#include "platform/Saturate.h"
#include "services/SoundFile.h"

namespace {

constexpr Float64 kHighestSampleRate = 192000;

class Reader {
 public:
  explicit Reader(const SoundFile& file) { ThrowIfError(ExtAudioFileWrapAudioFileID(file, false, &mFile)); }
  ~Reader() { ExtAudioFileDispose(mFile); }
  Reader(const Reader&) = delete;
  Reader& operator=(const Reader&) = delete;

  HvStreamBasicDescription ChooseFormat(Float64 sampleRate) const {
    HvStreamBasicDescription format;
    UInt32 size = sizeof format;
    ThrowIfError(ExtAudioFileGetProperty(mFile, kExtFileProperty_FileDataFormat, &size, &format));
    if (!(format.sampleRate > 0) || format.channelsPerFrame == 0) Throw(kFileError_UnsupportedDataFormat);
    const Float64 rate = std::min(sampleRate > 0 ? sampleRate : format.sampleRate, kHighestSampleRate);
    format = {rate, HvStreamBasicDescription::kInt16, std::min(format.channelsPerFrame, 2u), true};
    ThrowIfError(ExtAudioFileSetProperty(mFile, kExtFileProperty_ClientDataFormat, sizeof format, &format));
    return format;
  }

  /// Returns how many there were, none at the end.
  UInt32 Read(SInt16* samples, UInt32 frames, UInt32 channels) const {
    AudioBufferList list = {1, {{channels, frames * channels * UInt32{sizeof(SInt16)}, samples}}};
    ThrowIfError(ExtAudioFileRead(mFile, &frames, &list));
    return frames;
  }

 private:
  ExtAudioFileRef mFile = nullptr;
};

}  // namespace

std::shared_ptr<const DecodedSound> DecodedSound::FromFile(ByteSpan bytes, Float64 sampleRate) {
  constexpr UInt32 kFramesAtOnce = 16384;
  const SoundFile file(bytes);
  const Reader reader(file);
  auto sound = std::make_shared<DecodedSound>();
  sound->format = reader.ChooseFormat(sampleRate);
  const UInt32 channels = sound->format.channelsPerFrame;
  // The file may hold more than it says.
  const auto mostFrames = SaturateTo<UInt32>(sound->format.sampleRate * kLongestSystemSound);
  UInt32 frames = 0, read = 1;
  while (read != 0 && frames < mostFrames) {
    const UInt32 wanted = std::min(kFramesAtOnce, mostFrames - frames);
    sound->samples.resize(size_t{frames + wanted} * channels);
    read = reader.Read(&sound->samples[size_t{frames} * channels], wanted, channels);
    frames += read;
  }
  sound->samples.resize(size_t{frames} * channels);
  sound->samples.shrink_to_fit();
  return sound;
}
