#pragma once

#include <memory>
#include <vector>

#include "AudioConverter/AudioConverter.h"
#include "AudioConverter/CallerInput.h"
#include "AudioConverter/ChainBuildSettings.h"
#include "AudioConverter/CodecStep.h"
#include "utility/ProfileStatistics.h"

class ConverterFactory;

/// A converter made of steps. A factory builds them, and builds them anew when a property changes their number or kind.
class AudioConverterChain final : public AudioConverter {
 public:
  using Steps = std::vector<std::unique_ptr<BufferedAudioConverter>>;

  AudioConverterChain(const StreamDescPair& formats, ConverterFactory& factory);
  ~AudioConverterChain() override;

  void PrintObject(FILE* file) override;
  OSStatus Reset() override;
  OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) override;
  OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) override;
  OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* value) override;
  void SetInputProc(AudioConverterInputProc inputProc, void* clientData) override;
  OSStatus FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                      AudioStreamPacketDescription* outDescriptions) override;
  OSStatus ConvertBuffer(UInt32 inputSize, const void* input, UInt32& ioOutputSize, void* output) override;
  OSStatus ConvertComplexBuffer(UInt32 frames, const AudioBufferList& input, AudioBufferList& output) override;
  OSStatus AcquireOrReleaseHardware(bool acquire) override;

  // For factories. They throw a status.
  void AddStep(std::unique_ptr<BufferedAudioConverter> step);
  void AddCodec(std::unique_ptr<CodecStep> step);
  /// Linear-PCM steps that are built before their encoder honour its layout, too, when they know it.
  void AnnounceCodec(CodecStep& step) { mCodec = &step; }
  /// The ends as the steps know them, where the application left something open.
  void SetSourceFormat(const HvStreamBasicDescription& format);
  void SetDestinationFormat(const HvStreamBasicDescription& format) { mFormats.destination = format; }
  /// What linear-PCM steps must honour: the application's layouts, or the codec's at its end.
  ChannelLayoutPair GetPCMChainLayouts();

  // For steps and properties.
  const Steps& AllSteps() const { return mSteps; }
  CodecStep* Codec() const { return mCodec; }
  CallerInput& Input() { return mInput; }
  /// What the next build starts from.
  ChainBuildSettings& BuildSettings() { return mSettings; }
  /// The layouts that the application gave and no codec took.
  ChannelLayoutPair& Layouts() { return mLayouts; }

  /// Counts packets and measures calls from now on.
  void EnableInstrumentation(bool on);
  /// Empty while nothing is measured. The caller releases it.
  QLRef CopyInstrumentationData() const;

  /// Builds the steps for the formats and settings as they are now, in place of those that there are. A chain that
  /// cannot be built is left without steps and answers 'op??'.
  void Build();
  /// For steps: builds anew when the property call under way has returned from them, with its status as the call's.
  void RebuildAfterCall() { mMustRebuild = true; }

 private:
  OSStatus Render(UInt32& ioPackets, AudioBufferList& ioOutput, AudioStreamPacketDescription* outDescriptions);

  ConverterFactory& mFactory;
  Steps mSteps;
  CodecStep* mCodec = nullptr;
  CallerInput mInput;
  bool mKeepsFrames = false;  // each frame of the output comes from one frame of the input
  bool mEndOfStream = false;
  bool mMustRebuild = false;
  bool mInstrumented = false;
  ProfileStatistics mRenderStatistics;
  UInt32 mOutputPackets = 0;
  ChainBuildSettings mSettings;
  ChannelLayoutPair mLayouts;
};
