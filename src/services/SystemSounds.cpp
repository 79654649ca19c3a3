/*
 * Keeps a record of each system sound that this process uses and has the media server play it. A
 * sound's data goes to the server when its record is made, and again when the server has changed
 * or asks for it. Created sounds get new identifiers, while built-in ones get their record on
 * first use. Plays with a completion are counted, so that the application still hears of them when
 * the sound is disposed of in a loop or the server dies. One guard protects the records, and
 * completions are called while it is held.
 */
#include "services/SystemSounds.h"

#include <algorithm>
#include <utility>

#include "Quillon/Quillon.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/PerProcess.h"
#include "services/BuiltInSounds.h"
#include "services/SoundFile.h"
#include "services/SystemSoundConnection.h"

namespace {

using namespace SystemSoundIPC;

SystemSoundConnection& Connection() { return SystemSoundConnection::Get(); }

void Connect() {
  // Waits up to 7 seconds by default. Create, PlaySound and AddCompletion do this before they take
  // the guard, so that other threads are not held up by their wait.
  if (!Connection().InitializeSystemSoundPorts()) Throw(kSystemSoundError_Unspecified);
}

/// The file's bytes, once they have turned out to be a sound that can be played. Nobody can change them afterwards.
QLRef VerifyAndMapURL(QLURLRef url) {
  QLDataRef data = nullptr;
  if (!QLURLCreateDataAndPropertiesFromResource(url, &data)) Throw(kSystemSoundError_Unspecified);
  // Owned from here on, so that the throw below releases it.
  QLRef file = QLRef::Adopt(data);
  const OSStatus status = CatchStatus(kMemoryFullError, kSystemSoundError_Unspecified, [&] {
    // Made just for the checks in its constructor, at most 64 MiB and 30 seconds, and closed again
    // at once.
    const SoundFile sound({QLDataGetBytePtr(data), QLDataGetLength(data)});
    return kNoError;
  });
  if (status != kNoError) Throw(kSystemSoundError_Unspecified);
  return file;
}

}  // namespace

// Completions

SystemSoundCompletion::SystemSoundCompletion(std::shared_ptr<RunLoop> loop, std::string_view mode,
                                             std::shared_ptr<PortSource> source,
                                             AudioServicesSystemSoundCompletionProc procedure, void* clientData)
    : mLoop(std::move(loop)), mSource(std::move(source)), mProcedure(procedure), mClientData(clientData) {
  // From now on the server's notice for this sound is served on the chosen loop, in the chosen
  // mode.
  mLoop->Add(mSource, mode);
}

/// Does not wait for the run loop, whose thread may be waiting for the guard.
SystemSoundCompletion::~SystemSoundCompletion() { mLoop->RemoveFromAllModes(*mSource); }

mach_port_t SystemSoundCompletion::Port() const { return mSource->Port(); }

// Records

SystemSounds& SystemSounds::Get() { return PerProcess<SystemSounds>(); }

// Records lie in a list, so the pointer stays valid while others are added or removed, until this
// record itself is erased.
SystemSoundRecord* SystemSounds::FindRecord(SystemSoundID sound) const {
  const auto found = std::ranges::find(mRecords, sound, &SystemSoundRecord::id);
  return found == mRecords.end() ? nullptr : &*found;
}

SystemSoundRecord& SystemSounds::FindOrCreateRecord(SystemSoundID sound) {
  SystemSoundRecord* const record = FindRecord(sound);
  return record ? *record : CreateBuiltInInfo(sound);
}

// Makes the record of a sound that the application did not create. An identifier that is neither
// the alert nor built in throws.
SystemSoundRecord& SystemSounds::CreateBuiltInInfo(SystemSoundID sound) {
  std::string path;
  if (sound == kSystemSound_Alert) {
    path = AlertSoundPath();
  } else if (!GetFileNameForThisAction(sound, path)) {
    Throw(kSystemSoundError_Unspecified);
  }
  const QLRef url = QLRef::Adopt(path.empty() ? nullptr : QLURLCreateWithFilePath(path.c_str(), false));
  // Comes before the record exists: a failure leaves nothing behind, and the next use tries again.
  const mach_port_t server = ActionDataToServer(url, sound);
  const UInt32 isUISound = sound != kSystemSound_Alert;
  return mRecords.emplace_back(SystemSoundRecord{.id = sound, .url = url, .isUISound = isUISound, .server = server});
}

SystemSoundID SystemSounds::Create(QLURLRef url) {
  Connect();
  const HvMutex::Locker lock(mGuard);
  // The number is used up even when the data turns out to be no sound.
  const SystemSoundID sound = mNextID++;
  const mach_port_t server = ActionDataToServer(url, sound);
  mRecords.push_back({.id = sound, .url = QLRef::Retain(url), .server = server});
  return sound;
}

void SystemSounds::Dispose(SystemSoundID sound) {
  const HvMutex::Locker lock(mGuard);
  const auto record = std::ranges::find(mRecords, sound, &SystemSoundRecord::id);
  if (record == mRecords.end()) Throw(kSystemSoundError_Unspecified);
  Connection().Send<AudioServicesDisposeSystemSoundIDMessageAsync>("AudioServicesDisposeSystemSoundID", {sound});
  // A loop that has yet to end owes the application one more call. Its record moves to mLastLoops
  // with its completion, where CompleteLastLoop finds it; FindRecord no longer does, so the sound
  // counts as disposed of.
  if (record->completion && record->owesLoopEnd && record->pendingCompletions != 0) {
    mLastLoops.splice(mLastLoops.end(), mRecords, record);
  } else {
    mRecords.erase(record);
  }
}

/// The server keeps what a sound needs. A sound without a file is known all the same.
mach_port_t SystemSounds::ActionDataToServer(QLURLRef url, SystemSoundID sound) {
  constexpr const char* kOperation = "ActionDataToServer";
  // A count of 1 is the empty text, just the 0 at its end. It stays so for a sound without a file.
  AudioServicesSetActionDataMessageAsync::In in{.path = {1, {}}, .byteSize = 0, .sound = sound};
  QLRef file;
  if (url) {
    if (!QLURLGetFileSystemPath(url, in.path.items, sizeof in.path.items)) Throw(kSystemSoundError_Unspecified);
    in.path.count = static_cast<UInt32>(std::strlen(in.path.items) + 1);
    file = VerifyAndMapURL(url);
  }
  const ByteSpan bytes(QLDataGetBytePtr(file), QLDataGetLength(file));
  // Taken before the sending. If another server takes over in between, the record keeps the old
  // port, and the next Play sends the data again.
  const mach_port_t server = Connection().GetServer().port;
  ThrowIfError(Connection().Send<AudioServicesSetActionDataMessageAsync>(kOperation, in, bytes));

  SystemSoundRecord* const record = FindRecord(sound);
  // A new sound has no record yet and is done. A known one comes here because the server lacks its
  // data, and that server needs the flag and the completion port as well.
  if (!record) return server;
  record->server = server;
  ThrowIfError(Connection().Send<AudioServicesSetPropertyUInt32MessageAsync>(
      kOperation, {sound, kSystemSoundProperty_IsUISound, record->isUISound}));
  if (!record->completion) return server;
  // The port stays the same, so the application need not register its completion again.
  ThrowIfError(Connection().Send<AudioServicesAddSystemSoundCompletionMessageAsync>(kOperation, {sound},
                                                                                    record->completion->Port()));
  return server;
}

// Playing

void SystemSounds::PlaySound(SystemSoundID sound, UInt32 behavior, bool start) {
  Connect();
  const HvMutex::Locker lock(mGuard);
  SystemSoundRecord& record = FindOrCreateRecord(sound);
  record.repeats = start;
  if (record.completion) {
    // Counted before the sending, as Play takes it back on failure. Plays without a completion are
    // not counted, since nobody waits for their end.
    ++record.pendingCompletions;
    // Once a loop has begun, a later single play does not clear this; the count reaching 0 does.
    record.owesLoopEnd |= start;
  }
  Play(record, behavior);
}

void SystemSounds::Play(SystemSoundRecord& record, UInt32 behavior) {
  const OSStatus status = CatchStatus(kMemoryFullError, kSystemSoundError_Unspecified, [&] {
    // The port tells which server has the data. ResendDataAndPlay sets it to kNoPort to force the
    // sending.
    if (record.server != Connection().GetServer().port) ActionDataToServer(record.url, record.id);
    return Connection().Send<AudioServicesPlayWithBehaviorMessage>("PlaySound",
                                                                   {.requestTime = mach_absolute_time(),
                                                                    .sound = record.id,
                                                                    .behavior = behavior,
                                                                    .start = record.repeats,
                                                                    .completeIfAppDies = record.completesIfAppDies},
                                                                   Connection().GetClientMessagePort());
  });
  // A failure is not reported to the caller. The play was counted in PlaySound, also when this is
  // a second attempt after the server asked for the data.
  if (status != kNoError && record.pendingCompletions != 0) --record.pendingCompletions;  // it will not come
}

void SystemSounds::StopSound(SystemSoundID sound, bool now) {
  const HvMutex::Locker lock(mGuard);
  SystemSoundRecord* const record = FindRecord(sound);
  if (!record) return;
  // ResendDataAndPlay plays with this value, so a stopped loop does not start to repeat again.
  record->repeats = false;  // also when the server still waits for its data
  Connection().Send<AudioServicesStopMessage>("StopSound", {sound, now});
}

void SystemSounds::AddCompletion(SystemSoundID sound, std::shared_ptr<RunLoop> loop, std::string_view mode,
                                 AudioServicesSystemSoundCompletionProc procedure, void* clientData) {
  Connect();
  const HvMutex::Locker lock(mGuard);
  SystemSoundRecord& record = FindOrCreateRecord(sound);
  // A sound has one completion at a time; the present one must be removed first.
  if (record.completion) Throw(kSystemSoundError_Unspecified);
  // A port for this sound alone, because its source goes to the run loop and mode that the caller
  // chose.
  const auto source = SystemSoundConnection::CreateClientMIGPort();
  if (!source) Throw(-1);
  // Sent before the record changes, so that a failure leaves the sound without a completion.
  ThrowIfError(Connection().Send<AudioServicesAddSystemSoundCompletionMessageAsync>(
      "AudioServicesAddSystemSoundCompletion", {sound}, source->Port()));
  record.completion = std::make_shared<SystemSoundCompletion>(loop ? std::move(loop) : Connection().GetRunLoop(), mode,
                                                              source, procedure, clientData);
}

void SystemSounds::RemoveCompletion(SystemSoundID sound) {
  const HvMutex::Locker lock(mGuard);
  // Before the search for a record, since a sound that was disposed of has none. The call it was
  // owed is dropped.
  std::erase_if(mLastLoops, [sound](const SystemSoundRecord& record) { return record.id == sound; });
  SystemSoundRecord* const record = FindRecord(sound);
  if (!record || !record->completion) return;
  Connection().Send<AudioServicesRemoveSystemSoundCompletionMessage>("AudioServicesRemoveSystemSoundCompletion",
                                                                     {sound});
  record->completion = nullptr;
}

// Properties

UInt32 SystemSounds::GetFlag(SystemSoundID sound, UInt32 SystemSoundRecord::*flag) const {
  const HvMutex::Locker lock(mGuard);
  const SystemSoundRecord* const record = FindRecord(sound);
  if (!record) Throw(kSystemSoundError_Unspecified);
  // The member pointer lets one function read whichever flag the caller names.
  return record->*flag;
}

void SystemSounds::SetIsUISound(SystemSoundID sound, UInt32 value) {
  // Built-in sounds and the alert keep the flag that CreateBuiltInInfo gave them.
  if (sound <= kSystemSound_Alert) return;
  const HvMutex::Locker lock(mGuard);
  ThrowIfError(Connection().Send<AudioServicesSetPropertyUInt32MessageAsync>(
      "AudioServicesSetProperty", {sound, kSystemSoundProperty_IsUISound, value}));
  // Remembered for ActionDataToServer, which tells it to the next server.
  if (SystemSoundRecord* const record = FindRecord(sound)) record->isUISound = value;
}

void SystemSounds::SetCompletesIfAppDies(SystemSoundID sound, UInt32 value) {
  const HvMutex::Locker lock(mGuard);
  // An unknown sound is ignored here. The server learns of the value with the next play.
  CatchStatus(0, 0, [&] {
    FindOrCreateRecord(sound).completesIfAppDies = value;
    return kNoError;
  });
}

void SystemSounds::SetActive(SystemSoundID sound, UInt32 value) {
  const HvMutex::Locker lock(mGuard);
  ThrowIfError(Connection().Send<AudioServicesSetActiveMessage>("AudioServicesSetProperty", {value, sound}));
  // Remembered so that TellOfServerDeath can restore it. Clearing the value of a sound without a
  // record makes none.
  if (value != 0 || FindRecord(sound)) FindOrCreateRecord(sound).activeValue = value;
}

// What the server tells

void SystemSounds::ActionCompleted(SystemSoundID sound) {
  const HvMutex::Locker lock(mGuard);
  // First, because a loop that was disposed of is no longer among the records.
  if (CompleteLastLoop(sound)) return;
  SystemSoundRecord* const record = FindRecord(sound);
  if (!record || !record->completion) return;
  if (record->pendingCompletions != 0) --record->pendingCompletions;
  // After a loop and a single play the count is 2: the first notice leaves 1 and the loop end
  // still owed, the second leaves 0 and clears it.
  record->owesLoopEnd &= record->pendingCompletions != 0;
  const auto completion = record->completion;  // the application may remove it
  completion->Call(sound);
}

bool SystemSounds::CompleteLastLoop(SystemSoundID sound) {
  const auto loop = std::ranges::find(mLastLoops, sound, &SystemSoundRecord::id);
  if (loop == mLastLoops.end()) return false;
  const auto completion = loop->completion;
  // Taken out before the call, as the application may change this list from its procedure. The
  // copy above keeps the completion alive.
  mLastLoops.erase(loop);
  completion->Call(sound);
  return true;
}

void SystemSounds::ResendDataAndPlay(SystemSoundID sound, UInt32 behavior) {
  const HvMutex::Locker lock(mGuard);
  if (CompleteLastLoop(sound)) return;  // it ends before it has begun
  SystemSoundRecord* const record = FindRecord(sound);
  if (!record) return;
  // Differs from the port of a server in use, so Play sends the data before the request.
  record->server = kNoPort;
  Play(*record, behavior);
}

void SystemSounds::ServerDied() {
  const HvMutex::Locker lock(mGuard);
  for (SystemSoundRecord& record : mRecords) {
    // Several lost plays become one call: with three pending, the application is told once.
    // TellOfServerDeath makes that call later. Loops in mLastLoops are left for it too.
    if (std::exchange(record.pendingCompletions, 0) != 0) record.hasLostCompletion = true;
    record.owesLoopEnd = false;
  }
}

void SystemSounds::TellOfServerDeath() {
  const HvMutex::Locker lock(mGuard);
  // The list is emptied first, so that a procedure that removes completions does not disturb this
  // loop. Records come into it only with a completion, hence no check.
  for (const SystemSoundRecord& loop : std::exchange(mLastLoops, {})) loop.completion->Call(loop.id);
  // The application may change the list meanwhile.
  while (true) {
    const auto record = std::ranges::find(mRecords, true, &SystemSoundRecord::hasLostCompletion);
    if (record == mRecords.end()) break;
    // Cleared before the call, or the search from the beginning would find the same record
    // forever.
    record->hasLostCompletion = false;
    const auto completion = record->completion;
    // The application may have removed the completion since the server died. After the call the
    // record may be gone, so it is not touched again.
    if (completion) completion->Call(record->id);
  }
  for (const SystemSoundRecord& record : mRecords) {
    if (record.activeValue == 0) continue;
    // A failure with one sound must not keep the others from being restored.
    CatchStatus(0, 0, [&] {
      Connect();
      // Takes the guard again on the same thread, so the guard has to allow that. The record
      // exists already, so the list does not grow during this loop.
      SetActive(record.id, record.activeValue);
      return kNoError;
    });
  }
}
