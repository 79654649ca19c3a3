#include "platform/dispatch/DispatchQueue.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <utility>

#include "platform/dispatch/WorkerPool.h"
#include "platform/threads/PerProcess.h"
#include "platform/threads/StartThread.h"

namespace {

class GlobalQueue final : public DispatchQueue {
 public:
  explicit GlobalQueue(DispatchPriority priority) : mPriority(priority) {}
  void Push(WorkItem* item) override { PerProcess<WorkerPool>().Push(item, mPriority); }

 private:
  const DispatchPriority mPriority;
};

template <class Function>
struct FunctionItem : WorkItem {
  Function function;

  explicit FunctionItem(Function given) : WorkItem{Run}, function(std::move(given)) {}

  static void Run(WorkItem* item) {
    const std::unique_ptr<FunctionItem> self(static_cast<FunctionItem*>(item));
    self->function();
  }
};

template <class Function>
void PushFunction(const dispatch_queue_t& queue, Function function) {
  queue->Push(new FunctionItem<Function>(std::move(function)));
}

}  // namespace

SerialQueue::SerialQueue(const char* label, dispatch_queue_t target)
    : WorkItem{[](WorkItem* item) { static_cast<SerialQueue*>(item)->RunAll(); }},
      mLabel(label ? label : ""),
      mTarget(std::move(target)) {}

void SerialQueue::Push(WorkItem* item) {
  mWork.Push(item);
  if (mPending.fetch_add(1) == 0) {
    mWaitingSelf = shared_from_this();
    mTarget->Push(this);
  }
}

void SerialQueue::RunAll() {
  const auto self = std::move(mWaitingSelf);
  do {
    WorkItem* item = mWork.Pop();
    item->run(item);
  } while (mPending.fetch_sub(1) != 1);
}

ThreadQueue::ThreadQueue(const char* label) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) throw std::system_error(errno, std::generic_category(), label);
  mCalls.emplace(ends[1]);
  fcntl(ends[1], F_SETFL, O_NONBLOCK);  // a full pipe calls, too
  const auto calls = std::make_shared<Descriptor>(ends[0]);
  StartThread(label, [calls, work = mWork] {
    char heard[64];
    while (read(calls->Get(), heard, sizeof heard) != 0) {
      while (WorkItem* item = work->Pop()) item->run(item);
    }
  }).detach();
}

void ThreadQueue::Push(WorkItem* item) {
  mWork->Push(item);
  (void)!write(mCalls->Get(), "", 1);
}

MainQueue& MainQueue::Get() { return static_cast<MainQueue&>(*DispatchMainQueue()); }

void MainQueue::Push(WorkItem* item) {
  mWork.Push(item);
  if (const auto wake = mWake.load()) wake();
}

bool MainQueue::RunOne() {
  WorkItem* item = mWork.Pop();
  if (item) item->run(item);
  return item;
}

const dispatch_queue_t& DispatchMainQueue() {
  struct Holder {
    dispatch_queue_t queue = std::make_shared<MainQueue>();
  };
  return PerProcess<Holder>().queue;
}

const dispatch_queue_t& dispatch_get_global_queue(DispatchPriority priority) {
  static const auto* const high = new dispatch_queue_t(std::make_shared<GlobalQueue>(DispatchPriority::kHigh));
  static const auto* const normal = new dispatch_queue_t(std::make_shared<GlobalQueue>(DispatchPriority::kDefault));
  return priority == DispatchPriority::kHigh ? *high : *normal;
}

dispatch_queue_t dispatch_queue_create(const char* label) {
  return std::make_shared<SerialQueue>(label, dispatch_get_global_queue(DispatchPriority::kDefault));
}

dispatch_queue_t DispatchQueueWithThread(const char* label) { return std::make_shared<ThreadQueue>(label); }

void dispatch_set_target_queue(const dispatch_queue_t& queue, const dispatch_queue_t& target) {
  queue->SetTarget(target);
}

void dispatch_async_f(const dispatch_queue_t& queue, void* context, dispatch_function_t function) {
  PushFunction(queue, [=] { function(context); });
}

void dispatch_async(const dispatch_queue_t& queue, std::function<void()> function) {
  PushFunction(queue, std::move(function));
}
