#include "units/players/AUScheduledSoundPlayer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"
#include "utility/HvHostTimeBase.h"

extern constexpr BuiltInUnit kScheduledSoundPlayerUnit{kComponentType_GeneratorUnit, kUnitSubtype_ScheduledSoundPlayer,
                                                       "Quorvel: AUScheduledSoundPlayer",
                                                       APFactory<AUBaseLookup, AUScheduledSoundPlayer>::Factory};

namespace {

/// Copies frames of one buffer. What the source does not have, or all of it without one, is silence.
void Fill(const AudioBuffer& destination, UInt32 at, UInt32 frames, const AudioBuffer* source = nullptr,
          size_t from = 0) {
  const size_t frameSize = destination.numberChannels * sizeof(Float32);
  size_t given = 0;
  if (source && source->data) {
    const size_t room = source->dataByteSize / frameSize;
    given = std::min<size_t>(frames, room - std::min(room, from));
  }
  UInt8* to = static_cast<UInt8*>(destination.data) + at * frameSize;
  if (given > 0) std::memcpy(to, static_cast<const UInt8*>(source->data) + from * frameSize, given * frameSize);
  std::memset(to + given * frameSize, 0, (frames - given) * frameSize);
}

/// So many slices that are over may be completed in one render. Their completions might schedule them again for ever.
constexpr UInt32 kMostPastSlices = 1000;

}  // namespace

AUScheduledSoundPlayer::AUScheduledSoundPlayer(AudioComponentInstance instance) : AUBase(instance, 0, 1) {
  using Self = AUScheduledSoundPlayer;
  static constexpr AUPropertyRow kProperties[] = {
      AUProperty<&Self::GetStartTime, &Self::SetStartTime>(kUnitProperty_StartTime, kGlobalScope, true),
      AUProperty<&Self::GetPlayTime>(kUnitProperty_PlayTime),
  };
  UseSamples(HvStreamBasicDescription::kFloat32);
  UseProperties(kProperties);
}

bool AUScheduledSoundPlayer::ValidFormat(UInt32 scope, UInt32 element, const HvStreamBasicDescription& format) {
  const UInt32 channels = format.channelsPerFrame;
  return AUBase::ValidFormat(scope, element, format) && channels <= 8 && channels != 3;
}

std::span<const AUChannelInfo> AUScheduledSoundPlayer::SupportedNumChannels() {
  static constexpr AUChannelInfo kChannels[] = {{0, -1}};
  return kChannels;
}

// Properties

AUBase::PropertyInfo AUScheduledSoundPlayer::GetPropertyInfo(UInt32 id, UInt32 scope, UInt32 element) {
  if (id != kUnitProperty_ScheduledSlice) return AUBase::GetPropertyInfo(id, scope, element);
  return {sizeof(ScheduledAudioSlice), true};
}

/// A slice is scheduled itself: the value is the client's record.
void AUScheduledSoundPlayer::SetProperty(UInt32 id, UInt32 scope, UInt32 element, const void* value, UInt32 size) {
  if (id != kUnitProperty_ScheduledSlice) return AUBase::SetProperty(id, scope, element, value, size);
  if (size < sizeof(ScheduledAudioSlice)) Throw(kUnitError_InvalidPropertyValue);
  auto& slice = *static_cast<ScheduledAudioSlice*>(const_cast<void*>(value));
  if (std::isnan(slice.timeStamp.sampleTime)) Throw(kUnitError_InvalidPropertyValue);
  ScheduleSlice(slice);
}

AudioTimeStamp AUScheduledSoundPlayer::GetStartTime() const {
  const auto start = mStart.Get();
  if (!start) return {};
  AudioTimeStamp time = start->timeStamp;
  if (start->sampleTime >= 0) {
    time.sampleTime = start->sampleTime;
    time.flags |= kAudioTimeStamp_SampleTimeValid;
  }
  return time;
}

void AUScheduledSoundPlayer::SetStartTime(AudioTimeStamp time) {
  mStart.Set(Gate(), std::make_shared<Start>(time));
  mHasStart = true;
}

Float64 AUScheduledSoundPlayer::PlayTime() const {
  const auto start = mStart.Get();
  return mHasStart && start->sampleTime >= 0 ? mPlayTime.load() : -1;
}

AudioTimeStamp AUScheduledSoundPlayer::GetPlayTime() const {
  AudioTimeStamp time{};
  time.sampleTime = PlayTime();
  time.flags = kAudioTimeStamp_SampleTimeValid;
  return time;
}

// Slices

void AUScheduledSoundPlayer::ScheduleSlice(ScheduledAudioSlice& slice) {
  slice.flags = 0;
  mAddedSlices.Push(&slice);
}

void AUScheduledSoundPlayer::InsertAddedSlices() {
  for (ScheduledAudioSlice* added = mAddedSlices.PopAll(); added;) {
    ScheduledAudioSlice& slice = *std::exchange(added, added->next);
    ScheduledAudioSlice** place = &mSlices;
    while (*place && (*place)->timeStamp.sampleTime <= slice.timeStamp.sampleTime) place = &(*place)->next;
    slice.next = std::exchange(*place, &slice);
  }
}

/// The slice may be gone afterwards, or scheduled again.
void AUScheduledSoundPlayer::Complete(ScheduledAudioSlice& slice) {
  slice.flags |= kScheduledSlice_Complete;
  if (slice.completion) slice.completion(slice.completionClientData, &slice);
}

void AUScheduledSoundPlayer::Reset(UInt32 scope, UInt32 element) {
  AUBase::Reset(scope, element);
  mHasStart = false;
  // What completions schedule waits for the next start.
  ScheduledAudioSlice* const lists[] = {std::exchange(mSlices, nullptr), mAddedSlices.PopAll()};
  for (ScheduledAudioSlice* slice : lists) {
    while (slice) Complete(*std::exchange(slice, slice->next));
  }
}

// Rendering

/// Finds the sample time of a start that lies before the end of this render.
bool AUScheduledSoundPlayer::FindStart(const Start& start, const AudioTimeStamp& timeStamp, UInt32 frames) {
  const AudioTimeStamp& wanted = start.timeStamp;
  Float64 sampleTime = timeStamp.sampleTime;
  if (wanted.flags & kAudioTimeStamp_SampleTimeValid) {
    if (wanted.sampleTime >= 0) sampleTime = wanted.sampleTime;
  } else {
    if (!(wanted.flags & timeStamp.flags & kAudioTimeStamp_HostTimeValid)) return false;
    if (wanted.hostTime != 0) {
      const Float64 rate = timeStamp.flags & kAudioTimeStamp_RateScalarValid ? timeStamp.rateScalar : 1;
      const auto ticks = static_cast<SInt64>(wanted.hostTime - timeStamp.hostTime);
      const Float64 seconds = static_cast<Float64>(ticks) / HvHostTimeBase::GetFrequency();
      sampleTime += std::round(seconds * Output(0).GetStreamFormat().sampleRate / rate);
      if (sampleTime >= timeStamp.sampleTime + frames) return false;
    }
  }
  mPlayTime = timeStamp.sampleTime - sampleTime;  // before others see that there is one
  start.sampleTime = sampleTime;
  return true;
}

Float64 AUScheduledSoundPlayer::ExpectedPlayTime(const AudioTimeStamp& timeStamp) {
  const Start* start = mHasStart ? mStart.ForRender() : nullptr;
  if (!start) return -1;
  Float64 sampleTime = start->sampleTime;
  if (sampleTime < 0 && start->timeStamp.flags & kAudioTimeStamp_SampleTimeValid) {
    sampleTime = start->timeStamp.sampleTime;
  }
  return sampleTime < 0 ? 0 : std::max(timeStamp.sampleTime - sampleTime, 0.0);
}

OSStatus AUScheduledSoundPlayer::Render(UInt32& ioActionFlags, const AudioTimeStamp& timeStamp, UInt32 frames) {
  const auto output = Buffers(Output(0).GetBufferList());
  UInt32 written = 0;
  const auto silence = [&](UInt32 count) {
    for (const AudioBuffer& buffer : output) Fill(buffer, written, count);
    written += count;
  };
  const Start* start = mHasStart ? mStart.ForRender() : nullptr;
  if (start && (start->sampleTime >= 0 || FindStart(*start, timeStamp, frames))) {
    Float64 position = timeStamp.sampleTime - start->sampleTime;
    const Float64 end = position + frames;
    mPlayTime = position;
    InsertAddedSlices();
    const ScheduledAudioSlice* last = nullptr;
    UInt32 pastSlices = 0;
    while (mHasStart && mSlices && written < frames && mSlices->timeStamp.sampleTime < end) {
      ScheduledAudioSlice& slice = *mSlices;
      const Float64 sliceStart = slice.timeStamp.sampleTime, sliceEnd = sliceStart + slice.numberFrames;
      if (sliceEnd <= position && (&slice == last || ++pastSlices > kMostPastSlices)) break;
      if (sliceEnd >= position) {
        if (sliceStart > position) {
          const auto gap = static_cast<UInt32>(sliceStart - position);
          silence(gap);
          position += gap;
        }
        if (!(slice.flags & kScheduledSlice_Begun)) {
          slice.flags |=
              sliceStart < position ? kScheduledSlice_Begun | kScheduledSlice_BegunLate : kScheduledSlice_Begun;
        }
        const Float64 left = sliceEnd - position;
        const bool goesOn = frames - written < left;
        const UInt32 count = goesOn ? frames - written : static_cast<UInt32>(left);
        for (UInt32 i = 0; i < output.size(); ++i) {
          const bool hasBuffer = slice.buffers && i < slice.buffers->numberBuffers;
          Fill(output[i], written, count, hasBuffer ? &slice.buffers->buffers[i] : nullptr,
               static_cast<size_t>(std::max(position - sliceStart, 0.0)));
        }
        written += count;
        if (goesOn) break;
        position += left;
      }
      mSlices = slice.next;
      last = &slice;
      Complete(slice);
      InsertAddedSlices();
    }
  }
  ioActionFlags &= ~UInt32{kRenderAction_OutputIsSilence};
  if (written == 0) ioActionFlags |= kRenderAction_OutputIsSilence;
  silence(frames - written);
  return kNoError;
}
