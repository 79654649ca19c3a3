#include "server/engine/InputDispatcher.h"

#include "Sonorix/AudioQueue.h"
#include "server/engine/AQMEIOUnit.h"
#include "server/engine/ClientTime.h"
#include "server/engine/EngineLog.h"
#include "server/engine/InputConverter.h"
#include "utility/HvFormatter.h"

OSStatus BaseInputDispatcher::SetParameters(const XAudioTimeStamp*, int, const UInt32*, const Float32*) {
  return kQueueError_UnknownParameter;
}

OSStatus BaseInputDispatcher::GetParameters(int, const UInt32*, Float32*) { return kQueueError_UnknownParameter; }

OSStatus BaseInputDispatcher::IsProcessorEnabled(EProcessorID, UInt32&) { return kQueueError_ProcessorNotSupported; }

OSStatus BaseInputDispatcher::EnableProcessor(EProcessorID, bool) { return kQueueError_ProcessorNotSupported; }

OSStatus BaseInputDispatcher::AccessProcessorProperty(EProcessorID, UInt32, bool, UInt32&, void*) {
  return kQueueError_ProcessorNotSupported;
}

void InputDispatcher::AdaptToIOFormat(const HvStreamBasicDescription& deviceFormat) {
  mDeviceFormat = deviceFormat;
  MakeConverter();
}

void InputDispatcher::MakeConverter() {
  const HvStreamBasicDescription& format = mClient.ioFormat;
  const auto isUsable = [](const auto& some) { return some.sampleRate > 0 && some.channelsPerFrame > 0; };
  std::shared_ptr<Route> route;
  if (isUsable(format) && isUsable(mDeviceFormat)) {
    route = std::make_shared<Route>();
    const OSStatus status = CatchStatus(kMemoryFullError, -1, [&] {
      if (!mDeviceFormat.IsEqual(format, false)) {
        const engine::InputConverter::RateConversion conversion{mClient.sampleRateConverterAlgorithm,
                                                                mClient.sampleRateConverterQuality};
        route->converter =
            std::make_unique<engine::InputConverter>(mDeviceFormat, format, conversion, kMostCycleFrames);
      }
      return kNoError;
    });
    if (status != kNoError) {
      LogEngine(3, "InputConverter: Couldn't create converter (%s), formats:\nfrom: %s\nto:   %s",
                HvX4CCString(status).get(), HvFormatter(mDeviceFormat).get(), HvFormatter(format).get());
      route.reset();
    }
  }
  mRoute.Set(mUnit.Gate(), std::move(route));
}

void InputDispatcher::DispatchInput(const AudioTimeStamp&, UInt32 frames, const AudioBufferList& buffers) {
  const Route* const route = mRoute.ForRender();
  if (!route || !mClient.isRunning) return;
  const AudioBufferList* input = &buffers;
  if (route->converter) input = route->converter->Convert(buffers, frames);
  if (!input) return;
  StepClientTime(mClient, frames);
  if (mClient.EnqueueInput(mClient.nodeTime, frames, *input)) mClient.wasServiced = true;
}

void InputDispatcher::DebugPrint(FILE* file, SInt32 index) const {
  std::fprintf(file, "InputDispatcher %p [%d]\n", static_cast<const void*>(this), static_cast<int>(index));
  const auto route = mRoute.Get();
  if (!route) {
    std::fprintf(file, "    null converter\n");
  } else if (route->converter) {
    WriteLinesIndented(file, HvFormatter::InitHvShowable(route->converter->Converter(), "AudioConverterRef"), "    ");
  }
  char text[256];
  std::fprintf(file, "             %s, running: %d\n", mClient.AQIONodeClientDescription(text, sizeof text),
               mClient.isRunning.load());
  std::fprintf(file, "                         %s\n", HvFormatter(mClient.ioFormat).get());
}
