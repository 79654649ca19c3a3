#include "Sonorix/AudioServices.h"

#include <cstring>
#include <string>

#include "Quillon/QLURL.h"
#include "services/BuiltInSounds.h"
#include "services/SystemSoundConnection.h"
#include "services/SystemSounds.h"
#include "utility/HvQLCollections.h"
#include "utility/MediaServer.h"

namespace {

/// Runs the body of a public function, but not in the media server.
template <class Body>
OSStatus SoundCall(Body&& body) {
  if (InMediaServer()) return kSystemSoundError_Unspecified;
  return CatchStatus(kSystemSoundError_Unspecified, kSystemSoundError_Unspecified, [&]() -> OSStatus {
    body(SystemSounds::Get());
    return kNoError;
  });
}

void Play(SystemSoundID sound, UInt32 behavior, bool start) {
  SoundCall([=](SystemSounds& sounds) { sounds.PlaySound(sound, behavior, start); });
}

}  // namespace

OSStatus AudioServicesCreateSystemSoundID(QLURLRef url, SystemSoundID* outSound) {
  if (!InMediaServer() && (!url || !outSound)) return kParameterError;
  return SoundCall([=](SystemSounds& sounds) { *outSound = sounds.Create(url); });
}

OSStatus AudioServicesCreateSystemSoundIDWithPath(const char* path, SInt32 length, SystemSoundID* outSound) {
  if (!path || length < 0) return kSystemSoundError_Unspecified;
  const QLRef url = QLRef::Adopt(QLURLCreateWithFilePath(std::string(path, length).c_str(), false));
  return AudioServicesCreateSystemSoundID(url, outSound);
}

OSStatus AudioServicesDisposeSystemSoundID(SystemSoundID sound) {
  return SoundCall([=](SystemSounds& sounds) { sounds.Dispose(sound); });
}

void AudioServicesPlaySystemSound(SystemSoundID sound) { Play(sound, 0, false); }
void AudioServicesPlayAlertSound(SystemSoundID sound) { Play(sound, 1, false); }
void AudioServicesPlaySoundWithBehavior(SystemSoundID sound, UInt32 behavior) { Play(sound, behavior, false); }
void AudioServicesStartSystemSound(SystemSoundID sound) { Play(sound, 0, true); }

void AudioServicesStopSystemSound(SystemSoundID sound, bool now) {
  SoundCall([=](SystemSounds& sounds) { sounds.StopSound(sound, now); });
}

OSStatus AudioServicesAddSystemSoundCompletion(SystemSoundID sound, QLRunLoopRef runLoop, QLStringRef mode,
                                               AudioServicesSystemSoundCompletionProc procedure, void* clientData) {
  if (!InMediaServer() && !procedure) return kParameterError;
  return SoundCall([=](SystemSounds& sounds) {
    const std::string name = mode ? HvQLString::GetText(mode, kQLEncoding_UTF8) : std::string(RunLoop::kCommonModes);
    sounds.AddCompletion(sound, RunLoop::FromRef(runLoop), name, procedure, clientData);
  });
}

void AudioServicesRemoveSystemSoundCompletion(SystemSoundID sound) {
  SoundCall([=](SystemSounds& sounds) { sounds.RemoveCompletion(sound); });
}

// Properties

namespace {

struct Property {
  UInt32 id;
  UInt32 size;
  /// Writes the value. Null for a property that can only be set.
  void (*get)(SystemSoundID sound, void* outValue);
  /// Null for one that stays as it is.
  void (*set)(SystemSoundID sound, const void* value);
  enum Specifier { kNone, kOptional, kSound } specifier = kNone;
};

template <UInt32 SystemSoundRecord::*Flag>
void GetFlag(SystemSoundID sound, void* outValue) {
  *static_cast<UInt32*>(outValue) = SystemSounds::Get().GetFlag(sound, Flag);
}
template <void (SystemSounds::*Set)(SystemSoundID, UInt32)>
void SetFlag(SystemSoundID sound, const void* value) {
  (SystemSounds::Get().*Set)(sound, *static_cast<const UInt32*>(value));
}
template <class Value, UInt32 Constant>
void GetConstant(SystemSoundID, void* outValue) {
  *static_cast<Value*>(outValue) = Constant;
}

constexpr Property kProperties[] = {
    {kSystemSoundProperty_IsUISound, sizeof(UInt32), GetFlag<&SystemSoundRecord::isUISound>,
     SetFlag<&SystemSounds::SetIsUISound>, Property::kSound},
    {kSystemSoundProperty_CompleteIfAppDies, sizeof(UInt32), GetFlag<&SystemSoundRecord::completesIfAppDies>,
     SetFlag<&SystemSounds::SetCompletesIfAppDies>, Property::kSound},
    {kSystemSoundProperty_Active, sizeof(UInt32), nullptr, SetFlag<&SystemSounds::SetActive>, Property::kOptional},
    {kSystemSoundProperty_RunLoop, sizeof(QLRunLoopRef), nullptr,
     [](SystemSoundID, const void* value) {
       const auto loop = RunLoop::FromRef(*static_cast<const QLRunLoopRef*>(value));
       if (!loop) Throw(kSystemSoundError_BadSize);
       SystemSoundConnection::Get().SetRunLoop(loop);
     }},
    {kSystemSoundProperty_AlertIsEnabled, sizeof(UInt32), GetConstant<UInt32, 1>, nullptr},
    {kSystemSoundProperty_AlertURL, sizeof(QLURLRef),
     [](SystemSoundID, void* outValue) {
       *static_cast<QLURLRef*>(outValue) = QLURLCreateWithFilePath(AlertSoundPath().c_str(), false);
     },
     nullptr},
    {kSystemSoundProperty_VisualAlertIsEnabled, sizeof(UInt32), GetConstant<UInt32, 0>, nullptr},
    {kSystemSoundProperty_AlertVolume, sizeof(Float32), GetConstant<Float32, 1>, nullptr},
    {kSystemSoundProperty_UISoundsAreEnabled, sizeof(UInt32), GetConstant<UInt32, 1>, nullptr},
};

const Property* FindProperty(UInt32 id) {
  for (const Property& property : kProperties) {
    if (property.id == id) return &property;
  }
  return nullptr;
}

SystemSoundID ReadSpecifier(const Property& property, UInt32 size, const void* specifier) {
  SystemSoundID sound = kSystemSound_Alert;
  if (specifier && size == sizeof sound) {
    std::memcpy(&sound, specifier, sizeof sound);
  } else if (property.specifier == Property::kSound) {
    Throw(kSystemSoundError_BadSize);
  }
  return sound;
}

}  // namespace

OSStatus AudioServicesGetPropertyInfo(UInt32 id, UInt32, const void*, UInt32* outSize, UInt8* outWritable) {
  return SoundCall([=](SystemSounds&) {
    const Property* const property = FindProperty(id);
    if (outSize) *outSize = property ? property->size : 0;
    if (outWritable) *outWritable = property != nullptr;
    if (!property) Throw(kSystemSoundError_UnsupportedProperty);
  });
}

OSStatus AudioServicesGetProperty(UInt32 id, UInt32 specifierSize, const void* specifier, UInt32* ioSize,
                                  void* outValue) {
  return SoundCall([=](SystemSounds&) {
    if (!ioSize) Throw(kSystemSoundError_BadSize);
    const Property* const property = FindProperty(id);
    if (!property) Throw(kSystemSoundError_Unspecified);
    if (!property->get) Throw(kUnimplementedError);
    const bool isOfSound = property->specifier == Property::kSound;
    if (isOfSound && *ioSize != property->size) Throw(kSystemSoundError_BadSize);
    if (*ioSize < property->size) Throw(kSystemSoundError_Unspecified);
    if (outValue) property->get(ReadSpecifier(*property, specifierSize, specifier), outValue);
  });
}

OSStatus AudioServicesSetProperty(UInt32 id, UInt32 specifierSize, const void* specifier, UInt32 size,
                                  const void* value) {
  return SoundCall([=](SystemSounds&) {
    const Property* const property = FindProperty(id);
    if (!SystemSoundConnection::Get().InitializeSystemSoundPorts()) Throw(kSystemSoundError_Unspecified);
    if (!property || !property->set) return;
    if (size != property->size || !value) Throw(kSystemSoundError_BadSize);
    property->set(ReadSpecifier(*property, specifierSize, specifier), value);
  });
}
