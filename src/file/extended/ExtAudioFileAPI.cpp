#include <algorithm>
#include <utility>

#include "file/extended/ExtAudioFile.h"

namespace {

template <class Body>
OSStatus ExtFileStatus(Body&& body) {
  return CatchStatus(-1, -1, body);
}

template <class Body>
OSStatus ExtFileCall(ExtAudioFileRef ref, Body&& body) {
  ExtAudioFile* file = ExtAudioFile::FromRef(ref);
  return file ? ExtFileStatus([&]() -> OSStatus { return body(*file); }) : OSStatus{kParameterError};
}

/// Makes a file object and hands it out when the body succeeds.
template <class Body>
OSStatus NewExtFile(ExtAudioFileRef* outFile, Body&& body) {
  *outFile = nullptr;
  return ExtFileStatus([&]() -> OSStatus {
    auto file = std::make_unique<ExtAudioFile>();
    body(*file);
    *outFile = file.release()->GetRef();
    return kNoError;
  });
}

struct Property {
  UInt32 id;
  size_t (*size)(const ExtAudioFile& file);
  bool (*isWritable)(const ExtAudioFile& file);
  OSStatus (*get)(ExtAudioFile& file, void* outValue);
  /// Null for a property that cannot be set.
  void (*set)(ExtAudioFile& file, const void* value, UInt32 size);
};

template <class Value>
size_t SizeOf(const ExtAudioFile&) {
  return sizeof(Value);
}

bool Always(const ExtAudioFile&) { return true; }
bool Never(const ExtAudioFile&) { return false; }

template <class Value>
OSStatus Put(void* outValue, const Value& value) {
  std::memcpy(outValue, &value, sizeof value);
  return kNoError;
}

OSStatus PutLayout(void* outValue, const HvAudioChannelLayout& layout) {
  std::memcpy(outValue, &layout.Layout(), layout.Size());
  return kNoError;
}

template <class Value>
Value Take(const void* value, UInt32 size) {
  Value result;
  if (size < sizeof result) Throw(kExtFileError_BadPropertySize);
  std::memcpy(&result, value, sizeof result);
  return result;
}

HvAudioChannelLayout TakeLayout(const void* value, UInt32 size) {
  if (!IsWholeChannelLayout(value, size)) Throw(kExtFileError_BadPropertySize);
  return HvAudioChannelLayout(static_cast<const AudioChannelLayout*>(value));
}

/// The reserved word at the end may be missing.
HvStreamBasicDescription TakeFormat(const void* value, UInt32 size) {
  HvStreamBasicDescription format;
  if (size < offsetof(AudioStreamBasicDescription, reserved)) Throw(kExtFileError_BadPropertySize);
  std::memcpy(static_cast<AudioStreamBasicDescription*>(&format), value,
              std::min<size_t>(size, sizeof(AudioStreamBasicDescription)));
  return format;
}

using File = ExtAudioFile;

constexpr Property kProperties[] = {
    {kExtFileProperty_FileDataFormat, SizeOf<AudioStreamBasicDescription>, Never,
     [](File& file, void* value) { return Put(value, file.FileFormat()); }, nullptr},
    {kExtFileProperty_FileChannelLayout, [](const File& file) { return size_t{file.FileLayout().Size()}; }, Always,
     [](File& file, void* value) { return PutLayout(value, file.FileLayout()); },
     [](File& file, const void* value, UInt32 size) { file.SetFileChannelLayout(TakeLayout(value, size)); }},
    {kExtFileProperty_ClientDataFormat, SizeOf<AudioStreamBasicDescription>, Always,
     [](File& file, void* value) { return Put(value, file.ClientFormat()); },
     [](File& file, const void* value, UInt32 size) { file.SetClientFormat(TakeFormat(value, size), nullptr); }},
    {kExtFileProperty_ClientChannelLayout, [](const File& file) { return size_t{file.ClientLayout().Size()}; }, Always,
     [](File& file, void* value) { return PutLayout(value, file.ClientLayout()); },
     [](File& file, const void* value, UInt32 size) {
       const HvAudioChannelLayout layout = TakeLayout(value, size);
       file.SetClientFormat(file.ClientFormat(), &layout);
     }},
    {kExtFileProperty_CodecManufacturer, SizeOf<UInt32>, Always,
     [](File& file, void* value) { return Put(value, file.codecManufacturer); },
     [](File& file, const void* value, UInt32 size) { file.codecManufacturer = Take<UInt32>(value, size); }},
    {kExtFileProperty_AudioConverter, SizeOf<AudioConverterRef>, Never,
     [](File& file, void* value) { return Put(value, file.Converter()); }, nullptr},
    {kExtFileProperty_AudioFile, SizeOf<AudioFileID>, Never,
     [](File& file, void* value) { return Put(value, file.File()); }, nullptr},
    {kExtFileProperty_FileMaxPacketSize, SizeOf<UInt32>, Never,
     [](File& file, void* value) { return Put(value, file.FileMaxPacketSize()); }, nullptr},
    {kExtFileProperty_ClientMaxPacketSize, SizeOf<UInt32>, Never,
     [](File& file, void* value) { return Put(value, file.ClientMaxPacketSize()); }, nullptr},
    {kExtFileProperty_NumberFrames, SizeOf<SInt64>,
     [](const File& file) { return file.FileFormat().framesPerPacket == 1; },
     [](File& file, void* value) { return Put(value, file.GetNumberFrames()); },
     [](File& file, const void* value, UInt32 size) { file.SetNumberFrames(Take<SInt64>(value, size)); }},
    {kExtFileProperty_ConverterConfig, SizeOf<QLArrayRef>, Never,
     [](File& file, void* value) { return Put(value, file.GetConverterConfig()); },
     [](File& file, const void* value, UInt32 size) {
       const auto settings = Take<QLArrayRef>(value, size);
       // Null asks only for what depends on the converter to be found out again.
       file.SetConverterProperty(kConverterProperty_Settings, settings ? sizeof settings : 0, &settings, !settings);
     }},
    {kExtFileProperty_IOBufferSize, SizeOf<UInt32>, Always,
     [](File& file, void* value) { return Put(value, file.ioBufferSize); },
     [](File& file, const void* value, UInt32 size) { file.ioBufferSize = Take<UInt32>(value, size); }},
    {kExtFileProperty_IOBuffer, SizeOf<void*>, Always,
     [](File& file, void* value) { return Put(value, file.GetIOBuffer()); },
     [](File& file, const void* value, UInt32 size) { file.SetIOBuffer(Take<void*>(value, size)); }},
    {kExtFileProperty_PacketTable, SizeOf<AudioFilePacketTableInfo>, Always,
     [](File& file, void* value) {
       AudioFilePacketTableInfo info;
       const OSStatus status = file.GetFilePacketTable(info);
       return status == kNoError ? Put(value, info) : status;
     },
     [](File& file, const void* value, UInt32 size) {
       file.SetFilePacketTable(Take<AudioFilePacketTableInfo>(value, size));
     }},
    {kExtFileProperty_Instrumentation, SizeOf<QLDictionaryRef>, Never,
     [](File& file, void* value) { return Put(value, file.GetInstrumentation()); }, nullptr},
    {kExtFileProperty_EnableInstrumentation, nullptr, nullptr, nullptr,
     [](File& file, const void* value, UInt32 size) { file.EnableProfiling(Take<UInt32>(value, size) != 0); }},
};

/// Throws for a property that there is not, or not for this use.
template <class Function>
const Property& FindProperty(UInt32 propertyID, Function Property::*use) {
  const auto property = std::ranges::find(kProperties, propertyID, &Property::id);
  if (property == std::end(kProperties) || !(property->*use)) Throw(kExtFileError_UnknownProperty);
  return *property;
}

}  // namespace

OSStatus ExtAudioFileOpenURL(QLURLRef url, ExtAudioFileRef* outFile) {
  if (!url || !outFile) return kParameterError;
  return NewExtFile(outFile, [&](ExtAudioFile& file) { file.Open(url); });
}

OSStatus ExtAudioFileWrapAudioFileID(AudioFileID audioFile, UInt8 forWriting, ExtAudioFileRef* outFile) {
  if (!audioFile || !outFile) return kParameterError;
  return NewExtFile(outFile, [&](ExtAudioFile& file) { file.Wrap(audioFile, forWriting); });
}

OSStatus ExtAudioFileCreateWithURL(QLURLRef url, OSType fileType, const AudioStreamBasicDescription* format,
                                   const AudioChannelLayout* channelLayout, UInt32 flags, ExtAudioFileRef* outFile) {
  if (!url || !format || !outFile) return kParameterError;
  return NewExtFile(outFile, [&](ExtAudioFile& file) { file.CreateNew(url, fileType, *format, flags, channelLayout); });
}

OSStatus ExtAudioFileDispose(ExtAudioFileRef ref) {
  return ExtFileCall(ref, [](ExtAudioFile& file) {
    const OSStatus status = file.Close();
    delete &file;
    return status;
  });
}

OSStatus ExtAudioFileRead(ExtAudioFileRef ref, UInt32* ioNumberFrames, AudioBufferList* ioData) {
  if (!ioNumberFrames || !ioData) return kParameterError;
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
    const Property& property = FindProperty(propertyID, &Property::get);
    if (outSize) *outSize = static_cast<UInt32>(property.size(file));
    if (outWritable) *outWritable = property.isWritable(file);
    return kNoError;
  });
}

OSStatus ExtAudioFileGetProperty(ExtAudioFileRef ref, UInt32 propertyID, UInt32* ioSize, void* outValue) {
  if (!ioSize || !outValue) return kParameterError;
  return ExtFileCall(ref, [&](ExtAudioFile& file) -> OSStatus {
    const Property& property = FindProperty(propertyID, &Property::get);
    const size_t size = property.size(file);
    if (*ioSize < size) return kExtFileError_BadPropertySize;
    *ioSize = static_cast<UInt32>(size);
    return property.get(file, outValue);
  });
}

OSStatus ExtAudioFileSetProperty(ExtAudioFileRef ref, UInt32 propertyID, UInt32 size, const void* value) {
  if (!value) return kParameterError;
  return ExtFileCall(ref, [&](ExtAudioFile& file) {
    FindProperty(propertyID, &Property::set).set(file, value, size);
    return kNoError;
  });
}
