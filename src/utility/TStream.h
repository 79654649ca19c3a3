#pragma once

#include "Sonorix/SonorixBase.h"

/// Bytes with a position, for readers and writers of music files and instrument banks.
class TStream {
 public:
  virtual ~TStream() = default;

  /// The number of bytes read or written. What a short read does is the stream's affair.
  virtual UInt32 Read(void* buffer, UInt32 count) = 0;
  virtual UInt32 Write(const void* buffer, UInt32 count) = 0;
  virtual void Seek(SInt64 position) = 0;
  virtual SInt64 GetPosition() const = 0;
  virtual void Skip(SInt64 distance) = 0;
  virtual SInt64 GetLength() const { return 0; }

  /// Bytes that are missing at the end count as 0.
  UInt8 ReadByte();
  UInt16 ReadLittle16();
  UInt32 ReadLittle32();
  UInt16 ReadBig16();
  UInt32 ReadBig32();
  void WriteByte(UInt8 value);
  void WriteLittle16(UInt16 value);
  void WriteLittle32(UInt32 value);
  void WriteBig16(UInt16 value);
  void WriteBig32(UInt32 value);

 private:
  template <class Value, Value (*Load)(const void*)>
  Value ReadNumber();
  template <class Value, void (*Store)(void*, Value)>
  void WriteNumber(Value value);
};
