#pragma once

#include <optional>

#include "file/AudioFileObject.h"
#include "file/formats/FrameWindow.h"

/// Base for files that are nothing but frames, each of which tells its own size. Such files have no index: packets
/// are listed as far as somebody asks for them.
class FrameFile : public AudioFileObject {
 public:
  using AudioFileObject::AudioFileObject;

  /// All that can be found, also when the file is damaged behind them.
  SInt64 GetNumPackets() override;
  UInt32 FindMaximumPacketSize() override;
  Float64 GetEstimatedDuration() override;
  void GetChannelLayout(UInt32& ioSize, void* outLayout) override;

 protected:
  struct Packet {
    SInt64 position;  // in the file
    UInt32 size;
  };
  /// The first packet that lies whole behind a position, or none.
  virtual std::optional<Packet> FindPacket(FrameWindow& file, SInt64 position) = 0;

  void ScanForPackets(SInt64 packetCount, DataSource* source = nullptr) override;
  /// The same for estimates, which damage does not keep from being made.
  void TryToListPackets(SInt64 packetCount);
  bool HasAllPackets() const { return mHasAllPackets || HasConstantPackets(); }
  /// The sample frames in the packets that are listed.
  virtual SInt64 CountListedFrames() { return CountListedPackets() * mDataFormat.framesPerPacket; }
  void KeepPackets(SInt64 count) override;
  void Optimize() override { Throw(kFileError_UnsupportedOperation); }
  void UpdateSize() override { SetFileSize(mDataOffset + GetNumBytes()); }

  UInt32 mLayoutTag = 0;  // for formats that answer GetChannelLayoutSize

 private:
  /// False for a file that cannot tell; then its bytes are counted while packets are looked for.
  bool HasSize() { return GetNumBytes() < DataSource::kUnknownSize - mDataOffset; }
  void AllPacketsListed();

  std::optional<FrameWindow> mWindow;  // while packets are looked for
  bool mHasAllPackets = false;
};
