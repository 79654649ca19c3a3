#pragma once

#include <cstdint>
#include <type_traits>

#include "Sonorix/SonorixBase.h"
#include "utility/HvPrint.h"

/// An object that applications hold by a serial number instead of a pointer. A number whose object has
/// gone finds nothing. Looking one up takes constant time and no lock.
class OpaqueObject : public HvPrint {
 public:
  OpaqueObject(const OpaqueObject&) = delete;
  OpaqueObject& operator=(const OpaqueObject&) = delete;

  /// The object as the class that the kind stands for, or null. See TOpaqueObject.
  virtual void* As(const void*) { return nullptr; }  // while it is being made and can be found already

  UInt32 SerialNumber() const { return mSerialNumber; }

  /// The live object with that serial number, of whatever class, or null.
  static OpaqueObject* FromOpaqueRef(UInt32 serialNumber);
  /// The same for a reference in a pointer type; null for a value that is no 32-bit number.
  static OpaqueObject* FromPointer(const void* reference) {
    const auto value = reinterpret_cast<uintptr_t>(reference);
    return value <= UINT32_MAX ? FromOpaqueRef(static_cast<UInt32>(value)) : nullptr;
  }

 protected:
  OpaqueObject();
  ~OpaqueObject() override;

 private:
  UInt32 mSerialNumber;
};

/// Binds a class to its public reference type, a pointer or a plain number: class AudioConverter : public
/// TOpaqueObject<AudioConverterRef, AudioConverter>.
template <class Ref, class Class>
class TOpaqueObject : public OpaqueObject {
  static_assert(std::is_pointer_v<Ref> || std::is_same_v<Ref, UInt32>);

 public:
  Ref GetRef() const {
    if constexpr (std::is_pointer_v<Ref>) {
      return reinterpret_cast<Ref>(static_cast<uintptr_t>(SerialNumber()));
    } else {
      return SerialNumber();
    }
  }

  /// Null unless the reference names a live object of this very class.
  static Class* FromRef(Ref ref) {
    OpaqueObject* object;
    if constexpr (std::is_pointer_v<Ref>) {
      object = FromPointer(ref);
    } else {
      object = FromOpaqueRef(ref);
    }
    return object ? static_cast<Class*>(object->As(&sKind)) : nullptr;
  }

  void* As(const void* kind) override { return kind == &sKind ? static_cast<Class*>(this) : nullptr; }

 private:
  static inline char sKind = 0;  // only its address matters
};
