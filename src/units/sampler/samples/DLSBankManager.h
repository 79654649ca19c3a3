#pragma once

#include <memory>
#include <string>

#include "platform/runtime/QLRef.h"
#include "units/sampler/banks/DlsCollection.h"

/// A bank with where it was found.
struct Bank {
  explicit Bank(const QLRef& file) : url(file), collection(file) {}

  const QLRef url;
  DlsCollection collection;
};

/// All units of the process share the banks that one of them holds. Not for renders.
struct DLSBankManager {
  /// Throws a status for a file that is missing or no bank.
  static std::shared_ptr<Bank> GetBank(QLURLRef url);
};
