#pragma once

#include <atomic>
#include <cstdio>

#include "server/engine/IONodeTimestampGenerator.h"
#include "units/io/CompressedInput.h"
#include "utility/HvAudioChannelLayout.h"
#include "utility/HvStreamBasicDescription.h"
#include "utility/XAudioTimeStamp.h"

class AQIONode;

/// What GetTopologyFlags tells a node.
enum TopologyFlags : UInt32 {
  kTopology_VoiceBridge = 0x02,         // the bridge's own client
  kTopology_VoiceProcessing = 0x08,     // goes through the device's voice processor
  kTopology_FollowsSystemDevice = 0x20  // wants to hear when system sounds move to another device
};

/// What DequeueOutput says of the frames it gave.
enum DequeueResult : UInt32 {
  kDequeue_Ended = 0x200,  // nothing more is scheduled
  kDequeue_NoData = 0x400  // silence this cycle, whatever the buffers hold
};

/// What HardwareFormatChanged tells a client.
enum NodeHardwareChange : UInt32 {
  kHardwareChange_SampleRate = 1,
  kHardwareChange_OutputChannels = 2,
  kHardwareChange_InputChannels = 4,
  kHardwareChange_OutputFormat = 8,
  kHardwareChange_InputFormat = 16
};

/// One player or recorder of a node: an audio queue, an application's I/O unit, a system sound.
///
/// DequeueOutput and EnqueueInput run on the device's I/O thread: they take no lock that they have to wait for, and
/// allocate nothing. Everything else is called on control threads, with the node's lock held.
class AQIONodeClient {
 public:
  AQIONodeClient(UInt32 ownerProcessID, bool isInput) : ownerProcessID(ownerProcessID), isInput(isInput) {}
  /// The client has left its node by then.
  virtual ~AQIONodeClient();
  AQIONodeClient(const AQIONodeClient&) = delete;
  AQIONodeClient& operator=(const AQIONodeClient&) = delete;

  /// The format that the client would like best on a device with this one, which may not be known yet.
  virtual HvStreamBasicDescription GetProposedIOFormat(const HvStreamBasicDescription& deviceFormat,
                                                       bool deviceFormatValid) = 0;
  virtual const HvAudioChannelLayout& GetChannelLayout() const = 0;
  virtual UInt32 GetTopologyFlags() const = 0;

  /// A cycle begins in which so many frames will be wanted: for players that have others at work meanwhile, and say so
  /// with preparesOutput. All of them are called before anything is mixed.
  virtual void PrepareOutput(const XAudioTimeStamp& /*nodeTime*/, UInt32 /*frames*/) {}
  /// A player gives the next frames, once a cycle while it runs. When the hand-over is allowed, the buffers may be made
  /// to point at the client's own memory, which stays until the next call. outSampleTime is where the frames lie in the
  /// client's own timeline, for scheduled parameters; left alone when that is not known. Returns DequeueResult bits.
  virtual UInt32 DequeueOutput(const XAudioTimeStamp& /*nodeTime*/, UInt32 /*frames*/, AudioBufferList& /*buffers*/,
                               bool /*handOverAllowed*/, SInt64& /*outSampleTime*/) {
    return kDequeue_NoData;
  }
  /// A recorder takes what was recorded, once a cycle while it runs. False when it could not.
  virtual bool EnqueueInput(const XAudioTimeStamp& /*nodeTime*/, UInt32 /*frames*/,
                            const AudioBufferList& /*buffers*/) {
    return true;
  }

  // Recorders of compressed audio say where the node is to write packets, and take them over.
  virtual OSStatus PrepareEnqueueInput(UInt32*& outPacketCount, UInt32*& outDataSize, UInt32*& outMetadataSize,
                                       AudioBufferList*& outBuffers, AudioStreamPacketDescription*& outDescriptions,
                                       void*& outMetadata);
  virtual OSStatus PrepareEnqueueMetadata(UInt32*& outSize, void*& outMetadata);
  virtual void EnqueueCompressedInput(const XAudioTimeStamp& nodeTime, int packets);

  /// The node has adapted to its device. The changes are NodeHardwareChange bits.
  virtual void HardwareFormatChanged(UInt32 generation, UInt32 changes) = 0;
  /// The device for system sounds appeared or went: for clients that follow it.
  virtual void SystemDeviceChanged() {}
  /// The client's channel is new: send it the values that the client has stored.
  virtual void ApplyParameters(AQIONode* node) = 0;

  void PrintObject(FILE* file) const;
  virtual char* AQIONodeClientDescription(char* buffer, UInt32 size) const;

  const UInt32 ownerProcessID;
  const bool isInput;

  // Wishes of the client that the node follows. Set them before AddIOClient.
  UInt32 sampleRateConverterAlgorithm = 0;     // a code; 0 leaves the choice to the node
  SInt32 sampleRateConverterQuality = -1;      // 0 to 127; -1 leaves it to the node. Then call SRCQualityChanged
  UInt32 timePitchAlgorithm = 0;               // kTimePitchAlgorithm_... or 0; AccessProcessorProperty changes it
  std::atomic<bool> bypassesTimePitch{false};  // in each channel from its start

  bool preparesOutput = false;

  // Kept by the node.
  bool isAdded = false;
  std::atomic<bool> isRunning{false};
  std::atomic<bool> wasServiced{false};      // since it began to run
  std::atomic<UInt64> outputEndHostTime{0};  // when its last frames will have been heard
  HvStreamBasicDescription ioFormat;         // in which node and client exchange audio
  AQIOCompressedInputParams compressedInput;
  SInt32 busID = -1;
  IONodeTimestampGenerator timestampGenerator;
  // While the client runs, these are the I/O thread's alone: others ask the timestamp generator.
  XAudioTimeStamp nodeTime;          // now, in the client's own samples
  SInt64 nextNodeSampleTime = 0;     // expected of the next cycle
  Float64 unpreparedFrames = 0;      // the part of a frame that PrepareOutput has still to ask for
  bool isFirstCycle = true;          // the next cycle begins a new timeline
  UInt64 resynchronisationMark = 0;  // the tracker's last resynchronisation that the client has seen
};
