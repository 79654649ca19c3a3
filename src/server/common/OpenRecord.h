#pragma once

#include <memory>
#include <utility>

#include "utility/HvMutex.h"
#include "utility/ipc/MIGSubsystem.h"

/// A client's record that is open for one request: nobody else can work on it meanwhile. When somebody does already,
/// the request is answered from another thread, so that other clients need not wait.
template <class Record>
class OpenRecord {
 public:
  OpenRecord(const MessageSender& sender, std::shared_ptr<Record> record) : mRecord(std::move(record)) {
    Lock(sender.mayWait);
  }
  ~OpenRecord() { Unlock(); }
  OpenRecord(const OpenRecord&) = delete;
  OpenRecord& operator=(const OpenRecord&) = delete;

  Record* operator->() const { return mRecord.get(); }
  Record& operator*() const { return *mRecord; }

  /// Lets others work on it for a while, or for good.
  void Unlock() {
    if (std::exchange(mTookLock, false)) mRecord->GetMutex().Unlock();
  }
  void Lock(bool mayWait = true) {
    if (mayWait) {
      if (mRecord->GetMutex().Lock()) mTookLock = true;
    } else if (!mRecord->GetMutex().Try(mTookLock)) {
      Throw(kMIG_TakesTime);
    }
  }

 private:
  const std::shared_ptr<Record> mRecord;
  bool mTookLock = false;
};
