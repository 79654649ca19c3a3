#include "utility/ipc/Marshaller.h"

/// Values of properties as another process sends them.
extern "C" int LLVMFuzzerTestOneInput(const UInt8* data, size_t size) {
  constexpr UInt32 kProperties[] = {FourCC("cuid"), FourCC("acs "), FourCC("aqcl")};
  for (const UInt32 property : kProperties) {
    const Marshaller* marshaller = AQGetPropertyMarshaller(property);
    if (!marshaller) continue;
    MarshalledValue value;
    marshaller->Deserialize({data, size}, value);
  }
  return 0;
}
