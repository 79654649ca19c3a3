#pragma once

#include <memory>
#include <vector>

#include "AudioConverter/AudioConverter.h"
#include "AudioConverter/CallerInput.h"
#include "AudioConverter/ChainBuildSettings.h"
#include "AudioConverter/CodecStep.h"
#include "AudioConverter/PropertyTable.h"

class ConverterFactory;

/// A converter made of steps. A factory builds them, and builds them anew when a property changes their number or kind.
class AudioConverterChain final : public AudioConverter {
 public:
  AudioConverterChain(const StreamDescPair& formats, ConverterFactory& factory);
  ~AudioConverterChain() override;

  // For factories.
  void AddStep(std::unique_ptr<BufferedAudioConverter> step);
  void AddCodec(std::unique_ptr<CodecStep> step);
  /// The ends as the steps know them, where the application left something open.
  void SetSourceFormat(const HvStreamBasicDescription& format);
  void SetDestinationFormat(const HvStreamBasicDescription& format);
  /// What linear-PCM steps must honour: the application's layouts, or the codec's at its end. Throws a status.
  ChannelLayoutPair GetPCMChainLayouts();

  // For steps.
  CallerInput& Input() { return mInput; }
  /// Replaces every step, also the one that asks for it: it must touch nothing of its own afterwards. When a step
  /// cannot be built the chain is left without any and answers 'op??'.
  OSStatus RebuildConverterChain();

  void PrintObject(FILE* file) override;
  bool InInputProc() const override { return mInput.InInputProc(); }
  OSStatus Reset() override;
  OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, Boolean* outWritable) override;
  OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) override;
  OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* value) override;
  void SetInputProc(AudioConverterInputProc inputProc, void* clientData) override;
  OSStatus FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                      AudioStreamPacketDescription* outDescriptions) override;
  OSStatus ConvertBuffer(UInt32 inputSize, const void* input, UInt32& ioOutputSize, void* output) override;
  OSStatus AcquireOrReleaseHardware(bool acquire) override;

 private:
  ConverterFactory& mFactory;
  std::vector<std::unique_ptr<BufferedAudioConverter>> mSteps;
  CodecStep* mCodec = nullptr;
  CallerInput mInput;
  bool mEndOfStream = false;
};
