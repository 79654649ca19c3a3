#include "music/MusicEvent.h"

#include <algorithm>
#include <cmath>

#include "Quillon/Quillon.h"
#include "platform/runtime/QLRef.h"

namespace {

/// How many bytes the record takes; 0 for a kind that does not exist.
UInt64 RecordSize(UInt32 kind, const void* data) {
  switch (kind) {
    case kMusicEvent_ExtendedNote: {
      const UInt64 arguments = static_cast<const ExtendedNoteOnEvent*>(data)->extendedParams.argumentCount;
      return offsetof(ExtendedNoteOnEvent, extendedParams.controls) +
             sizeof(MusicDeviceNoteControl) * (std::max<UInt64>(arguments, 2) - 2);
    }
    case kMusicEvent_ExtendedTempo:
      return sizeof(Float64);
    case kMusicEvent_User:
      return offsetof(MusicEventUserData, data) + UInt64{static_cast<const MusicEventUserData*>(data)->length};
    case kMusicEvent_Meta:
      return offsetof(MIDIMetaEvent, data) + UInt64{static_cast<const MIDIMetaEvent*>(data)->dataLength};
    case kMusicEvent_MIDINote:
      return sizeof(MIDINoteMessage);
    case kMusicEvent_MIDIChannel:
      return sizeof(MIDIChannelMessage);
    case kMusicEvent_MIDIRawData:
      return offsetof(MIDIRawData, data) + UInt64{static_cast<const MIDIRawData*>(data)->length};
    case kMusicEvent_Parameter:
      return sizeof(ParameterEvent);
    case kMusicEvent_AUPreset:
      return sizeof(AUPresetEvent);
    default:
      return 0;
  }
}

template <class Header>
ByteSpan HeaderOf(const Header& record) {
  return {reinterpret_cast<const UInt8*>(&record), offsetof(Header, data)};
}

void PrintHex(FILE* file, ByteSpan bytes) {
  constexpr size_t kLine = 16;
  for (size_t start = 0; start < bytes.size(); start += kLine) {
    const ByteSpan line = bytes.subspan(start, std::min(kLine, bytes.size() - start));
    fprintf(file, "\t%6zu:  ", start);
    for (const UInt8 byte : line) fprintf(file, "%02X ", byte);
    fprintf(file, "%*s  ", static_cast<int>(3 * (kLine - line.size())), "");
    for (const UInt8 byte : line) fputc(byte < 32 || byte > 127 ? '.' : byte, file);
    fputc('\n', file);
  }
}

void PrintMeta(FILE* file, const MusicEvent& event) {
  const ByteSpan data = event.Bytes();
  if (event.IsMeta(kMeta_SMPTEOffset) && data.size() >= 5) {
    fprintf(file, "SMPTE Offset [%d:%d:%d:%d.%d]\n", data[0], data[1], data[2], data[3], data[4]);
  } else if (event.IsMeta(kMeta_TimeSignature) && data.size() >= 4) {
    fprintf(file, "Time Sig:%d/%.0f, %d clks/qtr, %d 32nds/clk\n", data[0], std::exp2(data[1]), data[2], data[3]);
  } else {
    fprintf(file, "MetaEvent:%02X\n", event.As<MIDIMetaEvent>().metaEventType);
    PrintHex(file, data);
  }
}

void PrintChannelMessage(FILE* file, const MIDIChannelMessage& message) {
  constexpr const char* kNames[] = {"KeyP", "Ctrl", "Prgm", "After", "Bend"};
  const UInt32 type = message.status >> 4;
  if (type >= 0xA && type <= 0xE) {
    fputs(kNames[type - 0xA], file);
  } else {
    fprintf(file, "%X", type);
  }
  fprintf(file, ":Chan:%d %d %d\n", message.status & 0xF, message.data1, message.data2);
}

void PrintPreset(FILE* file, const AUPresetEvent& preset) {
  constexpr std::pair<const char*, const char*> kCodes[] = {
      {"type", "\t\tType='%4.4s', "}, {"subtype", "SubType='%4.4s', "}, {"manufacturer", "Manu='%4.4s'\n"}};
  fprintf(file, "AUPreset: @%p\n\t\tscope=%d, element=%d\n", static_cast<const void*>(&preset), preset.scope,
          preset.element);
  const auto dictionary = QLAs<QLDictionaryRef>(preset.preset);
  if (!dictionary) return;
  for (const auto& [name, format] : kCodes) {
    SInt32 code = 0;
    const QLRef key = QLRef::Adopt(QLStringCreateWithUTF8(name));
    const auto number = QLAs<QLNumberRef>(QLDictionaryGetValue(dictionary, key));
    QLNumberGetValue(number, kQLNumber_SInt32, &code);
    fprintf(file, format, reinterpret_cast<const char*>(&code));
  }
}

}  // namespace

MusicEvent::MusicEvent(UInt32 kind, Float64 time, const void* data) : mTime(time), mKind(static_cast<UInt8>(kind)) {
  if (!data || !std::isfinite(time)) Throw(kParameterError);
  const UInt64 size = RecordSize(mKind, data);
  if (size == 0) Throw(kMusicError_EventKind);

  if (mKind == kMusicEvent_AUPreset) {
    struct Preset {
      AUPresetEvent event;
      QLRef list;
    };
    const auto& event = *static_cast<const AUPresetEvent*>(data);
    if (!event.preset) Throw(kParameterError);
    const auto preset = std::make_shared<Preset>(event, QLRef::Retain(event.preset));
    mShared = std::shared_ptr<const void>(preset, &preset->event);
  } else if (mKind == kMusicEvent_ExtendedTempo || mKind == kMusicEvent_MIDINote || mKind == kMusicEvent_MIDIChannel) {
    std::memcpy(mShort.data(), data, size);
    if (mKind == kMusicEvent_ExtendedTempo && !IsTempo(Tempo())) Throw(kParameterError);
    if (mKind == kMusicEvent_MIDINote && std::isnan(As<MIDINoteMessage>().duration)) Throw(kParameterError);
  } else {
    *this = MusicEvent(mKind, time, {ByteSpan(static_cast<const UInt8*>(data), size)});
    if (mKind == kMusicEvent_ExtendedNote && std::isnan(As<ExtendedNoteOnEvent>().duration)) Throw(kParameterError);
  }
}

MusicEvent::MusicEvent(UInt8 kind, Float64 time, std::initializer_list<ByteSpan> pieces) : mTime(time), mKind(kind) {
  UInt64 size = 0;
  for (const ByteSpan piece : pieces) size += piece.size();
  if (size > UINT32_MAX) Throw(kParameterError);
  const auto record = std::make_shared_for_overwrite<UInt64[]>((size + 7) / 8);  // aligned for any
  auto* end = reinterpret_cast<UInt8*>(record.get());
  for (const ByteSpan piece : pieces) end = std::ranges::copy(piece, end).out;
  mShared = record;
}

MusicEvent MusicEvent::Meta(Float64 time, UInt8 type, ByteSpan data) {
  const MIDIMetaEvent header{type, {}, static_cast<UInt32>(data.size()), {}};
  return {kMusicEvent_Meta, time, {HeaderOf(header), data}};
}

MusicEvent MusicEvent::RawData(Float64 time, ByteSpan start, ByteSpan rest) {
  const MIDIRawData header{static_cast<UInt32>(start.size() + rest.size()), {}};
  return {kMusicEvent_MIDIRawData, time, {HeaderOf(header), start, rest}};
}

UInt32 MusicEvent::DataSize() const { return static_cast<UInt32>(RecordSize(mKind, Data())); }

ByteSpan MusicEvent::Bytes() const {
  if (mKind == kMusicEvent_Meta) return {As<MIDIMetaEvent>().data, As<MIDIMetaEvent>().dataLength};
  return {As<MIDIRawData>().data, As<MIDIRawData>().length};
}

Float64 MusicEvent::Duration() const {
  if (mKind == kMusicEvent_MIDINote) return std::max(As<MIDINoteMessage>().duration, 0.0f);
  if (mKind == kMusicEvent_ExtendedNote) return std::max(As<ExtendedNoteOnEvent>().duration, 0.0f);
  return 0;
}

void MusicEvent::Print(FILE* file) const {
  fprintf(file, "\t%.3f: ", mTime);
  switch (mKind) {
    case kMusicEvent_ExtendedNote: {
      const auto& note = As<ExtendedNoteOnEvent>();
      const MusicDeviceNoteParams& parameters = note.extendedParams;
      fprintf(file, "ExNote: ID=%d, Group=%d, Dur=%.3f,pitch = %.3f, velocity = %.3f\n", note.instrumentID,
              note.groupID, note.duration, parameters.pitch, parameters.velocity);
      const MusicDeviceNoteControl* control = parameters.controls;
      for (UInt32 i = 2; i < parameters.argumentCount; ++i, ++control) {
        fprintf(file, "\t\tcontrolID = %d, value = %.3f\n", control->controlID, control->value);
      }
      break;
    }
    case kMusicEvent_ExtendedTempo:
      fprintf(file, "Tempo:%.3f\n", Tempo());
      break;
    case kMusicEvent_User: {
      const auto& user = As<MusicEventUserData>();
      fprintf(file, "UserEvent, length = %d\n", user.length);
      PrintHex(file, {user.data, user.length});
      break;
    }
    case kMusicEvent_Meta:
      PrintMeta(file, *this);
      break;
    case kMusicEvent_MIDINote: {
      const auto& note = As<MIDINoteMessage>();
      fprintf(file, "Note:Ch:%d %d %d (%.3f)\n", note.channel, note.note, note.velocity, note.duration);
      break;
    }
    case kMusicEvent_MIDIChannel:
      PrintChannelMessage(file, As<MIDIChannelMessage>());
      break;
    case kMusicEvent_MIDIRawData: {
      const ByteSpan bytes = Bytes();
      fprintf(file, "Sys-Ex:%02X\n", bytes.empty() ? 0 : bytes[0]);
      if (!bytes.empty()) PrintHex(file, bytes.subspan(1));
      break;
    }
    case kMusicEvent_Parameter: {
      const auto& parameter = As<ParameterEvent>();
      fprintf(file, "ParameterEvent:paramID=%d, scope=%d, element=%d, value=%f\n", parameter.parameterID,
              parameter.scope, parameter.element, parameter.value);
      break;
    }
    case kMusicEvent_AUPreset:
      PrintPreset(file, As<AUPresetEvent>());
      break;
  }
}

bool IsTempo(Float64 beatsPerMinute) { return std::isfinite(beatsPerMinute) && beatsPerMinute > 0; }

std::array<UInt8, 4> WholeTimeSignature(ByteSpan data) {
  std::array<UInt8, 4> signature{4, 2, 24, 8};
  std::copy_n(data.begin(), std::min(data.size(), signature.size()), signature.begin());
  return signature;
}
