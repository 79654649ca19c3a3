#include "units/players/AudioFileMgr.h"

#include <algorithm>
#include <vector>

namespace {

/// Which of the file's channels each channel of the output plays; -1 for none. Both sides of stereo play a mono file.
std::vector<SInt32> ChannelMap(UInt32 fileChannels, UInt32 outputChannels) {
  std::vector<SInt32> map(outputChannels, -1);
  for (UInt32 i = 0; i < std::min(outputChannels, std::max(fileChannels, 2u)); ++i) {
    map[i] = fileChannels == 1 ? 0 : static_cast<SInt32>(i);
  }
  return map;
}

AFPAudioFileInfo WrapFile(AudioFileID file, const HvStreamBasicDescription& format,
                          const HvAudioChannelLayout& layout) {
  AFPAudioFileInfo info;
  ExtAudioFileRef extFile;
  if (ExtAudioFileWrapAudioFileID(file, false, &extFile) != kNoError) return info;
  info.extFile.reset(extFile);

  AudioStreamBasicDescription fileFormat;
  UInt32 size = sizeof fileFormat;
  if (ExtAudioFileGetProperty(extFile, kExtFileProperty_FileDataFormat, &size, &fileFormat) != kNoError ||
      ExtAudioFileSetProperty(extFile, kExtFileProperty_ClientDataFormat, sizeof(AudioStreamBasicDescription),
                              &format) != kNoError) {
    info.extFile.reset();
    return info;
  }
  info.sampleRate = fileFormat.sampleRate;

  AudioConverterRef converter = nullptr;
  size = sizeof converter;
  if (ExtAudioFileGetProperty(extFile, kExtFileProperty_AudioConverter, &size, &converter) != kNoError || !converter) {
    return info;
  }
  if (layout.NumberChannels() != 0) {
    AudioConverterSetProperty(converter, kConverterProperty_OutputChannelLayout, layout.Size(), &layout.Layout());
  } else if (fileFormat.channelsPerFrame <= 2 || format.channelsPerFrame != 2) {
    // In stereo the converter finds the front speakers of surround sound, whatever the file's order.
    const std::vector<SInt32> map = ChannelMap(fileFormat.channelsPerFrame, format.channelsPerFrame);
    AudioConverterSetProperty(converter, kConverterProperty_ChannelMap, static_cast<UInt32>(map.size() * sizeof map[0]),
                              map.data());
  }
  return info;
}

}  // namespace

AFPAudioFileInfo* AudioFileMgr::FindFile(AudioFileID file) {
  const auto found = mFiles.find(file);
  return found == mFiles.end() ? nullptr : &found->second;
}

void AudioFileMgr::SetFiles(std::span<const AudioFileID> files, AudioFileMgr former,
                            const HvStreamBasicDescription& format, const HvAudioChannelLayout& layout) {
  for (const AudioFileID file : files) {
    if (mFiles.contains(file)) continue;
    if (auto known = former.mFiles.extract(file)) {
      mFiles.insert(std::move(known));
    } else if (AFPAudioFileInfo info = WrapFile(file, format, layout); info.extFile) {
      mFiles.emplace(file, std::move(info));
    }
  }
}

void AudioFileMgr::RebuildConverters(const HvStreamBasicDescription& format, const HvAudioChannelLayout& layout) {
  for (auto& [file, info] : mFiles) info = WrapFile(file, format, layout);
}
