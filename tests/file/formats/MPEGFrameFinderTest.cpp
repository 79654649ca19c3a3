#include "file/formats/MPEGFrameFinder.h"

#include <gtest/gtest.h>

#include <sstream>

#include "support/Damage.h"
#include "support/Files.h"

namespace {

using Bytes = std::vector<UInt8>;

std::vector<SInt64> FramePositions(ByteSpan bytes, SInt64 size) {
  Buffer_DataSource source(bytes);
  FrameWindow stream(source, size);
  MPEGFrameFinder finder(stream);
  const MPEGFrame first = finder.FindFirstFrame(0);
  std::vector<SInt64> positions;
  for (SInt64 next = first.position;;) {
    const auto frame = finder.FindNextFrame(first, next, static_cast<SInt64>(positions.size()));
    if (!frame) return positions;
    positions.push_back(frame->position);
    next = frame->End();
  }
}

Bytes MakeStream(const TemporaryFolder& folder, const std::string& options) {
  RunTool("sox -n -r 44100 -c 2 " + folder / "a.wav" + " synth 4 pinknoise vol 0.5 && lame --quiet " + options + " " +
          folder / "a.wav" + " " + folder / "a.mp3");
  return ReadWholeFile(folder / "a.mp3");
}

TEST(MPEGFrameFinder, FindsTheFramesThatAnotherReaderFinds) {
  const TemporaryFolder folder;
  for (const char* options : {"-V 3 --add-id3v2 --tt Title", "-b 128", "-t -V 9 --resample 22.05"}) {
    SCOPED_TRACE(options);
    const Bytes stream = MakeStream(folder, options);
    std::vector<SInt64> found = FramePositions(stream, stream.size());
    std::istringstream expected(
        RunTool("ffprobe -v error -show_entries packet=pos -of csv=p=0 " + folder / "a.mp3" + " | tr -d ,"));
    const std::vector<SInt64> positions(std::istream_iterator<SInt64>(expected), {});
    ASSERT_GT(positions.size(), 70u);
    // The other reader leaves out a frame that holds only the encoder's header.
    if (found.size() == positions.size() + 1) found.erase(found.begin());
    EXPECT_EQ(found, positions);
    // The size may not be known.
    EXPECT_EQ(FramePositions(stream, DataSource::kUnknownSize).back(), positions.back());
  }
}

TEST(MPEGFrameFinder, PassesOverJunkAndForeignFrames) {
  const TemporaryFolder folder;
  const Bytes stream = MakeStream(folder, "-t -b 128");
  const std::vector<SInt64> whole = FramePositions(stream, stream.size());

  Bytes damaged = stream;
  const Bytes junk = {0xFF, 0xF3, 0x40, 0xC4, 0, 0xFF, 1, 2, 3, 4};  // starts like a frame of another version
  damaged.insert(damaged.begin() + static_cast<std::ptrdiff_t>(whole[20]), junk.begin(), junk.end());
  damaged.resize(damaged.size() - 1);
  const std::vector<SInt64> found = FramePositions(damaged, damaged.size());
  ASSERT_EQ(found.size(), whole.size() - 1);  // without the last, which is cut
  EXPECT_EQ(found[19], whole[19]);
  EXPECT_EQ(found[20], whole[20] + junk.size());

  // Junk at the start that looks like a frame of one channel.
  Bytes cut(417);
  StoreBig<UInt32>(cut.data(), 0xFFFB90C4);
  cut.insert(cut.end(), stream.begin(), stream.end());
  EXPECT_EQ(FramePositions(cut, cut.size())[0], 417);
}

TEST(MPEGFrameFinder, RefusesOtherDataQuickly) {
  Bytes noise(1 << 20);
  std::mt19937 random(1);
  for (UInt8& byte : noise) byte = static_cast<UInt8>(random());
  EXPECT_THROW(FramePositions(noise, noise.size()), OSStatus);
  EXPECT_THROW(FramePositions({}, 0), OSStatus);
  EXPECT_THROW(FramePositions(Bytes(100), DataSource::kUnknownSize), OSStatus);

  const TemporaryFolder folder;
  ForDamagedCopies(ByteSpan(MakeStream(folder, "-b 64")).first(5000), 3000, [](ByteSpan bytes) {
    try {
      const std::vector<SInt64> found = FramePositions(bytes, bytes.size());
      ASSERT_TRUE(std::is_sorted(found.begin(), found.end()));
    } catch (OSStatus) {
    }
  });
}

}  // namespace
