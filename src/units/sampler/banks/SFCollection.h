#pragma once

#include <map>
#include <optional>
#include <vector>

#include "units/sampler/banks/SFGenerators.h"
#include "units/sampler/banks/SoundBankFile.h"

/// Records of one size in a row.
struct SFTable {
  size_t Count() const { return bytes.size() / recordSize; }
  ByteReader operator[](size_t index) const;

  size_t recordSize;
  ByteSpan bytes = {};
};

struct SFSampleHeader {
  std::string name;
  SInt64 start;  // all four in samples from the start of the bank's sample data
  SInt64 end;
  SInt64 loopStart;
  SInt64 loopEnd;
  UInt32 sampleRate;
  UInt8 recordedKey;
  SInt8 pitchCorrection;  // cents
  bool isInROM;           // of a sound card: the bank does not have it
};

/// A bank in SoundFont 2 form. Its waves are numbered like its sample headers. After them come the waves of zones that
/// play a sample between points of their own, in the order in which the presets reach them: saved presets name waves
/// by number.
class SFCollection final : public SoundBankFile {
 public:
  /// The bytes stay where they are as long as this object lives.
  explicit SFCollection(ByteSpan file);

  std::unique_ptr<DlsInstrument> ReadInstrument(const BankLocale& locale) override;
  std::unique_ptr<DlsWave> ReadWave(UInt32 waveID) override;

 private:
  struct Range {
    size_t first;
    size_t count;
  };
  class Effort;
  class RegionBuilder;

  void ReadHydra(const ByteReader& list);
  void IndexPresets();
  std::unique_ptr<DlsInstrument> ReadPreset(size_t preset);
  SFSampleHeader ReadSampleHeader(UInt32 index) const;
  UInt32 SampleHeaders() const;

  /// What a record owns in the next table: all from its own index to that of its successor.
  static Range RangeOf(const SFTable& table, size_t index, size_t fieldOffset, const SFTable& owned);
  /// Calls visit(instrument, generators of the preset's zone).
  template <class Visitor>
  void ForEachInstrument(size_t preset, Effort& effort, Visitor&& visit) const;
  /// Calls visit(zone, generator, value) for each generator and finish(zone, is it the one for all others) after each
  /// zone.
  template <class Visitor, class Finisher>
  void ForEachZone(UInt16 instrument, Effort& effort, Visitor&& visit, Finisher&& finish) const;

  SFTable mPresets{38};
  SFTable mPresetBags{4};
  SFTable mPresetGenerators{4};
  SFTable mInstruments{22};
  SFTable mInstrumentBags{4};
  SFTable mInstrumentGenerators{4};
  SFTable mSampleHeaders{46};
  ByteSpan mSampleData;

  std::map<BankLocale, size_t> mPresetAt;
  std::vector<UInt32> mFirstOwnWave;                   // of each preset
  std::map<UInt32, SFSampleHeader> mOwnSampleHeaders;  // of the zones in presets that were read
};
