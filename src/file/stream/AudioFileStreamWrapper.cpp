/*
 * Connects the client's calls and callbacks with the current parser. ParseBytes and Flush run
 * under one guard that blocks re-entry, turns exceptions into a status and puts off deletion.
 * Parsers hand over by leaving a successor, which is installed after they return.
 */
#include "file/stream/AudioFileStreamWrapper.h"

#include <algorithm>

#include "file/stream/AudioFileStreamObject.h"
#include "file/stream/AudioFileStreamRecognizer.h"

namespace {

/// Announced to the client the first time only.
constexpr UInt32 kAnnouncedOnce[] = {kFileProperty_FileType, kFileProperty_DataFormat, kFileProperty_PacketTableInfo,
                                     kFileProperty_ChannelLayout, kFileStreamProperty_ReadyToProducePackets};

bool Contains(const auto& list, UInt32 value) { return std::ranges::find(list, value) != std::end(list); }

}  // namespace

// The parser is created before the members declared behind mParser exist, so its constructor may
// keep the reference but must not use them.
AudioFileStreamWrapper::AudioFileStreamWrapper(const Client& client, OSType fileTypeHint)
    : mClient(client), mFileTypeHint(fileTypeHint), mParser(std::make_unique<AudioFileStreamRecognizer>(*this)) {}

// Defined here because the header just declares the parser class, and unique_ptr needs the whole
// type to delete it.
AudioFileStreamWrapper::~AudioFileStreamWrapper() = default;

void AudioFileStreamWrapper::PrintObject(FILE* file) {
  std::fprintf(file, "AudioFileStreamWrapper %p\n", static_cast<void*>(this));
}

void AudioFileStreamWrapper::Close() {
  mClosed = true;
  if (!mParsing) {
    delete this;
  } else {
    mInput.ContinueAt(mInput.Position());  // the parser finds no more bytes
  }
}

template <class Body>
OSStatus AudioFileStreamWrapper::Parse(Body&& body) {
  if (mParsing) return kFileStreamError_Unspecified;  // a callback cannot feed its own stream
  mParsing = true;
  const OSStatus status = CatchStatus(kFileStreamError_Unspecified, kFileStreamError_Unspecified, [&]() -> OSStatus {
    body();
    return kNoError;
  });
  mParsing = false;
  // Close may have been called from a callback. Nothing may touch a member after this; the status
  // is a local copy.
  if (mClosed) delete this;
  return status;
}

OSStatus AudioFileStreamWrapper::ParseBytes(ByteSpan bytes, UInt32 flags) {
  return Parse([&] {
    mInput.BeginBuffer(bytes);
    struct BufferEnd {  // the client's bytes are not touched after the call, whatever happens
      StreamInput& input;
      ~BufferEnd() { input.EndBuffer(); }
    } bufferEnd{mInput};

    // A gap reported before the file type was announced is ignored.
    if (flags & kFileStreamParse_Discontinuity && WasAnnounced(kFileProperty_FileType)) mParser->SetDiscontinuity();
    mParser->Parse();
    while (mNextParser && !mClosed) {
      // The old parser is destroyed here, when none of its methods is running any more. The move
      // empties mNextParser, so the loop goes on only if the new parser names another.
      mParser = std::move(mNextParser);
      mParser->Parse();
    }
  });
}

OSStatus AudioFileStreamWrapper::Flush() {
  return Parse([&] {
    mParser->Flush();
    while (mNextParser && !mClosed) {
      mParser = std::move(mNextParser);
      mParser->Parse();
      // The successor first goes through what is left in the input, then gives up what it held
      // back for more.
      mParser->Flush();
    }
  });
}

void AudioFileStreamWrapper::SetNextParser(std::unique_ptr<AudioFileStreamObject> parser) {
  mNextParser = std::move(parser);
}

bool AudioFileStreamWrapper::IsCachedUserProperty(UInt32 propertyID) const {
  return Contains(mOptionalProperties, propertyID);
}

void AudioFileStreamWrapper::AddOptionalProperties(const UInt32* propertyIDs, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    if (!IsCachedUserProperty(propertyIDs[i])) mOptionalProperties.push_back(propertyIDs[i]);
  }
}

bool AudioFileStreamWrapper::WasAnnounced(UInt32 propertyID) const { return Contains(mAnnounced, propertyID); }

void AudioFileStreamWrapper::CallPropertyListener(UInt32 propertyID, UInt32 flags) {
  if (!WasAnnounced(propertyID)) {
    // Recorded before the callback, and even without a listener, because the parsers' property
    // rules depend on it: the client can read the value from inside the call.
    mAnnounced.push_back(propertyID);
  } else if (Contains(kAnnouncedOnce, propertyID)) {
    return;
  }
  // The listener gets the address of a local copy, so what it writes there is not seen by the
  // parser.
  if (!mClosed && mClient.propertyListener) mClient.propertyListener(mClient.data, GetRef(), propertyID, &flags);
}

void AudioFileStreamWrapper::CallPacketsProc(ByteSpan bytes, UInt32 packets,
                                             AudioStreamPacketDescription* descriptions) {
  if (mClosed || !mClient.packetsProc) return;
  mClient.packetsProc(mClient.data, static_cast<UInt32>(bytes.size()), packets, bytes.data(), descriptions);
}
