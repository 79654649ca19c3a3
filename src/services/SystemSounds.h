#pragma once

#include <list>
#include <string_view>

#include "Sonorix/AudioServices.h"
#include "platform/ports/Port.h"
#include "platform/runloop/RunLoop.h"
#include "platform/runtime/QLRef.h"
#include "utility/HvGuard.h"

class PortSource;

/// Who wants to know when a sound has ended. Taken off its run loop at the end.
class SystemSoundCompletion {
 public:
  SystemSoundCompletion(std::shared_ptr<RunLoop> loop, std::string_view mode, std::shared_ptr<PortSource> source,
                        AudioServicesSystemSoundCompletionProc procedure, void* clientData);
  ~SystemSoundCompletion();
  SystemSoundCompletion(const SystemSoundCompletion&) = delete;
  SystemSoundCompletion& operator=(const SystemSoundCompletion&) = delete;

  mach_port_t Port() const;
  void Call(SystemSoundID sound) const { mProcedure(sound, mClientData); }

 private:
  const std::shared_ptr<RunLoop> mLoop;
  const std::shared_ptr<PortSource> mSource;  // owns the port
  const AudioServicesSystemSoundCompletionProc mProcedure;
  void* const mClientData;
};

struct SystemSoundRecord {
  SystemSoundID id;
  QLRef url;  // none for sounds without a file
  UInt32 isUISound = 1;
  UInt32 completesIfAppDies = 0;
  UInt32 activeValue = 0;

  mach_port_t server = kNoPort;  // that has the sound's data
  bool repeats = false;          // was started last, and not played

  std::shared_ptr<SystemSoundCompletion> completion;
  UInt32 pendingCompletions = 0;
  bool owesLoopEnd = false;        // one of them is for a sound that repeats, or did
  bool hasLostCompletion = false;  // the server died before the end
};

/// The system sounds that this process knows. Functions that find no such sound, or no server, throw -1500.
class SystemSounds {
 public:
  static SystemSounds& Get();

  SystemSoundID Create(QLURLRef url);
  void Dispose(SystemSoundID sound);

  void PlaySound(SystemSoundID sound, UInt32 behavior, bool start);
  void StopSound(SystemSoundID sound, bool now);
  void AddCompletion(SystemSoundID sound, std::shared_ptr<RunLoop> loop, std::string_view mode,
                     AudioServicesSystemSoundCompletionProc procedure, void* clientData);
  void RemoveCompletion(SystemSoundID sound);

  // Properties

  UInt32 GetFlag(SystemSoundID sound, UInt32 SystemSoundRecord::*flag) const;
  void SetIsUISound(SystemSoundID sound, UInt32 value);
  void SetCompletesIfAppDies(SystemSoundID sound, UInt32 value);
  void SetActive(SystemSoundID sound, UInt32 value);

  // What the server tells

  void ActionCompleted(SystemSoundID sound);
  void ResendDataAndPlay(SystemSoundID sound, UInt32 behavior);
  void ServerDied();
  /// Afterwards, on the application's run loop.
  void TellOfServerDeath();

 private:
  SystemSoundRecord* FindRecord(SystemSoundID sound) const;
  /// Makes the record of a built-in sound when it is used first.
  SystemSoundRecord& FindOrCreateRecord(SystemSoundID sound);
  SystemSoundRecord& CreateBuiltInInfo(SystemSoundID sound);
  /// Tells of the end of a loop whose sound has been disposed of. False when there was none.
  bool CompleteLastLoop(SystemSoundID sound);
  /// Returns the server's port.
  mach_port_t ActionDataToServer(QLURLRef url, SystemSoundID sound);
  void Play(SystemSoundRecord& record, UInt32 behavior);

  /// Application code is called with it, and may call these functions on the same thread.
  mutable HvGuard mGuard{"AudioServicesGuard"};
  mutable std::list<SystemSoundRecord> mRecords;  // in the order in which they were made
  std::list<SystemSoundRecord> mLastLoops;        // disposed of: they still end, and tell of it
  SystemSoundID mNextID = kSystemSound_Alert + 1;
};
