#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "realtime/RenderGate.h"
#include "units/graph/AudioUnitNodeInfo.h"
#include "units/graph/GraphWire.h"
#include "utility/CPUMonitor.h"
#include "utility/HvMutex.h"
#include "utility/OpaqueObject.h"
#include "utility/Status.h"

/// A graph of units. It does not render: the thread that renders the output unit pulls the others, and the graph
/// hears of each cycle. Then it makes the changes that came from other threads while it ran.
class AudioUnitGraph : public TOpaqueObject<AUGraph, AudioUnitGraph> {
 public:
  using Node = AudioUnitNodeInfo;

  AudioUnitGraph();

  /// Runs what reads or changes the graph. Renders do not wait for the lock, they fail without it: its holder may be
  /// waiting for them to end. At the end listeners may dispose of the graph.
  template <class Body>
  OSStatus Locked(Body&& body) {
    const AUBase::CallsUnderLock calls(mLock);
    if (RenderGate::IsInsideAnyRender()) {
      const HvMutex::Tryer lock(mLock);
      return lock.HasLock() ? body() : OSStatus{kUnitError_CannotDoInCurrentContext};
    }
    const HvMutex::Locker lock(mLock);
    const CallInProgress call(*this);
    return body();
  }

  // Under the lock.

  OSStatus NewNode(const AudioComponentDescription& description, AUNode& outNode);
  OSStatus RemoveNode(AUNode node);
  const std::vector<std::unique_ptr<Node>>& Nodes() const { return mNodes; }
  Node* FindNode(AUNode node) const;

  /// Makes the change now or, while the graph runs, lets it wait for an update.
  OSStatus Edit(const GraphEdit& edit);
  /// The connections and then the callbacks, each in the order in which they were made.
  const std::vector<GraphWire>& Wires() const { return mWires; }

  OSStatus Open();
  /// How Close begins.
  OSStatus StopToClose();
  OSStatus Close();
  OSStatus Initialize();
  OSStatus Uninitialize();
  OSStatus Start();
  OSStatus Stop();

  // Without the lock.

  /// Makes the pending edits or, while the graph runs, has the render thread make them.
  OSStatus Update(bool& outIsUpdated);
  /// The same, and waits until they are made.
  OSStatus UpdateAndWait();

  bool IsOpen() const { return mIsOpen; }
  bool IsInitialized() const { return mIsInitialized; }
  bool IsRunning() const { return mStarts > 0; }

  Float64 GetCPULoad() const { return mCPUMonitor.GetLoad(); }
  Float32 TakeMaximumCPULoad() { return mMaximumCPULoad.exchange(0); }

  void AddRenderNotify(const AURenderCallbackRecord& notification);
  void RemoveRenderNotify(const AURenderCallbackRecord& notification);

  void Retain() { ++mHolders; }
  void Release() { --mHolders; }
  bool IsHeld() const { return mHolders > 0; }
  /// Until the end of the use no unit is disposed of, but for what other threads have begun with: those are no longer
  /// the graph's.
  void BeginUse() {
    ++mUses;
    Locked([] { return kNoError; });
  }
  void EndUse() { --mUses; }
  /// Whether this call comes from another one, by way of the application.
  bool IsInsideCall() const { return AUBase::CallsUnderLock::AreMadeUnder(mLock); }

  void PrintObject(FILE* file) override;

 private:
  struct RemovedNode {
    std::unique_ptr<Node> node;
    UInt32 cycle;
  };

  class CallInProgress {
   public:
    explicit CallInProgress(AudioUnitGraph& graph) : mGraph(graph) { ++mGraph.mCallsInProgress; }
    ~CallInProgress() {
      mGraph.DisposeOfRemovedNodes();
      --mGraph.mCallsInProgress;
    }
    CallInProgress(const CallInProgress&) = delete;
    CallInProgress& operator=(const CallInProgress&) = delete;

   private:
    AudioUnitGraph& mGraph;
  };

  /// Ends units without the lock: they may call the application, on this thread or on another one that they wait for,
  /// and that may call the graph. A render keeps the lock, for which it could not wait afterwards.
  template <class Body>
  auto WhileOthersCall(Body&& endUnits) {
    std::optional<HvMutex::Unlocker> rest;
    if (!RenderGate::IsInsideAnyRender()) rest.emplace(mLock);
    return endUnits();
  }

  /// Whether this thread is rendering one of the units: then none can be disposed of.
  bool IsInsideRender() const { return std::ranges::any_of(mNodes, &Node::IsInsideRender); }
  bool IsRenderThread() const { return mRenderThread == CurrentThread(); }
  bool MayEditNow() const { return !IsRunning() || mGate.IsInsideRender(); }

  OSStatus Queue(const GraphEdit& edit);
  bool TryApply(const GraphEdit& edit, OSStatus& outStatus);
  bool TryTurns(const GraphEdit& edit, AUBase::Changes& outChanges);
  OSStatus Apply(const GraphEdit& edit);
  void ApplyPendingEdits();

  OSStatus AddWire(const GraphWire& wire);
  OSStatus RemoveWire(AUNode destination, UInt32 input);
  void RemoveWiresOf(AUNode node);
  OSStatus SetSource(const GraphWire& wire);
  OSStatus InitializeEnds(const GraphWire& wire);
  OSStatus TakeOut(AUNode node);
  void DisposeOfRemovedNodes();

  Node* OutputNode() const;
  OSStatus InitializeUnits();
  OSStatus StartOutput(AudioUnit output);
  void StopForGood();
  bool AwaitOthers();
  OSStatus Unhook(AudioUnit output);
  OSStatus ReadSampleRate(AudioUnit output);

  static OSStatus GraphRenderCallback(void* graph, UInt32* ioActionFlags, const AudioTimeStamp* timeStamp, UInt32 bus,
                                      UInt32 frames, AudioBufferList* ioData);
  static void SampleRateListener(void* graph, AudioUnit output, UInt32 property, UInt32 scope, UInt32 element);
  void MeasureLoad(UInt32 frames);
  void Notify(UInt32 actionFlags, const AudioTimeStamp* timeStamp, UInt32 frames, AudioBufferList* ioData);
  void PrintState(FILE* file) const;

  HvMutex mLock{"AUGraph::AUNode List Guard"};

  std::vector<std::unique_ptr<Node>> mNodes;
  AUNode mNextNode = 1;
  std::vector<GraphWire> mWires;
  std::vector<GraphEdit> mPendingEdits;
  std::vector<GraphEdit> mProblemEdits;  // that failed since the last update without a failure
  int mCallsInProgress = 0;              // but for those from renders
  std::vector<RemovedNode> mRemovedNodes;
  std::atomic<bool> mHasRemovedNodes{false};
  std::vector<Node*> mNodesInTurn;  // of the edit that a render is making
  OSStatus mLastUpdateError = kNoError;

  std::atomic<bool> mIsOpen{false};
  std::atomic<bool> mIsInitialized{false};
  std::atomic<SInt32> mStarts{0};
  std::atomic<SInt32> mHolders{0};
  std::atomic<SInt32> mUses{0};

  std::atomic<bool> mUpdateIsDue{false};  // the render thread shall make the pending edits
  std::atomic<ThreadID> mRenderThread{0};
  std::atomic<UInt32> mCycle{0};  // of the output unit
  RenderGate mGate;               // entered while the notifications are called
  Published<std::vector<AURenderCallbackRecord>> mNotifications;

  std::atomic<Float64> mTicksPerFrame{0};
  UInt64 mRenderStart = 0;  // host time
  CPUMonitor mCPUMonitor;
  std::atomic<Float32> mMaximumCPULoad{0};
};
