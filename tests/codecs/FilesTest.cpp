#include <Quillon/Quillon.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "Media.h"

namespace {

/// All of a file as 16-bit samples, through the library alone.
Bytes ReadAsSamples(const std::string& path) {
  const QLURLRef url = QLURLCreateWithFilePath(path.c_str(), false);
  ExtAudioFileRef file = nullptr;
  const OSStatus opened = ExtAudioFileOpenURL(url, &file);
  QLRelease(url);
  EXPECT_EQ(opened, 0);
  if (opened != 0) return {};
  const AudioStreamBasicDescription samples = LinearPCM(44100, 2, 16, false, true);
  EXPECT_EQ(ExtAudioFileSetProperty(file, kExtFileProperty_ClientDataFormat, sizeof samples, &samples), 0);
  Bytes all;
  for (;;) {
    Bytes block(40'000);
    UInt32 frames = 10'000;
    AudioBufferList list{1, {{2, static_cast<UInt32>(block.size()), block.data()}}};
    EXPECT_EQ(ExtAudioFileRead(file, &frames, &list), 0);
    if (frames == 0) break;
    all.insert(all.end(), block.begin(), block.begin() + frames * 4);
  }
  EXPECT_EQ(ExtAudioFileDispose(file), 0);
  return all;
}

}  // namespace

TEST(CompressedFiles, SoundAsInOtherPrograms) {
  const TemporaryFolder folder;
  WriteTones(folder / "in.wav", 30000, 44100, 2);
  for (const char* encoding : {"adpcm_ms out.wav", "adpcm_ima_wav out.wav", "adpcm_ima_qt out.aiff"}) {
    SCOPED_TRACE(encoding);
    const std::string path = folder / std::string(encoding).substr(std::string(encoding).find(' ') + 1);
    RunTool("cd " + folder.Path().string() + "\nffmpeg -v error -y -i in.wav -c:a " + encoding +
            "\nffmpeg -v error -y -i " + path + " -f s16le expected.raw");
    const Bytes found = ReadAsSamples(path);
    const Bytes expected = ReadWholeFile(folder / "expected.raw");
    EXPECT_GT(expected.size(), 100'000);
    EXPECT_TRUE(found == expected) << found.size() << " " << expected.size();
  }
}
