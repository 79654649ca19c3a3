#pragma once

#include <map>
#include <mutex>

#include "units/sampler/banks/MappedFile.h"
#include "units/sampler/banks/SoundBankFile.h"

/// An instrument bank in a file. Instruments and waves are made when they are first asked for, from any thread but a
/// render thread, and live as long as the bank: whoever plays them holds a shared pointer to it.
class DlsCollection {
 public:
  /// Throws a status for what is no bank. The file's extension tells its form.
  explicit DlsCollection(QLURLRef url);

  /// Null when the bank has none there; throws a status when it is damaged.
  const DlsInstrument* GetInstrument(UInt32 program, UInt32 bank);
  /// The same for the wave of a region. A wave can also be there and not be valid.
  const DlsWave* GetWave(UInt32 waveID);

 private:
  const MappedFile mFile;
  const std::unique_ptr<SoundBankFile> mReader;

  std::mutex mMutex;  // for all below, and the reader
  std::map<BankLocale, std::unique_ptr<DlsInstrument>> mInstruments;
  std::map<UInt32, std::unique_ptr<DlsWave>> mWaves;
  UInt64 mRoomForWaves;  // bytes
};
