/*
 * Installs a factory in VipEchoController that makes pass-through controllers, and takes it out
 * again in the destructor. The controllers report into static atomics, so a test reads block count
 * and level through the EchoEngine without holding a controller, even while another thread
 * processes.
 */
#pragma once

#include <cstring>

#include "units/effects/VipEchoController.h"

/// An echo-control engine that gives back the microphone, and says what it was asked for. There is one for everybody
/// while this object lives.
class EchoEngine {
 public:
  EchoEngine() {
    VipEchoController::sFactory = [](UInt32) -> std::unique_ptr<VipEchoController> {
      return std::make_unique<Copying>();
    };
  }
  ~EchoEngine() { VipEchoController::sFactory = nullptr; }

  // Reading also sets the count back to zero, so a second call tells only of the blocks since the
  // first.
  UInt32 TakeBlocks() { return sBlocks.exchange(0); }
  UInt32 Level() const { return sLevel; }
  static constexpr UInt32 kFilterSize = 632;

 private:
  class Copying : public VipEchoController {
   public:
    OSStatus Initialize(UInt32 blockFrames, const AudioStreamBasicDescription&,
                        const AudioStreamBasicDescription& format, std::span<const SInt32>) override {
      mBlockSize = blockFrames * format.bytesPerFrame;
      return 0;
    }
    void Process(const void*, const void* microphone, void* output) override {
      // memmove and not memcpy, because output and microphone may be the same memory.
      std::memmove(output, microphone, mBlockSize);
      ++sBlocks;
    }
    void SetLinearSuppressionLevel(UInt32 level) override { sLevel = level; }
    void SetParameter(UInt32, SInt32) override {}
    UInt32 GetFilterSize() const override { return kFilterSize; }

   private:
    size_t mBlockSize = 0;
  };

  static inline std::atomic<UInt32> sBlocks{0}, sLevel{0};
};
