#pragma once

#include <memory>
#include <vector>

#include "Sonorix/AudioFileStream.h"
#include "file/stream/StreamInput.h"
#include "utility/OpaqueObject.h"

class AudioFileStreamObject;

/// What an application holds of a stream: its callbacks, the bytes as they come, and the parser, at first the one
/// that finds out what kind of file this is.
class AudioFileStreamWrapper : public TOpaqueObject<AudioFileStreamID, AudioFileStreamWrapper> {
 public:
  struct Client {
    void* data;
    AudioFileStreamPropertyListener propertyListener;
    AudioFileStreamPacketsProc packetsProc;
  };

  AudioFileStreamWrapper(const Client& client, OSType fileTypeHint);
  ~AudioFileStreamWrapper() override;

  void PrintObject(FILE* file) override;

  OSStatus ParseBytes(ByteSpan bytes, UInt32 flags);
  OSStatus Flush();
  /// Null after Close.
  AudioFileStreamObject* Parser() { return mClosed ? nullptr : mParser.get(); }
  /// From inside a callback the object stays until the parsing returns.
  void Close();

  /// Events are announced only to clients that asked for them.
  bool IsCachedUserProperty(UInt32 propertyID) const;
  const std::vector<UInt32>& OptionalProperties() const { return mOptionalProperties; }
  void AddOptionalProperties(const UInt32* propertyIDs, size_t count);

  // For the parsers.

  StreamInput& Input() { return mInput; }
  OSType FileTypeHint() const { return mFileTypeHint; }
  /// The parser that takes over once the present one returns.
  void SetNextParser(std::unique_ptr<AudioFileStreamObject> parser);
  bool HasNextParser() const { return mNextParser != nullptr; }
  /// Some properties are announced once only, whoever finds them.
  void CallPropertyListener(UInt32 propertyID, UInt32 flags);
  bool WasAnnounced(UInt32 propertyID) const;
  void CallPacketsProc(ByteSpan bytes, UInt32 packets, AudioStreamPacketDescription* descriptions);
  /// The codec's header that a tag in front of the stream carried. It answers for the raw frames behind it.
  const std::vector<UInt8>& PackedCodecHeader() const { return mPackedCodecHeader; }
  void SetPackedCodecHeader(std::vector<UInt8> header) { mPackedCodecHeader = std::move(header); }

 private:
  template <class Body>
  OSStatus Parse(Body&& body);

  const Client mClient;
  const OSType mFileTypeHint;
  StreamInput mInput;
  std::unique_ptr<AudioFileStreamObject> mParser;
  std::unique_ptr<AudioFileStreamObject> mNextParser;
  std::vector<UInt32> mOptionalProperties;
  std::vector<UInt32> mAnnounced;
  std::vector<UInt8> mPackedCodecHeader;
  bool mParsing = false;
  bool mClosed = false;
};
