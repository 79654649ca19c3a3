/* Decodes sound while it arrives, for example over the network:

     curl -s http://radio.example/stream | stream-decode mp3 > samples

   A live stream is joined in the midst of a packet, and needs to be called mp3 or aac. One that comes from its start
   tells by itself what it is. The samples are 16-bit integers of this machine, interleaved; the standard error tells
   rate and channels. */

#include <Sonorix/Sonorix.h>
#include <ctype.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

enum { kFramesAtOnce = 4096, kNoMorePackets = 1 };

typedef struct Decoder {
  AudioConverterRef converter; /* null until the format is known */
  AudioStreamBasicDescription source;
  AudioStreamBasicDescription samples;
  /* The packets that the converter has not taken yet. */
  const UInt8* data;
  UInt32 bytes;
  UInt32 packets;
  AudioStreamPacketDescription* descriptions;
  int isOver;
} Decoder;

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

/* The converter asks for input: it gets all there is, and is told whether more will come. */
static OSStatus GivePackets(AudioConverterRef converter, UInt32* ioPackets, AudioBufferList* ioData,
                            AudioStreamPacketDescription** outDescriptions, void* clientData) {
  (void)converter;
  Decoder* decoder = clientData;
  *ioPackets = decoder->packets;
  if (decoder->packets == 0) return decoder->isOver ? 0 : kNoMorePackets;
  ioData->buffers[0].data = (void*)decoder->data;
  ioData->buffers[0].dataByteSize = decoder->bytes;
  if (outDescriptions) *outDescriptions = decoder->descriptions;
  decoder->packets = 0;
  return 0;
}

/* Writes what the converter makes of its input, until it needs more or is at the end. */
static void WriteSamples(Decoder* decoder) {
  const UInt32 frameBytes = decoder->samples.bytesPerFrame;
  void* buffer = malloc(kFramesAtOnce * frameBytes);
  OSStatus status = 0;
  UInt32 frames = 1;
  while (buffer && status == 0 && frames > 0) {
    frames = kFramesAtOnce;
    AudioBufferList list = {1, {{decoder->samples.channelsPerFrame, kFramesAtOnce * frameBytes, buffer}}};
    status = AudioConverterFillComplexBuffer(decoder->converter, GivePackets, decoder, &frames, &list, NULL);
    if (status != kNoMorePackets) Check(status, "decode");
    fwrite(buffer, frameBytes, frames, stdout);
  }
  free(buffer);
}

/* The stream tells one thing after the other about itself. Before its first packets it says that this was all. */
static void HearProperty(void* clientData, AudioFileStreamID stream, UInt32 propertyID, UInt32* ioFlags) {
  (void)ioFlags;
  Decoder* decoder = clientData;
  if (propertyID != kFileStreamProperty_ReadyToProducePackets || decoder->converter) return;
  UInt32 size = sizeof decoder->source;
  Check(AudioFileStreamGetProperty(stream, kFileProperty_DataFormat, &size, &decoder->source), "learn the format");
  const UInt32 channels = decoder->source.channelsPerFrame;
  const AudioStreamBasicDescription samples = {decoder->source.sampleRate,
                                               kFormatID_LinearPCM,
                                               kStreamFormat_SignedInteger | kStreamFormat_Packed,
                                               2 * channels,
                                               1,
                                               2 * channels,
                                               channels,
                                               16,
                                               0};
  decoder->samples = samples;
  fprintf(stderr, "%u channels at %.0f Hz\n", (unsigned)channels, samples.sampleRate);
  Check(AudioConverterNew(&decoder->source, &samples, &decoder->converter), "decode this format");

  /* Some formats keep in a cookie what their decoder must know. */
  if (AudioFileStreamGetPropertyInfo(stream, kFileProperty_MagicCookie, &size, NULL) != 0 || size == 0) return;
  void* cookie = malloc(size);
  if (AudioFileStreamGetProperty(stream, kFileProperty_MagicCookie, &size, cookie) == 0) {
    AudioConverterSetProperty(decoder->converter, kConverterProperty_DecoderCookie, size, cookie);
  }
  free(cookie);
}

static void TakePackets(void* clientData, UInt32 numberBytes, UInt32 numberPackets, const void* data,
                        AudioStreamPacketDescription* descriptions) {
  Decoder* decoder = clientData;
  decoder->data = data;
  decoder->bytes = numberBytes;
  decoder->packets = numberPackets;
  decoder->descriptions = descriptions;
  WriteSamples(decoder);
}

int main(int argc, char** argv) {
  const int isMP3 = argc == 2 && strcmp(argv[1], "mp3") == 0, isAAC = argc == 2 && strcmp(argv[1], "aac") == 0;
  if (argc > 1 && !isMP3 && !isAAC) return fprintf(stderr, "usage: %s [mp3 | aac]\n", argv[0]), 2;
  const OSType fileType = isMP3 ? kFileType_MP3 : isAAC ? kFileType_ADTS : 0;

  Decoder decoder = {0};
  AudioFileStreamID stream;
  Check(AudioFileStreamOpen(&decoder, HearProperty, TakePackets, fileType, &stream), "open a stream");
  UInt8 bytes[4096];
  for (size_t count; (count = fread(bytes, 1, sizeof bytes, stdin)) > 0;) {
    Check(AudioFileStreamParseBytes(stream, (UInt32)count, bytes, 0), "read the stream");
  }
  Check(AudioFileStreamParseBytes(stream, 0, NULL, 0), "finish the stream"); /* what was held back */
  if (!decoder.converter) return fprintf(stderr, "this is no sound that can be decoded\n"), 1;
  decoder.isOver = 1;
  WriteSamples(&decoder); /* what the decoder still had */
  AudioConverterDispose(decoder.converter);
  AudioFileStreamClose(stream);
  return 0;
}
