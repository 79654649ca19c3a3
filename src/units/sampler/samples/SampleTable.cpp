/*
 * Keeps an instrument's samples in one map by identifier and its banks in another by file name,
 * and carries both to and from preset dictionaries. Files are given a free identifier while bank
 * waves keep their own number, and because both share the one map the two can meet. A bank has to
 * be in mBanks before RestoreWaves can attach waves to it, so RestoreFiles must run first when a
 * preset is loaded.
 */
#include "units/sampler/samples/SampleTable.h"

#include <limits.h>

#include <algorithm>
#include <charconv>

#include "Quillon/Quillon.h"
#include "Sonorix/AUSampler.h"
#include "units/sampler/samples/DLSSample.h"
#include "units/sampler/samples/SampleManager.h"

namespace {

constexpr std::string_view kSampleKey = "Sample:", kBankKey = "Bank:";

std::string TextOf(QLStringRef string) { return HvQLString::GetText(string, kQLEncoding_UTF8); }
QLRef StringOf(const std::string& text) { return QLRef::Adopt(QLStringCreateWithUTF8(text.c_str())); }

/// As presets name a file: by its path.
std::string PathOf(QLURLRef url) {
  char path[PATH_MAX];
  if (QLURLGetFileSystemPath(url, path, sizeof path)) return path;
  return TextOf(QLRef::Adopt(QLURLCopyAbsoluteString(url)));
}

QLRef URLOf(QLStringRef path) {
  const std::string text = TextOf(path);
  // PathOf falls back to the whole URL for what has no file system path, and "://" tells such a
  // text from a plain path.
  if (text.find("://") != std::string::npos) return QLRef::Adopt(QLURLCreateWithString(path, nullptr));
  return QLRef::Adopt(QLURLCreateWithFilePath(text.c_str(), false));
}

template <class Body>
void ForEachKey(const HvQLDictionary& dictionary, Body&& body) {
  std::vector<const void*> keys(dictionary.Size());
  dictionary.GetKeys(keys.data());
  for (const void* key : keys) {
    if (const auto name = QLAs<QLStringRef>(key)) body(name, TextOf(name));
  }
}

}  // namespace

SampleTable::SampleTable() {
  const QLRef sine = URLOf(StringOf(SampleManager::kSineURL));
  mSamples[kSampler_DefaultSample].sample = SampleManager::GetSample(sine);
}

UInt32 SampleTable::AddFile(QLURLRef url) {
  const Held<const Sample> sample = SampleManager::GetSample(url);
  for (const auto& [id, entry] : mSamples) {
    // Compares with the URL of the loaded sample, not the one passed in, and passes over waves of
    // banks.
    if (!entry.bank && QLEqual(entry.sample->GetURL(), sample->GetURL())) return id;
  }
  // Counting starts at the size and goes up past what is taken: with 1, 3 and 4 in use it tries 3
  // and 4 and settles on 5.
  auto id = static_cast<UInt32>(mSamples.size());
  while (Has(id)) ++id;
  mSamples[id].sample = sample;
  return id;
}

void SampleTable::Remove(UInt32 id) {
  // The first test keeps erase from running for the default sample, which must stay.
  if (id == kSampler_DefaultSample || mSamples.erase(id) == 0) Throw(kUnitError_InvalidPropertyValue);
}

std::vector<UInt32> SampleTable::IDs() const {
  std::vector<UInt32> ids;
  for (const auto& [id, entry] : mSamples) ids.push_back(id);
  return ids;
}

Held<const Sample> SampleTable::Find(UInt32 id) const {
  const auto found = mSamples.find(id);
  return found == mSamples.end() ? nullptr : found->second.sample;
}

std::shared_ptr<Bank> SampleTable::AddBank(QLURLRef url) {
  std::shared_ptr<Bank> bank = DLSBankManager::GetBank(url);
  mBanks[TextOf(QLRef::Adopt(QLURLCopyLastPathComponent(bank->url)))] = bank;
  return bank;
}

bool SampleTable::AddWave(const std::shared_ptr<Bank>& bank, UInt32 waveID) {
  const auto found = mSamples.find(waveID);
  if (found != mSamples.end()) {
    if (found->second.bank != bank) Throw(-1);  // the number is taken
    return true;
  }
  const Held<const Sample> sample = DLSSample::Make(bank, waveID);
  // Tested before the entry is made, so a wave the bank lacks leaves no empty entry behind.
  if (sample) mSamples[waveID] = {sample, bank};
  return static_cast<bool>(sample);
}

void SampleTable::SaveFiles(HvQLDictionary& files) const {
  const auto add = [&](std::string_view key, size_t number, const std::string& path) {
    files.AddString((std::string(key) + std::to_string(number)).c_str(), StringOf(path));
  };
  for (const auto& [id, entry] : mSamples) {
    if (id != kSampler_DefaultSample && !entry.bank) add(kSampleKey, id, PathOf(entry.sample->GetURL()));
  }
  // The number only keeps the keys apart; RestoreFiles does not read it for banks.
  size_t number = 0;
  for (const auto& [name, bank] : mBanks) {
    add(kBankKey, number++, TextOf(QLRef::Adopt(QLURLCopyAbsoluteString(bank->url))));
  }
}

void SampleTable::SaveWaves(HvQLDictionary& waves) const {
  for (const auto& [name, bank] : mBanks) {
    HvQLArray ids;
    for (const auto& [id, entry] : mSamples) {
      if (entry.bank == bank) ids.AppendUInt32(id);
    }
    waves.AddArray(name.c_str(), ids.Get());
  }
}

void SampleTable::RestoreFiles(const HvQLDictionary& files) {
  ForEachKey(files, [&](QLStringRef key, const std::string& name) {
    QLStringRef path;
    if (!files.GetString(key, path)) return;
    if (name.starts_with(kBankKey)) {
      AddBank(URLOf(path));
    } else if (name.starts_with(kSampleKey)) {
      // Stays kSampler_Unset when no number follows the key or it does not fit 32 bits, and the
      // entry is then passed over. An identifier in use keeps its sample.
      UInt32 id = kSampler_Unset;
      std::from_chars(name.data() + kSampleKey.size(), name.data() + name.size(), id);
      if (id != kSampler_Unset && !Has(id)) mSamples[id].sample = SampleManager::GetSample(URLOf(path));
    }
  });
}

void SampleTable::RestoreWaves(const HvQLDictionary& waves) {
  ForEachKey(waves, [&](QLStringRef key, const std::string& name) {
    HvQLArray ids(nullptr, true, false);
    if (!waves.GetHvQLArray(key, ids)) return;
    const auto bank = mBanks.find(name);
    if (bank == mBanks.end()) Throw(kUnitError_InvalidPropertyValue);
    for (UInt32 i = 0; i < ids.Size(); ++i) {
      UInt32 id;
      // A wave that the bank lacks is passed over, but a number held by a file or another bank
      // makes AddWave throw.
      if (ids.GetUInt32(i, id)) AddWave(bank->second, id);
    }
  });
}
