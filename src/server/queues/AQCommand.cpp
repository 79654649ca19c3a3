#include "server/queues/AQCommand.h"

#include <iterator>

#include "Quillon/QLData.h"
#include "server/queues/AQBuffer.h"

const char* AQCommand::Name(Kind kind) {
  static constexpr const char* kNames[] = {"null", "buffer",  "silence",   "flush",
                                           "stop", "dispose", "setCookie", "setCodecPropertyData"};
  return kind < std::size(kNames) ? kNames[kind] : "?";
}

UInt64 AQCommand::Size() const {
  return sizeof *this + descriptions.size() * sizeof descriptions[0] + (data ? QLDataGetLength(data) : 0);
}

void AQCommand::Show(FILE* file) const {
  if (kind != kBuffer && kind != kSilence) {
    std::fprintf(file, "%s\n", Name(kind));
    return;
  }
  if (buffer) {
    std::fprintf(file, "buffer %u; %u bytes; %u frames; %u packets\n", buffer->id, buffer->byteSize, frames, packets);
  } else {
    std::fprintf(file, "%s; %u frames; %u packets\n", Name(kind), frames, packets);
  }
  if (startTime.flags & kAudioTimeStamp_SampleTimeValid) {
    std::fprintf(file, "        sample time %lld\n", static_cast<long long>(startTime.sampleTime));
  }
  if (startTime.flags & kAudioTimeStamp_HostTimeValid) {
    std::fprintf(file, "        host time %llu\n", static_cast<unsigned long long>(startTime.hostTime));
  }
}
