#include "server/queues/AQAudioConverter.h"

#include "utility/HvFormatter.h"
#include "utility/XLog.h"

void AQAudioConverter::LogDescription(int level, const char* prefix) const {
  XLog::Log(level, "%s\n%s", prefix, HvFormatter::InitHvShowable(mConverter, "AudioConverterRef").get());
}
