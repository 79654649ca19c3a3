/*
 * Runs audio through the converter's fill and block functions and compares bytes, frame counts and
 * statuses. The input functions deliver too little, too much, late, wrongly or with an error, and
 * some record how they were asked. Repeated calls on one converter show what it kept from the call
 * before. An empty answer has two meanings: when it comes first in a call it is remembered as the
 * end until AudioConverterReset, but after some frames it ends just that call.
 */
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <thread>

#include "Converter.h"

namespace {

// The fixed seed gives the same bytes at each call, so a failure can be repeated. The arithmetic
// wraps at 32 bits, as such a generator needs, and the top byte is used because the low bits
// repeat after a few steps. The first byte is 60.
Audio Noise(const Format& format, UInt32 frames) {
  Audio audio(format, frames);
  UInt32 state = 1;
  for (Bytes& run : audio.runs) {
    for (UInt8& byte : run) byte = static_cast<UInt8>((state = state * 1664525 + 1013904223) >> 24);
  }
  return audio;
}

// Fills until a call adds nothing. Neither function may return 0 while input is left: an empty
// request is an error, and an empty delivery can end the stream early.
Audio ConvertAll(const Audio& input, const Format& destination, std::function<UInt32()> asked,
                 std::function<UInt32(UInt32)> given) {
  Converter converter(input.format, destination);
  Converter::Input reader = Reader(input, given);
  Audio output(destination);
  UInt32 before;
  do {
    before = output.Frames();
    EXPECT_EQ(converter.Fill(reader, asked(), output), 0);
  } while (output.Frames() != before);
  return output;
}

TEST(FillBuffer, BlocksOfEverySizeGiveTheSameStream) {
  const Format big24(44100, kFormatID_LinearPCM, 6, 1, 6, 2, 24,
                     kStreamFormat_SignedInteger | kStreamFormat_Packed | kStreamFormat_BigEndian);
  // 20 bits lie in 4 bytes and the packed flag is not set, so the samples do not fill their words.
  // The sizes are for one channel, as the channels are split.
  const Format low20(44100, kFormatID_LinearPCM, 4, 1, 4, 2, 20,
                     kStreamFormat_SignedInteger | kStreamFormat_BigEndian | kStreamFormat_NonInterleaved);
  const Format muLaw(44100, kFormatID_MuLaw, 2, 1, 2, 2, 8, 0);
  // The pairs cover a plain copy, a change to split float, a change between two integer layouts,
  // encoding and decoding.
  const Format routes[][2] = {
      {kInt16Stereo, kInt16Stereo}, {kInt16Stereo, kSplitFloatStereo}, {big24, low20}, {low20, muLaw}, {muLaw, big24}};
  for (const auto& [source, destination] : routes) {
    const Audio input = Noise(source, 20000);
    const Audio whole = ConvertAll(
        input, destination, [] { return 20000; }, [](UInt32 wanted) { return wanted; });
    EXPECT_EQ(whole.Frames(), 20000u);
    // Both sequences are powers modulo a prime, so they jump about and do not reach 0: asked runs
    // 7, 49, 343, 2401, 1798 and given runs 11, 121, 1331, 2637. They are out of step, so a
    // delivery may leave input over or fall short of the request.
    UInt32 asked = 1;
    UInt32 given = 1;
    const Audio pieces = ConvertAll(
        input, destination, [&] { return asked = asked * 7 % 5003; },
        [&](UInt32) { return given = given * 11 % 3001; });
    EXPECT_EQ(pieces, whole);
  }
}

TEST(FillBuffer, InputThatIsLeftIsReadFromTheConvertersOwnMemory) {
  const Audio input = Noise(kInt16Stereo, 1000);
  Converter converter(kInt16Stereo, kInt16Stereo);
  int calls = 0;
  Audio lent(kInt16Stereo);
  Converter::Input everything = [&](UInt32& packets, AudioBufferList& data) {
    ++calls;
    lent = input;
    // Ten times what the first call needs, so this one delivery has to last for the ten calls.
    packets = 1000;
    Show(lent, 0, packets, data);
    return 0;
  };
  Audio output(kInt16Stereo);
  for (int i = 0; i < 10; ++i) {
    EXPECT_EQ(converter.Fill(everything, 100, output), 0);
    // Overwrites the memory that was lent, at the size it already has: 1000 frames of 4 bytes. The
    // later calls must take their frames from a copy, or zeros would reach the output.
    lent.runs[0].assign(4000, 0);
  }
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(output, input);
}

TEST(FillBuffer, AsksForWhatTheOutputNeedsAndEndsOnce) {
  Converter converter(kInt16Stereo, kFloatStereo);
  const Audio input = Noise(kInt16Stereo, 700);
  std::vector<UInt32> asked;
  UInt32 position = 0;
  Converter::Input halves = [&](UInt32& packets, AudioBufferList& data) {
    asked.push_back(packets);
    // Gives half, rounded up. A request for 4 gets 2, the next for 2 gets 1, and the last for 1
    // gets 1, so asked shows that each request is for just what is still missing.
    packets = std::min((packets + 1) / 2, 700 - position);
    Show(input, position, packets, data);
    position += packets;
    return 0;
  };
  Audio output(kFloatStereo);
  EXPECT_EQ(converter.Fill(halves, 4, output), 0);
  EXPECT_EQ(asked, (std::vector<UInt32>{4, 2, 1}));

  // The input has nothing more at 700, so its first answer is empty and counts as the end. Going
  // back to 0 below offers frames again, but the converter does not ask for them before the reset.
  position = 700;
  EXPECT_EQ(converter.Fill(halves, 512, output), 0);
  EXPECT_EQ(output.Frames(), 4u);
  const size_t calls = asked.size();
  position = 0;
  EXPECT_EQ(converter.Fill(halves, 512, output), 0);
  EXPECT_EQ(asked.size(), calls) << "the end was forgotten";
  EXPECT_EQ(AudioConverterReset(converter), 0);
  EXPECT_EQ(converter.Fill(halves, 512, output), 0);
  EXPECT_EQ(output.Frames(), 4u + 512u);
}

TEST(FillBuffer, GoesOnAfterInputThatWasLate) {
  const Audio input = Noise(kInt16Stereo, 200);
  for (const Format& destination : {kInt16Stereo, Format(44100, kFormatID_MuLaw, 2, 1, 2, 2, 8, 0)}) {
    Converter converter(kInt16Stereo, destination);
    // late turns false at the first call, so the block sizes are 100, 0, 100, 0. Both Fill calls
    // get 100 frames and then an empty answer, which must not be taken for the end of the stream.
    Converter::Input reader = Reader(input, [late = true](UInt32) mutable { return (late = !late) ? 0 : 100; });
    Audio output(destination);
    EXPECT_EQ(converter.Fill(reader, 512, output), 0);
    EXPECT_EQ(output.Frames(), 100u);
    EXPECT_EQ(converter.Fill(reader, 512, output), 0);
    EXPECT_EQ(output.Frames(), 200u);
  }
}

TEST(FillBuffer, RefusesInputThatIsNotWhatItSays) {
  static Audio data(kSplitFloatStereo, 512);
  struct Lie {
    const char* name;
    void (*tell)(UInt32& packets, AudioBufferList& list);
    OSStatus status;
  };
  // An honest delivery has 512 frames of 4 bytes, 2048 in both buffers. The first lie claims 2^32
  // + 2048 bytes, which cut to 32 bits is 2048 again and would seem to fit.
  const Lie kLies[] = {
      {"more packets than bytes", [](UInt32& packets, AudioBufferList&) { packets = 0x40000000 + 512; },
       kConverterError_InvalidInputSize},
      {"no data", [](UInt32&, AudioBufferList& list) { list.buffers[0].data = nullptr; }, kParameterError},
      {"no data in the second buffer", [](UInt32&, AudioBufferList& list) { list.buffers[1].data = nullptr; },
       kParameterError},
      {"a short second buffer", [](UInt32&, AudioBufferList& list) { list.buffers[1].dataByteSize = 100; },
       kConverterError_InvalidInputSize},
      {"one buffer too few", [](UInt32&, AudioBufferList& list) { list.numberBuffers = 1; }, kParameterError},
      {"the second size left out", [](UInt32&, AudioBufferList& list) { list.buffers[1].dataByteSize = 0; }, 0},
      {"nothing, with pointers to nowhere",
       [](UInt32& packets, AudioBufferList& list) {
         packets = 0;
         // With 0 packets the pointer must not be followed. It leads to the packet count here, and
         // the delivery is still accepted.
         list.buffers[0].data = &packets;
       },
       0},
  };
  for (const Lie& lie : kLies) {
    SCOPED_TRACE(lie.name);
    Converter converter(kSplitFloatStereo, kInt16Stereo);
    Converter::Input input = [&](UInt32& packets, AudioBufferList& list) {
      packets = 512;
      Show(data, 0, packets, list);
      lie.tell(packets, list);
      return 0;
    };
    Audio output(kInt16Stereo);
    EXPECT_EQ(converter.Fill(input, 512, output), lie.status);
    // The next delivery is judged afresh.
    AudioConverterReset(converter);
    Converter::Input honest = Reader(data);
    EXPECT_EQ(converter.Fill(honest, 100, output), 0);
  }
}

TEST(FillBuffer, ReturnsTheProceduresStatusWithWhatCameBefore) {
  Converter converter(kInt16Stereo, kFloatStereo);
  const Audio input = Noise(kInt16Stereo, 100);
  bool first = true;
  Converter::Input input100ThenError = [&](UInt32& packets, AudioBufferList& data) {
    // Delivers once and fails at the next call, so a request for 512 gets 100 frames and then the
    // error.
    if (!std::exchange(first, false)) return 1234;
    packets = 100;
    Show(input, 0, packets, data);
    return 0;
  };
  Audio output(kFloatStereo);
  EXPECT_EQ(converter.Fill(input100ThenError, 512, output), 1234);
  EXPECT_EQ(output.Frames(), 100u);
  first = true;
  // 50 frames need one delivery of 100, so the failing call is not reached. The earlier error must
  // not come back either.
  EXPECT_EQ(converter.Fill(input100ThenError, 50, output), 0);
}

TEST(FillBuffer, WritesNoMoreThanTheBuffersHold) {
  Converter converter(kInt16Stereo, kSplitFloatStereo);
  const Audio input = Noise(kInt16Stereo, 1000);
  Converter::Input reader = Reader(input);
  // Calls the C function itself, because Converter::Fill makes buffers that fit the request, and
  // these must not fit.
  const auto fill = [&](UInt32 packets, UInt32 leftBytes, UInt32 rightBytes) {
    Bytes left(leftBytes);
    Bytes right(rightBytes);
    BufferListStorage list(kSplitFloatStereo);
    list[0] = {1, leftBytes, left.data()};
    list[1] = {1, rightBytes, right.data()};
    const OSStatus status = AudioConverterFillComplexBuffer(
        converter,
        [](AudioConverterRef, UInt32* ioPackets, AudioBufferList* data, AudioStreamPacketDescription**, void* client) {
          return (*static_cast<Converter::Input*>(client))(*ioPackets, *data);
        },
        &reader, &packets, &list.List(), nullptr);
    return std::pair(status, packets);
  };
  // The smaller buffer decides, in whole frames: 400 bytes hold 100 frames of 4 bytes, 43 hold 10.
  // Where not one frame fits, as in 3 bytes, the answer is an error and not a success with 0
  // packets.
  EXPECT_EQ(fill(500, 400, 43), std::pair(0, 10u));
  EXPECT_EQ(fill(500, 400, 3), std::pair(OSStatus{kConverterError_InvalidOutputSize}, 0u));
  EXPECT_EQ(fill(0, 400, 400), std::pair(OSStatus{kConverterError_InvalidOutputSize}, 0u));
  EXPECT_EQ(fill(500, 400, 0).first, kParameterError);
}

TEST(FillBuffer, InputProcedureCannotPullTheConverterAwayFromUnderItself) {
  Converter converter(kInt16Stereo, kFloatStereo);
  const Audio input = Noise(kInt16Stereo, 100);
  Converter::Input nothing = Reader(input);
  // Runs inside a fill of the same converter. Calls that would convert, change a property or
  // dispose are refused, so the outer call still finds its state when this returns.
  Converter::Input meddler = [&](UInt32& packets, AudioBufferList& data) {
    Audio ignored(kFloatStereo);
    UInt32 one = 1;
    UInt8 block[64] = {};
    UInt32 blockSize = sizeof block;
    EXPECT_EQ(converter.Fill(nothing, 10, ignored), kConverterError_OperationNotSupported);
    // The sizes would fit, as 32 bytes are 8 frames and become 64 bytes of float, so the refusal
    // comes from the fill that is under way.
    EXPECT_EQ(AudioConverterConvertBuffer(converter, 32, block, &blockSize, block),
              kConverterError_OperationNotSupported);
    EXPECT_EQ(AudioConverterSetProperty(converter, kConverterProperty_Downmix, sizeof one, &one),
              kConverterError_OperationNotSupported);
    EXPECT_EQ(AudioConverterDispose(converter), kConverterError_OperationNotSupported);
    // Reset is let through, and the delivery after it must still complete the outer request.
    EXPECT_EQ(AudioConverterReset(converter), 0);
    packets = 100;
    Show(input, 0, packets, data);
    return 0;
  };
  Audio output(kFloatStereo);
  EXPECT_EQ(converter.Fill(meddler, 100, output), 0);
  EXPECT_EQ(output.Frames(), 100u);
}

TEST(ConvertBuffer, ConvertsOneBlock) {
  Converter converter(kInt16Stereo, kFloatStereo);
  const Audio input = Noise(kInt16Stereo, 1000);
  Bytes output(16000);
  const auto convert = [&](UInt32 inputSize, UInt32 outputSize) {
    const OSStatus status =
        AudioConverterConvertBuffer(converter, inputSize, input.runs[0].data(), &outputSize, output.data());
    return std::pair(status, outputSize);
  };
  // 1000 frames of 4 bytes become 8000 bytes of float. Room for 4000 leaves 500 frames unread, and
  // room for 16000 stays half empty. Both are errors, yet outputSize tells how much was converted.
  EXPECT_EQ(convert(4000, 8000), std::pair(0, 8000u));
  EXPECT_EQ(convert(4000, 4000), std::pair(OSStatus{kConverterError_InvalidInputSize}, 4000u)) << "input is left";
  EXPECT_EQ(convert(4000, 16000), std::pair(OSStatus{kConverterError_InvalidInputSize}, 8000u))
      << "nobody to ask for more";
  EXPECT_EQ(convert(4000, 0).first, kConverterError_InvalidOutputSize);

  // Split output needs two buffers, and this function takes a single pointer and size.
  Converter split(kInt16Stereo, kSplitFloatStereo);
  UInt32 size = 8000;
  EXPECT_EQ(AudioConverterConvertBuffer(split, 4000, input.runs[0].data(), &size, output.data()),
            kConverterError_OperationNotSupported);
}

TEST(ConvertComplexBuffer, ConvertsAsManyFramesAndForgetsTheBlock) {
  Converter converter(kSplitFloatStereo, kInt16Stereo);
  Audio input(kSplitFloatStereo, 100);
  Audio output(kInt16Stereo, 100);
  BufferListStorage from(kSplitFloatStereo);
  BufferListStorage to(kInt16Stereo);
  Show(input, 0, 100, from.List());
  const auto convert = [&](UInt32 frames, UInt32 room) {
    // Room is given apart from the frame count, so the output can be made too small for the input.
    Show(output, 0, room, to.List());
    return AudioConverterConvertComplexBuffer(converter, frames, &from.List(), &to.List());
  };
  EXPECT_EQ(convert(100, 100), 0);
  EXPECT_EQ(convert(100, 60), kConverterError_InvalidInputSize) << "no room for all";
  EXPECT_EQ(convert(99, 100), kConverterError_InvalidInputSize);

  input.runs[0].clear();
  // Only these 10 frames may come out. Had the converter kept the 40 that found no room in the
  // call with 60, they would be counted here as well.
  Audio next = Noise(kSplitFloatStereo, 10);
  Converter::Input reader = Reader(next);
  Audio after(kInt16Stereo);
  EXPECT_EQ(converter.Fill(reader, 50, after), 0);
  EXPECT_EQ(after.Frames(), 10u);
}

TEST(ConverterAtExit, OtherThreadsMayConvertUntilTheProcessEnds) {
  // Captures nothing and takes the rate by value, so a detached thread does not depend on the
  // stack of the one that started it.
  const auto convertForEver = [](Float64 rate) {
    const Format source(44100, Format::kFloat32, 2, true), destination(rate, Format::kFloat32, 2, true);
    Converter converter(source, destination);
    const Audio silence(source, 4096);
    Converter::Input input = [&](UInt32& packets, AudioBufferList& data) {
      // Offers the same silence again and again and so never comes to an end, which keeps the
      // converter busy.
      packets = std::min(packets, silence.Frames());
      Show(silence, 0, packets, data);
      return OSStatus{0};
    };
    while (true) {
      Audio output(destination);
      converter.Fill(input, 4096, output);
    }
  };
  const auto exitMeanwhile = [&] {
    // One rate lies above 44100 and one below, so two threads convert upwards and two downwards.
    for (const Float64 rate : {48000, 22050, 48000, 22050}) std::thread(convertForEver, rate).detach();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // std::exit destroys static objects while the detached threads go on converting. The process
    // must end with status 0 and not crash on something that was taken from them.
    std::exit(0);
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process of its own, not in a forked copy of this one
  EXPECT_EXIT(exitMeanwhile(), testing::ExitedWithCode(0), "");
}

}  // namespace
