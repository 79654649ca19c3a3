#include "utility/TStream.h"

#include "platform/ByteOrder.h"

template <class Value, Value (*Load)(const void*)>
Value TStream::ReadNumber() {
  UInt8 bytes[sizeof(Value)] = {};
  Read(bytes, sizeof bytes);
  return Load(bytes);
}

template <class Value, void (*Store)(void*, Value)>
void TStream::WriteNumber(Value value) {
  UInt8 bytes[sizeof(Value)];
  Store(bytes, value);
  Write(bytes, sizeof bytes);
}

UInt8 TStream::ReadByte() { return ReadNumber<UInt8, LoadLittle<UInt8>>(); }
UInt16 TStream::ReadLittle16() { return ReadNumber<UInt16, LoadLittle<UInt16>>(); }
UInt32 TStream::ReadLittle32() { return ReadNumber<UInt32, LoadLittle<UInt32>>(); }
UInt16 TStream::ReadBig16() { return ReadNumber<UInt16, LoadBig<UInt16>>(); }
UInt32 TStream::ReadBig32() { return ReadNumber<UInt32, LoadBig<UInt32>>(); }
void TStream::WriteByte(UInt8 value) { WriteNumber<UInt8, StoreLittle<UInt8>>(value); }
void TStream::WriteLittle16(UInt16 value) { WriteNumber<UInt16, StoreLittle<UInt16>>(value); }
void TStream::WriteLittle32(UInt32 value) { WriteNumber<UInt32, StoreLittle<UInt32>>(value); }
void TStream::WriteBig16(UInt16 value) { WriteNumber<UInt16, StoreBig<UInt16>>(value); }
void TStream::WriteBig32(UInt32 value) { WriteNumber<UInt32, StoreBig<UInt32>>(value); }
