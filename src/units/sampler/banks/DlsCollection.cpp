#include "units/sampler/banks/DlsCollection.h"

#include <strings.h>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioFile.h"
#include "Sonorix/AudioUnit.h"
#include "platform/runtime/QLRef.h"
#include "units/sampler/banks/DlsFile.h"
#include "units/sampler/banks/SFCollection.h"

namespace {

// Samples of 8 bits take four times their room in memory, and some banks cut several waves out of the same samples. In
// a damaged one thousands may share them all.
constexpr UInt64 kMostBytesAByteMakes = 8, kRoomInAnyBank = 64 << 20;

bool IsSoundFont(QLURLRef url) {
  const QLRef extension = QLRef::Adopt(QLURLCopyPathExtension(url));
  if (!extension) Throw(kUnitError_InvalidFile);
  char text[8];  // longer ones are of other files
  return QLStringGetCString(extension, text, sizeof text, kQLEncoding_UTF8) &&
         (strcasecmp(text, "sf2") == 0 || strcasecmp(text, "sf") == 0);
}

std::unique_ptr<SoundBankFile> OpenBank(QLURLRef url, ByteSpan file) {
  if (IsSoundFont(url)) return std::make_unique<SFCollection>(file);
  return std::make_unique<DlsFile>(file);
}

/// What is kept under the key, or else what the reader makes now.
template <class Key, class Value, class Read>
const Value* FindOrRead(std::map<Key, std::unique_ptr<Value>>& kept, const Key& key, Read&& read) {
  const auto found = kept.find(key);
  if (found != kept.end()) return found->second.get();
  std::unique_ptr<Value> value = read();
  return value ? kept.emplace(key, std::move(value)).first->second.get() : nullptr;
}

}  // namespace

DlsCollection::DlsCollection(QLURLRef url)
    : mFile(url),
      mReader(OpenBank(url, mFile.Bytes())),
      mRoomForWaves(kMostBytesAByteMakes * mFile.Bytes().size() + kRoomInAnyBank) {}

const DlsInstrument* DlsCollection::GetInstrument(UInt32 program, UInt32 bank) {
  const std::lock_guard lock(mMutex);
  const BankLocale locale{bank, program};
  return FindOrRead(mInstruments, locale, [&] { return mReader->ReadInstrument(locale); });
}

const DlsWave* DlsCollection::GetWave(UInt32 waveID) {
  const std::lock_guard lock(mMutex);
  return FindOrRead(mWaves, waveID, [&] {
    auto wave = mReader->ReadWave(waveID);
    const UInt64 size = wave ? wave->samples.size() * sizeof(Float32) : 0;
    if (size > mRoomForWaves) Throw(kUnitError_InvalidFile);
    mRoomForWaves -= size;
    return wave;
  });
}
