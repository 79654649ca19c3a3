#pragma once

#include <map>
#include <string>
#include <vector>

#include "units/sampler/samples/DLSBankManager.h"
#include "units/sampler/samples/Sample.h"
#include "utility/HvQLCollections.h"

/// The samples of an instrument by the identifiers that its zones use. Those of banks have the numbers that they have
/// there. Not for renders. What cannot be done throws a status and changes nothing.
class SampleTable {
 public:
  /// With the default sample.
  SampleTable();

  /// The sample's identifier, also when it is there already.
  UInt32 AddFile(QLURLRef url);
  void Remove(UInt32 id);
  bool Has(UInt32 id) const { return mSamples.contains(id); }
  std::vector<UInt32> IDs() const;
  /// Null when there is none.
  Held<const Sample> Find(UInt32 id) const;

  std::shared_ptr<Bank> AddBank(QLURLRef url);
  /// False when the bank has no such wave.
  bool AddWave(const std::shared_ptr<Bank>& bank, UInt32 waveID);

  // Presets name the files in one dictionary and the waves of each bank in another one, by the bank's file name.

  void SaveFiles(HvQLDictionary& files) const;
  void SaveWaves(HvQLDictionary& waves) const;
  void RestoreFiles(const HvQLDictionary& files);
  void RestoreWaves(const HvQLDictionary& waves);

 private:
  struct Entry {
    Held<const Sample> sample;
    std::shared_ptr<Bank> bank;  // null for a file of its own
  };
  std::map<UInt32, Entry> mSamples;
  std::map<std::string, std::shared_ptr<Bank>> mBanks;  // by their file names
};
