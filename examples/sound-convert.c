/* Says what is in a sound file and writes it in another format and sample rate.

     sound-convert INPUT OUTPUT [RATE]

   The output's extension chooses the file type: wav, aif, m4a or hvf. */

#include <Sonorix/Sonorix.h>
#include <ctype.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>

static void Check(OSStatus status, const char* what) {
  if (status == 0) return;
  if (status == kFileError_FileNotFound) {
    fprintf(stderr, "cannot %s: there is no such file\n", what);
    exit(1);
  }
  const unsigned char code[] = {status >> 24, status >> 16, status >> 8, status, 0};
  if (isprint(code[0]) && isprint(code[1]) && isprint(code[2]) && isprint(code[3])) {
    fprintf(stderr, "cannot %s: '%s'\n", what, (const char*)code);
  } else {
    fprintf(stderr, "cannot %s: %d\n", what, (int)status);
  }
  exit(1);
}

static void PrintString(const char* label, QLStringRef string) {
  char text[256];
  QLStringGetCString(string, text, sizeof text, kQLEncoding_UTF8);
  printf("  %s: %s\n", label, text);
}

static void PrintTag(const void* key, const void* value, void* context) {
  (void)context;
  char label[64];
  QLStringGetCString(key, label, sizeof label, kQLEncoding_UTF8);
  PrintString(label, value);
}

static void Describe(AudioFileID file) {
  AudioStreamBasicDescription format;
  UInt32 size = sizeof format;
  Check(AudioFileGetProperty(file, kFileProperty_DataFormat, &size, &format), "read the format");
  QLStringRef name = NULL;
  size = sizeof name;
  if (AudioFormatGetProperty(kFormatProperty_FormatName, sizeof format, &format, &size, &name) == 0) {
    PrintString("format", name);
    QLRelease(name);
  }
  QLDictionaryRef tags = NULL;
  size = sizeof tags;
  if (AudioFileGetProperty(file, kFileProperty_InfoDictionary, &size, &tags) == 0) {
    QLDictionaryApply(tags, PrintTag, NULL);
    QLRelease(tags);
  }
}

/* The file type of an extension, or 0. */
static OSType ChooseFileType(const char* path) {
  static const struct {
    const char* extension;
    OSType fileType;
  } kTypes[] = {{".wav", kFileType_WAVE}, {".aif", kFileType_AIFF}, {".m4a", kFileType_M4A}, {".hvf", kFileType_HVF}};
  const char* extension = strrchr(path, '.');
  for (size_t i = 0; extension && i < sizeof kTypes / sizeof *kTypes; ++i) {
    if (strcmp(extension, kTypes[i].extension) == 0) return kTypes[i].fileType;
  }
  return 0;
}

/* What such a file will hold. */
static AudioStreamBasicDescription ChooseFormat(OSType fileType, Float64 rate, UInt32 channels) {
  if (fileType == kFileType_M4A) {
    const AudioStreamBasicDescription compressed = {rate, kFormatID_AAC, 0, 0, 1024, 0, channels, 0, 0};
    return compressed;
  }
  const UInt32 order = fileType == kFileType_AIFF ? kStreamFormat_BigEndian : 0;
  const AudioStreamBasicDescription samples = {rate,
                                               kFormatID_LinearPCM,
                                               kStreamFormat_SignedInteger | kStreamFormat_Packed | order,
                                               2 * channels,
                                               1,
                                               2 * channels,
                                               channels,
                                               16,
                                               0};
  return samples;
}

static void SetClientFormat(ExtAudioFileRef file, const AudioStreamBasicDescription* format) {
  Check(ExtAudioFileSetProperty(file, kExtFileProperty_ClientDataFormat, sizeof *format, format), "convert the format");
}

/* Formats differ in the order of their speakers: AAC begins with the centre. Reads them in the order that all others
   expect, which is that of the bits of a layout's bitmap. */
static void UseCommonOrder(ExtAudioFileRef input) {
  const UInt32 room = sizeof(AudioChannelLayout) + 17 * sizeof(AudioChannelDescription);
  AudioChannelLayout* layout = calloc(1, room);
  UInt32 size = room;
  OSStatus status = ExtAudioFileGetProperty(input, kExtFileProperty_FileChannelLayout, &size, layout);
  const UInt32 tag = layout->layoutTag;
  size = room;
  if (status == 0) {
    status = AudioFormatGetProperty(kFormatProperty_ChannelLayoutForTag, sizeof tag, &tag, &size, layout);
  }
  AudioChannelLayout common = {0};
  common.layoutTag = kChannelLayoutTag_UseBitmap;
  for (UInt32 i = 0; status == 0 && i < layout->numberChannelDescriptions; ++i) {
    const UInt32 label = layout->channelDescriptions[i].channelLabel;
    if (label >= 1 && label <= 18) common.channelBitmap |= 1u << (label - 1);
  }
  free(layout);
  /* Refused unless it has all channels: then they stay as they are. */
  ExtAudioFileSetProperty(input, kExtFileProperty_ClientChannelLayout,
                          offsetof(AudioChannelLayout, channelDescriptions), &common);
}

/* Also when one is a link to the other. */
static int IsSameFile(const char* one, const char* other) {
  struct stat a, b;
  return stat(one, &a) == 0 && stat(other, &b) == 0 && a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

int main(int argc, char** argv) {
  const OSType fileType = argc > 2 ? ChooseFileType(argv[2]) : 0;
  const Float64 wantedRate = argc > 3 ? atof(argv[3]) : 0;
  if (fileType == 0 || (argc > 3 && !(wantedRate > 0)) || IsSameFile(argv[1], argv[2])) {
    fprintf(stderr, "usage: %s INPUT OUTPUT [RATE]\nOUTPUT is another file that ends in .wav, .aif, .m4a or .hvf\n",
            argv[0]);
    return 2;
  }

  QLURLRef inputURL = QLURLCreateWithFilePath(argv[1], false);
  ExtAudioFileRef input;
  Check(ExtAudioFileOpenURL(inputURL, &input), "open the input");
  AudioFileID audioFile;
  UInt32 size = sizeof audioFile;
  Check(ExtAudioFileGetProperty(input, kExtFileProperty_AudioFile, &size, &audioFile), "look into the input");
  printf("%s\n", argv[1]);
  Describe(audioFile);

  AudioStreamBasicDescription source;
  size = sizeof source;
  Check(ExtAudioFileGetProperty(input, kExtFileProperty_FileDataFormat, &size, &source), "read the format");
  const Float64 rate = wantedRate > 0 ? wantedRate : source.sampleRate;
  const UInt32 channels = source.channelsPerFrame;
  const AudioStreamBasicDescription destination = ChooseFormat(fileType, rate, channels);

  QLURLRef outputURL = QLURLCreateWithFilePath(argv[2], false);
  ExtAudioFileRef output;
  Check(ExtAudioFileCreateWithURL(outputURL, fileType, &destination, NULL, kNewFile_EraseExisting, &output),
        "create the output");

  /* Both files speak 32-bit floats at the new rate: the first one decodes and resamples, the second one encodes. */
  const AudioStreamBasicDescription samples = {rate,
                                               kFormatID_LinearPCM,
                                               kStreamFormat_Float | kStreamFormat_Packed,
                                               4 * channels,
                                               1,
                                               4 * channels,
                                               channels,
                                               32,
                                               0};
  SetClientFormat(input, &samples);
  if (channels > 2) UseCommonOrder(input);
  SetClientFormat(output, &samples);

  enum { kFramesAtOnce = 8192 };
  float* buffer = malloc(kFramesAtOnce * 4 * channels);
  SInt64 total = 0;
  while (true) {
    UInt32 frames = kFramesAtOnce;
    AudioBufferList list = {1, {{channels, frames * 4 * channels, buffer}}};
    Check(ExtAudioFileRead(input, &frames, &list), "read");
    if (frames == 0) break;
    Check(ExtAudioFileWrite(output, frames, &list), "write");
    total += frames;
  }
  free(buffer);
  Check(ExtAudioFileDispose(output), "finish the output");
  Check(ExtAudioFileDispose(input), "close the input");

  AudioFileID written;
  Check(AudioFileOpenURL(outputURL, kFilePermission_Read, 0, &written), "open what was written");
  printf("%s (%.2f seconds)\n", argv[2], (double)total / rate);
  Describe(written);
  AudioFileClose(written);
  QLRelease(inputURL);
  QLRelease(outputURL);
  return 0;
}
