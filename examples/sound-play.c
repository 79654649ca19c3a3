/* Says what is in a sound file, plays it through an audio queue and shows where it is.

     sound-play FILE

   The media server plays: start plenumd first. */

#include <Sonorix/Sonorix.h>
#include <ctype.h>
#include <signal.h>
#include <stdatomic.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

enum { kBuffers = 3, kMaximumPackets = 4096 };

typedef struct Player {
  AudioFileID file;
  SInt64 nextPacket;
  UInt32 packetsPerBuffer;
  int isDone; /* all packets are enqueued */
  _Atomic OSStatus status;
} Player;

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

/* The queue gives a buffer back when it needs it no more, on a thread of the library's own. */
static void FillBuffer(void* userData, AudioQueueRef queue, AudioQueueBufferRef buffer) {
  Player* player = userData;
  if (player->isDone) return;
  UInt32 bytes = buffer->capacity, packets = player->packetsPerBuffer;
  OSStatus status = AudioFileReadPacketData(player->file, 0, &bytes, buffer->packetDescriptions, player->nextPacket,
                                            &packets, buffer->data);
  if (status != 0 || packets == 0) {
    player->status = status;
    player->isDone = 1;
    AudioQueueStop(queue, 0); /* when all is heard */
    return;
  }
  player->nextPacket += packets;
  buffer->byteSize = bytes;
  buffer->packetDescriptionCount = buffer->packetDescriptionCapacity ? packets : 0;
  status = AudioQueueEnqueueBuffer(queue, buffer, 0, NULL);
  if (status != 0) player->status = status;
}

/* Tells the queue what the file says. Not every file says everything. */
static void CopyProperty(AudioFileID file, UInt32 fileProperty, AudioQueueRef queue, UInt32 queueProperty) {
  UInt32 size = 0;
  if (AudioFileGetPropertyInfo(file, fileProperty, &size, NULL) != 0 || size == 0) return;
  void* value = malloc(size);
  if (AudioFileGetProperty(file, fileProperty, &size, value) == 0) {
    AudioQueueSetProperty(queue, queueProperty, value, size);
  }
  free(value);
}

static void Describe(const char* path, const AudioStreamBasicDescription* format, Float64 seconds) {
  QLStringRef name = NULL;
  UInt32 size = sizeof name;
  char text[128] = "?";
  if (AudioFormatGetProperty(kFormatProperty_FormatName, sizeof *format, format, &size, &name) == 0) {
    QLStringGetCString(name, text, sizeof text, kQLEncoding_UTF8);
    QLRelease(name);
  }
  printf("%s: %s, %.1f seconds\n", path, text, seconds);
}

static volatile sig_atomic_t gInterrupted;
static void Interrupt(int signal) {
  (void)signal;
  gInterrupted = 1;
}

int main(int argc, char** argv) {
  if (argc != 2) return fprintf(stderr, "usage: sound-play FILE\n"), 2;
  signal(SIGINT, Interrupt);

  Player player = {0};
  QLURLRef url = QLURLCreateWithFilePath(argv[1], 0);
  Check(AudioFileOpenURL(url, kFilePermission_Read, 0, &player.file), "open the file");
  QLRelease(url);

  AudioStreamBasicDescription format;
  UInt32 size = sizeof format, largestPacket = 0;
  Check(AudioFileGetProperty(player.file, kFileProperty_DataFormat, &size, &format), "read the format");
  size = sizeof largestPacket;
  Check(AudioFileGetProperty(player.file, kFileProperty_PacketSizeUpperBound, &size, &largestPacket),
        "read the format");
  Float64 seconds = 0;
  size = sizeof seconds;
  AudioFileGetProperty(player.file, kFileProperty_EstimatedDuration, &size, &seconds);

  Describe(argv[1], &format, seconds);

  AudioQueueRef queue;
  Check(AudioQueueNewOutput(&format, FillBuffer, &player, NULL, NULL, 0, &queue), "reach the media server");
  /* Compressed formats need their magic cookie, surround sound the places of its channels. */
  CopyProperty(player.file, kFileProperty_MagicCookie, queue, kQueueProperty_MagicCookie);
  CopyProperty(player.file, kFileProperty_ChannelLayout, queue, kQueueProperty_ChannelLayout);

  /* Buffers of about half a second. */
  const UInt32 framesPerPacket = format.framesPerPacket ? format.framesPerPacket : 1024;
  player.packetsPerBuffer = (UInt32)(format.sampleRate / 2 / framesPerPacket) + 1;
  const int hasDescriptions = format.bytesPerPacket == 0 || format.framesPerPacket == 0;
  if (hasDescriptions && player.packetsPerBuffer > kMaximumPackets) player.packetsPerBuffer = kMaximumPackets;
  for (int i = 0; i < kBuffers; ++i) {
    AudioQueueBufferRef buffer;
    Check(AudioQueueAllocateBufferWithPacketDescriptions(queue, player.packetsPerBuffer * largestPacket,
                                                         hasDescriptions ? player.packetsPerBuffer : 0, &buffer),
          "make a buffer");
    FillBuffer(&player, queue, buffer);
  }
  Check(player.status, "read the file");
  if (player.nextPacket == 0) return printf("there is nothing to play\n"), 0;
  Check(AudioQueueStart(queue, NULL), "play");

  UInt32 isRunning = 1;
  OSStatus status = 0;
  while (isRunning && status == 0 && player.status == 0 && !gInterrupted) {
    AudioTimeStamp now;
    if (AudioQueueGetCurrentTime(queue, 0, &now, NULL) == 0) {
      printf("\r%5.1f of %.1f s", now.sampleTime < 0 ? 0 : now.sampleTime / format.sampleRate, seconds);
      fflush(stdout);
    }
    usleep(100000);
    size = sizeof isRunning;
    status = AudioQueueGetProperty(queue, kQueueProperty_IsRunning, &isRunning, &size);
  }
  printf("\n");
  if (!gInterrupted) {
    Check(status, "reach the media server any more");
    Check(player.status, "play the rest");
  }
  AudioQueueDispose(queue, 1);
  AudioFileClose(player.file);
  return 0;
}
