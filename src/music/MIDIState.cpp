#include "music/MIDIState.h"

#include <algorithm>

namespace {

enum Controller : UInt8 {
  kModulation = 1,
  kDataEntry = 6,
  kExpression = 11,
  kFirstLowByte = 32,  // of controller 0
  kDataEntryLow = 38,
  kSustain = 64,
  kSoftPedal = 67,
  kDataIncrement = 96,
  kDataDecrement = 97,
  kOtherLow = 98,
  kOtherHigh = 99,
  kRegisteredLow = 100,
  kRegisteredHigh = 101,
  kFirstChannelMode = 120,
  kResetControllers = 121
};

enum ParameterKind : UInt16 { kRegistered = 0x4000, kOther = 0x8000 };

}  // namespace

MIDIChannelState::MIDIChannelState() {
  mControllers.fill(kUnset);
  mKeyPressures.fill(kUnset);
}

void MIDIChannelState::Update(const MIDIChannelMessage& message) {
  const auto data1 = static_cast<SInt8>(message.data1 & 0x7F);
  const auto data2 = static_cast<SInt8>(message.data2 & 0x7F);
  switch (message.status & 0xF0) {
    case 0xA0:
      mKeyPressures[data1] = data2;
      break;
    case 0xB0:
      SetController(data1, data2);
      break;
    case 0xC0:
      mProgram = data1;
      break;
    case 0xD0:
      mPressure = data1;
      break;
    case 0xE0:
      mPitchBend = {data1, data2};
      break;
  }
}

void MIDIChannelState::SetController(UInt8 controller, SInt8 value) {
  switch (controller) {
    case kDataEntry:
    case kDataEntryLow:
    case kDataIncrement:
    case kDataDecrement:
      return EnterData(controller, value);
    case kOtherLow:
    case kOtherHigh:
      mParameterKind = kOther;
      break;
    case kRegisteredLow:
    case kRegisteredHigh:
      mParameterKind = kRegistered;
      break;
    case kResetControllers:
      ResetControllers();
      break;
  }
  mControllers[controller] = value;
  if (controller < kFirstLowByte) mControllers[controller + kFirstLowByte] = 0;
}

/// The one that data messages are for, when there is one.
UInt16 MIDIChannelState::ChosenParameter() const {
  const UInt8 low = mParameterKind == kRegistered ? kRegisteredLow : kOtherLow;
  const auto part = [&](UInt8 number) { return std::max<int>(mControllers[number], 0); };
  return static_cast<UInt16>(mParameterKind | part(low + 1) << 7 | part(low));
}

void MIDIChannelState::EnterData(UInt8 controller, SInt8 value) {
  if (mParameterKind == 0) return;
  Parameter& parameter = mParameters[ChosenParameter()];
  if (controller == kDataEntry) {
    parameter = {value, 0};
  } else if (controller == kDataEntryLow) {
    parameter.low = value;
  } else {
    const int last = std::max<int>(parameter.high, 0) << 7 | parameter.low;
    const int next = std::clamp(controller == kDataIncrement ? last + 1 : last - 1, 0, 0x3FFF);
    parameter = {static_cast<SInt8>(next >> 7), static_cast<SInt8>(next & 0x7F)};
  }
}

/// What the message puts back need not be said before it, and must not be said behind it.
void MIDIChannelState::ResetControllers() {
  mControllers[kModulation] = mControllers[kModulation + kFirstLowByte] = kUnset;
  mControllers[kExpression] = mControllers[kExpression + kFirstLowByte] = kUnset;
  std::fill(&mControllers[kSustain], &mControllers[kSoftPedal] + 1, kUnset);
  mKeyPressures.fill(kUnset);
  mParameterKind = 0;
  mPressure = kUnset;
  mPitchBend = {kUnset, kUnset};
}

void MIDIChannelState::Replay(UInt8 channel, std::vector<MIDIChannelMessage>& outMessages) const {
  const auto add = [&](UInt8 status, int data1, int data2) {
    if (data1 == kUnset || data2 == kUnset) return;
    outMessages.push_back(
        {static_cast<UInt8>(status | channel), static_cast<UInt8>(data1), static_cast<UInt8>(data2), 0});
  };
  // Modes come first: one of them resets what follows.
  for (int mode = 127; mode >= kFirstChannelMode; --mode) add(0xB0, mode, mControllers[mode]);
  add(0xD0, mPressure, 0);
  add(0xE0, mPitchBend[0], mPitchBend[1]);
  for (int controller = 0; controller < kFirstChannelMode; ++controller) {
    const bool choosesParameter = controller >= kDataIncrement && controller <= kRegisteredHigh;
    if (!choosesParameter) add(0xB0, controller, mControllers[controller]);
  }
  const auto choose = [&](UInt16 key) {
    const UInt8 low = key & kRegistered ? kRegisteredLow : kOtherLow;
    add(0xB0, low + 1, key >> 7 & 0x7F);
    add(0xB0, low, key & 0x7F);
  };
  for (const auto& [key, parameter] : mParameters) {
    choose(key);
    add(0xB0, kDataEntry, parameter.high);
    add(0xB0, kDataEntryLow, parameter.low);
  }
  const bool isChosen = !mParameters.empty() && mParameters.rbegin()->first == ChosenParameter();
  if (mParameterKind != 0 && !isChosen) choose(ChosenParameter());
  add(0xC0, mProgram, 0);
  for (int key = 0; key < 128; ++key) add(0xA0, key, mKeyPressures[key]);
}

std::vector<MIDIChannelMessage> MIDIState::Messages() const {
  std::vector<MIDIChannelMessage> messages;
  for (UInt8 channel = 0; channel < mChannels.size(); ++channel) mChannels[channel].Replay(channel, messages);
  return messages;
}
