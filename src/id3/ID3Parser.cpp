/*
 * Parses ID3 tags through a client's read callback and answers property queries about them.
 * Opening reads the tag header: version 1 gets a fixed list of frames, later versions an
 * ID3TagBase that collects frames while the tag is walked. The walk goes no further than a query
 * needs, and ReadFrame accepts just the offsets of frames already found, so FindFrame or
 * CountFrames has to come first. Bytes pass through Delivery, which pairs each loan from the
 * client with its return. Inside, failures are thrown as statuses; the public functions turn them
 * into results.
 */
#include "Sonorix/ID3Parser.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "id3/ID3Frame.h"
#include "id3/ID3Objects.h"
#include "id3/ID3TagBase.h"
#include "utility/OpaqueObject.h"

namespace {

/// A version 1 tag looks like a version 2 tag with these frames.
constexpr ID3FrameInfo kV1Frames[] = {{FourCC("TIT2"), 30, 3}, {FourCC("TPE1"), 30, 33}, {FourCC("TALB"), 30, 63},
                                      {FourCC("TYER"), 4, 93}, {FourCC("COMM"), 30, 97}, {FourCC("TCON"), 1, 127}};

/// Frames, beside texts and links, that a tag has at most once. Version 2.2 has IDs of three characters.
constexpr UInt32 kSingleFrames[] = {FourCC("EQUA"),  FourCC("ETCO"),  FourCC("IPLS"),  FourCC("MCDI"),  FourCC("MLLT"),
                                    FourCC("OWNE"),  FourCC("PCNT"),  FourCC("POSS"),  FourCC("RBUF"),  FourCC("RVAD"),
                                    FourCC("RVRB"),  FourCC("SYTC"),  FourCC("USER"),  FourCC("\0BUF"), FourCC("\0CNT"),
                                    FourCC("\0EQU"), FourCC("\0ETC"), FourCC("\0IPL"), FourCC("\0MCI"), FourCC("\0MLL"),
                                    FourCC("\0REV"), FourCC("\0RVA"), FourCC("\0STC")};

/// The ID is in the form of the tag's version.
bool IsSingleFrame(UInt32 frameID) {
  // A three-character ID leaves the top byte zero, so its first character is in the next one.
  const UInt32 firstCharacter = frameID >> 24 ? frameID >> 24 : frameID >> 16;
  if (firstCharacter == 'T') return frameID != FourCC("TXXX") && frameID != FourCC("\0TXX");
  if (firstCharacter == 'W') return frameID != FourCC("WXXX") && frameID != FourCC("\0WXX");
  return std::ranges::find(kSingleFrames, frameID) != std::end(kSingleFrames);
}

class ID3ParserHandle : public TOpaqueObject<ID3ParserID, ID3ParserHandle> {
 public:
  ID3ParserHandle(void* clientData, ID3ParserReadProc readProc);

  void PrintObject(FILE*) override {}

  // A missing mTag stands for version 1 throughout the class.
  UInt32 GetTagVersion() const { return mTag ? mTag->GetMajorVersion() : 1; }
  UInt32 GetTagSize() const { return mTag ? mTag->GetTagSize() : kID3V1TagSize; }
  /// Walks the whole tag.
  UInt32 CountFrames();
  /// Walks the tag as far as it must.
  ID3FrameInfo FindFrame(const ID3FrameSpecifier& specifier);
  /// What the frame at an offset says; nothing when it is malformed.
  std::vector<ID3Field> ReadFrame(UInt32 offset) const;

 private:
  class Delivery;
  // What stands where a frame might end: a known frame ID, something that could follow a frame
  // (padding, the end of the tag, an unknown but well-formed ID), or neither.
  enum class Follower { kKnownFrame, kPossible, kNeither };

  // To be taken anew after ReadNextFrame, which may add to the list behind it.
  std::span<const ID3FrameInfo> KnownFrames() const { return mTag ? std::span(mTag->Frames()) : std::span(kV1Frames); }
  void ReadTagHeader();
  void Resynchronize();
  void ReadNextFrame();
  bool HasPlainSize(const UInt8* frameHeader, UInt32 offset) const;
  Follower LookAt(UInt32 offset) const;

  void* mClientData;
  ID3ParserReadProc mReadProc;
  std::optional<ID3TagBase> mTag;      // none for version 1
  std::vector<UInt8> mResynchronized;  // the tag, where its offsets are not those of the client's bytes
};

/// Bytes of the tag, on loan from the client unless the parser has made its own.
class ID3ParserHandle::Delivery {
 public:
  Delivery(const ID3ParserHandle& parser, UInt32 offset, UInt32 size) : mParser(parser), mOffset(offset), mSize(size) {
    if (IsOwn()) return;
    // When the client refuses, the constructor throws and the destructor does not run, so a failed
    // delivery is not released.
    ThrowIfError(parser.mReadProc(parser.mClientData, kID3ParserRead_Deliver, offset, size, &mBytes, &mCount));
  }
  ~Delivery() {
    if (!IsOwn()) mParser.mReadProc(mParser.mClientData, kID3ParserRead_Release, mOffset, mSize, &mBytes, &mCount);
  }
  Delivery(const Delivery&) = delete;
  Delivery& operator=(const Delivery&) = delete;

  /// May be fewer or more than asked for.
  ByteSpan Bytes() const {
    if (!IsOwn()) return {static_cast<const UInt8*>(mBytes), mBytes ? mCount : 0};
    const ByteSpan tag = mParser.mResynchronized;
    // Runs to the end of the tag, whatever size was asked for; callers cut off what they need.
    return tag.subspan(std::min<size_t>(mOffset, tag.size()));
  }

 private:
  // Must give the same answer in the constructor and the destructor, or a loan would be returned
  // that was never made, or kept for good. The parser's own copy may therefore not change while a
  // Delivery exists.
  bool IsOwn() const { return !mParser.mResynchronized.empty(); }

  const ID3ParserHandle& mParser;
  UInt32 mOffset;
  UInt32 mSize;
  const void* mBytes = nullptr;
  UInt32 mCount = 0;
};

ID3ParserHandle::ID3ParserHandle(void* clientData, ID3ParserReadProc readProc)
    : mClientData(clientData), mReadProc(readProc) {
  ReadTagHeader();
  // Up to version 2.3 the scheme covers the tag as a whole, and frame offsets count in the
  // resynchronized bytes. Version 2.4 applies it frame by frame, which ReadFrame undoes.
  if (mTag && mTag->IsUnsynchronized() && mTag->GetMajorVersion() < 4) Resynchronize();
}

void ID3ParserHandle::ReadTagHeader() {
  const Delivery header(*this, 0, ID3TagBase::kTagHeaderSize);
  const ByteSpan bytes = header.Bytes();
  if (bytes.size() < ID3TagBase::kTagHeaderSize) Throw(kID3ParserError_Unspecified);
  if (IsV1Tag(bytes.data())) return;
  mTag.emplace(bytes.data());
  if (!mTag->Init()) Throw(kID3ParserError_Unspecified);
}

/// A tag that cannot be had whole is read as it is.
void ID3ParserHandle::Resynchronize() {
  std::vector<UInt8> tag;
  CatchStatus(0, 0, [&] {
    const Delivery whole(*this, 0, mTag->GetTagSize());
    // The client may deliver more than was asked for, and what lies behind the tag must not be
    // mixed in.
    const ByteSpan bytes = whole.Bytes().first(std::min<size_t>(whole.Bytes().size(), mTag->GetTagSize()));
    tag = ResynchronizeID3(bytes).value_or(std::vector<UInt8>());
    return OSStatus{kNoError};
  });
  // Stored after the Delivery above is gone, since a filled vector would keep it from returning
  // its loan. An empty one means that reading goes on from the client.
  mResynchronized = std::move(tag);
}

UInt32 ID3ParserHandle::CountFrames() {
  if (!mTag) return std::size(kV1Frames);
  while (!mTag->IsComplete()) ReadNextFrame();
  return static_cast<UInt32>(mTag->Frames().size());
}

ID3FrameInfo ID3ParserHandle::FindFrame(const ID3FrameSpecifier& specifier) {
  const bool hasShortIDs = mTag && mTag->GetMajorVersion() < 3;
  // Brings the wanted ID into the form that the tag uses, so one specifier serves all versions.
  // Version 1 frames are listed under four-character IDs.
  const UInt32 frameID =
      hasShortIDs ? ID3TagBase::TranslateV3IDToV2(specifier.frameID) : ID3TagBase::TranslateV2IDToV3(specifier.frameID);
  // Asking for a second one is a mistake in the call rather than a gap in the tag, so it gets a
  // status of its own, before any walking.
  if (mTag && frameID != 0 && specifier.index > 0 && IsSingleFrame(frameID)) {
    Throw(kID3ParserError_SingleFrame);
  }

  // Where any frame will do, those that are known need no second look.
  size_t skipped = frameID == 0 ? std::min<size_t>(specifier.index, KnownFrames().size()) : 0;
  // Here skipped counts the matches passed so far. With three frames known and any frame wanted at
  // index 5, both counters start at 3, and frames are read until the sixth is there. Reading is
  // repeated because a step may pass over an extended header without adding a frame.
  for (size_t i = skipped;; ++i) {
    while (mTag && i == mTag->Frames().size() && !mTag->IsComplete()) ReadNextFrame();
    const std::span<const ID3FrameInfo> frames = KnownFrames();
    if (i == frames.size()) Throw(kID3ParserError_NoSuchFrame);
    if ((frameID == 0 || frames[i].frameID == frameID) && skipped++ == specifier.index) return frames[i];
  }
}

std::vector<ID3Field> ID3ParserHandle::ReadFrame(UInt32 offset) const {
  const std::span<const ID3FrameInfo> frames = KnownFrames();
  // The binary search relies on frames in rising order of offset, which the forward walk and the
  // version 1 list both provide.
  const auto info = std::ranges::lower_bound(frames, offset, {}, &ID3FrameInfo::offset);
  if (info == frames.end() || info->offset != offset) Throw(kID3ParserError_NoSuchFrame);

  // For version 2 the frame size includes the header, which is cut off below; version 1 fields
  // have none.
  const Delivery frame(*this, offset, info->frameSize);
  if (frame.Bytes().size() < info->frameSize) return {};
  const ByteSpan bytes = frame.Bytes().first(info->frameSize);
  if (!mTag) return ReadID3V1Field(offset, bytes);
  const ByteSpan payload = bytes.subspan(mTag->GetFrameHeaderSize());
  if (mTag->GetMajorVersion() < 4) return ReadID3Frame(mTag->GetMajorVersion(), info->frameID, payload);

  constexpr UInt8 kUnsynchronized = 0x02, kHasLength = 0x01;
  constexpr size_t kLengthSize = 4;
  // A version 2.4 frame header has four bytes of ID, four of size and two of flags; the last one
  // describes the format of the payload.
  const UInt8 flags = bytes[9];
  // The length stored in front of the data is passed over before resynchronizing, as it is not
  // part of the content.
  const ByteSpan stored = payload.subspan(flags & kHasLength ? std::min(kLengthSize, payload.size()) : 0);
  const bool isUnsynchronized = mTag->IsUnsynchronized() || flags & kUnsynchronized;
  const auto plain = isUnsynchronized ? ResynchronizeID3(stored) : std::nullopt;
  // The span points into plain, which has to live until the frame is read.
  return ReadID3Frame(mTag->GetMajorVersion(), info->frameID, plain ? ByteSpan(*plain) : stored);
}

/// Records one more frame, finds the end of the tag, or passes over what lies before the first frame.
void ID3ParserHandle::ReadNextFrame() {
  const UInt32 offset = mTag->GetNextFrameOffset();
  const UInt32 headerSize = mTag->GetFrameHeaderSize();
  // Stays zero when no further header fits into the tag, and then looks the same as padding.
  std::array<UInt8, 10> header = {};
  if (UInt64{offset} + headerSize <= mTag->GetTagSize()) {
    const Delivery frame(*this, offset, headerSize);
    if (frame.Bytes().size() < headerSize) return mTag->MarkComplete();
    std::copy_n(frame.Bytes().begin(), headerSize, header.begin());
  }
  // An extended header uses up this step without a frame, so callers loop until they have what
  // they need.
  if (mTag->PassExtendedHeader(header)) return;
  mTag->ProvideFrameData(header.data(), headerSize, offset, nullptr, HasPlainSize(header.data(), offset));
}

/// Some writers of version 2.4 store plain sizes, where the top bit of every byte should be left out. What
/// follows the frame tells.
bool ID3ParserHandle::HasPlainSize(const UInt8* frameHeader, UInt32 offset) const {
  const UInt32 headerSize = mTag->GetFrameHeaderSize();
  const UInt64 dataOffset = UInt64{offset} + headerSize;
  UInt32 plainSize = 0;
  const UInt32 size = mTag->GetFrameDataSize(frameHeader, headerSize, &plainSize);
  // The bytes 00 00 01 00 mean 128 with seven bits each and 256 as a plain number. Below 128 both
  // readings agree, and there is nothing to decide. A plain size that would leave the tag is ruled
  // out at once.
  if (plainSize == size || dataOffset + plainSize > mTag->GetTagSize()) return false;

  // The order of the tests is a ranking: a known frame is stronger evidence than a mere
  // possibility, and at equal strength the standard reading wins. If neither place looks like the
  // end of a frame, the walk fails.
  const Follower behind = LookAt(static_cast<UInt32>(dataOffset + size));
  if (behind == Follower::kKnownFrame) return false;
  const Follower behindPlain = LookAt(static_cast<UInt32>(dataOffset + plainSize));
  if (behindPlain == Follower::kKnownFrame) return true;
  if (behind == Follower::kPossible) return false;
  if (behindPlain == Follower::kPossible) return true;
  Throw(kID3ParserError_Unspecified);
}

ID3ParserHandle::Follower ID3ParserHandle::LookAt(UInt32 offset) const {
  const UInt32 headerSize = mTag->GetFrameHeaderSize();
  // Too little room for another header is what the last frame of a tag leaves behind, so it does
  // not speak against the size.
  if (UInt64{offset} + headerSize > mTag->GetTagSize()) return Follower::kPossible;
  const Delivery frame(*this, offset, headerSize);
  const ByteSpan bytes = frame.Bytes();
  const UInt32 frameID = mTag->GetFrameID(bytes.data(), static_cast<UInt32>(bytes.size()));
  // For example, TIT2 is a known ID and XAB1 may be somebody's own, but lower-case letters from
  // the middle of a text are neither.
  if (mTag->IsValidFrameID(frameID)) return Follower::kKnownFrame;
  // Padding, or a frame of somebody's own.
  const bool isPossible = frameID == 0 || std::ranges::all_of(bytes.first(4), [](UInt8 character) {
                            return (character >= 'A' && character <= 'Z') || (character >= '0' && character <= '9');
                          });
  return isPossible ? Follower::kPossible : Follower::kNeither;
}

// ID3ParserGetProperty compares both sizes before it calls get, so the functions here can read and
// write without checking.
struct Property {
  UInt32 id;
  UInt32 specifierSize;
  UInt32 valueSize;
  void (*get)(ID3ParserHandle& parser, const void* specifier, void* outValue);
};

// Copied bytewise, because a client's pointer need not be aligned for the type. Take does the same
// for specifiers.
template <class T>
void Put(void* outValue, const T& value) {
  std::memcpy(outValue, &value, sizeof value);
}

template <class T>
T Take(const void* specifier) {
  T value;
  std::memcpy(&value, specifier, sizeof value);
  return value;
}

constexpr Property kProperties[] = {
    {kID3ParserProperty_TagVersion, 0, sizeof(UInt32),
     [](ID3ParserHandle& parser, const void*, void* value) { Put(value, parser.GetTagVersion()); }},
    {kID3ParserProperty_TagSize, 0, sizeof(UInt32),
     [](ID3ParserHandle& parser, const void*, void* value) { Put(value, parser.GetTagSize()); }},
    {kID3ParserProperty_FrameCount, 0, sizeof(UInt32),
     [](ID3ParserHandle& parser, const void*, void* value) { Put(value, parser.CountFrames()); }},
    {kID3ParserProperty_FrameInfo, sizeof(ID3FrameSpecifier), sizeof(ID3FrameInfo),
     [](ID3ParserHandle& parser, const void* specifier, void* value) {
       Put(value, parser.FindFrame(Take<ID3FrameSpecifier>(specifier)));
     }},
    {kID3ParserProperty_FrameData, sizeof(UInt32), sizeof(QLTypeRef),
     [](ID3ParserHandle& parser, const void* specifier, void* value) {
       QLRef object = CopyFrameData(parser.ReadFrame(Take<UInt32>(specifier)));
       if (!object) Throw(kID3ParserError_Unspecified);
       // Hands the reference over to the client, who has to release the object.
       Put(value, object.Release());
     }},
};

// Keeps thrown statuses and other exceptions from leaving through the C interface.
template <class Body>
OSStatus ParserCall(Body&& body) {
  return CatchStatus(kID3ParserError_Unspecified, kID3ParserError_Unspecified, body);
}

}  // namespace

OSStatus ID3ParserOpen(void* clientData, ID3ParserReadProc readProc, ID3ParserID* outParser) {
  if (!readProc || !outParser) return kID3ParserError_Unspecified;
  const OSStatus status = ParserCall([&] {
    *outParser = std::make_unique<ID3ParserHandle>(clientData, readProc).release()->GetRef();
    return OSStatus{kNoError};
  });
  // Whatever went wrong, even a status from the client's own callback, is reported as the one
  // unspecified error. The parser is written out just on success and then belongs to the client
  // until ID3ParserClose.
  return status == kNoError ? OSStatus{kNoError} : OSStatus{kID3ParserError_Unspecified};
}

OSStatus ID3ParserGetProperty(ID3ParserID ref, UInt32 specifierSize, const void* specifier, UInt32 propertyID,
                              UInt32* ioValueSize, void* outValue) {
  ID3ParserHandle* parser = ID3ParserHandle::FromRef(ref);
  if (!parser || !ioValueSize || !outValue) return kID3ParserError_Unspecified;
  const auto* property = std::ranges::find(kProperties, propertyID, &Property::id);
  if (property == std::end(kProperties)) return kID3ParserError_UnknownProperty;
  // A null specifier counts as one of size 0, which suits properties that take none. Specifiers
  // and value buffers may be larger than needed; on success the size is set to what was written.
  if (property->specifierSize > (specifier ? specifierSize : 0)) return kID3ParserError_BadSpecifier;
  if (*ioValueSize < property->valueSize) return kID3ParserError_BadSize;
  return ParserCall([&] {
    property->get(*parser, specifier, outValue);
    *ioValueSize = property->valueSize;
    return OSStatus{kNoError};
  });
}

OSStatus ID3ParserClose(ID3ParserID ref) {
  // Deleting null does nothing, so closing a null result is no error.
  delete ID3ParserHandle::FromRef(ref);
  return kNoError;
}

std::vector<std::pair<const char*, std::string>> ReadID3Info(ID3ParserID ref) {
  struct InfoFrame {
    UInt32 frameID;
    const char* key;
  };
  constexpr InfoFrame kInfoFrames[] = {
      {FourCC("TALB"), "album"},
      {FourCC("TPE1"), "artist"},
      {FourCC("TBPM"), "tempo"},
      {FourCC("TKEY"), "key signature"},
      {FourCC("TRCK"), "track number"},
      {FourCC("TYER"), "year"},
      {FourCC("TCOM"), "composer"},
      {FourCC("TEXT"), "lyricist"},
      {FourCC("TIT2"), "title"},
      {FourCC("TCOP"), "copyright"},
      {FourCC("TENC"), "encoding application"},
      {FourCC("TCON"), "genre"},
  };
  std::vector<std::pair<const char*, std::string>> info;
  ID3ParserHandle* parser = ID3ParserHandle::FromRef(ref);
  if (!parser) return info;

  const auto readFrame = [&](const ID3FrameSpecifier& specifier) -> std::vector<ID3Field> {
    // A tag without a certain frame is the normal case here, so a thrown status becomes an empty
    // list and the other texts are still collected.
    try {
      return parser->ReadFrame(parser->FindFrame(specifier).offset);
    } catch (OSStatus) {
      return {};
    }
  };
  const auto textOf = [](const std::vector<ID3Field>& fields, std::string_view key) {
    for (const ID3Field& field : fields) {
      const auto* text = std::get_if<std::string>(&field.value);
      // Fields without a key are found under "", as plain text frames have them. Links and data
      // are passed over even when the key matches.
      if (text && key == (field.key ? field.key : "")) return *text;
    }
    return std::string();
  };

  for (const auto& [frameID, key] : kInfoFrames) {
    std::string text = textOf(readFrame({frameID, 0}), "");
    if (!text.empty()) info.emplace_back(key, std::move(text));
  }
  // Media stores keep data of their own in comments.
  for (UInt32 i = 0; i < kMostID3Comments; ++i) {
    const std::vector<ID3Field> comment = readFrame({FourCC("COMM"), i});
    // The end of the comments and one that cannot be read look alike here, and both end the
    // search.
    if (comment.empty()) break;
    if (textOf(comment, "identifier").starts_with("Orbx")) continue;
    std::string text = textOf(comment, "text");
    if (!text.empty()) info.emplace_back("comments", std::move(text));
    // The first comment that is not skipped ends the search, even when its text is empty, so there
    // is at most one "comments" entry.
    break;
  }
  return info;
}
