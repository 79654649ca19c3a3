#include "server/sounds/DecodedSound.h"

#include <gtest/gtest.h>

#include "support/AudioFiles.h"
#include "support/Damage.h"
#include "support/Files.h"
#include "support/Sine.h"

namespace {

/// The server decodes what applications send.
TEST(DecodedSound, DamagedFilesEndWithAStatus) {
  const TemporaryFolder folder;
  const auto format = LinearPCM(22050, 1, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed);
  int decoded = 0, refused = 0;
  for (const OSType type : {kFileType_WAVE, kFileType_HVF}) {
    OpenFile file = OpenFile::Create(folder / "good", type, format, kNewFile_EraseExisting);
    file.WritePackets(0, 300, NoiseBytes(600));
    file.Close();
    const std::vector<UInt8> good = ReadWholeFile(folder / "good");
    EXPECT_EQ(DecodedSound::FromFile(good, 22050)->samples.size(), 300u);
    ForDamagedCopies(good, 2500, [&](ByteSpan bytes) {
      const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
        const auto sound = DecodedSound::FromFile(bytes, 22050);
        EXPECT_LE(sound->ByteSize(), size_t{30 * 192000 * 4});
        return kNoError;
      });
      ++(status == kNoError ? decoded : refused);
    });
  }
  EXPECT_GT(decoded, 500);
  EXPECT_GT(refused, 500);
}

/// What is sampled slowly must not ring in the range that it does not have.
TEST(DecodedSound, IsCleanAtTheSampleRateOfTheDevice) {
  constexpr double kFrequency = 3000;
  const TemporaryFolder folder;
  const auto format = LinearPCM(8000, 1, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed);
  std::vector<UInt8> bytes;
  for (const double sample : Sine(8000, kFrequency / 8000, 20000)) {
    const auto value = static_cast<UInt16>(static_cast<SInt16>(std::lround(sample)));
    bytes.insert(bytes.end(), {static_cast<UInt8>(value), static_cast<UInt8>(value >> 8)});
  }
  OpenFile file = OpenFile::Create(folder / "slow.wav", kFileType_WAVE, format);
  file.WritePackets(0, 8000, bytes);
  file.Close();
  const auto sound = DecodedSound::FromFile(ReadWholeFile(folder / "slow.wav"), 44100);
  ASSERT_EQ(sound->samples.size(), 44100u);
  const std::vector<double> middle(sound->samples.begin() + 2000, sound->samples.end() - 2000);
  EXPECT_GT(SignalToNoise(middle, kFrequency / 44100), 70);
}

}  // namespace
