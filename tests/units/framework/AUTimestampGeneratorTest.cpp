#include "units/framework/AUTimestampGenerator.h"

#include <gtest/gtest.h>

namespace {

AudioTimeStamp OutputTime(Float64 sampleTime) {
  AudioTimeStamp time{};
  time.sampleTime = sampleTime;
  time.hostTime = 1000 + sampleTime;
  time.flags = kAudioTimeStamp_SampleTimeValid | kAudioTimeStamp_HostTimeValid;
  return time;
}

TEST(AUTimestampGenerator, TheInputFollowsAtItsOwnPace) {
  AUTimestampGenerator generator(false);
  generator.AddOutputTime(OutputTime(100), 512, 0.5);
  EXPECT_EQ(generator.GenerateInputTime(256).sampleTime, 100);
  generator.AddOutputTime(OutputTime(612), 512, 0.5);
  EXPECT_EQ(generator.GenerateInputTime(256).sampleTime, 356);

  // The output jumps by 100 frames, which are 200 of the input; jumping back changes nothing.
  generator.AddOutputTime(OutputTime(1224), 512, 0.5);
  const AudioTimeStamp jumped = generator.GenerateInputTime(256);
  EXPECT_EQ(jumped.sampleTime, 612 + 200);
  EXPECT_EQ(jumped.hostTime, 2224);
  EXPECT_EQ(jumped.rateScalar, 0.5);
  EXPECT_EQ(jumped.flags, 7);
  generator.AddOutputTime(OutputTime(0), 512, 0.5);
  EXPECT_EQ(generator.GenerateInputTime(256).sampleTime, 1068);

  generator.Reset();
  generator.SetStartInputAtZero(true);
  generator.AddOutputTime(OutputTime(100), 512);
  EXPECT_EQ(generator.GenerateInputTime(256).sampleTime, 0);
}

}  // namespace
