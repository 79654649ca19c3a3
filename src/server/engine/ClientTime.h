#pragma once

#include "server/engine/AQIONodeClient.h"

/// A sample time that nobody has set.
inline constexpr SInt64 kNoSampleTime = -2147483648;

/// The client's next cycle begins a new timeline. While the I/O thread is not at work on the client.
void ResetClientTime(AQIONodeClient& client);

/// The client has given its last frames. Notes when they will have been heard, after the latency in seconds.
void NoteOutputEnd(AQIONodeClient& client, const AudioTimeStamp& time, Float64 latency);

/// Gives the client its time for the frames of this cycle. The rate is how fast the client's samples pass by while it
/// plays. For the I/O thread. Does nothing for a client that was prepared.
void StepClientTime(AQIONodeClient& client, UInt32 frames, Float64 rate = 1);

/// Gives a player that prepares its output the time for the frames of this cycle of the device, and has it begin.
void PrepareClientOutput(AQIONodeClient& client, UInt32 deviceFrames);
