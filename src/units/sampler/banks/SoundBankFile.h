#pragma once

#include <compare>
#include <memory>

#include "units/sampler/banks/DlsWave.h"

/// Where an instrument stands in its bank file. The bank number is that of the sampler: the two controller values
/// that choose it, with melodic banks from 0x7900 on and percussion at 0x7800.
struct BankLocale {
  UInt32 bank;
  UInt32 program;
  auto operator<=>(const BankLocale&) const = default;
};

constexpr UInt32 kMelodicBank = 0x7900;
constexpr UInt32 kPercussionBank = 0x7800;
constexpr UInt32 kProgramsOfABank = 128;

/// Reads one kind of bank, piece by piece as it is asked. One thread at a time.
class SoundBankFile {
 public:
  virtual ~SoundBankFile() = default;
  /// Null when the bank has none there.
  virtual std::unique_ptr<DlsInstrument> ReadInstrument(const BankLocale& locale) = 0;
  virtual std::unique_ptr<DlsWave> ReadWave(UInt32 waveID) = 0;
};
