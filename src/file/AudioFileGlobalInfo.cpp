#include <algorithm>
#include <set>

#include "Quillon/Quillon.h"
#include "file/AudioFileFormatRegistry.h"
#include "file/DataFormats.h"
#include "utility/SonorixBundle.h"

namespace {

/// A list, or an object for the caller to release.
struct Answer {
  std::vector<UInt8> items;
  QLRef object;
};

template <class Item>
Answer ListOf(const std::vector<Item>& items) {
  const auto* bytes = reinterpret_cast<const UInt8*>(items.data());
  return {{bytes, bytes + items.size() * sizeof(Item)}, {}};
}

template <class Texts>
Answer ArrayOf(const Texts& texts) {
  const QLRef array = QLRef::Adopt(QLArrayCreateMutable(&kQLObjectCallbacks));
  for (const char* text : texts) QLArrayAppendValue(array, QLRef::Adopt(QLStringCreateWithUTF8(text)));
  return {{}, array};
}

std::span<const AudioFileFormat* const> Formats() { return AudioFileFormatRegistry::Formats(); }

const AudioFileFormat& FormatOf(const void* fileType) {
  const AudioFileFormat* format = AudioFileFormatRegistry::Get(LoadNative<OSType>(fileType));
  if (!format) Throw(kFileError_UnsupportedFileType);
  return *format;
}

/// The types that a condition holds for.
template <class Test>
Answer TypesWith(Test&& test) {
  std::vector<OSType> types;
  for (const AudioFileFormat* format : Formats()) {
    if (test(format->names)) types.push_back(format->fileType);
  }
  return ListOf(types);
}

Answer AllTypes(const void*) {
  return TypesWith([](const AudioFileTypeNames&) { return true; });
}

using TextList = std::span<const char* const> AudioFileTypeNames::*;

/// Every text that some type has in a list, once.
template <TextList kList>
Answer AllTexts(const void*) {
  std::set<std::string_view> all;
  for (const AudioFileFormat* format : Formats())
    all.insert((format->names.*kList).begin(), (format->names.*kList).end());
  std::vector<const char*> texts;
  for (const std::string_view text : all) texts.push_back(text.data());
  return ArrayOf(texts);
}

template <TextList kList>
Answer TextsOfType(const void* fileType) {
  const std::span texts = FormatOf(fileType).names.*kList;
  if (texts.empty()) Throw(kFileError_UnsupportedProperty);
  return ArrayOf(texts);
}

template <TextList kList>
Answer TypesForText(const void* specifier) {
  const auto wanted = LoadNative<QLStringRef>(specifier);
  return TypesWith([&](const AudioFileTypeNames& names) {
    return std::ranges::any_of(
        names.*kList, [&](const char* text) { return QLEqual(QLRef::Adopt(QLStringCreateWithUTF8(text)), wanted); });
  });
}

Answer NameOfType(const void* fileType) {
  return {{},
          QLRef::Adopt(ThreadSafeQLCopyLocalizedStringFromTableInBundle(FormatOf(fileType).names.name, "FileTypeNames",
                                                                        GetSonorixBundle()))};
}

Answer AllKTCCodes(const void*) {
  std::vector<UInt32> codes;
  for (const AudioFileFormat* format : Formats()) {
    for (const UInt32 code : format->names.ktcCodes) {
      if (std::ranges::find(codes, code) == codes.end()) codes.push_back(code);
    }
  }
  return ListOf(codes);
}

Answer KTCCodesOfType(const void* fileType) {
  const std::span codes = FormatOf(fileType).names.ktcCodes;
  return ListOf(std::vector(codes.begin(), codes.end()));
}

Answer TypesForKTCCode(const void* specifier) {
  return TypesWith([code = LoadNative<UInt32>(specifier)](const AudioFileTypeNames& names) {
    return std::ranges::find(names.ktcCodes, code) != names.ktcCodes.end();
  });
}

Answer FormatIDsOfType(const void* specifier) {
  const AudioFileFormat& format = FormatOf(specifier);
  return ListOf(format.formatIDs(format.fileType));
}

Answer DescriptionsOfType(const void* specifier) {
  const UInt32 formatID = LoadNative<AudioFileTypeWithFormat>(specifier).formatID;
  const AudioFileFormat& format = FormatOf(specifier);
  return ListOf(format.descriptions ? format.descriptions(format.fileType, formatID)
                                    : FormatToList(format.formatIDs(format.fileType), formatID));
}

struct GlobalInfo {
  UInt32 id;
  UInt32 specifierSize;
  UInt32 itemSize;  // 0: an object
  Answer (*answer)(const void* specifier);
  /// What the size tells when not all items fit: that of the whole list instead of what was written.
  bool tellsWholeSize = false;
};

using Names = AudioFileTypeNames;
constexpr GlobalInfo kGlobalInfo[] = {
    {kFileTypeInfo_Readable, 0, sizeof(OSType), AllTypes, true},
    {kFileTypeInfo_Writable, 0, sizeof(OSType), AllTypes, true},
    {kFileTypeInfo_AllKTCTypeCodes, 0, sizeof(UInt32), AllKTCCodes, true},
    {kFileTypeInfo_AllExtensions, 0, 0, AllTexts<&Names::extensions>},
    {kFileTypeInfo_AllMIMETypes, 0, 0, AllTexts<&Names::mimeTypes>},
    {kFileTypeInfo_AllUTIs, 0, 0, AllTexts<&Names::typeIdentifiers>},
    {kFileTypeInfo_Extensions, sizeof(OSType), 0, TextsOfType<&Names::extensions>},
    {kFileTypeInfo_MIMETypes, sizeof(OSType), 0, TextsOfType<&Names::mimeTypes>},
    {kFileTypeInfo_UTIs, sizeof(OSType), 0, TextsOfType<&Names::typeIdentifiers>},
    {kFileTypeInfo_FileTypeName, sizeof(OSType), 0, NameOfType},
    {kFileTypeInfo_KTCTypeCodes, sizeof(OSType), sizeof(UInt32), KTCCodesOfType},
    {kFileTypeInfo_FormatIDs, sizeof(OSType), sizeof(UInt32), FormatIDsOfType},
    {kFileTypeInfo_StreamDescriptions, sizeof(AudioFileTypeWithFormat), sizeof(AudioStreamBasicDescription),
     DescriptionsOfType},
    {kFileTypeInfo_TypesForExtension, sizeof(QLStringRef), sizeof(OSType), TypesForText<&Names::extensions>},
    {kFileTypeInfo_TypesForMIMEType, sizeof(QLStringRef), sizeof(OSType), TypesForText<&Names::mimeTypes>},
    {kFileTypeInfo_TypesForUTI, sizeof(QLStringRef), sizeof(OSType), TypesForText<&Names::typeIdentifiers>},
    {kFileTypeInfo_TypesForKTCTypeCode, sizeof(UInt32), sizeof(OSType), TypesForKTCCode},
};

/// Answers a question, or throws with nothing written but a size of 0.
template <class Deliver>
OSStatus Ask(UInt32 propertyID, UInt32 specifierSize, const void* specifier, UInt32& outSize, Deliver&& deliver) {
  const auto* info = std::ranges::find(kGlobalInfo, propertyID, &GlobalInfo::id);
  if (info == std::end(kGlobalInfo)) return kFileError_Unspecified;
  if (info->specifierSize > 0 && !specifier) return kParameterError;
  if (specifierSize < info->specifierSize) return kFileError_BadPropertySize;
  return CatchStatus(kFileError_Unspecified, kFileError_Unspecified, [&] {
    const UInt32 room = std::exchange(outSize, 0);
    outSize = deliver(*info, room);
    return OSStatus{kNoError};
  });
}

}  // namespace

OSStatus AudioFileGetGlobalInfoSize(UInt32 propertyID, UInt32 specifierSize, const void* specifier, UInt32* outSize) {
  if (!outSize) return kParameterError;
  return Ask(propertyID, specifierSize, specifier, *outSize, [&](const GlobalInfo& info, UInt32) -> UInt32 {
    if (info.itemSize > 0) return static_cast<UInt32>(info.answer(specifier).items.size());
    if (info.specifierSize > 0) FormatOf(specifier);
    return sizeof(QLTypeRef);
  });
}

OSStatus AudioFileGetGlobalInfo(UInt32 propertyID, UInt32 specifierSize, const void* specifier, UInt32* ioSize,
                                void* outValue) {
  if (!ioSize || !outValue) return kParameterError;
  return Ask(propertyID, specifierSize, specifier, *ioSize, [&](const GlobalInfo& info, UInt32 room) -> UInt32 {
    if (info.itemSize == 0 && room != sizeof(QLTypeRef)) Throw(kFileError_BadPropertySize);
    Answer answer = info.answer(specifier);
    if (info.itemSize == 0) {
      const QLTypeRef object = answer.object.Release();
      std::memcpy(outValue, &object, sizeof object);
      return sizeof object;
    }
    const auto wholeSize = static_cast<UInt32>(answer.items.size());
    const UInt32 written = std::min(wholeSize, room - room % info.itemSize);
    std::copy_n(answer.items.begin(), written, static_cast<UInt8*>(outValue));
    return info.tellsWholeSize ? wholeSize : written;
  });
}
