#include "music/MusicCall.h"
#include "music/SequencePlayer.h"

static SequencePlayer* MusicObject(MusicPlayer ref) { return SequencePlayer::FromRef(ref); }

OSStatus NewMusicPlayer(MusicPlayer* outPlayer) {
  if (!outPlayer) return kParameterError;
  return CatchStatus(kMemoryFullError, kMemoryFullError, [&] {
    *outPlayer = (new SequencePlayer)->GetRef();
    return kNoError;
  });
}

OSStatus DisposeMusicPlayer(MusicPlayer player) {
  return MusicCall(player, [](SequencePlayer& found) {
    if (found.IsInsideCallback()) Throw(kMusicError_Playing);
    delete &found;
  });
}

OSStatus MusicPlayerSetSequence(MusicPlayer player, MusicSequence sequence) {
  return MusicCall(player, [&](SequencePlayer& found) {
    Sequence* const wanted = Sequence::FromRef(sequence);
    if (sequence && !wanted) Throw(kParameterError);
    found.SetSequence(wanted);
  });
}

OSStatus MusicPlayerGetSequence(MusicPlayer player, MusicSequence* outSequence) {
  return MusicAnswer(player, outSequence, [](SequencePlayer& found) {
    if (!found.GetSequence()) Throw(kMusicError_NoSequence);
    return found.GetSequence()->GetRef();
  });
}

OSStatus MusicPlayerPreroll(MusicPlayer player) {
  return MusicCall(player, [](SequencePlayer& found) { found.Preroll(); });
}

OSStatus MusicPlayerStart(MusicPlayer player) {
  return MusicCall(player, [](SequencePlayer& found) { found.Start(); });
}

OSStatus MusicPlayerStop(MusicPlayer player) {
  return MusicCall(player, [](SequencePlayer& found) { found.Stop(); });
}

OSStatus MusicPlayerIsPlaying(MusicPlayer player, UInt8* outIsPlaying) {
  return MusicAnswer(player, outIsPlaying, [](SequencePlayer& found) { return found.IsPlaying(); });
}

OSStatus MusicPlayerSetTime(MusicPlayer player, Float64 beats) {
  return MusicCall(player, [&](SequencePlayer& found) { found.SetPosition(beats); });
}

OSStatus MusicPlayerGetTime(MusicPlayer player, Float64* outBeats) {
  return MusicAnswer(player, outBeats, [](SequencePlayer& found) { return found.Position(); });
}

OSStatus MusicPlayerSetPlayRateScalar(MusicPlayer player, Float64 scalar) {
  if (!(scalar > 0)) return kParameterError;
  return MusicCall(player, [&](SequencePlayer& found) { found.SetPlayRate(scalar); });
}

OSStatus MusicPlayerGetPlayRateScalar(MusicPlayer player, Float64* outScalar) {
  return MusicAnswer(player, outScalar, [](SequencePlayer& found) { return found.PlayRate(); });
}

OSStatus MusicPlayerGetHostTimeForBeats(MusicPlayer player, Float64 beats, UInt64* outHostTime) {
  return MusicAnswer(player, outHostTime, [&](SequencePlayer& found) { return found.HostTimeSinceStart(beats); });
}

OSStatus MusicPlayerGetBeatsForHostTime(MusicPlayer player, UInt64 hostTime, Float64* outBeats) {
  return MusicAnswer(player, outBeats, [&](SequencePlayer& found) { return found.BeatOf(hostTime); });
}
