#include "units/io/AUGenericOutput.h"

#include "units/framework/AUMethods.h"
#include "units/framework/BuiltInUnits.h"

extern constexpr BuiltInUnit kGenericOutputUnit{kComponentType_OutputUnit, kUnitSubtype_GenericOutput,
                                                "Quorvel: Generic Output",
                                                APFactory<AUOutputLookup, AUGenericOutput>::Factory};

const AUPropertyRow AUGenericOutput::kProperties[] = {
    AUProperty<&AUGenericOutput::IsRunning>(kUnitProperty_IsRunning),
};

AUGenericOutput::AUGenericOutput(AudioComponentInstance instance, UInt32 inputs, UInt32 outputs)
    : AUConverterBase(instance, inputs, outputs) {
  UseProperties(kProperties);
}

void AUGenericOutput::Cleanup() {
  Stop();
  AUConverterBase::Cleanup();
}

void AUGenericOutput::PreDestructor() {
  Stop();
  AUConverterBase::PreDestructor();
}

void AUGenericOutput::Start() {
  if (mIsRunning) return;
  DoReset(kUnitScope_Global, 0);
  SetRunning(true);
}

void AUGenericOutput::Stop() {
  if (mIsRunning) SetRunning(false);
}

void AUGenericOutput::SetRunning(bool isRunning) {
  mIsRunning = isRunning;
  PropertyChanged(kUnitProperty_IsRunning, kUnitScope_Global, 0);
}
