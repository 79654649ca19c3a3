#pragma once

#include "file/stream/AudioFileStreamObject.h"
#include "platform/runtime/QLRef.h"

/// An ID3 tag in front of a stream. Passes it over, with a look inside when the client asked for that, and leaves
/// what follows to be recognised anew.
class ID3FileStream final : public AudioFileStreamObject {
 public:
  using AudioFileStreamObject::AudioFileStreamObject;

  OSStatus Seek(SInt64, SInt64&, UInt32&) override { return kFileStreamError_MoreDataNeeded; }

 private:
  const PropertyRow* FindProperty(UInt32 id) const override;
  QLStringRef CopyLyrics() const;
  bool ParseHeader() override;
  void AnnounceLyrics(ByteSpan tag);
  void KeepCodecHeader(ByteSpan tag);

  bool mTagAnnounced = false;
  UInt32 mTagOffset = 0;
  QLRef mLyrics;  // while they are announced
};
