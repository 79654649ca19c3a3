#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "support/Peer.h"
#include "support/Sine.h"
#include "units/sampler/SineBank.h"

namespace {

constexpr size_t kRate = 44100;
constexpr double kTone = 441;  // Hz

/// Runs a shell command.
PEER(Shell) {
  execl("/bin/sh", "sh", "-c", argument.c_str(), nullptr);
  return 127;
}

/// The library as it is installed, with programs that were built as its users build theirs, in a folder with a tone.
class Examples : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    folder = std::make_unique<TemporaryFolder>();
    std::filesystem::current_path(folder->Path());
    RunTool("cmake --install " SONORIX_BUILD_DIR " --prefix installed >/dev/null");
    setenv("PKG_CONFIG_PATH", (*folder / "installed/" SONORIX_LIBRARY_DIR "/pkgconfig").c_str(), 1);
    setenv("LD_LIBRARY_PATH", (*folder / "installed/" SONORIX_LIBRARY_DIR).c_str(), 1);
    setenv("PATH", (*folder / "installed/bin:" + folder->Path().string() + ":" + getenv("PATH")).c_str(), 1);
    setenv("SONORIX_RUNTIME_DIR", (*folder / "run").c_str(), 1);
    setenv("SONORIX_DEVICE", "file:heard.wav,microphone.wav", 1);
    unsetenv("SONORIX_DATA_DIR");

    RunTool("sox -n -r 44100 -b 16 -c 2 tone.wav synth 1 sine 441 gain -12; ffmpeg -v error -i tone.wav tone.mp3");
    RunTool("sox -n -r 44100 -b 16 -c 2 microphone.wav synth 60 sine 441 gain -12");
  }
  static void TearDownTestSuite() {
    std::filesystem::current_path("/");
    folder = nullptr;
  }

  static void Build(const std::string& source, const std::string& program) {
    const std::string sanitizers = SONORIX_SANITIZE;
    RunTool("gcc -O2 -Wall -Wextra -Werror " + (sanitizers.empty() ? "" : "-fsanitize=" + sanitizers) + " -xc " +
            source + " $(pkg-config --cflags --libs sonorix) -lm -o " + program);
  }

  static inline std::unique_ptr<TemporaryFolder> folder;
};

/// Whether a tenth of a second of the file is nothing but the tone.
bool HasTone(const std::string& path) {
  RunTool("ffmpeg -y -v error -i " + path + " -ac 1 -ar 44100 -f f32le samples");
  const std::vector<UInt8> bytes = ReadWholeFile("samples");
  std::vector<Float32> samples(bytes.size() / sizeof(Float32));
  std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(Float32));
  constexpr size_t kBlock = kRate / 10;
  for (size_t i = 0; i + kBlock <= samples.size(); i += kBlock) {
    const std::vector<double> block(samples.begin() + i, samples.begin() + i + kBlock);
    if (*std::max_element(block.begin(), block.end()) > 0.05 && SignalToNoise(block, kTone / kRate) > 30) return true;
  }
  return false;
}

void AwaitSize(const char* path, size_t bytes) {
  std::error_code isMissing;
  for (int i = 0; i < 3000 && !(std::filesystem::file_size(path, isMissing) > bytes && !isMissing); ++i) usleep(20'000);
}

TEST_F(Examples, DoWhatTheySay) {
  for (const auto& source : std::filesystem::directory_iterator(SONORIX_SOURCE_DIR "/examples")) {
    Build(source.path(), source.path().stem());
  }
  WriteSineBank(*folder);
  const Bytes track = {0, 0x90, 69, 100, 0x81, 0x40, 0x80, 69, 0, 0, 0xFF, 0x2F, 0};  // a second
  WriteWholeFile("tone.mid",
                 Join({Text("MThd"), {0, 0, 0, 6, 0, 0, 0, 1, 0, 96, 'M', 'T', 'r', 'k', 0, 0, 0}, {13}, track}));

  constexpr size_t kSecond = kRate * 4;
  constexpr size_t kSecondOfAAC = 80'000;  // with the room for the file's tables
  constexpr struct {
    const char* command;
    const char* result;
    size_t bytesToRecord = 0;  // before it gets Ctrl-C
  } kExamples[] = {
      {"sound-play tone.wav", "heard.wav"},
      {"midi-play tone.mid sine.sf2", "heard.wav"},
      {"system-sound tone.wav", "heard.wav"},
      {"exec live-effect", "heard.wav", kSecond},
      {"exec sound-record recorded.wav", "recorded.wav", kSecond},
      {"exec sound-record recorded.m4a", "recorded.m4a", kSecondOfAAC},
      {"sound-convert tone.wav converted.m4a 48000", "converted.m4a"},
      {"stream-decode <tone.mp3 | sox -t s16 -r 44100 -c 2 - decoded.wav", "decoded.wav"},
      {"tail -c +5000 tone.mp3 | stream-decode mp3 | sox -t s16 -r 44100 -c 2 - joined.wav", "joined.wav"},
      {"effect tone.wav echo.wav", "echo.wav"},
  };
  for (const auto& [command, result, bytesToRecord] : kExamples) {
    SCOPED_TRACE(command);
    Peer server("Shell", "exec plenumd");
    ASSERT_EQ(server.Hear(), "plenumd: ready, playing on file:heard.wav,microphone.wav");
    Peer example("Shell", command);
    if (bytesToRecord > 0) {
      AwaitSize(result, bytesToRecord);
      example.Signal(SIGINT);
    }
    EXPECT_EQ(example.Wait(), 0);
    server.Signal(SIGTERM);
    EXPECT_EQ(server.Wait(), 0);
    EXPECT_TRUE(HasTone(result));
  }
}

TEST_F(Examples, KeepSpeakersInTheirPlaces) {
  Build(SONORIX_SOURCE_DIR "/examples/sound-convert.c", "sound-convert");
  RunTool("ffmpeg -v error -y -i tone.wav -af 'pan=5.1|FC=c0' -c:a aac centre.m4a");
  RunTool("sound-convert centre.m4a centre.wav; sox centre.wav third.wav remix 3");
  EXPECT_TRUE(HasTone("third.wav"));
}

TEST_F(Examples, LeaveTheirInputAlone) {
  for (const std::string name : {"sound-convert", "effect"}) {
    Build(SONORIX_SOURCE_DIR "/examples/" + name + ".c", name);
    RunTool("cp tone.wav same.wav; ln -sf same.wav link.wav; ! " + name + " same.wav link.wav 2>&1");
    EXPECT_EQ(ReadWholeFile("same.wav"), ReadWholeFile("tone.wav")) << name;
  }
}

TEST_F(Examples, EndWithTheMediaServer) {
  for (const std::string command : {"sound-play microphone.wav", "sound-record recorded.wav", "live-effect"}) {
    SCOPED_TRACE(command);
    const std::string name = command.substr(0, command.find(' '));
    Build(SONORIX_SOURCE_DIR "/examples/" + name + ".c", name);
    Peer server("Shell", "exec plenumd");
    server.Hear();
    Peer example("Shell", "exec " + command + " 2>said");
    AwaitSize("heard.wav", kRate);
    server.Kill();
    EXPECT_EQ(example.Wait(), 1);
    EXPECT_THAT(RunTool("cat said"), testing::ContainsRegex("(^|\n)cannot "));
  }
}

TEST_F(Examples, PlayThoughNobodyReadsTheServersLog) {
  Build(SONORIX_SOURCE_DIR "/examples/sound-play.c", "sound-play");
  RunTool("rm -f heard.wav; mkfifo log");
  Peer server("Shell", "true <log & exec plenumd >log 2>&1");
  RunTool("for i in $(seq 100); do sound-play tone.wav 2>/dev/null && break; sleep 0.1; done");
  server.Signal(SIGTERM);
  EXPECT_EQ(server.Wait(), 0);
  EXPECT_TRUE(HasTone("heard.wav"));
}

TEST_F(Examples, SayWhatIsMissing) {
  Build(SONORIX_SOURCE_DIR "/examples/sound-play.c", "sound-play");
  const std::string output = RunTool("sound-play tone.wav 2>&1 || true");
  EXPECT_THAT(output, testing::HasSubstr("AudioQueue will not be usable: start plenumd\n"));
  EXPECT_THAT(output, testing::HasSubstr("cannot reach the media server: 268435459\n"));
  EXPECT_EQ(RunTool("sound-play . 2>&1 || true"), "cannot open the file: 'typ?'\n");
}

TEST_F(Examples, BeginWithTheOneInTheReadMe) {
  RunTool("sed -n '/^```c$/,/^```$/{/^```/!p}' " SONORIX_SOURCE_DIR "/README.md >loud.c");
  Build("loud.c", "loud");
  EXPECT_EQ(RunTool("loud tone.wav"), "peak: -12.0 dB\n");
}

}  // namespace
