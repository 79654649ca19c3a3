#include "units/io/AURemoteIOThread.h"

#include "utility/HvHostTimeBase.h"
#include "utility/XLog.h"

using RemoteIOCallbacks::IOFormatsChanged;
using RemoteIOCallbacks::ServerDied;

namespace {

constexpr const char* kThreadName = "AURemoteIO::IOThread";

HvPThread::TimeConstraint LongestCycle(Float64 sampleRate) {
  constexpr Float64 kUsualRate = 44100, kComputation = 0.0005;
  const Float64 seconds = SharedAudioBuffer::kMostFrames / (sampleRate > 0 ? sampleRate : kUsualRate);
  const auto cycle = static_cast<UInt32>(HvHostTimeBase::FromSeconds(seconds));
  return {cycle, static_cast<UInt32>(HvHostTimeBase::FromSeconds(kComputation)), cycle};
}

OSStatus HandleIOFormatsChanged(const MessageSender& sender, const IOFormatsChanged::In& in) {
  if (AURemoteIO* const unit = RIOServer::Get().FindAU(sender.port)) unit->IOFormatsChanged(in.serial, in.formats);
  return kNoError;
}

OSStatus HandleServerDied(const MessageSender& sender, const ServerDied::In&) {
  if (AURemoteIO* const unit = RIOServer::Get().FindAU(sender.port)) unit->StopWithoutServer();
  return kNoError;
}

constexpr auto kNotices =
    MessageProtocol<Serves<IOFormatsChanged, HandleIOFormatsChanged>, Serves<ServerDied, HandleServerDied>>::kSubsystem;

}  // namespace

const MIGSubsystem& kRemoteIONotices = kNotices;

AURemoteIO::IOThread::IOThread(mach_port_t port, std::shared_ptr<Token> token, Float64 sampleRate)
    : HvPThread(Run, this, LongestCycle(sampleRate), true, kThreadName), mPort(port), mToken(std::move(token)) {}

void* AURemoteIO::IOThread::Run(void* thread) {
  const auto& self = *static_cast<IOThread*>(thread);
  sToken = self.mToken.get();
  const MIGSubsystem& cycles = Cycles();
  alignas(8) UInt8 buffer[kMostMessageBytes + kShortTrailerSize];
  while (true) {
    const PortStatus status = mach_msg(buffer, {.receiveFrom = self.mPort, .receiveSize = sizeof buffer});
    if (status == kReceive_PortDied || status == kReceive_InvalidName) return nullptr;  // the unit has stopped
    if (status != kPort_OK) {
      XLog::Log(3, "AURemoteIO: IOThread exiting with error 0x%x", status);
      return nullptr;
    }
    MSHMIGDispatchMessage(reinterpret_cast<MessageHeader*>(buffer), cycles);
  }
}

OSStatus AURemoteIO::IOThread::HandlePerformIO(const RemoteIOCallbacks::PerformIO::In& in,
                                               RemoteIOCallbacks::PerformIO::Out& out) {
  const bool isMine = in.token == sToken->SerialNumber();
  out.isSilent = !isMine || !sToken->InCycle([&](AURemoteIO& unit) { return unit.PerformIO(in); });
  return kNoError;
}

const MIGSubsystem& AURemoteIO::IOThread::Cycles() {
  static constexpr auto kCycles = MessageProtocol<Serves<RemoteIOCallbacks::PerformIO, HandlePerformIO>>::kSubsystem;
  return kCycles;
}
