#include "units/sampler/samples/DLSBankManager.h"

#include <map>
#include <mutex>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioUnit.h"
#include "platform/threads/PerProcess.h"
#include "units/sampler/samples/SampleManager.h"
#include "utility/HvQLCollections.h"

namespace {

struct OpenBanks {
  std::mutex lock;
  std::map<std::string, std::weak_ptr<Bank>> banks;  // by their URLs
};

}  // namespace

std::shared_ptr<Bank> DLSBankManager::GetBank(QLURLRef url) {
  const QLRef file = SearchForResource(url);
  if (!file) Throw(kFileError_FileNotFound);
  const QLRef text = QLRef::Adopt(QLURLCopyAbsoluteString(file));

  auto& open = PerProcess<OpenBanks>();
  const std::lock_guard lock(open.lock);
  std::erase_if(open.banks, [](const auto& entry) { return entry.second.expired(); });
  std::weak_ptr<Bank>& known = open.banks[HvQLString::GetText(text, kQLEncoding_UTF8)];
  std::shared_ptr<Bank> bank = known.lock();
  if (!bank) known = bank = std::make_shared<Bank>(file);
  return bank;
}
