#pragma once

#include <memory>
#include <span>

#include "AudioConverter/CallerInput.h"
#include "AudioConverter/remote/ConverterProtocol.h"
#include "utility/ipc/XMachPort.h"

/// A converter whose work the media server does. The server's requests for input are served by the thread that
/// converts, so that the input procedure runs where it would run with any other converter.
class RemoteAudioConverter final : public AudioConverter {
 public:
  /// Throws a status when there can be no such converter.
  RemoteAudioConverter(const StreamDescPair& formats, std::span<const AudioClassDescription> classes);
  ~RemoteAudioConverter() override;

  void PrintObject(FILE* file) override;
  OSStatus Reset() override;
  OSStatus GetPropertyInfo(UInt32 propertyID, UInt32* outSize, UInt8* outWritable) override;
  OSStatus GetProperty(UInt32 propertyID, UInt32& ioSize, void* outValue) override;
  OSStatus SetProperty(UInt32 propertyID, UInt32 size, const void* value) override;
  void SetInputProc(AudioConverterInputProc inputProc, void* clientData) override {
    mCallerInput.SetInputProc(inputProc, clientData);
  }
  OSStatus FillBuffer(UInt32& ioPackets, AudioBufferList& ioOutput,
                      AudioStreamPacketDescription* outDescriptions) override;
  OSStatus AcquireOrReleaseHardware(bool acquire) override;

  // What the server asks for during a fill.
  /// Writes the application's next packets into the block, or into new memory when they do not fit.
  OSStatus ProvideInput(const SharedABLToken& block, UInt32& ioPackets, MessageMemory& outCarried);
  void FillBufferComplete(const AudioConverterCallbacks::FillBufferComplete::In& result);

 private:
  template <class Message, class... Arguments>
  OSStatus Send(const char* function, typename Message::In fields, Arguments&&... arguments);
  /// One message; sleeps until it comes.
  void ServeCallback();
  void LearnFormats();

  /// A server that keeps its name after its death, so that no later one, which lacks the converter, can be meant.
  struct Server {
    explicit Server(const MessageTarget& found);
    ~Server();
    const MessageTarget target;
  };
  const Server mServer;
  XMachReceivePort mCallbackPort;
  UInt32 mConverterID = 0;

  CallerInput mCallerInput;
  BufferListStorage mInputList;
  SharedAudioBufferList mInput;
  SharedAudioBufferList mOutput;

  bool mIsComplete = false;
  AudioConverterCallbacks::FillBufferComplete::In mResult{};
};
