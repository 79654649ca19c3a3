#include "server/engine/AQMEIO_HAL.h"

#include <algorithm>

#include "Sonorix/AudioQueue.h"
#include "platform/runtime/QLRef.h"
#include "server/engine/HardwareValue.h"
#include "server/engine/IOStream.h"
#include "utility/HvQLCollections.h"

namespace {

constexpr OSStatus kNoSuchStream = StatusCC("!aqs");

/// Calls the function with each stream and its part of the buffers, as far as they go.
template <class Streams, class Buffer, class Function>
void ForEachStream(const Streams& streams, std::span<Buffer> buffers, Function&& function) {
  for (const auto& stream : streams) {
    const UInt32 count = stream->BufferCount();
    if (count > buffers.size()) return;
    function(*stream, buffers.first(count));
    buffers = buffers.subspan(count);
  }
}

void Silence(std::span<AudioBuffer> buffers) {
  for (AudioBuffer& buffer : buffers) buffer.dataByteSize = 0;
}

}  // namespace

AQMEIO_HAL::AQMEIO_HAL(AudioDeviceID device) { ThrowIfError(SelectDevice(device)); }

AQMEIO_HAL::~AQMEIO_HAL() { AQMEIO_HAL::DetachFromDevice(); }

OSStatus AQMEIO_HAL::AttachToDevice() {
  if (!GetAudioDeviceID()) return kNoError;
  if (const OSStatus status = AudioDeviceCreateIOProcID(GetAudioDeviceID(), IOProc, this, &mProcedure)) return status;
  FetchStreamFormats();
  return AQMEIOUnit::AttachToDevice();
}

void AQMEIO_HAL::DetachFromDevice() {
  if (const AudioDeviceID device = GetAudioDeviceID(); device && mProcedure) {
    AudioDeviceDestroyIOProcID(device, mProcedure);  // until then a cycle may stop the device by it
    mProcedure = 0;
  }
  AQMEIOUnit::DetachFromDevice();
}

OSStatus AQMEIO_HAL::StartIO() {
  const auto isConnected = [](const auto& stream) { return stream->IsConnected(); };
  if (std::ranges::none_of(mOutputStreams, isConnected) && std::ranges::none_of(mInputStreams, isConnected)) {
    return kQueueError_NoDevice;
  }
  return AudioDeviceStart(GetAudioDeviceID(), mProcedure);
}

OSStatus AQMEIO_HAL::StopIO() { return AudioDeviceStop(GetAudioDeviceID(), mProcedure); }

// Streams

void AQMEIO_HAL::FetchStreamFormats() {
  const HvMutex::Locker lock(Mutex());
  const RenderGate::Pause pause(Gate(), RenderGate::kForEver);
  std::vector<HardwareObject> ids;
  for (const bool isInput : {false, true}) {
    const UInt32 scope = isInput ? kHardwareScope_Input : kHardwareScope_Output;
    StreamList& old = Streams(isInput);
    StreamList streams;
    for (const HardwareObject id : GetHardwareList<HardwareObject>(GetAudioDeviceID(), kDevice_Streams, scope)) {
      const auto known = std::ranges::find_if(old, [id](const auto& stream) { return stream && stream->ID() == id; });
      if (known == old.end()) {
        streams.push_back(std::make_unique<IOStream>(*this, isInput, id));
      } else {
        streams.push_back(std::move(*known));
        streams.back()->FetchFormat();
        streams.back()->AdaptFormats();
      }
      ids.push_back(id);
    }
    old = std::move(streams);
  }
  const HvMutex::Locker idsLock(mStreamIDsLock);
  mStreamIDs = std::move(ids);
}

AQMEIO_HAL::IOStream* AQMEIO_HAL::FindStream(bool input, UInt32 selector) const {
  const StreamList& streams = Streams(input);
  if (streams.size() == 2 && (selector == kStream_Main || selector == kStream_Second)) {
    return streams[selector == kStream_Second].get();
  }
  const auto found = std::ranges::find_if(streams, [selector](const auto& stream) {
    const UInt32 format = stream->Format().formatID;
    return stream->ID() == selector || (selector == kStream_Main && format == kFormatID_LinearPCM) ||
           (selector == kStream_PassThrough && format == kFormatID_CodedAC3);
  });
  return found == streams.end() ? nullptr : found->get();
}

bool AQMEIO_HAL::IsOwnerOfAudioObject(HardwareObject object) const {
  if (object == GetAudioDeviceID()) return true;
  const HvMutex::Locker lock(mStreamIDsLock);
  return std::ranges::find(mStreamIDs, object) != mStreamIDs.end();
}

OSStatus AQMEIO_HAL::GetIOFormat(bool input, StreamSelector selector, HvStreamBasicDescription& outFormat,
                                 bool* outHighQuality) {
  const HvMutex::Locker lock(Mutex());
  const IOStream* stream = FindStream(input, selector);
  if (!stream) return kNoSuchStream;
  outFormat = stream->Format();
  if (outHighQuality) *outHighQuality = stream->IsHighQuality();
  return kNoError;
}

OSStatus AQMEIO_HAL::SetClientFormat(bool input, StreamSelector selector, const HvStreamBasicDescription& format) {
  const HvMutex::Locker lock(Mutex());
  IOStream* stream = FindStream(input, selector);
  if (!stream) return kNoSuchStream;
  const RenderGate::Pause pause(Gate(), RenderGate::kForEver);
  return stream->SetClientFormat(format);
}

OSStatus AQMEIO_HAL::ConnectClientToStream(AQMEIOClient& client, bool input, StreamSelector selector) {
  const HvMutex::Locker lock(Mutex());
  IOStream* stream = FindStream(input, selector);
  if (!stream) {
    FetchStreamFormats();
    stream = FindStream(input, selector);
  }
  for (const auto& other : Streams(input)) {
    if (other.get() != stream && other->client == &client) other->client = nullptr;
  }
  if (stream) stream->client = &client;
  AwaitCycleEnd();
  return stream ? kNoError : kNoSuchStream;
}

void AQMEIO_HAL::DisconnectClientFromAllStreams(AQMEIOClient& client) {
  const HvMutex::Locker lock(Mutex());
  for (const bool isInput : {false, true}) {
    for (const auto& stream : Streams(isInput)) {
      if (stream->client == &client) stream->client = nullptr;
    }
  }
  AwaitCycleEnd();
}

UInt32 AQMEIO_HAL::GetTotalChannelCount(bool input) {
  const HvMutex::Locker lock(Mutex());
  UInt32 channels = 0;
  for (const auto& stream : Streams(input)) channels += stream->Format().channelsPerFrame;
  return channels;
}

// The cycle

OSStatus AQMEIO_HAL::IOProc(AudioDeviceID, const AudioTimeStamp*, const AudioBufferList* input,
                            const AudioTimeStamp* inputTime, AudioBufferList* output, const AudioTimeStamp* outputTime,
                            void* client) {
  auto& self = *static_cast<AQMEIO_HAL*>(client);
  const Cycle cycle(self);
  if (cycle.CanRun()) {
    if (input && input->numberBuffers > 0 && input->buffers[0].data) self.PerformInput(*input, *inputTime);
    if (output && output->numberBuffers > 0 && output->buffers[0].data) self.PerformOutput(*output, *outputTime);
  } else if (output) {
    Silence(Buffers(*output));
  }
  return kNoError;
}

void AQMEIO_HAL::PerformInput(const AudioBufferList& list, const AudioTimeStamp& time) {
  ForEachStream(mInputStreams, Buffers(list), [&](IOStream& stream, std::span<const AudioBuffer> buffers) {
    AQMEIOClient* const client = stream.client;
    if (client && stream.IsConnected() && stream.Fits(buffers)) {
      mCycleFrames = stream.FramesOf(buffers[0]);
      stream.PerformInput(*client, buffers, time);
    }
  });
}

void AQMEIO_HAL::PerformOutput(AudioBufferList& list, const AudioTimeStamp& time) {
  ForEachStream(mOutputStreams, Buffers(list), [&](IOStream& stream, std::span<AudioBuffer> buffers) {
    AQMEIOClient* const client = stream.client;
    if (client && stream.IsConnected() && stream.Fits(buffers)) {
      mCycleFrames = stream.FramesOf(buffers[0]);
      stream.PerformOutput(*client, buffers, time);
    } else {
      Silence(buffers);
    }
  });
}

void AQMEIO_HAL::DebugPrint(FILE* file) {
  const HvMutex::Locker lock(Mutex());
  const AudioDeviceID device = GetAudioDeviceID();
  QLStringRef uid = nullptr;
  GetHardwareValue(device, kDevice_UID, uid);
  const QLRef owner = QLRef::Adopt(uid);
  std::fprintf(file, "AQMEIO_HAL @ %p:\n  device 0x%x, uid %s\n", static_cast<const void*>(this), device,
               uid ? HvQLString::GetText(uid, kQLEncoding_UTF8).c_str() : "");
  for (const bool isInput : {false, true}) {
    for (UInt32 i = 0; i < Streams(isInput).size(); ++i) Streams(isInput)[i]->DebugPrint(file, i);
  }
  for (const bool isInput : {true, false}) {
    const UInt32 scope = isInput ? kHardwareScope_Input : kHardwareScope_Output;
    const char* const direction = isInput ? "input" : "output";
    UInt32 frames = 0;
    if (GetHardwareValue(device, kDevice_Latency, frames, scope)) {
      std::fprintf(file, "  %-6s latency:       %d\n", direction, static_cast<int>(frames));
    }
    if (GetHardwareValue(device, kDevice_SafetyOffset, frames, scope)) {
      std::fprintf(file, "  %-6s safety offset: %d\n", direction, static_cast<int>(frames));
    }
  }
}
