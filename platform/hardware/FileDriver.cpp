#include "platform/hardware/FileDriver.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <system_error>

namespace {

/// A mono device would play stereo louder than it can.
AudioStreamBasicDescription OutputFor(const AudioStreamBasicDescription& input) {
  return PCMStreamFormat(input.sampleRate, std::max<UInt32>(input.channelsPerFrame, 2), input.bitsPerChannel,
                         input.formatFlags & kStreamFormat_Float);
}

DeviceSetup SetupFor(const AudioStreamBasicDescription& input) {
  DeviceSetup setup = PlainSetup(input);
  setup.output.streams = {OutputFor(input)};
  return setup;
}

}  // namespace

std::unique_ptr<DeviceDriver> FileDriver::Make(const std::string& outputPath, const std::string& inputPath) {
  std::unique_ptr<WaveReader> input;
  if (!inputPath.empty()) {
    input = std::make_unique<WaveReader>(inputPath);
    std::error_code error;
    if (std::filesystem::equivalent(outputPath, inputPath, error)) {
      throw std::system_error(EEXIST, std::generic_category(), inputPath + " is to be read and written");
    }
  }
  const auto format = input ? input->Format() : PCMStreamFormat(44100, 2, 16);
  if (!IsPossibleSampleRate(format.sampleRate) || format.channelsPerFrame > kMostStreamBuffers) {
    throw std::runtime_error("no device has the format of " + inputPath);
  }
  return std::make_unique<FileDriver>(format, outputPath, std::move(input));
}

FileDriver::FileDriver(const AudioStreamBasicDescription& format, const std::string& outputPath,
                       std::unique_ptr<WaveReader> input)
    : HostPacedDriver(SetupFor(format), Formats::kFixed),
      mInput(std::move(input)),
      mOutput(std::make_unique<WaveWriter>(outputPath, OutputFor(format))) {}

void FileDriver::Read(SInt64, AudioBufferList& input) {
  if (mInput) mInput->Read(input.buffers[0].data, input.buffers[0].dataByteSize);
}

void FileDriver::Write(SInt64, const AudioBufferList& output) {
  if (!mOutput) return;
  try {
    mOutput->Write(output.buffers[0].data, output.buffers[0].dataByteSize);
  } catch (const std::system_error& error) {
    std::fprintf(stderr, "Sonorix: %s. The rest of what is played is lost.\n", error.what());
    mOutput.reset();
  }
}
