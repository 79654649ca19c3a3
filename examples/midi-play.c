/* Plays a MIDI file with the instruments of a SoundFont 2 or DLS bank.

     midi-play FILE.mid [BANK]

   The media server plays: start plenumd first. */

#include <Sonorix/Sonorix.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

enum { kDrumChannel = 9, kDrumBank = 0x78, kMelodicBank = 0x79, kMostStops = 30, kSecondsToFade = 2 };

static void Check(OSStatus status, const char* what) {
  if (status == 0) return;
  fprintf(stderr, "cannot %s: %d\n", what, (int)status);
  exit(1);
}

/* A node of a graph that is open, and its unit. */
static AUNode AddUnit(AUGraph graph, OSType type, OSType subtype, AudioUnit* outUnit) {
  const AudioComponentDescription description = {type, subtype, kComponentManufacturer_Quorvel, 0, 0};
  AUNode node;
  Check(AUGraphAddNode(graph, &description, &node), "make a unit");
  Check(AUGraphNodeInfo(graph, node, NULL, outUnit), "make a unit");
  return node;
}

/* Gives a sampler the track's first program, from the instruments or from the drums. */
static void ChooseInstrument(AudioUnit sampler, MusicTrack track, QLURLRef bank) {
  AUSamplerBankPreset preset = {bank, kMelodicBank, 0, 0};
  MusicEventIterator events;
  Check(NewMusicEventIterator(track, &events), "read the track");
  UInt32 kind;
  const void* data;
  while (MusicEventIteratorGetEventInfo(events, NULL, &kind, &data, NULL) == 0) {
    const MIDIChannelMessage* message = data;
    if (kind == kMusicEvent_MIDINote && ((const MIDINoteMessage*)data)->channel == kDrumChannel) {
      preset.bankMSB = kDrumBank;
      break;
    }
    if (kind == kMusicEvent_MIDIChannel && (message->status & 0xF0) == 0xC0) {
      preset.program = message->data1;
      if ((message->status & 0x0F) == kDrumChannel) preset.bankMSB = kDrumBank;
      break;
    }
    MusicEventIteratorNextEvent(events);
  }
  DisposeMusicEventIterator(events);

  OSStatus status =
      AudioUnitSetProperty(sampler, kSamplerProperty_BankPreset, kUnitScope_Global, 0, &preset, sizeof preset);
  if (status != 0 && preset.program != 0) { /* few banks have them all */
    preset.program = 0;
    status = AudioUnitSetProperty(sampler, kSamplerProperty_BankPreset, kUnitScope_Global, 0, &preset, sizeof preset);
  }
  Check(status, "find an instrument in the bank");
}

static volatile sig_atomic_t gInterrupted;
static void Interrupt(int signal) {
  (void)signal;
  gInterrupted = 1;
}

int main(int argc, char** argv) {
  if (argc < 2) return fprintf(stderr, "usage: midi-play FILE.mid [BANK]\n"), 2;
  signal(SIGINT, Interrupt);

  /* Each channel of the file becomes a track. */
  MusicSequence sequence;
  UInt32 trackCount;
  QLURLRef url = QLURLCreateWithFilePath(argv[1], 0);
  Check(NewMusicSequence(&sequence), "make a sequence");
  Check(MusicSequenceFileLoad(sequence, url, kMusicFile_MIDI, kMusicFileLoad_ChannelsToTracks), "read the file");
  Check(MusicSequenceGetTrackCount(sequence, &trackCount), "count the tracks");
  QLRelease(url);
  if (trackCount == 0) return printf("there is nothing to play\n"), 0;

  /* A mixer that is heard, and for each track a sampler that plays into it. */
  AUGraph graph;
  AudioUnit output, mixer;
  Check(NewAUGraph(&graph), "make a graph");
  Check(AUGraphOpen(graph), "open the graph");
  const AUNode outputNode = AddUnit(graph, kComponentType_OutputUnit, kUnitSubtype_RemoteIO, &output);
  const AUNode mixerNode = AddUnit(graph, kComponentType_MixerUnit, kUnitSubtype_MultiChannelMixer, &mixer);
  Check(AudioUnitSetProperty(mixer, kUnitProperty_ElementCount, kUnitScope_Input, 0, &trackCount, sizeof trackCount),
        "give the mixer its inputs");
  /* Many instruments together would be louder than the device can play. */
  Check(AudioUnitSetParameter(mixer, kMixerParameter_Gain, kUnitScope_Output, 0, 0.25f, 0), "turn the mixer down");
  Check(AUGraphConnectNodeInput(graph, mixerNode, 0, outputNode, 0), "connect the mixer");
  Check(MusicSequenceSetAUGraph(sequence, graph), "use the graph");

  QLURLRef bank = QLURLCreateWithFilePath(argc > 2 ? argv[2] : "/usr/share/sounds/sf2/TimGM6mb.sf2", 0);
  Float64 end = 0;
  for (UInt32 i = 0; i < trackCount; ++i) {
    MusicTrack track;
    AudioUnit sampler;
    Check(MusicSequenceGetIndTrack(sequence, i, &track), "find a track");
    const AUNode node = AddUnit(graph, kComponentType_MusicDevice, kUnitSubtype_Sampler, &sampler);
    ChooseInstrument(sampler, track, bank);
    Check(AUGraphConnectNodeInput(graph, node, 0, mixerNode, i), "connect a sampler");
    Check(MusicTrackSetDestNode(track, node), "send a track to its sampler");

    Float64 length;
    UInt32 size = sizeof length;
    Check(MusicTrackGetProperty(track, kTrackProperty_Length, &length, &size), "measure a track");
    if (end < length) end = length;
  }
  QLRelease(bank);
  Check(AUGraphInitialize(graph), "reach the media server");

  MusicPlayer player;
  Check(NewMusicPlayer(&player), "make a player");
  Check(MusicPlayerSetSequence(player, sequence), "play the sequence");
  Check(MusicPlayerStart(player), "play");
  Float64 beat = 0, seconds, allSeconds;
  MusicSequenceGetSecondsForBeats(sequence, end, &allSeconds);
  int stops = 0; /* without the media server the music stands still */
  while (beat < end && stops < kMostStops && !gInterrupted) {
    const Float64 before = beat;
    Check(MusicPlayerGetTime(player, &beat), "play");
    stops = beat > before ? 0 : stops + 1;
    MusicSequenceGetSecondsForBeats(sequence, beat, &seconds);
    printf("\r%5.1f of %.1f s", seconds, allSeconds);
    fflush(stdout);
    usleep(100000);
  }
  printf("\n");
  if (stops == kMostStops) return fprintf(stderr, "the media server has gone\n"), 1;
  if (!gInterrupted) sleep(kSecondsToFade);

  MusicPlayerStop(player);
  DisposeMusicPlayer(player);
  DisposeMusicSequence(sequence);
  DisposeAUGraph(graph);
  return 0;
}
