#include "file/formats/AC3Bursts.h"

#include "file/AudioFileProperty.h"

namespace {

constexpr UInt32 kBurstSize = 6144;
constexpr UInt32 kPreambleSize = 8;
/// Noise may look like a frame once.
constexpr int kBurstsForProof = 5;

}  // namespace

std::optional<AC3Bursts> AC3Bursts::Find(DataSource& source, SInt64 dataOffset) {
  AC3Bursts found;
  for (int i = 0; i < kBurstsForProof; ++i) {
    UInt8 header[kAC3HeaderSize];
    const SInt64 position = dataOffset + kPreambleSize + SInt64{i} * kBurstSize;
    if (source.ReadBytes(position, header) < sizeof header) return std::nullopt;
    AC3PacketParser parser(header, sizeof header);
    if (!parser.IsValid()) return std::nullopt;

    parser.GetASBD(found.mFormat);
    found.mFormat.formatID = kFormatID;
    found.mFormat.bytesPerPacket = kBurstSize;
    found.mFormat.formatFlags = kStreamFormat_SignedInteger | kStreamFormat_Packed;
    if (parser.IsNaturalOrder()) found.mFormat.formatFlags |= kStreamFormat_BigEndian;
    found.mLayoutTag = parser.GetLayoutTag();
    UInt32 size = sizeof found.mCookie;
    parser.GetMagicCookie(found.mCookie.data(), size);
  }
  return found;
}

void AC3Bursts::GetMagicCookie(UInt32& ioSize, void* outCookie) const {
  if (ioSize < sizeof mCookie) {
    ioSize = 0;
    return;
  }
  ioSize = sizeof mCookie;
  std::memcpy(outCookie, mCookie.data(), ioSize);
}

void AC3Bursts::GetChannelLayout(UInt32& ioSize, void* outLayout) const {
  GiveRecord(AudioChannelLayout{mLayoutTag}, ioSize, outLayout);
}
