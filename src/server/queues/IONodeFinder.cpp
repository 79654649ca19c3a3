#include "server/queues/IONodeFinder.h"

#include "Quillon/QLString.h"
#include "server/engine/AQAC3IONode.h"
#include "server/engine/AQIONodeManager.h"
#include "server/engine/AQMEDevice.h"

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
