/* Records from the microphone until it gets Ctrl-C: into a WAVE file, or as AAC when the name ends in .m4a.

     sound-record FILE

   The media server records: start plenumd first. */

#include <Sonorix/Sonorix.h>
#include <ctype.h>
#include <signal.h>
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

enum { kBuffers = 3 };

typedef struct Recorder {
  AudioFileID file;
  _Atomic SInt64 packets; /* in the file */
  _Atomic OSStatus status;
  atomic_bool isStopping;
} Recorder;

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

/* The queue gives a buffer when it is full, and the rest when it stops, on a thread of the library's own. */
static void SaveBuffer(void* userData, AudioQueueRef queue, AudioQueueBufferRef buffer, const AudioTimeStamp* startTime,
                       UInt32 packets, const AudioStreamPacketDescription* packetDescriptions) {
  (void)startTime;
  Recorder* recorder = userData;
  if (packets > 0 && recorder->status == 0) {
    recorder->status = AudioFileWritePackets(recorder->file, 0, buffer->byteSize, packetDescriptions, recorder->packets,
                                             &packets, buffer->data);
    recorder->packets += packets;
  }
  if (recorder->status != 0 || recorder->isStopping) return;
  const OSStatus status = AudioQueueEnqueueBuffer(queue, buffer, 0, NULL);
  if (!recorder->isStopping) recorder->status = status;
}

/* Nobody can decode AAC without its magic cookie. The file needs it before the first packet. */
static void CopyCookie(AudioQueueRef queue, AudioFileID file) {
  UInt32 size;
  Check(AudioQueueGetPropertySize(queue, kQueueProperty_MagicCookie, &size), "get the magic cookie");
  void* cookie = malloc(size);
  Check(AudioQueueGetProperty(queue, kQueueProperty_MagicCookie, cookie, &size), "get the magic cookie");
  Check(AudioFileSetProperty(file, kFileProperty_MagicCookie, size, cookie), "save the magic cookie");
  free(cookie);
}

/* An encoder begins with frames that are no part of the recording. Players leave out as many as the file tells. */
static void TellWhereSoundStarts(AudioFileID file, SInt64 frames, UInt32 leadingFrames) {
  const AudioFilePacketTableInfo table = {frames - leadingFrames, (SInt32)leadingFrames, 0};
  if (frames > leadingFrames) AudioFileSetProperty(file, kFileProperty_PacketTableInfo, sizeof table, &table);
}

static volatile sig_atomic_t gInterrupted;
static void Interrupt(int signal) {
  (void)signal;
  gInterrupted = 1;
}

int main(int argc, char** argv) {
  if (argc != 2) return fprintf(stderr, "usage: sound-record FILE\n"), 2;
  signal(SIGINT, Interrupt);

  const char* extension = strrchr(argv[1], '.');
  const int isCompressed = extension && strcmp(extension, ".m4a") == 0;
  const AudioStreamBasicDescription samples = {
      44100, kFormatID_LinearPCM, kStreamFormat_SignedInteger | kStreamFormat_Packed, 4, 1, 4, 2, 16, 0};
  const AudioStreamBasicDescription aac = {44100, kFormatID_AAC, 0, 0, 0, 0, 2, 0, 0};
  Recorder recorder = {0};
  AudioQueueRef queue;
  Check(AudioQueueNewInput(isCompressed ? &aac : &samples, SaveBuffer, &recorder, NULL, NULL, 0, &queue),
        "reach the media server");
  AudioStreamBasicDescription format; /* with all that the encoder has filled in */
  UInt32 size = sizeof format;
  Check(AudioQueueGetProperty(queue, kQueueProperty_Format, &format, &size), "get the format");

  QLURLRef url = QLURLCreateWithFilePath(argv[1], 0);
  Check(AudioFileCreateWithURL(url, isCompressed ? kFileType_M4A : kFileType_WAVE, &format, kNewFile_EraseExisting,
                               &recorder.file),
        "create the file");
  QLRelease(url);
  AudioConverterPrimeInfo encoderFrames = {0, 0};
  if (isCompressed) {
    CopyCookie(queue, recorder.file);
    size = sizeof encoderFrames;
    Check(AudioQueueGetProperty(queue, kConverterProperty_PrimeInfo, &encoderFrames, &size), "ask the encoder");
  }

  /* Buffers of a quarter of a second. */
  const UInt32 bufferSize = isCompressed ? 4096 : (UInt32)format.sampleRate / 4 * format.bytesPerFrame;
  for (int i = 0; i < kBuffers; ++i) {
    AudioQueueBufferRef buffer;
    Check(AudioQueueAllocateBuffer(queue, bufferSize, &buffer), "make a buffer");
    Check(AudioQueueEnqueueBuffer(queue, buffer, 0, NULL), "make a buffer");
  }
  Check(AudioQueueStart(queue, NULL), "record");

  const double secondsPerPacket = format.framesPerPacket / format.sampleRate;
  OSStatus status = 0; /* of the media server, which may end */
  while (!gInterrupted && recorder.status == 0 && status == 0) {
    printf("\r%5.1f s, Ctrl-C ends", (double)recorder.packets * secondsPerPacket);
    fflush(stdout);
    usleep(100000);
    UInt32 isRunning;
    size = sizeof isRunning;
    status = AudioQueueGetProperty(queue, kQueueProperty_IsRunning, &isRunning, &size);
  }
  recorder.isStopping = 1;
  AudioQueueStop(queue, 1); /* returns when all buffers are saved */
  AudioQueueDispose(queue, 1);
  if (status == 0) status = recorder.status;
  if (isCompressed) {
    TellWhereSoundStarts(recorder.file, recorder.packets * format.framesPerPacket, encoderFrames.leadingFrames);
  }
  Check(AudioFileClose(recorder.file), "finish the file");
  printf("\r%s: %.1f seconds\n", argv[1], (double)recorder.packets * secondsPerPacket);
  Check(status, "record the rest");
  return 0;
}
