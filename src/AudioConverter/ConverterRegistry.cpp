/*
 * Turns a pair of format IDs into a factory that converts between them, and from there into a
 * built chain. Lookups of converters, encoders and codec classes go through FindFactories, which
 * searches mFactories under a lock and fills it on a miss. The lists of input and output formats
 * bypass mFactories and ask the component system directly. GetFormatInfo builds a temporary
 * converter and reads the completed description back from it.
 */
#include "AudioConverter/ConverterRegistry.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "AudioConverter/CodecConverterFactory.h"
#include "AudioConverter/NonlinearPCMConverter.h"
#include "AudioConverter/PCMConverterFactory.h"
#include "platform/threads/PerProcess.h"

ConverterRegistry& ConverterRegistry::Instance() {
  // A static local is initialised once even when several threads arrive together. The object is
  // never deleted, so references to its factories hold until the process ends.
  static ConverterRegistry* const instance = new ConverterRegistry;  // outlives every converter
  return *instance;
}

ConverterRegistry::ConverterRegistry() { mFactories.push_back(std::make_unique<PCMConverterFactory>()); }

std::unique_ptr<AudioConverterChain> ConverterRegistry::CreateConverter(
    const StreamDescPair& formats, std::span<const AudioClassDescription> classes) {
  ConverterFactory* factory = FindFactoryByFormatIDs(formats.source.formatID, formats.destination.formatID, classes);
  if (!factory) Throw(kConverterError_FormatNotSupported);
  auto chain = std::make_unique<AudioConverterChain>(formats, *factory);
  // Building is a second step after construction. If it throws, the unique_ptr frees the
  // unfinished chain and the status goes on to the caller.
  chain->Build();
  return chain;
}

/// Whoever asks for a pair of formats first makes its factories. Either the input or the output is linear PCM.
void ConverterRegistry::MakeFactories(UInt32 inputFormatID, UInt32 outputFormatID) {
  // The side that is not linear PCM decides which codecs to look for. Input in linear PCM means an
  // encoder is needed, otherwise a decoder.
  const UInt32 coded = inputFormatID == kFormatID_LinearPCM ? outputFormatID : inputFormatID;
  if (NonlinearPCMConverterFactory::Handles(coded)) {
    mFactories.push_back(std::make_unique<NonlinearPCMConverterFactory>(inputFormatID, outputFormatID));
    return;
  }
  const OSType type = inputFormatID == kFormatID_LinearPCM ? kComponentType_Encoder : kComponentType_Decoder;
  const AudioComponentDescription codecs{type, coded, 0, 0, 0};
  for (AudioComponent codec = AudioComponentFindNext(nullptr, &codecs); codec;
       codec = AudioComponentFindNext(codec, &codecs)) {
    // Create may return null for a component, which is then left out of the list.
    if (auto factory = CodecConverterFactory::Create(codec)) mFactories.push_back(std::move(factory));
  }
}

std::vector<ConverterFactory*> ConverterRegistry::FindFactories(UInt32 inputFormatID, UInt32 outputFormatID) {
  // Held through both the search and MakeFactories, so two threads that miss the same pair cannot
  // both add its factories. MakeFactories takes no lock itself and relies on this one. The
  // pointers returned stay valid after the lock is released, because the list holds unique_ptrs
  // and may grow without moving the factories.
  const std::lock_guard lock(PerProcess<ListMutex>());
  const auto find = [&] {
    std::vector<ConverterFactory*> found;
    for (const auto& factory : mFactories) {
      if (factory->InputFormatID() == inputFormatID && factory->OutputFormatID() == outputFormatID)
        found.push_back(factory.get());
    }
    return found;
  };
  auto found = find();
  // Once a pair has a factory, the components are not searched again for it. A pair that yields
  // none is searched anew at each request.
  if (found.empty() && (inputFormatID == kFormatID_LinearPCM || outputFormatID == kFormatID_LinearPCM)) {
    MakeFactories(inputFormatID, outputFormatID);
    found = find();
  }
  return found;
}

ConverterFactory* ConverterRegistry::FindFactoryByFormatIDs(UInt32 inputFormatID, UInt32 outputFormatID,
                                                            std::span<const AudioClassDescription> classes) {
  const auto factories = FindFactories(inputFormatID, outputFormatID);
  const auto rank = [classes](const ConverterFactory* factory) {
    const AudioClassDescription& own = factory->ClassDescription();
    const auto isOwn = [&own](const AudioClassDescription& wanted) {
      return wanted.type == own.type && wanted.subtype == own.subtype && wanted.manufacturer == own.manufacturer;
    };
    // The rank is the position in the preference list, or the list's length for a codec that is
    // not in it. With preferences A, B and factories C, B the ranks are 2 and 1, so B wins. On
    // equal ranks min_element takes the first, so an empty preference list gives the factory that
    // was added first.
    return std::find_if(classes.begin(), classes.end(), isOwn) - classes.begin();
  };
  const auto best = std::min_element(factories.begin(), factories.end(),
                                     [&](auto* left, auto* right) { return rank(left) < rank(right); });
  return best == factories.end() ? nullptr : *best;
}

ConverterFactory& ConverterRegistry::FindEncoder(UInt32 specifierSize, const void* specifier) {
  UInt32 formatID = 0;
  std::vector<AudioClassDescription> classes;
  // The size alone tells the three kinds of specifier apart. A size that fits none leaves formatID
  // at 0, which ends in the throw below. The bytes are copied out with memcpy, so the specifier
  // needs no particular alignment.
  if (specifierSize == sizeof(UInt32)) {
    std::memcpy(&formatID, specifier, sizeof formatID);
  } else if (specifierSize == sizeof(AudioStreamBasicDescription)) {
    std::memcpy(&formatID, static_cast<const UInt8*>(specifier) + offsetof(AudioStreamBasicDescription, formatID),
                sizeof formatID);
  } else if (specifierSize != 0 && specifierSize % sizeof(AudioClassDescription) == 0) {
    classes.resize(specifierSize / sizeof(AudioClassDescription));
    std::memcpy(classes.data(), specifier, specifierSize);
    // Only the first class names the format; the whole list then ranks that format's encoders.
    formatID = classes[0].subtype;
  }
  ConverterFactory* factory = formatID != 0 ? FindFactoryByFormatIDs(kFormatID_LinearPCM, formatID, classes) : nullptr;
  if (!factory) Throw(kConverterError_FormatNotSupported);
  return *factory;
}

std::vector<AudioClassDescription> ConverterRegistry::GetDecoders(UInt32 formatID) {
  return GetClasses(formatID, kFormatID_LinearPCM);
}
std::vector<AudioClassDescription> ConverterRegistry::GetEncoders(UInt32 formatID) {
  return GetClasses(kFormatID_LinearPCM, formatID);
}

std::vector<AudioClassDescription> ConverterRegistry::GetClasses(UInt32 inputFormatID, UInt32 outputFormatID) {
  std::vector<AudioClassDescription> classes;
  if (inputFormatID == outputFormatID) return classes;  // linear PCM needs no codec
  for (const ConverterFactory* factory : FindFactories(inputFormatID, outputFormatID)) {
    classes.push_back(factory->ClassDescription());
  }
  return classes;
}

std::vector<UInt32> ConverterRegistry::GetInputFormats() { return GetFormats(kComponentType_Decoder); }
std::vector<UInt32> ConverterRegistry::GetOutputFormats() { return GetFormats(kComponentType_Encoder); }

std::vector<UInt32> ConverterRegistry::GetFormats(OSType codecType) {
  // The set drops duplicates when several codecs share a format, and gives the numeric order.
  // These three are listed whatever components are found.
  std::set<UInt32> formats{kFormatID_LinearPCM, kFormatID_ALaw, kFormatID_MuLaw};
  const AudioComponentDescription any{codecType, 0, 0, 0, 0};
  AudioComponentDescription found;
  for (AudioComponent codec = AudioComponentFindNext(nullptr, &any);
       codec && AudioComponentGetDescription(codec, &found) == kNoError; codec = AudioComponentFindNext(codec, &any)) {
    formats.insert(found.subtype);
  }
  return {formats.begin(), formats.end()};
}

void ConverterRegistry::GetFormatInfo(UInt32 cookieSize, const void* cookie,
                                      AudioStreamBasicDescription& ioDescription) {
  const bool hasCookie = cookieSize != 0 && cookie;
  if (ioDescription.channelsPerFrame == 0 && !hasCookie) return;

  const HvStreamBasicDescription samples(ioDescription.sampleRate, HvStreamBasicDescription::kInt16,
                                         std::max(ioDescription.channelsPerFrame, 1u), true);
  const HvStreamBasicDescription given = CheckedFormat(ioDescription);
  const auto decoder = [&] { return CreateConverter({given, samples}, {}); };
  const auto encoder = [&] { return CreateConverter({samples, given}, {}); };
  // A cookie comes from a stream that is to be decoded; without one, encoders know more.
  bool decodes = hasCookie;
  std::unique_ptr<AudioConverterChain> converter;
  try {
    // If the first direction throws a status, the other is tried. If that throws too, the status
    // reaches the caller and ioDescription is still as it was given.
    converter = decodes ? decoder() : encoder();
  } catch (OSStatus) {
    decodes = !decodes;
    converter = decodes ? decoder() : encoder();
  }
  if (hasCookie)
    converter->SetProperty(decodes ? kConverterProperty_DecoderCookie : kConverterProperty_EncoderCookie, cookieSize,
                           cookie);

  AudioStreamBasicDescription complete;
  UInt32 size = sizeof complete;
  // The coded side is the source of a decoder but the destination of an encoder.
  ThrowIfError(converter->GetProperty(decodes ? kConverterProperty_SourceFormat : kConverterProperty_DestinationFormat,
                                      size, &complete));
  // The caller gets back its own format ID and reserved field, even if the converter reports
  // others.
  complete.formatID = ioDescription.formatID;
  complete.reserved = ioDescription.reserved;
  ioDescription = complete;
}
