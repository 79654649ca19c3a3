#include "server/queues/QueueDecoder.h"

#include <algorithm>

#include "server/queues/AudioQueueObject.h"

QueueDecoder::Result QueueDecoder::Convert(ConverterConnection& connection, AQCommand& command, UInt32 maxFrames) {
  if (!connection.PlaysPCMAsItIs() && command.kind != AQCommand::kSilence) {
    return ConvertWithCodec(connection, command, maxFrames);
  }
  if (command.kind == AQCommand::kFlush) return kNothing;

  ScheduledSlice& slice = connection.Slices().AllocSlice();
  if (command.kind == AQCommand::kSilence) {
    for (AudioBuffer& buffer : Buffers(slice.audio.List())) buffer = {buffer.numberChannels, 0, nullptr};
    slice.frames = command.frames;
  } else {
    ShowPCM(command, slice);
    if (slice.frames == 0) {
      connection.FreeSlice(slice);
      return Finish(command, false);
    }
    slice.buffer = command.buffer;
  }
  slice.time = TimeOfNextSlice(command.startTime);
  if (command.endsTheStream) connection.Player()->EndStream();
  Schedule(connection, command, slice);
  return Finish(command, slice.buffer != nullptr);
}

void QueueDecoder::ShowPCM(const AQCommand& command, ScheduledSlice& slice) {
  const AQBuffer& buffer = *command.buffer;
  const HvStreamBasicDescription& format = slice.allocator.Format();
  slice.audio[0] = {format.channelsPerFrame, command.frames * format.bytesPerFrame, buffer.data};
  mTrimQueue.Add(command.frames, command.trimAtStart, command.trimAtEnd);
  UInt32 cutInFront = 0;
  slice.frames = mTrimQueue.Trim(slice.audio.List(), command.frames, format.bytesPerFrame, cutInFront);
}

QueueDecoder::Result QueueDecoder::ConvertWithCodec(ConverterConnection& connection, AQCommand& command,
                                                    UInt32 maxFrames) {
  AudioRingAllocator::Range room =
      connection.Slices().DecodedAudio()->FindRoom(connection.Codec()->minimumOutputFrames);
  if (room.frames == 0) {
    mIsBlocked = true;
    return kNoRoom;
  }
  if (connection.LacksHardware()) {
    mQueue.SetConverterError(kQueueError_HardwareCodecRefused);
    return kNothing;
  }
  room.frames = std::min(room.frames, mQueue.MostFramesAtOnce());
  if (maxFrames != 0) room.frames = std::min(room.frames, maxFrames);
  room.frames = std::max(room.frames, mQueue.ioFormat.framesPerPacket);  // for which there is room

  ScheduledSlice& slice = connection.Slices().AllocSlice();
  const bool isFinished = Decode(connection, command, room, slice);
  const bool isScheduled = slice.frames != 0;
  if (isScheduled) {
    slice.time = TimeOfNextSlice(mFramesSinceFlush == 0 && mHasLatchedTime ? mLatchedTime : XAudioTimeStamp{});
    connection.Slices().DecodedAudio()->Take(slice.memory);
    Schedule(connection, command, slice);
  } else {
    slice.memory = {};
    connection.FreeSlice(slice);
  }
  if (isFinished) return Finish(command, false);
  // After a failure the codec goes on behind the damaged packet.
  return isScheduled || mFailures != 0 ? kScheduled : kNothing;
}

bool QueueDecoder::Decode(ConverterConnection& connection, AQCommand& command, AudioRingAllocator::Range room,
                          ScheduledSlice& slice) {
  const HvStreamBasicDescription& format = slice.allocator.Format();
  const UInt32 packetFrames = std::max<UInt32>(mQueue.ioFormat.framesPerPacket, 1);
  for (UInt32 i = 0; i < format.NumberBuffers(); ++i) {
    slice.audio[i] = {format.ChannelsPerBuffer(), room.frames * format.bytesPerFrame,
                      connection.Slices().DecodedAudio()->Address(i, room.start)};
  }
  UInt32 packets = room.frames / packetFrames;
  mCommand = &command;
  OSStatus status =
      connection.Codec()->FillComplexBuffer(DecoderInputProc, this, &packets, &slice.audio.List(), nullptr);
  mCommand = nullptr;

  const UInt32 frames = packets * packetFrames;
  UInt32 cutInFront = 0;
  slice.frames = mTrimQueue.Trim(slice.audio.List(), frames, format.bytesPerFrame, cutInFront);
  slice.memory = {room.start + cutInFront, slice.frames};
  if (status == kNoError || status == kNoInputNow) {
    mFailures = 0;
    return status == kNoInputNow;
  }
  mQueue.SetConverterError(status);
  // Each packet may fail, but a codec that fails without an end does not get over it.
  mFailures = frames != 0 ? 1 : mFailures + 1;
  if (mFailures <= command.packets) return false;
  mFailures = 0;
  return command.kind == AQCommand::kBuffer;
}

OSStatus QueueDecoder::DecoderInputProc(AudioConverterRef, UInt32* ioPackets, AudioBufferList* ioData,
                                        AudioStreamPacketDescription** outDescriptions, void* self) {
  QueueDecoder& decoder = *static_cast<QueueDecoder*>(self);
  AQCommand& command = *decoder.mCommand;
  *ioPackets = 0;
  if (command.kind != AQCommand::kBuffer) return kNoError;  // a flush: the codec gives what it holds back
  if (command.isTaken || command.packets == 0) return kNoInputNow;

  command.isTaken = true;
  if (!decoder.mHasLatchedTime) {
    decoder.mLatchedTime = command.startTime;
    decoder.mHasLatchedTime = true;
  }
  // Coded packets cannot be cut.
  if (decoder.mQueue.ioFormat.IsPCM()) {
    decoder.mTrimQueue.Add(command.frames, command.trimAtStart, command.trimAtEnd);
  }
  AQBuffer& buffer = *command.buffer;
  ioData->buffers[0] = {decoder.mQueue.DataFormat().channelsPerFrame, buffer.byteSize, buffer.data};
  if (outDescriptions) *outDescriptions = command.descriptions.empty() ? nullptr : command.descriptions.data();
  *ioPackets = command.packets;
  return kNoError;
}

XAudioTimeStamp QueueDecoder::TimeOfNextSlice(const XAudioTimeStamp& given) {
  if (HasSampleTime(given) || HasHostTime(given)) return given;
  return mFramesDecoded != 0 ? XAudioTimeStamp{} : AtSampleTime(mQueue.TimeOfFirstSlice());
}

void QueueDecoder::Schedule(ConverterConnection& connection, AQCommand& command, ScheduledSlice& slice) {
  std::swap(slice.parameterEvents, command.parameterEvents);
  mFramesDecoded += slice.frames;
  mFramesSinceFlush += slice.frames;
  mIsBlocked = false;
  connection.Player()->ScheduleSlice(slice);
}

QueueDecoder::Result QueueDecoder::Finish(AQCommand& command, bool bufferIsPlaying) {
  AQBuffer* buffer = command.buffer;
  mQueue.mWorkQueue.RemoveHead();
  if (buffer && !bufferIsPlaying) mQueue.HandBack(*buffer);
  return kFinished;
}

void QueueDecoder::Flush() {
  mTrimQueue.Clear();
  mFramesSinceFlush = 0;
  mHasLatchedTime = false;
}

void QueueDecoder::Reset() {
  Flush();
  mFramesDecoded = 0;
  mIsBlocked = false;
  mFailures = 0;
}
