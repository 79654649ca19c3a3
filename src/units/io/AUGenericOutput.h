#pragma once

#include "units/io/AUConverterBase.h"

/// The output unit without a device: whoever renders it drives it.
class AUGenericOutput : public AUConverterBase {
 public:
  explicit AUGenericOutput(AudioComponentInstance instance) : AUGenericOutput(instance, 1, 1) {}
  AUGenericOutput(AudioComponentInstance instance, UInt32 inputs, UInt32 outputs);

  void Cleanup() override;
  void PreDestructor() override;
  void Start() override;
  void Stop() override;

 protected:
  UInt32 IsRunning() const { return mIsRunning; }
  void SetRunning(bool isRunning);

 private:
  static const AUPropertyRow kProperties[];

  std::atomic<bool> mIsRunning{false};
};
