#include "Quillon/QLRunLoop.h"

#include <unistd.h>

#include "platform/runloop/RunLoop.h"
#include "platform/runtime/QLObject.h"
#include "platform/runtime/QLRef.h"
#include "platform/threads/PerProcess.h"

namespace {

/// What applications hold of a run loop. It keeps the loop alive, also after its thread.
class RunLoopObject final : public QLObject {
 public:
  static constexpr QLTypeID kType = kQLType_RunLoop;
  using Reference = QLRunLoopRef;
  explicit RunLoopObject(std::shared_ptr<RunLoop> loop) : QLObject(kType), loop(std::move(loop)) {}
  std::u16string Describe() const override { return u"<run loop>"; }

  const std::shared_ptr<RunLoop> loop;
};

struct MainReference {
  const QLRef object = QLRef::Adopt(QLNew<RunLoopObject>(RunLoop::Main()));
};

}  // namespace

std::shared_ptr<RunLoop> RunLoop::FromRef(QLRunLoopRef ref) {
  const auto* object = QLCast<RunLoopObject>(ref);
  return object ? object->loop : nullptr;
}

QLRunLoopRef QLRunLoopGetMain(void) {
  return QLCall([]() -> QLRunLoopRef { return PerProcess<MainReference>().object; });
}

QLRunLoopRef QLRunLoopGetCurrent(void) {
  if (gettid() == getpid()) return QLRunLoopGetMain();
  return QLCall([]() -> QLRunLoopRef {
    static thread_local const QLRef object = QLRef::Adopt(QLNew<RunLoopObject>(RunLoop::Current()));
    return object;
  });
}

QLRunLoopResult QLRunLoopRun(Float64 seconds) { return QLRunLoopRunInMode(nullptr, seconds, false); }

QLRunLoopResult QLRunLoopRunInMode(QLStringRef mode, Float64 seconds, bool returnAfterOne) {
  return QLCall([&] {
    const std::string name = mode ? QLUTF8(mode) : std::string(RunLoop::kDefaultMode);
    return RunLoop::Current()->Run(name, seconds, returnAfterOne);
  });
}

void QLRunLoopStop(QLRunLoopRef ref) {
  if (const auto loop = RunLoop::FromRef(ref)) loop->Stop();
}
