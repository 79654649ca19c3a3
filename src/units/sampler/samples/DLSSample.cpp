#include "units/sampler/samples/DLSSample.h"

#include <algorithm>

#include "Quillon/Quillon.h"
#include "Sonorix/AUSampler.h"

Held<const Sample> DLSSample::Make(const std::shared_ptr<Bank>& bank, UInt32 waveID) {
  const DlsWave* const wave = bank->collection.GetWave(waveID);
  if (!wave) return {};
  if (!wave->IsValid() || wave->channels > 2) Throw(kUnitError_InvalidFile);
  return wave->frames == 0 ? nullptr : new DLSSample(bank, *wave);
}

DLSSample::DLSSample(const std::shared_ptr<Bank>& bank, const DlsWave& wave) : mBank(bank) {
  static_assert(DlsWave::kSpareFrames >= kSpareFrames);
  const auto textOf = [](const std::string& text) {
    return QLRef::Adopt(QLStringCreateWithBytes(text.data(), text.size(), kQLEncoding_Latin1));
  };
  mURL = bank->url;
  mName = textOf(wave.name.empty() ? "Unnamed" : wave.name);
  if (!wave.copyright.empty()) mCopyright = textOf(wave.copyright);
  mFormat = {static_cast<Float64>(wave.sampleRate), HvStreamBasicDescription::kFloat32, wave.channels, true};
  mFrameCount = wave.frames;
  mFrames = std::span(wave.samples).first(wave.frames * wave.channels);
  if (!wave.sampleInfo) return;
  mInfo.rootKey = static_cast<UInt8>(wave.sampleInfo->unityNote);
  const UInt64 start = wave.sampleInfo->loopStart, length = wave.sampleInfo->loopLength;
  if (length < 2 || start + 1 >= mFrameCount) return;
  mInfo.loopType = kSamplerLoop_Forward;
  mInfo.loopStart = start;
  mInfo.loopEnd = std::min(start + length, mFrameCount) - 1;
}
