/* Plays a sound that comes with the system, then one of a given file, and waits for the end of both.

     system-sound [FILE]

   The media server plays: start plenumd first. */

#include <Sonorix/Sonorix.h>
#include <math.h>
#include <stdio.h>
#include <string.h>

/* Comes while the main run loop runs. */
static void HasEnded(SystemSoundID sound, void* userData) {
  (void)sound, (void)userData;
  QLRunLoopStop(QLRunLoopGetMain());
}

static int PlayToTheEnd(SystemSoundID sound) {
  const OSStatus status = AudioServicesAddSystemSoundCompletion(sound, NULL, NULL, HasEnded, NULL);
  if (status != 0) {
    fprintf(stderr, "cannot play sound %u (%d). Is plenumd running?\n", (unsigned)sound, (int)status);
    return 1;
  }
  AudioServicesPlaySystemSound(sound);
  QLRunLoopRun(INFINITY);
  AudioServicesRemoveSystemSoundCompletion(sound);
  return 0;
}

int main(int argc, char** argv) {
  if (PlayToTheEnd(kSystemSound_NewMail) != 0) return 1;
  if (argc < 2) return 0;

  /* Any audio file of 30 seconds at most. The media server gets a copy. */
  SystemSoundID sound;
  const OSStatus status = AudioServicesCreateSystemSoundIDWithPath(argv[1], (SInt32)strlen(argv[1]), &sound);
  if (status != 0) {
    fprintf(stderr, "%s is no sound of 30 seconds at most\n", argv[1]);
    return 1;
  }
  const int result = PlayToTheEnd(sound);
  AudioServicesDisposeSystemSoundID(sound);
  return result;
}
