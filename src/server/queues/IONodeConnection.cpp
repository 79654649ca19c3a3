#include "server/queues/IONodeConnection.h"

#include "Quillon/QLString.h"
#include "server/engine/AQAC3IONode.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/AQMEDevice.h"
#include "server/queues/AudioQueueObject.h"
#include "utility/XLog.h"

namespace {

/// The mixing node of a device, which all its players and recorders share, or a node of the queue's own.
std::shared_ptr<AQIONode> FindEngineNode(const IONodeRequest& request) {
  if (request.offlineFormat) return std::make_shared<AQMEDevice>(*request.offlineFormat, *request.offlineLayout);
  const AQIONodeSpecifier specifier(QLRef::Adopt(QLStringCreateWithUTF8(request.device.c_str())));
  const UInt32 device = specifier.ResolveToAudioDeviceID();
  if (request.passesThrough && device != 0) return std::make_shared<AQAC3IONode>(device);
  AQIONodeManager& manager = AQIONodeManager::Instance();
  AQIONode* node = manager.FindAQIONode(request.isInput, device);
  if (!node) return nullptr;
  return {node, [&manager](AQIONode* used) { manager.ReleaseAQIONode(used); }};
}

}  // namespace

IONodeFinder::Function& IONodeFinder::Finder() {
  static Function sFinder = FindEngineNode;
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
