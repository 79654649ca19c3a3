// Writes the sounds that come with the system: MakeSounds FOLDER

#include <Sonorix/Sonorix.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <numbers>
#include <string>
#include <vector>

namespace {

enum Timbre { kStruck, kHeld };

/// Notes are "frequency:milliseconds", chords "frequency+frequency:milliseconds", and 0 is a rest.
struct Melody {
  const char* name;
  Timbre timbre;
  const char* notes;
};

constexpr Melody kMelodies[] = {
    {"new-mail", kStruck, "1319:110 1760:260"},
    {"mail-sent", kStruck, "880:70 1175:70 1568:200"},
    {"Voicemail", kStruck, "988:130 784:130 988:260"},
    {"ReceivedMessage", kStruck, "1047:90 1568:220"},
    {"SentMessage", kStruck, "1568:80 2093:160"},
    {"alarm", kStruck, "1047:120 1047:120 1047:120 1047:400 1047:120 1047:120 1047:120 1047:400"},
    {"sq_alarm", kHeld, "2093:90 0:60 2093:90 0:60 2093:90 0:400 2093:90 0:60 2093:90 0:60 2093:90"},
    {"low_power", kStruck, "784:160 587:320"},
    {"sms-received1", kStruck, "1175:100 1480:100 1760:260"},
    {"sms-received2", kStruck, "1760+2217:300"},
    {"sms-received3", kStruck, "880:90 1319:90 880:90 1319:220"},
    {"sms-received4", kStruck, "659:120 988:120 1319:300"},
    {"sms-received5", kStruck, "2093:70 1568:70 2093:200"},
    {"sms-received6", kStruck, "1397:120 1397:120 1865:260"},
    {"post_sent", kStruck, "1319:60 1760:60 2637:180"},
    {"New/tone-01", kStruck, "523:120 659:120 784:120 1047:300"},
    {"New/tone-02", kStruck, "1047:120 784:120 659:120 523:300"},
    {"New/tone-03", kStruck, "587:160 880:160 1175:320"},
    {"New/tone-04", kStruck, "659+988:200 784+1175:400"},
    {"New/tone-05", kStruck, "698:100 880:100 1047:100 880:100 698:300"},
    {"New/tone-06", kStruck, "1319:80 1319:80 0:80 1319:260"},
    {"New/tone-07", kStruck, "784:150 988:150 1175:150 1568:360"},
    {"New/tone-08", kStruck, "1760:90 1319:90 1109:90 880:300"},
    {"New/tone-09", kStruck, "440+659:240 494+740:240 554+831:400"},
    {"New/tone-10", kStruck, "1568:70 1175:70 1568:70 1175:70 1568:260"},
    {"New/tone-11", kStruck, "622:200 932:200 622:400"},
    {"New/tone-12", kStruck, "831:110 1047:110 1245:110 1661:320"},
    {"New/tone-13", kStruck, "392:200 523:200 659:400"},
    {"New/tone-14", kStruck, "1175:100 0:60 1175:100 1760:300"},
    {"New/tone-15", kStruck, "2093:60 1865:60 1568:60 1397:60 1175:260"},
    {"New/tone-16", kStruck, "494:140 740:140 988:140 740:320"},
    {"New/tone-17", kStruck, "880+1109+1319:600"},
    {"ussd", kStruck, "1480:120 1109:240"},
    {"SIMToolkitCallDropped", kHeld, "425:200 0:200 425:200 0:200 425:200"},
    {"SIMToolkitGeneralBeep", kHeld, "1000:200"},
    {"SIMToolkitNegativeACK", kHeld, "400:120 0:60 300:240"},
    {"SIMToolkitPositiveACK", kHeld, "800:90 0:40 1200:120"},
    {"SIMToolkitSMS", kHeld, "1400:80 0:60 1400:80"},
    {"Tink", kStruck, "3520:40"},
    {"ct-busy", kHeld, "480+620:500 0:500 480+620:500 0:500 480+620:500"},
    {"ct-congestion", kHeld, "480+620:250 0:250 480+620:250 0:250 480+620:250"},
    {"ct-path-ack", kHeld, "425:200"},
    {"ct-error", kHeld, "950:330 1400:330 1800:330"},
    {"ct-call-waiting", kHeld, "440:300"},
    {"ct-keytone2", kHeld, "1209+697:60"},
    {"lock", kStruck, "1245:30 831:60"},
    {"unlock", kStruck, "831:30 1245:60"},
    {"sq_lock", kStruck, "1661:40"},
    {"Tock", kStruck, "1175:30"},
    {"sq_tock", kStruck, "1568:30"},
    {"beep-beep", kHeld, "1976:90 0:70 1976:90"},
    {"sq_beep-beep", kHeld, "2637:80 0:60 2637:80"},
    {"RingerChanged", kStruck, "988:60 1319:160"},
    {"photoShutter", kStruck, "2960+4186:35 0:40 2489+3520:45"},
    {"shake", kStruck, "220:50 262:50 220:50 262:90"},
    {"qmz_begin", kStruck, "740:90 1109:180"},
    {"qmz_confirm", kStruck, "1109:90 1480:180"},
    {"qmz_cancel", kStruck, "1109:90 740:180"},
    {"qmz_ambiguous", kStruck, "932:90 988:180"},
    {"qmz_no_match", kStruck, "740:90 554:240"},
    {"begin_record", kHeld, "1175:180"},
    {"end_record", kHeld, "1175:80 0:60 1175:80"},
    {"begin_video_record", kHeld, "1568:120"},
    {"end_video_record", kHeld, "1568:70 0:60 1568:70"},
    {"vc~invitation-accepted", kStruck, "784:120 1047:120 1319:260"},
    {"vc~ringing", kStruck, "659:180 831:180 988:180 831:500 659:180 831:180 988:180 831:500"},
    {"vc~ended", kStruck, "1047:140 784:140 523:320"},
    {"dtmf-0", kHeld, "941+1336:120"},
    {"dtmf-1", kHeld, "697+1209:120"},
    {"dtmf-2", kHeld, "697+1336:120"},
    {"dtmf-3", kHeld, "697+1477:120"},
    {"dtmf-4", kHeld, "770+1209:120"},
    {"dtmf-5", kHeld, "770+1336:120"},
    {"dtmf-6", kHeld, "770+1477:120"},
    {"dtmf-7", kHeld, "852+1209:120"},
    {"dtmf-8", kHeld, "852+1336:120"},
    {"dtmf-9", kHeld, "852+1477:120"},
    {"dtmf-star", kHeld, "941+1209:120"},
    {"dtmf-pound", kHeld, "941+1477:120"},
    {"long_low_short_high", kHeld, "600:400 0:100 1200:100"},
    {"short_double_high", kHeld, "1200:80 0:80 1200:80"},
    {"short_low_high", kHeld, "600:100 1200:100"},
    {"short_double_low", kHeld, "600:80 0:80 600:80"},
    {"middle_9_short_double_low", kHeld, "900:200 0:80 600:80 0:80 600:80"},
};
constexpr Melody kAlert = {"alert", kStruck, "880+1109:160 1319:420"};

constexpr double kRate = 44100;
constexpr double kLevel = 0.4;

/// A struck note rings on while the next one sounds.
void AddNote(std::vector<double>& sound, size_t start, Timbre timbre, const std::vector<double>& frequencies,
             double seconds) {
  constexpr double kRamp = 0.004, kRinging = 0.35, kDecay = 14;
  const double length = timbre == kStruck ? seconds + kRinging : seconds;
  const auto frames = static_cast<size_t>(length * kRate);
  sound.resize(std::max(sound.size(), start + frames));
  for (size_t i = 0; i < frames; ++i) {
    const double time = i / kRate;
    double gain = std::min({time / kRamp, (length - time) / kRamp, 1.0}) * kLevel / frequencies.size();
    if (timbre == kStruck) gain *= std::exp(-kDecay * time);
    for (const double frequency : frequencies) {
      const double phase = 2 * std::numbers::pi * frequency * time;
      const double overtone = timbre == kStruck ? 0.2 * std::sin(3 * phase) * std::exp(-2 * kDecay * time) : 0;
      sound[start + i] += gain * (std::sin(phase) + overtone);
    }
  }
}

std::vector<double> Play(const Melody& melody) {
  std::vector<double> sound;
  size_t start = 0;
  for (const char* text = melody.notes; *text;) {
    std::vector<double> frequencies;
    char* end;
    do frequencies.push_back(std::strtod(text, &end));
    while (*end == '+' && (text = end + 1));
    const double seconds = std::strtod(end + 1, &end) / 1000;
    text = end;
    if (frequencies[0] != 0) AddNote(sound, start, melody.timbre, frequencies, seconds);
    start += static_cast<size_t>(seconds * kRate);
  }
  return sound;
}

OSStatus Write(const std::string& path, OSType fileType, const std::vector<double>& sound) {
  AudioStreamBasicDescription format = {
      kRate, kFormatID_LinearPCM, kStreamFormat_SignedInteger | kStreamFormat_Packed, 2, 1, 2, 1, 16, 0};
  std::vector<SInt16> samples(sound.size());
  std::ranges::transform(sound, samples.begin(), [](double sample) { return std::lround(sample * 32767); });
  AudioStreamBasicDescription fileFormat = format;
  if (fileType == kFileType_AIFF) fileFormat.formatFlags |= kStreamFormat_BigEndian;

  const QLURLRef url = QLURLCreateWithFilePath(path.c_str(), false);
  ExtAudioFileRef file;
  OSStatus status = ExtAudioFileCreateWithURL(url, fileType, &fileFormat, nullptr,
                                              kNewFile_EraseExisting | kNewFile_NoPageAlignment, &file);
  QLRelease(url);
  if (status != 0) return status;
  status = ExtAudioFileSetProperty(file, kExtFileProperty_ClientDataFormat, sizeof format, &format);
  const AudioBufferList list = {1, {{1, static_cast<UInt32>(samples.size() * 2), samples.data()}}};
  if (status == 0) status = ExtAudioFileWrite(file, static_cast<UInt32>(samples.size()), &list);
  const OSStatus closing = ExtAudioFileDispose(file);
  return status != 0 ? status : closing;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  const std::string folder = argv[1];
  std::filesystem::create_directories(folder + "/New");
  OSStatus status = Write(folder + "/" + kAlert.name + ".aiff", kFileType_AIFF, Play(kAlert));
  for (const Melody& melody : kMelodies) {
    if (status == 0) status = Write(folder + "/" + melody.name + ".hvf", kFileType_HVF, Play(melody));
  }
  if (status != 0) std::fprintf(stderr, "MakeSounds: cannot write (%d)\n", static_cast<int>(status));
  return status != 0;
}
