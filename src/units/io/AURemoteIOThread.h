#pragma once

#include "units/io/AURemoteIO.h"
#include "utility/HvPThread.h"
#include "utility/OpaqueObject.h"

/// Names a unit to the server. The I/O thread holds it too, and so never meets a unit that has gone.
class AURemoteIO::Token final : public OpaqueObject {
 public:
  explicit Token(AURemoteIO& unit) : mUnit(&unit) {}

  /// Returns when no cycle is in the unit. Later ones are silent.
  void Forget() {
    const RenderGate::Pause pause(mCycles, RenderGate::kForEver);
    mUnit = nullptr;
  }
  bool IsInCycle() const { return mCycles.IsInsideRender(); }
  /// Returns when the cycle in progress has ended. Throws after half a second: the application's callback may be
  /// waiting for a lock that the caller holds.
  void AwaitCycleEnd() { const RenderGate::Pause pause(mCycles); }

  /// Calls function(unit), unless it has gone.
  template <class Function>
  bool InCycle(Function&& function) {
    const RenderGate::Pass pass(mCycles);
    return pass == RenderGate::kOpen && mUnit && function(*mUnit);
  }

  void PrintObject(FILE*) override {}

 private:
  RenderGate mCycles;
  AURemoteIO* mUnit;
};

/// Answers the server's calls until the port closes.
class AURemoteIO::IOThread final : public HvPThread {
 public:
  IOThread(mach_port_t port, std::shared_ptr<Token> token, Float64 sampleRate);

  static OSStatus HandlePerformIO(const RemoteIOCallbacks::PerformIO::In& in, RemoteIOCallbacks::PerformIO::Out& out);

 private:
  static void* Run(void* thread);
  static const MIGSubsystem& Cycles();

  static inline constinit thread_local Token* sToken = nullptr;  // of this thread's unit

  const mach_port_t mPort;
  const std::shared_ptr<Token> mToken;
};

/// Notices that come to a unit's own port, beside the cycles.
extern const MIGSubsystem& kRemoteIONotices;
