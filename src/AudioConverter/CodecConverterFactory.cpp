/*
 * Builds the chain that decodes or encodes with one codec component, and tells what the component
 * offers. Both directions fill in open format fields, take a codec instance, score its linear-PCM
 * offers against the application's samples and initialise the codec with the best offer that it
 * accepts. The instance then moves into a CodecConverter, and linear-PCM steps bridge what still
 * differs: after the codec for a decoder, before it for an encoder. Name and VBR flag are
 * remembered under one lock, while the lists are asked of a fresh instance on each call.
 */
#include "AudioConverter/CodecConverterFactory.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <mutex>

#include "AudioConverter/AudioConverterChain.h"
#include "AudioConverter/CodecConverter.h"
#include "AudioConverter/PCMConverterFactory.h"
#include "platform/threads/PerProcess.h"

namespace {

constexpr UInt32 kLinearPCM = kFormatID_LinearPCM;
constexpr Float64 kLargestRateDifference = 10;  // Hz, between what is asked of an encoder and what it can do

// A type of its own, so that PerProcess can hand out one mutex for this purpose by its type.
struct CodecConverterFactoryLocker : std::mutex {};  // guards what factories remember of their codecs

// Reads a property that is an array of items. The first item also carries a question to the codec:
// ChooseIntermediateFormat puts the compressed format there and gets the matching formats back in
// its place. Any failure is thrown as a status.
template <class Item>
std::vector<Item> AskList(AudioCodec codec, UInt32 property, const Item& first = {}) {
  UInt32 size = 0;
  ThrowIfError(AudioCodecGetPropertyInfo(codec, property, &size, nullptr));
  // At least one item, so that writing the first one below stays in bounds when the codec reports
  // a size of 0.
  std::vector<Item> items(std::max<size_t>(size / sizeof(Item), 1));
  items[0] = first;
  // Whole items only: with items of 40 bytes, a reported size of 90 becomes 80, which is the room
  // for two.
  size = static_cast<UInt32>(size / sizeof(Item) * sizeof(Item));
  ThrowIfError(AudioCodecGetProperty(codec, property, &size, items.data()));
  // The codec may return fewer items than it announced; the rest would be zeroed entries that look
  // like real offers.
  items.resize(std::min(items.size(), size / sizeof(Item)));
  return items;
}

UInt32 AskNumber(AudioCodec codec, UInt32 property) {
  UInt32 value = 0, size = sizeof value;
  ThrowIfError(AudioCodecGetProperty(codec, property, &size, &value));
  return value;
}

// Rounds up to a multiple of 8: 20 bits become 24, 16 stay 16, and 0 stays 0, which keeps its
// meaning of "not given".
UInt32 DepthInWholeBytes(UInt32 bits) { return (bits + 7) / 8 * 8; }

// Expects a depth in whole bytes. With 16 bits and two channels in a buffer, a frame and a packet
// take 4 bytes each.
void FillByteFields(HvStreamBasicDescription& format, UInt32 bits) {
  format.framesPerPacket = 1;
  format.bytesPerFrame = format.bytesPerPacket = format.ChannelsPerBuffer() * (bits / 8);
}

/// What an intermediate format between a codec and the linear-PCM steps should be.
struct Wish {
  const HvStreamBasicDescription& coded;
  const HvStreamBasicDescription& samples;
  UInt32 bitDepthHint;  // 0 for none
};

/// How well a format that the codec offers fits, up to 1 for a perfect match. Fills in what the codec leaves open.
Float64 Score(HvStreamBasicDescription& ioOffer, const Wish& wish) {
  // Anything but linear PCM gets the lowest score and is left as it came, without its open fields
  // filled in.
  if (!ioOffer.IsPCM()) return 0;
  const HvStreamBasicDescription& samples = wish.samples;
  // Starts just below 1, so that no sum of small matches can tie with the exact match that is
  // recognised at the end.
  Float64 score = 0.99;

  // The rate of the samples counts first, that of the compressed format stands in for it. If both
  // are 0, the rate has no influence on the score.
  const Float64 rate = samples.sampleRate != 0 ? Float64{samples.sampleRate} : Float64{wish.coded.sampleRate};
  if (ioOffer.sampleRate == 0) {
    ioOffer.sampleRate = rate;
  } else if (rate != 0 && ioOffer.sampleRate != rate) {
    // The further off, the worse. For a wanted 48000 Hz, an offer of 24000 multiplies the score by
    // 0.25 and one of 96000 by 0.1.
    score *= ioOffer.sampleRate < rate ? 0.5 * ioOffer.sampleRate / rate : 0.2 * rate / ioOffer.sampleRate;
  }

  if (ioOffer.channelsPerFrame == 0) {
    ioOffer.channelsPerFrame = wish.coded.channelsPerFrame ? wish.coded.channelsPerFrame : samples.channelsPerFrame;
  }
  // With one channel the flag makes no difference to the data, but it would count as a mismatch in
  // the comparisons below.
  if (ioOffer.channelsPerFrame == 1) ioOffer.formatFlags &= ~kStreamFormat_NonInterleaved;
  if (ioOffer.channelsPerFrame != samples.channelsPerFrame) score *= 0.1;

  const UInt32 wanted = DepthInWholeBytes(samples.bitsPerChannel);
  const UInt32 hint = DepthInWholeBytes(wish.bitDepthHint);
  UInt32 depth = DepthInWholeBytes(ioOffer.bitsPerChannel);
  // An open depth takes the hint, or the depth of the samples without one. An offer that equals
  // the hint keeps its depth, and neither case costs anything.
  if (depth == 0 || depth == hint) {
    depth = hint != 0 ? hint : wanted;
  } else if (depth == wanted) {
    if (hint != 0) score *= 0.9;
  } else if (depth < wanted) {
    // Losing bits costs more for integers than for floats. A 16-bit integer offer for 32-bit
    // samples gets 0.7 * 16 / 32 * 0.7 = 0.245, a 16-bit float one 0.35. A greater depth than
    // wanted costs just 1 percent.
    score *= 0.7 * depth / wanted * (ioOffer.IsFloat() ? 1 : 0.7);
  } else {
    score *= 0.99;
  }
  ioOffer.bitsPerChannel = depth;

  if (ioOffer.IsBigEndian() != samples.IsBigEndian()) score *= 0.11;
  if (ioOffer.IsInterleaved() != samples.IsInterleaved()) score *= 0.11;
  // The byte sizes must follow the depth, channel count and interleaving settled above, and the
  // comparison below needs them complete.
  FillByteFields(ioOffer, depth);
  return ioOffer.IsEqual(samples, false) ? 1 : score;
}

/// The format that the codec gives or takes beside the compressed one. The codec has been initialised with it.
HvStreamBasicDescription ChooseIntermediateFormat(AudioCodec codec, const Wish& wish, bool encodes) {
  const UInt32 forOther = encodes ? kCodecProperty_InputFormatsForOutput : kCodecProperty_OutputFormatsForInput;
  std::vector<AudioStreamBasicDescription> listed;
  // Formats that go with this very compressed format are the better answer. A codec that cannot
  // give them is asked for its general list, and if that fails too, the status goes to the caller.
  try {
    listed = AskList<AudioStreamBasicDescription>(codec, forOther, wish.coded);
  } catch (OSStatus) {
    listed = AskList<AudioStreamBasicDescription>(codec,
                                                  encodes ? kCodecProperty_InputFormats : kCodecProperty_OutputFormats);
  }

  struct Offer {
    HvStreamBasicDescription format;
    Float64 score;
  };
  std::vector<Offer> offers;
  for (const AudioStreamBasicDescription& format : listed) {
    offers.push_back({format, 0});
    offers.back().score = Score(offers.back().format, wish);
  }
  // Best score first. The sort is stable, so offers with equal scores stay in the codec's own
  // order.
  std::ranges::stable_sort(offers, std::greater(), &Offer::score);

  // An instance taken over from an earlier chain may still be initialised with the formats of that
  // chain.
  if (AskNumber(codec, kCodecProperty_IsInitialized) != 0) AudioCodecUninitialize(codec);
  // A good score does not mean that the codec accepts the pair, so the offers are tried in turn.
  // The first success ends the search and leaves the codec initialised.
  for (const Offer& offer : offers) {
    const AudioStreamBasicDescription& input = encodes ? offer.format : wish.coded;
    const AudioStreamBasicDescription& output = encodes ? wish.coded : offer.format;
    if (AudioCodecInitialize(codec, &input, &output, nullptr, 0) == kNoError) return offer.format;
  }
  Throw(kConverterError_FormatNotSupported);
}

/// Of the rates that the codec lists the nearest one; the rate itself when it does not say.
Float64 ChooseNearestSampleRate(AudioCodec codec, Float64 rate, UInt32 listProperty) {
  std::vector<AudioValueRange> ranges;
  try {
    ranges = AskList<AudioValueRange>(codec, listProperty);
  } catch (OSStatus) {
  }
  // No list, an empty list or a single range that ends at 0 sets no limits, so the wanted rate
  // stands.
  if (ranges.empty() || (ranges.size() == 1 && ranges[0].maximum == 0)) return rate;
  Float64 nearest = ranges[0].minimum;
  for (const AudioValueRange& range : ranges) {
    // The upper bound is raised to the minimum where a range has a smaller maximum, since
    // std::clamp requires ordered bounds. For 44100 Hz and the single rates 32000 and 48000, the
    // distances are 12100 and 3900, and 48000 wins.
    const Float64 inside = std::clamp(rate, range.minimum, std::max(range.minimum, range.maximum));
    if (std::abs(inside - rate) < std::abs(nearest - rate)) nearest = inside;
  }
  return nearest;
}

void ChooseEncoderSampleRates(AudioCodec codec, HvStreamBasicDescription& ioSamples,
                              HvStreamBasicDescription& ioCoded) {
  // The samples are brought up to at least the rate of the compressed format. This also fills in
  // an open sample rate of 0; if both are 0, there is nothing to go by.
  if (ioSamples.sampleRate < ioCoded.sampleRate) ioSamples.sampleRate = ioCoded.sampleRate;
  if (ioSamples.sampleRate == 0) Throw(kConverterError_FormatNotSupported);

  // The status is ignored on purpose of the default: a codec that does not know the property
  // leaves the 0, which means that both ends share one rate.
  UInt32 inputIsIndependent = 0, size = sizeof inputIsIndependent;
  AudioCodecGetProperty(codec, kCodecProperty_IndependentInputRate, &size, &inputIsIndependent);
  if (inputIsIndependent) {
    ioSamples.sampleRate = ChooseNearestSampleRate(codec, ioSamples.sampleRate, kCodecProperty_AvailableInputRates);
    return;
  }
  const Float64 wanted = ioCoded.sampleRate != 0 ? Float64{ioCoded.sampleRate} : Float64{ioSamples.sampleRate};
  const Float64 rate = ChooseNearestSampleRate(codec, wanted, kCodecProperty_AvailableOutputRates);
  // A rate that was asked for may be missed by up to 10 Hz. If it was left open, any distance will
  // do: samples at 96000 Hz and a codec that ends at 48000 give 48000 at both ends.
  if (ioCoded.sampleRate != 0 && std::abs(rate - wanted) > kLargestRateDifference) {
    Throw(kConverterError_FormatNotSupported);
  }
  ioSamples.sampleRate = ioCoded.sampleRate = rate;
}

UInt32 ChooseEncoderChannels(AudioCodec codec, UInt32 wanted) {
  std::vector<UInt32> counts;
  try {
    counts = AskList<UInt32>(codec, kCodecProperty_AvailableChannelCounts);
  } catch (OSStatus) {
  }
  // Subtracts the smaller from the larger, as unsigned counts would wrap around. For 3 wanted
  // channels and the counts 1, 2 and 4, the differences are 2, 1 and 1, and the first of the
  // equals, 2, is taken.
  const auto difference = [wanted](UInt32 count) { return count < wanted ? wanted - count : count - wanted; };
  return counts.empty() ? wanted : *std::ranges::min_element(counts, {}, difference);
}

class CodecDecoderFactory final : public CodecConverterFactory {
 public:
  CodecDecoderFactory(const AudioComponentDescription& description, AudioComponent component)
      : CodecConverterFactory(description.subtype, kLinearPCM, description, component) {}

  void BuildConverterChain(const StreamDescPair& formats, ChainBuildSettings& settings,
                           AudioConverterChain& chain) override {
    HvStreamBasicDescription coded = formats.source;
    HvStreamBasicDescription wanted = formats.destination;
    if (coded.sampleRate == 0) coded.sampleRate = wanted.sampleRate;
    // The codec is asked for the rate of the compressed data. Going from 44100 to 48000 Hz, it
    // decodes at 44100, and the linear-PCM steps behind it change the rate.
    wanted.sampleRate = coded.sampleRate;
    settings.codec = TakeCodec(settings);
    const HvStreamBasicDescription samples = ChooseIntermediateFormat(settings.codec.get(), {coded, wanted, 0}, false);
    if (samples.channelsPerFrame == 0) Throw(kParameterError);
    if (coded.channelsPerFrame == 0) coded.channelsPerFrame = samples.channelsPerFrame;

    auto step = std::make_unique<CodecConverter>(StreamDescPair{coded, samples}, settings);
    // Read back from the step and copied before the step moves into the chain; the steps behind it
    // are built for this format.
    const HvStreamBasicDescription decoded = step->Destination();
    chain.AddCodec(std::move(step));
    // Starts from the application's format again, because the rate in the other copy was replaced
    // above. Fields left open take the decoder's values, so they cause no conversion.
    HvStreamBasicDescription destination = formats.destination;
    if (destination.sampleRate == 0) destination.sampleRate = decoded.sampleRate;
    if (destination.channelsPerFrame == 0) {
      destination.SetChannels(decoded.channelsPerFrame, destination.IsInterleaved());
    }
    if (!destination.IsEqual(decoded, false)) AddPCMSteps({decoded, destination}, settings, chain);
    chain.SetDestinationFormat(destination);
  }
};

class CodecEncoderFactory final : public CodecConverterFactory {
 public:
  CodecEncoderFactory(const AudioComponentDescription& description, AudioComponent component)
      : CodecConverterFactory(kLinearPCM, description.subtype, description, component) {}

  void BuildConverterChain(const StreamDescPair& formats, ChainBuildSettings& settings,
                           AudioConverterChain& chain) override {
    HvStreamBasicDescription source = formats.source;
    HvStreamBasicDescription coded = formats.destination;
    if (source.channelsPerFrame == 0) {
      if (coded.channelsPerFrame == 0) Throw(kParameterError);
      source.SetChannels(coded.channelsPerFrame, source.IsInterleaved());
    }
    settings.codec = TakeCodec(settings);
    AudioCodec codec = settings.codec.get();
    if (coded.channelsPerFrame == 0) coded.channelsPerFrame = ChooseEncoderChannels(codec, source.channelsPerFrame);
    // A copy for the codec's side. The source keeps the application's rate and channel count, so
    // that the difference between the two becomes work for the linear-PCM steps.
    HvStreamBasicDescription wanted = source;
    if (wanted.channelsPerFrame != coded.channelsPerFrame) {
      wanted.SetChannels(coded.channelsPerFrame, source.IsInterleaved());
    }
    ChooseEncoderSampleRates(codec, wanted, coded);
    const HvStreamBasicDescription samples =
        ChooseIntermediateFormat(codec, {coded, wanted, settings.bitDepthHint}, true);

    auto step = std::make_unique<CodecConverter>(StreamDescPair{samples, coded}, settings);
    const HvStreamBasicDescription taken = step->Source();
    if (source.sampleRate == 0) source.sampleRate = taken.sampleRate;
    // The codec's step joins the chain last, behind the steps that feed it, so the chain hears of
    // it here, before those are built.
    chain.AnnounceCodec(*step);
    if (!source.IsEqual(taken, false)) {
      AddPCMSteps({source, taken}, settings, chain);
      // Unless the application has chosen a quality. Without a change of rate nobody knows the property.
      if (settings.complexity == 0)
        chain.SetProperty(kConverterProperty_SampleRateQuality, sizeof kEncodingQuality, &kEncodingQuality);
    }
    chain.SetSourceFormat(source);
    chain.AddCodec(std::move(step));
  }

 private:
  static constexpr UInt32 kEncodingQuality = 96;
};

}  // namespace

// A component's subtype is the ID of its compressed format: a decoder has it as input and linear
// PCM as output, an encoder the other way round.
std::unique_ptr<ConverterFactory> CodecConverterFactory::Create(AudioComponent component) {
  AudioComponentDescription description;
  if (AudioComponentGetDescription(component, &description) != kNoError) return nullptr;
  if (description.type == kComponentType_Decoder) return std::make_unique<CodecDecoderFactory>(description, component);
  if (description.type == kComponentType_Encoder) return std::make_unique<CodecEncoderFactory>(description, component);
  return nullptr;
}

CodecConverterFactory::CodecConverterFactory(UInt32 inputFormatID, UInt32 outputFormatID,
                                             const AudioComponentDescription& description, AudioComponent component)
    : ConverterFactory(inputFormatID, outputFormatID,
                       {description.type, description.subtype, description.manufacturer}),
      mComponent(component) {
  QLStringRef name = nullptr;
  // The copy function hands over a reference, which is adopted without retaining it once more.
  // GetName may replace this name by the codec's own name for the format.
  if (AudioComponentCopyName(component, &name) == kNoError) mName = QLRef::Adopt(name);
}

CodecInstance CodecConverterFactory::OpenCodec() const {
  AudioComponentInstance instance = nullptr;
  ThrowIfError(AudioComponentInstanceNew(mComponent, &instance));
  // A success without an instance counts as a failure too, so that callers can use the result
  // unchecked.
  if (!instance) Throw(kConverterError_Unspecified);
  return CodecInstance(instance);
}

CodecInstance CodecConverterFactory::TakeCodec(ChainBuildSettings& settings) const {
  return settings.codec ? std::move(settings.codec) : OpenCodec();
}

QLStringRef CodecConverterFactory::GetName() {
  const std::lock_guard lock(PerProcess<CodecConverterFactoryLocker>());
  if (!mNameIsFetched) {
    // Set before the codec is opened, so that a failure is not followed by a new attempt on each
    // call.
    mNameIsFetched = true;
    AudioComponentInstance instance = nullptr;
    if (AudioComponentInstanceNew(mComponent, &instance) != kNoError) return nullptr;
    const CodecInstance codec(instance);
    QLStringRef name = nullptr;
    UInt32 size = sizeof name;
    if (AudioCodecGetProperty(instance, kCodecProperty_FormatName, &size, &name) == kNoError && name) {
      mName = QLRef::Adopt(name);
    }
  }
  return mName;
}

bool CodecConverterFactory::IsVBR() {
  const std::lock_guard lock(PerProcess<CodecConverterFactoryLocker>());
  // Opens a codec for this one question; the temporary lives until the statement ends. If asking
  // throws, nothing is remembered and the next call tries again.
  if (!mIsVBR) mIsVBR = AskNumber(OpenCodec().get(), kCodecProperty_VariablePacketSizes) != 0;
  return *mIsVBR;
}

std::vector<AudioValueRange> CodecConverterFactory::GetAvailableEncodeBitRates() {
  return AskList<AudioValueRange>(OpenCodec().get(), kCodecProperty_AvailableBitRates);
}

std::vector<AudioValueRange> CodecConverterFactory::GetAvailableEncodeSampleRates() {
  return AskList<AudioValueRange>(OpenCodec().get(), kCodecProperty_AvailableOutputRates);
}

std::vector<UInt32> CodecConverterFactory::GetAvailableEncodeNumberChannels(const AudioStreamBasicDescription&) {
  return AskList<UInt32>(OpenCodec().get(), kCodecProperty_AvailableChannelCounts);
}

std::vector<UInt32> CodecConverterFactory::GetAvailableEncodeChannelLayouts(const AudioStreamBasicDescription& output) {
  std::vector<UInt32> tags = AskList<UInt32>(OpenCodec().get(), kCodecProperty_AvailableOutputLayouts);
  if (const UInt32 channels = output.channelsPerFrame; channels != 0) {
    // The low 16 bits of a layout tag hold its channel count: 0x650002 stays for 2 channels and
    // goes for 6. An output without a channel count gets the whole list.
    std::erase_if(tags, [channels](UInt32 tag) { return (tag & 0xFFFF) != channels; });
  }
  return tags;
}
