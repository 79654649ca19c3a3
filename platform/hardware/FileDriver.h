#pragma once

#include <string>

#include "platform/hardware/HostPacedDriver.h"
#include "platform/hardware/WaveFile.h"

/// Writes what is played to a WAVE file at the pace of the host's clock, and hears another one, then silence.
class FileDriver final : public HostPacedDriver {
 public:
  /// The device has the format of the file that it hears, or 44,100 Hz and 16-bit stereo without one, but it never
  /// plays in mono. Throws std::system_error.
  static std::unique_ptr<DeviceDriver> Make(const std::string& outputPath, const std::string& inputPath);

  FileDriver(const AudioStreamBasicDescription& format, const std::string& outputPath,
             std::unique_ptr<WaveReader> input);

  void Read(SInt64 position, AudioBufferList& input) override;
  void Write(SInt64 position, const AudioBufferList& output) override;

 private:
  std::unique_ptr<WaveReader> mInput;
  std::unique_ptr<WaveWriter> mOutput;
};
