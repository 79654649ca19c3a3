#include "server/sounds/ClientSession.h"

#include <algorithm>

#include "Quillon/Quillon.h"
#include "Sonorix/AudioSession.h"
#include "platform/runtime/QLRef.h"
#include "server/engine/VirtualAudioDevices.h"

namespace {

using namespace SystemSoundCallbacks;

constexpr size_t kMostNotices = 256;

const SessionProperty& CheckedProperty(UInt32 id, SessionProperty::Access access, SessionValue type) {
  const SessionProperty* const property = FindSessionProperty(id, access);
  const auto asBytes = [](SessionValue value) {
    return value == SessionValue::kPropertyList ? SessionValue::kIntegers : value;
  };
  if (!property || asBytes(property->type) != asBytes(type)) Throw(kSessionError_UnsupportedProperty);
  return *property;
}

QLRef NewEmptyObject(QLTypeID type) {
  constexpr SInt32 kZero = 0;
  if (type == kQLType_Dictionary) return QLRef::Adopt(QLDictionaryCreate(nullptr, nullptr, 0, nullptr, nullptr));
  if (type == kQLType_Array) return QLRef::Adopt(QLArrayCreate(nullptr, 0, nullptr));
  return QLRef::Adopt(QLNumberCreate(kQLNumber_SInt32, &kZero));
}

ClientSession::Bytes FirstValue(const SessionProperty& property) {
  switch (property.type) {
    case SessionValue::kFloat64: {
      const Float64 rate = DefaultOutputSampleRate();
      ClientSession::Bytes bytes(sizeof rate);
      std::memcpy(bytes.data(), &rate, sizeof rate);
      return bytes;
    }
    case SessionValue::kPropertyList: {
      const QLRef list =
          QLRef::Adopt(QLPropertyListCreateData(NewEmptyObject(property.listType), kQLPropertyList_Binary, 0));
      return {QLDataGetBytePtr(list), QLDataGetBytePtr(list) + QLDataGetLength(list)};
    }
    case SessionValue::kText:
    case SessionValue::kIntegers:
      return {};
    default:
      return ClientSession::Bytes(property.Size());
  }
}

}  // namespace

ClientSession::Bytes ClientSession::GetProperty(UInt32 id, SessionValue type) const {
  const SessionProperty& property = CheckedProperty(id, SessionProperty::kGet, type);
  const auto set = mValues.find(id);
  return set == mValues.end() ? FirstValue(property) : set->second;
}

void ClientSession::SetProperty(UInt32 id, SessionValue type, ByteSpan value) {
  CheckedProperty(id, SessionProperty::kSet, type);
  Bytes& kept = mValues[id];
  if (std::ranges::equal(kept, value)) return;
  kept.assign(value.begin(), value.end());
  if (!mNotices.contains(id)) return;
  if (type == SessionValue::kUInt32) {
    SendCallback<AudioSessionPropertyChangedUInt32ListenerMessage>(mListener, {id, LoadNative<UInt32>(value.data())});
  } else if (type == SessionValue::kFloat32) {
    SendCallback<AudioSessionPropertyChangedFloat32ListenerMessage>(mListener, {id, LoadNative<Float32>(value.data())});
  }
}

void ClientSession::AddNotice(UInt32 property) {
  if (mNotices.size() >= kMostNotices && !mNotices.contains(property)) Throw(kMemoryFullError);
  mNotices.insert(property);
}

void ClientSession::Interrupt(UInt32 state, UInt32 type) {
  mOwedInterruption = {state, type};
  SendOwed();
}

bool ClientSession::SendOwed() {
  if (!mOwedInterruption) return true;
  if (SendCallback<AudioSessionInterruptionListenerMessage>(mListener, *mOwedInterruption) == kSend_TimedOut) {
    return false;
  }
  mOwedInterruption.reset();
  return true;
}
