/*
 * Tells the four MPEG-4 file types apart by the brands in a file's leading 'ftyp' box, writes that
 * box for new files, and decides which audio formats a type can hold. The kFileTypes table drives
 * the last two, while recognition ignores it and tests brands in an order of its own. The four
 * format objects at the end share one set of functions and differ in file type and names, so
 * matching and listing take the file type as an argument.
 */
#include "file/mp4/MP4AudioFormat.h"

#include <algorithm>

#include "file/DataFormats.h"
#include "file/mp4/MP4AudioFileReader.h"
#include "file/mp4/MP4AudioFileWriter.h"
#include "file/mp4/MP4AudioStream.h"
#include "file/mp4/boxes/MP4BoxWriter.h"
#include "file/mp4/boxes/MP4HeaderBoxes.h"
#include "file/mp4/boxes/MP4SampleDescription.h"

namespace {

struct FileTypeRow {
  OSType fileType;
  std::span<const UInt32> formatIDs;  // beside the AAC family
  std::span<const UInt32> brands;     // of new files: the major one first, then the compatible ones
};

constexpr UInt32 kMP4Formats[] = {kFormatID_AC3, FourCC("celp"), FourCC("hvxc"), FourCC("twvq")};
constexpr UInt32 kMP4Brands[] = {FourCC("mp42"), FourCC("mp42"), FourCC("isom")};

constexpr UInt32 kM4AFormats[] = {kFormatID_AC3, kFormatID_Lossless};
constexpr UInt32 kM4ABrands[] = {FourCC("M4A "), FourCC("M4A "), FourCC("mp42"), FourCC("isom")};

constexpr UInt32 k3GPFormats[] = {FourCC("Qclp"), kFormatID_AMR};
constexpr UInt32 k3GPBrands[] = {FourCC("3gp5"), FourCC("3gp4"), FourCC("3gp5")};

constexpr UInt32 k3GP2Brands[] = {FourCC("3g2a"), FourCC("3gp4"), FourCC("3gp5"), FourCC("3g2a")};

constexpr FileTypeRow kFileTypes[] = {
    {kFileType_MP4, kMP4Formats, kMP4Brands},
    {kFileType_M4A, kM4AFormats, kM4ABrands},
    {kFileType_3GP, k3GPFormats, k3GPBrands},
    {kFileType_3GP2, k3GPFormats, k3GP2Brands},
};

// fileType must be one of the four in the table, because the search result is dereferenced as it
// is.
const FileTypeRow& RowOf(OSType fileType) { return *std::ranges::find(kFileTypes, fileType, &FileTypeRow::fileType); }

// Only the first box counts. Data that starts with another box, or with an 'ftyp' that cannot be
// read, gives nothing, which the callers turn into false or 0.
std::optional<MP4FileTypeBox> ReadFileType(ByteSpan data) {
  const auto box = MP4BoxWalk(data).Next();
  return box && box->type == FourCC("ftyp") ? ReadBox(box, MP4FileTypeBox::Read) : std::nullopt;
}

}  // namespace

bool IsValidDataForMP4FileType(ByteSpan data, OSType fileType) {
  const auto box = ReadFileType(data);
  if (!box) return false;
  const auto hasBrand = [&](std::initializer_list<UInt32> brands) {
    return std::ranges::find_first_of(box->compatibleBrands, brands) != box->compatibleBrands.end();
  };
  const auto isM4x = [](UInt32 brand) { return brand == FourCC("M4A ") || brand == FourCC("M4V "); };
  // The order matters because the brand lists overlap. A new 3GP2 file also names 3gp4 and 3gp5 as
  // compatible, so testing those first would take it for 3GP; a new M4A file also names mp42 and
  // isom. The major brand is looked at only for the M4A test, and a file with none of these brands
  // counts as MP4.
  const OSType found = hasBrand({FourCC("3g2a")})                                                    ? kFileType_3GP2
                       : hasBrand({FourCC("3gp4"), FourCC("3gp5"), FourCC("3gp6")})                  ? kFileType_3GP
                       : isM4x(box->majorBrand) || std::ranges::any_of(box->compatibleBrands, isM4x) ? kFileType_M4A
                                                                                                     : kFileType_MP4;
  return found == fileType;
}

UInt32 GetMajorBrand(ByteSpan data) {
  const auto box = ReadFileType(data);
  return box ? box->majorBrand : 0;
}

std::vector<UInt8> MakeMP4FileTypeBox(OSType fileType) {
  ByteWriter out;
  WriteMP4Box(out, FourCC("ftyp"), [&] {
    // The first entry fills the major brand field and the rest become the compatible list, which
    // is why the table names the major brand again further on. For M4A the content is 'M4A ', 0,
    // 'M4A ', 'mp42', 'isom': five words, 20 bytes.
    const std::span<const UInt32> brands = RowOf(fileType).brands;
    out.Be32(brands[0]);
    out.Be32(0);  // version
    for (const UInt32 brand : brands.subspan(1)) out.Be32(brand);
  });
  return out.Release();
}

bool IsFormatForMP4FileType(OSType fileType, UInt32 formatID) {
  // The AAC family passes for each type before the table is asked, so the rows hold only the other
  // formats. kFormatID_Lossless, for one, is accepted for M4A and refused for MP4.
  return IsFormatAAC(formatID) || std::ranges::count(RowOf(fileType).formatIDs, formatID) > 0;
}

namespace {

AudioFileFormat::Match MatchFile(OSType fileType, ByteSpan data) {
  return IsValidDataForMP4FileType(data, fileType) ? AudioFileFormat::Match::kYes : AudioFileFormat::Match::kNo;
}

std::vector<UInt32> ListFormatIDs(OSType fileType) {
  std::vector<UInt32> formatIDs = GetAllFormatIDs();
  // Filtering the full list keeps its order, and a format that a row names but GetAllFormatIDs
  // does not return stays unlisted.
  std::erase_if(formatIDs, [&](UInt32 formatID) { return !IsFormatForMP4FileType(fileType, formatID); });
  return formatIDs;
}

std::vector<AudioStreamBasicDescription> ListDescriptions(OSType fileType, UInt32 formatID) {
  if (formatID == kFormatID_LinearPCM) return {};
  return FormatToList(ListFormatIDs(fileType), formatID);
}

constexpr AudioFileFormat MakeFormat(OSType fileType, const AudioFileTypeNames& names) {
  return {.fileType = fileType,
          .names = names,
          .match = MatchFile,
          .formatIDs = ListFormatIDs,
          .descriptions = ListDescriptions,
          .open = NewFile<MP4AudioFileReader>,
          .create = NewFile<MP4AudioFileWriter>,
          .stream = NewStream<MP4AudioStream>};
}

constexpr const char* kMP4Extensions[] = {"mp4"};
constexpr const char* kMP4Identifiers[] = {"public.mpeg-4"};
constexpr const char* kMP4MIMETypes[] = {"mpg4", ".mp4"};
constexpr UInt32 kMP4Codes[] = {FourCC("mpg4")};
constexpr const char* kM4AExtensions[] = {"m4a", "m4r"};
constexpr const char* kM4AIdentifiers[] = {"public.mpeg-4-audio", "quorvel.m4a-audio"};
constexpr const char* kM4AMIMETypes[] = {"M4A ", ".m4a"};
constexpr UInt32 kM4ACodes[] = {FourCC("M4A ")};
constexpr const char* k3GPExtensions[] = {"3gp"};
constexpr const char* k3GPIdentifiers[] = {"public.3gpp"};
constexpr const char* k3GPMIMETypes[] = {".3gp", ".3gpp", "3gpp", "audio/3gpp"};
constexpr UInt32 k3GPCodes[] = {FourCC("3gpp")};
constexpr const char* k3GP2Extensions[] = {"3g2"};
constexpr const char* k3GP2Identifiers[] = {"public.3gpp2"};
constexpr const char* k3GP2MIMETypes[] = {".3g2", ".3gp2", "3gp2", "audio/3gpp2"};
constexpr UInt32 k3GP2Codes[] = {FourCC("3gp2")};

}  // namespace

// Without extern a const object at namespace scope has internal linkage, and other source files
// could not refer to it.
extern const AudioFileFormat kMP4Format =
    MakeFormat(kFileType_MP4, {"MPEG-4 Audio", kMP4Extensions, kMP4Identifiers, kMP4MIMETypes, kMP4Codes});
extern const AudioFileFormat kM4AFormat =
    MakeFormat(kFileType_M4A, {"Quorvel MPEG-4 Audio", kM4AExtensions, kM4AIdentifiers, kM4AMIMETypes, kM4ACodes});
extern const AudioFileFormat k3GPFormat =
    MakeFormat(kFileType_3GP, {"3GP Audio", k3GPExtensions, k3GPIdentifiers, k3GPMIMETypes, k3GPCodes});
extern const AudioFileFormat k3GP2Format =
    MakeFormat(kFileType_3GP2, {"3GPP-2 Audio", k3GP2Extensions, k3GP2Identifiers, k3GP2MIMETypes, k3GP2Codes});
