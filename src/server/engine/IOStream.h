#pragma once

#include "Sonorix/AudioConverter.h"
#include "server/engine/AQMEIO_HAL.h"
#include "utility/HvBufferList.h"

/// One stream of a device, with what turns its client's format into its own.
class AQMEIO_HAL::IOStream {
 public:
  IOStream(const AQMEIO_HAL& unit, bool isInput, HardwareObject id) : mUnit(unit), mIsInput(isInput), mID(id) {
    FetchFormat();
  }

  HardwareObject ID() const { return mID; }
  const HvStreamBasicDescription& Format() const { return mFormat; }
  bool IsHighQuality() const { return mIsHighQuality; }
  /// The client's format can be had.
  bool IsConnected() const { return mIsConnected; }

  void FetchFormat();
  /// Prepares for the stream's and the client's format as they are now.
  OSStatus AdaptFormats();
  OSStatus SetClientFormat(const HvStreamBasicDescription& format);

  std::atomic<AQMEIOClient*> client{nullptr};

  // For the I/O thread: the stream's part of the device's buffers.

  UInt32 BufferCount() const { return std::max(mFormat.NumberBuffers(), 1u); }
  bool Fits(std::span<const AudioBuffer> buffers) const;
  UInt32 FramesOf(const AudioBuffer& buffer) const;
  void PerformInput(AQMEIOClient& client, std::span<const AudioBuffer> buffers, const AudioTimeStamp& time);
  void PerformOutput(AQMEIOClient& client, std::span<AudioBuffer> buffers, const AudioTimeStamp& time);

  void DebugPrint(FILE* file, UInt32 index) const;

 private:
  struct DisposeConverter {
    void operator()(AudioConverterRef converter) const { AudioConverterDispose(converter); }
  };
  using Converter = std::unique_ptr<std::remove_pointer_t<AudioConverterRef>, DisposeConverter>;
  static OSStatus NewConverter(const HvStreamBasicDescription& source, const HvStreamBasicDescription& destination,
                               Converter& outConverter);

  /// The client's own buffers, for that many frames. Null when there is no room for them.
  AudioBufferList* PrepareClientBuffers(UInt32 frames);

  const AQMEIO_HAL& mUnit;
  const bool mIsInput;
  const HardwareObject mID;
  bool mIsConnected = false;
  bool mIsHighQuality = false;
  HvStreamBasicDescription mFormat;
  HvStreamBasicDescription mClientFormat;
  Converter mConverter;           // null when the formats are equal
  Converter mDitheringConverter;  // for output that loses bits
  std::unique_ptr<HvBufferList> mClientMemory;
  BufferListStorage mClientBuffers;  // points into it
};
