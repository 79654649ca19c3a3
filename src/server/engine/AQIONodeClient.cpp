#include "server/engine/AQIONodeClient.h"

#include "server/engine/EngineLog.h"
#include "utility/Status.h"

AQIONodeClient::~AQIONodeClient() {
  if (isRunning) LogEngine(3, "error: AQIONodeClient being destroyed while running");
}

OSStatus AQIONodeClient::PrepareEnqueueInput(UInt32*&, UInt32*&, UInt32*&, AudioBufferList*&,
                                             AudioStreamPacketDescription*&, void*&) {
  return kUnimplementedError;
}

OSStatus AQIONodeClient::PrepareEnqueueMetadata(UInt32*&, void*&) { return kUnimplementedError; }

void AQIONodeClient::EnqueueCompressedInput(const XAudioTimeStamp&, int) {}

void AQIONodeClient::PrintObject(FILE* file) const {
  char text[256];
  std::fprintf(file, "%s\n", AQIONodeClientDescription(text, sizeof text));
}

char* AQIONodeClient::AQIONodeClientDescription(char* buffer, UInt32 size) const {
  std::snprintf(buffer, size, "<AQIONodeClient@%p>", static_cast<const void*>(this));
  return buffer;
}
