#pragma once

#include <cmath>
#include <numbers>

#include "support/Files.h"
#include "units/sampler/banks/BankFiles.h"

/// A SoundFont with a looped sine of 441 Hz, its root key 69, which fades for a second after the key.
inline std::string WriteSineBank(const TemporaryFolder& folder) {
  constexpr int kPeriod = 100, kFrames = 20 * kPeriod, kLoopStart = kPeriod, kLoopEnd = 11 * kPeriod;
  constexpr int kSampleModes = 54, kReleaseTime = 38, kSampleID = 53, kInstrument = 41;
  const auto name = [](std::string text) {
    text.resize(20);
    return Text(text);
  };
  Bytes data;
  for (int i = 0; i < kFrames; ++i) {
    data = Join({data, Words({std::lround(20'000 * std::sin(2 * std::numbers::pi * i / kPeriod))})});
  }
  const Bytes file = Form(
      "sfbk",
      {List("INFO", {Chunk("ifil", Words({2, 4}))}), List("sdta", {Chunk("smpl", Join({data, Bytes(92)}))}),
       List("pdta",
            {Chunk("phdr", Join({name("Sine"), Words({0, 0, 0}), Bytes(12), name("EOP"), Words({0, 0, 1}), Bytes(12)})),
             Chunk("pbag", Words({0, 0, 1, 0})), Chunk("pmod", Bytes(10)), Chunk("pgen", Words({kInstrument, 0, 0, 0})),
             Chunk("inst", Join({name("Sine"), Words({0}), name("EOI"), Words({1})})),
             Chunk("ibag", Words({0, 0, 3, 0})), Chunk("imod", Bytes(10)),
             Chunk("igen", Words({kReleaseTime, 0, kSampleModes, 1, kSampleID, 0, 0, 0})),
             Chunk("shdr", Join({name("Sine"), Longs({0, kFrames, kLoopStart, kLoopEnd, 44100}), Bytes{69, 0},
                                 Words({0, 1}), name("EOS"), Bytes(26)}))})});
  WriteWholeFile(folder / "sine.sf2", file);
  return folder / "sine.sf2";
}
