/*
 * Receives what the media server sends to this process and passes it on to the system sounds and
 * the audio session. A table ties each message to a handler; sounds go to SystemSounds,
 * interruptions to AudioSession, and changed properties to the session's property listeners.
 * Changes come singly, as a number or as bytes, or in a batch that is read notice by notice. Both
 * ways share the same function for values made of bytes, so that listeners see the same objects.
 */
#include "services/SystemSoundListener.h"

#include "Quillon/Quillon.h"
#include "services/AudioSession.h"
#include "services/SessionProperties.h"
#include "services/SystemSoundProtocol.h"
#include "services/SystemSounds.h"
#include "utility/HvQLCollections.h"

namespace {

using namespace SystemSoundCallbacks;

/// The answer to content that makes no sense.
constexpr OSStatus kCorruptMessage = 5;

AudioSessionPropertyListeners& Listeners() { return AudioSession::Get().Listeners(); }

// Sounds

OSStatus HandleActionCompleted(const SystemSoundActionCompletedMessage::In& in) {
  SystemSounds::Get().ActionCompleted(in.sound);
  return kNoError;
}

OSStatus HandleResendDataAndPlay(const SystemSoundResendDataAndPlayMessage::In& in) {
  // The older message knows just a flag: the comparison makes it behavior 0 or 1.
  SystemSounds::Get().ResendDataAndPlay(in.sound, in.alert >= 1);
  return kNoError;
}

OSStatus HandleResendDataAndPlayWithBehavior(const SystemSoundResendDataAndPlayWithBehaviorMessage::In& in) {
  SystemSounds::Get().ResendDataAndPlay(in.sound, in.behavior);
  return kNoError;
}

/// There is no screen that this library could reach.
OSStatus HandleFlashScreen(const SystemSoundFlashScreenMessage::In&) { return kNoError; }

// The session

OSStatus HandleInterruption(const AudioSessionInterruptionListenerMessage::In& in) {
  AudioSession::Get().Interrupted(in.state, in.type);
  return kNoError;
}

template <class Message>
OSStatus HandleNumberChanged(const typename Message::In& in) {
  const auto value = in.value;
  // Listeners get the address of a local copy, which is valid only during the call.
  Listeners().CallPropertyListeners(in.property, sizeof value, &value);
  return kNoError;
}

void CallWithObject(UInt32 property, QLTypeRef object) {
  // For objects the data pointer is the reference itself, not its address as with numbers. The
  // size is still that of a reference.
  Listeners().CallPropertyListeners(property, sizeof object, object);
}

OSStatus HandleQLPropertyListChange(UInt32 property, QLTypeID expected, ByteSpan bytes) {
  // Borrows the bytes of the message instead of copying them, so it must not outlive this handler.
  const QLRef data = QLRef::Adopt(QLDataCreateWithBytesNoCopy(bytes.data(), bytes.size()));
  const QLRef list = QLRef::Adopt(QLPropertyListCreateWithData(data, 0, nullptr));
  // A listener for a property relies on the type of its object, so a list of another type is
  // refused before anyone is called.
  if (QLGetTypeID(list) != expected) {
    LogSession("Received corrupt data for %d.  Property listeners will not be called.", static_cast<int>(property));
    return kCorruptMessage;
  }
  CallWithObject(property, list);
  return kNoError;
}

OSStatus BytesChanged(UInt32 property, ByteSpan bytes) {
  switch (property) {
    case FourCC("caft"):
      // The temporary array lives until the call has returned.
      CallWithObject(property, ArrayOfIntegers(bytes));
      return kNoError;
    case kSessionProperty_OutputDestinations:
    case kSessionProperty_InputSources:
      return HandleQLPropertyListChange(property, kQLType_Array, bytes);
    case kSessionProperty_RouteChange:
      return HandleQLPropertyListChange(property, kQLType_Dictionary, bytes);
    default:
      // An unknown property is logged but answered without an error.
      LogSession("%s -- Unhandled property %s", "SSServer_AudioSessionPropertyChangedBlobListenerMessage",
                 HvX4CCString(static_cast<SInt32>(property)).get());
      return kNoError;
  }
}

OSStatus HandleBytesChanged(const AudioSessionPropertyChangedBlobListenerMessage::In& in) {
  return BytesChanged(in.property, {in.value.items, in.value.count});
}

/// A changed property in a batch of notices.
void HandleDeferredChange(ByteReader& reader) {
  // The type of the notice has been read already. What follows is the property, the size of its
  // value and the value.
  const UInt32 property = reader.Le32();
  switch (property) {
    case kSessionProperty_InputIsAvailable:
    case kSessionProperty_InputGainIsAvailable:
    case kSessionProperty_OutputVolume:
    case kSessionProperty_InputGain: {
      reader.Skip(sizeof(UInt32));
      // Listeners get the address of these four bytes, so the type does not matter here: a volume
      // of 0.5 arrives as 0x3F000000 and is read back as a Float32.
      const UInt32 value = reader.Le32();  // or the bits of a Float32
      Listeners().CallPropertyListeners(property, sizeof value, &value);
      return;
    }
    case FourCC("caft"):
    case kSessionProperty_OutputDestinations:
    case kSessionProperty_RouteChange:
    case kSessionProperty_InputSources: {
      const UInt32 size = reader.Le32();
      // The reader hands out exactly the bytes of this value, so that the next notice starts
      // behind them. The status is not used: a corrupt list costs its own notice, not the rest of
      // the batch.
      BytesChanged(property, reader.Bytes(size));
      return;
    }
    default:
      reader.Skip(sizeof(UInt32));
  }
}

OSStatus HandleDeferred(const AudioSessionDeferredListenerMessage::In&, ByteSpan batch) {
  ByteReader reader(batch, kCorruptMessage);
  while (!reader.AtEnd()) {
    // Notices follow one another without a count. An interruption takes 12 bytes, its type and two
    // numbers; a changed number takes 16.
    const UInt32 type = reader.Le32();
    if (type == FourCC("mirp")) {
      // Read in a statement of its own, because the order in which arguments are evaluated is not
      // fixed, and the state comes before the type.
      const UInt32 state = reader.Le32();
      AudioSession::Get().Interrupted(state, reader.Le32());
    } else if (type == FourCC("pchg")) {
      HandleDeferredChange(reader);
    } else {
      // The length of an unknown notice is not known, so the rest of the batch cannot be read.
      // Notices before it have been delivered.
      LogSession("---> SSServer_AudioSession: unexpected deferred message type: %d", static_cast<int>(type));
      return kCorruptMessage;
    }
  }
  return kNoError;
}

// The messages stand in the order of their identifiers, 25000 to 25008. A new message needs an
// entry here besides its handler.
constexpr auto kSubsystem =
    MessageProtocol<Serves<SystemSoundActionCompletedMessage, HandleActionCompleted>,
                    Serves<SystemSoundResendDataAndPlayMessage, HandleResendDataAndPlay>,
                    Serves<SystemSoundFlashScreenMessage, HandleFlashScreen>,
                    Serves<SystemSoundResendDataAndPlayWithBehaviorMessage, HandleResendDataAndPlayWithBehavior>,
                    Serves<AudioSessionInterruptionListenerMessage, HandleInterruption>,
                    Serves<AudioSessionPropertyChangedFloat32ListenerMessage,
                           HandleNumberChanged<AudioSessionPropertyChangedFloat32ListenerMessage>>,
                    Serves<AudioSessionPropertyChangedUInt32ListenerMessage,
                           HandleNumberChanged<AudioSessionPropertyChangedUInt32ListenerMessage>>,
                    Serves<AudioSessionDeferredListenerMessage, HandleDeferred>,
                    Serves<AudioSessionPropertyChangedBlobListenerMessage, HandleBytesChanged>>::kSubsystem;

}  // namespace

// Served on the connection's listener port and on the port of each completion, so a handler can
// run on the run loop of either.
const MIGSubsystem& kSystemSoundListener = kSubsystem;
