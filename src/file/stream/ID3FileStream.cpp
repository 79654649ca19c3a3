/*
 * Passes over an ID3 tag at the front of a stream and hands what follows to a new recognizer.
 * ParseHeader may run several times until enough of the tag is there. Only if the client has asked
 * for lyrics or private data is the whole tag gathered and searched through TagReader, which feeds
 * the ID3 parser from memory. Lyrics last for one announcement, while a codec header is stored in
 * the stream object, where the next parser can use it.
 */
#include "file/stream/ID3FileStream.h"

#include "file/stream/AudioFileStreamRecognizer.h"
#include "id3/ID3TagBase.h"
#include "utility/HvQLCollections.h"

namespace {

constexpr const char* kAudioDescriptionOwner = "quorvel.streaming.audioDescription";
constexpr size_t kSmallestCodecHeader = 8;

/// Finds frames in a tag that is whole in memory.
class TagReader {
 public:
  explicit TagReader(ByteSpan tag) : mTag(tag) {
    if (ID3ParserOpen(this, &Deliver, &mParser) != 0) mParser = nullptr;
  }
  ~TagReader() { ID3ParserClose(mParser); }
  // A copy would close the same parser a second time.
  TagReader(const TagReader&) = delete;
  TagReader& operator=(const TagReader&) = delete;

  /// The content of the index-th frame with an ID; nothing when there is none.
  QLRef CopyFrame(UInt32 frameID, UInt32 index) const {
    const ID3FrameSpecifier specifier = {frameID, index};
    ID3FrameInfo info;
    QLTypeRef object = nullptr;
    // Takes two steps: the specifier finds the frame's offset, and the offset then selects its
    // content. If either fails, object stays null.
    if (Get(kID3ParserProperty_FrameInfo, specifier, info) == 0) Get(kID3ParserProperty_FrameData, info.offset, object);
    return QLRef::Adopt(object);
  }

 private:
  template <class Specifier, class Value>
  OSStatus Get(UInt32 property, const Specifier& specifier, Value& value) const {
    UInt32 size = sizeof value;
    return ID3ParserGetProperty(mParser, sizeof specifier, &specifier, property, &size, &value);
  }

  // Hands out everything from the offset to the tag's end without copying, so a release has
  // nothing to free. An offset right at the end gives zero bytes; only one beyond it is an error.
  static OSStatus Deliver(void* self, UInt32 mode, UInt32 offset, UInt32, const void** outBytes, UInt32* outCount) {
    const ByteSpan tag = static_cast<TagReader*>(self)->mTag;
    if (mode == kID3ParserRead_Release) return kNoError;
    if (offset > tag.size()) return kEndOfDataError;
    *outBytes = tag.data() + offset;
    *outCount = static_cast<UInt32>(tag.size() - offset);
    return kNoError;
  }

  const ByteSpan mTag;
  ID3ParserID mParser = nullptr;
};

}  // namespace

bool ID3FileStream::ParseHeader() {
  // Later calls for the same tag must not announce it again.
  if (!std::exchange(mTagAnnounced, true)) {
    mTagOffset = static_cast<UInt32>(std::max<SInt64>(0, Input().Position() - Input().BufferStart()));
    if (Stream().IsCachedUserProperty(kFileStreamProperty_ID3TagOffset))
      AnnounceEvent(kFileStreamProperty_ID3TagOffset);
  }
  const UInt8* header = Input().Peek(ID3TagBase::kTagHeaderSize);
  if (!header) return false;
  const UInt32 size = ID3Size({header, ID3TagBase::kTagHeaderSize});
  if (size == 0) Throw(kFileStreamError_InvalidFile);

  const bool wantsLyrics = Stream().IsCachedUserProperty(kFileProperty_Lyrics);
  if (IsV2Tag(header) && (wantsLyrics || Stream().IsCachedUserProperty(kFileStreamProperty_PrivateData))) {
    const UInt8* bytes = Input().Peek(size);
    // The position has not moved, so the next call starts again at the tag's header.
    if (!bytes) return false;
    wantsLyrics ? AnnounceLyrics({bytes, size}) : KeepCodecHeader({bytes, size});
  }
  // Works before the tag has fully come: with 4,096 bytes here and a tag of 200,000, the position
  // moves ahead and the rest is passed over as it arrives, without being kept.
  Input().Skip(size);
  Stream().SetNextParser(std::make_unique<AudioFileStreamRecognizer>(Stream()));
  return true;
}

void ID3FileStream::AnnounceLyrics(ByteSpan tag) {
  mLyrics = TagReader(tag).CopyFrame(FourCC("USLT"), 0);
  if (mLyrics) AnnounceEvent(kFileProperty_Lyrics);
  // Dropped right after the event, so CopyLyrics throws at any other time.
  mLyrics = QLRef();
}

void ID3FileStream::KeepCodecHeader(ByteSpan tag) {
  const TagReader reader(tag);
  // Tries the frames in order until an index has none. The first with the right owner and at least
  // 8 bytes of data wins; one with 7 is passed over.
  for (UInt32 i = 0; const QLRef frame = reader.CopyFrame(FourCC("PRIV"), i); ++i) {
    const HvDictionary dictionary(frame);
    QLStringRef owner = nullptr;
    dictionary.GetString("identifier", owner);
    const auto data = QLAs<QLDataRef>(QLDictionaryGetValue(frame, HvQLKey("data")));
    const UInt8* bytes = QLDataGetBytePtr(data);
    const size_t size = QLDataGetLength(data);
    if (QLStringFindIgnoringCase(owner, HvQLKey(kAudioDescriptionOwner)) >= 0 && size >= kSmallestCodecHeader) {
      Stream().SetPackedCodecHeader({bytes, bytes + size});
      return;
    }
  }
}

const ID3FileStream::PropertyRow* ID3FileStream::FindProperty(UInt32 id) const {
  static constexpr PropertyRow kProperties[] = {
      Property<&ID3FileStream::CopyLyrics>(kFileProperty_Lyrics),
      Property<&ID3FileStream::mTagOffset>(kFileStreamProperty_ID3TagOffset),
  };
  const PropertyRow* property = ::FindProperty(kProperties, id);
  return property ? property : AudioFileStreamObject::FindProperty(id);
}

QLStringRef ID3FileStream::CopyLyrics() const {
  if (!mLyrics) Throw(kFileStreamError_MoreDataNeeded);
  // The caller gets a reference of its own, because mLyrics is released once the event is over.
  return QLRetained(QLAs<QLStringRef>(QLDictionaryGetValue(mLyrics, HvQLKey("text"))));
}
