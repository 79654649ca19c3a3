/*
 * Turns the flat C calls on extended audio files into calls on reader and writer objects. An open,
 * wrap or create call builds the object and gives its ref to the caller, who owns it until
 * ExtAudioFileDispose deletes it. The other calls turn the ref back into the object, run a small
 * body on it and answer with a status, whether the body returns one or throws. Properties take one
 * more step: the ID picks a row of a constant table, and that row reads, sets or describes the
 * value through the object.
 */
#include <algorithm>
#include <utility>

#include "file/extended/ExtAudioFileReader.h"
#include "file/extended/ExtAudioFileWriter.h"

namespace {

// Callers across the C interface can't receive a C++ exception, so what the body throws has to end
// here as a status.
template <class Body>
OSStatus ExtFileStatus(Body&& body) {
  return CatchStatus(-1, -1, body);
}

// A ref that yields no object gives kParameterError and the body never runs, so bodies can take
// the file by reference without a test.
template <class Body>
OSStatus ExtFileCall(ExtAudioFileRef ref, Body&& body) {
  ExtAudioFile* file = ExtAudioFile::FromRef(ref);
  // Both arms must have the same type, hence the explicit OSStatus around the constant.
  return file ? ExtFileStatus([&]() -> OSStatus { return body(*file); }) : OSStatus{kParameterError};
}

/// Makes a file object and hands it out when the body succeeds.
template <class File, class Body>
OSStatus NewExtFile(ExtAudioFileRef* outFile, Body&& body) {
  *outFile = nullptr;
  return ExtFileStatus([&]() -> OSStatus {
    // Until release() the pointer owns the file. If opening throws, the object is destroyed on the
    // way out and the caller's ref stays null.
    auto file = std::make_unique<File>();
    body(*file);
    *outFile = file.release()->GetRef();
    return kNoError;
  });
}

void SetClientDataFormat(ExtAudioFile& file, const HvStreamBasicDescription& format) {
  file.SetClientFormat(format, nullptr);
}

// A layout is set together with a format, so the present client format is handed over again with
// it.
void SetClientLayout(ExtAudioFile& file, const HvAudioChannelLayout& layout) {
  file.SetClientFormat(file.ClientFormat(), &layout);
}

// The count can be set only where a packet is one frame, as in linear PCM. With 1024 frames per
// packet it is reported as read-only.
PropertyInfo DescribeNumberFrames(const ExtAudioFile& file) {
  return {sizeof(SInt64), file.FileFormat().framesPerPacket == 1};
}

/// Null asks only for what depends on the converter to be found out again.
void SetConverterConfig(ExtAudioFile& file, QLArrayRef settings) {
  // For null the size is 0 and errors are ignored; real settings pass the size of the reference,
  // and their errors reach the caller.
  file.SetConverterProperty(kConverterProperty_Settings, settings ? sizeof settings : 0, &settings, !settings);
}

PropertyInfo DescribeConverterConfig(const ExtAudioFile&) { return {sizeof(QLArrayRef), false}; }

void EnableInstrumentation(ExtAudioFile& file, UInt32 on) { file.EnableProfiling(on != 0); }

// For a property that can only be set: asking for its size fails like asking for an unknown one.
PropertyInfo DescribeNothing(const ExtAudioFile&) { Throw(kExtFileError_UnknownProperty); }

/// Throws for a property that there is not.
const ExtAudioFile::PropertyRow& RequireProperty(UInt32 id) {
  using File = ExtAudioFile;
  // Each row names a getter, then where needed a setter and a function that describes size and
  // writability. The table is static because RequireProperty returns a reference into it.
  static constexpr File::PropertyRow kProperties[] = {
      Property<&File::FileFormat>(kExtFileProperty_FileDataFormat),
      Property<&File::FileLayout, &File::SetFileChannelLayout>(kExtFileProperty_FileChannelLayout),
      Property<&File::ClientFormat, &SetClientDataFormat>(kExtFileProperty_ClientDataFormat),
      Property<&File::ClientLayout, &SetClientLayout>(kExtFileProperty_ClientChannelLayout),
      Property<&File::codecManufacturer, &File::codecManufacturer>(kExtFileProperty_CodecManufacturer),
      Property<&File::Converter>(kExtFileProperty_AudioConverter),
      Property<&File::File>(kExtFileProperty_AudioFile),
      Property<&File::FileMaxPacketSize>(kExtFileProperty_FileMaxPacketSize),
      Property<&File::ClientMaxPacketSize>(kExtFileProperty_ClientMaxPacketSize),
      Property<&File::GetNumberFrames, &File::SetNumberFrames, &DescribeNumberFrames>(kExtFileProperty_NumberFrames),
      Property<&File::GetConverterConfig, &SetConverterConfig, &DescribeConverterConfig>(
          kExtFileProperty_ConverterConfig),
      Property<&File::ioBufferSize, &File::ioBufferSize>(kExtFileProperty_IOBufferSize),
      Property<&File::GetIOBuffer, &File::SetIOBuffer>(kExtFileProperty_IOBuffer),
      Property<&File::GetFilePacketTable, &File::SetFilePacketTable>(kExtFileProperty_PacketTable),
      Property<&File::GetInstrumentation>(kExtFileProperty_Instrumentation),
      Property<nullptr, &EnableInstrumentation, &DescribeNothing>(kExtFileProperty_EnableInstrumentation),
  };
  const auto* property = FindProperty(kProperties, id);
  if (!property) Throw(kExtFileError_UnknownProperty);
  return *property;
}

}  // namespace

OSStatus ExtAudioFileOpenURL(QLURLRef url, ExtAudioFileRef* outFile) {
  // Must come before NewExtFile, which writes through outFile at once.
  if (!url || !outFile) return kParameterError;
  return NewExtFile<ExtAudioFileReader>(outFile, [&](auto& file) { file.Open(url); });
}

OSStatus ExtAudioFileWrapAudioFileID(AudioFileID audioFile, UInt8 forWriting, ExtAudioFileRef* outFile) {
  if (!audioFile || !outFile) return kParameterError;
  // Generic, because reader and writer are different classes that each have their own Wrap.
  const auto wrap = [&](auto& file) { file.Wrap(audioFile); };
  return forWriting ? NewExtFile<ExtAudioFileWriter>(outFile, wrap) : NewExtFile<ExtAudioFileReader>(outFile, wrap);
}

OSStatus ExtAudioFileCreateWithURL(QLURLRef url, OSType fileType, const AudioStreamBasicDescription* format,
                                   const AudioChannelLayout* channelLayout, UInt32 flags, ExtAudioFileRef* outFile) {
  if (!url || !format || !outFile) return kParameterError;
  return NewExtFile<ExtAudioFileWriter>(
      outFile, [&](auto& file) { file.CreateNew(url, fileType, *format, flags, channelLayout); });
}

OSStatus ExtAudioFileDispose(ExtAudioFileRef ref) {
  return ExtFileCall(ref, [](ExtAudioFile& file) {
    // Closing comes first because a destructor can't return a status. Close is noexcept, so the
    // delete is reached even when finishing the file failed.
    const OSStatus status = file.Close();
    delete &file;
    return status;
  });
}

OSStatus ExtAudioFileRead(ExtAudioFileRef ref, UInt32* ioNumberFrames, AudioBufferList* ioData) {
  if (!ioNumberFrames || !ioData) return kParameterError;
  // The count is cleared before anything can fail: a bad ref or an error during the read leaves 0
  // frames reported, not the number asked for.
  const UInt32 frames = std::exchange(*ioNumberFrames, 0);
  return ExtFileCall(ref, [&](ExtAudioFile& file) {
    *ioNumberFrames = file.Read(frames, *ioData);
    return kNoError;
  });
}

OSStatus ExtAudioFileWrite(ExtAudioFileRef ref, UInt32 numberFrames, const AudioBufferList* data) {
  if (!data) return kParameterError;
  return ExtFileCall(ref, [&](ExtAudioFile& file) { return file.Write(numberFrames, *data); });
}

OSStatus ExtAudioFileWriteAsync(ExtAudioFileRef ref, UInt32 numberFrames, const AudioBufferList* data) {
  // Null data with 0 frames is allowed. Such a call only sets up asynchronous writing, so that a
  // later call from a time-critical thread doesn't have to.
  if (!data && numberFrames != 0) return kParameterError;
  return ExtFileCall(ref, [&](ExtAudioFile& file) {
    file.WriteFramesAsync(numberFrames, data);
    return kNoError;
  });
}

OSStatus ExtAudioFileSeek(ExtAudioFileRef ref, SInt64 frame) {
  return ExtFileCall(ref, [&](ExtAudioFile& file) {
    file.Seek(frame);
    return kNoError;
  });
}

OSStatus ExtAudioFileTell(ExtAudioFileRef ref, SInt64* outFrame) {
  if (!outFrame) return kParameterError;
  return ExtFileCall(ref, [&](ExtAudioFile& file) {
    *outFrame = file.Tell();
    return kNoError;
  });
}

OSStatus ExtAudioFileGetPropertyInfo(ExtAudioFileRef ref, UInt32 propertyID, UInt32* outSize, UInt8* outWritable) {
  return ExtFileCall(ref, [&](ExtAudioFile& file) {
    const PropertyInfo info = RequireProperty(propertyID).Info(file);
    // Either result may be null when the caller wants just the other one.
    if (outSize) *outSize = info.size;
    if (outWritable) *outWritable = info.writable;
    return kNoError;
  });
}

OSStatus ExtAudioFileGetProperty(ExtAudioFileRef ref, UInt32 propertyID, UInt32* ioSize, void* outValue) {
  if (!ioSize || !outValue) return kParameterError;
  return ExtFileCall(ref, [&](ExtAudioFile& file) {
    RequireProperty(propertyID).Get(file, *ioSize, outValue);
    return kNoError;
  });
}

OSStatus ExtAudioFileSetProperty(ExtAudioFileRef ref, UInt32 propertyID, UInt32 size, const void* value) {
  if (!value) return kParameterError;
  return ExtFileCall(ref, [&](ExtAudioFile& file) {
    RequireProperty(propertyID).Set(file, {static_cast<const UInt8*>(value), size});
    return kNoError;
  });
}
