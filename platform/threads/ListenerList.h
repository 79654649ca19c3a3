#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

/// The calls of one listener. Once it is removed none begins, and whoever removed it can wait for those in progress.
class ListenerCalls {
 public:
  /// Lives on the stack of the thread that makes the call.
  class Call {
   public:
    explicit Call(ListenerCalls& calls)
        : mCalls(calls), mOuter(std::exchange(sInnermost, this)), mMayBegin(!(calls.mState.fetch_add(1) & kRemoved)) {}
    ~Call() {
      sInnermost = mOuter;
      mCalls.mState.fetch_sub(1);
    }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    bool MayBegin() const { return mMayBegin; }

   private:
    friend class ListenerCalls;

    ListenerCalls& mCalls;
    const Call* const mOuter;
    const bool mMayBegin;
  };

  void Remove() { mState.fetch_or(kRemoved); }
  bool IsOver() const { return (mState & ~kRemoved) == 0; }
  /// Whether no other thread is in a call by that host time.
  bool AwaitOthers(uint64_t end) const;

 private:
  static constexpr uint32_t kRemoved = 1u << 31;
  static constinit thread_local const Call* sInnermost;

  std::atomic<uint32_t> mState{0};  // how many there are, and kRemoved
};

/// Listeners that have just been removed, with the calls that other threads may still be in.
class RemovedListeners {
 public:
  static constexpr uint64_t kHalfASecond = 500'000'000;

  bool IsEmpty() const { return mListeners.empty(); }
  /// Whether no other thread is in a call of one any more. To be called without a lock: the listener may want it. False
  /// after so many nanoseconds.
  bool AwaitCalls(uint64_t patience = kHalfASecond) const;

 private:
  template <class Listener>
  friend class ListenerList;

  std::vector<std::shared_ptr<ListenerCalls>> mListeners;
};

/// Those who want to hear of something, in the order in which they came. They may add and remove each other while they
/// are called, and end the list itself. Calling them takes no lock and no memory, so that a render can.
template <class Listener>
class ListenerList {
 public:
  ListenerList() = default;
  ~ListenerList() {
    const std::lock_guard lock(mMutex);
    for (const auto& entry : Entries()) entry->Remove();
  }
  ListenerList(const ListenerList&) = delete;
  ListenerList& operator=(const ListenerList&) = delete;

  template <class... Fields>
  void Add(Fields&&... fields) {
    auto added = std::make_shared<Entry>(std::forward<Fields>(fields)...);
    const std::lock_guard lock(mMutex);
    auto entries = Entries();
    entries.push_back(std::move(added));
    Publish(std::move(entries));
  }

  /// From now on no call of those that match begins, not even in a round in progress. Those that an earlier removal has
  /// not waited for long enough are among the answer.
  template <class Matches>
  [[nodiscard]] RemovedListeners Remove(Matches&& matches, size_t most = SIZE_MAX) {
    RemovedListeners removed;
    const std::lock_guard lock(mMutex);
    std::erase_if(mLeaving, [](const auto& entry) { return entry->IsOver(); });
    for (const auto& entry : mLeaving) {
      if (matches(entry->listener)) removed.mListeners.push_back(entry);
    }
    std::vector<std::shared_ptr<Entry>> staying;
    for (const auto& entry : Entries()) {
      if (most == 0 || !matches(entry->listener)) {
        staying.push_back(entry);
        continue;
      }
      --most;
      entry->Remove();
      removed.mListeners.push_back(entry);
      if (!entry->IsOver()) mLeaving.push_back(entry);
    }
    if (staying.size() < Entries().size()) Publish(std::move(staying));
    return removed;
  }

  template <class Matches>
  bool Has(Matches&& matches) const {
    const auto round = Hold();
    if (!round) return false;
    for (const auto& entry : round->entries) {
      if (matches(entry->listener)) return true;
    }
    return false;
  }

  /// Calls the function for each that matches. It does not look at the list again afterwards.
  template <class Matches, class Function>
  void Call(Matches&& matches, Function&& function) const {
    const auto round = Hold();
    if (!round) return;
    for (const auto& entry : round->entries) {
      if (!matches(entry->listener)) continue;
      const ListenerCalls::Call call(*entry);
      if (call.MayBegin()) function(entry->listener);
    }
  }

 private:
  struct Entry : ListenerCalls {
    template <class... Fields>
    explicit Entry(Fields&&... fields) : listener(std::forward<Fields>(fields)...) {}
    Listener listener;
  };
  /// Never changes: a change makes a new one.
  struct Round : std::enable_shared_from_this<Round> {
    explicit Round(std::vector<std::shared_ptr<Entry>> given) : entries(std::move(given)) {}
    const std::vector<std::shared_ptr<Entry>> entries;
  };

  /// Keeps the present round. While it fetches the count of its holders up, nobody frees one.
  std::shared_ptr<const Round> Hold() const {
    ++mComing;
    const Round* const round = mPresent;
    auto held = round ? round->shared_from_this() : nullptr;
    --mComing;
    return held;
  }

  // Under the lock.

  const std::vector<std::shared_ptr<Entry>>& Entries() const {
    static const std::vector<std::shared_ptr<Entry>> kNone;
    return mRounds.empty() ? kNone : mRounds.back()->entries;
  }
  void Publish(std::vector<std::shared_ptr<Entry>> entries) {
    mRounds.push_back(std::make_shared<const Round>(std::move(entries)));
    mPresent = mRounds.back().get();
    // Whoever comes from now on finds the new one. The others wait here, so that no render ever frees them.
    if (mComing != 0) return;
    std::erase_if(mRounds, [this](const auto& round) { return round.get() != mPresent && round.use_count() == 1; });
  }

  std::mutex mMutex;                                  // between those who change the list
  std::vector<std::shared_ptr<const Round>> mRounds;  // the present one last
  std::vector<std::shared_ptr<Entry>> mLeaving;       // removed during a call
  std::atomic<const Round*> mPresent{nullptr};
  mutable std::atomic<int> mComing{0};
};
