#include <poll.h>
#include <unistd.h>

#include <cstring>
#include <iostream>
#include <random>
#include <sstream>
#include <vector>

#include "Quillon/Quillon.h"
#include "Sonorix/Sonorix.h"
#include "SteadySound.h"
#include "support/Peer.h"

// Applications sound on the right side only: the left one belongs to the steady player. They end with 0 when they are
// told to. A status is no fault of theirs, since on a busy machine calls run out of time; the wrong samples are.

namespace {

constexpr int kWrongSamples = 3;

/// What an application does next.
class Chance {
 public:
  explicit Chance(const std::string& seed) : mNumbers(static_cast<UInt32>(std::stoul(seed))) {}

  UInt32 Below(UInt32 end) { return mNumbers() % end; }
  template <class Value>
  Value OneOf(std::initializer_list<Value> values) {
    return values.begin()[Below(static_cast<UInt32>(values.size()))];
  }
  /// Serves the main run loop meanwhile. False when the application is to end.
  bool GoesOn(UInt32 mostMilliseconds) {
    QLRunLoopRunInMode(nullptr, Below(mostMilliseconds) / 1000.0, false);
    pollfd input{STDIN_FILENO, POLLIN, 0};
    return poll(&input, 1, 0) == 0;
  }

 private:
  std::minstd_rand mNumbers;
};

AudioStreamBasicDescription PCM(Float64 rate, UInt32 bits, UInt32 channels) {
  const UInt32 frameBytes = channels * bits / 8;
  const UInt32 flags = bits == 32 ? kStreamFormat_Float : kStreamFormat_SignedInteger;
  return {rate, kFormatID_LinearPCM, flags | kStreamFormat_Packed, frameBytes, 1, frameBytes, channels, bits, 0};
}

/// A quiet sawtooth in every second sample.
void FillRight(void* data, UInt32 bytes, bool isFloat) {
  const auto fill = [&](auto* samples, auto most) {
    for (UInt32 i = 0; i < bytes / sizeof *samples; ++i) samples[i] = i % 2 ? i % 200 * most / 200 : 0;
  };
  if (isFloat) {
    fill(static_cast<Float32*>(data), 0.01f);
  } else {
    fill(static_cast<SInt16*>(data), SInt16{150});
  }
}

void PlayAgain(void*, AudioQueueRef queue, AudioQueueBufferRef buffer) {
  AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
}

void RecordAgain(void*, AudioQueueRef queue, AudioQueueBufferRef buffer, const AudioTimeStamp*, UInt32,
                 const AudioStreamPacketDescription*) {
  AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
}

/// Starts, pauses, stops and resets a queue until it is time for another one. False when the application is to end.
bool UseQueue(AudioQueueRef queue, Chance& chance) {
  bool goesOn = true;
  for (UInt32 i = chance.Below(12); goesOn && i < 12; ++i) {
    switch (chance.Below(8)) {
      case 0:
        AudioQueuePause(queue);
        break;
      case 1:
        AudioQueueStop(queue, chance.Below(2));
        break;
      case 2:
        AudioQueueReset(queue);
        break;
      case 3:
        AudioQueueSetParameter(queue, kQueueParameter_VolumeRampTime, chance.Below(100) / 100.0f);
        break;
      case 4:
        AudioQueueSetParameter(queue, kQueueParameter_Volume, chance.Below(100) / 100.0f);
        break;
      default:
        AudioQueueStart(queue, nullptr);
    }
    goesOn = chance.GoesOn(400);
  }
  return goesOn;
}

}  // namespace

PEER(Player) {
  Chance chance(argument);
  for (bool goesOn = true; goesOn;) {
    const auto format = PCM(chance.OneOf({8000, 22050, 44100, 48000}), chance.OneOf({16, 32}), 2);
    AudioQueueRef queue;
    if (AudioQueueNewOutput(&format, PlayAgain, nullptr, nullptr, nullptr, 0, &queue) != 0) {
      goesOn = chance.GoesOn(100);
      continue;
    }
    if (chance.Below(4) == 0) {
      const UInt32 enable = 1;
      AudioQueueSetProperty(queue, kQueueProperty_EnableTimePitch, &enable, sizeof enable);
      AudioQueueSetParameter(queue, kQueueParameter_PlayRate, 0.5f + chance.Below(100) / 100.0f);
    }
    for (int i = 0; i < 3; ++i) {
      AudioQueueBufferRef buffer;
      if (AudioQueueAllocateBuffer(queue, format.bytesPerFrame * (1000 + chance.Below(20000)), &buffer) != 0) continue;
      buffer->byteSize = buffer->capacity;
      FillRight(buffer->data, buffer->byteSize, format.bitsPerChannel == 32);
      AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
    }
    goesOn = UseQueue(queue, chance);
    AudioQueueDispose(queue, chance.Below(2));
  }
  return 0;
}

PEER(Recorder) {
  Chance chance(argument);
  for (bool goesOn = true; goesOn;) {
    const auto format = PCM(chance.OneOf({8000, 16000, 44100}), chance.OneOf({16, 32}), chance.OneOf({1, 2}));
    AudioQueueRef queue;
    if (AudioQueueNewInput(&format, RecordAgain, nullptr, nullptr, nullptr, 0, &queue) != 0) {
      goesOn = chance.GoesOn(100);
      continue;
    }
    for (int i = 0; i < 3; ++i) {
      AudioQueueBufferRef buffer;
      if (AudioQueueAllocateBuffer(queue, format.bytesPerFrame * (1000 + chance.Below(10000)), &buffer) != 0) continue;
      AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
    }
    goesOn = UseQueue(queue, chance);
    AudioQueueDispose(queue, chance.Below(2));
  }
  return 0;
}

/// Renders in every cycle of the device, and may hear it.
PEER(Instrument) {
  Chance chance(argument);
  const auto render = [](void*, UInt32*, const AudioTimeStamp*, UInt32, UInt32, AudioBufferList* data) -> OSStatus {
    FillRight(data->buffers[0].data, data->buffers[0].dataByteSize, false);
    return 0;
  };
  for (bool goesOn = true; goesOn;) {
    const AudioComponentDescription output{kComponentType_OutputUnit, kUnitSubtype_RemoteIO,
                                           kComponentManufacturer_Quorvel, 0, 0};
    AudioUnit unit;
    if (AudioComponentInstanceNew(AudioComponentFindNext(nullptr, &output), &unit) != 0) {
      goesOn = chance.GoesOn(100);
      continue;
    }
    const AURenderCallbackRecord callback{render, nullptr};
    AudioUnitSetProperty(unit, kUnitProperty_RenderCallback, kUnitScope_Input, 0, &callback, sizeof callback);
    const UInt32 hears = chance.Below(2);
    AudioUnitSetProperty(unit, kUnitProperty_SideEnabled, kUnitScope_Input, 1, &hears, sizeof hears);
    for (UInt32 i = chance.Below(6); goesOn && i < 6; ++i) {
      AudioOutputUnitStart(unit);
      goesOn = chance.GoesOn(1000);
      if (chance.Below(2)) AudioOutputUnitStop(unit);
    }
    AudioComponentInstanceDispose(unit);
  }
  return 0;
}

/// Has the server decode a recording of speech, which is the same every time.
PEER(Converter) {
  std::istringstream words(argument);
  std::string seed, folder;
  words >> seed >> folder;
  Chance chance(seed);
  std::vector<SInt16> first;
  do {
    const QLURLRef url = QLURLCreateWithFilePath((folder + "/speech.amr").c_str(), false);
    ExtAudioFileRef file;
    const OSStatus opened = ExtAudioFileOpenURL(url, &file);
    QLRelease(url);
    if (opened != 0) {
      std::cerr << "speech.amr cannot be read: " << opened << std::endl;
      return 1;
    }
    const auto format = PCM(8000, 16, 1);
    OSStatus status = ExtAudioFileSetProperty(file, kExtFileProperty_ClientDataFormat, sizeof format, &format);
    std::vector<SInt16> speech;
    UInt32 frames = 1;
    while (status == 0 && frames != 0) {
      std::vector<SInt16> block(100 + chance.Below(8000));
      AudioBufferList list{1, {{1, static_cast<UInt32>(block.size() * sizeof block[0]), block.data()}}};
      frames = static_cast<UInt32>(block.size());
      status = ExtAudioFileRead(file, &frames, &list);
      speech.insert(speech.end(), block.begin(), block.begin() + frames);
    }
    ExtAudioFileDispose(file);
    if (status != 0) continue;
    if (first.empty()) first = speech;
    if (speech != first || speech.empty()) {
      std::cerr << "speech.amr sounds different: " << speech.size() << " and " << first.size() << " frames"
                << std::endl;
      return kWrongSamples;
    }
  } while (chance.GoesOn(100));
  return 0;
}

/// Plays system sounds.
PEER(Beeper) {
  std::istringstream words(argument);
  std::string seed, folder;
  words >> seed >> folder;
  Chance chance(seed);
  const std::string path = folder + "/beep.wav";
  const auto ended = [](SystemSoundID, void*) {};
  for (bool goesOn = true; goesOn;) {
    SystemSoundID sound;
    if (AudioServicesCreateSystemSoundIDWithPath(path.c_str(), static_cast<SInt32>(path.size()), &sound) != 0) {
      goesOn = chance.GoesOn(100);
      continue;
    }
    if (chance.Below(2)) AudioServicesAddSystemSoundCompletion(sound, nullptr, nullptr, ended, nullptr);
    for (UInt32 i = chance.Below(8); goesOn && i < 8; ++i) {
      switch (chance.Below(4)) {
        case 0:
          AudioServicesStartSystemSound(sound);
          break;
        case 1:
          AudioServicesStopSystemSound(sound, chance.Below(2));
          break;
        default:
          AudioServicesPlaySystemSound(sound);
      }
      goesOn = chance.GoesOn(300);
    }
    if (chance.Below(2)) AudioServicesDisposeSystemSoundID(sound);
  }
  return 0;
}

/// Plays the steady sound until it is told to end. So much is enqueued and decoded ahead that this process and the
/// server's decoder may be late by half a minute.
PEER(SteadyPlayer) {
  constexpr int kBuffers = 30;
  const auto format = PCM(SteadySound::kSampleRate, 16, 2);
  AudioQueueRef queue;
  OSStatus status = AudioQueueNewOutput(&format, PlayAgain, nullptr, nullptr, nullptr, 0, &queue);
  const auto ahead = static_cast<UInt32>(30 * SteadySound::kSampleRate);
  if (status == 0) status = AudioQueueSetProperty(queue, kQueueProperty_DecodeBufferFrames, &ahead, sizeof ahead);
  for (int i = 0; status == 0 && i < kBuffers; ++i) {
    AudioQueueBufferRef buffer;
    status = AudioQueueAllocateBuffer(queue, SteadySound::kPeriod * format.bytesPerFrame, &buffer);
    if (status != 0) break;
    buffer->byteSize = buffer->capacity;
    auto* sample = static_cast<SInt16*>(buffer->data);
    for (UInt32 frame = 0; frame < SteadySound::kPeriod; ++frame, sample += 2) {
      sample[0] = SteadySound::At(frame);
      sample[1] = 0;
    }
    status = AudioQueueEnqueueBuffer(queue, buffer, 0, nullptr);
  }
  if (status == 0) status = AudioQueueStart(queue, nullptr);
  std::cout << status << std::endl;
  std::string line;
  std::getline(std::cin, line);
  AudioQueueDispose(queue, true);
  return 0;
}
