#include "units/io/AURemoteIO.h"

#include <algorithm>
#include <cmath>

#include "Sonorix/AudioSession.h"
#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "units/io/AURemoteIOThread.h"
#include "utility/HvFormatter.h"
#include "utility/SonorixBundle.h"
#include "utility/XLog.h"

using namespace RemoteIO;

extern constexpr BuiltInUnit kRemoteIOUnit{kComponentType_OutputUnit, kUnitSubtype_RemoteIO, "Quorvel: AURemoteIO",
                                           APFactory<AUOutputLookup, AURemoteIO>::Factory};

const AUPropertyRow AURemoteIO::kProperties[] = {
    AUProperty<&AURemoteIO::IsEnabled, &AURemoteIO::SetEnabled>(kUnitProperty_SideEnabled, kAllScopes),
    AUProperty<&AURemoteIO::IsBypassed, &AURemoteIO::SetBypassed>(kUnitProperty_SideBypass, kAllScopes, true),
    AUProperty<&AURemoteIO::IsMetered, &AURemoteIO::SetMetered>(kUnitProperty_SideMetering, kAllScopes, true),
    AUProperty<&AURemoteIO::GetLevels>(kUnitProperty_SideLevels, kAllScopes),
    AUProperty<&AURemoteIO::GetLevelsInDecibels>(kUnitProperty_SideLevelsInDecibels, kAllScopes),
    AUProperty<&AURemoteIO::GetInputAvailableCallback, &AURemoteIO::SetInputAvailableCallback>(
        kUnitProperty_InputAvailable, kAllScopes),
    AUProperty<nullptr, &AURemoteIO::SetVoiceActivityChannels>(kUnitProperty_VoiceActivityChannels, kAllScopes, true),
};

AURemoteIO::AURemoteIO(AudioComponentInstance instance, bool isVoice)
    : AUGenericOutput(instance, 2, 2), mIsVoice(isVoice), mToken(std::make_shared<Token>(*this)) {
  // A sample rate of 0 is the device's.
  UseFormat({0, HvStreamBasicDescription::kInt16, isVoice ? 1u : 2u, true});
  UseProperties(kProperties);
  mOutput.isEnabled = true;
}

void AURemoteIO::PostConstructor() {
  AUGenericOutput::PostConstructor();
  ConverterInput(kInputBus).SetInputDriven();
  constexpr UInt32 kFirstVersionWithIntegers = 0x30000;
  if (!mIsVoice && HvLinkTimeSDKVersion() < kFirstVersionWithIntegers) {
    Input(kOutputBus).SetStreamFormat({0, HvStreamBasicDescription::kFixed824, 2, false});
  }
  ThrowIfError(mCallbacks.CreateMachPort());
  mCallbacks.AttachToQueueAndSource(mCallbacks.GetMachPort(), kRemoteIONotices,
                                    dispatch_get_global_queue(DispatchPriority::kHigh));
  AudioSessionCreateForPID();
  RIOServer::Get().AddAU(*this);
  Connect(0);  // when there is no server yet, Initialize waits for one
}

void AURemoteIO::PreDestructor() {
  mCallbacks.StopServing();
  StopIO();
  mIOPort.SetMachPort(kNoPort);
  AUGenericOutput::Stop();
  RIOServer::Get().RemoveAU(*this);
  mToken->Forget();
  Send<DisposeClient>("~AURemoteIO", {});
  AUGenericOutput::PreDestructor();
}

// The server

OSStatus AURemoteIO::Connect(UInt32 mostSeconds) {
  while (true) {
    const MessageTarget server = RIOServer::Get().GetServer();
    NewClient::Out answer{};
    const OSStatus status =
        SendRequest<NewClient>(server, {.token = mToken->SerialNumber(), .isVoice = mIsVoice}, CallbackPort(), answer);
    if (status == kNoError) {
      mClient = answer.client;
      mServerProcess = server.processID;
      mHasLostServer = false;
      Connected();
      return kNoError;
    }
    if (status != kSend_InvalidDestination || !XRemoteMachServer::AwaitMediaServer(mostSeconds)) {
      return CheckRPCTimeout(status, "AURemoteIO", server.processID);
    }
  }
}

void AURemoteIO::Connected() {
  for (const Side* side : {&mInput, &mOutput}) {
    if (side->isBypassed) Send<BypassIO>("SetProperty", {.isInput = IsInput(*side), .bypass = true});
  }
}

/// May come inside one of the unit's own calls, and with the lock that guards all units.
void AURemoteIO::ServerDied(SInt32 processID) {
  if (processID != mServerProcess) return;
  mHasLostServer = true;
  SendCallback<RemoteIOCallbacks::ServerDied>(CallbackPort(), {});
}

/// The next start begins anew.
void AURemoteIO::StopWithoutServer() {
  ChangeInTurn([this] {
    if (!mHasLostServer) return;
    mIOPort.SetMachPort(kNoPort);
    AUGenericOutput::Stop();
  });
}

void AURemoteIO::Initialize() {
  constexpr UInt32 kMostSeconds = 2;
  constexpr int kMostChanges = 5;
  constexpr UInt32 kPauseMicroseconds = 150'000;
  RefuseInCycle();
  const UInt32 sides = (mInput.isEnabled ? kRemoteIO_Input : 0) | (mOutput.isEnabled ? kRemoteIO_Output : 0);
  if (sides == 0) Throw(kParameterError);
  if (!IsConnected()) ThrowIfError(Connect(kMostSeconds));

  const auto wishFor = [](HvStreamBasicDescription format) -> HvStreamBasicDescription {
    if (format.IsPCM() || format.framesPerPacket != 1) return format;
    return {format.sampleRate, HvStreamBasicDescription::kInt16, format.channelsPerFrame, true};
  };
  const Initialize::In wish = {.sides = sides,
                               .output = wishFor(Input(kOutputBus).GetStreamFormat()),
                               .input = wishFor(Output(kInputBus).GetStreamFormat())};
  OSStatus status;
  for (int i = 0; i < kMostChanges; ++i) {
    RemoteIO::Initialize::Out formats{};
    status = Send<RemoteIO::Initialize>("Initialize", wish, formats);
    if (status != kNoError) break;
    status = CatchStatus(kMemoryFullError, -1, [&] {
      ChangeHardwareFormats(formats);
      return kNoError;
    });
    if (status == kNoError) break;
    usleep(kPauseMicroseconds);  // the device may have changed just now
  }
  if (status != kNoError) {
    XLog::Log(3, "AURemoteIO::Initialize failed: %s (enable %u, outf<%s> inf<%s>)", HvX4CCString(status).get(), sides,
              HvFormatter(wish.output).get(), HvFormatter(wish.input).get());
    Throw(status);
  }
  SetMaxFramesPerSlice(SharedAudioBuffer::kMostFrames);
  AUGenericOutput::Initialize();
  mHelper.Initialize();
}

void AURemoteIO::Cleanup() {
  RefuseInCycle();  // which is at work on the buffers
  AUGenericOutput::Cleanup();
  mOutput.buffer.Free();
  mInput.buffer.Free();
}

/// The time that the unit's sources see goes on.
void AURemoteIO::Reset(UInt32 scope, UInt32 element) {
  const auto time = [&](UInt32 bus) -> auto& { return ConverterInput(bus).Converter().Timestamps(); };
  const AUTimestampGenerator times[] = {time(kOutputBus), time(kInputBus)};
  AUGenericOutput::Reset(scope, element);
  for (const UInt32 bus : {kOutputBus, kInputBus}) time(bus) = times[bus];
  mGoesOn = true;
  mHelper.Reset();
}

// Starting and stopping

bool AURemoteIO::IsInCycle() const { return mToken->IsInCycle(); }

void AURemoteIO::RefuseInCycle() const {
  if (IsInCycle()) Throw(kUnitError_CannotDoInCurrentContext);
}

void AURemoteIO::Start() {
  if (mHasLostServer) DoCleanup();
  if (!IsInitialized()) DoInitialize();
  if (IsRunning()) return;
  RefuseInCycle();
  NeedToReinitialize::Out answer{};
  ThrowIfError(Send<NeedToReinitialize>("Start", {}, answer));
  if (answer.isNeeded) {
    const RenderGate::Pause pause(Gate());
    Initialize();
  }
  DoReset(kUnitScope_Global, 0);
  StartIO();
  SetRunning(true);
}

void AURemoteIO::StartIO() {
  for (Side* side : {&mInput, &mOutput}) {
    if (side->meters) side->meters->Reset();
  }
  ThrowIfError(mIOPort.CreateMachPort());
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    auto thread = std::make_unique<IOThread>(mIOPort.GetMachPort(), mToken, mHardwareSampleRate);
    thread->Start();
    (void)thread.release();  // it deletes itself
    return Send<RemoteIO::StartIO>("Start", {}, mIOPort.GetMachPort());
  });
  if (status == kNoError) return;
  mIOPort.SetMachPort(kNoPort);  // ends the thread
  XLog::Log(3, "AUIOClient_StartIO failed (%d)", static_cast<int>(status));
  Throw(status);
}

void AURemoteIO::StopIO() {
  if (mIOPort.GetMachPort() == kNoPort) return;
  if (IsInCycle()) {
    Send<StopIOAsync>("Stop", {});
  } else {
    Send<RemoteIO::StopIO>("Stop", {});
  }
}

/// The server comes first: the sound glides out while the callback still gives it. When the callback does not end, the
/// unit runs on.
void AURemoteIO::Stop() {
  StopIO();
  const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
    mToken->AwaitCycleEnd();
    return kNoError;
  });
  const mach_port_t port = mIOPort.GetMachPort();
  if (status != kNoError && port != kNoPort && Send<RemoteIO::StartIO>("Stop", {}, port) == kNoError) Throw(status);
  mIOPort.SetMachPort(kNoPort);
  AUGenericOutput::Stop();
  if (status != kNoError) Throw(status);
}

// Formats

AUIOElement& AURemoteIO::HardwareElement(const Side& side) {
  return IsInput(side) ? static_cast<AUIOElement&>(Input(kInputBus)) : Output(kOutputBus);
}

AQIOCompressedInputParams AURemoteIO::InputLimits(const IOFormats&) const { return {}; }

void AURemoteIO::ChangeHardwareFormats(const IOFormats& formats) {
  ChangeHardwareFormat(mOutput, formats.output, {});
  ChangeHardwareFormat(mInput, formats.input, InputLimits(formats));
  if (!mInput.isKnown && !mOutput.isKnown) Throw(kUnitError_FailedInitialization);
  mHardwareSampleRate = std::max(formats.output.sampleRate, formats.input.sampleRate);
}

void AURemoteIO::ChangeHardwareFormat(Side& side, const HvStreamBasicDescription& format,
                                      const AQIOCompressedInputParams& limits) {
  side.buffer.Free();
  side.isKnown = side.isEnabled && format.formatID != 0 && format.channelsPerFrame != 0;
  if (!side.isKnown) return;
  side.buffer.Map(IsInput(side), mClient, format, limits);
  side.meters = std::make_unique<LevelMeters>(std::min(format.channelsPerFrame, 2u), format.sampleRate);

  const UInt32 scope = IsInput(side) ? kUnitScope_Input : kUnitScope_Output;
  const UInt32 bus = IsInput(side) ? kInputBus : kOutputBus;
  const HvStreamBasicDescription previous = HardwareElement(side).GetStreamFormat();
  if (!previous.IsEqual(format, false)) AUBase::ChangeStreamFormat(scope, bus, previous, format);

  // An application that has not chosen a sample rate gets the device's.
  const UInt32 clientScope = IsInput(side) ? kUnitScope_Output : kUnitScope_Input;
  HvStreamBasicDescription client = GetStreamFormat(clientScope, bus);
  if (client.sampleRate != 0) return;
  client.sampleRate = format.sampleRate;
  AUBase::ChangeStreamFormat(clientScope, bus, client, client);
}

/// For what happens without a call. A listener may dispose of the unit.
template <class Change>
OSStatus AURemoteIO::ChangeInTurn(Change&& change) {
  OSStatus status;
  do {
    Changes changes;
    status = CatchStatus(kMemoryFullError, -1, [&] {
      const Turn turn(*this, changes);
      change();
      return kNoError;
    });
    changes.Tell();
  } while (status == kUnitError_CannotDoInCurrentContext);  // somebody is slow with the unit
  return status;
}

void AURemoteIO::IOFormatsChanged(UInt32 serial, const IOFormats& formats) {
  const OSStatus status = ChangeInTurn([&] {
    UseNewFormats(formats);
    Send<FormatChangeAcknowledge>("IOFormatsChanged", {.serial = serial});
  });
  if (status != kNoError) {
    XLog::Log(3, "AURemoteIO::ChangeHardwareFormats: error %s", HvX4CCString(status).get());
  }
}

void AURemoteIO::UseNewFormats(const IOFormats& formats) {
  if (!IsInitialized()) return;
  const RenderGate::Pause pause(Gate());
  mGoesOn = true;
  ChangeHardwareFormats(formats);
  SetupAllConverters(false);
}

bool AURemoteIO::StreamFormatWritable(UInt32 scope, UInt32 element) {
  return scope == kUnitScope_Global || (scope == kUnitScope_Input && element == kOutputBus) ||
         (scope == kUnitScope_Output && element == kInputBus);
}

void AURemoteIO::SetupConverter(UInt32 bus, bool force) {
  AUConverterInputElement& input = ConverterInput(bus);
  const HvStreamBasicDescription& output = Output(bus).GetStreamFormat();
  if (bus == kOutputBus) {
    // One channel is heard on both sides, unless the application has its own idea.
    const std::vector<SInt32> kBoth = {0, 0};
    if (mDoublesMono && input.ChannelMap() == kBoth) input.SetChannelMap({});
    mDoublesMono =
        input.ChannelMap().empty() && input.GetStreamFormat().channelsPerFrame == 1 && output.channelsPerFrame == 2;
    if (mDoublesMono) input.SetChannelMap(kBoth);
  }
  const bool isKnown = bus == kOutputBus ? mOutput.isKnown : mInput.isKnown;
  if (!isKnown) return input.CloseConversion();
  AUGenericOutput::SetupConverter(bus, force);
  if (bus == kInputBus && !force && IsInitialized()) mHelper.Initialize();
}

// Properties

AURemoteIO::Side& AURemoteIO::SideAt(UInt32 scope, UInt32 element) {
  if (scope == kUnitScope_Output && element == kOutputBus) return mOutput;
  if (scope == kUnitScope_Input && element == kInputBus) return mInput;
  Throw(kUnitError_InvalidElement);
}

void AURemoteIO::SetEnabled(UInt32 scope, UInt32 element, UInt32 enable) {
  if (IsInitialized()) Throw(kUnitError_Initialized);
  SideAt(scope, element).isEnabled = enable != 0;
}

void AURemoteIO::SetBypassed(UInt32 scope, UInt32 element, UInt32 bypass) {
  RefuseInCycle();
  Side& side = SideAt(scope, element);
  if (side.isBypassed.exchange(bypass != 0) == (bypass != 0)) return;
  Send<BypassIO>("SetProperty", {.isInput = IsInput(side), .bypass = bypass != 0});
}

void AURemoteIO::SetMetered(UInt32 scope, UInt32 element, UInt32 meter) {
  Side& side = SideAt(scope, element);
  if (side.isMetered.exchange(meter != 0) != (meter != 0) && side.meters) side.meters->Reset();
}

/// Only the first two channels are metered.
std::vector<AudioQueueLevelMeterState> AURemoteIO::GetLevels(UInt32 scope, UInt32 element) {
  const Side& side = SideAt(scope, element);
  std::vector<AudioQueueLevelMeterState> levels;
  if (side.meters) levels = side.meters->Levels();
  levels.resize(HardwareElement(side).GetStreamFormat().channelsPerFrame);
  return levels;
}

std::vector<AudioQueueLevelMeterState> AURemoteIO::GetLevelsInDecibels(UInt32 scope, UInt32 element) {
  constexpr auto kToDecibels = [](Float32 level) { return level > 0.000001f ? 20 * std::log10(level) : -120; };
  std::vector<AudioQueueLevelMeterState> levels = GetLevels(scope, element);
  for (auto& [average, peak] : levels) {
    average = kToDecibels(average);
    peak = kToDecibels(peak);
  }
  return levels;
}

void AURemoteIO::SetVoiceActivityChannels(UInt32 channels) {
  Send<ChangeVADChannelCount>("SetProperty", {.channels = channels});
}

// Cycles

bool AURemoteIO::PerformIO(const RemoteIOCallbacks::PerformIO::In& cycle) {
  const RenderGate::Pass pass(Gate());
  if (pass != RenderGate::kOpen) return false;  // the unit is being changed
  if (cycle.outputFrames > 0) LeaveOutStop(cycle.outputTime, cycle.outputFrames);
  if (cycle.inputFrames > 0 && mInput.isKnown && !mInput.isBypassed && mInput.buffer.IsThere()) TakeInput(cycle);
  return cycle.outputFrames > 0 && mOutput.isKnown && !mOutput.isBypassed && mOutput.buffer.IsThere() &&
         RenderOutput(cycle);
}

/// What plays goes on where it was, after a stop as after an interruption or on another device. It leaves out what was
/// lost in a short gap, and so stays in time with the device.
void AURemoteIO::LeaveOutStop(const XAudioTimeStamp& deviceTime, UInt32 frames) {
  constexpr Float64 kLongestGap = 1;  // seconds
  const auto frame = static_cast<Float64>(deviceTime.sampleTime);
  const Float64 gap = frame - mNextFrame.value_or(frame);
  if (std::exchange(mGoesOn, false) || std::abs(gap) > kLongestGap * mHardwareSampleRate) mStoppedFrames += gap;
  mNextFrame = frame + frames;
}

AudioTimeStamp AURemoteIO::OwnTime(const XAudioTimeStamp& deviceTime) const {
  AudioTimeStamp time{};
  CopyTime(deviceTime, time);
  time.sampleTime -= mStoppedFrames;
  return time;
}

void AURemoteIO::TakeInput(const RemoteIOCallbacks::PerformIO::In& cycle) {
  const AudioTimeStamp time = OwnTime(cycle.inputTime);
  mInputSequence = cycle.inputSequence;
  if (mInput.buffer.IsCompressed()) return mHelper.CallInputAvailable(time, cycle.inputFrames);
  const UInt32 frames = std::min(cycle.inputFrames, SharedAudioBuffer::kMostFrames);
  const AudioBufferList& input = mInput.buffer.GetBufferList(frames);
  if (mInput.isMetered) mInput.meters->Process(mInput.buffer.Format(), frames, &input);
  mHelper.NotifyInputAvailable(time, frames, input);
}

bool AURemoteIO::RenderOutput(const RemoteIOCallbacks::PerformIO::In& cycle) {
  const AudioTimeStamp time = OwnTime(cycle.outputTime);
  const UInt32 frames = std::min(cycle.outputFrames, SharedAudioBuffer::kMostFrames);
  AudioBufferList& output = mOutput.buffer.GetBufferList(frames);
  UInt32 flags = 0;
  const OSStatus status = DoRender(flags, time, kOutputBus, frames, output);
  const bool hasSound = status == kNoError && !(flags & kRenderAction_OutputIsSilence);
  if (mOutput.isMetered) mOutput.meters->Process(mOutput.buffer.Format(), frames, hasSound ? &output : nullptr);
  return hasSound;
}

OSStatus AURemoteIO::RenderBus(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 bus, UInt32 frames) {
  if (bus == kInputBus && mHelper.NeedsRateConversion()) return mHelper.RenderBus(frames);
  return AUGenericOutput::RenderBus(ioActionFlags, timeStamp, bus, frames);
}
