#pragma once

#include "file/DataSource.h"

/// Takes changes of a file back, the last one first, unless it is told that all went well: for edits that a full disk
/// may break off. It does what the disk still lets it do.
class FileUndo {
 public:
  explicit FileUndo(DataSource& source) : mSource(source) {}
  ~FileUndo();
  FileUndo(const FileUndo&) = delete;
  FileUndo& operator=(const FileUndo&) = delete;

  /// Remembers bytes that will be written over, as many as there are. They can be used until the end.
  ByteSpan Keep(SInt64 position, UInt64 size);
  /// Remembers how long the file is.
  void KeepSize();
  /// Makes the file that long with bytes that are really written, so that a full disk shows before anything is moved.
  void Extend(SInt64 size);
  /// Moves bytes within the file; the places may overlap, and the room must be there. Of what the new place held, only
  /// what was kept comes back.
  void Move(SInt64 from, SInt64 to, SInt64 size);
  /// All went well.
  void Commit() { mSteps.clear(); }

 private:
  struct Step {
    SInt64 position = 0;  // of the bytes
    std::vector<UInt8> bytes = {};
    SInt64 movedFrom = 0;
    SInt64 movedTo = 0;
    SInt64 movedSize = 0;
    SInt64 fileSize = DataSource::kUnknownSize;  // before it changed
  };

  void MoveBlocks(SInt64 from, SInt64 to, SInt64 size, Step& progress);
  void TakeBack(const Step& step);

  DataSource& mSource;
  std::vector<Step> mSteps;
};
