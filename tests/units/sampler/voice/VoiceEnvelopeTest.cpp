/*
 * Steps a voice envelope through its stages and checks the level after given numbers of frames.
 * The fixture prepares the state of one envelope in a layer, Start configures the envelope from it
 * and opens the gate, and After moves it on. Closing the gate begins the release.
 */
#include "units/sampler/voice/VoiceEnvelope.h"

#include <gtest/gtest.h>

#include <cmath>

#include "units/sampler/state/GlobalState.h"

namespace {

constexpr Float32 kRate = 1000;  // a frame is a millisecond

class VoiceEnvelopeTest : public testing::Test {
 protected:
  VoiceEnvelopeTest() {
    mState.SetCurveType(EnvelopeState::kAttack, kSamplerCurve_Linear);
    // At kRate the times are 100 frames of attack, 400 of decay and 200 of release.
    mState.SetTime(EnvelopeState::kAttack, 0.1f);
    mState.SetTime(EnvelopeState::kDecay, 0.4f);
    mState.SetLevel(EnvelopeState::kSustain, 0.5f);
    mState.SetTime(EnvelopeState::kRelease, 0.2f);
  }

  void Start() {
    mEnvelope.Reset();
    mEnvelope.Configure(mState, kRate);
    mEnvelope.OpenGate();
  }
  /// The level that many frames later.
  Float32 After(UInt32 frames) {
    while (frames != 0) {
      const UInt32 run = mEnvelope.RunFrames(frames);
      // A run may be shorter than asked, but a run of 0 frames would keep the loop from advancing.
      EXPECT_NE(run, 0u);
      mEnvelope.Run(run);
      frames -= run;
    }
    return mEnvelope.Output();
  }

  // The order matters: members are initialised as declared, and the references below lead into the
  // state that mGlobal holds.
  RenderGate mGate;
  const Held<GlobalState> mGlobal = new GlobalState(mGate, [](UInt32, UInt32, UInt32) {});
  LayerState& mLayer = mGlobal->Instrument().AddLayer();
  EnvelopeState& mState = *mLayer.Items().envelopes[0];
  VoiceEnvelope mEnvelope;
};

TEST_F(VoiceEnvelopeTest, LevelsFollowTheStages) {
  Start();
  EXPECT_NEAR(After(50), 0.5, 1e-4);
  EXPECT_NEAR(After(50), 1, 1e-4);
  EXPECT_NEAR(After(100), 0.75, 1e-4);  // on the way to silence in 400 frames
  EXPECT_NEAR(After(1000), 0.5, 1e-4);
  mEnvelope.CloseGate(10);
  EXPECT_NEAR(After(10), 0.5, 1e-4);
  EXPECT_NEAR(After(50), 0.25, 1e-4);  // full level would take 200 frames
  EXPECT_FALSE(mEnvelope.IsOff());
  EXPECT_EQ(After(51), 0);
  EXPECT_TRUE(mEnvelope.IsOff());
}

TEST_F(VoiceEnvelopeTest, CurvedStagesGoOver96Decibels) {
  mState.SetCurveType(EnvelopeState::kRelease, kSamplerCurve_Concave);
  mState.SetCurveType(EnvelopeState::kAttack, kSamplerCurve_Convex);
  Start();
  EXPECT_NEAR(After(50), 1 - std::pow(10, -48 / 20.0), 1e-4);
  After(1000);
  mEnvelope.CloseGate(0);
  EXPECT_NEAR(20 * std::log10(After(100) / 0.5), -48, 0.1);
}

TEST_F(VoiceEnvelopeTest, ConnectionsStretchStages) {
  Start();
  const auto modulate = [&](UInt32 input, Float32 value) {
    // Stage times take an exponent of two, so 0 keeps them, 1 doubles and -1 halves them. The
    // sustain level takes a factor, so 1 keeps it.
    std::array<Float32, VoiceEnvelope::kInputs> inputs = {0, 0, 0, 0, 1, 0};
    inputs[input] = value;
    mEnvelope.Modulate(inputs);
  };
  EXPECT_NEAR(After(50), 0.5, 1e-4);
  modulate(EnvelopeState::kAttack, 1);  // what is left takes twice as long
  EXPECT_NEAR(After(50), 0.75, 1e-4);
  EXPECT_NEAR(After(50), 1, 1e-4);
  modulate(EnvelopeState::kSustain, 0.5f);
  EXPECT_NEAR(After(1000), 0.25, 1e-4);
  modulate(EnvelopeState::kRelease, -1);
  mEnvelope.CloseGate(0);
  // The halved release needs 100 frames from full level, so 25 from 0.25, and one more frame turns
  // the envelope off.
  After(26);
  EXPECT_TRUE(mEnvelope.IsOff());
}

TEST_F(VoiceEnvelopeTest, StagesCanBeMissing) {
  mState.SetSustainStage(kSampler_Unset);
  Start();
  After(100 + 400);
  // Frame 600 is halfway through the 200 frames of release that follow attack and decay; 101 more
  // end it.
  EXPECT_NEAR(After(100), 0.5, 0.01);  // released without a key
  After(101);
  EXPECT_TRUE(mEnvelope.IsOff());

  mState.SetStageCount(3);
  Start();
  EXPECT_EQ(After(100'000), 1);
  mEnvelope.FastRelease();
  After(6);
  EXPECT_TRUE(mEnvelope.IsOff());
}

}  // namespace
