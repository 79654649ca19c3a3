/*
 * Damages one good file per format and checks that decoding each copy ends in a sound or a status,
 * with both outcomes common.
 */
#include "services/server/DecodedSound.h"

#include <gtest/gtest.h>

#include "support/AudioFiles.h"
#include "support/Damage.h"
#include "support/Files.h"

namespace {

/// The server decodes what applications send.
TEST(DecodedSound, DamagedFilesEndWithAStatus) {
  const TemporaryFolder folder;
  const auto format = LinearPCM(22050, 1, 16, kStreamFormat_SignedInteger | kStreamFormat_Packed);
  int decoded = 0, refused = 0;
  for (const OSType type : {kFileType_WAVE, kFileType_HVF}) {
    // Both formats are written to the same path, so the second round has to erase the first file.
    OpenFile file = OpenFile::Create(folder / "good", type, format, kNewFile_EraseExisting);
    file.WritePackets(0, 300, NoiseBytes(600));
    file.Close();
    const std::vector<UInt8> good = ReadWholeFile(folder / "good");
    EXPECT_EQ(DecodedSound::FromFile(good)->samples.size(), 300u);
    ForDamagedCopies(good, 2500, [&](ByteSpan bytes) {
      const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
        const auto sound = DecodedSound::FromFile(bytes);
        // The limit is 23,040,000 bytes, whatever length a damaged copy claims.
        EXPECT_LE(sound->ByteSize(), size_t{30 * 192000 * 4});
        return kNoError;
      });
      ++(status == kNoError ? decoded : refused);
    });
  }
  EXPECT_GT(decoded, 500);
  EXPECT_GT(refused, 500);
}

}  // namespace
