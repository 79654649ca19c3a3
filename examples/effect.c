/* An effect of one's own in a graph of units: gives a sound file an echo.

     effect INPUT OUTPUT.wav [STRENGTH]

   The strength is that of the echo, from 0 to 1. */

#include <Sonorix/Sonorix.h>
#include <ctype.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>

enum { kChannels = 2, kFramesAtOnce = 1024, kDelayFrames = 11025, kParameter_Strength = 0 };

static void Check(OSStatus status, const char* what) {
  if (status == 0) return;
  const unsigned char code[] = {status >> 24, status >> 16, status >> 8, status, 0};
  if (isprint(code[0]) && isprint(code[1]) && isprint(code[2]) && isprint(code[3])) {
    fprintf(stderr, "cannot %s: '%s'\n", what, (const char*)code);
  } else {
    fprintf(stderr, "cannot %s: %d\n", what, (int)status);
  }
  exit(1);
}

/* What all here speak. */
static const AudioStreamBasicDescription kSamples = {
    44100, kFormatID_LinearPCM, kStreamFormat_Float | kStreamFormat_Packed, 8, 1, 8, kChannels, 32, 0};

/* The effect. The interface comes first, so that its address is the effect's. */
typedef struct Echo {
  AudioComponentPlugInInterface interface;
  AudioUnitConnection connection;
  AURenderCallbackRecord callback;
  Float32 strength;
  UInt32 position;
  Float32 delayed[kDelayFrames * kChannels];
} Echo;

static OSStatus Open(AudioComponentPlugInInterface* self, AudioComponentInstance instance) {
  (void)self, (void)instance;
  return 0;
}

static OSStatus Close(AudioComponentPlugInInterface* self) {
  free(self);
  return 0;
}

static OSStatus Reset(Echo* echo, UInt32 scope, UInt32 element) {
  (void)scope, (void)element;
  memset(echo->delayed, 0, sizeof echo->delayed);
  return 0;
}

static OSStatus Initialize(Echo* echo) { return Reset(echo, kUnitScope_Global, 0); }
static OSStatus Uninitialize(Echo* echo) {
  (void)echo;
  return 0;
}

/* Whoever is connected behind the effect asks for its format. */
static OSStatus GetProperty(Echo* echo, UInt32 id, UInt32 scope, UInt32 element, void* data, UInt32* ioSize) {
  (void)echo, (void)scope, (void)element;
  if (id != kUnitProperty_StreamFormat) return kUnitError_InvalidProperty;
  if (data && *ioSize < sizeof kSamples) return kUnitError_InvalidPropertyValue;
  if (data) memcpy(data, &kSamples, sizeof kSamples);
  *ioSize = sizeof kSamples;
  return 0;
}

/* The sound comes from another unit or from a function of the application. */
static OSStatus SetProperty(Echo* echo, UInt32 id, UInt32 scope, UInt32 element, const void* data, UInt32 size) {
  (void)scope, (void)element;
  if (id == kUnitProperty_Connection && size >= sizeof echo->connection) {
    memcpy(&echo->connection, data, sizeof echo->connection);
  } else if (id == kUnitProperty_RenderCallback && size >= sizeof echo->callback) {
    memcpy(&echo->callback, data, sizeof echo->callback);
  } else {
    return kUnitError_InvalidProperty;
  }
  return 0;
}

static OSStatus SetParameter(Echo* echo, UInt32 id, UInt32 scope, UInt32 element, Float32 value, UInt32 offset) {
  (void)scope, (void)element, (void)offset;
  if (id != kParameter_Strength) return kUnitError_InvalidParameter;
  echo->strength = value;
  return 0;
}

static OSStatus Render(Echo* echo, UInt32* ioActionFlags, const AudioTimeStamp* time, UInt32 bus, UInt32 frames,
                       AudioBufferList* data) {
  UInt32 noFlags = 0;
  OSStatus status = kUnitError_NoConnection;
  if (echo->callback.procedure) {
    status = echo->callback.procedure(echo->callback.clientData, ioActionFlags ? ioActionFlags : &noFlags, time, bus,
                                      frames, data);
  } else if (echo->connection.sourceUnit) {
    status =
        AudioUnitRender(echo->connection.sourceUnit, ioActionFlags, time, echo->connection.sourceOutput, frames, data);
  }
  if (status != 0) return status;
  Float32* samples = data->buffers[0].data;
  for (UInt32 i = 0; i < frames * kChannels; ++i) {
    Float32* delayed = &echo->delayed[echo->position];
    samples[i] += *delayed * echo->strength;
    *delayed = samples[i];
    echo->position = (echo->position + 1) % (kDelayFrames * kChannels);
  }
  return 0;
}

static AudioComponentMethod Lookup(SInt16 selector) {
  switch (selector) {
    case kUnitSelector_Initialize:
      return (AudioComponentMethod)Initialize;
    case kUnitSelector_Uninitialize:
      return (AudioComponentMethod)Uninitialize;
    case kUnitSelector_GetProperty:
      return (AudioComponentMethod)GetProperty;
    case kUnitSelector_SetProperty:
      return (AudioComponentMethod)SetProperty;
    case kUnitSelector_SetParameter:
      return (AudioComponentMethod)SetParameter;
    case kUnitSelector_Reset:
      return (AudioComponentMethod)Reset;
    case kUnitSelector_Render:
      return (AudioComponentMethod)Render;
    default:
      return NULL;
  }
}

static AudioComponentPlugInInterface* NewEcho(const AudioComponentDescription* description) {
  (void)description;
  Echo* echo = calloc(1, sizeof *echo);
  const AudioComponentPlugInInterface interface = {Open, Close, Lookup, NULL};
  if (echo) echo->interface = interface;
  return &echo->interface;
}

/* Where the graph's sound comes from. After the end of the file there is silence. */
static OSStatus ReadFile(void* file, UInt32* ioActionFlags, const AudioTimeStamp* time, UInt32 bus, UInt32 frames,
                         AudioBufferList* data) {
  (void)ioActionFlags, (void)time, (void)bus;
  memset(data->buffers[0].data, 0, data->buffers[0].dataByteSize);
  return ExtAudioFileRead(file, &frames, data);
}

/* Also when one is a link to the other. */
static int IsSameFile(const char* one, const char* other) {
  struct stat a, b;
  return stat(one, &a) == 0 && stat(other, &b) == 0 && a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

int main(int argc, char** argv) {
  if (argc < 3 || IsSameFile(argv[1], argv[2])) {
    return fprintf(stderr, "usage: %s INPUT OUTPUT.wav [STRENGTH]\nOUTPUT is another file\n", argv[0]), 2;
  }
  QLURLRef inputURL = QLURLCreateWithFilePath(argv[1], false), outputURL = QLURLCreateWithFilePath(argv[2], false);
  ExtAudioFileRef input, output;
  Check(ExtAudioFileOpenURL(inputURL, &input), "open the input");
  Check(ExtAudioFileSetProperty(input, kExtFileProperty_ClientDataFormat, sizeof kSamples, &kSamples), "read samples");
  SInt64 framesLeft;
  UInt32 size = sizeof framesLeft;
  Check(ExtAudioFileGetProperty(input, kExtFileProperty_NumberFrames, &size, &framesLeft), "measure the input");
  Check(ExtAudioFileCreateWithURL(outputURL, kFileType_WAVE, &kSamples, NULL, kNewFile_EraseExisting, &output),
        "create the output");

  const AudioComponentDescription echoKind = {kComponentType_EffectUnit, SONORIX_4CC("echo"), SONORIX_4CC("mine"), 0,
                                              0};
  const AudioComponentDescription outputKind = {kComponentType_OutputUnit, kUnitSubtype_GenericOutput,
                                                kComponentManufacturer_Quorvel, 0, 0};
  QLStringRef name = QLStringCreateWithUTF8("Echo");
  AudioComponentRegister(&echoKind, name, 1, NewEcho);
  QLRelease(name);

  AUGraph graph;
  AUNode echoNode, outputNode;
  AudioUnit echo, last;
  const AURenderCallbackRecord source = {ReadFile, input};
  Check(NewAUGraph(&graph), "make a graph");
  Check(AUGraphAddNode(graph, &echoKind, &echoNode), "add the effect");
  Check(AUGraphAddNode(graph, &outputKind, &outputNode), "add the output unit");
  Check(AUGraphConnectNodeInput(graph, echoNode, 0, outputNode, 0), "connect them");
  Check(AUGraphSetNodeInputCallback(graph, echoNode, 0, &source), "give it sound");
  Check(AUGraphOpen(graph), "open the graph");
  Check(AUGraphNodeInfo(graph, echoNode, NULL, &echo), "find the effect");
  Check(AUGraphNodeInfo(graph, outputNode, NULL, &last), "find the output unit");
  Check(AudioUnitSetProperty(last, kUnitProperty_StreamFormat, kUnitScope_Output, 0, &kSamples, sizeof kSamples),
        "choose the format");
  Check(AudioUnitSetParameter(echo, kParameter_Strength, kUnitScope_Global, 0, argc > 3 ? (Float32)atof(argv[3]) : 0.5f,
                              0),
        "set the strength");
  Check(AUGraphInitialize(graph), "initialize the graph");

  Float32 samples[kFramesAtOnce * kChannels];
  AudioTimeStamp time = {0};
  time.flags = kAudioTimeStamp_SampleTimeValid;
  for (framesLeft += 4 * kDelayFrames; framesLeft > 0; framesLeft -= kFramesAtOnce, time.sampleTime += kFramesAtOnce) {
    AudioBufferList list = {1, {{kChannels, sizeof samples, samples}}};
    Check(AudioUnitRender(last, NULL, &time, 0, kFramesAtOnce, &list), "render");
    Check(ExtAudioFileWrite(output, kFramesAtOnce, &list), "write");
  }
  Check(DisposeAUGraph(graph), "dispose of the graph");
  Check(ExtAudioFileDispose(output), "finish the output");
  Check(ExtAudioFileDispose(input), "close the input");
  QLRelease(inputURL);
  QLRelease(outputURL);
  return 0;
}
