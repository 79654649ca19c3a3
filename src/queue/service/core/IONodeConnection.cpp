#include "queue/service/core/IONodeConnection.h"

#include "queue/service/core/AudioQueueObject.h"
#include "utility/XLog.h"

IONodeFinder::Function& IONodeFinder::Finder() {
  static Function sFinder = [](const IONodeRequest&) -> std::shared_ptr<AQIONode> { return nullptr; };
  return sFinder;
}

IONodeConnection::IONodeConnection(AudioQueueObject& queue, std::shared_ptr<AQIONode> node)
    : mQueue(queue), mNode(std::move(node)) {
  Join();
}

IONodeConnection::~IONodeConnection() {
  mConverter.reset();
  if (mNode) mNode->RemoveIOClient(mQueue);
}

void IONodeConnection::SetIONode(std::shared_ptr<AQIONode> node) {
  mNode->RemoveIOClient(mQueue);
  mNode = std::move(node);
  Join();
}

void IONodeConnection::Join() {
  try {
    if (!mQueue.PassesThrough()) mQueue.ChooseCodec(mQueue.CodecType());
    ThrowIfError(mNode->AddIOClient(mQueue));
  } catch (...) {
    mNode.reset();
    throw;
  }
  const Float64 dataRate = mQueue.mDataFormat.sampleRate;
  const Float64 ioRate = mQueue.ioFormat.sampleRate;
  if (dataRate == 0 || dataRate == ioRate || (ioRate != 0 && !mQueue.PassesThrough())) return;
  XLog::Log(3, "AudioQueue content sample rate %g; I/O sample rate %g; internal logic error", dataRate, ioRate);
  mNode->RemoveIOClient(mQueue);
  mNode.reset();
  Throw(kQueueError_SampleRateMismatch);
}

ConverterConnection& IONodeConnection::GetConverter() {
  if (!mConverter) {
    auto converter = std::make_unique<ConverterConnection>(mQueue);
    const AudioQueueObject::IOHold hold(mQueue);
    mConverter = std::move(converter);
  }
  return *mConverter;
}

void IONodeConnection::ChangeIOFormat() {
  try {
    bool changed = true;
    if (!mQueue.isInput) {
      if (!mQueue.IsOffline()) {
        mQueue.ChooseCodec(mQueue.CodecType());
        ThrowIfError(mNode->RenegotiateIOFormat(mQueue, changed));
      }
    } else if (!mConverter) {
      ThrowIfError(mNode->RemoveAndReAddIOClient(mQueue));
    }
    if (changed && mConverter) mConverter->AdaptToIOFormat();
  } catch (...) {
    const OSStatus status = StatusOfCurrentException(kMemoryFullError, kConverterError_Unspecified);
    XLog::Log(3, "IO_ChangeIOFormat: error %s", HvX4CCString(status).get());
    mConverter.reset();
    mQueue.SetConverterError(status);
    throw;
  }
}
