#pragma once

#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "AudioConverter/AudioConverterChain.h"
#include "AudioConverter/ConverterFactory.h"

/// Knows which formats convert into which. Factories are made when their format is first asked for and stay for the
/// life of the process. Functions throw a status; any thread may call them.
class ConverterRegistry {
 public:
  static ConverterRegistry& Instance();

  /// Classes are codecs in order of preference. 'fmt?' when nothing leads from one format to the other.
  std::unique_ptr<AudioConverterChain> CreateConverter(const StreamDescPair& formats,
                                                       std::span<const AudioClassDescription> classes);

  /// Null when there is none. The class list orders the candidates and excludes nobody.
  ConverterFactory* FindFactoryByFormatIDs(UInt32 inputFormatID, UInt32 outputFormatID,
                                           std::span<const AudioClassDescription> classes = {});
  /// The encoder that a specifier names: a format ID, a stream description or class descriptions. Throws 'fmt?'.
  ConverterFactory& FindEncoder(UInt32 specifierSize, const void* specifier);

  /// Format IDs that can be decoded or encoded, in numeric order.
  std::vector<UInt32> GetInputFormats();
  std::vector<UInt32> GetOutputFormats();
  std::vector<AudioClassDescription> GetDecoders(UInt32 formatID);
  std::vector<AudioClassDescription> GetEncoders(UInt32 formatID);

  /// Completes a description of which at least the format ID is known, with the stream's magic cookie if there is one.
  void GetFormatInfo(UInt32 cookieSize, const void* cookie, AudioStreamBasicDescription& ioDescription);

 private:
  ConverterRegistry();
  void MakeFactories(UInt32 inputFormatID, UInt32 outputFormatID);
  static std::vector<UInt32> GetFormats(OSType codecType);
  std::vector<ConverterFactory*> FindFactories(UInt32 inputFormatID, UInt32 outputFormatID);
  std::vector<AudioClassDescription> GetClasses(UInt32 inputFormatID, UInt32 outputFormatID);

  struct ListMutex : std::mutex {};  // guards the list; a factory found in it may be used without
  std::vector<std::unique_ptr<ConverterFactory>> mFactories;
};
