#pragma once

#include "AudioConverter/AudioConverter.h"
#include "AudioConverter/ConverterProperty.h"
#include "utility/HvBufferList.h"

class AudioConverterChain;
struct ChainBuildSettings;

/// One step of a conversion. The last step of a chain is asked for packets; each step pulls what it needs from the
/// one before it, the first one from the caller's input.
class BufferedAudioConverter {
 public:
  explicit BufferedAudioConverter(const StreamDescPair& formats);
  virtual ~BufferedAudioConverter() = default;
  BufferedAudioConverter(const BufferedAudioConverter&) = delete;
  BufferedAudioConverter& operator=(const BufferedAudioConverter&) = delete;

  const HvStreamBasicDescription& Source() const { return mFormats.source; }
  const HvStreamBasicDescription& Destination() const { return mFormats.destination; }

  /// Called once, when the step takes its place. No step stands before the first one. Allocates what the step needs
  /// to run.
  virtual void Link(AudioConverterChain& chain, BufferedAudioConverter* previous);

  /// The class's name, in logs and in settings dictionaries.
  virtual const char* ConverterName() const = 0;
  virtual void PrintConverter(FILE* file, const char* indent) const;

  /// Forgets the stream so far. Formats and properties stay.
  virtual OSStatus Reset() { return kNoError; }

  using PropertyRow = ::PropertyRow<BufferedAudioConverter, ConverterPropertyRules>;
  /// Null for a property that the step does not know.
  virtual const PropertyRow* FindProperty(UInt32 /*id*/) const { return nullptr; }
  /// The value of a property, or the answer to a question. Throws 'prop' when the step does not know it.
  template <class Value>
  Value AskProperty(UInt32 id, Value value = {}) {
    const PropertyRow* property = FindProperty(id);
    if (!property) Throw(kConverterError_PropertyNotSupported);
    UInt32 size = sizeof value;
    property->Get(*this, size, &value);
    return value;
  }

  /// Writes the properties that must survive when the chain is built anew.
  virtual void GetChainBuildSettings(ChainBuildSettings&) {}

  /// Whether the step's 'prim' counts among the chain's leading and trailing frames.
  virtual bool HasPrimeInfo() const { return false; }

  /// The step's properties as a dictionary for a settings panel. Its "converter" entry names the step.
  virtual bool HasPropertySettings() { return false; }
  virtual QLRef GetPropertySettings() { return {}; }
  virtual void SetPropertySettings(QLDictionaryRef) {}

  virtual void EnableInstrumentation(bool) {}
  /// An object that the caller releases, or null.
  virtual QLTypeRef GetInstrumentationData() { return nullptr; }

  /// Renders until the packets are there or the input ends, and sets the buffers' byte sizes to what was written.
  /// The buffers have room for the packets asked for.
  virtual OSStatus FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                              AudioStreamPacketDescription* outDescriptions);

 protected:
  /// Writes up to that many packets to the start of the buffers and says how many; fewer than asked for do not mean
  /// the end, none do. A status other than 0 may come with packets.
  virtual OSStatus RenderOutput(UInt32& ioPackets, const AudioBufferList& output) = 0;

  /// Up to that many packets of the source format, with the same rule. The data is the step's until it asks again.
  OSStatus GetInput(UInt32& ioPackets, const AudioBufferList*& outInput);

  AudioConverterChain& Chain() const { return *mChain; }
  bool IsFirstStep() const { return mPrevious == nullptr; }

  StreamDescPair mFormats;

 private:
  AudioConverterChain* mChain = nullptr;
  BufferedAudioConverter* mPrevious = nullptr;
  HvBufferList mInput;       // memory for the output of the step before
  BufferListStorage mRest;   // the part of the caller's buffers that is still to be written
  UInt32 mInputPackets = 0;  // that mInput has room for
};
