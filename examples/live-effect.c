/* Plays what the microphone hears, with an echo, until it gets Ctrl-C. Wear headphones.

     live-effect

   The media server plays and records: start plenumd first. */

#include <Sonorix/Sonorix.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

enum { kOutput = 0, kInput = 1, kChannels = 2, kDelayFrames = 11025 };

static const AudioStreamBasicDescription kSamples = {
    44100, kFormatID_LinearPCM, kStreamFormat_Float | kStreamFormat_Packed, 8, 1, 8, kChannels, 32, 0};

typedef struct Echo {
  AudioUnit unit;
  UInt32 position;
  Float32 delayed[kDelayFrames * kChannels];
} Echo;

static void Check(OSStatus status, const char* what) {
  if (status == 0) return;
  fprintf(stderr, "cannot %s: %d\n", what, (int)status);
  exit(1);
}

/* The unit wants sound to play, in every cycle of the device. This is no place to wait, allocate or print. */
static OSStatus Render(void* clientData, UInt32* ioActionFlags, const AudioTimeStamp* time, UInt32 bus, UInt32 frames,
                       AudioBufferList* data) {
  (void)bus;
  Echo* echo = clientData;
  const OSStatus status = AudioUnitRender(echo->unit, ioActionFlags, time, kInput, frames, data);
  if (status != 0) return status;
  Float32* samples = data->buffers[0].data;
  for (UInt32 i = 0; i < frames * kChannels; ++i) {
    Float32* delayed = &echo->delayed[echo->position];
    samples[i] += *delayed / 2;
    *delayed = samples[i];
    echo->position = (echo->position + 1) % (kDelayFrames * kChannels);
  }
  *ioActionFlags &= ~(UInt32)kRenderAction_OutputIsSilence; /* the echo goes on when the microphone is silent */
  return 0;
}

static volatile sig_atomic_t gInterrupted;
static void Interrupt(int signal) {
  (void)signal;
  gInterrupted = 1;
}

int main(void) {
  signal(SIGINT, Interrupt);
  static Echo echo;
  const AudioComponentDescription kind = {kComponentType_OutputUnit, kUnitSubtype_RemoteIO,
                                          kComponentManufacturer_Quorvel, 0, 0};
  const AURenderCallbackRecord callback = {Render, &echo};
  const UInt32 isEnabled = 1;
  Check(AudioComponentInstanceNew(AudioComponentFindNext(NULL, &kind), &echo.unit), "make the unit");
  Check(AudioUnitSetProperty(echo.unit, kUnitProperty_SideEnabled, kUnitScope_Input, kInput, &isEnabled,
                             sizeof isEnabled),
        "record");
  Check(AudioUnitSetProperty(echo.unit, kUnitProperty_StreamFormat, kUnitScope_Output, kInput, &kSamples,
                             sizeof kSamples),
        "choose the format that is recorded");
  Check(AudioUnitSetProperty(echo.unit, kUnitProperty_StreamFormat, kUnitScope_Input, kOutput, &kSamples,
                             sizeof kSamples),
        "choose the format that is played");
  Check(AudioUnitSetProperty(echo.unit, kUnitProperty_RenderCallback, kUnitScope_Input, kOutput, &callback,
                             sizeof callback),
        "give it sound");
  Check(AudioOutputUnitStart(echo.unit), "reach the media server");

  printf("Ctrl-C ends\n");
  while (!gInterrupted) {
    usleep(100000);
    UInt32 isRunning = 0, size = sizeof isRunning;
    AudioUnitGetProperty(echo.unit, kUnitProperty_IsRunning, kUnitScope_Global, 0, &isRunning, &size);
    /* The media server has ended. This waits a little for the next one. */
    if (!isRunning) Check(AudioOutputUnitStart(echo.unit), "reach the media server any more");
  }
  AudioOutputUnitStop(echo.unit);
  AudioComponentInstanceDispose(echo.unit);
  return 0;
}
