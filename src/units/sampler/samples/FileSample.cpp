#include "units/sampler/samples/FileSample.h"

#include <limits.h>

#include <algorithm>
#include <map>

#include "Quillon/Quillon.h"
#include "file/extended/PropertyCalls.h"
#include "platform/threads/PerProcess.h"
#include "units/sampler/samples/FileSampleInfo.h"
#include "utility/HvQLCollections.h"

namespace {

constexpr UInt64 kMostFramesInMemory = 32768;
constexpr UInt32 kFramesOfStreamed = 20000;

/// What goes wrong with a file that could be opened has one status.
void Require(OSStatus status) {
  if (status != kNoError) Throw(-1);
}

template <class Value>
Value GetProperty(ExtAudioFileRef file, UInt32 property) {
  Value value{};
  UInt32 size = sizeof value;
  Require(ExtAudioFileGetProperty(file, property, &size, &value));
  return value;
}

/// The file samples that somebody holds, by their paths.
struct OpenSamples {
  std::mutex lock;
  std::map<std::string, const FileSample*> samples;

  /// With the lock. A sample that its last holder has just let go of is as good as none.
  Held<const FileSample> Find(const std::string& path) const {
    const auto found = samples.find(path);
    return found == samples.end() ? nullptr : Held<const FileSample>::Try(found->second);
  }
};

}  // namespace

Held<const Sample> FileSample::Open(QLURLRef url) {
  char path[PATH_MAX];
  if (!QLURLGetFileSystemPath(url, path, sizeof path)) Throw(kFileError_FileNotFound);
  auto& open = PerProcess<OpenSamples>();
  {
    const std::lock_guard lock(open.lock);
    if (const auto found = open.Find(path)) return found;
  }
  const Held<const FileSample> sample = new FileSample(url, path);
  const std::lock_guard lock(open.lock);
  if (const auto found = open.Find(path)) return found;  // another thread was faster
  open.samples[path] = sample.Get();
  return sample;
}

FileSample::~FileSample() {
  {
    auto& open = PerProcess<OpenSamples>();
    const std::lock_guard lock(open.lock);
    const auto found = open.samples.find(mPath);
    if (found != open.samples.end() && found->second == this) open.samples.erase(found);
  }
  ExtAudioFileDispose(mFile);
}

FileSample::FileSample(QLURLRef url, std::string path) : mPath(std::move(path)) {
  ThrowIfError(ExtAudioFileOpenURL(url, &mFile));
  try {
    mURL = QLRef::Retain(url);
    const auto audioFile = GetProperty<AudioFileID>(mFile, kExtFileProperty_AudioFile);
    ReadDescription(audioFile);
    ReadFormat(audioFile);
    ReadBeginning();
    mInfo = ReadSampleInfo(audioFile, mFrameCount);
    if (!IsStreamed()) ExtAudioFileDispose(std::exchange(mFile, nullptr));  // instruments have hundreds of samples
  } catch (...) {
    ExtAudioFileDispose(mFile);
    throw;
  }
}

void FileSample::ReadDescription(AudioFileID audioFile) {
  mName = QLRef::Adopt(QLURLCopyLastPathComponent(mURL));
  QLDictionaryRef found = nullptr;
  if (GetFileProperty(audioFile, kFileProperty_InfoDictionary, found) != kNoError) return;
  const HvQLDictionary info(found, true, false);
  QLStringRef text = nullptr;
  if (info.GetString("title", text)) mName = QLRef::Retain(text);
  if (info.GetString("copyright", text)) mCopyright = QLRef::Retain(text);
}

void FileSample::ReadFormat(AudioFileID audioFile) {
  UInt32 tracks = 1;
  if (GetFileProperty(audioFile, kFileProperty_AudioTrackCount, tracks) == kNoError && tracks > 1) {
    const UInt32 first = 0;
    Require(AudioFileSetProperty(audioFile, kFileProperty_UseAudioTrack, sizeof first, &first));
  }
  const auto format = GetProperty<AudioStreamBasicDescription>(mFile, kExtFileProperty_FileDataFormat);
  mFormat = {format.sampleRate, HvStreamBasicDescription::kFloat32, std::clamp(format.channelsPerFrame, 1u, 2u), true};
  Require(ExtAudioFileSetProperty(mFile, kExtFileProperty_ClientDataFormat, sizeof mFormat, &mFormat));
  mFrameCount = std::max<SInt64>(GetProperty<SInt64>(mFile, kExtFileProperty_NumberFrames), 0);
}

/// The file may hold less than it says.
void FileSample::ReadBeginning() {
  const auto wanted = mFrameCount > kMostFramesInMemory ? kFramesOfStreamed : static_cast<UInt32>(mFrameCount);
  mBeginning.resize((wanted + kSpareFrames) * Channels());
  const UInt32 found = ReadOn(wanted, mBeginning.data());
  if (found == 0) Throw(-1);
  if (found < wanted || wanted == mFrameCount) mFrameCount = found;
  mFrames = std::span(mBeginning).first(found * Channels());
}

UInt32 FileSample::Read(UInt64 first, UInt32 count, Float32* outFrames) const {
  const UInt32 inMemory = Sample::Read(first, count, outFrames);
  if (inMemory == count || !IsStreamed()) return inMemory;
  const std::lock_guard lock(mFileLock);
  if (ExtAudioFileSeek(mFile, static_cast<SInt64>(first + inMemory)) != kNoError) return inMemory;
  return inMemory + ReadOn(count - inMemory, outFrames + inMemory * Channels());
}

UInt32 FileSample::ReadOn(UInt32 count, Float32* outFrames) const {
  UInt32 found = 0;
  while (found < count) {
    UInt32 frames = count - found;
    AudioBufferList list = {1, {{Channels(), frames * mFormat.bytesPerFrame, outFrames + found * Channels()}}};
    if (ExtAudioFileRead(mFile, &frames, &list) != kNoError || frames == 0) break;
    found += frames;
  }
  return found;
}
