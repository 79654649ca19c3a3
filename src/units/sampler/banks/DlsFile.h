#pragma once

#include <map>

#include "units/sampler/banks/SoundBankFile.h"

/// A bank in DLS form.
class DlsFile final : public SoundBankFile {
 public:
  /// The bytes stay where they are as long as this object lives.
  explicit DlsFile(ByteSpan file);

  std::unique_ptr<DlsInstrument> ReadInstrument(const BankLocale& locale) override;
  std::unique_ptr<DlsWave> ReadWave(UInt32 waveID) override;

 private:
  void FindInstruments(const ByteReader& list);
  /// The list of its chunks, if the bank has that wave.
  std::optional<ByteReader> FindWave(UInt32 waveID) const;
  /// What the wave says of itself, or else the defaults.
  WaveSampleInfo FindWaveInfo(UInt32 waveID);

  std::map<BankLocale, ByteReader> mInstruments;
  ByteSpan mWaveOffsets;
  ByteSpan mWavePool;
  std::map<UInt32, WaveSampleInfo> mWaveInfos;  // of the waves that regions leave it to
};
