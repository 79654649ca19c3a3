/*
 * Checks which formats AudioConverterNew accepts, and what the converter functions answer to a
 * reference that is not a live converter. The first test keeps a table of changes to a valid
 * format and applies each one to the source and then to the destination, so both sides are held to
 * the same rules. The expected statuses keep two refusals apart, kParameterError and
 * kConverterError_FormatNotSupported, so a check that moves from one to the other shows up here.
 */
#include <limits>

#include "Converter.h"
#include "utility/OpaqueObject.h"

namespace {

TEST(AudioConverterNew, ChecksTheFormats) {
  struct Case {
    const char* name;
    // A plain function pointer, so the entries have to be lambdas without captures.
    void (*change)(Format& format);
    OSStatus status;
  };
  // The changes start from 16-bit stereo, with one frame of 4 bytes in a packet. A packet of 8
  // bytes therefore contradicts its single frame. A rate of 0 passes, while a negative one and NaN
  // do not.
  constexpr Case kCases[] = {
      {"as it is", [](Format&) {}, 0},
      {"no rate", [](Format& format) { format.sampleRate = 0; }, 0},
      {"negative rate", [](Format& format) { format.sampleRate = -1; }, kParameterError},
      {"too high a rate", [](Format& format) { format.sampleRate = 3'000'000; }, kParameterError},
      {"not a rate", [](Format& format) { format.sampleRate = std::numeric_limits<Float64>::quiet_NaN(); },
       kParameterError},
      {"two frames a packet", [](Format& format) { format.framesPerPacket = 2; }, kParameterError},
      {"packets larger than frames", [](Format& format) { format.bytesPerPacket = 8; }, kParameterError},
      {"too many channels", [](Format& format) { format.channelsPerFrame = 1025; }, kParameterError},
      {"no format", [](Format& format) { format.formatID = 0; }, kParameterError},
      {"sizes left open", [](Format& format) { format.bytesPerPacket = format.bytesPerFrame = 0; },
       kConverterError_FormatNotSupported},
      {"unknown format", [](Format& format) { format.formatID = FourCC("none"); }, kConverterError_FormatNotSupported},
      {"frames too small for their channels",
       [](Format& format) {
         // Eight interleaved channels of 32 bits need 32 bytes a frame, and this format has 4.
         format = Format(44100, kFormatID_LinearPCM, 4, 1, 4, 8, 32, kStreamFormat_Float | kStreamFormat_Packed);
       },
       kConverterError_FormatNotSupported},
      {"unsigned 32 bits",
       [](Format& format) { format = Format(44100, kFormatID_LinearPCM, 8, 1, 8, 2, 32, kStreamFormat_Packed); },
       kConverterError_FormatNotSupported},
  };
  for (const Case& test : kCases) {
    for (const bool asSource : {true, false}) {
      SCOPED_TRACE(test.name);
      Format source = kInt16Stereo;
      Format destination = kInt16Stereo;
      test.change(asSource ? source : destination);
      // Not null at first, so a failed call has to clear it for the next checks to hold.
      AudioConverterRef converter = reinterpret_cast<AudioConverterRef>(1);
      EXPECT_EQ(AudioConverterNew(&source, &destination, &converter), test.status);
      EXPECT_EQ(converter != nullptr, test.status == 0);
      // After a failure this passes null, which must be refused too.
      EXPECT_EQ(AudioConverterDispose(converter), converter ? 0 : kParameterError);
    }
  }
  AudioConverterRef converter;
  const Format aLaw(8000, kFormatID_ALaw, 1, 1, 1, 1, 8, 0);
  const Format muLaw(8000, kFormatID_MuLaw, 1, 1, 1, 1, 8, 0);
  EXPECT_EQ(AudioConverterNew(&aLaw, &muLaw, &converter), kConverterError_FormatNotSupported) << "neither is linear";
  EXPECT_EQ(AudioConverterNew(nullptr, &kInt16Stereo, &converter), kParameterError);
}

TEST(AudioConverterNew, MonoHasOneBufferWhateverItsFlagsSay) {
  // Asks for split channels, but a single channel lies the same way in memory in both
  // arrangements. The format that is read back must have lost the flag.
  Format mono(44100, Format::kFloat32, 1, false);
  Converter converter(mono, mono);
  AudioStreamBasicDescription format;
  UInt32 size = sizeof format;
  EXPECT_EQ(AudioConverterGetProperty(converter, kConverterProperty_DestinationFormat, &size, &format), 0);
  EXPECT_EQ(format.formatFlags & kStreamFormat_NonInterleaved, 0u);
}

/// Something of another family that applications also hold by reference.
struct Other : TOpaqueObject<AudioConverterRef, Other> {
  void PrintObject(FILE*) override {}
};

TEST(AudioConverterRef, OnlyALiveConverterAnswers) {
  Other other;
  AudioConverterRef disposed;
  ASSERT_EQ(AudioConverterNew(&kInt16Stereo, &kInt16Stereo, &disposed), 0);
  ASSERT_EQ(AudioConverterDispose(disposed), 0);
  // Null, a reference whose converter is gone, and a live object of another type: a test for null
  // alone would let the last two through.
  for (const AudioConverterRef ref : {AudioConverterRef{}, disposed, other.GetRef()}) {
    EXPECT_EQ(AudioConverterReset(ref), kParameterError);
    EXPECT_EQ(AudioConverterDispose(ref), kParameterError);
    EXPECT_EQ(AudioConverterGetPropertyInfo(ref, kConverterProperty_SourceFormat, nullptr, nullptr), kParameterError);
  }
}

}  // namespace
