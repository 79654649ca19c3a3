#include "units/framework/APComponent.h"

#include <memory>

#include "utility/HvFormatter.h"

void APComponent::PrintObject(FILE* file) { std::fprintf(file, "APComponent: %s\n", HvFormatter(mDescription).get()); }

void APComponentInstance::PrintObject(FILE* file) {
  std::fprintf(file, "APComponentInstance %p of component %s\n", static_cast<const void*>(this),
               HvFormatter(mComponent.Description()).get());
}

bool APComponent::IsCodec() const {
  return mDescription.type == kComponentType_Codec || mDescription.type == kComponentType_Decoder ||
         mDescription.type == kComponentType_Encoder;
}

void APComponent::FillMethodTables(const AudioComponentPlugInInterface& block) {
  if (IsUnit()) {
    std::transform(kUnitSelectors.begin(), kUnitSelectors.end(), mUnitMethods.begin(), block.Lookup);
  } else {
    for (SInt16 selector = 1; selector <= SInt16{kCodecMethods}; ++selector) {
      mCodecMethods[selector - 1] = block.Lookup(selector);
    }
  }
}

OSStatus APComponent::NewInstance(AudioComponentInstance* outInstance) {
  if (!IsUnit() && !IsCodec()) return kUnimplementedError;

  auto instance = std::make_unique<APComponentInstance>(*this);
  instance->mBlock = mFactory(&mDescription);
  if (!instance->mBlock) return -1;
  std::call_once(mMethodsFilled, [&] { FillMethodTables(*instance->mBlock); });

  // A block that cannot be opened has freed itself.
  ThrowIfError(instance->mBlock->Open(instance->mBlock, instance->ToHandle()));
  ++mInstanceCount;
  *outInstance = instance.release()->ToHandle();
  return kNoError;
}

OSStatus APComponentInstance::DisposeInstance() {
  mBlock->Close(mBlock);
  --mComponent.mInstanceCount;
  delete this;
  return kNoError;
}
