/*
 * Sets and reads the properties of a converter and, where they steer the sound, converts a few
 * frames to see what comes out. Channel maps, channel layouts, mixing and replaced formats all
 * change the route from input to output channels, so the tests also fix which of them wins and
 * what outlasts a change. Refusals are checked by their exact status. Most tests go through the
 * small Get, Set and Convert helpers, whose template type decides the size that the converter is
 * told.
 */
#include <numeric>

#include "Converter.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"

namespace {

// The value goes in as well as out, because some properties read their question from the same
// memory: a size of 8000 enters and 4000 comes back.
template <class Value>
std::pair<OSStatus, Value> Get(AudioConverterRef converter, UInt32 propertyID, Value value = {}) {
  UInt32 size = sizeof value;
  const OSStatus status = AudioConverterGetProperty(converter, propertyID, &size, &value);
  return {status, value};
}
template <class Value>
OSStatus Set(AudioConverterRef converter, UInt32 propertyID, const Value& value) {
  return AudioConverterSetProperty(converter, propertyID, sizeof value, &value);
}

void SetLayout(AudioConverterRef converter, UInt32 propertyID, UInt32 tag) {
  // The layout names its channels by tag alone. With no descriptions behind the header, only the
  // header's size is passed.
  const AudioChannelLayout layout{tag, 0, 0, {}};
  EXPECT_EQ(
      AudioConverterSetProperty(converter, propertyID, offsetof(AudioChannelLayout, channelDescriptions), &layout), 0);
}

/// Converts a few frames of samples.
template <class To, class From>
std::vector<To> Convert(Converter& converter, const Format& from, const Format& to, const std::vector<From>& samples) {
  // Only the first run is filled and read, so both formats have to be interleaved or mono.
  Audio input(from);
  input.runs[0].assign(reinterpret_cast<const UInt8*>(samples.data()),
                       reinterpret_cast<const UInt8*>(samples.data() + samples.size()));
  Audio output(to);
  Converter::Input reader = Reader(input);
  EXPECT_EQ(converter.Fill(reader, input.Frames(), output), 0);
  const auto* first = reinterpret_cast<const To*>(output.runs[0].data());
  return {first, first + output.runs[0].size() / sizeof(To)};
}

TEST(ConverterProperties, TellSizes) {
  Converter converter(kInt16Stereo, kFloatStereo);
  using Answer = std::pair<OSStatus, UInt32>;
  // A frame has 4 bytes in the source and 8 in the destination, so 8000 bytes of output are 1000
  // frames and need 4000 bytes.
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_InputSizeForOutputSize, 8000), Answer(0, 4000));
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_OutputSizeForInputSize, 4000), Answer(0, 8000));
  // Twice 0x80000000 is 2^32. The answer stays at the greatest UInt32 and does not wrap to 0.
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_OutputSizeForInputSize, 0x80000000), Answer(0, 0xFFFFFFFF));
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_MinimumInputSize), Answer(0, 4));
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_MaximumOutputPacketSize), Answer(0, 8));
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_MaximumInputSize), Answer(0, 0xFFFFFFFF));
  // The size given must be that of the property's own type: two bytes cannot hold a UInt32.
  EXPECT_EQ(Get<UInt16>(converter, kConverterProperty_MinimumInputSize).first, kConverterError_BadPropertySize);
  EXPECT_EQ(Get<UInt32>(converter, FourCC("none")).first, kConverterError_PropertyNotSupported);
  // Leading frames have no meaning between two PCM formats, so the property is unknown to this
  // converter.
  EXPECT_EQ(Get<AudioConverterPrimeInfo>(converter, kConverterProperty_PrimeInfo).first,
            kConverterError_PropertyNotSupported);
}

// Entry i of the map names the input channel that output i takes, counted from 0, and -1 leaves
// that output silent.
TEST(ConverterProperties, ChannelMapChoosesTheInputOfEachOutput) {
  const std::vector<SInt16> stereo{1, 2, 3, 4};
  using Map = std::array<SInt32, 2>;
  Converter converter(kInt16Stereo, kInt16Stereo);
  EXPECT_EQ(Get<Map>(converter, kConverterProperty_ChannelMap), std::pair(0, Map{0, 1}));
  // The source has channels 0 and 1, so 2 is out of range, and of the negative numbers -2 is
  // refused.
  EXPECT_EQ(Set(converter, kConverterProperty_ChannelMap, Map{1, 2}), kParameterError);
  EXPECT_EQ(Set(converter, kConverterProperty_ChannelMap, Map{1, -2}), kParameterError);
  // The map must have an entry for each output channel, and one entry for two outputs is a wrong
  // size.
  EXPECT_EQ(Set(converter, kConverterProperty_ChannelMap, SInt32{1}), kConverterError_BadPropertySize);
  EXPECT_EQ(Set(converter, kConverterProperty_ChannelMap, Map{1, -1}), 0);
  EXPECT_EQ(Get<Map>(converter, kConverterProperty_ChannelMap), std::pair(0, Map{1, -1}));
  // The frames (1, 2) and (3, 4) give their second channel to the first output, and the other
  // output gets zeros.
  EXPECT_EQ((Convert<SInt16>(converter, kInt16Stereo, kInt16Stereo, stereo)), (std::vector<SInt16>{2, 0, 4, 0}));

  // The map outlives a change that builds the steps anew.
  EXPECT_EQ(Set<AudioStreamBasicDescription>(converter, kConverterProperty_SourceFormat, kInt16Stereo), 0);
  EXPECT_EQ((Convert<SInt16>(converter, kInt16Stereo, kInt16Stereo, stereo)), (std::vector<SInt16>{2, 0, 4, 0}));
  EXPECT_EQ(Set(converter, kConverterProperty_ChannelMap, Map{0, 1}), 0);
  EXPECT_EQ((Convert<SInt16>(converter, kInt16Stereo, kInt16Stereo, stereo)), stereo);
}

TEST(ConverterProperties, SilenceIsTheMiddleOfTheScale) {
  const Format unsigned8(44100, kFormatID_LinearPCM, 2, 1, 2, 2, 8, kStreamFormat_Packed);
  Converter converter(unsigned8, unsigned8);
  EXPECT_EQ(Set(converter, kConverterProperty_ChannelMap, std::array<SInt32, 2>{-1, 0}), 0);
  // The first output is silent and the second takes input 0. Silence in unsigned 8-bit samples is
  // 0x80, since 0 would be the lowest peak.
  EXPECT_EQ((Convert<UInt8>(converter, unsigned8, unsigned8, std::vector<UInt8>{1, 2, 3, 4})),
            (std::vector<UInt8>{0x80, 1, 0x80, 3}));
}

TEST(ConverterProperties, ChannelCountsChangeWithOrWithoutMixing) {
  Converter up(kInt16Mono, kInt16Stereo);
  // The one input channel is copied to both outputs at its full level.
  EXPECT_EQ((Convert<SInt16>(up, kInt16Mono, kInt16Stereo, std::vector<SInt16>{1, 2})),
            (std::vector<SInt16>{1, 1, 2, 2}));

  Converter down(kFloatStereo, kFloatMono);
  const std::vector<Float32> stereo{1, 0.5f, -1, -1};
  // Without mixing, the surplus channel is dropped: the output is the left channel alone.
  EXPECT_EQ((Convert<Float32>(down, kFloatStereo, kFloatMono, stereo)), (std::vector<Float32>{1, -1}));
  EXPECT_EQ(Set(down, kConverterProperty_Downmix, UInt32{1}), 0);
  const auto mixed = Convert<Float32>(down, kFloatStereo, kFloatMono, stereo);
  // Mixing adds both channels at a weight of the square root of one half: 1 + 0.5 gives about
  // 1.06. Float output is not held at full scale.
  EXPECT_FLOAT_EQ(mixed[0], 1.5f * 0.70710677f);
  EXPECT_FLOAT_EQ(mixed[1], -2 * 0.70710677f);
  // While mixing is on, each output draws on several inputs, and a map that names one for each is
  // refused.
  EXPECT_EQ(Set(down, kConverterProperty_ChannelMap, SInt32{1}), kConverterError_OperationNotSupported);
}

TEST(ConverterProperties, FormatsCanBeReplaced) {
  Converter converter(kInt16Stereo, kFloatStereo);
  EXPECT_EQ(Set<AudioStreamBasicDescription>(converter, kConverterProperty_SourceFormat, kFloatStereo), 0);
  const std::vector<Float32> samples{0.25f, -0.25f};
  EXPECT_EQ((Convert<Float32>(converter, kFloatStereo, kFloatStereo, samples)), samples);

  Format crowd = kInt16Stereo;
  // The channel count is checked on its own: the remaining fields are those of a format that
  // works.
  crowd.channelsPerFrame = 5000;
  EXPECT_EQ(Set<AudioStreamBasicDescription>(converter, kConverterProperty_SourceFormat, crowd), kParameterError);
  EXPECT_EQ(Set(converter, kConverterProperty_SourceFormat, UInt32{0}), kConverterError_BadPropertySize);

  // After a format that nothing leads from, the converter stands still until it gets a better one.
  const Format unsigned32(44100, kFormatID_LinearPCM, 8, 1, 8, 2, 32, kStreamFormat_Packed);
  EXPECT_EQ(Set<AudioStreamBasicDescription>(converter, kConverterProperty_SourceFormat, unsigned32),
            kConverterError_FormatNotSupported);
  Audio output(kFloatStereo);
  // The input reports success, so the error below can only come from the converter.
  Converter::Input input = [](UInt32&, AudioBufferList&) { return 0; };
  EXPECT_EQ(converter.Fill(input, 16, output), kConverterError_OperationNotSupported);
  EXPECT_EQ(Set<AudioStreamBasicDescription>(converter, kConverterProperty_SourceFormat, kFloatStereo), 0);
  EXPECT_EQ((Convert<Float32>(converter, kFloatStereo, kFloatStereo, samples)), samples);
}

TEST(ConverterProperties, LayoutsMustFitTheirChannels) {
  Converter converter(kInt16Stereo, kFloatMono);
  AudioChannelLayout layout{kChannelLayoutTag_Stereo, 0, 0, {}};
  constexpr UInt32 kHeader = offsetof(AudioChannelLayout, channelDescriptions);
  // Both helpers work on the one layout above, so a get that succeeds overwrites what the next set
  // would send.
  const auto set = [&](UInt32 propertyID, UInt32 size) {
    return AudioConverterSetProperty(converter, propertyID, size, &layout);
  };
  const auto get = [&](UInt32 propertyID) {
    UInt32 size = sizeof layout;
    const OSStatus status = AudioConverterGetProperty(converter, propertyID, &size, &layout);
    return std::pair(status, size);
  };
  // Until a layout has been set there is none to read, and the size comes back as 0.
  EXPECT_EQ(get(kConverterProperty_InputChannelLayout), std::pair(OSStatus{kConverterError_FormatNotSupported}, 0u));
  // The stereo tag stands for two channels, but the output has one.
  EXPECT_EQ(set(kConverterProperty_OutputChannelLayout, kHeader), kParameterError);
  // Eight bytes end before the fixed fields do.
  EXPECT_EQ(set(kConverterProperty_InputChannelLayout, 8), kConverterError_BadPropertySize);
  EXPECT_EQ(set(kConverterProperty_InputChannelLayout, kHeader), 0);
  EXPECT_EQ(get(kConverterProperty_InputChannelLayout), std::pair(0, kHeader));
  EXPECT_EQ(layout.layoutTag, static_cast<UInt32>(kChannelLayoutTag_Stereo));
  EXPECT_EQ(get(kConverterProperty_OutputChannelLayout).first, kConverterError_FormatNotSupported)
      << "has another count";
  // A size computed in 32 bits would wrap and seem to fit into the layout that is passed, though
  // the count claims millions of descriptions.
  layout = {kChannelLayoutTag_UseDescriptions, 0, 0x0CCCCCCD, {}};  // 20 times this is 4 in 32 bits
  EXPECT_EQ(set(kConverterProperty_InputChannelLayout, sizeof layout), kConverterError_BadPropertySize);
}

TEST(ConverterProperties, LayoutsBringChannelsToTheirLabels) {
  const Format threeChannels(44100, Format::kInt16, 3, true);
  Converter converter(threeChannels, threeChannels);
  // The lower 16 bits of a tag are its number of channels, here 3, and the upper bits tell the
  // arrangement.
  constexpr UInt32 kLeftRightCentre = 113 << 16 | 3;
  constexpr UInt32 kCentreLeftRight = 114 << 16 | 3;
  SetLayout(converter, kConverterProperty_InputChannelLayout, kLeftRightCentre);
  SetLayout(converter, kConverterProperty_OutputChannelLayout, kCentreLeftRight);
  // The input is left 1, right 2, centre 3. The output wants centre first, then left and right,
  // hence 3, 1, 2.
  EXPECT_EQ((Convert<SInt16>(converter, threeChannels, threeChannels, std::vector<SInt16>{1, 2, 3})),
            (std::vector<SInt16>{3, 1, 2}));

  // Where no label is found again the channels keep their places.
  constexpr UInt32 kDiscrete = 147 << 16 | 3;
  SetLayout(converter, kConverterProperty_OutputChannelLayout, kDiscrete);
  EXPECT_EQ((Convert<SInt16>(converter, threeChannels, threeChannels, std::vector<SInt16>{1, 2, 3})),
            (std::vector<SInt16>{1, 2, 3}));
}

TEST(ConverterProperties, ChannelMapWinsOverLayouts) {
  const Format fourChannels(44100, Format::kInt16, 4, true);
  const Format threeChannels(44100, Format::kInt16, 3, true);
  Converter converter(fourChannels, threeChannels);
  // The map is set before the layouts, so it must hold against settings that come later. By labels
  // the result would be 3, 1, 2, and by the map it is 4, 3, 2.
  EXPECT_EQ(Set(converter, kConverterProperty_ChannelMap, std::array<SInt32, 3>{3, 2, 1}), 0);
  SetLayout(converter, kConverterProperty_InputChannelLayout, 115 << 16 | 4);   // left, right, centre, centre surround
  SetLayout(converter, kConverterProperty_OutputChannelLayout, 114 << 16 | 3);  // centre, left, right
  EXPECT_EQ((Convert<SInt16>(converter, fourChannels, threeChannels, std::vector<SInt16>{1, 2, 3, 4})),
            (std::vector<SInt16>{4, 3, 2}));
}

TEST(ConverterProperties, InstrumentationCountsPacketsAndCalls) {
  Converter converter(kInt16Stereo, kFloatStereo);
  // Fetches the counters anew at each call. The returned reference object takes charge of the
  // array, so it has to live as long as the array is read.
  const auto get = [&] {
    const auto [status, array] = Get<QLArrayRef>(converter, FourCC("$ind"));
    EXPECT_EQ(status, 0);
    return QLRef::Adopt(array);
  };
  // Nothing is recorded until the second property switches counting on, and that one takes a
  // UInt32 only.
  EXPECT_EQ(QLArrayGetCount(get()), 0u);
  EXPECT_EQ(Set(converter, FourCC("$ins"), UInt16{1}), kConverterError_BadPropertySize);
  EXPECT_EQ(Set(converter, FourCC("$ins"), UInt32{1}), 0);
  // 1024 samples in stereo are 512 frames, and in PCM each frame is a packet, which gives the 512
  // below on both sides.
  Convert<Float32>(converter, kInt16Stereo, kFloatStereo, std::vector<SInt16>(1024));

  const QLRef data = get();
  const HvQLArray entries(data, false, false);
  // A missing entry or key fails the test and yields 0, and the name of the key is shown with the
  // failure.
  const auto number = [](const HvQLArray& list, UInt32 index, const char* key) {
    QLDictionaryRef entry;
    UInt32 value = 0;
    EXPECT_TRUE(list.GetDictionary(index, entry) && HvDictionary(entry).GetUInt32(key, value)) << key;
    return value;
  };
  EXPECT_EQ(number(entries, 0, "packets in"), 512u);
  EXPECT_EQ(number(entries, 1, "packets out"), 512u);
  QLDictionaryRef times;
  QLArrayRef numbers = nullptr;
  // The third entry holds an array of times under its key. A single fill has been made since
  // counting began, so N is 1.
  ASSERT_TRUE(entries.GetDictionary(2, times) && HvDictionary(times).GetArray("us in converter", numbers));
  EXPECT_EQ(number(HvQLArray(numbers, false, false), 0, "N"), 1u);
}

TEST(ConverterProperties, DitherBelongsToTheMediaServer) {
  Converter converter(kFloatStereo, kInt16Stereo);
  // Choosing an algorithm is refused, yet reading it works and tells 0. The bit depth cannot even
  // be read.
  EXPECT_EQ(Set(converter, kConverterProperty_DitherAlgorithm, UInt32{3}), kConverterError_PropertyNotSupported);
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_DitherAlgorithm), std::pair(0, 0u));
  EXPECT_EQ(Get<UInt32>(converter, kConverterProperty_DitherBitDepth).first, kConverterError_PropertyNotSupported);
}

}  // namespace
