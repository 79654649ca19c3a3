#pragma once

#include "units/sampler/samples/DLSBankManager.h"
#include "units/sampler/samples/Sample.h"

/// A wave of a bank, which it keeps.
class DLSSample final : public Sample {
 public:
  /// Null for a wave that is missing or empty. Throws a status for a damaged one.
  static Held<const Sample> Make(const std::shared_ptr<Bank>& bank, UInt32 waveID);

 private:
  DLSSample(const std::shared_ptr<Bank>& bank, const DlsWave& wave);

  const std::shared_ptr<Bank> mBank;
};
