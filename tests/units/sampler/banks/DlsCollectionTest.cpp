/*
 * Opens banks from disk through DlsCollection and checks lookups, refusals, a limit on memory and
 * sharing between threads. Open turns a path into a URL and returns the collection, and
 * StatusOfOpening makes a comparable value of the status that opening throws. Several tests need
 * the SoundFonts installed under /usr/share/sounds/sf2; files that tests make themselves go into a
 * temporary folder.
 */
#include "units/sampler/banks/DlsCollection.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <thread>

#include "BankFiles.h"
#include "Quillon/Quillon.h"
#include "Sonorix/AudioFile.h"
#include "Sonorix/AudioUnit.h"
#include "platform/runtime/QLRef.h"
#include "support/Files.h"

namespace {

std::unique_ptr<DlsCollection> Open(const std::string& path) {
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(path.c_str(), false));
  return std::make_unique<DlsCollection>(url);
}

OSStatus StatusOfOpening(const std::string& path) {
  // The comma drops the opened collection and yields kNoError, so another status can come from an
  // exception alone.
  return CatchStatus(kMemoryFullError, -1, [&] { return Open(path), OSStatus{kNoError}; });
}

class RealBank : public testing::TestWithParam<const char*> {};

TEST_P(RealBank, HasAllGeneralInstrumentsWithTheirWaves) {
  const auto bank = Open(std::string("/usr/share/sounds/sf2/") + GetParam());
  for (UInt32 program = 0; program < 128; ++program) {
    const DlsInstrument* instrument = bank->GetInstrument(program, 0x7900);
    ASSERT_TRUE(instrument) << program;
    // Asking again must give the same pointer: an instrument is kept once it was read, not built
    // anew.
    EXPECT_EQ(instrument, bank->GetInstrument(program, 0x7900));
    std::set<int> keys;
    for (const DlsRegion& region : instrument->regions) {
      // The set collects the keys that at least one region covers, since regions may overlap. Just
      // key 48 is required below, as a program need not fill the keyboard.
      for (int key = region.keyLow; key <= region.keyHigh; ++key) keys.insert(key);
      const DlsWave* wave = bank->GetWave(region.waveID);
      ASSERT_TRUE(wave && wave->IsValid()) << instrument->name;
      EXPECT_GT(wave->frames, 0u);
      EXPECT_LE(region.sampleInfo.loopStart + region.sampleInfo.loopLength, wave->frames) << instrument->name;
    }
    EXPECT_TRUE(keys.contains(48)) << instrument->name;
  }
  EXPECT_TRUE(bank->GetInstrument(0, 0x7800));
  EXPECT_FALSE(bank->GetInstrument(128, 0x7900));
}

// Test names may not contain a dot, so the first three characters of the file name serve: "Tim"
// and "Flu".
INSTANTIATE_TEST_SUITE_P(DlsCollection, RealBank, testing::Values("TimGM6mb.sf2", "FluidR3_GM.sf2"),
                         [](const auto& info) { return std::string(info.param, 3); });

TEST(DlsCollection, ExtensionTellsTheForm) {
  const TemporaryFolder folder;
  const auto soundFont = ReadWholeFile("/usr/share/sounds/sf2/TimGM6mb.sf2");
  const struct {
    const char* name;
    OSStatus status;
  } cases[] = {{"bank.SF2", kNoError},
               {"bank.sf", kNoError},
               {"bank.sf3", kUnitError_InvalidFile},
               {"bank.dls", kUnitError_InvalidFile},
               {"bank", kUnitError_InvalidFile}};
  for (const auto& [name, status] : cases) {
    // The content is the same SoundFont each time, so the name alone decides, and upper case
    // counts like lower case.
    WriteWholeFile(folder / name, soundFont);
    EXPECT_EQ(StatusOfOpening(folder / name), status) << name;
  }
  EXPECT_EQ(StatusOfOpening(folder / "missing.sf2"), kFileError_FileNotFound);
  WriteWholeFile(folder / "empty.sf2", {});
  EXPECT_EQ(StatusOfOpening(folder / "empty.sf2"), kEndOfDataError);
}

TEST(DlsCollection, DoesNotFillTheMemoryFromASmallFile) {
  constexpr UInt32 kWaves = 100;
  const Bytes wave = List(
      "wave", {Chunk("fmt ", Join({Words({1, 1}), Longs({44100, 0}), Words({0, 8})})), Chunk("data", Bytes(1 << 20))});
  // The zeros behind the header are 100 offsets that all lead to the one wave of 1 MiB. As 32-bit
  // floats each copy takes 4 MiB, so reading all would need 400 MiB for a file of about 1 MiB.
  const Bytes sameOffsets = Join({Longs({8, kWaves}), Bytes(kWaves * sizeof(UInt32))});
  const TemporaryFolder folder;
  WriteWholeFile(folder / "bank.dls",
                 Form("DLS ", {List("lins", {}), Chunk("ptbl", sameOffsets), List("wvpl", {wave})}));
  const auto bank = Open(folder / "bank.dls");
  // One wave must be readable, which shows that the exception below comes from the sum and not
  // from the size of this wave.
  ASSERT_TRUE(bank->GetWave(0));
  EXPECT_EQ(bank->GetWave(0)->frames, 1u << 20);
  const auto readAll = [&] {
    for (UInt32 i = 0; i < kWaves; ++i) bank->GetWave(i);
  };
  EXPECT_THROW(readAll(), OSStatus);
}

TEST(DlsCollectionThreads, UnitsShareInstrumentsAndWaves) {
  const auto bank = Open("/usr/share/sounds/sf2/TimGM6mb.sf2");
  const DlsWave* waves[4] = {};
  std::vector<std::thread> threads;
  for (const DlsWave*& wave : waves) {
    // The loop variable is a reference, so the thread writes to its own element of the array even
    // after the loop has moved on. The elements are read after the joins.
    threads.emplace_back([&] { wave = bank->GetWave(bank->GetInstrument(0, 0x7900)->regions.at(0).waveID); });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_TRUE(waves[0]);
  // Equal pointers mean that all threads got one shared wave; the check before rules out four
  // nulls.
  EXPECT_EQ(std::ranges::count(waves, waves[0]), 4);
}

}  // namespace
