#pragma once

#include <algorithm>
#include <optional>

#include "server/engine/MixerChannel.h"

/// Players share a graph when their sample rates are equal and they are of one kind.
struct SubmixKey {
  Float64 sampleRate;
  bool isMultichannel;  // more than stereo

  bool operator==(const SubmixKey&) const = default;
};

/// Mixes the players of one sample rate, and converts their sum to the device's.
class SubmixGraph {
 public:
  SubmixGraph(AQMEDevice& device, const SubmixKey& key);

  const SubmixKey& Key() const { return mKey; }
  /// For players of another kind, once the graph has none.
  void Reuse(const SubmixKey& key);
  bool IsUnused() const { return !mMixer.HasBuses(); }
  bool IsPlaying() const { return !mPlayers.empty(); }
  const HvStreamBasicDescription& Format() const { return mFormat; }
  AQMEDevice& Device() const { return mDevice; }
  const XAUMixer& Mixer() const { return mMixer; }
  /// Seconds from the mixer's inputs to the master.
  Float64 Latency() const { return mMixer.Latency() + mConverter.Latency(); }
  /// What feeds the master.
  const XAudioUnit& Output() const { return mConverter.IsOpen() ? mConverter : mMixer; }

  OSStatus AddChannel(AQIONodeClient& client, UInt32& outBus);
  void RemoveChannel(UInt32 bus);
  /// Null when there is none.
  MixerChannel* Channel(UInt32 bus) const { return bus < mChannels.size() ? mChannels[bus].get() : nullptr; }
  const std::vector<std::unique_ptr<MixerChannel>>& Channels() const { return mChannels; }

  /// Takes the channel off the mixer while the function changes it: the others play on. A player that the mixer refuses
  /// afterwards is silent until the next change.
  template <class Function>
  OSStatus ChangeChannel(MixerChannel& channel, Function&& change) {
    if (channel.IsConnected()) channel.Disconnect();
    change();
    return IsPlayer(channel) ? FeedMixer(channel) : OSStatus{kNoError};
  }

  /// The first and the last one connect the graph with the master.
  OSStatus ConnectChannel(MixerChannel& channel);
  void DisconnectChannel(MixerChannel& channel);
  OSStatus ConnectToMaster();
  void DisconnectFromMaster();

  /// The listener's balance has changed.
  void ApplyMixMap() const;
  void Reset();
  void DebugPrint(FILE* file) const;

 private:
  bool IsPlayer(const MixerChannel& channel) const { return std::ranges::find(mPlayers, &channel) != mPlayers.end(); }
  OSStatus FeedMixer(MixerChannel& channel);
  void SetInputLayout(const MixerChannel& channel) const;

  AQMEDevice& mDevice;
  SubmixKey mKey;
  HvStreamBasicDescription mFormat;  // of the mixer's output
  XAUMixer mMixer;
  XAudioUnit mConverter;  // to the device's sample rate, if that is another one
  std::optional<UInt32> mMasterBus;
  std::vector<std::unique_ptr<MixerChannel>> mChannels;  // by their buses
  std::vector<const MixerChannel*> mPlayers;             // those that have been started
};
