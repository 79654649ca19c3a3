/*
 * The C interface to file streams. Open creates a wrapper and hands out only its reference; the
 * other calls pass through StreamCall, which resolves the reference and turns exceptions into
 * status codes, so that none reach the C caller. Bytes go to the wrapper, while seeks and
 * properties go to its parser. The list of optional properties is the exception, as the wrapper
 * itself keeps it.
 */
#include "Sonorix/AudioFileStream.h"

#include <algorithm>

#include "file/stream/AudioFileStreamObject.h"

namespace {

/// Turns the reference into the stream and what is thrown into a status. A stream that is being closed is gone.
template <class Body>
OSStatus StreamCall(AudioFileStreamID ref, Body&& body) {
  AudioFileStreamWrapper* stream = AudioFileStreamWrapper::FromRef(ref);
  // The test for a parser here lets the bodies below use Parser() without one of their own.
  if (!stream || !stream->Parser()) return kParameterError;
  return CatchStatus(kFileStreamError_Unspecified, kFileStreamError_Unspecified, [&] { return body(*stream); });
}

OSStatus GetOptionalProperties(const AudioFileStreamWrapper& stream, UInt32& ioSize, void* outData) {
  const auto& properties = stream.OptionalProperties();
  // Only whole IDs are copied, and a short buffer is no error: three IDs and room for 10 bytes
  // give 2 IDs, two zero bytes behind them and an ioSize of 8.
  const size_t count = std::min(properties.size(), ioSize / sizeof(UInt32));
  std::memset(outData, 0, ioSize);
  std::copy_n(reinterpret_cast<const UInt8*>(properties.data()), count * sizeof(UInt32), static_cast<UInt8*>(outData));
  ioSize = static_cast<UInt32>(count * sizeof(UInt32));
  return kNoError;
}

}  // namespace

OSStatus AudioFileStreamOpen(void* clientData, AudioFileStreamPropertyListener propertyListener,
                             AudioFileStreamPacketsProc packetsProc, OSType fileTypeHint,
                             AudioFileStreamID* outStream) {
  if (!outStream) return kParameterError;
  // If the constructor throws, *outStream keeps its old value.
  return CatchStatus(kFileStreamError_Unspecified, kFileStreamError_Unspecified, [&]() -> OSStatus {
    const AudioFileStreamWrapper::Client client = {clientData, propertyListener, packetsProc};
    *outStream = (new AudioFileStreamWrapper(client, fileTypeHint))->GetRef();
    return kNoError;
  });
}

OSStatus AudioFileStreamParseBytes(AudioFileStreamID ref, UInt32 numberBytes, const void* data, UInt32 flags) {
  if (!data && numberBytes != 0) return kParameterError;
  return StreamCall(ref, [&](AudioFileStreamWrapper& stream) {
    // Null data gets this far only with a count of 0, and then asks for a flush. A valid pointer
    // with 0 bytes still goes to ParseBytes.
    if (!data) return stream.Flush();
    return stream.ParseBytes({static_cast<const UInt8*>(data), numberBytes}, flags);
  });
}

OSStatus AudioFileStreamSeek(AudioFileStreamID ref, SInt64 packetOffset, SInt64* outDataByteOffset, UInt32* ioFlags) {
  if (!outDataByteOffset) return kParameterError;
  return StreamCall(ref, [&](AudioFileStreamWrapper& stream) {
    // Collected in a local, so that the caller's flags change only when the seek succeeds and may
    // be null.
    UInt32 flags = 0;
    const OSStatus status = stream.Parser()->Seek(packetOffset, *outDataByteOffset, flags);
    if (status == kNoError && ioFlags) *ioFlags = flags;
    return status;
  });
}

OSStatus AudioFileStreamGetPropertyInfo(AudioFileStreamID ref, UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  return StreamCall(ref, [&](AudioFileStreamWrapper& stream) -> OSStatus {
    // Cleared first, so that a property for which the parser throws reads as size 0 and not
    // writable.
    if (outSize) *outSize = 0;
    if (outWritable) *outWritable = false;
    const auto optional = static_cast<UInt32>(stream.OptionalProperties().size() * sizeof(UInt32));
    const bool isList = propertyID == kFileStreamProperty_OptionalProperties;
    const PropertyInfo info = isList ? PropertyInfo{optional, true} : stream.Parser()->GetPropertyInfo(propertyID);
    if (outSize) *outSize = info.size;
    if (outWritable) *outWritable = info.writable;
    return kNoError;
  });
}

OSStatus AudioFileStreamGetProperty(AudioFileStreamID ref, UInt32 propertyID, UInt32* ioSize, void* outData) {
  if (!ioSize || !outData) return kParameterError;
  return StreamCall(ref, [&](AudioFileStreamWrapper& stream) -> OSStatus {
    if (propertyID == kFileStreamProperty_OptionalProperties) return GetOptionalProperties(stream, *ioSize, outData);
    // Failure comes as an exception, which StreamCall turns into the status, so reaching the next
    // line means success.
    stream.Parser()->GetProperty(propertyID, *ioSize, outData);
    return kNoError;
  });
}

OSStatus AudioFileStreamSetProperty(AudioFileStreamID ref, UInt32 propertyID, UInt32 size, const void* data) {
  if (size == 0 || !data) return kParameterError;
  return StreamCall(ref, [&](AudioFileStreamWrapper& stream) -> OSStatus {
    if (propertyID != kFileStreamProperty_OptionalProperties) {
      stream.Parser()->SetProperty(propertyID, {static_cast<const UInt8*>(data), size});
      return kNoError;
    }
    // Fewer than 4 bytes hold no whole ID; the list stays as it is and the call succeeds.
    if (size < sizeof(UInt32)) return kNoError;
    // Bytes beyond the last whole ID are dropped, so 10 bytes give 2 IDs. They are copied because
    // the caller's data need not be aligned for UInt32.
    std::vector<UInt32> properties(size / sizeof(UInt32));
    std::memcpy(properties.data(), data, properties.size() * sizeof(UInt32));
    stream.AddOptionalProperties(properties.data(), properties.size());
    return kNoError;
  });
}

OSStatus AudioFileStreamClose(AudioFileStreamID ref) {
  // A stream whose parser is already gone gives kParameterError here, and Close is not called
  // again.
  return StreamCall(ref, [](AudioFileStreamWrapper& stream) -> OSStatus {
    stream.Close();
    return kNoError;
  });
}
