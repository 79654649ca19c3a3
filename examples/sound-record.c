/* Records from the microphone into a WAVE file until it gets Ctrl-C.

     sound-record FILE.wav

   The media server records: start plenumd first. */

#include <Sonorix/Sonorix.h>
#include <signal.h>
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

enum { kBuffers = 3, kBytesPerFrame = 4 };

typedef struct Recorder {
  AudioFileID file;
  _Atomic SInt64 frames; /* in the file */
  _Atomic OSStatus status;
  atomic_bool isStopping;
} Recorder;

static void Check(OSStatus status, const char* what) {
  if (status == 0) return;
  const char code[] = {(char)(status >> 24), (char)(status >> 16), (char)(status >> 8), (char)status, 0};
  if (status > 0xFFFFFF) {
    fprintf(stderr, "cannot %s: '%s'\n", what, code);
  } else {
    fprintf(stderr, "cannot %s: %d\n", what, (int)status);
  }
  exit(1);
}

/* The queue gives a buffer when it is full, and the rest when it stops, on a thread of the library's own. */
static void SaveBuffer(void* userData, AudioQueueRef queue, AudioQueueBufferRef buffer, const AudioTimeStamp* startTime,
                       UInt32 frames, const AudioStreamPacketDescription* packetDescriptions) {
  (void)startTime;
  Recorder* recorder = userData;
  if (frames > 0 && recorder->status == 0) {
    recorder->status = AudioFileWritePackets(recorder->file, 0, buffer->byteSize, packetDescriptions, recorder->frames,
                                             &frames, buffer->data);
    recorder->frames += frames;
  }
  if (recorder->status != 0 || recorder->isStopping) return;
  const OSStatus status = AudioQueueEnqueueBuffer(queue, buffer, 0, NULL);
  if (!recorder->isStopping) recorder->status = status;
}

static volatile sig_atomic_t gInterrupted;
static void Interrupt(int signal) {
  (void)signal;
  gInterrupted = 1;
}

int main(int argc, char** argv) {
  if (argc != 2) return fprintf(stderr, "usage: sound-record FILE.wav\n"), 2;
  signal(SIGINT, Interrupt);

  const AudioStreamBasicDescription format = {44100,
                                              kFormatID_LinearPCM,
                                              kStreamFormat_SignedInteger | kStreamFormat_Packed,
                                              kBytesPerFrame,
                                              1,
                                              kBytesPerFrame,
                                              2,
                                              16,
                                              0};
  Recorder recorder = {0};
  AudioQueueRef queue;
  Check(AudioQueueNewInput(&format, SaveBuffer, &recorder, NULL, NULL, 0, &queue), "reach the media server");

  QLURLRef url = QLURLCreateWithFilePath(argv[1], 0);
  Check(AudioFileCreateWithURL(url, kFileType_WAVE, &format, kNewFile_EraseExisting, &recorder.file),
        "create the file");
  QLRelease(url);

  /* Buffers of a quarter of a second. */
  for (int i = 0; i < kBuffers; ++i) {
    AudioQueueBufferRef buffer;
    Check(AudioQueueAllocateBuffer(queue, (UInt32)format.sampleRate / 4 * kBytesPerFrame, &buffer), "make a buffer");
    Check(AudioQueueEnqueueBuffer(queue, buffer, 0, NULL), "make a buffer");
  }
  Check(AudioQueueStart(queue, NULL), "record");

  while (!gInterrupted && recorder.status == 0) {
    printf("\r%5.1f s, Ctrl-C ends", (double)recorder.frames / format.sampleRate);
    fflush(stdout);
    usleep(100000);
  }
  recorder.isStopping = 1;
  AudioQueueStop(queue, 1); /* returns when all buffers are saved */
  AudioQueueDispose(queue, 1);
  const OSStatus status = recorder.status;
  Check(AudioFileClose(recorder.file), "finish the file");
  printf("\r%s: %.1f seconds\n", argv[1], (double)recorder.frames / format.sampleRate);
  Check(status, "record the rest");
  return 0;
}
