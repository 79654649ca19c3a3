#include "server/common/MediaServerServices.h"

extern const MediaServerService kConverterService, kProcessingBlockService, kRemoteIOService;

std::span<const MediaServerService* const> AllMediaServerServices() {
  static constexpr const MediaServerService* kServices[] = {&kConverterService, &kRemoteIOService,
                                                            &kProcessingBlockService};
  return kServices;
}
