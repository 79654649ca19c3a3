/*
 * Turns the identifier of a system sound into the path of its file. An identifier from the second
 * set of message tones is first mapped onto the first set, then looked up in a constant table
 * whose rows cover ranges of identifiers. The row's name, or its variant for square machines,
 * serves as a printf format for the sound's number, and the folder and the ending .hvf are put
 * around the result. The alert sound bypasses the table. Nothing here checks that the sound file
 * itself exists.
 */
#include "services/BuiltInSounds.h"

#include <strings.h>

#include <cstdio>
#include <cstring>
#include <filesystem>

#include "platform/hardware/DeviceInformation.h"
#include "platform/runtime/QLPropertyListFile.h"

namespace {

/// The sounds of a range of identifiers. A format for their number makes the names of more than one.
struct Row {
  // Both ends belong to the range.
  SystemSoundID first;
  SystemSoundID last;
  const char* name;                  // null for sounds without a file
  const char* squareName = nullptr;  // on machines of the square kind
  // The number of the first sound in the range; the others count up from it. With 2 for 1008 to
  // 1010 the names end in 2, 3 and 4.
  UInt32 firstNumber = 0;
};

// The first row that contains an identifier wins, so ranges must not overlap. Names are used as
// formats: a percent sign may stand there only for the one unsigned number. Gaps such as 1018 and
// 1019 mean that there is no such sound, while a row with a null name means a sound that has no
// file.
constexpr Row kSounds[] = {
    {1000, 1000, "new-mail"},
    {1001, 1001, "mail-sent"},
    {1002, 1002, "Voicemail"},
    {1003, 1003, "ReceivedMessage"},
    {1004, 1004, "SentMessage"},
    {1005, 1005, "alarm", "sq_alarm"},
    {1006, 1006, "low_power"},
    {1007, 1007, "sms-received1"},
    {1008, 1010, "sms-received%u", nullptr, 2},
    {1011, 1011, nullptr},
    {1012, 1012, "sms-received1"},
    {1013, 1014, "sms-received%u", nullptr, 5},
    {1015, 1015, "Voicemail"},
    {1016, 1016, "post_sent"},
    {1017, 1017, "alarm", "sq_alarm"},
    {1020, 1036, "New/tone-%02u", nullptr, 1},
    {1050, 1050, "ussd"},
    {1051, 1051, "SIMToolkitCallDropped"},
    {1052, 1052, "SIMToolkitGeneralBeep"},
    {1053, 1053, "SIMToolkitNegativeACK"},
    {1054, 1054, "SIMToolkitPositiveACK"},
    {1055, 1055, "SIMToolkitSMS"},
    {1057, 1057, "Tink"},
    {1070, 1070, "ct-busy"},
    {1071, 1071, "ct-congestion"},
    {1072, 1072, "ct-path-ack"},
    {1073, 1073, "ct-error"},
    {1074, 1074, "ct-call-waiting"},
    {1075, 1075, "ct-keytone2"},
    {1100, 1100, "lock", "sq_lock"},
    {1101, 1101, "unlock", "sq_lock"},
    {1102, 1102, nullptr},
    {1103, 1103, "Tink", "sq_tock"},
    {1104, 1105, "Tock", "sq_tock"},
    {1106, 1106, "beep-beep", "sq_beep-beep"},
    {1107, 1107, "RingerChanged"},
    {1108, 1108, "photoShutter"},
    {1109, 1109, "shake"},
    {1110, 1110, "qmz_begin"},
    {1111, 1111, "qmz_confirm"},
    {1112, 1112, "qmz_cancel"},
    {1113, 1113, "begin_record"},
    {1114, 1114, "end_record"},
    {1115, 1115, "qmz_ambiguous"},
    {1116, 1116, "qmz_no_match"},
    {1117, 1117, "begin_video_record"},
    {1118, 1118, "end_video_record"},
    {1150, 1150, "vc~invitation-accepted"},
    {1151, 1151, "vc~ringing"},
    {1152, 1152, "vc~ended"},
    {1153, 1153, "ct-call-waiting"},
    {1154, 1154, "vc~ringing"},
    {1200, 1209, "dtmf-%u"},
    {1210, 1210, "dtmf-star"},
    {1211, 1211, "dtmf-pound"},
    {1254, 1254, "long_low_short_high"},
    {1255, 1255, "short_double_high"},
    {1256, 1256, "short_low_high"},
    {1257, 1258, "short_double_low"},
    {1259, 1259, "middle_9_short_double_low"},
    {1300, 1300, "Voicemail"},
    {1301, 1301, "ReceivedMessage"},
    {1302, 1302, "new-mail"},
    {1303, 1303, "mail-sent"},
    {1304, 1304, "alarm", "sq_alarm"},
    {1305, 1305, "lock", "sq_lock"},
    {1306, 1306, "Tock", "sq_tock"},
    {1350, 1351, nullptr},
    {kLastBuiltInSound, kLastBuiltInSound, nullptr},
};

/// The second set of message tones repeats the first.
SystemSoundID WithoutRepetition(SystemSoundID sound) {
  // 1307 becomes 1007 and 1336 becomes 1036. 1316 keeps its number, for which the table has no
  // row, so it does not turn into 1016.
  const bool isRepeated = sound >= 1307 && sound <= 1336 && sound != 1316;
  return isRepeated ? sound - 300 : sound;
}

bool IsSquareMachine() {
  // Asked once per process, since the model cannot change while it runs. A failed query counts as
  // not square.
  static const bool isSquare = [] {
    char model[64] = {};
    return sysctlbyname("hw.model", model, sizeof model) == 0 && strcasestr(model, "W27");
  }();
  return isSquare;
}

/// Where the sounds lie that come with the system.
std::string SystemSoundFolder() {
  const std::string folder = QLDataFolder() + "/sounds";  // a link, once the library is installed
  std::error_code error;
  // With an error code canonical reports failure instead of throwing, for example when the folder
  // does not exist; the unresolved path is then used.
  const std::filesystem::path real = std::filesystem::canonical(folder, error);
  return error ? folder : real.string();
}

}  // namespace

std::string AlertSoundPath() { return SystemSoundFolder() + "/alert.aiff"; }

bool GetFileNameForThisAction(SystemSoundID sound, std::string& outPath) {
  // Cleared first, so that an empty path next to true can only mean a sound without a file.
  outPath.clear();
  const SystemSoundID wanted = WithoutRepetition(sound);
  for (const Row& row : kSounds) {
    if (wanted < row.first || wanted > row.last) continue;
    if (!row.name) return true;
    char name[64];
    // The machine is asked about only for rows that have a square name.
    const char* const format = row.squareName && IsSquareMachine() ? row.squareName : row.name;
    // 1322 arrives here as 1022: 1022 - 1020 + 1 is 3, which makes New/tone-03. A name without a
    // format ignores the number.
    std::snprintf(name, sizeof name, format, wanted - row.first + row.firstNumber);
    outPath = SystemSoundFolder() + "/" + name + ".hvf";
    return true;
  }
  return false;
}
