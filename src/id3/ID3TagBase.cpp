/*
 * Measures, checks and walks ID3v2 tags without holding their frames. Init derives version, frame
 * header size and tag size from the copied tag header, and the other methods rest on these. The
 * owner then offers a possible extended header and after it each frame at GetNextFrameOffset;
 * ProvideFrameData reads ID and size and records the frame, which moves the next offset on, until
 * padding, an overlong frame or the tag's end completes the tag. One table of frame IDs serves
 * both the validity check, which helps to tell padding from empty frames, and the translation
 * between versions.
 */
#include "id3/ID3TagBase.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr UInt32 kExtendedHeaderFlag = 0x40;
constexpr UInt32 kFooterFlag = 0x10;

/// The same frame in the versions of the tag; empty where a version has none.
struct FrameIDs {
  const char* v24;
  const char* v23;
  const char* v22;
  // A row with false still counts in IsValidFrameID, but Translate passes over it: UFID stays UFID
  // and does not become UFI.
  bool isTranslated = true;
};
constexpr FrameIDs sID3FrameIDPairs[] = {
    {"AENC", "AENC", "CRA"},
    {"APIC", "APIC", "PIC"},
    {"ASPI", "", ""},
    {"COMM", "COMM", "COM"},
    {"COMR", "COMR", ""},
    {"ENCR", "ENCR", "CRM", false},
    {"EQU2", "EQUA", "EQU"},
    {"ETCO", "ETCO", "ETC"},
    {"GEOB", "GEOB", "GEO"},
    {"GRID", "GRID", ""},
    {"LINK", "LINK", "LNK"},
    {"MCDI", "MCDI", "MCI"},
    {"MLLT", "MLLT", "MLL"},
    {"OWNE", "OWNE", ""},
    {"PCST", "PCST", "PCS", false},
    {"PCNT", "PCNT", "CNT"},
    {"POPM", "POPM", "POP"},
    {"POSS", "POSS", ""},
    {"PRIV", "PRIV", ""},
    {"RBUF", "RBUF", "BUF"},
    {"RVA2", "RVAD", "RVA"},
    {"RVRB", "RVRB", "REV"},
    {"SEEK", "", ""},
    {"SIGN", "", ""},
    {"SYLT", "SYLT", "SLT"},
    {"SYTC", "SYTC", "STC"},
    {"TALB", "TALB", "TAL"},
    {"TBPM", "TBPM", "TBP"},
    {"TCAT", "TCAT", "TCT", false},
    {"TCMP", "TCMP", "TCP", false},
    {"TCOM", "TCOM", "TCM"},
    {"TCON", "TCON", "TCO"},
    {"TCOP", "TCOP", "TCR"},
    {"", "TDAT", "TDA"},
    {"TDEN", "", ""},
    {"TDES", "TDES", "TDS", false},
    {"TDLY", "TDLY", "TDY"},
    {"TDOR", "", ""},
    {"TDRC", "TYER", "TYE"},
    {"TDRL", "", ""},
    {"TDTG", "", ""},
    {"TENC", "TENC", "TEN"},
    {"TEXT", "TEXT", "TXT"},
    {"TFED", "TFED", "TFD", false},
    {"TFLT", "TFLT", "TFT"},
    {"TGID", "TGID", "TID", false},
    {"", "TIME", "TIM"},
    {"TIPL", "IPLS", "IPL"},
    {"TIT1", "TIT1", "TT1"},
    {"TIT2", "TIT2", "TT2"},
    {"TIT3", "TIT3", "TT3"},
    {"TKEY", "TKEY", "TKE"},
    {"TKWD", "TKWD", "TKW", false},
    {"TLAN", "TLAN", "TLA"},
    {"TLEN", "TLEN", "TLE"},
    {"TMCL", "", ""},
    {"TMED", "TMED", "TMT"},
    {"TMOO", "", ""},
    {"TOAL", "TOAL", "TOT"},
    {"TOFN", "TOFN", "TOF"},
    {"TOLY", "TOLY", "TOL"},
    {"TOPE", "TOPE", "TOA"},
    {"TDRL", "TORY", "TOR"},
    {"TOWN", "TOWN", ""},
    {"TPE1", "TPE1", "TP1"},
    {"TPE2", "TPE2", "TP2"},
    {"TPE3", "TPE3", "TP3"},
    {"TPE4", "TPE4", "TP4"},
    {"TPOS", "TPOS", "TPA"},
    {"TPRO", "", ""},
    {"TPUB", "TPUB", "TPB"},
    {"TRCK", "TRCK", "TRK"},
    {"", "TRDA", "TRD"},
    {"TRSN", "TRSN", ""},
    {"TRSO", "TRSO", ""},
    {"", "TSIZ", "TSI"},
    {"TSO2", "TSO2", "TS2", false},
    {"TSOA", "", ""},
    {"TSOC", "TSOC", "TSC", false},
    {"TSOP", "", ""},
    {"TSOT", "", ""},
    {"TSRC", "TSRC", "TRC"},
    {"TSSE", "TSSE", "TSS"},
    {"TSST", "", ""},
    {"TXXX", "TXXX", "TXX"},
    {"UFID", "UFID", "UFI", false},
    {"USER", "USER", ""},
    {"USLT", "USLT", "ULT"},
    {"WCOM", "WCOM", "WCM"},
    {"WCOP", "WCOP", "WCP"},
    {"WOAF", "WOAF", "WAF"},
    {"WOAR", "WOAR", "WAR"},
    {"WOAS", "WOAS", "WAS"},
    {"WORS", "WORS", ""},
    {"WPAY", "WPAY", ""},
    {"WPUB", "WPUB", "WPB"},
    {"WXXX", "WXXX", "WXX"},
};

// Packs the characters as a big-endian number, so that the result equals what GetFrameID reads
// from a tag: "TT2" gives 0x545432. Empty text gives 0.
constexpr UInt32 FrameID(const char* text) {
  UInt32 frameID = 0;
  for (; *text; ++text) frameID = frameID << 8 | static_cast<UInt8>(*text);
  return frameID;
}

/// Seven bits of each byte, the most significant first.
UInt32 SyncSafe(UInt32 size) {
  // Each shift closes the gap of an unused top bit: the bytes 00 00 02 01 give 2 * 128 + 1 = 257.
  // The result stays below 2^28.
  return (size >> 3 & 0xFE00000) | (size >> 2 & 0x1FC000) | (size >> 1 & 0x3F80) | (size & 0x7F);
}

UInt32 Translate(UInt32 frameID, const char* FrameIDs::*from, const char* FrameIDs::*to) {
  for (const FrameIDs& row : sID3FrameIDPairs) {
    // Both fields must be filled. TYER becomes TYE, but TRSN has no v22 form and comes back
    // unchanged, so a caller can get a four-letter ID where it asked for a three-letter one.
    if (row.isTranslated && *(row.*from) && *(row.*to) && FrameID(row.*from) == frameID) return FrameID(row.*to);
  }
  return frameID;
}

}  // namespace

bool IsV2Tag(const void* bytes) { return std::memcmp(bytes, "ID3", 3) == 0; }
bool IsV1Tag(const void* bytes) { return std::memcmp(bytes, "TAG", 3) == 0; }

UInt32 ID3Size(ByteSpan bytes) {
  if (bytes.size() < 3) return 0;
  if (IsV1Tag(bytes.data())) return kID3V1TagSize;
  if (!IsV2Tag(bytes.data()) || bytes.size() < ID3TagBase::kTagHeaderSize) return 0;
  if (bytes[3] == 0xFF || bytes[4] == 0xFF) return 0;
  return SyncSafe(LoadBig<UInt32>(&bytes[6])) + ID3TagBase::kTagHeaderSize;
}

std::optional<std::vector<UInt8>> ResynchronizeID3(ByteSpan bytes) {
  std::vector<UInt8> result;
  result.reserve(bytes.size());
  for (size_t i = 0; i < bytes.size(); ++i) {
    result.push_back(bytes[i]);
    if (bytes[i] != 0xFF || i + 1 == bytes.size()) continue;
    // A byte from 0xE0 up behind 0xFF proves that no zeros were inserted; dropping zeros would
    // then damage the data.
    if (bytes[i + 1] >= 0xE0) return std::nullopt;
    // Skips just one 0: FF 00 00 becomes FF 00.
    if (bytes[i + 1] == 0) ++i;
  }
  return result;
}

ID3TagBase::ID3TagBase(const void* tagHeader) { std::memcpy(mTagHeader.data(), tagHeader, mTagHeader.size()); }

bool ID3TagBase::Init() {
  if (!IsV2Tag(mTagHeader.data())) return false;
  mMajorVersion = mTagHeader[3];
  mFrameHeaderSize = mMajorVersion < 3 ? 6 : 10;
  const UInt32 footerSize = mTagHeader[5] & kFooterFlag ? 10 : 0;
  mTagSize = kTagHeaderSize + SyncSafe(LoadBig<UInt32>(&mTagHeader[6])) + footerSize;
  mMayHaveExtendedHeader = mMajorVersion >= 3 && mTagHeader[5] & kExtendedHeaderFlag;
  // A frame header and at least one more byte must fit: with ten-byte frame headers the smallest
  // valid tag has 21 bytes.
  mIsValid = mTagSize > kTagHeaderSize + mFrameHeaderSize;
  return mIsValid;
}

UInt32 ID3TagBase::GetNextFrameOffset() const {
  // frameSize includes the frame header. mFirstFrameOffset counts only until a frame is recorded,
  // so PassExtendedHeader has to come before that.
  return mFrames.empty() ? mFirstFrameOffset : mFrames.back().offset + mFrames.back().frameSize;
}

bool ID3TagBase::PassExtendedHeader(ByteSpan bytes) {
  if (!std::exchange(mMayHaveExtendedHeader, false)) return false;
  const UInt32 stored = ByteReader(bytes).Be32();
  if (IsValidFrameID(stored)) return false;  // some writers set the flag and start with a frame all the same
  // Version 3 leaves the four size bytes out of the stored size, version 4 counts them in: a
  // stored 6 puts the first frame at 20 or at 16. In 64 bits a huge value cannot wrap before it is
  // cut to the tag size.
  const UInt64 size = mMajorVersion == 3 ? sizeof stored + UInt64{stored} : SyncSafe(stored);
  mFirstFrameOffset = static_cast<UInt32>(std::min<UInt64>(kTagHeaderSize + size, mTagSize));
  return true;
}

bool ID3TagBase::IsValidFrameID(UInt32 frameID) const {
  constexpr const char* FrameIDs::*kColumns[] = {&FrameIDs::v22, &FrameIDs::v23, &FrameIDs::v24};
  // 0 is refused first, since empty table fields also give 0 and would match. The version test
  // keeps the column index within the array.
  if (frameID == 0 || mMajorVersion < 2 || mMajorVersion > 4) return false;
  const auto column = kColumns[mMajorVersion - 2];
  return std::ranges::any_of(sID3FrameIDPairs, [&](const FrameIDs& row) { return FrameID(row.*column) == frameID; });
}

UInt32 ID3TagBase::TranslateV3IDToV2(UInt32 frameID) { return Translate(frameID, &FrameIDs::v23, &FrameIDs::v22); }
UInt32 ID3TagBase::TranslateV2IDToV3(UInt32 frameID) { return Translate(frameID, &FrameIDs::v22, &FrameIDs::v23); }

UInt32 ID3TagBase::GetFrameID(const void* frameHeader, UInt32 length) const {
  ByteReader reader(frameHeader, frameHeader ? length : 0);
  if (mMajorVersion < 3) return reader.Size() < 3 ? 0 : reader.Be24();
  return reader.Size() < 4 ? 0 : reader.Be32();
}

UInt32 ID3TagBase::GetFrameDataSize(const void* frameHeader, UInt32 length, UInt32* outStoredSize) const {
  if (outStoredSize) *outStoredSize = 0;
  const UInt32 neededLength = mMajorVersion < 3 ? 6 : mMajorVersion == 4 ? 9 : 8;
  if (length < neededLength) return 0;
  ByteReader reader(frameHeader, length);
  reader.Seek(mMajorVersion < 3 ? 3 : 4);
  const UInt32 storedSize = mMajorVersion < 3 ? reader.Be24() : reader.Be32();
  if (outStoredSize) *outStoredSize = storedSize;
  // A set top bit shows a plain number: 0x80 means 128. A plain size without such bits cannot be
  // told apart: 0x100 is read as 128, not 256, unless the caller of ProvideFrameData asks for the
  // stored size.
  const bool isSyncSafe = mMajorVersion == 4 && !(storedSize & 0x80808080);
  return isSyncSafe ? SyncSafe(storedSize) : storedSize;
}

OSStatus ID3TagBase::ProvideFrameData(const void* bytes, UInt32 length, UInt32 offset, UInt32* outFrameSize,
                                      bool useStoredSize) {
  if (mIsComplete) return 0;
  // Too few bytes do not end the tag; the same offset can be offered again.
  if (length < mFrameHeaderSize) return -1;
  const auto endTag = [&] {
    mIsComplete = true;
    return OSStatus{-1};
  };
  if (UInt64{offset} + mFrameHeaderSize > mTagSize) return endTag();

  const UInt32 nextOffset = GetNextFrameOffset();
  // A frame already recorded is answered from the list and not added again. An offset past the
  // next one, or inside a frame, gives -1 and leaves the tag open.
  if (offset != nextOffset) {
    ID3FrameInfo known;
    if (offset > nextOffset || GetFrameInfoByOffset(offset, &known) != 0) return -1;
    if (outFrameSize) *outFrameSize = known.frameSize;
    return 0;
  }

  const UInt32 frameID = GetFrameID(bytes, length);
  UInt32 storedSize = 0;
  UInt32 dataSize = GetFrameDataSize(bytes, length, &storedSize);
  if (useStoredSize) dataSize = storedSize;
  // In 64 bits, as a stored size near 2^32 would otherwise wrap and seem to fit.
  const UInt64 end = UInt64{offset} + mFrameHeaderSize + dataSize;
  // Zero bytes behind the last frame read as ID 0 with size 0. An unknown ID with a payload is
  // still recorded, and so is a known one without.
  const bool isPadding = dataSize == 0 && !IsValidFrameID(frameID);
  if (end > mTagSize || isPadding) return endTag();

  // Frames are added only at the next offset and are at least a header long, so the offsets rise
  // strictly, as the search in GetFrameInfoByOffset needs. With a ten-byte header, 257 bytes of
  // payload at offset 10 give size 267 and end at 277.
  mFrames.push_back({frameID, mFrameHeaderSize + dataSize, offset});
  if (outFrameSize) *outFrameSize = mFrames.back().frameSize;
  // Complete when the rest cannot hold a header: an end at 277 in a tag of 285 bytes leaves 8.
  mIsComplete = mTagSize - end < mFrameHeaderSize;
  return 0;
}

OSStatus ID3TagBase::GetFrameInfoByOffset(UInt32 offset, ID3FrameInfo* outInfo) const {
  // Finds the first frame not before the offset; the test after it refuses offsets inside a frame.
  // outInfo is written only on success.
  const auto found = std::ranges::lower_bound(mFrames, offset, {}, &ID3FrameInfo::offset);
  if (found == mFrames.end() || found->offset != offset) return -1;
  *outInfo = *found;
  return 0;
}
