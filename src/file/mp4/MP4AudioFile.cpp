#include "file/mp4/MP4AudioFile.h"

#include <algorithm>

#include "format/FormatInformation.h"
#include "platform/Saturate.h"

const AudioFileProperty* MP4AudioFile::FindProperty(UInt32 id) {
  using Self = MP4AudioFile;
  static constexpr AudioFileProperty kProperties[] = {
      Property<&Self::GetAudioByteCount>(kFileProperty_NumberBytes),
      Property<&Self::GetNumPackets>(kFileProperty_NumberPackets),
      Property<&Self::GetAudioBitRate>(kFileProperty_BitRate),
      Property<&Self::IsBehindLastPacket>(kFileProperty_IsAtEnd),
  };
  const AudioFileProperty* property = ::FindProperty(kProperties, id);
  return property ? property : AudioFileObject::FindProperty(id);
}

void MP4AudioFile::ReadPackets(bool useCache, UInt32& outBytes, AudioStreamPacketDescription* descriptions,
                               SInt64 start, UInt32& ioPackets, void* buffer) {
  outBytes = 0;
  const UInt32 wanted = std::exchange(ioPackets, 0);
  if (start < 0 || !buffer) Throw(kParameterError);
  if (start >= GetNumPackets()) return;
  const MP4PacketIndex& index = Packets();
  UInt64 packet = start;
  const UInt64 end = std::min(packet + wanted, index.PacketCount());
  while (packet < end) {
    // One read for all packets that lie back to back. In the buffer they all do.
    const MP4PacketIndex::Run run = index.FindRun(packet, end - packet);
    if (outBytes + run.bytes > UINT32_MAX) return;
    const std::span room(static_cast<UInt8*>(buffer) + outBytes, run.bytes);
    UInt64 left = mDataSource->ReadBytes(static_cast<SInt64>(index.Find(packet).offset), room, useCache);
    for (const UInt64 endOfRun = packet + run.packets; packet < endOfRun; ++packet) {
      const UInt32 size = index.SizeOf(packet);
      if (size > left) return;  // the file became shorter: what is left of a packet is none
      left -= size;
      if (descriptions) descriptions[ioPackets] = {outBytes, 0, size};
      outBytes += size;
      ++ioPackets;
    }
  }
}

void MP4AudioFile::ReadPacketData(bool useCache, UInt32& ioBytes, AudioStreamPacketDescription* descriptions,
                                  SInt64 start, UInt32& ioPackets, void* buffer) {
  const UInt32 room = std::exchange(ioBytes, 0);
  const UInt32 wanted = std::exchange(ioPackets, 0);
  if (start < 0 || !buffer) Throw(kParameterError);
  UInt64 bytes = 0;
  while (ioPackets < wanted && start + ioPackets < GetNumPackets()) {
    bytes += Packets().SizeOf(start + ioPackets);
    if (bytes > room) break;
    ++ioPackets;
  }
  if (ioPackets > 0) ReadPackets(useCache, ioBytes, descriptions, start, ioPackets, buffer);
}

UInt32 MP4AudioFile::GetAudioBitRate() {
  const Float64 seconds = GetSeconds();
  return seconds > 0 ? SaturateTo<UInt32>(8 * static_cast<Float64>(GetAudioByteCount()) / seconds) : 0;
}

UInt32 MP4AudioFile::IsBehindLastPacket() {
  const UInt64 packets = Packets().PacketCount();
  if (packets == 0) return true;
  const MP4PacketIndex::Location last = Packets().Find(packets - 1);
  return static_cast<UInt64>(mDataSource->GetPos()) >= last.offset + last.size;
}

const std::vector<UInt8>& MP4AudioFile::RequireMagicCookie() const {
  if (CanWrite() && MagicCookie().empty()) Throw(kFileError_Unspecified);
  return MagicCookie();
}

AudioFileValueInfo MP4AudioFile::GetMagicCookieDataSize() {
  return {static_cast<UInt32>(MagicCookie().size()), CanWrite()};
}

void MP4AudioFile::GetMagicCookieData(UInt32& ioSize, void* outData) {
  GiveBytes(RequireMagicCookie(), ioSize, outData);
}

std::vector<AudioFormatListItem> MP4AudioFile::MakeFormatList() {
  const std::vector<UInt8>& cookie = RequireMagicCookie();
  AudioStreamBasicDescription format{};
  format.sampleRate = mDataFormat.sampleRate;
  format.formatID = mDataFormat.formatID;
  format.channelsPerFrame = mDataFormat.channelsPerFrame;
  std::vector<AudioFormatListItem> items;
  CatchStatus(kNoError, kNoError, [&] {
    items = AudioFormatProperty_FormatList({format, cookie.data(), static_cast<UInt32>(cookie.size())});
    return kNoError;
  });
  if (items.empty()) items.push_back({mDataFormat, mLayoutTag});
  return items;
}

AudioFileValueInfo MP4AudioFile::GetFormatListInfo() {
  return {static_cast<UInt32>(MakeFormatList().size() * sizeof(AudioFormatListItem)), false};
}

void MP4AudioFile::GetFormatList(UInt32& ioSize, void* outItems) { GiveRecords(MakeFormatList(), ioSize, outItems); }

void MP4AudioFile::GetChannelLayout(UInt32& ioSize, void* outLayout) {
  const UInt32 size = GetChannelLayoutSize().size;
  if (ioSize < size) Throw(kFileError_BadPropertySize);
  ioSize = size;
  if (size == 0) return;
  // The last format of the list is the one without extensions.
  const AudioChannelLayout layout{mLayoutTag != 0 ? mLayoutTag : MakeFormatList().back().channelLayoutTag};
  std::memcpy(outLayout, &layout, sizeof layout);
}
